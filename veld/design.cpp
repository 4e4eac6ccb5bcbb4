/*
 * Keeps designs and contexts in locked registers, gives each design its names, numbers, schemas
 * and header records, and walks through its objects. A schema is a design that holds a dictionary:
 * addName files its domains, and activate() ties them to the registered types and records whether
 * that went without a fault. Designs are counted by their holders, namely the workspace and the
 * designs that use them as schemas, and the last release destroys them. VeldWalk reads the store's
 * chunks directly; activation uses it to find redeclared attributes and defined types.
 */
#include <veld/design_state.h>
#include <veld/message.h>

#include <algorithm>
#include <cstdarg>
#include <ctime>
#include <mutex>
#include <string_view>

namespace {

// A list for all threads.
template <class T> class Register {
public:
    // The register keeps the pointer only and does not own the item.
    void add(T* item) {
        std::lock_guard lock(m_mutex);
        m_items.push_back(item);
    }
    // False when the item is not registered, which lets a caller act only if it was the one that
    // took it out.
    bool remove(T* item) {
        std::lock_guard lock(m_mutex);
        auto found = std::find(m_items.begin(), m_items.end(), item);
        if (found == m_items.end()) return false;
        m_items.erase(found);
        return true;
    }
    // Returns the first match in the order of registration. The lock is held while `fits` runs,
    // and std::mutex cannot be locked twice by one thread, so `fits` must not use the same
    // register.
    template <class Fits> T* find(Fits fits) {
        std::lock_guard lock(m_mutex);
        auto found = std::find_if(m_items.begin(), m_items.end(), fits);
        return found == m_items.end() ? nullptr : *found;
    }

private:
    std::mutex m_mutex;
    std::vector<T*> m_items;
};

// Created on first use, so it works however early it is needed, and never destroyed, so it still
// works while other statics are torn down at exit.
Register<VeldDesign>& designs() {
    static auto* all = new Register<VeldDesign>();
    return *all;
}

Register<VeldAPContext>& contexts() {
    static auto* all = new Register<VeldAPContext>();
    return *all;
}

}  // namespace

VeldInterface VELD;

std::string veld_lower(std::string text) {
    // Calls the overload for a single char, so this is no recursion.
    for (char& c : text) c = veld_lower(c);
    return text;
}

VeldAPContext::VeldAPContext(const char* name, int number) : m_name(name), m_number(number) { contexts().add(this); }

// Letter case is ignored and contexts without a name are passed over. When several fit, the one
// registered first is found.
VeldAPContext* VeldAPContext::find(const char* name) {
    if (!name) return nullptr;
    return contexts().find(
        [name](VeldAPContext* context) { return context->name() && veld_strcasecmp(context->name(), name) == 0; });
}

VeldAPContext* VeldAPContext::find(int number) {
    return contexts().find([number](VeldAPContext* context) { return context->number() == number; });
}

VeldAPContext* VeldDesignSection::ap_context() const {
    // The section's own context comes first, then that of its design; null when there is neither.
    return m_context || !m_design ? m_context : m_design->own_ap_context();
}

void VeldDesignSection::own_ap_context(VeldAPContext* context) { m_context = context; }

VeldDesign::VeldDesign(const char* name) : m_state(new State(this)) { m_state->name = name ? name : ""; }

VeldDesign::~VeldDesign() {
    // Managers may still look at the design and its objects.
    forget_notes();
    m_state->section.store().notes().clear();
    // The types outlive their dictionary.
    if (!m_state->domains.empty())
        for (VeldType* type : VeldType::all())
            if (type->domain() && VeldDesignSection::of(type->domain()) == &m_state->section)
                type->note_domain(nullptr);
    delete m_state->aliases;
    // Gives back the hold that addSchema took, which destroys a schema when nobody else holds it.
    for (VeldDesign* schema : m_state->schemas) schema->release();
}

void VeldDesign::release() {
    if (--m_state->holders == 0) delete this;
}

const char* VeldDesign::design_name() const { return m_state->name.c_str(); }
VeldDesignSection* VeldDesign::dflt_section() { return &m_state->section; }
VeldAPContext* VeldDesign::own_ap_context() const { return m_state->context; }
void VeldDesign::own_ap_context(VeldAPContext* context) { m_state->context = context; }

// Null when the domain is null, has no type yet, or its type has no creator.
VeldObject* VeldDesign::pnewInstance(VeldDomain* domain, unsigned capacity) {
    VeldType* type = domain ? domain->type() : nullptr;
    return type && type->creator() ? type->creator()(dflt_section(), domain, capacity) : nullptr;
}

