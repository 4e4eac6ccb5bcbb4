// Objects: what every instance of every class has in common.
#pragma once

#include <veld/type.h>

#include <cstring>
#include <functional>
#include <type_traits>

// The three values of a LOGICAL.
inline constexpr char veld_false = 0;
inline constexpr char veld_true = 1;
inline constexpr char veld_unknown = 2;

// Address of a value, whatever its type.
class VeldDataPtr {
public:
    VeldDataPtr(void* address = nullptr) : m_address(address) {}
    explicit operator bool() const { return m_address != nullptr; }
    void* address() const { return m_address; }
    template <class T> T* as() const { return static_cast<T*>(m_address); }

private:
    void* m_address;
};

// Storage for an object of the type in the section, or null when there is none to be had. Without a section the
// storage is process-wide, and only aggregates that go with their objects make room for others.
VELD_API void* veld_new(std::size_t size, VeldDesignSection* section, VeldDomain* domain, VeldTypePtr& type) noexcept;

class VELD_API VeldObject {
public:
    VeldObject() noexcept : m_number(0), m_flags(0), m_changes(0) {}
    VeldObject(const VeldObject&) = delete;
    VeldObject& operator=(const VeldObject&) = delete;

    virtual void* _address();  // start of the whole object, of which this is a part
    virtual VeldTypePtr& classType();
    virtual ~VeldObject();
    virtual char size(unsigned count, int fill);
    virtual unsigned size();
    virtual unsigned recordSize();
    virtual unsigned recordCount();
    virtual void activate();
    virtual VeldDataPtr slotAddress(VeldAttribute* attribute, unsigned index);
    virtual VeldTypePtr& slotType(VeldAttribute* attribute, unsigned index);

    VELD_TYPE(VeldObject)

    static void* operator new(std::size_t size);
    // The place of an object in a design stays empty until its section closes, so that whatever still refers to it
    // reads null. An object made with plain new goes back to the heap: nothing may refer to it any more.
    static void operator delete(void* start, std::size_t size) noexcept;

    void modified() noexcept { m_flags |= flag_modified; }
    // Whether a value was set since the object came to be, if only to an empty aggregate that a getter made.
    bool is_modified() const noexcept { return m_flags & flag_modified; }
    bool is_noted() const noexcept { return m_flags & flag_noted; }
    bool is_owned() const noexcept { return m_flags & flag_owned; }
    void owned(bool yes) noexcept {
        m_flags = static_cast<std::uint8_t>(yes ? m_flags | flag_owned : m_flags & ~flag_owned);
    }

    VeldDesignSection* design_section();  // null for objects outside any design
    VeldDesign* design();
    bool isDesign();

    // The object's number in its design: of an object read from an exchange file its instance number there.
    std::uint64_t p21_id() const noexcept { return m_number < large_number ? m_number : noted_number(); }
    void p21_id(std::uint64_t number);
    // The same; 0 for numbers that it can't hold.
    unsigned oid() const noexcept { return p21_id() <= ~0u ? static_cast<unsigned>(p21_id()) : 0; }
    void oid(unsigned number) { p21_id(number); }

    // With a null name: the member that a select holds, or the element attribute of an aggregate.
    VeldAttribute* getAttribute(const char* name);

    // Generic access by name, or by position to an aggregate's elements. The name may be preceded by the
    // declaring entity ("si_unit.name") where an object has two attributes of one name. The put functions
    // answer 0 and change nothing when there is no such attribute or it takes no such value. Beside a name the index
    // means nothing. Where a select stands, an object is put into a new one; an enumeration's value goes by its name.
    char putObject(VeldObject* value, const char* attribute, unsigned index);
    char putObject(VeldObject* value, unsigned index);
    char putString(const char* value, const char* attribute, unsigned index);
    char putString(const char* value, unsigned index);
    VeldObject* getObject(const char* attribute);
    // The element of an aggregate, the attribute of an entity object by its place in the record, or (0) what a select
    // holds; null when there is no object.
    VeldObject* objectAt(unsigned index);
    const char* getString(const char* attribute);
    const char* stringAt(unsigned index);  // at the same places
    // Calls f with each entity object that this one refers to, also in aggregates and selects, and the attribute's
    // name; also with what the reader could not understand refers to, without a name where there is no attribute.
    void each_reference(const std::function<void(const char* attribute, VeldObject* object)>& f);

