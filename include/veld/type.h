// Type descriptors: what the runtime knows of every class.
#pragma once

#include <veld/api.h>

#include <atomic>
#include <vector>

// What a slot (a field, a select's value, an element) holds.
enum class VeldKind : unsigned char {
    none,
    text,          // char*
    binary,        // char*, the digits of a BINARY
    real,          // double
    single,        // float
    integer,       // int
    boolean,       // char: 0, 1
    logical,       // char: veld_false, veld_true, veld_unknown
    enumeration,   // int, -1 when unset
    object,        // pointer to a part of an entity object
    select,        // pointer to a VeldUnion
    objects,       // pointer to an aggregate of objects, selects or aggregates
    enumerations,  // pointer to an aggregate of enumeration values
    values,        // pointer to an aggregate of numbers, BOOLEANs or texts
};

// Which of the four EXPRESS aggregates a type is.
enum class VeldAggregateKind : unsigned char { none, list, set, bag, array };

using VeldCreator = VeldObject* (*)(VeldDesignSection*, VeldDomain*, unsigned);
using VeldTypeInit = void (*)(VeldTypePtr&);
using VeldAddress = VeldObject* (*)(void*);
using VeldConversion = void* (*)(void*, VeldTypePtr&, void*, VeldObject*);

// A global per class and enumeration. Constructing it only registers the type; the first use through
// operator-> completes it, and with it the types it refers to as far as they are needed.
class VELD_API VeldTypePtr {
public:
    VeldTypePtr(const char* name, unsigned size, VeldObject* prototype, VeldCreator creator, VeldTypeInit init,
                VeldAddress address);
    VeldTypePtr(const char* name, unsigned size, VeldTypeInit init, VeldConversion conversion);
    VeldTypePtr(const VeldTypePtr&) = delete;
    VeldTypePtr& operator=(const VeldTypePtr&) = delete;

    VeldType* operator->();
    // The type as it stands, completed or not.
    VeldType* raw() const { return m_type; }

private:
    VeldType* m_type;
};

// An attribute as its declaring type registered it: an entity's field, a select's member, an aggregate's
// element or an enumeration's item.
struct VeldVariable {
    const char* name;
    VeldTypePtr* type;  // null for an enumeration's item
    unsigned offset;    // of the field in the declaring class; an item's value
    bool optional;      // may be absent
};

// One value of a record: the attributes of all ancestors and of the type itself, in the order in which
// an exchange file holds them.
struct VeldField {
    VeldType* declared_by;
    unsigned index;   // among the declaring type's variables
    unsigned offset;  // from the start of an object of the type whose record this is
    VeldKind kind;
    bool optional;
    bool redeclared;  // a subtype derives its value: '*' stands in its place
    VeldType* type;   // the value's type

    const VeldVariable& variable() const;
    const char* name() const { return variable().name; }
};

class VELD_API VeldType {
public:
    // Registration, called by type-init functions; each returns the type again.
    VeldType* superOffset(VeldTypePtr& type, VeldTypePtr& base, unsigned offset);
    VeldType* schema(const char* name);
    VeldType* virtual_super(VeldTypePtr& super);
    VeldType* super(VeldTypePtr& super);
    VeldType* variable(VeldTypePtr& type, const char* name, void* slot);
    VeldType* enumerator(const char* name, int value);
    VeldType* make_complex();

    // Runs the type-init function unless it has run or is running.
    void force_load();

    const char* name() const { return m_name; }
    unsigned size() const { return m_size; }
    VeldObject* prototype() const { return m_prototype; }
    void* prototype_start() const;
    const char* schema_name() const { return m_schema; }
    VeldKind kind() const { return m_kind; }
    VeldAggregateKind aggregate_kind() const { return m_aggregate_kind; }
    bool is_complex() const { return m_complex; }
    bool is_abstract() const { return m_abstract; }
    VeldCreator creator() const { return m_creator; }
    VeldAddress address() const { return m_address; }
    VeldTypePtr& pointer() const { return *m_pointer; }
    unsigned index() const { return m_index; }

    struct Offset {
        VeldTypePtr* base;
        unsigned offset;
    };
    const std::vector<Offset>& super_offsets() const { return m_offsets; }  // as declared, repetitions included
    const std::vector<VeldTypePtr*>& supers() const { return m_supers; }
    const std::vector<VeldType*>& subtypes() const { return m_subtypes; }  // direct ones, as far as completed
    const std::vector<VeldVariable>& variables() const { return m_variables; }

    // The type of an aggregate's elements.
    VeldType* element() const;
    // That of the values they can have: aggregates of BOOLEANs hold LOGICALs too.
    VeldType* element_value() const;

    static constexpr unsigned absent = ~0u;
    // Where the part of another type lies in an object of this one; `absent` when it has no such part.
    unsigned offset_of(const VeldType* base) const;
    bool is_a(const VeldType* base) const { return base == this || offset_of(base) != absent; }
    // Number of steps up to the base, 0 for the type itself; `absent` when it is no ancestor.
    unsigned distance(const VeldType* base) const;

    // The values of a record of this type. Entities and generic records have one.
    const std::vector<VeldField>& fields() const;
    // "scale", or "cartesian_transformation_operator.scale" where two ancestors share a name; null if unknown.
    const VeldField* field(const char* name) const;

