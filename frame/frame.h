// What the frame's sources share.
#pragma once

#include <meklib/protocols.h>

inline constexpr char meklib_merged_schema[] = "step_merged_ap_schema";

// Generated: completes every type.
void meklib_force_load_all();

// The design's dictionary of other names for its entities, made when it has none.
DictionaryOfString* meklib_aliases(VeldDesign* schema);

// The names that application protocols of their own have for entities of the merged schema, and the hooks that
// write and read records by them.
void meklib_add_protocol_names(VeldDesign* schema);
