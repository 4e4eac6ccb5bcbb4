#include <veld/part21/scan.h>

#include <algorithm>
#include <iterator>

namespace p21 {

static constexpr char closing[] = {'*', '/'};

static bool begins_values(const char* text) { return is_letter(*text) || *text == '(' || *text == '!'; }

// As far as one sees without looking for the ends of comments. Lines that were cut can go on in the number.
static bool begins_record(const char* p) {
    if (*p != '#') return false;
    do ++p;
    while (is_digit(*p) || is_blank(*p));
    if (*p != '=') return false;
    do ++p;
    while (is_blank(*p));
    return begins_values(p) || is_between_tokens(*p);
}

const char* long_comment_end(const char* p, const Bounds& bounds) {
    if (p < bounds.no_comment_end || p + 2 > bounds.next_comment_end) {
        const char* end = std::search(p + 2, bounds.file_end, std::begin(closing), std::end(closing));
        bounds.no_comment_end = p;
        bounds.next_comment_end = bounds.unclosed = end;
        // What has a hole, or runs over a record into another comment, lost its own end.
        for (bool another = false; end != bounds.file_end && --bounds.unclosed > p;) {
            const char* q = bounds.unclosed;
            if ((!*q && !is_lone_nul(q)) || (another && begins_record(q))) break;
            another |= *q == '/' && q[1] == '*';
        }
    }
    return p < bounds.unclosed ? nullptr : std::min(bounds.next_comment_end + 2, bounds.end - 1);
}

const char* long_skip(const char* p, const Bounds& bounds) {
    for (;; ++p) {
        while (is_blank(*p)) ++p;
        if (const char* after = comment_end(p, bounds))
            p = after - 1;
        else if (*p == '\\' && (p[1] == 'N' || p[1] == 'F') && p[2] == '\\')
            p += 2;
        else if (!is_lone_nul(p))
            return p;
    }
}

const char* long_text_end(const char* p, const Bounds& bounds) {
    for (++p; (p = static_cast<const char*>(std::memchr(p, '\'', static_cast<std::size_t>(bounds.end - p)))); ++p)
        if (*++p != '\'') return p;
    return nullptr;
}

const char* value_end(const char* p, const Bounds& bounds) {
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
            case '\'':
                p = text_end(p, bounds);
                if (!p) return bounds.end - 1;
                --p;
                break;
            case '/':
                if (const char* after = comment_end(p, bounds)) p = after - 1;
                break;
        }
    }
}

std::size_t list_size(const char* p, const Bounds& bounds) {
    if (*skip(p + 1, bounds) == ')') return 0;
    std::size_t size = 0;
    do p = value_end(p + 1, bounds), ++size;
    while (*p == ',');
    return size;
}

const char* line_with_record(const char* p, const char* end) {
    while ((p = std::find_if(p, end, is_break)) != end) {
        p = std::find_if_not(p, end, is_blank);
        if (p != end && begins_record(p)) return p;
    }
    return end;
}

const char* record_end(const char* p, const Bounds& bounds) {
    for (;; ++p) {
        p = next_mark(p, bounds.end);
        if (*p == ';') return p + 1;
        const char* begin = p;
        p = *p == '\'' ? text_end(p, bounds) : comment_end(p, bounds);
        if (!p) return nullptr;
        if (*begin == '\'') {
            constexpr std::ptrdiff_t shortest = sizeof "#1=A()";
            if (p - begin > shortest && std::memchr(begin, '=', static_cast<std::size_t>(p - begin)) &&
                line_with_record(begin, p) != p)
                return nullptr;
            p = skip(p, bounds);
            if (*p != ',' && *p != ')') return nullptr;
        } else {
            --p;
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

bool head_at(const char* p, const Bounds& bounds, Head& head) {
    if (*p != '#' || !is_digit(p[1])) return false;
    const char* end = p + 1;
    std::uint64_t number;
    if (!read_number(end, number)) number = 0;
    const char* equals = skip(end, bounds);
    if (*equals != '=') return false;
    const char* text = skip(equals + 1, bounds);
    if (!begins_values(text)) return false;
    head = {p, number, text};
    return true;
}

bool begins_statement(const char* p, const Bounds& bounds) {
    if (begins_record(p)) return true;
    Span word = word_at(p);
    if (!is_known(word)) return false;
    p = skip(word.end, bounds);
    return *p == ';' || *p == '(';
}

Span gap_after(const char* p, const Bounds& bounds) {
    const char* stray = p;  // can stand before a record, unlike what begins a value in a broken one
    bool in_text = false;   // as far as one can tell there
    for (++p; p < bounds.end; ++p) {
        bool begins_value = (p[-1] == '(' || p[-1] == ',') && p - 1 != stray;
        if (*p == '\'' || !*p) in_text = begins_value;
        if (*p == '#' && !in_text && !begins_value && begins_statement(p, bounds)) return {p, p};
        if ((!is_break(*p) && *p != ';' && *p != ')') || p + 1 == bounds.end) continue;
        in_text = false;
        const char* next = skip(p + 1, bounds);
        if (begins_statement(next, bounds)) return {p + 1, next};
        stray = next;
        p = next - 1;
    }
    return {bounds.end, bounds.end};
}

const char* token_end(const char* p) {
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

const char* sound_list_end(const char* p, const Bounds& bounds) {
    const char* begin = p;
    for (std::size_t depth = 0;;) {
        if (*p == '!' || is_letter(*p)) {
            p = skip(name_end(p + 1), bounds);
            if (*p != '(') return nullptr;
        }
        if (*p == '(') {
            ++depth;
            p = skip(p + 1, bounds);
            if (*p != ')') continue;
        } else {
            p = *p == '\'' ? text_end(p, bounds) : token_end(p);
            if (!p) return nullptr;
            p = skip(p, bounds);
        }
        for (; *p == ')'; p = skip(p + 1, bounds))
            if (--depth == 0) return std::memchr(begin, '\0', static_cast<std::size_t>(p - begin)) ? nullptr : p + 1;
        if (*p != ',') return nullptr;
        p = skip(p + 1, bounds);
    }
}

const char* sound_record_end(const char* p, const Bounds& bounds) {
    if (*p != '(') return sound_list_end(p, bounds);
    p = skip(p + 1, bounds);
    do p = *p == '!' || is_letter(*p) ? sound_list_end(p, bounds) : nullptr;
    while (p && *(p = skip(p, bounds)) != ')');
    return p ? p + 1 : nullptr;
}

const char* sound_end(const char* p, const Bounds& bounds) {
    p = sound_record_end(p, bounds);
    return p && *(p = skip(p, bounds)) == ';' ? p + 1 : nullptr;
}

// The last character of the text, comment or address that begins at p, else p; the end when nothing closes it.
static const char* token_last(const char* p, const char* end) {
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
