// The grammar of an exchange file.
//
// Everything here reads text that ends with a semicolon and never goes past it: only texts and comments can hold
// one, and what looks for their end takes the end of the text along. So a token needs no check for the end.
#pragma once

#include <veld/text.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string>
#include <vector>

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
// In texts that went through web pages, a blank can be a hard one, in UTF-8 or one byte; scripts can leave a line break
// as the two characters "\n".
inline bool is_hard_blank(char c) { return c == '\xC2' || c == '\xA0'; }
inline std::size_t odd_blank(const char* p) {
    return is_hard_blank(*p) ? 1 : *p == '\\' && (p[1] == 'n' || p[1] == 'r' || p[1] == 't') ? 2 : 0;
}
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

class LostRecords;

// Where a text being scanned ends.
struct Bounds {
    const char* end;       // just after the last semicolon, or whatever else stops every token
    const char* file_end;  // comments can go on to there
    // Files can begin a comment again and again, and what reads them goes back and forth. So the ends of the last two
    // are remembered.
    struct Comment {
        const char *begin, *end;  // up to "*/", or to a record that is no part of it
        const char* next_end;     // the next "*/"
    };
    mutable Comment comments[2] = {{end, end, end}, {end, end, end}};
    LostRecords* lost_records = nullptr;  // in texts and comments; none where the text is no file
    bool has_margins = false;             // words before each line, as in logs and the source of programs
    // How much may still be scanned as records that are none. In hostile files each begins in a text or comment of the
    // one before, and goes on to the end.
    mutable std::size_t patience = ~std::size_t{0};
    void lose_patience(const char* begin, const char* end) const {
        patience -= std::min(patience, static_cast<std::size_t>(end - begin));
    }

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
    if (!is_between_tokens(*p)) return p;
    while (is_blank(*p)) ++p;
    return is_between_tokens(*p) ? long_skip(p, bounds) : p;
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

inline const char* digits_end(const char* p) {
    while (is_digit(*p)) ++p;
    return p;
}

// Past one token that is neither a text, a parenthesis nor a comma; null when there is none. Most are references and
// numbers, so these come first.
inline const char* token_end(const char* p) {
    if (*p == '#' && is_digit(p[1])) return digits_end(p + 2);
    if (*p == '$' || *p == '*') return p + 1;
    // Numbers may lack what the standard demands: ".5", "1E5".
    const char* digits = p + (*p == '+' || *p == '-');
    const char* end = digits_end(digits);
    bool is_number = end != digits;
    if (*end == '.') {
        digits = end + 1;
        end = digits_end(digits);
        is_number |= end != digits;
    }
    if (is_number) {
        if (!is_exponent_mark(*end)) return end;
        ++end;
        if (*end == '+' || *end == '-') ++end;
        return is_digit(*end) ? digits_end(end) : nullptr;
    }
    if (*p == '#' || *p == '@')  // the name of a record or value, or a value's number
        return is_letter(p[1]) ? name_end(p + 1) : is_digit(p[1]) ? digits_end(p + 1) : nullptr;
    if (*p == '.' && is_letter(p[1])) {
        p = name_end(p + 1);
        return *p == '.' ? p + 1 : nullptr;
    }
    if (*p != '"') return nullptr;
    for (++p; hex_digit(*p) >= 0; ++p) {
    }
    return *p == '"' ? p + 1 : nullptr;
}

// What the grammar makes of a record, "NAME(values);" or "(A(values)B(values));".
struct Scan {
    const char* end = nullptr;   // of its values; null when they are not well-formed
    const char* next = nullptr;  // past its semicolon; null when there is none
    const char* line = nullptr;  // the first line of a text in it that begins like a record
    std::vector<Span> names;     // of its entity, or of a combined one's parts
};
// Without patience it finds none well-formed: all are mended then, which takes time in proportion to their size.
void scan_record(const char* p, const Bounds& bounds, Scan& scan);

// Past the list at p, or "NAME(values)"; null when it is not well-formed.
const char* list_end(const char* p, const Bounds& bounds);

// In a well-formed record, a comma or parenthesis follows each value.
inline bool ends_value(const char* p) { return *p == ',' || *p == ')'; }
const char* value_end(const char* p, const Bounds& bounds);

// How many values the list at p holds.
std::size_t list_size(const char* p, const Bounds& bounds);

// The word that begins a section, ends it or names a record; "ISO-10303-21" has characters that no other name has.
Span word_at(const char* p);
bool is(Span word, const char* what);

// The next '#' with what looks like a record, wherever it stands; the end when there is none.
const char* next_record(const char* p, const char* end);

// The beginning of a record: "#12=", and behind it a name or the parenthesis of a combined record.
struct Head {
    const char* begin = nullptr;
    std::uint64_t number;  // 0 also for one beyond 64 bits
    const char* text;
};
bool head_at(const char* p, const Bounds& bounds, Head& head);

// Whether a record begins at p, or a section, or one ends, as far as one sees without looking for the ends of comments.
bool begins_statement(const char* p);
// Whether what stands at p, behind a file, is no part of it: its signature, or another file.
bool follows_file(const char* p);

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

// The next reference in a well-formed text, past its texts, comments and addresses; the end when there is none.
const char* next_reference(const char* p, const char* end);

// A well-formed text in one line and without comments.
std::string without_layout(Span text);

// Lasting names of what the file holds, and references into others, are definitions such as "<face>=#12;" and
// "#12=<other.stp#3>;". This is the ENDSEC behind them; null when the section is another one or broken.
const char* definitions_end(Span section, const Bounds& bounds);

}  // namespace p21
