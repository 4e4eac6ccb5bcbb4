#include <veld/part21/scan.h>

#include <veld/part21/text.h>

#include <algorithm>
#include <iterator>

namespace p21 {

const char* comment_end(const char* p, const Bounds& bounds) {
    if (p >= bounds.unclosed) return nullptr;
    auto left = [&bounds](const char* from) { return static_cast<std::size_t>(bounds.file_end - from); };
    for (const char* star = p + 2; star < bounds.file_end; ++star) {
        star = static_cast<const char*>(std::memchr(star, '*', left(star)));
        if (!star || left(star) < 2) break;
        if (star[1] == '/') return star + 2 < bounds.end ? star + 2 : bounds.end - 1;
    }
    bounds.unclosed = p;
    return nullptr;
}

const char* skip_blanks(const char* p, const Bounds& bounds) {
    for (;;) {
        while (is_blank(*p)) ++p;
        if (*p != '/' || p[1] != '*') return p;
        const char* after = comment_end(p, bounds);
        if (!after) return p;
        p = after;
    }
}

const char* next_statement(const char* p, const char* end) {
    auto can_precede = [](char c) { return is_break(c) || c == ';'; };
    while ((p = std::find_if(p, end, can_precede)) != end && ++p != end)
        if (begins_statement(p)) return p;
    return end;
}

// Past the next quote that is not doubled; null when there is none. What was searched before is not searched again.
static const char* lone_quote_end(const char* p, const Bounds& bounds) {
    for (; *p == '\''; p += 2)
        if (p[1] != '\'') return p + 1;
    if (p < bounds.no_quote || p >= bounds.lone_quote) {
        bounds.no_quote = p;
        while ((p = static_cast<const char*>(std::memchr(p, '\'', static_cast<std::size_t>(bounds.end - p)))) &&
               p[1] == '\'')
            p += 2;
        bounds.lone_quote = p ? p : bounds.end;
    }
    return bounds.lone_quote == bounds.end ? nullptr : bounds.lone_quote + 1;
}

// Past the first quote that ends a text although no comma follows: an apostrophe that nobody doubled stands right
// before it, or another value after it. Null when there is none in the record.
static const char* unseen_end(const char* p, const char* end) {
    auto is_mark = [](char c) { return c == '\'' || c == ';' || is_break(c); };
    while ((p = std::find_if(p, end, is_mark)) != end) {
        if (*p++ != '\'') {
            if (p != end && begins_statement(p)) return nullptr;
            continue;
        }
        bool doubled = *p == '\'';
        if (doubled) ++p;
        const char* next = std::find_if_not(p, end, is_blank);
        if (doubled ? *next == ',' || *next == ')' : opens_value(next)) return p;
    }
    return nullptr;
}

const char* careful_text_end(const char* p, const Bounds& bounds) {
    const char* searched = p + 1;  // up to there is no such end as unseen_end looks for
    const char* seen = p;          // up to there no line begins a statement
    const char* passed = p;        // up to there blanks and comments were skipped
    const char* first = p;
    bool in_vain = p > bounds.no_end && p < bounds.no_end_before;
    for (++p; (p = lone_quote_end(p, bounds));) {
        if (p != bounds.opening) {
            const char* next = std::find_if_not(p, bounds.end, is_break);
            if (next != p && *next == '\'') {
                p = next + 1;  // a doubled one with a line break in it
                continue;
            }
            next = std::find_if_not(next, bounds.end, is_blank);
            if (*next == '/') next = next < passed ? passed : passed = skip(next, bounds);
            if (*next == ',' || *next == ')' || *next == ';') return p;
            const char* before = p - 2;
            while (is_blank(*before)) --before;
            if (*before == ',' || *before == '(') bounds.opening = p;
        }
        if (p == bounds.opening) {
            // Here the next text begins, so an earlier quote closed this one.
            if (const char* end = unseen_end(searched, p - 1)) return end;
            searched = p;
        }
        if (in_vain || next_statement(seen, p) != p) break;
        seen = p;
    }
    if (!in_vain) {
        bounds.no_end = first;
        bounds.no_end_before = next_statement(seen, bounds.end);
    }
    return unseen_end(searched, bounds.end);
}

// The beginning of the record whose equals sign is at p, if it is not before `first`; null when it is none.
static const char* record_start(const char* p, const char* first) {
    while (p > first && is_blank(p[-1])) --p;
    const char* end = p;
    while (p > first && is_digit(p[-1])) --p;
    return p > first && p != end && p[-1] == '#' ? p - 1 : nullptr;
}

const char* value_end(const char* first, const Bounds& bounds) {
    const char* p = first;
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
            case '=':
                if (const char* next = record_start(p, first)) return next;
                break;
            case '\'': {
                const char* after = text_end(p, bounds);
                if (!after) {
                    const char* next = next_statement(p, bounds.end);
                    return std::find(p, next, ';');
                }
                p = after - 1;
                break;
            }
            case '/':
                if (const char* after = p[1] == '*' ? comment_end(p, bounds) : nullptr) p = after - 1;
                break;
        }
    }
}

