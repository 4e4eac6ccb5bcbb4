// Export macros and forward declarations of the object runtime.
#pragma once

#include <cstddef>
#include <cstdint>

#if defined(_WIN32)
// A DLL exports only what is marked, so VELD_LOCAL can stay empty here.
#define VELD_EXPORT __declspec(dllexport)
#define VELD_IMPORT __declspec(dllimport)
#define VELD_LOCAL
#else
// Keeps these symbols visible even when the library is compiled with hidden visibility as its
// default.
#define VELD_EXPORT __attribute__((visibility("default")))
#define VELD_IMPORT __attribute__((visibility("default")))
#define VELD_LOCAL __attribute__((visibility("hidden")))
#endif

#if defined(VELD_BUILD)
// VELD_BUILD is for compiling the library itself; its users include the same headers without it.
#define VELD_API VELD_EXPORT
#else
#define VELD_API VELD_IMPORT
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
