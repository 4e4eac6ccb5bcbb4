/*
 * Lets entities of the merged schema be read and written under the names that AP203 and AP224 have
 * for them. At start, meklib_add_protocol_names fills the schema's alias dictionary from two
 * tables and sets hooks on the domains. The write hook later looks in that same dictionary, by the
 * protocol of the section an object is in. The read hook picks the attributes that a record holds
 * and keeps the shortened list in a manager on the domain. The dictionary has to exist first,
 * which meklib_aliases sees to.
 */
#include "frame.h"

#include <meklib/meklib.h>

#include <mutex>
#include <string>

namespace {

struct Rename {
    const char* entity;
    const char* write_name;
    const char* short_name;
};

// An entity may stand in both tables: applied_approval_assignment is cc_design_approval here and
// feature_based_pp_approval_assignment below. That is why the keys for writing carry the
// protocol's label.
constexpr Rename ap203_names[] = {
    {"applied_approval_assignment", "cc_design_approval", "CCDSAP"},
    {"applied_certification_assignment", "cc_design_certification", "CCDSCR"},
    {"applied_contract_assignment", "cc_design_contract", "CCDSCN"},
    {"applied_date_and_time_assignment", "cc_design_date_and_time_assignment", "CDDATA"},
    {"applied_person_and_organization_assignment", "cc_design_person_and_organization_assignment", "CDPAOA"},
    {"applied_security_classification_assignment", "cc_design_security_classification", "CDSC"},
    {"applied_document_reference", "cc_design_specification_reference", "CDS"},
    {"product_context", "mechanical_context", "MCHCNT"},
    {"product_definition_context", "design_context", "DSGCNT"},
};

constexpr Rename ap224_names[] = {
    {"applied_action_assignment", "feature_based_pp_action_assignment", "FBPAA"},
    {"applied_action_request_assignment", "feature_based_pp_action_request_assignment", "FBPARA"},
    {"applied_approval_assignment", "feature_based_pp_approval_assignment", "FBP0"},
    {"applied_date_assignment", "feature_based_pp_date_assignment", "FBPDA"},
    {"applied_organization_assignment", "feature_based_pp_organization_assignment", "FBPOA"},
    {"applied_person_and_organization_assignment", "feature_based_pp_person_and_organization_assignment", "FBPPAO"},
    {"applied_security_classification_assignment", "feature_based_pp_security_classification_assignment", "FBPSCA"},
};

// The dictionary's key for the name of an entity in a protocol: "WRITE AP203 product_context".
std::string name_key(const char* use, const MeklibProtocol& protocol, const char* entity) {
    // The spaces keep these keys apart from the plain aliases in the same dictionary, which have
    // none.
    return std::string(use) + ' ' + protocol.label + ' ' + entity;
}

// The name under which a protocol writes objects of the domain; null when it has none of its own.
const char* meklib_p21_write_name(VeldDomain* domain, VeldObject* object) {
    VeldDesign* schema = domain->design();
    DictionaryOfString* aliases = schema ? schema->aliases() : nullptr;
    if (!aliases || !object) return nullptr;

    // A design is not in a section, so its default section tells the protocol.
    VeldDesignSection* section =
        object->isDesign() ? static_cast<VeldDesign*>(object)->dflt_section() : object->design_section();
    const MeklibProtocol* protocol = meklib_protocol(meklib_get_schema(section));
    if (!protocol) return nullptr;

    // A missing short name falls through to the long one. An AP203 product_context gives MCHCNT
    // with short names on and mechanical_context with them off. Under AP203E2 it gives null, as
    // that label has no keys.
    if (VeldP21Writer::use_short_names)
        if (const char* name = aliases->get(name_key("SHORT", *protocol, domain->name()).c_str())) return name;
    return aliases->get(name_key("WRITE", *protocol, domain->name()).c_str());
}

// What the schema lacks is left out.
void meklib_add_ap_rename(const MeklibProtocol& protocol, VeldDesign* schema, const Rename& names) {
    VeldDomain* domain = schema->findDomain(names.entity);
    if (!domain) return;
    // An entity in both tables gets the same hook twice, which changes nothing, since the hook
    // finds the protocol only when it writes.
    domain->p21_write_name = meklib_p21_write_name;
    domain->add_short_name(names.short_name);

    DictionaryOfString* aliases = schema->aliases();
    // The first two entries lead from a protocol's name to the entity, for reading; the last two
    // lead from the entity to the name, for writing.
    aliases->put(names.write_name, names.entity);
    aliases->put(names.short_name, names.entity);
    aliases->put(name_key("WRITE", protocol, names.entity).c_str(), names.write_name);
    aliases->put(name_key("SHORT", protocol, names.entity).c_str(), names.short_name);
}

// Null equals nothing, not even null, so a domain without a short name matches no record by it.
bool same_name(const char* a, const char* b) { return a && b && veld_strcasecmp(a, b) == 0; }

// Records under another name than the domain's own hold no `name`.
ListOfVeldAttribute* meklib_p21_alias_attributes(VeldDomain* domain, VeldObject* object, const char* name) {
    ListOfVeldAttribute* all = domain->typeAttributes();
    if (same_name(name, domain->name()) || same_name(name, domain->short_name())) return all;

    static std::mutex first_use;  // of two files that are read at the same time
    // The lock spans the search, the making and the filling. A second thread that comes here thus
    // finds one manager with a complete list.
    std::lock_guard<std::mutex> lock(first_use);
    auto* manager = MeklibP21AttReadManager::find(domain);
    if (!manager) {
        manager = new MeklibP21AttReadManager;
        domain->add_manager(manager);
        // Keeps the order of the domain's attributes, as a record's values go by position: a,
        // name, b becomes a, b.
        for (VeldAttribute* attribute : *all)
            if (!same_name(attribute->name(), "name")) manager->fancy_read()->add(attribute);
    }
    // The returned list skips this attribute, so it is put here, for each object and not just when
    // the list is made.
    object->putString("", "name", 0);
    return manager->fancy_read();
}

}  // namespace

