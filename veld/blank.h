// What a field means that has no value, and how a file says so. Internal.
#pragma once

#include <veld/object.h>

// What a record holds for a field without a value of its own: "$", "*", "()" or what a file held there. Null when
// the field has a value.
const char* veld_blank(VeldObject* object, const VeldField& field, void* slot);

// Leaves the field without a value and remembers the text, which stands as it is in a record, unless the field would
// be written so anyway.
void veld_keep_text(VeldObject* object, const VeldField& field, void* slot, const char* text, std::size_t length);

bool veld_is_zero(VeldKind kind, const void* slot);  // false for what is no number
// Whether the slot of a number, enumeration value or text holds what stands for none: 0, -1 or null.
bool veld_is_unset(VeldKind kind, const void* slot);

inline bool veld_holds_text(VeldKind kind) { return kind == VeldKind::text || kind == VeldKind::binary; }
