#include "frame.h"

#include <meklib/meklib.h>

#include <algorithm>
#include <cstring>

namespace {

struct SchemaName {
    const char* name;
    MeklibSchemaType protocol;
};

// In the order of comparison. The first name of each protocol is the one that it is written under.
constexpr SchemaName schema_names[] = {
    {"CONFIG_CONTROL_DESIGN", meklib_schema_ap203},
    {"AP203_CONFIGURATION_CONTROLLED_3D_DESIGN_OF_MECHANICAL_PARTS_AND_ASSEMBLIES_MIM_LF { 1 0 10303 203 3 1 4 }",
     meklib_schema_ap203e2},
    {"CONFIGURATION_CONTROL_3D_DESIGN_MIM_LF", meklib_schema_ap203e2},
    {"CCD_CLA_GVP_AST_ASD", meklib_schema_ap203e2},
    {"CCD_CLA_GVP_AST", meklib_schema_ap203e2},
    {"AUTOMOTIVE_DESIGN { 1 0 10303 214 3 1 1 }", meklib_schema_ap214},
    {"AUTOMOTIVE_DESIGN_CC2", meklib_schema_ap214},
    {"FEATURE_BASED_PROCESS_PLANNING", meklib_schema_ap224},
    {"TECHNICAL_DATA_PACKAGING", meklib_schema_ap232},
    {"INTEGRATED_CNC_SCHEMA", meklib_schema_ap238},
    {"MODEL_BASED_INTEGRATED_MANUFACTURING_SCHEMA", meklib_schema_ap238e2},
    {"PROCESS_PLANNING_SCHEMA", meklib_schema_ap240},
    // 442 is the number under which the published schema is registered.
    {"AP242_MANAGED_MODEL_BASED_3D_ENGINEERING_MIM_LF { 1 0 10303 442 3 1 4 }", meklib_schema_ap242},
};

constexpr std::size_t longest_schema_name = 1024;  // by the standard

MeklibSchemaType protocol_named(const char* name) {
    auto entry = std::find_if(std::begin(schema_names), std::end(schema_names), [name](const SchemaName& known) {
        return veld_p21_schema_name_cmp(name, known.name) == 0;
    });
    return entry == std::end(schema_names) ? meklib_schema_other : entry->protocol;
}

VeldAPContext* context_of(VeldDesignSection* section) { return section ? section->ap_context() : nullptr; }
VeldDesignSection* section_of(VeldDesign* design) { return design ? design->dflt_section() : nullptr; }

// The first name of a known protocol, else the first of an unknown schema, else null.
const char* choose_name(ListOfString& names) {
    const char* other = nullptr;
    for (const char* name : names) {
        if (!name || !*name || std::strlen(name) > longest_schema_name) continue;
        VeldAPContext* context = VeldAPContext::find(name);
        MeklibSchemaType protocol = context ? meklib_get_schema(context) : protocol_named(name);
        if (protocol != meklib_schema_none && protocol != meklib_schema_other) return name;
        if (protocol == meklib_schema_other && !other) other = name;
    }
    return other;
}

// The one that is there stays if it is of the protocol: a file's own name can tell the edition.
VeldAPContext* context_for(MeklibSchemaType protocol, VeldAPContext* present) {
    VeldAPContext* context = meklib_schema_context(protocol);
    return context && meklib_get_schema(present) == protocol ? present : context;
}

}  // namespace

VeldAPContext* meklib_schema_context(const char* name) {
    if (!name || !*name) return nullptr;
    if (VeldAPContext* context = VeldAPContext::find(name)) return context;

    VeldStringObject upper(name);
    veld_strtoupper(upper.stop_sharing());
    return new VeldAPContext(upper, protocol_named(name));
}

VeldAPContext* meklib_schema_context(MeklibSchemaType protocol) {
    if (protocol == meklib_schema_none || protocol == meklib_schema_other) return nullptr;
    if (VeldAPContext* context = VeldAPContext::find(protocol)) return context;

    for (const SchemaName& known : schema_names)
        if (known.protocol == protocol) return new VeldAPContext(known.name, protocol);
    return nullptr;
}

MeklibSchemaType meklib_get_schema(VeldAPContext* context) {
    return context ? static_cast<MeklibSchemaType>(context->number()) : meklib_schema_none;
}
MeklibSchemaType meklib_get_schema(VeldDesign* design) { return meklib_get_schema(section_of(design)); }
MeklibSchemaType meklib_get_schema(VeldDesignSection* section) { return meklib_get_schema(context_of(section)); }

const char* meklib_get_schema_name(VeldDesign* design) { return meklib_get_schema_name(section_of(design)); }
const char* meklib_get_schema_name(VeldDesignSection* section) {
    VeldAPContext* context = context_of(section);
    return context ? context->name() : meklib_merged_schema;
}

void meklib_put_schema(VeldDesign* design, MeklibSchemaType protocol) {
    if (design) design->own_ap_context(context_for(protocol, design->own_ap_context()));
}
void meklib_put_schema(VeldDesignSection* section, MeklibSchemaType protocol) {
    if (section) section->own_ap_context(context_for(protocol, section->ap_context()));
}
void meklib_put_schema_name(VeldDesign* design, const char* name) {
    if (design) design->own_ap_context(meklib_schema_context(name));
}
void meklib_put_schema_name(VeldDesignSection* section, const char* name) {
    if (section) section->own_ap_context(meklib_schema_context(name));
}

const char* meklib_p28_schema_namespace(VeldDesign* design, VeldDesign*) {
    switch (meklib_get_schema(design)) {
        case meklib_schema_ap203:
            return "urn:oid:1.0.10303.203.1.0.1";
        case meklib_schema_ap203e2:
            return "urn:oid:1.0.10303.203.3.1.4";
        case meklib_schema_ap214:
            return "urn:oid:1.0.10303.214.3.1.1";
        case meklib_schema_ap224:
            return "urn:oid:1.0.10303.224.3.0.1";
        case meklib_schema_ap232:
            return "urn:oid:1.0.10303.232.1.0.1";
        case meklib_schema_ap238e2:
            return "urn:oid:1.0.10303.238.2.0.1";
        case meklib_schema_ap240:
            return "urn:oid:1.0.10303.240.1.0.1";
        case meklib_schema_ap242:
            return "urn:oid:1.0.10303.242.1.1.4";
        case meklib_schema_other:
            return nullptr;
        case meklib_schema_ap238:
        default:
            return "urn:oid:1.0.10303.238.1.0.1";
    }
}

unsigned meklib_p21_set_schemas(VeldDesign* design, ListOfString* names) {
    VeldDesign* schema = meklib_schema();
    if (!schema || !design) return 3;
    design->addSchema(schema);

    const char* file = design->design_name();
    const char* name = nullptr;
    if (!names || names->size() == 0) {
        veld_io_ec()->error_in(file, "No schema declared in header, reading as AP242");
    } else {
        name = choose_name(*names);
        if (!name) veld_io_ec()->error_in(file, "No recognizable schema in header, reading as AP242");
    }
    if (!name) {
        design->own_ap_context(meklib_schema_context(meklib_schema_ap242));
    } else if (VeldAPContext* context = VeldAPContext::find(name)) {
        design->own_ap_context(context);
    } else {  // files name what they like, so the process does not keep it
        VeldStringObject upper(name);
        veld_strtoupper(upper.stop_sharing());
        design->own_ap_context(upper, protocol_named(name));
    }
    return 0;
}
