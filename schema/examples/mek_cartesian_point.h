// Generated from schema/geometry/points.exp.
#pragma once

#include <meklib/geometry/mek_point.h>

class MEKLIB_CLASS mek_cartesian_point : public virtual mek_point {
    VELD_ENTITY(mek_cartesian_point, mek_point)
public:
    ListOfDouble* coordinates() { return veld_aggregate(this, m_coordinates, veldtype_ListOfDouble); }
    void coordinates(ListOfDouble* value) { veld_store(this, m_coordinates, value); }

private:
    ListOfDouble* m_coordinates = nullptr;
};

VELD_ARRAY(MEKLIB_CLASS, ArrayOfmek_cartesian_point, mek_cartesian_point)
VELD_LIST(MEKLIB_CLASS, ListOfmek_cartesian_point, mek_cartesian_point)
VELD_ARRAY(MEKLIB_CLASS, ArrayOfArrayOfmek_cartesian_point, ArrayOfmek_cartesian_point)
VELD_LIST(MEKLIB_CLASS, ListOfListOfmek_cartesian_point, ListOfmek_cartesian_point)
VELD_ARRAY(MEKLIB_CLASS, ArrayOfArrayOfArrayOfmek_cartesian_point, ArrayOfArrayOfmek_cartesian_point)
VELD_LIST(MEKLIB_CLASS, ListOfListOfListOfmek_cartesian_point, ListOfListOfmek_cartesian_point)
