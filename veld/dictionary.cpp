/*
 * Describes types at run time and makes types for domains that have no class of their own. A
 * domain gathers attributes from its supers and its own list; type() passes them to
 * VeldGenericType, which lays out one slot for each, and create() then makes objects by that
 * layout. Domains of attributes and types of domains ask for each other, so both are found on
 * demand. Separately, a dictionary numbers string keys in the order of their arrival, and
 * DictionaryOfString keeps its values under those numbers.
 */
#include <veld/dictionary.h>

#include <veld/schema_class.h>
#include <veld/text.h>

#include <unordered_map>

VeldAttribute::VeldAttribute() noexcept = default;

void VeldAttribute::bind(VeldType* owner, unsigned variable) {
    m_owner = owner;
    m_variable = variable;
    if (!m_name) veld_update_prim(this, &m_name, owner->variables()[variable].name);
}

// A domain that was set directly goes first; else the type of the bound variable supplies it. Null
// when there is neither.
VeldDomain* VeldAttribute::domain() {
    if (m_domain || !m_owner || !m_owner->variables()[m_variable].type) return m_domain;
    return m_owner->variables()[m_variable].type->operator->()->acquireDomain();
}

VeldDomain::VeldDomain() noexcept = default;
// The record exists from the start, so typeAttributes() returns it as it is and gathers nothing
// from supers.
VeldDomain::VeldDomain(VeldType* type) : m_record(new ListOfVeldAttribute), m_type(type) {
    veld_update_prim(this, &m_name, type->name());
}

void VeldDomain::add_short_name(const char* name) {
    if (!m_other_short_names) m_other_short_names = new (design_section(), nullptr) ListOfString;
    if (m_other_short_names) m_other_short_names->add(name);
}

bool VeldDomain::has_short_name(const char* name) const {
    auto is_it = [name](const char* known) { return known && veld_strcasecmp(known, name) == 0; };
    bool found = is_it(m_short_name);
    // Threads share this list: an iterator would mark it.
    for (unsigned i = 0; !found && m_other_short_names && i < m_other_short_names->size(); ++i)
        found = is_it(m_other_short_names->get(i));
    return found;
}

// Attributes of supers come first, in the order of the supers, then the domain's own. One that
// comes through two supers stands once: supers with x, y and x, z and an own w give x, y, z, w.
// The result is kept, so supers and attributes have to be complete before the first call.
ListOfVeldAttribute* VeldDomain::typeAttributes() {
    if (m_record) return m_record;
    auto* record = new (design_section(), nullptr) ListOfVeldAttribute();
    if (m_supers)
        for (VeldDomain* super : *m_supers)
            if (super)
                for (VeldAttribute* attribute : *super->typeAttributes()) record->addIfAbsent(attribute);
    if (m_attributes)
        for (VeldAttribute* attribute : *m_attributes) record->add(attribute);
    return m_record = record;
}

namespace {

// An object of a domain without a class of its own: its values follow it in memory, eight bytes each.
class GenericObject : public VeldStructure {
public:
    explicit GenericObject(VeldType* type) : m_type(type) {}
    VeldTypePtr& classType() override { return m_type->pointer(); }

private:
    VeldType* m_type;
};

char* lasting_copy(const char* text) {
    std::size_t size = std::strlen(text) + 1;
    return static_cast<char*>(std::memcpy(::operator new(size), text, size));
}

}  // namespace

// Makes the type of such objects.
struct VeldGenericType {
    static VeldObject* create(VeldDesignSection* section, VeldDomain* domain, unsigned) {
        VeldType* type = domain ? domain->type() : nullptr;
        if (!type) return nullptr;
        void* place = veld_new(type->size(), section, domain, type->pointer());
        if (!place) return nullptr;
        // Has to come before the constructor, which fills the start of the same memory.
        std::memset(place, 0, type->size());
        auto* object = ::new (place) GenericObject(type);
        for (const VeldField& field : type->fields())
            if (field.kind == VeldKind::enumeration)
                *reinterpret_cast<int*>(static_cast<char*>(place) + field.offset) = -1;
        return object;
    }