    bool has_value(const char* attribute);
    void clear_value(const char* attribute);

    void add_manager(VeldManager* manager);  // owned by the object from then on
    VeldManager* find_manager(unsigned type);

protected:
    void forget_notes() noexcept;  // and managers

    enum : std::uint8_t {
        flag_modified = 1,
        flag_noted = 2,        // the section keeps notes on some of its values
        flag_managed = 4,      // managers are attached
        flag_provisional = 8,  // an aggregate that a getter made and nobody has filled
        flag_gaps = 16,        // an aggregate with gaps
        flag_owned = 32,       // an aggregate that a getter made and that goes with its object
        flag_walked = 64,      // an aggregate that iterators may stand in
        flag_indexed = 128,    // a select whose changes an index waits for
    };

private:
    void find_references(const std::function<void(const char* attribute, VeldObject* object)>& f);

    friend class VeldAggregate;
    friend class VeldElementIndex;
    friend class VeldNotes;
    friend class VeldUnion;
    friend class VeldP21Reader;
    static constexpr std::uint64_t large_number = std::uint64_t{1} << 39;  // from here on it is noted
    std::uint64_t noted_number() const noexcept;

    std::uint64_t m_number : 40;
    std::uint64_t m_flags : 8;
    // Of an aggregate: how often elements changed their places. m_number counts on, from large_number.
    std::uint64_t m_changes : 16;
};

// Base of all entity classes.
class VELD_API VeldStructure : public VeldObject {
public:
    VeldTypePtr& classType() override;
    VeldDataPtr slotAddress(VeldAttribute* attribute, unsigned index) override;
    VELD_TYPE(VeldStructure)
};

// Reports that a client's class adds data to a registered one, whose parts then lie elsewhere than its descriptor says,
// and throws std::bad_alloc, as a new that has nothing to give does.
[[noreturn]] VELD_API void veld_refuse_class();