// A name given again replaces the earlier entry. Names keep their case, but domains are filed a
// second time in lower case: after addName("Gear", domain), findDomain("GEAR") finds it while
// findObject("GEAR") does not.
void VeldDesign::addName(const char* name, VeldObject* object) {
    if (!name) return;
    veld_share_aggregate(object);
    m_state->names[name] = object;
    if (auto* domain = veld_cast<VeldDomain>(object)) m_state->domains[veld_lower(name)] = domain;
}

VeldObject* VeldDesign::findObject(const char* name) {
    auto found = name ? m_state->names.find(name) : m_state->names.end();
    // A name can outlast its object, so the entry counts only while an object is still there.
    return found != m_state->names.end() && veld_is_object(found->second) ? found->second : nullptr;
}

VeldObject* VeldDesign::findObject(std::uint64_t number) { return m_state->numbers.find(this, number); }

// A schema already in the list is not counted again. That keeps one hold for each entry, to match
// the single release in the destructor.
void VeldDesign::addSchema(VeldDesign* schema) {
    auto& schemas = m_state->schemas;
    if (!schema || std::find(schemas.begin(), schemas.end(), schema) != schemas.end()) return;
    schemas.push_back(schema);
    ++schema->m_state->holders;
}

const std::vector<VeldDesign*>& VeldDesign::schemas() const { return m_state->schemas; }

VeldDomain* VeldDesign::findDomain(const char* name) {
    auto found = m_state->domains.find(veld_lower(name ? name : ""));
    return found != m_state->domains.end() && veld_is_object(found->second) ? found->second : nullptr;
}

DictionaryOfString* VeldDesign::aliases() { return m_state->aliases; }

// The design owns the dictionary and deletes the one it replaces; passing the present one again
// leaves it alone.
void VeldDesign::aliases(DictionaryOfString* dictionary) {
    if (dictionary != m_state->aliases) delete m_state->aliases;
    m_state->aliases = dictionary;
}

bool VeldDesign::is_schema() const { return m_state->usable_schema; }

std::string veld_time_stamp() {
    std::time_t now = std::time(nullptr);
    std::tm parts{};
#if defined(_WIN32)
    // The Windows function takes its arguments in the reverse order of gmtime_r.
    gmtime_s(&parts, &now);
#else
    gmtime_r(&now, &parts);
#endif
    char text[32];
    // The time is UTC, hence the fixed offset. The text has 25 characters for a year of four
    // digits.
    std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S+00:00", &parts);
    return text;
}

// Returns the header record of that name, whatever its case, and makes it if needed. Only
// file_description and file_name can be made, and only while header_section_schema is in the
// workspace; otherwise the result is null.
VeldObject* VeldDesign::header(const char* name) {
    auto is = [name](const char* other) { return name && veld_strcasecmp(name, other) == 0; };
    for (VeldObject* record : m_state->headers)
        if (veld_is_object(record) && is(record->classType()->name())) return record;
    // Not findDesign, which would report an error when the schema is absent.
    VeldDesign* schema = VELD.findDesignInWorkspace("header_section_schema");
    VeldDomain* domain = schema && (is("file_description") || is("file_name")) ? schema->findDomain(name) : nullptr;
    VeldObject* record = domain ? pnewInstance(domain, 0) : nullptr;
    if (!record) return nullptr;
    m_state->add_header(record);
    // Fills each field so that none is left without a value: texts become empty, and any other
    // field is taken for a list of strings and gets one empty text.
    for (const VeldField& field : record->classType()->fields()) {
        if (field.kind == VeldKind::text)
            record->putString("", field.name(), 0);
        else if (auto* texts = new (dflt_section(), nullptr) ListOfString)
            record->putObject(texts->add(""), field.name(), 0);
    }
    // These must follow the loop, which would blank them again.
    record->putString("2;1", "implementation_level", 0);
    record->putString("veld", "preprocessor_version", 0);
    // Without a separator find_last_of gives npos, and adding 1 wraps to 0, so the whole name
    // stays. For "parts/gear.stp" the separator is at 5 and the name starts at 6.
    record->putString(design_name() + (m_state->name.find_last_of("/\\") + 1), "name", 0);  // without folders
    record->putString(veld_time_stamp().c_str(), "time_stamp", 0);
    return record;
}

