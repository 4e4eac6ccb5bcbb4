// Aggregates of aggregates of numbers: the triangles of a mesh, the weights of a spline surface.
#pragma once

#include <meklib/api.h>
#include <veld/schema_class.h>

// Declares aggregate classes whose elements are aggregates themselves, two or three levels deep
// over integers or doubles, and a type handle for each class.
extern MEKLIB_API VeldTypePtr veldtype_ListOfListOfInteger;
extern MEKLIB_API VeldTypePtr veldtype_SetOfListOfInteger;
extern MEKLIB_API VeldTypePtr veldtype_ArrayOfArrayOfDouble;
extern MEKLIB_API VeldTypePtr veldtype_ListOfListOfDouble;
extern MEKLIB_API VeldTypePtr veldtype_ArrayOfArrayOfArrayOfDouble;
extern MEKLIB_API VeldTypePtr veldtype_ListOfListOfListOfDouble;

// The element class comes last, so inner classes stand before outer ones: ArrayOfArrayOfDouble
// before ArrayOfArrayOfArrayOfDouble.
VELD_LIST(MEKLIB_API, ListOfListOfInteger, ListOfInteger)
VELD_SET(MEKLIB_API, SetOfListOfInteger, ListOfInteger)
VELD_ARRAY(MEKLIB_API, ArrayOfArrayOfDouble, ArrayOfDouble)
VELD_LIST(MEKLIB_API, ListOfListOfDouble, ListOfDouble)
VELD_ARRAY(MEKLIB_API, ArrayOfArrayOfArrayOfDouble, ArrayOfArrayOfDouble)
VELD_LIST(MEKLIB_API, ListOfListOfListOfDouble, ListOfListOfDouble)
