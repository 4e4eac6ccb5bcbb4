#include <veld/part21/lost_records.h>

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

const char* next_record(const char* p, const char* end) {
    while ((p = std::find(p, end, '#')) != end && !begins_record(p)) ++p;
    return p;
}

// Whether another comment begins behind a record in it.
static bool is_doubtful(Span comment) {
    static constexpr char opening[] = {'/', '*'};
    const char* record = next_record(comment.begin, comment.end);
    return std::search(record, comment.end, std::begin(opening), std::end(opening)) != comment.end;
}

const char* long_comment_end(const char* p, const Bounds& bounds) {
    Span& open = bounds.no_comment_end;
    if (p < open.begin || p + 2 > open.end) {
        // A hole ends it too: what follows belongs to something else.
        auto ends = [](char a, char b) { return a ? a == '*' && b == '/' : !is_break(b); };
        open = {p, std::adjacent_find(p + 2, bounds.file_end, ends)};
        if (open.end != bounds.file_end) {
            const char* record = bounds.lost_records ? bounds.lost_records->first_in_comment(open) : nullptr;
            if (record) open.end = record;
            if (record || is_doubtful(open)) bounds.doubtful_comment = open;
        }
    }
    if (open.end == bounds.file_end || !*open.end) return nullptr;
    return *open.end == '#' ? open.end : std::min(open.end + 2, bounds.end - 1);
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
    const char* end = p;
    do {
        end = static_cast<const char*>(std::memchr(end + 1, '\'', static_cast<std::size_t>(bounds.end - end - 1)));
        if (!end) return nullptr;
    } while (*++end == '\'');
    return end;
}

bool is(Span word, const char* what) {
    const char* p = word.begin;
    for (; p != word.end && *what && (is_break(*p) || upper(*p) == *what); ++p) what += !is_break(*p);
    return p == word.end && !*what;
}

static bool is_known(Span word) {
    static constexpr const char* words[] = {"ENDSEC",    "DATA",        "END-ISO-10303-21", "FILE_DESCRIPTION",
                                            "FILE_NAME", "FILE_SCHEMA", "HEADER",           "ISO-10303-21"};
    return std::any_of(std::begin(words), std::end(words), [word](const char* known) { return is(word, known); });
}

// The first line that begins like a record; null when there is none.
static const char* line_with_record(const char* text, const char* end) {
    constexpr std::ptrdiff_t shortest = sizeof "'\n#1=A'" - 1;
    if (end - text < shortest || !std::memchr(text, '=', static_cast<std::size_t>(end - text))) return nullptr;
    while ((text = std::find_if(text, end, is_break)) != end)
        if (begins_record(text = std::find_if_not(text, end, is_blank))) return text;
    return nullptr;
}

static const char* scan_list(const char* p, const Bounds& bounds, const char*& line) {
    const char* begin = p;
    for (std::size_t depth = 0;;) {
        if (*p == '(') {
            ++depth;
            p = skip(p + 1, bounds);
            if (*p != ')') continue;
        } else if (*p == '!' || is_letter(*p)) {
            p = skip(name_end(p + 1), bounds);
            if (*p != '(') break;
            continue;
        } else {
            const char* end = *p == '\'' ? text_end(p, bounds) : token_end(p);
            if (!end) break;
            if (*p == '\'' && !line && (line = line_with_record(p, end)))
                if (bounds.lost_records && bounds.lost_records->are_in_texts()) break;
            p = skip(end, bounds);
        }
        for (; *p == ')'; p = skip(p + 1, bounds))
            if (--depth == 0) return p + 1;
        if (*p != ',') break;
        p = skip(p + 1, bounds);
    }
    bounds.lose_patience(begin, p);
    return nullptr;
}

const char* list_end(const char* p, const Bounds& bounds) {
    const char* line = nullptr;
    return scan_list(p, bounds, line);
}

void scan_record(const char* p, const Bounds& bounds, Scan& scan) {
    scan.end = scan.next = scan.line = nullptr;
    scan.names.clear();
    if (!bounds.patience) return;
    const char* begin = p;
    bool combined = *p == '(';
    if (combined) p = skip(p + 1, bounds);
    do {
        if (*p != '!' && !is_letter(*p)) return;
        Span& name = scan.names.emplace_back();
        name.begin = p;
        name.end = p = name_end(p + 1);
        p = skip(p, bounds);
        if (*p != '(' || !(p = scan_list(p, bounds, scan.line))) return;
        if (combined) p = skip(p, bounds);
    } while (combined && *p != ')');
    p += combined;
    // Zeros are a hole in a text, or would end one that is kept.
    if (std::memchr(begin, '\0', static_cast<std::size_t>(p - begin))) return bounds.lose_patience(begin, p);
    scan.end = p;
    p = skip(p, bounds);
    if (*p == ';') scan.next = p + 1;
}

const char* value_end(const char* p, const Bounds& bounds) {
    for (std::size_t depth = 0;; ++p) {
        switch (*p) {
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
                p = text_end(p, bounds) - 1;
                break;
            case '/':
                p = comment_end(p, bounds) - 1;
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
    if (++p < bounds.end && begins_record(p)) return {p, p};  // a wrong character stands before it
    for (; p + 1 < bounds.end; ++p) {
        if (!is_break(*p) && *p != ';' && *p != ')') continue;
        const char* next = skip(p + 1, bounds);
        if (begins_statement(next, bounds)) return {p + 1, next};
        if (*next != ';' && begins_record(next + 1)) return {p + 1, next + 1};
        p = next - 1;
    }
    return {bounds.end, bounds.end};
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
