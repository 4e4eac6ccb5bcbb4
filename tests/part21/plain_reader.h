// Reads exchange files in a simple way of its own, to compare what the library writes with what it read.
#pragma once

#include <cstdint>
#include <map>
#include <string>

struct PlainFile {
    std::string header;
    // Each record in one form: upper-case names, numbers by value, texts as characters, parts of combined records in
    // the order of their names.
    std::map<std::uint64_t, std::string> records;
};

PlainFile plain_file(const std::string& text);
// One record, or a value, in that form.
std::string plain_form(const std::string& text);
std::string file_text(const std::string& path);
// Says how the second file differs from the first, in a few lines; empty when it doesn't.
std::string difference(const PlainFile& first, const PlainFile& second);
