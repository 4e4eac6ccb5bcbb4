// The tokens of an exchange file.
//
// Everything here reads text that ends with a semicolon and never goes past it: only texts and comments can hold
// one, and what looks for their end takes the end of the text along. So a token needs no check for the end.
#pragma once

#include <veld/text.h>

#include <cstdint>
#include <cstring>
#include <string>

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
inline bool is_blank(char c) { return static_cast<unsigned char>(c) <= ' '; }
inline bool is_break(char c) { return c == '\n' || c == '\r' || c == '\0'; }  // a NUL is somebody's empty memory
inline bool is_letter(char c) { return static_cast<unsigned char>((c | 0x20) - 'a') < 26 || c == '_'; }
inline bool is_name(char c) { return is_letter(c) || is_digit(c); }
inline bool is_exponent_mark(char c) { return (c | 0x21) == 'e'; }  // Fortran writes 'D'
// Whether a value begins at p that can go on no other one: there, a comma is missing.
inline bool opens_value(const char* p) { return *p == '(' || (*p == '#' && is_digit(p[1])); }
inline char upper(char c) { return veld_upper(c); }
inline int hex_digit(char c) {
    if (is_digit(c)) return c - '0';
    c = upper(c);
    return c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
}

inline const char* trimmed(const char* begin, const char* end) {
    while (end > begin && is_blank(end[-1])) --end;
    return end;
}

// How much of so long a text a message shows.
inline int printed(std::ptrdiff_t length) { return static_cast<int>(length < 60 ? length : 60); }

// Where a text being scanned ends.
struct Bounds {
    const char* end;                          // just after the last semicolon, or whatever else stops every token
    const char* file_end;                     // comments can go on to there
    mutable const char* unclosed = file_end;  // the first comment that nothing closes
    // Between these, the search for the end of a text met none but doubled quotes.
    mutable const char *no_quote = end, *lone_quote = end;
    // And between these, where a record goes on, no quote that a comma, parenthesis or semicolon follows.
    mutable const char *no_end = end, *no_end_before = end;
    mutable const char* opening = nullptr;  // past the last quote that was found in a text but seems to open another

    explicit Bounds(const char* end) : Bounds(end, end) {}
    Bounds(const char* end, const char* file_end) : end(end), file_end(file_end) {}
};

// Past the comment that begins at p, or to the last semicolon; null when nothing closes it, so that it is none.
const char* comment_end(const char* p, const Bounds& bounds);

const char* skip_blanks(const char* p, const Bounds& bounds);

// Past blanks and comments.
inline const char* skip(const char* p, const Bounds& bounds) {
    return is_blank(*p) || *p == '/' ? skip_blanks(p, bounds) : p;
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

const char* careful_text_end(const char* p, const Bounds& bounds);

// Past the closing quote of the text whose opening quote is at p; null when it has none. A comma, parenthesis or
// semicolon follows a text: other single quotes are apostrophes that somebody forgot to double.
inline const char* text_end(const char* p, const Bounds& bounds) {
    if (p[1] == '\'' && (p[2] == ',' || p[2] == ')')) return p + 2;  // most texts are empty
    auto* quote = static_cast<const char*>(std::memchr(p + 1, '\'', static_cast<std::size_t>(bounds.end - p - 1)));
    return quote && (quote[1] == ',' || quote[1] == ')') ? quote + 1 : careful_text_end(p, bounds);
}

// Which characters can stand in a name, as a table: names are looked at more than anything else.
struct NameCharacters {
    bool can_stand[256] = {};
    constexpr NameCharacters() {
        for (int c = 0; c < 256; ++c)
            can_stand[c] = (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_';
    }
};
inline constexpr NameCharacters name_characters;

inline const char* name_end(const char* p) {
    while (name_characters.can_stand[static_cast<unsigned char>(*p)]) ++p;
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

// Past the value at p, whatever it is: to the comma, parenthesis or semicolon after it, or to the next record.
const char* value_end(const char* p, const Bounds& bounds);

// Past the list in parentheses at p; null when it is broken.
inline const char* list_end(const char* p, const Bounds& bounds) {
    do p = value_end(p + 1, bounds);
    while (*p == ',');
    return *p == ')' ? p + 1 : nullptr;
}

// The word that begins a section, ends it or names a record; "ISO-10303-21" has characters that no other name has.
Span word_at(const char* p);
bool is(Span word, const char* what);

// Whether a record begins at p, or a section, or one ends, as far as one sees at once.
bool begins_statement(const char* p);

// The next one after p that begins a line or follows a semicolon; the end when there is none.
const char* next_statement(const char* p, const char* end);

// Past the semicolon that ends the statement at p. Where one is missing, be it for a quote too many, what begins the
// next statement ends it.
const char* statement_end(const char* p, const Bounds& bounds);

// Past the digits of a BINARY; null when they are none: the first tells how many bits of the next do not count.
inline const char* binary_end(const char* digits) {
    if (*digits < '0' || *digits > '3') return nullptr;
    while (hex_digit(*digits) >= 0) ++digits;
    return digits;
}

// Selects and aggregates can stand in each other; deeper ones are kept as text.
inline constexpr std::size_t deepest_nesting = 200;

// Whether a value, or several with commas between them, can stand in a file as it is.
bool is_well_formed(Span values);

// The value with all apostrophes doubled and '$' in the place of what no file can hold; that may be all of it. `lossy`
// turns true when it stands for more than a missing value.
std::string mended(Span value, const Bounds& bounds, bool& lossy);

// Whether a line ends in the middle of a number or name, as some writers have it.
bool breaks_in_token(const char* p, const char* end);

// The next reference in a well-formed text, past its texts, comments and addresses; the end when there is none.
const char* next_reference(const char* p, const char* end);

// The semicolon after a name or number and what it stands for, such as "<face>=#12;" and "#12=<other.stp#3>;"; null
// when the definition at p is broken.
const char* definition_end(const char* p, const char* end);

}  // namespace p21
