// Export macros of the library.
#pragma once

#include <veld/api.h>

#if defined(MEKLIB_BUILD)
#define MEKLIB_API VELD_EXPORT
#else
#define MEKLIB_API VELD_IMPORT
#endif

// For classes that are inline from end to end. Their run-time type information must be the same everywhere, but
// nothing of them needs exporting where there is a limit of 65,535 exports to a library.
#if defined(_WIN32)
#define MEKLIB_CLASS
#else
#define MEKLIB_CLASS VELD_EXPORT
#endif