static bool is_known(Span word) {
    static constexpr const char* words[] = {"ENDSEC",    "DATA",        "END-ISO-10303-21", "FILE_DESCRIPTION",
                                            "FILE_NAME", "FILE_SCHEMA", "HEADER",           "ISO-10303-21"};
    return std::any_of(std::begin(words), std::end(words), [word](const char* known) { return is(word, known); });
}

Span word_at(const char* p) {
    auto in_word = [](char c) { return is_name(c) || c == '-'; };
    const char* end = p + (*p == '!');
    while (in_word(*end)) ++end;
    if (!is_break(*end) || end == p) return {p, end};
    // Lines that were cut at a fixed width can go on in the middle of it.
    const char* rest = end;
    while (is_break(*rest)) ++rest;
    const char* longer = rest;
    while (in_word(*longer)) ++longer;
    return {p, longer != rest && is_known({p, longer}) ? longer : end};
}

bool is(Span word, const char* what) {
    const char* p = word.begin;
    for (; p != word.end && *what && (is_break(*p) || upper(*p) == *what); ++p) what += !is_break(*p);
    return p == word.end && !*what;
}

bool begins_statement(const char* p) {
    while (*p == ' ' || *p == '\t') ++p;
    if (*p == '#' && is_digit(p[1])) {
        for (++p; is_digit(*p); ++p) {
        }
        while (*p == ' ' || *p == '\t') ++p;
        return *p == '=';
    }
    Span word = word_at(p);
    return word.size() && (*word.end == ';' || *word.end == '(') && is_known(word);
}

const char* statement_end(const char* first, const Bounds& bounds) {
    for (const char* p = first;; ++p) {
        p = next_mark(p, bounds.end);
        switch (*p) {
            case ';':
                return p + 1;
            case '=':
                if (const char* next = record_start(p, first + 1)) return next;
                break;
            case '/':
                if (const char* after = p[1] == '*' ? comment_end(p, bounds) : nullptr) p = after - 1;
                break;
            case '\'': {
                const char* after = text_end(p, bounds);
                if (!after) return next_statement(p, bounds.end);
                p = after - 1;
                break;
            }
        }
    }
}

