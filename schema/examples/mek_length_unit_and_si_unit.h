// Generated from schema/complex/combinations.txt.
#pragma once

#include <meklib/representation/mek_length_unit.h>
#include <meklib/representation/mek_si_unit.h>

// Joins both kinds of unit in one object; virtual inheritance leaves a single copy of a virtual
// base they share.
class VELD_CLASS mek_length_unit_and_si_unit : public virtual mek_length_unit, public virtual mek_si_unit {
    VELD_ENTITY(MEKLIB_API, mek_length_unit_and_si_unit, mek_length_unit, mek_si_unit)
};
