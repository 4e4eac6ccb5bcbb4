// From text to the parts of a schema, names not yet resolved.
#pragma once

#include "model.h"

#include <stdexcept>

struct SourceError : std::runtime_error {
    SourceError(Place place, const std::string& what) : std::runtime_error(what), place(std::move(place)) {}
    Place place;
};

// A line of a list, without its comment.
struct Line {
    Place place;
    std::string text;
};

// Each throws SourceError at the first thing that it doesn't understand.
void parse_express(const std::filesystem::path& file, const std::string& subject, Schema& schema);
std::vector<Line> read_lines(const std::filesystem::path& file);  // empty ones left out
Type parse_type(const Line& line);
