// Generated from schema/geometry/points.exp.
#pragma once

#include <meklib/geometry/mek_point.h>

// A point whose coordinates are a list of doubles held by pointer. Reading and storing both go
// through runtime helpers that are given this object as the owner, and until then the pointer is
// null.
class VELD_CLASS mek_cartesian_point : public virtual mek_point {
    VELD_ENTITY(MEKLIB_API, mek_cartesian_point, mek_point)
public:
    ListOfDouble* coordinates() { return veld_aggregate(this, m_coordinates, veldtype_ListOfDouble); }
    void coordinates(ListOfDouble* value) { veld_store_aggregate(this, m_coordinates, value); }

private:
    ListOfDouble* m_coordinates = nullptr;
};

// Each deeper aggregate names the one a level above as its element, so these lines go from shallow
// to deep.
VELD_ARRAY(MEKLIB_API, ArrayOfmek_cartesian_point, mek_cartesian_point)
VELD_LIST(MEKLIB_API, ListOfmek_cartesian_point, mek_cartesian_point)
VELD_ARRAY(MEKLIB_API, ArrayOfArrayOfmek_cartesian_point, ArrayOfmek_cartesian_point)
VELD_LIST(MEKLIB_API, ListOfListOfmek_cartesian_point, ListOfmek_cartesian_point)
VELD_ARRAY(MEKLIB_API, ArrayOfArrayOfArrayOfmek_cartesian_point, ArrayOfArrayOfmek_cartesian_point)
VELD_LIST(MEKLIB_API, ListOfListOfListOfmek_cartesian_point, ListOfListOfmek_cartesian_point)
