/*
 * Translates between the schema names in file headers, the protocol enumerators and the runtime's
 * contexts, and records on designs and sections which protocol they follow. When a file is read,
 * meklib_p21_set_schemas chooses one of the header's names and gives the design a context for it.
 * The getters later take the protocol and the name back from that context. A design or section
 * without a context counts as one of the merged schema. Contexts are looked up before they are
 * made, so that each name or protocol is served by the one already there.
 */
#include "frame.h"

#include <meklib/meklib.h>

#include <atomic>
#include <cstring>
#include <mutex>

namespace {

// In the order of their enumerators.
constexpr MeklibProtocol protocols[] = {
    {"AP203", "urn:oid:1.0.10303.203.1.0.1", {"CONFIG_CONTROL_DESIGN"}},
    {"AP203E2",
     "urn:oid:1.0.10303.203.3.1.4",
     {"AP203_CONFIGURATION_CONTROLLED_3D_DESIGN_OF_MECHANICAL_PARTS_AND_ASSEMBLIES_MIM_LF { 1 0 10303 203 3 1 4 }",
      "CONFIGURATION_CONTROL_3D_DESIGN_MIM_LF", "CCD_CLA_GVP_AST_ASD", "CCD_CLA_GVP_AST"}},
    {"AP214", "urn:oid:1.0.10303.214.3.1.1", {"AUTOMOTIVE_DESIGN { 1 0 10303 214 3 1 1 }", "AUTOMOTIVE_DESIGN_CC2"}},
    {"AP224", "urn:oid:1.0.10303.224.3.0.1", {"FEATURE_BASED_PROCESS_PLANNING"}},
    {"AP232", "urn:oid:1.0.10303.232.1.0.1", {"TECHNICAL_DATA_PACKAGING"}},
    {"AP238", "urn:oid:1.0.10303.238.1.0.1", {"INTEGRATED_CNC_SCHEMA"}},
    {"AP238E2", "urn:oid:1.0.10303.238.2.0.1", {"MODEL_BASED_INTEGRATED_MANUFACTURING_SCHEMA"}},
    {"AP240", "urn:oid:1.0.10303.240.1.0.1", {"PROCESS_PLANNING_SCHEMA"}},
    // 442 is the number under which the published schema is registered.
    {"AP242",
     "urn:oid:1.0.10303.242.1.1.4",
     {"AP242_MANAGED_MODEL_BASED_3D_ENGINEERING_MIM_LF { 1 0 10303 442 3 1 4 }"}},
};
// This checks the number of lines but not their order. meklib_protocol and protocol_named both go
// by position, so a new protocol's line must stand where its enumerator does.
static_assert(std::size(protocols) == meklib_schema_other - meklib_schema_ap203, "each protocol has its line above");

constexpr std::size_t longest_schema_name = 1024;  // by the standard

// Files name what they like, and the process keeps the names: as many as users meet, and no more.
constexpr int most_names_of_files = 1000;

// Counts enumerators along with the lines: a match in the third line gives meklib_schema_ap203 +
// 2, which is AP214. Without a match the result is meklib_schema_other, not meklib_schema_none.
MeklibSchemaType protocol_named(const char* name) {
    int protocol = meklib_schema_ap203;
    for (const MeklibProtocol& known : protocols) {
        // Lines with fewer than four names end in nulls.
        for (const char* schema : known.schemas)
            if (schema && veld_p21_schema_name_cmp(name, schema) == 0) return static_cast<MeklibSchemaType>(protocol);
        ++protocol;
    }
    return meklib_schema_other;
}

VeldAPContext* context_of(VeldDesignSection* section) { return section ? section->ap_context() : nullptr; }
VeldDesignSection* section_of(VeldDesign* design) { return design ? design->dflt_section() : nullptr; }

// The first name of a known protocol, else the first of an unknown schema, else null.
const char* choose_name(ListOfString& names) {
    const char* other = nullptr;
    for (const char* name : names) {
        // Null, empty and overlong names are passed over and don't count as unknown schemas
        // either.
        if (!name || !*name || std::strlen(name) > longest_schema_name) continue;
        VeldAPContext* context = VeldAPContext::find(name);
        // A context that exists knows its protocol, which saves the comparison with the table.
        MeklibSchemaType protocol = context ? meklib_get_schema(context) : protocol_named(name);
        if (protocol != meklib_schema_none && protocol != meklib_schema_other) return name;
        // Only remembered, as a known protocol may still follow: FOO, AUTOMOTIVE_DESIGN_CC2 gives
        // the second, while FOO, BAR gives FOO.
        if (protocol == meklib_schema_other && !other) other = name;
    }
    return other;
}

// Beyond those that are kept, it has its protocol's usual name, or none.
VeldAPContext* context_of_file(const char* name) {
    static std::atomic<int> kept{0};
    // A name met before costs nothing, so it is still found when the limit is reached.
    if (VeldAPContext* context = VeldAPContext::find(name)) return context;
    if (kept >= most_names_of_files) return meklib_schema_context(protocol_named(name));
    VeldAPContext* context = meklib_schema_context(name);
    // Adds 1 for a context and 0 for null, so names that get no context don't use up the limit.
    kept += context != nullptr;
    return context;
}

// The one that is there stays if it is of the protocol: a file's own name can tell the edition.
VeldAPContext* context_for(MeklibSchemaType protocol, VeldAPContext* present) {
    VeldAPContext* context = meklib_schema_context(protocol);
    // A design read as CCD_CLA_GVP_AST keeps that name when AP203E2 is put, but gets the first
    // name in the table's line when AP214 is put. For meklib_schema_none and meklib_schema_other
    // the result is null, which takes the context away.
    return context && meklib_get_schema(present) == protocol ? present : context;
}

}  // namespace

