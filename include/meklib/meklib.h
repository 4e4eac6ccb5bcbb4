// Typed access to product data in ISO 10303 (STEP) exchange files.
//
//     #include <meklib/meklib.h>
//     #include <meklib/geometry.h>
//
//     meklib_init();
//     VeldDesign* design = VeldP21Parser::read("part.stp");
//     for (mek_cartesian_point* point : veld_instances<mek_cartesian_point>(design)) ...
//
// Each subject has a header with all of its classes, and each class its own.
#pragma once

#include <meklib/att_read_manager.h>
#include <meklib/declarations.h>
#include <meklib/protocols.h>
#include <veld/veld.h>

// To be called before anything else of the library; what it does is done once.
MEKLIB_API void meklib_init();

// Completes all types; meklib_init does it too.
MEKLIB_API void mek_schema_force_load();

// The merged schema's dictionary; null, with a message, when it cannot be had.
MEKLIB_API VeldDesign* meklib_schema();

// Builds those of the dictionaries that are not there yet; meklib_schema does it when needed.
MEKLIB_API void meklib_create_builtin_schemas();
