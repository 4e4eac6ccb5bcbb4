// Generated from schema/representation/representations.exp.
#pragma once

#include <meklib/declarations.h>
#include <veld/schema_class.h>

// Holds one of three alternatives: a functionally defined transformation, an item defined one, or
// a set of item defined ones. A test, a getter and a setter for each pass the same index to
// VeldUnion, and no alternative has a field declared here.
class VELD_CLASS mek_transformation : public VeldUnion {
    VELD_SELECT(MEKLIB_API, mek_transformation)
public:
    char is_functionally_defined_transformation() { return holds(0); }
    mek_functionally_defined_transformation* _functionally_defined_transformation() {
        // The index and the runtime type must name the same alternative, and the index must be the
        // one that the test and the setter use.
        return reference<mek_functionally_defined_transformation>(0, veldtype_mek_functionally_defined_transformation);
    }
    void _functionally_defined_transformation(mek_functionally_defined_transformation* value) { put(0, value); }
    char is_item_defined_transformation() { return holds(1); }
    mek_item_defined_transformation* _item_defined_transformation() {
        return reference<mek_item_defined_transformation>(1, veldtype_mek_item_defined_transformation);
    }
    void _item_defined_transformation(mek_item_defined_transformation* value) { put(1, value); }
    // This alternative is an aggregate and not an entity, yet it goes through the same three
    // calls.
    char is_set_item_defined_transformation() { return holds(2); }
    SetOfmek_item_defined_transformation* _set_item_defined_transformation() {
        return reference<SetOfmek_item_defined_transformation>(2, veldtype_SetOfmek_item_defined_transformation);
    }
    void _set_item_defined_transformation(SetOfmek_item_defined_transformation* value) { put(2, value); }
};