namespace {

// Binds a schema's dictionary to the registered classes.
class Activation {
public:
    // Collects the types that may serve this schema: its own and those that name no schema, such
    // as the built-in ones. Generic record types are left out. When two have the same name, the
    // first registered one stays.
    Activation(VeldDesign* design, VeldDesign::State& state) : m_design(design), m_state(state) {
        // The size is read anew each time, so the loop holds even if force_load registers further
        // types.
        for (std::size_t i = 0; i < VeldType::all().size(); ++i) {
            VeldType* type = VeldType::all()[i];
            type->force_load();
            const char* schema = type->schema_name();
            if (schema && m_state.name == schema) m_has_classes = true;
            bool is_record = !type->prototype() && type->kind() == VeldKind::object;  // made for some other domain
            if (!is_record && (!schema || m_state.name == schema)) m_types.emplace(type->name(), type);
        }
    }

    // The order is needed: check() and the lists below use the types that bind() sets, and
    // notes_complete() comes after the last note. The three lists are cleared first, so that a
    // second activation does not double their entries.
    bool run() {
        m_state.complexes.clear();
        m_state.fit_priority.clear();
        m_state.defined_types.clear();
        for (auto& [name, domain] : m_state.domains)
            if (veld_is_object(domain)) bind(domain);
        for (auto& [name, domain] : m_state.domains)
            if (veld_is_object(domain)) check(domain);
        each("_____VELD_OPTIONALS", [](VeldObject* object) {
            auto* attribute = veld_cast<VeldAttribute>(object);
            if (!attribute || !attribute->owner()) return false;
            attribute->owner()->note_optional(attribute->variable());
            return true;
        });
        each("_____VELD_ABSTRACT", [](VeldType* type) { type->note_abstract(); });
        each("_____VELD_COMPLEX", [this](VeldType* type) { m_state.complexes.push_back(type); });
        each("_____VELD_FIT_PRIORITY", [this](VeldType* type) { m_state.fit_priority.push_back(type); });

        VeldWalk walk(m_design, nullptr);
        while (walk.next()) {
            std::string_view kind = walk.type()->name();
            if (kind == "VeldRefined") refined(walk.object());
            if (kind == "VeldDefType") defined(walk.object());
        }
        VeldType::notes_complete();
        // Made here, before there are other threads.
        for (auto& [name, domain] : m_state.domains)
            if (m_sound && veld_is_object(domain)) domain->typeAttributes();
        return m_sound;
    }

private:
    // Records the fault and goes on, so that one activation can report faults in several domains.
    void fail(const std::string& fault) {
        m_sound = false;
        veld_ec()->error("Schema %s: %s.", m_state.name.c_str(), fault.c_str());
    }

    void bind(VeldDomain* domain) {
        // A registered class takes precedence over a type the domain already has; a domain with
        // neither stays unbound.
        auto found = m_types.find(domain->name() ? domain->name() : "");
        if (found != m_types.end()) domain->type(found->second);
        VeldType* type = domain->type();
        if (!type) return;
        // Aggregates belong to no schema; the first dictionary that describes one keeps it.
        if (type->schema_name() || !type->domain()) type->note_domain(domain);
        if (!domain->attributes()) return;
        // Generic records hold what their supertypes declare too, before their own.
        unsigned own = domain->attributes()->size(), all = static_cast<unsigned>(type->variables().size());
        unsigned first = found == m_types.end() && all > own ? all - own : 0;
        for (unsigned i = 0; i < own && first + i < all; ++i)
            if (VeldAttribute* attribute = domain->attributes()->get(i)) attribute->bind(type, first + i);
    }

    void check(VeldDomain* domain) {
        std::string name = domain->name() ? domain->name() : "?";
        if (!domain->supers() || !domain->attributes()) return fail(name + " is not described completely");
        for (VeldDomain* super : *domain->supers())
            if (!super) return fail("a supertype of " + name + " is missing");
        for (VeldAttribute* attribute : *domain->attributes())
            if (!attribute || !attribute->domain()) return fail(name + " has an attribute without a type");
        // Without classes for this schema its records are generic, and there is nothing to compare
        // with.
        if (!m_has_classes) return;
        // A generic type does not count as a class, so the name must be among the collected types
        // too.
        VeldType* type = m_types.count(name) ? domain->type() : nullptr;
        if (!type) return fail("there is no class for " + name);
        // Equal sizes are also what makes get(i) below stay in range.
        if (type->variables().size() != domain->attributes()->size())
            return fail(name + " does not have the attributes of its class");
        for (unsigned i = 0; i < type->variables().size(); ++i) {
            const char* attribute = domain->attributes()->get(i)->name();
            // bind() pairs attributes and variables by position alone, so a name in another place
            // would mean reading the wrong member.
            if (std::string_view(type->variables()[i].name) != (attribute ? attribute : ""))
                return fail(name + " has no attribute " + (attribute ? attribute : "?") + " in that place");
        }
    }

