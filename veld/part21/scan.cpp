#include <veld/part21/scan.h>

#include <vector>

namespace p21 {

const char* skip_blanks(const char* p, const char* end) {
    for (;;) {
        while (is_blank(*p)) ++p;
        if (*p != '/' || p[1] != '*') return p;
        p = comment_end(p, end);
    }
}

const char* value_end(const char* p, const char* end) {
    for (std::size_t depth = 0;; ++p) {
        switch (*p) {
            case ';':
                return p;
            case '(':
                ++depth;
                break;
            case ')':
                if (depth-- == 0) return p;
                break;
            case ',':
                if (depth == 0) return p;
                break;
            case '\'': {
                const char* after = text_end(p, end);
                if (!after) return end - 1;
                p = after - 1;
                break;
            }
            case '/':
                if (p[1] == '*') p = comment_end(p, end) - 1;
                break;
        }
    }
}

namespace {

// One token that is neither a parenthesis nor a comma; null when there is none.
const char* token_end(const char* p, const char* end) {
    if (*p == '\'') return text_end(p, end);
    if (*p == '$' || *p == '*') return p + 1;
    if (*p == '#') return is_digit(p[1]) ? p + 1 + std::strspn(p + 1, "0123456789") : nullptr;
    if (*p == '"') {
        for (++p; hex_digit(*p) >= 0; ++p) {
        }
        return *p == '"' ? p + 1 : nullptr;
    }
    if (*p == '.' && is_letter(p[1])) {
        p = name_end(p + 1);
        return *p == '.' ? p + 1 : nullptr;
    }
    if (*p == '+' || *p == '-') ++p;
    if (!is_digit(*p)) return nullptr;
    while (is_digit(*p)) ++p;
    if (*p != '.') return p;
    for (++p; is_digit(*p); ++p) {
    }
    if (*p != 'E' && *p != 'e') return p;
    if (*++p == '+' || *p == '-') ++p;
    if (!is_digit(*p)) return nullptr;
    while (is_digit(*p)) ++p;
    return p;
}

}  // namespace

bool is_well_formed(Span values) {
    if (std::memchr(values.begin, '\0', values.size())) return false;  // kept texts end there
    // What follows the values is a comma, a parenthesis or a semicolon, and stops every token.
    const char* p = values.begin;
    const char* end = values.end + 1;
    std::size_t depth = 0;
    for (;;) {
        p = skip(p, end);
        if (p >= values.end) return false;
        if (*p == '!' || is_letter(*p)) {  // a type's name before its value
            p = skip(name_end(p + 1), end);
            if (p >= values.end || *p != '(') return false;
        }
        if (*p == '(') {
            ++depth;
            const char* next = skip(p + 1, end);
            if (*next != ')') {
                p = next;
                continue;
            }
            p = next;
        } else {
            p = token_end(p, end);
            if (!p || p > values.end) return false;
        }
        for (p = skip(p, end); p < values.end && *p == ')' && depth; p = skip(p + 1, end)) --depth;
        if (p >= values.end) return depth == 0;
        if (*p++ != ',') return false;
    }
}

}  // namespace p21
