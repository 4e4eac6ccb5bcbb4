// The grammar of an exchange file.
//
// Everything here reads text that ends with a semicolon and never goes past it: only texts and comments can hold
// one, and what looks for their end takes the end of the text along. So a token needs no check for the end.
#pragma once

#include <veld/text.h>

#include <cstdint>
#include <cstring>

#if defined(__SSE2__) || defined(_M_X64)
#define P21_SSE2
#include <emmintrin.h>
#endif

namespace p21 {

struct Span {
    const char* begin = nullptr;
    const char* end = nullptr;
    std::size_t size() const { return static_cast<std::size_t>(end - begin); }
};

inline bool is_digit(char c) { return static_cast<unsigned char>(c - '0') < 10; }
inline bool is_blank(char c) { return static_cast<unsigned char>(c - 1) < ' '; }
inline bool is_break(char c) { return c == '\n' || c == '\r'; }
// One before a line break was somebody's empty memory; others are a hole in the file, whose sides don't fit together.
inline bool is_lone_nul(const char* p) { return !*p && is_break(p[1]); }
inline bool is_letter(char c) { return static_cast<unsigned char>((c | 0x20) - 'a') < 26 || c == '_'; }
inline bool is_exponent_mark(char c) { return (c | 0x21) == 'e'; }  // Fortran writes 'D'
inline char upper(char c) { return veld_upper(c); }
inline int hex_digit(char c) {
    if (is_digit(c)) return c - '0';
    c = upper(c);
    return c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
}

// As tables: nothing is asked more often.
struct Characters {
    bool in_names[256] = {}, between_tokens[256] = {};
    constexpr Characters() {
        for (int c = 0; c < 256; ++c) {
            in_names[c] = (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_';
            between_tokens[c] = c <= ' ' || c == '/' || c == '\\';
        }
    }
};
inline constexpr Characters characters;
inline bool is_name(char c) { return characters.in_names[static_cast<unsigned char>(c)]; }
inline bool is_between_tokens(char c) { return characters.between_tokens[static_cast<unsigned char>(c)]; }

inline const char* trimmed(const char* begin, const char* end) {
    while (end > begin && is_blank(end[-1])) --end;
    return end;
}

// How much of so long a text a message shows.
inline int printed(std::ptrdiff_t length) { return static_cast<int>(length < 60 ? length : 60); }

// Where a text being scanned ends.
struct Bounds {
    const char* end;       // just after the last semicolon, or whatever else stops every token
    const char* file_end;  // comments can go on to there
    // Between the first two no comment ends, and nothing closes those that begin before the third.
    mutable const char *no_comment_end = end, *next_comment_end = end, *unclosed = end;

