#include "shapes.h"

VELD_REGISTER_ENUMERATION(shp_colour, "colour", "shapes", "red", "green")
VELD_REGISTER_AGGREGATE(ListOfshp_colour, "ListOfcolour", Enum, List)

VELD_REGISTER_ENTITY(shp_item, "item", "shapes") { type->variable(veldtype_VeldSTR, "name", &m_name); }
VELD_REGISTER_AGGREGATE(SetOfshp_item, "SetOfitem", Ptr, Set)

VELD_REGISTER_ENTITY(shp_point, "point", "shapes") {
    type->variable(veldtype_ListOfDouble, "coordinates", &m_coordinates);
}
VELD_REGISTER_AGGREGATE(ListOfshp_point, "ListOfpoint", Ptr, List)

VELD_REGISTER_ENTITY(shp_curve, "curve", "shapes") {
    type->variable(veldtype_shp_colour, "colour", &m_colour)->variable(veldtype_VeldBoolean, "closed", &m_closed);
}

VELD_REGISTER_ENTITY(shp_circle, "circle", "shapes") {
    type->variable(veldtype_shp_point, "centre", &m_centre)
        ->variable(veldtype_double, "radius", &m_radius)
        ->variable(veldtype_double, "scale", &m_scale)
        ->variable(veldtype_shp_measure, "size_given", &m_size_given);
}

VELD_REGISTER_ENTITY(shp_tagged, "tagged", "shapes") {
    type->variable(veldtype_VeldSTR, "name", &m_name)
        ->variable(veldtype_SetOfshp_item, "items", &m_items)
        ->variable(veldtype_int, "count", &m_count);
}

VELD_REGISTER_COMPLEX(shp_tagged_circle, "circle_and_tagged", "shapes")

VELD_REGISTER_SELECT(shp_measure, "measure", "shapes") {
    type->variable(veldtype_double, "_length", nullptr)
        ->variable(veldtype_int, "_count", nullptr)
        ->variable(veldtype_VeldSTR, "_label", nullptr)
        ->variable(veldtype_VeldBoolean, "_flag", nullptr)
        ->variable(veldtype_shp_colour, "_colour", nullptr)
        ->variable(veldtype_shp_item, "_item", nullptr)
        ->variable(veldtype_shp_circle, "_circle", nullptr)
        ->variable(veldtype_shp_target, "_target", nullptr);
}

VELD_REGISTER_SELECT(shp_target, "target", "shapes") { type->variable(veldtype_shp_tagged, "_tagged", nullptr); }