    // Runs `use` on the entries of a named list; a missing list is no fault. The parameter of
    // `use` selects the branch: an object is passed as it is and judged by the result, while a
    // type is taken from the entry's domain.
    template <class Use> void each(const char* list, Use use) {
        auto* aggregate = dynamic_cast<VeldAggregate*>(m_design->findObject(list));
        for (unsigned i = 0; aggregate && i < aggregate->size(); ++i) {
            auto* element = static_cast<VeldObject*>(aggregate->data().as<void*>()[i]);
            if constexpr (std::is_invocable_v<Use, VeldObject*>) {
                if (!element || !use(element)) fail(std::string(list) + " has an entry that means nothing");
            } else {
                auto* domain = veld_cast<VeldDomain>(element);
                if (domain && domain->type())
                    use(domain->type());
                else
                    fail(std::string(list) + " has an entry that means nothing");
            }
        }
    }

    // Needs attribute->owner(), which stays null until the attribute is bound, so this runs after
    // bind().
    void refined(VeldObject* record) {
        auto* attribute = veld_cast<VeldAttribute>(record->getObject("refined_att"));
        auto* domain = veld_cast<VeldDomain>(record->getObject("refined_by"));
        if (attribute && attribute->owner() && domain && domain->type())
            domain->type()->note_redeclared(attribute->owner(), attribute->variable());
        else
            fail("a redeclared attribute is not described completely");
    }

    void defined(VeldObject* record) {
        const char* name = record->getString("name");
        auto* stored_as = veld_cast<VeldDomain>(record->getObject("veld_def"));
        if (!name || !stored_as) return fail(std::string("the defined type ") + (name ? name : "?") + " has no type");
        VeldObject* base = record->getObject("express_def");
        const char* base_name = base ? base->getString("name") : nullptr;
        // A missing base is no fault and is stored as an empty name; only the name and the stored
        // type are required.
        m_state.defined_types[name] = {stored_as, base_name ? base_name : ""};
    }

    VeldDesign* m_design;
    VeldDesign::State& m_state;
    // The keys are views of the types' own names, which must therefore outlive this object.
    std::unordered_map<std::string_view, VeldType*> m_types;
    bool m_has_classes = false;
    bool m_sound = true;
};

}  // namespace

void VeldDesign::activate() { m_state->usable_schema = Activation(this, *m_state).run(); }

// Keys are short names and values the long ones. A domain that already has a short name keeps it,
// and names the schema does not know are skipped.
void veld_merge_aliases(VeldDesign* schema, DictionaryOfString* aliases) {
    if (!schema || !aliases) return;
    for (unsigned i = 0; i < aliases->size(); ++i) {
        VeldDomain* domain = schema->findDomain(aliases->listOfValues()->get(i));
        if (domain && !domain->short_name()) domain->short_name(aliases->key(i));
    }
}

// Compares the bytes only, since the base of the prefix passed in has no meaning yet.
const VeldOIDPrefix* VeldDesignIndex::findPrefix(const VeldOIDPrefix* prefix) const {
    for (auto& known : m_prefixes)
        if (std::memcmp(known->bytes, prefix->bytes, sizeof prefix->bytes) == 0) return known.get();
    return nullptr;
}

const VeldOIDPrefix* VeldDesignIndex::addPrefix(const VeldOIDPrefix* prefix) {
    constexpr unsigned low_bits = 12;
    auto base = static_cast<unsigned>(m_prefixes.size() + 1) << low_bits;
    // Bases are multiples of 4096: the first prefix gets 4096, the second 8192. With a 32-bit
    // unsigned the 1048576th would wrap to 0, which shifting back reveals, and null is returned
    // before anything is stored.
    if (base >> low_bits != m_prefixes.size() + 1) return nullptr;
    m_prefixes.push_back(std::make_unique<VeldOIDPrefix>(*prefix));
    m_prefixes.back()->base = base;
    // Each prefix has its own allocation, so this pointer stays valid when the vector grows.
    return m_prefixes.back().get();
}

VeldDesign* VeldInterface::newDesign(const char* name, void*) {
    auto* design = new VeldDesign(name);
    try {
        designs().add(design);
    } catch (const std::bad_alloc&) {
        // An unregistered design could never be closed, so it is released before the exception
        // goes on.
        design->release();
        throw;
    }
    return design;
}

void VeldInterface::closeDesign(VeldDesign* design) {
    // Only the call that takes the design out of the register gives up the workspace's hold. A
    // schema still used by other designs lives on but can no longer be found by name.
    if (design && designs().remove(design)) design->release();
}