    // The attribute object that stands for variable i: the dictionary's, if there is one.
    VeldAttribute* attribute(unsigned i);
    // Position of the member, item or own attribute of that name, case ignored; `absent` if unknown.
    unsigned find_variable(const char* name) const;

    // The dictionary's entry for this type; acquireDomain makes one when there is none.
    VeldDomain* domain() const { return m_domain.load(std::memory_order_acquire); }
    VeldDomain* acquireDomain();

    // What only a data dictionary tells, noted when its design is activated.
    void note_domain(VeldDomain* domain) { m_domain = domain; }
    void note_abstract() { m_abstract = true; }
    void note_optional(unsigned variable);
    void note_redeclared(VeldType* declared_by, unsigned variable);
    // Brings the records up to date with what was noted.
    static void notes_complete();

    // Every type registered so far, in order of registration.
    static const std::vector<VeldType*>& all();

private:
    friend class VeldTypePtr;
    friend struct VeldBuiltinTypes;
    friend struct VeldGenericType;
    VeldType(VeldTypePtr* pointer, const char* name, unsigned size);

    void add_fields(std::vector<VeldField>& fields, const VeldType* whole, std::vector<const VeldType*>& seen) const;
    void mark_redeclared(std::vector<VeldField>& fields) const;
    void adopt(VeldTypePtr& super);

    enum class State : unsigned char { registered, loading, complete };

    VeldTypePtr* m_pointer;
    const char* m_name;
    const char* m_schema = nullptr;
    VeldObject* m_prototype = nullptr;
    VeldCreator m_creator = nullptr;
    VeldTypeInit m_init = nullptr;
    VeldAddress m_address = nullptr;
    unsigned m_size;
    unsigned m_index;
    State m_state = State::registered;
    VeldKind m_kind = VeldKind::none;
    VeldAggregateKind m_aggregate_kind = VeldAggregateKind::none;
    bool m_complex = false;
    bool m_abstract = false;
    std::vector<Offset> m_offsets;
    std::vector<std::pair<const VeldType*, unsigned>> m_parts;  // m_offsets with each base once
    std::vector<VeldTypePtr*> m_supers;
    std::vector<VeldType*> m_subtypes;
    std::vector<VeldVariable> m_variables;
    std::vector<std::pair<VeldType*, unsigned>> m_redeclared;
    // Made on first use, by whichever thread comes first.
    mutable std::atomic<std::vector<VeldField>*> m_fields{nullptr};
    std::atomic<VeldAttribute*> m_attributes{nullptr};
    std::atomic<VeldDomain*> m_domain{nullptr};
};

inline VeldType* VeldTypePtr::operator->() {
    if (m_type->m_state != VeldType::State::complete) m_type->force_load();
    return m_type;
}

inline const VeldVariable& VeldField::variable() const { return declared_by->variables()[index]; }

// In a class: the descriptor of exactly this class, which a class derived from it doesn't have.
#define VELD_TYPE(X)     \
    using veld_self = X; \
    static VeldTypePtr& veld_type() { return veldtype_##X; }

// How an enumeration value is stored; -1 when it is unset.
using VeldEnum = int;

// The name under which an aggregate class is registered.
VELD_API const char* veld_build_aggname(const char* name, const char* class_name);

// Descriptors of the runtime's own types.
extern VELD_API VeldTypePtr veldtype_VeldSTR;
extern VELD_API VeldTypePtr veldtype_VeldBinarySTR;
extern VELD_API VeldTypePtr veldtype_double;
extern VELD_API VeldTypePtr veldtype_int;
extern VELD_API VeldTypePtr veldtype_VeldBoolean;
extern VELD_API VeldTypePtr veldtype_VeldLogical;
extern VELD_API VeldTypePtr veldtype_VeldEnum;
extern VELD_API VeldTypePtr veldtype_VeldObject;
extern VELD_API VeldTypePtr veldtype_VeldStructure;
extern VELD_API VeldTypePtr veldtype_VeldUnion;
extern VELD_API VeldTypePtr veldtype_VeldAggregate;
extern VELD_API VeldTypePtr veldtype_VeldList;
extern VELD_API VeldTypePtr veldtype_VeldSet;
extern VELD_API VeldTypePtr veldtype_VeldBag;
extern VELD_API VeldTypePtr veldtype_VeldArray;
extern VELD_API VeldTypePtr veldtype_VeldPtrList;
extern VELD_API VeldTypePtr veldtype_VeldPtrSet;
extern VELD_API VeldTypePtr veldtype_VeldPtrBag;
extern VELD_API VeldTypePtr veldtype_VeldPtrArray;
extern VELD_API VeldTypePtr veldtype_VeldEnumList;
extern VELD_API VeldTypePtr veldtype_VeldEnumSet;
extern VELD_API VeldTypePtr veldtype_VeldAttribute;
extern VELD_API VeldTypePtr veldtype_VeldDomain;
extern VELD_API VeldTypePtr veldtype_ListOfVeldAttribute;
extern VELD_API VeldTypePtr veldtype_ListOfVeldDomain;
