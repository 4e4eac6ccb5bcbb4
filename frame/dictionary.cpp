/*
 * Builds the schema's designs in memory from the constant tables, or finds those that the
 * workspace already holds. meklib_create_builtin_schemas cuts the tables into one Part for each
 * design and then runs two passes over them. A pass first makes or finds its objects, then fills
 * in references and strings, and activates the designs that came out whole. The slots, indexed by
 * position in the object table, tie the steps together: a reference can only be put once its slot
 * is filled. Short names are added after both passes.
 */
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
    // Two binary searches, which need the table sorted by owner. With owners 3, 3, 5, 8 and the
    // range from 4 to 8, the first search stops at 5 and the second at 8, which leaves the one
    // record of 5. Objects without records give an empty table.
    auto before = [](const Record& record, unsigned owner) { return record.owner < owner; };
    const Record* from = std::lower_bound(table.begin(), table.end(), first, before);
    const Record* to = std::lower_bound(from, table.end(), end, before);
    return {from, static_cast<std::uint32_t>(to - from)};
}

// The domains of the runtime's own types, filled at each build.
std::vector<VeldDomain*> meklib_builtin_domains;

// The objects by their position in meklib_embedded_objects, as far as they are made or found.
using Slots = std::vector<VeldObject*>;

VeldObject* object(const Slots& slots, MeklibObjectIndex index) {
    // ~index equals -1 - index, so -1 gives builtin domain 0 and -3 gives domain 2. A slot may
    // still be null, so callers check the result.
    return index < 0 ? meklib_builtin_domains[static_cast<unsigned>(~index)] : slots[static_cast<unsigned>(index)];
}

// One of the designs, and the records that are its own.
struct Part {
    const MeklibEmbeddedDesign* record;
    // Half open, like the aliases below: end is the first object of the next design.
    unsigned first, end;  // its objects
    unsigned first_alias, alias_end;
    VeldDesign* design;
    bool existed;
    // Cleared by the first object, reference or string that fails; the design is then not
    // activated.
    bool whole = true;
};

void meklib_load_builtin_domains() {
    // A second build must not append to the first one's domains, or positions would no longer
    // match meklib_builtin_types.
    meklib_builtin_domains.clear();
    for (VeldTypePtr* type : meklib_builtin_types) meklib_builtin_domains.push_back((*type)->acquireDomain());
}

unsigned meklib_embedded_oid(std::int16_t prefix_index, std::int16_t low) {
    VeldOIDPrefix prefix{};
    std::memcpy(prefix.bytes, meklib_oid_prefixes[static_cast<unsigned>(prefix_index)], sizeof prefix.bytes);
    VeldDesignIndex* index = VELD.design_index();
    const VeldOIDPrefix* known = index->findPrefix(&prefix);
    if (!known) known = index->addPrefix(&prefix);
    // The process gives each 20-byte prefix a base, and the low part is put into its free bits:
    // base 0x500 and low 0x12 give 0x512. The low part must not be negative, as the cast would
    // then set the upper bits too.
    if (known) return known->base | static_cast<unsigned>(low);
    veld_ec()->error("embedded schema: Cannot get OID prefix\n");
    return 0;
}

// Finds the objects of a design that is there already.
void meklib_resolve_embedded_objects(Slots& slots, VeldDesign* design, unsigned first, unsigned end) {
    for (unsigned i = first; i < end; ++i) {
        const MeklibEmbeddedObject& record = meklib_embedded_objects[i];
        const char* name = text(record.object_name);
        // The id comes first and the name is the second try. A slot that stays null makes each new
        // design that refers to it fail in fill_objects.
        slots[i] = design->findObject(meklib_embedded_oid(record.oid_prefix, record.oid_low));
        if (!slots[i] && name) slots[i] = design->findObject(name);
        if (!slots[i])
            veld_ec()->error("embedded schema: Could not resolve reference: %s\n", name ? name : "<oid-only>");
    }
}