VeldDesign* VeldInterface::findDesignInWorkspace(const char* name) {
    if (!name) return nullptr;
    // Unlike contexts, designs are matched with their exact case.
    return designs().find([name](VeldDesign* design) { return std::string_view(design->design_name()) == name; });
}

VeldDesign* VeldInterface::findDesign(const char* name) {
    VeldDesign* found = findDesignInWorkspace(name);
    if (!found) veld_ec()->report(veld_ec()->find_error(veld_error_design_not_found), name ? name : "");
    return found;
}

void VeldInterface::error(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    veld_ec()->verror(format, arguments);
    va_end(arguments);
}

VeldDesignIndex* VeldInterface::design_index() {
    static auto* index = new VeldDesignIndex();
    return index;
}

struct VeldWalk::State {
    VeldDesignSection::Store* store = nullptr;
    VeldChunk* chunk = nullptr;
    std::uint32_t *next = nullptr, *end = nullptr;  // of the chunk's entries; `next` is one past that to come
    // The newest entry when the walk began.
    VeldChunk* last_chunk = nullptr;
    std::uint32_t* last = nullptr;
    std::vector<unsigned> parts;  // where the part asked for lies in an object of each type
    std::uint64_t wanted[8] = {};

    void want(const VeldType* type, const VeldType* base) {
        unsigned index = type->index();
        // Subtypes are entered only while their part is absent, so one reached through several
        // supertypes is handled once.
        parts[index] = type == base ? 0 : type->offset_of(base);
        // The 512 bits are shared by types whose indexes differ by a multiple of 512: 600 and 88
        // both use bit 24 of word 1. A set bit is thus only a hint for skipping chunks, and next()
        // decides by `parts`.
        wanted[(index >> 6) & 7] |= std::uint64_t{1} << (index & 63);
        for (VeldType* subtype : type->subtypes())
            if (parts[subtype->index()] == VeldType::absent) want(subtype, base);
    }
    bool next_chunk() {
        // Also ends the walk at once when there is no design or no chunk, as both are then null.
        if (chunk == last_chunk) return false;
        chunk = chunk ? chunk->next : store->first_chunk();
        next = chunk->entries_end();
        // Entries are read from entries_end downwards. In the last chunk the walk stops at the
        // entry that was newest at its start, so objects made meanwhile are not visited.
        end = chunk == last_chunk ? last : chunk->entries_begin;
        bool any = parts.empty();
        for (int i = 0; i < 8; ++i) any |= (chunk->types[i] & wanted[i]) != 0;
        // No wanted type occurs in this chunk, so it is left without reading its entries.
        if (!any) next = end;
        return true;
    }
};

VeldWalk::VeldWalk(VeldDesign* design, VeldType* type) : m_state(new State) {
    if (!design) return;
    m_state->store = &design->dflt_section()->store();
    m_state->last_chunk = m_state->store->last_chunk();
    if (m_state->last_chunk) m_state->last = m_state->last_chunk->entries_begin;
    if (type) {
        m_state->parts.assign(VeldType::all().size(), VeldType::absent);
        m_state->want(type, type);
    }
}

VeldWalk::VeldWalk(VeldWalk&&) noexcept = default;
VeldWalk::~VeldWalk() = default;

bool VeldWalk::next() {
    State& state = *m_state;
    do {
        while (state.next != state.end) {
            std::uint32_t entry = *--state.next;
            // The low bits of an entry hold the type's index, the rest the object's distance from
            // the chunk in units of 8 bytes: a 5 there means 40 bytes.
            unsigned type = entry & ((1u << VeldChunk::type_bits) - 1);
            unsigned part = 0;
            if (!state.parts.empty()) {
                // An index beyond the table belongs to a type registered after the walk began.
                if (type >= state.parts.size() || state.parts[type] == VeldType::absent) continue;
                part = state.parts[type];
            }
            char* start = reinterpret_cast<char*>(state.chunk) + (std::size_t{entry >> VeldChunk::type_bits} << 3);
            // The entry of a deleted object stays in the chunk and is passed over.
            if (!veld_is_object(start)) continue;
            m_start = start;
            m_part = start + part;
            m_type = VeldType::all()[type];
            return true;
        }
    } while (state.next_chunk());
    return false;
}

// m_start is the raw start of the object, and the type knows how to get from there to its
// VeldObject. Call this only after next() returned true, as m_type is set there.
VeldObject* VeldWalk::object() const { return m_type->address()(m_start); }
