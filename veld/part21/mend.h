// Makes well-formed records of broken ones.
#pragma once

#include <veld/part21/scan.h>

#include <string>
#include <vector>

namespace p21 {

struct Mended {
    std::string text;  // up to its semicolon; empty when nothing can be made of the record
    // What was odd about it, a sentence each.
    std::vector<const char*> slips, damage;
    bool is_changed = false;  // not only in its lines and its last semicolon
    bool lossy = false;       // '$' stands for a value, or something is left out
    std::string lost;         // that, where it is known
};

// The text may begin with the record's number, and end with or without a semicolon. It takes time in proportion to its
// size.
Mended mend(Span record);

}  // namespace p21
