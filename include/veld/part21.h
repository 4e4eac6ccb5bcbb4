// Exchange files (ISO 10303-21).
#pragma once

#include <veld/design.h>

struct VeldP21Report {
    std::uint64_t records = 0;   // read or written
    std::uint64_t errors = 0;    // damage
    std::uint64_t warnings = 0;  // slips that were mended, and what the schema has no place for: that reads as null and
                                 // is written as it stood
    bool lossy = false;          // something of the file was or may be lost, or of the design not written
};

// Reads files, by VeldP21Reader.
class VELD_API VeldP21Parser {
public:
    // Null when nothing could be read. What could not be understood is reported and kept where it can be.
    static VeldDesign* read(const char* path, VeldP21Report* report = nullptr);
    static VeldDesign* read(const char* data, std::size_t size, const char* name, VeldP21Report* report = nullptr);

    // Called once for each file before any record, with the header's schema names: adds the schema to the design.
    // Any answer but 0 means that there is none to read by.
    static unsigned (*set_schemas_fn)(VeldDesign* design, ListOfString* names);
};

// Writes files, by VeldP21Emitter.
class VELD_API VeldP21Writer {
public:
    // Replaces the file only when all is written; false leaves what was there. Only a file that can not be replaced,
    // such as a mounted one, is then written over, and if that fails the message says where the new text is.
    static bool write(VeldDesign* design, const char* path, VeldP21Report* report = nullptr);
    // All designs into one file: header, protocol and instance numbers are those of the first.
    static bool write(const std::vector<VeldDesign*>& designs, const char* path, VeldP21Report* report = nullptr);

    static int use_short_names;
};
