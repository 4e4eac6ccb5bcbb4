#include <veld/part21/lost_records.h>

#include <algorithm>
#include <iterator>
#include <string_view>

namespace p21 {

static constexpr char closing[] = {'*', '/'};

static bool begins_values(const char* text) { return is_letter(*text) || *text == '(' || *text == '!'; }

// As far as one sees without looking for the ends of comments. Lines that were cut can go on in the number.
static bool begins_record(const char* p) {
    if (*p != '#') return false;
    do ++p;
    while (is_digit(*p) || is_blank(*p) || is_hard_blank(*p));
    if (*p != '=') return false;
    do ++p;
    while (is_blank(*p) || is_hard_blank(*p));
    return begins_values(p) || is_between_tokens(*p);
}

const char* next_record(const char* p, const char* end) {
    while ((p = std::find(p, end, '#')) != end && !begins_record(p)) ++p;
    return p;
}

const char* long_comment_end(const char* p, const Bounds& bounds) {
    auto& [comment, closing, doubtful] = bounds.comments;
    if (p < comment.begin || p + 2 > comment.end) {
        // A hole ends it too: what follows belongs to something else.
        auto ends = [](char a, char b) { return a ? a == '*' && b == '/' : !is_break(b); };
        if (p < comment.begin || p + 2 > closing) closing = std::adjacent_find(p + 2, bounds.file_end, ends);
        comment = {p, closing};
        if (closing != bounds.file_end && bounds.lost_records && bounds.lost_records->are_in_comment(comment))
            doubtful = comment;
    }
    if (comment.end == bounds.file_end || !*comment.end) return nullptr;
    return std::min(comment.end + (comment.end == closing ? 2 : 0), bounds.end - 1);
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

bool begins_statement(const char* p, const Bounds& bounds) {
    if (begins_record(p)) return true;
    Span word = word_at(p);
    if (!is_known(word)) return false;
    p = skip(word.end, bounds);
    return *p == ';' || *p == '(';
}

// A record or section that begins later in this line; null when there is none. What stands before it belongs to
// nothing: numbers of lines, marks of quotes in mails, odd blanks.
static const char* later_in_line(const char* p, const Bounds& bounds) {
    do {
        const Span word = word_at(p);
        p = word.size() ? word.end : p + std::max<std::size_t>(odd_blank(p), 1);
        if (p >= bounds.end) return nullptr;
        if (begins_statement(p, bounds)) return p;
    } while (std::string_view("\r\n;'()").find(*p) == std::string_view::npos);
    return nullptr;
}

// The first record in a text that one could take for that of a line; null when there is none.
static const char* line_with_record(const char* text, const char* end, const Bounds& bounds) {
    constexpr std::ptrdiff_t shortest = sizeof "'\n#1=A'" - 1;
    if (end - text < shortest || !std::memchr(text, '=', static_cast<std::size_t>(end - text))) return nullptr;
    auto ends_line = [&bounds](char c) { return is_break(c) || c == bounds.line_end; };
    while ((text = std::find_if(text, end, ends_line)) != end) {
        text = std::find_if_not(text + 1, end, is_blank);
        const char* record = begins_record(text) ? text : later_in_line(text, bounds);
        if (record && *record == '#' && record < end) return record;
    }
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
            if (*p == '\'' && !line && (line = line_with_record(p, end, bounds)))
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

static Span gap_before_statement(const char* p, const Bounds& bounds) {
    if (const char* next = later_in_line(p, bounds)) return {next, next};
    for (++p; p + 1 < bounds.end; ++p) {
        if (!is_break(*p) && *p != ';' && *p != ')') continue;
        const char* next = skip(p + 1, bounds);
        if (begins_statement(next, bounds)) return {p + 1, next};
        if (*next != ';' && *next != ')')
            if (const char* later = later_in_line(next, bounds)) return {p + 1, later};
        p = next - 1;
    }
    return {bounds.end, bounds.end};
}

Span gap_after(const char* p, const Bounds& bounds) {
    const Span gap = gap_before_statement(p, bounds);
    if (!bounds.lost_records) return gap;
    // A hole can end right before a record, and in its line.
    auto [record, is_needed] = bounds.lost_records->find_in({p + 1, gap.begin});
    return is_needed ? Span{record, record} : gap;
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
    if (!std::memchr(p, '#', static_cast<std::size_t>(end - p))) return end;
    for (; p != end && *p != '#'; ++p)
        if ((p = token_last(p, end)) == end) break;
    return p;
}

std::string without_layout(Span text) {
    std::string result;
    for (const char* p = text.begin; p != text.end; ++p) {
        const char* last = std::min(token_last(p, text.end), text.end - 1);
        if (*p != '/') std::remove_copy_if(p, last + 1, std::back_inserter(result), is_break);
        p = last;
    }
    return result;
}

const char* definition_end(const char* p, const char* end) {
    if (*p != '<' && *p != '#' && *p != '@') return nullptr;
    for (; p != end && *p; ++p)
        if (*p == ';' || (p = token_last(p, end)) == end) break;
    return p != end && *p == ';' ? p : nullptr;
}

}  // namespace p21
