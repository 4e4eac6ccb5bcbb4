// Profile tolerances whose zone is unequally disposed. Real files have them, but the combinations that the schema and
// its dictionary list are settled, and these are not among them.
#include <meklib/complex.h>
#include <meklib/tolerances.h>

#define UNEQUAL(Profile)                                                                             \
    extern VeldTypePtr veldtype_unequal_##Profile;                                                   \
    class VELD_CLASS unequal_##Profile : public virtual mek_##Profile,                               \
                                         public virtual mek_unequally_disposed_geometric_tolerance { \
        VELD_ENTITY(, unequal_##Profile, mek_##Profile, mek_unequally_disposed_geometric_tolerance)  \
    };                                                                                               \
    VELD_REGISTER_COMPLEX(unequal_##Profile, #Profile "_and_unequally_disposed_geometric_tolerance", nullptr)

UNEQUAL(line_profile_tolerance)
UNEQUAL(surface_profile_tolerance)
UNEQUAL(geometric_tolerance_with_datum_reference_and_line_profile_tolerance)
UNEQUAL(geometric_tolerance_with_datum_reference_and_surface_profile_tolerance)
UNEQUAL(geometric_tolerance_with_modifiers_and_line_profile_tolerance)
UNEQUAL(geometric_tolerance_with_modifiers_and_surface_profile_tolerance)
UNEQUAL(geometric_tolerance_with_datum_reference_and_geometric_tolerance_with_modifiers_and_line_profile_tolerance)
UNEQUAL(geometric_tolerance_with_datum_reference_and_geometric_tolerance_with_modifiers_and_surface_profile_tolerance)
