// Export macro of the library.
#pragma once

#include <veld/api.h>

#if defined(MEKLIB_BUILD)
#define MEKLIB_API VELD_EXPORT
#else
#define MEKLIB_API VELD_IMPORT
#endif
