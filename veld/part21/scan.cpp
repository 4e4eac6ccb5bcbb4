#include <veld/part21/lost_records.h>

#include <algorithm>
#include <iterator>

namespace p21 {

static constexpr char closing[] = {'*', '/'};

static bool begins_values(const char* text) { return is_letter(*text) || *text == '(' || *text == '!'; }

// What stands behind "#12="; null when that is not what stands at p. Lines that were cut can go on in the number.
static const char* behind_number(const char* p) {
    if (*p != '#') return nullptr;
    do ++p;
    while (is_digit(*p) || is_blank(*p) || is_hard_blank(*p));
    if (*p != '=') return nullptr;
    do ++p;
    while (is_blank(*p) || is_hard_blank(*p));
    return p;
}

// As far as one sees without looking for the ends of comments.
static bool begins_record(const char* p) {
    p = behind_number(p);
    return p && (begins_values(p) || is_between_tokens(*p));
}

// Whether a record stands among other words, which say "#10 = P1" and "#50=removed", too.
static bool is_record(const char* p) {
    p = behind_number(p);
    if (!p || !begins_values(p)) return false;
    while (*p == '!' || is_name(*p) || is_break(*p)) ++p;  // lines that were cut can go on in the name
    while (is_blank(*p)) ++p;
    return *p == '(';
}

const char* next_record(const char* p, const char* end) {
    while ((p = static_cast<const char*>(std::memchr(p, '#', static_cast<std::size_t>(end - p)))) && !is_record(p)) ++p;
    return p ? p : end;
}

// The next "*/" behind p.
static const char* next_comment_end(const char* p, const Bounds& bounds) {
    // A hole is one too: what follows belongs to something else.
    auto ends = [](char a, char b) { return a ? a == '*' && b == '/' : !is_break(b); };
    const char *end = bounds.file_end, *next = end;  // what is known to come next behind that
    for (const Bounds::Comment& known : bounds.comments) {
        if (p + 2 > known.next_end || known.begin >= end) continue;
        if (known.begin <= p) return known.next_end;
        end = known.begin + 1;
        next = known.next_end;
    }
    const char* found = std::adjacent_find(p + 2, end, ends);
    return found == end ? next : found;
}

const char* long_comment_end(const char* p, const Bounds& bounds) {
    auto& [last, other] = bounds.comments;
    auto is_known = [p](const Bounds::Comment& comment) { return comment.begin <= p && p + 2 <= comment.end; };
    if (!is_known(last)) std::swap(last, other);
    if (!is_known(last)) {
        const char* next = next_comment_end(p, bounds);
        last = {p, next, next};
        if (next != bounds.file_end && bounds.lost_records) last.end = bounds.lost_records->end_of_comment({p, next});
    }
    if (last.end == bounds.file_end || !*last.end) return nullptr;
    return std::min(last.end + (last.end == last.next_end ? 2 : 0), bounds.end - 1);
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

// "Data" and "header" are words that people use, too: "data (v2)", "data/rev-b".
static bool begins_section(const char* p) {
    const Span word = word_at(p);
    if (!is_known(word)) return false;
    for (p = word.end; is_blank(*p); ++p) {
    }
    if (*p == '/') return p[1] == '*';
    if (*p != '(') return *p == ';';
    do ++p;
    while (is_blank(*p));
    return !is_name(*p);
}

bool begins_statement(const char* p) { return begins_record(p) || begins_section(p); }

bool follows_file(const char* p) {
    const Span word = word_at(p);
    return is(word, "SIGNATURE") || ((is(word, "ISO-10303-21") || is(word, "HEADER")) && begins_section(p));
}

// The first line that begins like a record; null when there is none.
static const char* line_with_record(const char* text, const char* end) {
    while ((text = std::find_if(text, end, is_break)) != end)
        if (is_record(text = std::find_if_not(text, end, is_blank))) return text;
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
            constexpr std::ptrdiff_t shortest = sizeof "'#1=A'" - 1;
            if (*p == '\'' && end - p >= shortest && next_record(p, end) != end) {
                if (bounds.lost_records && bounds.lost_records->are_in_text({p, end})) break;
                if (!line) line = line_with_record(p, end);
            }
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
    if (*p == ';') return void(scan.next = p + 1);
    bounds.lose_patience(begin, p);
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

// What can stand before each line of a file, in mails and listings: marks of quotes, numbers, blanks that are none.
static bool is_margin(const char* p, const char* end) {
    auto is_mark = [](char c) { return is_digit(c) || is_blank(c) || !c || (c & 0x80) || std::strchr(">|:.)[]+", c); };
    return odd_blank(p) || std::all_of(p, end, is_mark);
}

Span gap_after(const char* p, const Bounds& bounds) {
    enum {
        at_beginning,  // of a line, or behind a record or list: whatever looks like a record or section is one
        in_values,     // of a broken record, up to their parenthesis: only a record that is nowhere else begins here
        in_words,      // up to the end of the line, for they may quote records that stand elsewhere
        taken_out,     // as comments of other languages are: only records that others refer to come back
    } here = at_beginning;
    bool in_record = begins_statement(p);
    const char* end = nullptr;  // of the last line, record or list
    const char* first = p;      // character behind that
    for (;;) {
        const char* token = p;
        const Span word = word_at(token);
        // Among words, only behind a blank and before no dot: else "/*" stands in a path, as in "parts/*.stp".
        const bool can_be_comment =
            here == at_beginning || (here == in_words && is_blank(token[-1]) && token[1] == '*' && token[2] != '.');
        const char* after = can_be_comment ? comment_end(token, bounds) : nullptr;
        p = after ? after : word.size() ? word.end : token + std::max<std::size_t>(odd_blank(token), 1);
        if (p + 1 >= bounds.end) return {bounds.end, bounds.end};
        const bool ends_line = is_break(*token);
        if (ends_line || *token == ';' || *token == ')') end = p;
        if (ends_line || (end == p && here < in_words)) {
            p = first = skip(p, bounds);
            here = at_beginning;
            in_record &= *token != ';';
        } else if (here == taken_out && *token == ';') {  // the rest of the file may be in this line
            here = in_words;
        } else if (!in_record && odd_blank(token) == 2) {  // a line break as "\n"
            here = at_beginning;
        } else if (here == at_beginning && !after) {
            if ((*token == '/' || *token == '-') && token[1] == *token && !bounds.has_margins)
                here = taken_out;
            else if (!in_record && !is_margin(token, p))
                here = in_words;
            else if (in_record && (*token == '(' || *token == '\'' || (end && is_letter(*token))))
                here = in_values;
        }
        const bool any_counts = here == at_beginning || (!in_record && bounds.has_margins);
        if (any_counts && begins_statement(p)) return {end ? end : p, p};
        if (here == at_beginning) continue;
        if (is_record(p)) {
            if (bounds.lost_records && bounds.lost_records->is_missing(p, here == taken_out)) return {p, p};
            continue;
        }
        // The rest of the file may be in this line, and nobody but a header says "FILE_SCHEMA(".
        const char* next = *token == ';' ? skip(p, bounds) : p;
        const bool is_second = p == first + 1;  // one wrong character may stand before it
        const bool counts = is_second || (here == in_words && (*token == ';' || upper(*next) == 'F'));
        if (counts && begins_section(next)) return {p, next};
    }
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

// The semicolon after a name or number and what it stands for, such as "<face>=#12;" and "#12=<other.stp#3>;"; null
// when the definition at p is broken.
static const char* definition_end(const char* begin, const Bounds& bounds) {
    if ((*begin != '<' && *begin != '#' && *begin != '@') || !bounds.patience) return nullptr;
    const char* p = begin;
    for (; p != bounds.end && *p; ++p)
        if (*p == ';' || (p = token_last(p, bounds.end)) == bounds.end) break;
    if (p != bounds.end && *p == ';') return p;
    bounds.lose_patience(begin, p);
    return nullptr;
}

const char* definitions_end(Span section, const Bounds& bounds) {
    if (!is(section, "ANCHOR") && !is(section, "REFERENCE")) return nullptr;
    const char* p = skip(section.end, bounds);
    for (Head record; p && p + 1 < bounds.end; p = definition_end(p, bounds)) {
        p = skip(p + 1, bounds);
        if (is(word_at(p), "ENDSEC")) return p;
        if (head_at(p, bounds, record)) break;
    }
    return nullptr;
}

}  // namespace p21
