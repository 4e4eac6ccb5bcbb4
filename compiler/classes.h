// The library's classes as source text.
#pragma once

#include "model.h"

#include <string>
#include <vector>

// A class with its aggregates: what stands in one header and one source file.
struct ClassFile {
    const Definition* definition;
    std::vector<const Type*> aggregates;

    std::string header() const;  // as an #include names it
    std::string source() const;
    std::string header_text() const;
    std::string source_text(const Schema& schema) const;
};

// In the order of Schema::classes.
std::vector<ClassFile> class_files(const Schema& schema);

// Declares every type of the schema and defines none. The state differs whenever any class does.
std::string declarations_text(const Schema& schema, const std::string& state);
// The table by which every type is completed.
std::string force_load_text(const Schema& schema);
