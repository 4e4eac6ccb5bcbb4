#include "dictionary_tables.h"
#include "frame.h"

#include <meklib/meklib.h>

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

// Null for the empty text.
const char* text(MeklibText position) { return position ? meklib_embedded_texts + position : nullptr; }

// The records of the objects from first to end - 1, in a table sorted by owner.
template <class Record> MeklibTable<Record> records_of(const MeklibTable<Record>& table, unsigned first, unsigned end) {
    auto before = [](const Record& record, unsigned owner) { return record.owner < owner; };
    const Record* from = std::lower_bound(table.begin(), table.end(), first, before);
    const Record* to = std::lower_bound(from, table.end(), end, before);
    return {from, static_cast<std::uint32_t>(to - from)};
}

class Builder {
public:
    Builder();
    void build();

private:
    struct Part {
        const MeklibEmbeddedDesign* record;
        unsigned first, end;  // its objects
        unsigned first_alias, alias_end;
        VeldDesign* design;
        bool existed;
        bool whole = true;
    };

    VeldObject* object(MeklibObjectIndex index) const {
        return index < 0 ? m_builtin_domains[static_cast<unsigned>(~index)] : m_objects[static_cast<unsigned>(index)];
    }
    unsigned identifier(const MeklibEmbeddedObject& record) const {
        return m_identifier_bases[static_cast<unsigned>(record.oid_prefix)] | static_cast<unsigned>(record.oid_low);
    }
    void find_objects(const Part& part);
    void make_objects(Part& part);
    void fill_objects(Part& part);
    void add_aliases(const Part& part);

    std::vector<VeldDomain*> m_builtin_domains;
    std::vector<unsigned> m_identifier_bases;
    std::vector<VeldObject*> m_objects;
    std::vector<Part> m_parts;
};

// The numbers that stand for a prefix here; 0 when there are none left.
unsigned identifier_base(const unsigned char (&bytes)[20]) {
    VeldOIDPrefix prefix{};
    std::memcpy(prefix.bytes, bytes, sizeof prefix.bytes);
    VeldDesignIndex* index = VELD.design_index();
    const VeldOIDPrefix* known = index->findPrefix(&prefix);
    if (!known) known = index->addPrefix(&prefix);
    if (!known) veld_ec()->error("embedded schema: Cannot get OID prefix\n");
    return known ? known->base : 0;
}

Builder::Builder() : m_objects(meklib_embedded_objects.count) {
    for (VeldTypePtr* type : meklib_builtin_types) m_builtin_domains.push_back((*type)->acquireDomain());
    for (auto& prefix : meklib_oid_prefixes) m_identifier_bases.push_back(identifier_base(prefix));

    unsigned first = 0, first_alias = 0;
    for (const MeklibEmbeddedDesign& record : meklib_embedded_designs) {
        const char* name = text(record.design_name);
        VeldDesign* design = VELD.findDesignInWorkspace(name);
        bool existed = design != nullptr;
        if (!existed) design = VELD.newDesign(name);
        m_parts.push_back({&record, first, record.object_end, first_alias, record.alias_end, design, existed});
        first = record.object_end;
        first_alias = record.alias_end;
    }
}

void Builder::build() {
    if (std::all_of(m_parts.begin(), m_parts.end(), [](const Part& part) { return part.existed; })) return;

    for (unsigned pass : {0u, 1u}) {
        // Objects refer to each other across the designs of a pass, so all of them come first.
        for (Part& part : m_parts) {
            if (part.record->pass != pass) continue;
            if (part.existed || part.record->reference_only)
                find_objects(part);
            else
                make_objects(part);
        }
        for (Part& part : m_parts) {
            if (part.record->pass != pass || part.existed) continue;
            fill_objects(part);
            if (part.whole)
                part.design->activate();
            else
                veld_ec()->error("embedded schema: %s could not be built and cannot be used\n",
                                 part.design->design_name());
        }
    }
    for (const Part& part : m_parts)
        if (!part.existed && part.first_alias < part.alias_end) add_aliases(part);
}

void Builder::find_objects(const Part& part) {
    for (unsigned i = part.first; i < part.end; ++i) {
        const MeklibEmbeddedObject& record = meklib_embedded_objects[i];
        const char* name = text(record.object_name);
        VeldObject*& found = m_objects[i];
        if (record.oid_prefix >= 0) found = part.design->findObject(identifier(record));
        if (!found && name) found = part.design->findObject(name);
        if (!found) veld_ec()->error("embedded schema: Could not resolve reference: %s\n", name ? name : "<oid-only>");
    }
}

void Builder::make_objects(Part& part) {
    for (unsigned i = part.first; i < part.end; ++i) {
        const MeklibEmbeddedObject& record = meklib_embedded_objects[i];
        auto* domain = veld_cast<VeldDomain>(object(record.type_index));
        VeldObject* made = domain ? part.design->pnewInstance(domain, record.initial_size) : nullptr;
        if (!made) {
            part.whole = false;
            continue;
        }
        made->oid(identifier(record));
        if (record.initial_size) made->size(record.initial_size, -1);
        if (record.object_name) part.design->addName(text(record.object_name), made);
        m_objects[i] = made;
    }
}

void Builder::fill_objects(Part& part) {
    for (const MeklibEmbeddedRef& record : records_of(meklib_embedded_refs, part.first, part.end)) {
        VeldObject* owner = m_objects[record.owner];
        VeldObject* value = object(record.value_index);
        if (!owner || !value ||
            !(record.attribute_name ? owner->putObject(value, text(record.attribute_name), 0)
                                    : owner->putObject(value, record.element_index)))
            part.whole = false;
    }
    for (const MeklibEmbeddedString& record : records_of(meklib_embedded_strings, part.first, part.end)) {
        VeldObject* owner = m_objects[record.owner];
        if (!owner || !(record.attribute_name ? owner->putString(text(record.text), text(record.attribute_name), 0)
                                              : owner->putString(text(record.text), record.element_index)))
            part.whole = false;
    }
}

// The domains learn their short names now, while the dictionary holds no others.
void Builder::add_aliases(const Part& part) {
    DictionaryOfString* aliases = meklib_aliases(part.design);
    for (unsigned i = part.first_alias; i < part.alias_end; ++i)
        aliases->put(text(meklib_embedded_aliases[i].short_name), text(meklib_embedded_aliases[i].entity_name));
    veld_merge_aliases(part.design, aliases);
}

}  // namespace

void meklib_create_builtin_schemas() {
    veld_error_disable(veld_ec()->find_error(veld_error_design_not_found));
    Builder().build();
}