const MeklibProtocol* meklib_protocol(MeklibSchemaType protocol) {
    bool known = protocol > meklib_schema_none && protocol < meklib_schema_other;
    return known ? &protocols[protocol - meklib_schema_ap203] : nullptr;
}

VeldAPContext* meklib_schema_context(const char* name) {
    // The merged schema's name is that of designs without a protocol.
    if (!name || !*name || veld_strcasecmp(name, meklib_merged_schema) == 0) return nullptr;
    static std::mutex making;  // two threads don't make the same one
    std::lock_guard<std::mutex> lock(making);
    // Searched under the lock, so that a thread that waited finds what the other one has just
    // made.
    if (VeldAPContext* context = VeldAPContext::find(name)) return context;

    VeldStringObject upper(name);
    // Changed in place, so the string first gets a text of its own.
    veld_strtoupper(upper.stop_sharing());
    // A name that fits no protocol gets a context too, numbered meklib_schema_other. That keeps an
    // unknown schema apart from none at all.
    return new VeldAPContext(upper, protocol_named(name));
}

VeldAPContext* meklib_schema_context(MeklibSchemaType protocol) {
    if (protocol == meklib_schema_none || protocol == meklib_schema_other) return nullptr;
    // Takes whichever context the runtime has for the protocol, so its name need not be the first
    // in the table. meklib_init calls this for each protocol at start.
    if (VeldAPContext* context = VeldAPContext::find(protocol)) return context;

    const MeklibProtocol* known = meklib_protocol(protocol);
    return known ? new VeldAPContext(known->schemas[0], protocol) : nullptr;
}

MeklibSchemaType meklib_get_schema(VeldAPContext* context) {
    return context ? static_cast<MeklibSchemaType>(context->number()) : meklib_schema_none;
}
MeklibSchemaType meklib_get_schema(VeldDesign* design) { return meklib_get_schema(section_of(design)); }
MeklibSchemaType meklib_get_schema(VeldDesignSection* section) { return meklib_get_schema(context_of(section)); }

const char* meklib_get_schema_name(VeldDesign* design) { return meklib_get_schema_name(section_of(design)); }
const char* meklib_get_schema_name(VeldDesignSection* section) {
    VeldAPContext* context = context_of(section);
    // meklib_schema_context turns this name back into null, so a name that is read here and put
    // elsewhere keeps its meaning.
    return context ? context->name() : meklib_merged_schema;
}

void meklib_put_schema(VeldDesign* design, MeklibSchemaType protocol) {
    if (design) design->own_ap_context(context_for(protocol, design->own_ap_context()));
}
void meklib_put_schema(VeldDesignSection* section, MeklibSchemaType protocol) {
    // Compares with ap_context(), which meklib_get_schema reads too, and sets the result as the
    // section's own.
    if (section) section->own_ap_context(context_for(protocol, section->ap_context()));
}
void meklib_put_schema_name(VeldDesign* design, const char* name) {
    // Unlike meklib_put_schema, this replaces a context of the same protocol too. Null, an empty
    // name or the merged schema's name removes it.
    if (design) design->own_ap_context(meklib_schema_context(name));
}
void meklib_put_schema_name(VeldDesignSection* section, const char* name) {
    if (section) section->own_ap_context(meklib_schema_context(name));
}

const char* meklib_p28_schema_namespace(VeldDesign* design, VeldDesign*) {
    MeklibSchemaType protocol = meklib_get_schema(design);
    // An unknown schema has no namespace to give. A design without any protocol goes on and gets
    // that of AP238.
    if (protocol == meklib_schema_other) return nullptr;
    const MeklibProtocol* known = meklib_protocol(protocol);
    return (known ? known : meklib_protocol(meklib_schema_ap238))->xml_namespace;
}

unsigned meklib_p21_set_schemas(VeldDesign* design, ListOfString* names) {
    VeldDesign* schema = meklib_schema();
    // 3 means that the schema or the design is missing. A header without a usable name is reported
    // as an error but still returns 0.
    if (!schema || !design) return 3;
    design->addSchema(schema);

    const bool declared = names && names->size() != 0;
    const char* name = declared ? choose_name(*names) : nullptr;
    if (!name) {
        const char* text = declared ? "No recognizable schema in header, reading as AP242"
                                    : "No schema declared in header, reading as AP242";
        veld_send({VeldSeverity::error, text, design->design_name(), 0, 0});
        design->own_ap_context(meklib_schema_context(meklib_schema_ap242));
    } else {
        // An unknown schema's name comes here as well: the design keeps it instead of passing for
        // AP242.
        design->own_ap_context(context_of_file(name));
    }
    return 0;
}
