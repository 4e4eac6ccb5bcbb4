/*
 * Registers types while their static pointers are constructed and describes them later, when
 * force_load() runs a type's init function. That function chains calls such as super(),
 * superOffset() and variable(), which collect supertypes, part offsets and variables. From these,
 * fields() builds one flat list with the inherited fields. Field lists, attributes and domains are
 * made on first request and published through atomics, so a reader sees them whole or not at all.
 */
#include <veld/dictionary.h>
#include <veld/schema_class.h>
#include <veld/text.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <mutex>

namespace {

// Thousands of static initializers in any order register their types, so the register is made on first use and
// never destroyed.
std::vector<VeldType*>& registered_types() {
    static auto* types = new std::vector<VeldType*>();
    return *types;
}

constexpr unsigned most_types = 1u << 15;  // an object's entry in its chunk has 15 bits for its type

}  // namespace

VeldTypePtr::VeldTypePtr(const char* name, unsigned size, VeldObject* prototype, VeldCreator creator, VeldTypeInit init,
                         VeldAddress address)
    : m_type(new VeldType(this, name, size)) {
    m_type->m_prototype = prototype;
    m_type->m_creator = creator;
    m_type->m_init = init;
    m_type->m_address = address;
}

VeldTypePtr::VeldTypePtr(const char* name, unsigned size, VeldTypeInit init, VeldConversion)
    : m_type(new VeldType(this, name, size)) {
    m_type->m_init = init;
    m_type->m_address = veld_object_part<VeldObject>;  // lists can hold objects as mere VeldObjects
}

VeldType::VeldType(VeldTypePtr* pointer, const char* name, unsigned size)
    : m_pointer(pointer), m_name(name), m_size(size) {
    auto& types = registered_types();
    // Indexes run from 0, so the 32768th type gets 32767, the largest number that 15 bits hold.
    // One more would spill into the bits of an entry that give the object's place.
    if (types.size() == most_types) {
        std::fprintf(stderr, "veld: more than %u types; %s can not be registered\n", most_types, name);
        std::abort();
    }
    m_index = static_cast<unsigned>(types.size());
    types.push_back(this);
}

const std::vector<VeldType*>& VeldType::all() { return registered_types(); }

void VeldType::force_load() {
    // The state changes before m_init runs, so a type that is reached again through its own
    // description returns here instead of starting over.
    if (m_state != State::registered) return;
    m_state = State::loading;
    if (m_init) m_init(*m_pointer);
    // Offsets were noted with pointers to the type pointers and are resolved only now. The same
    // base at the same offset is kept once, as when an aggregate names one type as both kind and
    // base.
    for (const Offset& part : m_offsets) {
        std::pair<const VeldType*, unsigned> entry(part.base->raw(), part.offset);
        if (std::find(m_parts.begin(), m_parts.end(), entry) == m_parts.end()) m_parts.push_back(entry);
    }
    m_state = State::complete;
}

void* VeldType::prototype_start() const { return m_prototype ? m_prototype->_address() : nullptr; }

VeldType* VeldType::superOffset(VeldTypePtr&, VeldTypePtr& base, unsigned offset) {
    m_offsets.push_back({&base, offset});
    return this;
}

VeldType* VeldType::schema(const char* name) {
    m_schema = name;
    return this;
}

// Links both ways and copies the kind as it stands now, so the supertype must have its kind
// already. With several supertypes the last one added decides.
void VeldType::adopt(VeldTypePtr& super) {
    VeldType* type = super.operator->();
    m_supers.push_back(&super);
    type->m_subtypes.push_back(this);
    m_kind = type->m_kind;
    m_aggregate_kind = type->m_aggregate_kind;
}

VeldType* VeldType::virtual_super(VeldTypePtr& super) {
    adopt(super);
    return this;
}

VeldType* VeldType::super(VeldTypePtr& super) {
    adopt(super);
    return this;
}

VeldType* VeldType::variable(VeldTypePtr& type, const char* name, void* slot) {
    // A slot is an address inside the prototype: with the prototype at 1000 and the slot at 1024,
    // the offset is 24. Without a slot it is 0.
    unsigned offset =
        slot ? static_cast<unsigned>(static_cast<char*>(slot) - static_cast<char*>(prototype_start())) : 0;
    m_variables.push_back({name, &type, offset, false});
    return this;
}

