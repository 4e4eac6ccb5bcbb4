/*
 * Registers the entity cartesian_point with the step_merged_ap_schema dictionary, tying its one
 * attribute to the member that stores it, and then registers the arrays and lists of it, up to
 * three levels deep.
 */
#include <meklib/geometry/mek_cartesian_point.h>
#include <veld/schema_class.h>

// The body lists only coordinates because that is the one member the class adds to mek_point.
VELD_REGISTER_ENTITY(mek_cartesian_point, "cartesian_point", "step_merged_ap_schema") {
    type->variable(veldtype_ListOfDouble, "coordinates", &m_coordinates);
}
VELD_REGISTER_AGGREGATE(ArrayOfmek_cartesian_point, "ArrayOfcartesian_point")
VELD_REGISTER_AGGREGATE(ListOfmek_cartesian_point, "ListOfcartesian_point")
VELD_REGISTER_AGGREGATE(ArrayOfArrayOfmek_cartesian_point, "ArrayOfArrayOfcartesian_point")
VELD_REGISTER_AGGREGATE(ListOfListOfmek_cartesian_point, "ListOfListOfcartesian_point")
VELD_REGISTER_AGGREGATE(ArrayOfArrayOfArrayOfmek_cartesian_point, "ArrayOfArrayOfArrayOfcartesian_point")
VELD_REGISTER_AGGREGATE(ListOfListOfListOfmek_cartesian_point, "ListOfListOfListOfcartesian_point")
