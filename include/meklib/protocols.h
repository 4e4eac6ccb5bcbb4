// Application protocols: under which of them a design was written, or is to be written.
#pragma once

#include <meklib/api.h>
#include <veld/design.h>

enum MeklibSchemaType : int {
    meklib_schema_none,
    meklib_schema_ap203,
    meklib_schema_ap203e2,
    meklib_schema_ap214,
    meklib_schema_ap224,
    meklib_schema_ap232,
    meklib_schema_ap238,
    meklib_schema_ap238e2,
    meklib_schema_ap240,
    meklib_schema_ap242,
    meklib_schema_other,  // any other schema name
};

// The context for a schema name as it stands in a file header, or for a protocol; made when there is none yet.
// Null for an empty name, for the merged schema's and for what is no protocol.
MEKLIB_API VeldAPContext* meklib_schema_context(const char* name);
MEKLIB_API VeldAPContext* meklib_schema_context(MeklibSchemaType protocol);

// A design's protocol is that of its default section, which has its design's unless it has one of its own.
MEKLIB_API MeklibSchemaType meklib_get_schema(VeldAPContext* context);
MEKLIB_API MeklibSchemaType meklib_get_schema(VeldDesign* design);
MEKLIB_API MeklibSchemaType meklib_get_schema(VeldDesignSection* section);
// The merged schema's name where no protocol is set.
MEKLIB_API const char* meklib_get_schema_name(VeldDesign* design);
MEKLIB_API const char* meklib_get_schema_name(VeldDesignSection* section);

// What names no protocol takes the protocol away. With the protocol that is set already, its name stays as it is.
MEKLIB_API void meklib_put_schema(VeldDesign* design, MeklibSchemaType protocol);
MEKLIB_API void meklib_put_schema(VeldDesignSection* section, MeklibSchemaType protocol);
MEKLIB_API void meklib_put_schema_name(VeldDesign* design, const char* name);
MEKLIB_API void meklib_put_schema_name(VeldDesignSection* section, const char* name);

// The namespace of the design's protocol in XML files (ISO 10303-28): null for other schemas, AP238's for a design
// without a protocol. The second design is not used.
MEKLIB_API const char* meklib_p28_schema_namespace(VeldDesign* design, VeldDesign* second);

// Prepares a design for the records of an exchange file whose header names these schemas: it will be read by the
// merged schema and gets the first protocol named. 0, or 3 when the merged schema is not to be had. The reader
// calls it, once for each file.
MEKLIB_API unsigned meklib_p21_set_schemas(VeldDesign* design, ListOfString* names);