VeldType* VeldType::enumerator(const char* name, int value) {
    // The value takes the place of the offset and there is no type, so code that follows the type
    // of a variable, like element(), must not be used on an enumeration.
    m_variables.push_back({name, nullptr, static_cast<unsigned>(value), false});
    return this;
}

VeldType* VeldType::make_complex() {
    m_complex = true;
    return this;
}

// An aggregate's element type is its first variable, put there by veld_describe_aggregate().
VeldType* VeldType::element() const { return m_variables.empty() ? nullptr : m_variables.front().type->operator->(); }

VeldType* VeldType::element_value() const {
    VeldType* type = element();
    return type && type->kind() == VeldKind::boolean ? veldtype_VeldLogical.operator->() : type;
}

// Searches the parts that force_load() gathered, so before loading every base is absent.
unsigned VeldType::offset_of(const VeldType* base) const {
    for (auto& part : m_parts)
        if (part.first == base) return part.second;
    return absent;
}

unsigned VeldType::distance(const VeldType* base) const {
    if (base == this) return 0;
    if (!is_a(base)) return absent;
    unsigned nearest = absent;
    // The shortest way up counts: a base reached in 3 steps by one supertype and in 2 by another
    // is 2 away. This relies on absent being larger than any real distance, and absent must not
    // have 1 added.
    for (VeldTypePtr* super : m_supers) nearest = std::min(nearest, super->operator->()->distance(base));
    return nearest == absent ? absent : nearest + 1;
}

void VeldType::add_fields(std::vector<VeldField>& fields, const VeldType* whole,
                          std::vector<const VeldType*>& seen) const {
    // A supertype shared by several others adds its fields once, at the first visit.
    if (std::find(seen.begin(), seen.end(), this) != seen.end()) return;
    seen.push_back(this);
    // Supertypes go first, so inherited fields stand before the type's own.
    for (VeldTypePtr* super : m_supers) super->operator->()->add_fields(fields, whole, seen);
    // Variable offsets count from the start of their own part. If that part lies at 48 in the
    // whole object, a variable at 16 becomes a field at 64.
    unsigned start = whole == this ? 0 : whole->offset_of(this);
    for (unsigned i = 0; i < m_variables.size(); ++i) {
        VeldType* type = m_variables[i].type->operator->();
        fields.push_back({const_cast<VeldType*>(this), i, start + m_variables[i].offset, type->m_kind,
                          m_variables[i].optional, false, type});
    }
}

void VeldType::mark_redeclared(std::vector<VeldField>& fields) const {
    for (auto& [declared_by, index] : m_redeclared)
        for (VeldField& field : fields)
            if (field.declared_by == declared_by && field.index == index) field.redeclared = true;
    // What a supertype redeclares holds for its subtypes too. The flag is only ever set, so
    // meeting a shared supertype twice does no harm.
    for (VeldTypePtr* super : m_supers) super->operator->()->mark_redeclared(fields);
}

const std::vector<VeldField>& VeldType::fields() const {
    std::vector<VeldField>* fields = m_fields.load(std::memory_order_acquire);
    if (fields) return *fields;
    auto made = std::make_unique<std::vector<VeldField>>();
    // Other kinds get an empty list; the variables of an enumeration have no type that
    // add_fields() could follow.
    if (m_kind == VeldKind::object) {
        std::vector<const VeldType*> seen;
        add_fields(*made, this, seen);
        mark_redeclared(*made);
    }
    // Several threads may build the list at once. The first to publish wins; for the others the
    // exchange loads the winner's list into fields, and their own is deleted on return.
    if (m_fields.compare_exchange_strong(fields, made.get(), std::memory_order_acq_rel)) fields = made.release();
    return *fields;
}

// Takes "x" or "point.x", where the part before the point must name the declaring type. A bare
// name gives the first match, so an inherited field comes before the type's own of the same name.
const VeldField* VeldType::field(const char* name) const {
    if (!name) return nullptr;
    const char* point = std::strchr(name, '.');
    std::string entity(name, point ? static_cast<std::size_t>(point - name) : 0);
    const char* attribute = point ? point + 1 : name;
    for (const VeldField& field : fields())
        if (veld_strcasecmp(field.name(), attribute) == 0 &&
            (!point || veld_strcasecmp(field.declared_by->name(), entity.c_str()) == 0))
            return &field;
    return nullptr;
}

