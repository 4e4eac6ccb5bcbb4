/*
 * Registers the nested aggregates of numbers with the runtime, each under its class name; one
 * added to the header needs its line here.
 */
#include <meklib/nested_values.h>

VELD_REGISTER_AGGREGATE(ListOfListOfInteger, "ListOfListOfInteger")
VELD_REGISTER_AGGREGATE(SetOfListOfInteger, "SetOfListOfInteger")
VELD_REGISTER_AGGREGATE(ArrayOfArrayOfDouble, "ArrayOfArrayOfDouble")
VELD_REGISTER_AGGREGATE(ListOfListOfDouble, "ListOfListOfDouble")
VELD_REGISTER_AGGREGATE(ArrayOfArrayOfArrayOfDouble, "ArrayOfArrayOfArrayOfDouble")
VELD_REGISTER_AGGREGATE(ListOfListOfListOfDouble, "ListOfListOfListOfDouble")