namespace {

// One token that is neither a parenthesis nor a comma; null when there is none.
const char* token_end(const char* p, const char* end) {
    if (*p == '\'') {
        for (++p; (p = static_cast<const char*>(std::memchr(p, '\'', static_cast<std::size_t>(end - p)))); ++p)
            if (*++p != '\'') return p;
        return nullptr;
    }
    if (*p == '$' || *p == '*') return p + 1;
    if (*p == '#' || *p == '@') {  // a record, a value, or the name of either
        if (is_letter(p[1])) return name_end(p + 1);
        return is_digit(p[1]) ? p + 1 + std::strspn(p + 1, "0123456789") : nullptr;
    }
    if (*p == '"') {
        for (++p; hex_digit(*p) >= 0; ++p) {
        }
        return *p == '"' ? p + 1 : nullptr;
    }
    if (*p == '.' && is_letter(p[1])) {
        p = name_end(p + 1);
        return *p == '.' ? p + 1 : nullptr;
    }
    // Numbers may lack what the standard demands: ".5", "1E5".
    if (*p == '+' || *p == '-') ++p;
    const char* digits = p;
    while (is_digit(*p)) ++p;
    std::ptrdiff_t count = p - digits;
    if (*p == '.')
        for (++p; is_digit(*p); ++p) ++count;
    if (!count) return nullptr;
    if (!is_exponent_mark(*p)) return p;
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
    const Bounds end(values.end + 1);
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
            p = token_end(p, end.end);
            if (!p || p > values.end) return false;
        }
        for (p = skip(p, end); p < values.end && *p == ')' && depth; p = skip(p + 1, end)) --depth;
        if (p >= values.end) return depth == 0;
        if (*p++ != ',') return false;
    }
}

bool breaks_in_token(const char* p, const char* end) {
    auto in_token = [](char c) { return is_name(c) || c == '.' || c == '#' || c == '-' || c == '+'; };
    for (; p < end; ++p) {
        if (*p == '\'') {
            p = std::find(p + 1, end, '\'');
        } else if (is_break(*p)) {
            const char* next = std::find_if_not(p, end, is_break);
            if (next != end && in_token(p[-1]) && in_token(*next)) return true;
            p = next - 1;
        }
    }
    return false;
}

static void put_mended(Span value, const Bounds& bounds, std::size_t depth, std::string& out, bool& lossy) {
    while (value.size() && is_blank(value.end[-1])) --value.end;
    if (!value.size()) {
        out += '$';
        return;
    }
    if (is_well_formed(value)) {
        out.append(value.begin, value.end);
        return;
    }
    // In a list, other values may follow without a comma.
    for (const char* p = value.begin;; out += ',') {
        const char* name = p;
        if (*name == '!' || is_letter(*name)) name = name_end(name + 1);
        const char* list = skip(name, bounds);
        bool is_text = *p == '\'', is_list = *list == '(';
        const char* end = is_text                   ? text_end(p, bounds)
                          : !is_list                ? token_end(p, bounds.end)
                          : depth < deepest_nesting ? list_end(list, bounds)
                                                    : nullptr;
        const char* next = end ? skip(end, bounds) : nullptr;
        if (!end || (next < value.end && (!depth || !opens_value(next)))) {
            out += '$';
            lossy = true;
            return;
        }
        if (is_text) {
            out += '\'' + repaired_text({p + 1, end - 1}) + '\'';
        } else if (is_list) {
            out.append(p, name);
            while (*list != ')') {
                out += *list;
                const char* begin = skip(list + 1, bounds);
                list = value_end(list + 1, bounds);
                put_mended({begin, list}, bounds, depth + 1, out, lossy);
            }
            out += ')';
        } else {
            out.append(p, end);
        }
        if (next >= value.end) return;
        p = next;
    }
}

std::string mended(Span value, const Bounds& bounds, bool& lossy) {
    std::string out;
    put_mended(value, bounds, 0, out, lossy);
    return out;
}

// The last character of the text, comment or address that begins at p, else p; the end when nothing closes it.
static const char* token_last(const char* p, const char* end) {
    static constexpr char closing[] = {'*', '/'};
    if (*p == '\'') return std::find(p + 1, end, '\'');
    if (*p == '<') return std::find(p + 1, end, '>');
    if (*p != '/') return p;
    p = std::search(std::min(p + 2, end), end, std::begin(closing), std::end(closing));
    return p == end ? end : p + 1;
}

const char* next_reference(const char* p, const char* end) {
    for (; p != end && *p != '#'; ++p)
        if ((p = token_last(p, end)) == end) break;
    return p;
}

const char* definition_end(const char* p, const char* end) {
    if (*p != '<' && *p != '#' && *p != '@') return nullptr;
    for (; p != end && *p; ++p)
        if (*p == ';' || (p = token_last(p, end)) == end) break;
    return p != end && *p == ';' ? p : nullptr;
}

}  // namespace p21