// Here i counts the type's own variables, without inherited ones.
VeldAttribute* VeldType::attribute(unsigned i) {
    if (i >= m_variables.size()) return nullptr;
    if (VeldDomain* known = domain(); known && known->attributes()) {
        VeldAttribute* described = known->attributes()->get(i);
        // The domain's list is used only if its i-th entry really describes this variable;
        // otherwise the type's own array serves.
        if (described && described->owner() == this && described->variable() == i) return described;
    }
    VeldAttribute* attributes = m_attributes.load(std::memory_order_acquire);
    if (!attributes) {
        std::unique_ptr<VeldAttribute[]> made(::new VeldAttribute[m_variables.size()]);
        // All are bound before the array is published, so no other thread can get an unbound
        // attribute.
        for (unsigned k = 0; k < m_variables.size(); ++k) made[k].bind(this, k);
        if (m_attributes.compare_exchange_strong(attributes, made.get(), std::memory_order_acq_rel))
            attributes = made.release();
    }
    return attributes + i;
}

unsigned VeldType::find_variable(const char* name) const {
    for (unsigned i = 0; name && i < m_variables.size(); ++i)
        if (veld_strcasecmp(m_variables[i].name, name) == 0) return i;
    return absent;
}

VeldDomain* VeldType::acquireDomain() {
    if (VeldDomain* known = domain()) return known;
    static std::mutex first_use;
    std::lock_guard lock(first_use);
    // Tested again under the lock, as another thread may have made the domain while this one
    // waited. The lock is shared by all types and not recursive, so the constructor of VeldDomain
    // must not call back here.
    if (!domain()) m_domain.store(::new VeldDomain(this), std::memory_order_release);
    return domain();
}

// The index is not checked, so it must be that of an existing variable.
void VeldType::note_optional(unsigned variable) { m_variables[variable].optional = true; }

void VeldType::note_redeclared(VeldType* declared_by, unsigned variable) {
    std::pair<VeldType*, unsigned> entry(declared_by, variable);
    if (std::find(m_redeclared.begin(), m_redeclared.end(), entry) == m_redeclared.end()) m_redeclared.push_back(entry);
}

// Lists built by fields() before the notes came in hold old flags, so they are brought up to date
// in place. Types without a list yet pick the notes up when it is built.
void VeldType::notes_complete() {
    for (VeldType* type : all()) {
        std::vector<VeldField>* fields = type->m_fields.load();
        if (!fields) continue;
        for (VeldField& field : *fields) field.optional = field.variable().optional;
        type->mark_redeclared(*fields);
    }
}

const char* veld_build_aggname(const char* name, const char*) { return name; }

// All parts start at offset 0, the select itself included, so offset_of() finds each of them
// without moving the pointer.
void veld_describe_select(VeldTypePtr& type, const char* schema) {
    type->superOffset(type, veldtype_VeldObject, 0)
        ->superOffset(type, veldtype_VeldUnion, 0)
        ->superOffset(type, type, 0)
        ->schema(schema)
        ->super(veldtype_VeldUnion);
}

void veld_describe_aggregate(VeldTypePtr& type, VeldTypePtr& kind, VeldTypePtr& base, VeldTypePtr& element) {
    type->schema(nullptr)
        ->superOffset(type, veldtype_VeldObject, 0)
        ->superOffset(type, veldtype_VeldAggregate, 0)
        ->superOffset(type, kind, 0)
        ->superOffset(type, base, 0)
        ->superOffset(type, type, 0)
        ->super(base)
        ->variable(element, element.raw()->name(), type->prototype());
}

void veld_describe_enumeration(VeldTypePtr& type, const char* schema, const char* const* items, int count) {
    type->superOffset(type, veldtype_VeldEnum, 0)->super(veldtype_VeldEnum)->schema(schema);
    // Each item's value equals its position, so the third one gets 2.
    for (int i = 0; i < count; ++i) type->enumerator(items[i], i);
}
