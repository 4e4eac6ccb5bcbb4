// Aggregates of aggregates of numbers: the triangles of a mesh, the weights of a spline surface.
#pragma once

#include <meklib/api.h>
#include <veld/schema_class.h>

// The type pointers are exported on every platform, while the classes below are not on Windows,
// where MEKLIB_CLASS is empty.
extern MEKLIB_API VeldTypePtr veldtype_ListOfListOfInteger;
extern MEKLIB_API VeldTypePtr veldtype_SetOfListOfInteger;
extern MEKLIB_API VeldTypePtr veldtype_ArrayOfArrayOfDouble;
extern MEKLIB_API VeldTypePtr veldtype_ListOfListOfDouble;
extern MEKLIB_API VeldTypePtr veldtype_ArrayOfArrayOfArrayOfDouble;
extern MEKLIB_API VeldTypePtr veldtype_ListOfListOfListOfDouble;

// An aggregate that serves as an element is declared before the one that holds it:
// ArrayOfArrayOfDouble comes before ArrayOfArrayOfArrayOfDouble.
VELD_LIST(MEKLIB_CLASS, ListOfListOfInteger, ListOfInteger)
VELD_SET(MEKLIB_CLASS, SetOfListOfInteger, ListOfInteger)
VELD_ARRAY(MEKLIB_CLASS, ArrayOfArrayOfDouble, ArrayOfDouble)
VELD_LIST(MEKLIB_CLASS, ListOfListOfDouble, ListOfDouble)
VELD_ARRAY(MEKLIB_CLASS, ArrayOfArrayOfArrayOfDouble, ArrayOfArrayOfDouble)
VELD_LIST(MEKLIB_CLASS, ListOfListOfListOfDouble, ListOfListOfDouble)
