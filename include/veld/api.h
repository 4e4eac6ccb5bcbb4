// Export macros and forward declarations of the object runtime.
#pragma once

#include <cstddef>
#include <cstdint>

#if defined(_WIN32)
#define VELD_EXPORT __declspec(dllexport)
#define VELD_IMPORT __declspec(dllimport)
#define VELD_LOCAL
#define VELD_CLASS
#else
#define VELD_EXPORT __attribute__((visibility("default")))
#define VELD_IMPORT __attribute__((visibility("default")))
#define VELD_LOCAL __attribute__((visibility("hidden")))
// For classes whose functions are inline but for a few: their run-time type information must be the same everywhere.
// On Windows it is compared by name, and exporting each function would exceed the 65,535 that a library can export.
#define VELD_CLASS __attribute__((visibility("default")))
#endif

#if defined(VELD_BUILD)
#define VELD_API VELD_EXPORT
#else
#define VELD_API VELD_IMPORT
#endif

// Microsoft's containers have another layout in debug builds. Each program asks for a function that only a library of
// its own kind has, so one that would mix them can't be linked.
#if defined(_MSC_VER) && defined(_WIN64)
#if defined(_DEBUG)
#define VELD_BUILD_NEEDED veld_debug_build_needed
#pragma comment(linker, "/include:veld_debug_build_needed")
#else
#define VELD_BUILD_NEEDED veld_release_build_needed
#pragma comment(linker, "/include:veld_release_build_needed")
#endif
#endif

class VeldAPContext;
class VeldAggregate;
class VeldAttribute;
class VeldDesign;
class VeldDesignSection;
class VeldDomain;
class VeldManager;
class VeldObject;
class VeldStructure;
class VeldType;
class VeldTypePtr;
class VeldUnion;

class DictionaryOfString;
class ListOfBoolean;
class ListOfDouble;
class ListOfInteger;
class ListOfString;
class ListOfVeldAttribute;
class ListOfVeldDomain;
class ListOfVeldObject;