    static VeldType* make(VeldDomain* domain) {
        ListOfVeldAttribute* attributes = domain->typeAttributes();
        // Each attribute takes a slot of pointer size, whatever its kind. On a 64-bit platform
        // three attributes lie 0, 8 and 16 bytes behind the GenericObject, which makes 24 bytes
        // more in all.
        auto size = static_cast<unsigned>(sizeof(GenericObject) + attributes->size() * sizeof(void*));
        auto* pointer =
            new VeldTypePtr(lasting_copy(domain->name()), size, nullptr, create, nullptr, veld_object_part<VeldObject>);
        VeldType* type = pointer->raw();
        type->superOffset(*pointer, veldtype_VeldObject, 0)
            ->superOffset(*pointer, veldtype_VeldStructure, 0)
            ->superOffset(*pointer, *pointer, 0)
            ->super(veldtype_VeldStructure);
        // With m_type still null, VeldDomain::type() would come back here from the loop below
        // without end.
        domain->type(type);  // an attribute may be of this very type
        unsigned offset = sizeof(GenericObject);
        for (VeldAttribute* attribute : *attributes) {
            VeldDomain* value = attribute->domain();
            VeldType* value_type = value ? value->type() : nullptr;
            if (!value_type) return nullptr;
            type->m_variables.push_back({lasting_copy(attribute->name()), &value_type->pointer(), offset, false});
            offset += sizeof(void*);
        }
        return type;
    }
};

// Made at first use, and only for a named domain whose first super has a type of kind object.
// Further supers have no say in that, though their attributes are included.
VeldType* VeldDomain::type() {
    if (m_type || !m_supers || !m_name) return m_type;
    VeldDomain* super = m_supers->first();
    VeldType* super_type = super ? super->type() : nullptr;
    if (super_type && super_type->kind() == VeldKind::object) m_type = VeldGenericType::make(this);
    return m_type;
}

// `keys` has the keys by number, as they were first spelled; `places` leads from the form used for
// comparing to the number.
struct VeldDictionary::Index {
    bool sensitive = true;
    std::unordered_map<std::string, unsigned> places;
    std::vector<std::string> keys;

    std::string form(const char* key) const {
        std::string text(key);
        if (!sensitive) veld_strtoupper(text.data());
        return text;
    }
};

VeldDictionary::VeldDictionary() : m_index(new Index) {}
VeldDictionary::~VeldDictionary() = default;

// The forms depend on the setting, so all are entered again. emplace() keeps what is there: with
// "Ab" as 0 and "AB" as 1, both lead to 0 once case is ignored, while key(1) still gives "AB".
void VeldDictionary::caseSensitive(char sensitive) {
    m_index->sensitive = sensitive != 0;
    m_index->places.clear();
    for (unsigned i = 0; i < m_index->keys.size(); ++i)
        m_index->places.emplace(m_index->form(m_index->keys[i].c_str()), i);
}

unsigned VeldDictionary::findIndex(const char* key) {
    if (!key) return veld_not_found;
    auto place = m_index->places.find(m_index->form(key));
    return place == m_index->places.end() ? veld_not_found : place->second;
}

const char* VeldDictionary::key(unsigned i) const {
    return i < m_index->keys.size() ? m_index->keys[i].c_str() : nullptr;
}

unsigned VeldDictionary::size() { return static_cast<unsigned>(m_index->keys.size()); }

// Gives the number of a known key, or adds the key. size() is taken before the key is appended, so
// it is the new number. The key must not be null, which put() checks.
unsigned VeldDictionary::index_for(const char* key) {
    auto [place, added] = m_index->places.emplace(m_index->form(key), size());
    if (added) m_index->keys.emplace_back(key);
    return place->second;
}

DictionaryOfString::DictionaryOfString() = default;

void DictionaryOfString::put(const char* key, const char* value) {
    if (key) m_values.put(value, index_for(key));
}
