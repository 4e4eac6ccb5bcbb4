// The data dictionary of the schema as constant tables, written by the schema compiler. The dictionaries of several
// designs stand in them one after the other; each object, its references and its texts have a record.
//
// Tables of a library that hold pointers are copied and corrected at every start of a program. So texts are positions
// in meklib_embedded_texts; 0, the empty text, stands for none.
#pragma once

#include <veld/design.h>

#include <cstdint>

using MeklibText = std::uint32_t;

// An object: its position in meklib_embedded_objects. Below zero, -1 - i is the domain of the runtime's own type i in
// meklib_builtin_types.
using MeklibObjectIndex = std::int32_t;

struct MeklibEmbeddedDesign {
    MeklibText design_name;
    std::uint32_t object_end;  // its objects and aliases follow those of the design before
    std::uint32_t alias_end;
    std::uint32_t pass;  // designs of pass 1 refer to domains of pass 0
};

struct MeklibEmbeddedObject {
    MeklibObjectIndex type_index;  // its domain, of an earlier pass or the runtime's own
    std::int16_t oid_prefix;       // into meklib_oid_prefixes
    std::int16_t oid_low;
    std::uint32_t initial_size;  // of an aggregate
    MeklibText object_name;      // under which its design knows it
};

// A reference that an object holds. Both this and the next table are sorted by owner.
struct MeklibEmbeddedRef {
    std::uint32_t owner;
    MeklibText attribute_name;  // none: an aggregate's element
    std::uint32_t element_index;
    MeklibObjectIndex value_index;
};

struct MeklibEmbeddedString {
    std::uint32_t owner;
    MeklibText attribute_name;
    MeklibText text;
};

struct MeklibAliasPair {
    MeklibText entity_name;
    MeklibText short_name;
};

template <class Record> struct MeklibTable {
    const Record* first;
    std::uint32_t count;

    const Record* begin() const { return first; }
    const Record* end() const { return first + count; }
    const Record& operator[](std::uint32_t i) const { return first[i]; }
};

extern const MeklibTable<MeklibEmbeddedDesign> meklib_embedded_designs;
extern const MeklibTable<MeklibEmbeddedObject> meklib_embedded_objects;
extern const MeklibTable<MeklibEmbeddedRef> meklib_embedded_refs;
extern const MeklibTable<MeklibEmbeddedString> meklib_embedded_strings;
extern const MeklibTable<MeklibAliasPair> meklib_embedded_aliases;
extern const MeklibTable<unsigned char[20]> meklib_oid_prefixes;
extern const MeklibTable<VeldTypePtr*> meklib_builtin_types;
extern const char meklib_embedded_texts[];
