// Texts of exchange files: UTF-8 in memory, printable ASCII with escapes in a file.
#pragma once

#include <veld/part21/scan.h>

#include <string>

namespace p21 {

// Whether the character stands for itself in a file.
inline bool is_plain(char c) { return static_cast<unsigned char>(c - ' ') < 0x7F - ' ' && c != '\\' && c != '\''; }
inline bool is_plain(Span raw) {
    for (const char* p = raw.begin; p != raw.end; ++p)
        if (!is_plain(*p)) return false;
    return true;
}

bool is_utf8(Span text);

void make_utf8(char* text);  // by question marks for what is none

// What stands between the quotes, decoded. False when no text in memory can hold it: a NUL, half of a character.
bool decode_text(Span raw, std::string& text);
std::string encode_text(const char* text);

// What stands between the quotes, in one line: long texts go on in the next, be it in the middle of a character.
std::string joined_text(Span raw);

}  // namespace p21
