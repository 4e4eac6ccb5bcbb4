// What the frame's sources share.
#pragma once

#include <meklib/protocols.h>

inline constexpr char meklib_merged_schema[] = "step_merged_ap_schema";

struct MeklibProtocol {
    const char* label;          // of its names in the dictionary
    const char* xml_namespace;  // by ISO 10303-28
    const char* schemas[4];     // as headers of files name it; it is written under the first
};
// Null for what is no protocol.
const MeklibProtocol* meklib_protocol(MeklibSchemaType protocol);

// Generated: completes every type.
void meklib_force_load_all();

// The design's dictionary of other names for its entities, made when it has none.
DictionaryOfString* meklib_aliases(VeldDesign* schema);

// The names that application protocols of their own have for entities of the merged schema, and the hooks that
// write and read records by them.
void meklib_add_protocol_names(VeldDesign* schema);