void make_objects(Slots& slots, Part& part) {
    for (unsigned i = part.first; i < part.end; ++i) {
        const MeklibEmbeddedObject& record = meklib_embedded_objects[i];
        // The domain's slot must be filled by now, which is why a design's types come from an
        // earlier pass or the runtime.
        auto* domain = veld_cast<VeldDomain>(object(slots, record.type_index));
        VeldObject* made = domain ? part.design->pnewInstance(domain, record.initial_size) : nullptr;
        if (!made) {
            part.whole = false;
            continue;
        }
        made->oid(meklib_embedded_oid(record.oid_prefix, record.oid_low));
        // fill_objects puts elements by index, so an aggregate gets its length before that.
        if (record.initial_size) made->size(record.initial_size, -1);
        if (record.object_name) part.design->addName(text(record.object_name), made);
        slots[i] = made;
    }
}

void fill_objects(const Slots& slots, Part& part) {
    // A record without an attribute name sets an aggregate's element, by its index. After a
    // failure the loop goes on with the other records, but the design no longer counts as whole.
    for (const MeklibEmbeddedRef& record : records_of(meklib_embedded_refs, part.first, part.end)) {
        VeldObject* owner = slots[record.owner];
        VeldObject* value = object(slots, record.value_index);
        if (!owner || !value ||
            !(record.attribute_name ? owner->putObject(value, text(record.attribute_name), 0)
                                    : owner->putObject(value, record.element_index)))
            part.whole = false;
    }
    for (const MeklibEmbeddedString& record : records_of(meklib_embedded_strings, part.first, part.end)) {
        VeldObject* owner = slots[record.owner];
        if (!owner || !owner->putString(text(record.text), text(record.attribute_name), 0)) part.whole = false;
    }
}

void meklib_build_embedded_pass(std::vector<Part>& parts, Slots& slots, unsigned pass) {
    // Objects refer to each other across the designs of a pass, so all of them come first.
    for (Part& part : parts) {
        if (part.record->pass != pass) continue;
        if (part.existed)
            meklib_resolve_embedded_objects(slots, part.design, part.first, part.end);
        else
            make_objects(slots, part);
    }
    for (Part& part : parts) {
        // Designs that were there already only lend their objects; nothing is put into them.
        if (part.record->pass != pass || part.existed) continue;
        fill_objects(slots, part);
        if (part.whole)
            part.design->activate();
        else
            veld_ec()->error("embedded schema: %s could not be built and cannot be used\n", part.design->design_name());
    }
}

// The domains learn their short names now, while the dictionary holds no others.
void add_short_names(const Part& part) {
    DictionaryOfString* aliases = meklib_aliases(part.design);
    for (unsigned i = part.first_alias; i < part.alias_end; ++i)
        aliases->put(text(meklib_embedded_aliases[i].short_name), text(meklib_embedded_aliases[i].entity_name));
    veld_merge_aliases(part.design, aliases);
}

}  // namespace

void meklib_create_builtin_schemas() {
    std::vector<Part> parts;
    unsigned first = 0, first_alias = 0;
    for (const MeklibEmbeddedDesign& record : meklib_embedded_designs) {
        const char* name = text(record.design_name);
        VeldDesign* design = VELD.findDesignInWorkspace(name);
        bool existed = design != nullptr;
        if (!existed) {
            design = VELD.newDesign(name);
            // The order of the design table matters here: a design sees only those before it.
            for (const Part& earlier : parts) design->addSchema(earlier.design);  // whose domains it may use
        }
        // With object ends of 40 and 100, the first design owns objects 0 to 39 and the second 40
        // to 99. Aliases are cut the same way.
        parts.push_back({&record, first, record.object_end, first_alias, record.alias_end, design, existed});
        first = record.object_end;
        first_alias = record.alias_end;
    }
    // When every design is there already, nothing is left to build or to resolve.
    if (std::all_of(parts.begin(), parts.end(), [](const Part& part) { return part.existed; })) return;

    meklib_load_builtin_domains();
    // One null slot for each object of all designs, since references cross from one design to
    // another.
    Slots slots(meklib_embedded_objects.count);
    for (unsigned pass : {0u, 1u}) meklib_build_embedded_pass(parts, slots, pass);
    for (const Part& part : parts)
        if (!part.existed && part.first_alias < part.alias_end) add_short_names(part);
}
