/*
 * Defines one empty exported function when the build supplies a name for it.
 */
#include <veld/api.h>

#if defined(VELD_BUILD_NEEDED)
extern "C" VELD_EXPORT void VELD_BUILD_NEEDED() {}
#endif