    explicit Bounds(const char* end) : Bounds(end, end) {}
    Bounds(const char* end, const char* file_end) : end(end), file_end(file_end) {}
};

// Past the comment that begins at p, or to the last semicolon; null when there is none, or nothing closes it.
const char* long_comment_end(const char* p, const Bounds& bounds);
inline const char* comment_end(const char* p, const Bounds& bounds) {
    return *p == '/' && p[1] == '*' ? long_comment_end(p, bounds) : nullptr;
}

// Past blanks, comments and what older editions of the standard have to direct printers.
const char* long_skip(const char* p, const Bounds& bounds);
inline const char* skip(const char* p, const Bounds& bounds) {
    return is_between_tokens(*p) ? long_skip(p, bounds) : p;
}

// The next semicolon, quote, slash or equals sign.
inline const char* next_mark(const char* p, [[maybe_unused]] const char* end) {
#if defined(P21_SSE2)
    const __m128i semicolon = _mm_set1_epi8(';'), quote = _mm_set1_epi8('\''), slash = _mm_set1_epi8('/'),
                  equals = _mm_set1_epi8('=');
    for (; end - p >= 16; p += 16) {
        __m128i text = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
        __m128i marks = _mm_or_si128(_mm_or_si128(_mm_cmpeq_epi8(text, semicolon), _mm_cmpeq_epi8(text, quote)),
                                     _mm_or_si128(_mm_cmpeq_epi8(text, slash), _mm_cmpeq_epi8(text, equals)));
#if defined(__GNUC__)
        if (int found = _mm_movemask_epi8(marks)) return p + __builtin_ctz(static_cast<unsigned>(found));
#else
        if (_mm_movemask_epi8(marks)) break;
#endif
    }
#endif
    while (*p != ';' && *p != '\'' && *p != '/' && *p != '=') ++p;
    return p;
}

// Past the text whose opening quote is at p, in which quotes are doubled; null when nothing closes it.
const char* long_text_end(const char* p, const Bounds& bounds);
inline const char* text_end(const char* p, const Bounds& bounds) {
    if (p[1] == '\'' && p[2] != '\'') return p + 2;  // most texts are empty
    return long_text_end(p, bounds);
}

inline const char* name_end(const char* p) {
    while (is_name(*p)) ++p;
    return p;
}

// The digits at p; false when there are none or they are beyond 64 bits, with p past them all the same.
inline bool read_number(const char*& p, std::uint64_t& number) {
    const char* first = p;
    std::uint64_t value = 0;
    while (is_digit(*p)) value = value * 10 + static_cast<unsigned>(*p++ - '0');
    number = value;
    if (p - first < 20) return p != first;
    // 20 digits may wrap around; leading zeros do not count.
    while (*first == '0') ++first;
    return p - first < 20 || (p - first == 20 && *first == '1' && value >= 10000000000000000000u);
}

// To the comma, parenthesis or semicolon after the value at p.
const char* value_end(const char* p, const Bounds& bounds);

// Past the list in parentheses at p; null when it is broken.
inline const char* list_end(const char* p, const Bounds& bounds) {
    do p = value_end(p + 1, bounds);
    while (*p == ',');
    return *p == ')' ? p + 1 : nullptr;
}

// How many values the list at p holds.
std::size_t list_size(const char* p, const Bounds& bounds);

// The first line between them that begins like a record; the end when there is none.
const char* line_with_record(const char* p, const char* end);

// Past the semicolon of the record at p, as far as one sees without looking at its values; null when one sees that
// it is broken, or that a text of it has such a line.
const char* record_end(const char* p, const Bounds& bounds);

// The word that begins a section, ends it or names a record; "ISO-10303-21" has characters that no other name has.
Span word_at(const char* p);
bool is(Span word, const char* what);

// The beginning of a record: "#12=", and behind it a name or the parenthesis of a combined record.
struct Head {
    const char* begin = nullptr;
    std::uint64_t number;  // 0 also for one beyond 64 bits
    const char* text;
};
bool head_at(const char* p, const Bounds& bounds, Head& head);

// Whether a record begins at p, or a section, or one ends.
bool begins_statement(const char* p, const Bounds& bounds);

// The blanks and comments between what stands at p and the next record or section; both at the end when there is none.
Span gap_after(const char* p, const Bounds& bounds);

// Past the digits of a BINARY; null when they are none: the first tells how many bits of the next do not count.
inline const char* binary_end(const char* digits) {
    if (*digits < '0' || *digits > '3') return nullptr;
    while (hex_digit(*digits) >= 0) ++digits;
    return digits;
}

// Selects and aggregates can stand in each other; deeper ones are kept as text.
inline constexpr std::size_t deepest_nesting = 200;

// Past one token that is neither a text, a parenthesis nor a comma; null when there is none.
const char* token_end(const char* p);

// Past the list at p, or "NAME(values)"; null when it is not well-formed.
const char* sound_list_end(const char* p, const Bounds& bounds);

// Past the record at p, "NAME(values)" or "(A(values)B(values))"; null when it is not well-formed.
const char* sound_record_end(const char* p, const Bounds& bounds);
const char* sound_end(const char* p, const Bounds& bounds);  // and past its semicolon

// The next reference in a well-formed text, past its texts, comments and addresses; the end when there is none.
const char* next_reference(const char* p, const char* end);

// The semicolon after a name or number and what it stands for, such as "<face>=#12;" and "#12=<other.stp#3>;"; null
// when the definition at p is broken.
const char* definition_end(const char* p, const char* end);

}  // namespace p21
