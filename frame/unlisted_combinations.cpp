// Tolerances that say more of their zone: that it is unequally disposed, or for which length or area it holds. Real
// files have them, but the combinations that the schema and its dictionary list are settled, and these are not among
// them.
#include <meklib/complex.h>
#include <meklib/tolerances.h>

// A and B in alphabetical order. Once the schema lists them too, this doesn't compile and can go.
#define COMBINATION(A, B)                                                                 \
    extern VeldTypePtr veldtype_mek_##A##_and_##B;                                        \
    class VELD_CLASS mek_##A##_and_##B : public virtual mek_##A, public virtual mek_##B { \
        VELD_ENTITY(, mek_##A##_and_##B, mek_##A, mek_##B)                                \
    };                                                                                    \
    VELD_REGISTER_COMPLEX(mek_##A##_and_##B, #A "_and_" #B, nullptr)

#define UNEQUAL(Profile) COMBINATION(Profile, unequally_disposed_geometric_tolerance)
UNEQUAL(line_profile_tolerance)
UNEQUAL(surface_profile_tolerance)
UNEQUAL(geometric_tolerance_with_datum_reference_and_line_profile_tolerance)
UNEQUAL(geometric_tolerance_with_datum_reference_and_surface_profile_tolerance)
UNEQUAL(geometric_tolerance_with_modifiers_and_line_profile_tolerance)
UNEQUAL(geometric_tolerance_with_modifiers_and_surface_profile_tolerance)
UNEQUAL(geometric_tolerance_with_datum_reference_and_geometric_tolerance_with_modifiers_and_line_profile_tolerance)
UNEQUAL(geometric_tolerance_with_datum_reference_and_geometric_tolerance_with_modifiers_and_surface_profile_tolerance)

COMBINATION(flatness_tolerance, geometric_tolerance_with_defined_unit)
COMBINATION(flatness_tolerance, geometric_tolerance_with_defined_area_unit)
COMBINATION(geometric_tolerance_with_defined_unit, straightness_tolerance)
COMBINATION(geometric_tolerance_with_defined_area_unit, straightness_tolerance)