// In a class that has a descriptor: new X on the heap, new (section, domain) X in a design.
#define VELD_ALLOCATION(X)                                                                                            \
public:                                                                                                               \
    static void* operator new(std::size_t size) {                                                                     \
        if (std::is_base_of_v<VeldStructure, X> && size != sizeof(X)) veld_refuse_class();                            \
        return VeldObject::operator new(size);                                                                        \
    }                                                                                                                 \
    static void* operator new(std::size_t size, VeldDesignSection* section, VeldDomain* domain) noexcept {            \
        return veld_new(size, section, domain, veldtype_##X);                                                         \
    }                                                                                                                 \
    static void operator delete(void* start, std::size_t size) noexcept { VeldObject::operator delete(start, size); } \
    /* When the constructor threw. */                                                                                 \
    static void operator delete(void* start, VeldDesignSection*, VeldDomain*) noexcept {                              \
        VeldObject::operator delete(start, sizeof(X));                                                                \
    }                                                                                                                 \
    VELD_TYPE(X)

// An extension that a client attaches to an object.
class VELD_API VeldManager {
public:
    VeldManager() = default;
    VeldManager(const VeldManager&) = delete;
    VeldManager& operator=(const VeldManager&) = delete;
    virtual ~VeldManager();
    virtual unsigned manager_type() = 0;
    static unsigned new_manager_type();
};

// True when the address is that of an object, neither null nor the marker nor the place of a deleted object
// (whose first word, where every part of a live one has its table pointer, is null).
inline bool veld_is_object(const void* address) {
    if (reinterpret_cast<std::uintptr_t>(address) + 1 <= 1) return false;
    const void* first;
    std::memcpy(&first, address, sizeof first);
    return first != nullptr;
}

// A pointer to any part of an object, perhaps of a deleted one: C++ could not find the VeldObject among its zeros.
class VeldAnyPart {
public:
    VeldAnyPart(std::nullptr_t) {}
    template <class T> VeldAnyPart(T* part) : m_object(veld_is_object(part) ? part : nullptr) {}
    VeldObject* object() const { return m_object; }  // null when it was deleted

private:
    VeldObject* m_object = nullptr;
};

// Destroys one object; what refers to it reads null from then on. Null and what was deleted before are passed over.
VELD_API void veld_delete(VeldAnyPart part);

// The part of another type in the object, or in what it holds when it is a select; null when there is none.
VELD_API void* veld_cast(VeldObject* object, VeldTypePtr& type);

// From any part of an object to another class of it: veld_cast<mek_face>(item).
template <class T> T* veld_cast(VeldObject* object) {
    static_assert(std::is_same_v<typename T::veld_self, T>, "this class is not registered");
    return static_cast<T*>(veld_cast(object, T::veld_type()));
}

// Storing simple values: marks the owner modified and stores. Texts are copied; null and "" are different. The copy
// belongs to the owner's design, or to the owner itself when it has none.
VELD_API void veld_update_prim(VeldObject* owner, char** slot, const char* value);
VELD_API void veld_update_prim(VeldObject* owner, double* slot, double value);
VELD_API void veld_update_prim(VeldObject* owner, int* slot, int value);
VELD_API void veld_update_prim(VeldObject* owner, char* slot, char value);

// Gives back what belongs to this part of an object outside all designs: texts, and aggregates that its getters made.
VELD_API void veld_drop_values(void* part, VeldTypePtr& type) noexcept;

// Of an object outside all designs: an aggregate that its getter made goes with it even if it has another one now.
VELD_API void veld_replace_aggregate(VeldObject* owner, void* aggregate);

// A reference holding this value has not been resolved yet.
inline constexpr std::uintptr_t veld_unresolved = ~std::uintptr_t{0};

// Resolves the marked reference in the slot and stores the object there; null when it cannot.
VELD_API void* veld_access_object(VeldObject* owner, void* slot);
// Marks the slot: its object is the one that has this number in the owner's design when it is first asked for.
VELD_API void veld_defer_object(VeldObject* owner, void* slot, VeldTypePtr& type, std::uint64_t number);

// An empty aggregate for an attribute that has none, made by the attribute's getter.
VELD_API void* veld_make_aggregate(VeldObject* owner, void* slot, VeldTypePtr& type);

// Remembers that the zero in the slot is a value and not its absence.
VELD_API void veld_note_zero(VeldObject* owner, void* slot);
// Drops what was remembered of the slot.
VELD_API void veld_forget_note(VeldObject* owner, void* slot);

// Something else refers to it now: an aggregate no longer goes with the object whose getter made it.
inline void veld_share_aggregate(void* object) noexcept {
    auto* shared = static_cast<VeldObject*>(object);
    if (veld_is_object(object) && shared->is_owned()) shared->owned(false);
}

// The accessors of generated classes are made of these.

template <class Owner, class T> T* veld_reference(Owner* owner, T*& slot) {
    if (veld_is_object(slot)) return slot;
    if (reinterpret_cast<std::uintptr_t>(slot) != veld_unresolved) return nullptr;
    return veld_access_object(owner, &slot) ? slot : nullptr;
}

template <class Owner, class T> T* veld_aggregate(Owner* owner, T*& slot, VeldTypePtr& type) {
    if (veld_is_object(slot)) return slot;
    if (reinterpret_cast<std::uintptr_t>(slot) == veld_unresolved)
        return veld_access_object(owner, &slot) ? slot : nullptr;
    return static_cast<T*>(veld_make_aggregate(owner, &slot, type));
}

template <class Owner, class T> void veld_store(Owner* owner, T& slot, T value) {
    VeldObject* object = owner;
    object->modified();
    slot = value;
    if (!std::is_pointer_v<T> && object->is_noted()) veld_forget_note(object, &slot);
}

template <class Owner, class T> void veld_store_aggregate(Owner* owner, T*& slot, T* value) {
    veld_share_aggregate(value);
    if (slot && slot != value) veld_replace_aggregate(owner, slot);
    veld_store(owner, slot, value);
}

// For numbers, BOOLEANs and LOGICALs that can be absent: a zero is a value.
template <class Owner, class T> void veld_store_optional(Owner* owner, T& slot, T value) {
    veld_store(owner, slot, value);
    if (value == T{}) veld_note_zero(owner, &slot);
}
