/*
 * Registers the select transformation with its three alternatives, in the order 0, 1, 2 by which
 * the accessors of the class address them.
 */
#include <meklib/representation/mek_transformation.h>
#include <veld/schema_class.h>

VELD_REGISTER_SELECT(mek_transformation, "transformation", "step_merged_ap_schema") {
    // The alternatives have no member of their own, hence null for the slot.
    type->variable(veldtype_mek_functionally_defined_transformation, "_functionally_defined_transformation", nullptr)
        ->variable(veldtype_mek_item_defined_transformation, "_item_defined_transformation", nullptr)
        ->variable(veldtype_SetOfmek_item_defined_transformation, "_set_item_defined_transformation", nullptr);
}
