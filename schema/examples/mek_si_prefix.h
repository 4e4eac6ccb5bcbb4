// Generated from schema/representation/units.exp.
#pragma once

#include <meklib/declarations.h>

// The values are positions in the list, not powers of ten: exa is 0, kilo is 5 and atto is 15.
enum mek_si_prefix : int {
    // Stands for no prefix, as for a plain radian; starting at -1 makes exa 0.
    mek_si_prefix_unset = -1,
    mek_si_prefix_exa,
    mek_si_prefix_peta,
    mek_si_prefix_tera,
    mek_si_prefix_giga,
    mek_si_prefix_mega,
    mek_si_prefix_kilo,
    mek_si_prefix_hecto,
    mek_si_prefix_deca,
    mek_si_prefix_deci,
    mek_si_prefix_centi,
    mek_si_prefix_milli,
    mek_si_prefix_micro,
    mek_si_prefix_nano,
    mek_si_prefix_pico,
    mek_si_prefix_femto,
    mek_si_prefix_atto,
};
MEKLIB_API void veld_update_prim(VeldObject* owner, mek_si_prefix* slot, mek_si_prefix value);
