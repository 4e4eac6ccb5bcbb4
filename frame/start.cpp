#include "frame.h"

#include <meklib/meklib.h>

#if defined(_WIN32)
#if !defined(NOMINMAX)
#define NOMINMAX
#endif
#include <windows.h>

// The runtime knows the types that this library registers as long as the process lives, so the library stays too.
// Elsewhere the linker is told so.
[[maybe_unused]] static const BOOL stays_loaded = [] {
    HMODULE self;
    return GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_PIN | GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS,
                              reinterpret_cast<const wchar_t*>(&meklib_init), &self);
}();
#endif

void meklib_init() {
    // Once, also when several plug-ins that know nothing of each other call it at the same time.
    [[maybe_unused]] static const bool started = [] {
        meklib_force_load_all();
        VeldP21Parser::set_schemas_fn = meklib_p21_set_schemas;
        meklib_schema();
        for (int protocol = meklib_schema_ap203; protocol < meklib_schema_other; ++protocol)
            meklib_schema_context(static_cast<MeklibSchemaType>(protocol));
        return true;
    }();
}

void mek_schema_force_load() { meklib_force_load_all(); }

VeldDesign* meklib_schema() {
    veld_error_disable(veld_ec()->find_error(veld_error_design_not_found));
    if (!VELD.findDesignInWorkspace(meklib_merged_schema)) meklib_create_builtin_schemas();
    VeldDesign* schema = VELD.findDesign(meklib_merged_schema);
    if (!schema || !schema->is_schema()) {
        VELD.error("Can not find STEP merged compiled schema.");
        return nullptr;
    }
    static constexpr char done[] = "Import Mappings";
    DictionaryOfString* aliases = meklib_aliases(schema);
    if (!aliases->get(done)) {
        aliases->put(done, "present");
        meklib_add_protocol_names(schema);
        // Its value is a REAL that files hold as a whole number.
        if (VeldDomain* literal = schema->findDomain("int_literal")) literal->p21_whole_numbers = true;
        for (const char* name : {"cartesian_point", "direction"})  // in space
            if (VeldDomain* domain = schema->findDomain(name)) domain->p21_longest_list = 3;
        // Designs without a protocol of their own are written under that of their schema.
        meklib_put_schema(schema, meklib_schema_ap242);
    }
    return schema;
}