DictionaryOfString* meklib_aliases(VeldDesign* schema) {
    if (!schema->aliases()) {
        auto* aliases = new DictionaryOfString;
        // Set while the dictionary is still empty, so that all entries go in under the same rule.
        // Part 21 files write entity names in capitals, the tables in small letters.
        aliases->caseSensitive(0);
        schema->aliases(aliases);
    }
    return schema->aliases();
}

void meklib_add_protocol_names(VeldDesign* schema) {
    // Doesn't make the dictionary: call meklib_aliases for the schema before this.
    DictionaryOfString* aliases = schema->aliases();
    for (const Rename& names : ap203_names) meklib_add_ap_rename(*meklib_protocol(meklib_schema_ap203), schema, names);
    for (const Rename& names : ap224_names) meklib_add_ap_rename(*meklib_protocol(meklib_schema_ap224), schema, names);

    // These two are for reading: no WRITE or SHORT key goes in with them. A record named
    // advanced_brep_representation has no name attribute, hence the read hook below.
    aliases->put("machining_feature", "instanced_feature");
    aliases->put("advanced_brep_representation", "advanced_brep_shape_representation");
    if (VeldDomain* domain = schema->findDomain("advanced_brep_shape_representation"))
        domain->p21_read_attributes = meklib_p21_alias_attributes;
}

MeklibP21AttReadManager::MeklibP21AttReadManager() = default;
MeklibP21AttReadManager::~MeklibP21AttReadManager() = default;

// The cast relies on type() being a number that no other kind of manager has.
MeklibP21AttReadManager* MeklibP21AttReadManager::find(VeldObject* object) {
    return object ? static_cast<MeklibP21AttReadManager*>(object->find_manager(type())) : nullptr;
}

unsigned MeklibP21AttReadManager::type() {
    // Drawn from the runtime at the first call and then kept, so find and manager_type agree for
    // the whole process.
    static const unsigned type = VeldManager::new_manager_type();
    return type;
}

unsigned MeklibP21AttReadManager::manager_type() { return type(); }
