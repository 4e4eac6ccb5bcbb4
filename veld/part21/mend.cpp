/*
 * Turns the text of a broken record into one that can be scanned. mend() joins its lines, cuts off
 * what follows the last comma, parenthesis or semicolon, and tries the usual scan; what passes is
 * kept as it is. The rest goes to Mender, whose constructor does the whole work: it walks through
 * the record once more, appends each value to the result and puts in what is missing. Values that
 * cannot be read become '$'. Remarks gather in `slips` and `damage`, and `lossy` tells that
 * content may be gone.
 */
#include <veld/part21/mend.h>

#include <algorithm>

namespace p21 {

namespace {

// These have names because tell() compares remarks by address: the same words in two literals need
// not be the same remark.
constexpr char no_comma[] = "A comma is missing in this record; it was added.";
constexpr char no_parenthesis[] = "A parenthesis is missing in this record; it was added.";
constexpr char no_value[] = "A value is missing in this record; '$' stands for it.";

// Copies a record value by value and puts in what is missing.
class Mender {
public:
    // The record has to end with a semicolon, which mend() sees to. m_end stays on that character,
    // so *p can be read there and the loops stop at it.
    Mender(const std::string& record, Mended& result)
        : m_bounds(record.data() + record.size()),
          m_end(m_bounds.end - 1),
          m_unclosed(m_end),
          m_result(result),
          m_text(result.text) {
        m_text.reserve(record.size() + 2);
        read(skip(record.data()));
    }

private:
    // Here, blanks may be odd ones.
    const char* skip(const char* p) const {
        while (std::size_t size = odd_blank(p = p21::skip(p, m_bounds))) p += size;
        return p;
    }
    static const char* trimmed(const char* begin, const char* end) {
        for (;;) {
            end = p21::trimmed(begin, end);
            if (end - begin > 1 && odd_blank(end - 2) == 2)
                end -= 2;
            else if (end != begin && is_hard_blank(end[-1]))
                --end;
            else
                return end;
        }
    }
    static void tell(std::vector<const char*>& remarks, const char* remark) {
        if (std::find(remarks.begin(), remarks.end(), remark) == remarks.end()) remarks.push_back(remark);
    }
    void lose(const char* begin, const char* end) {
        // Only the first loss is kept in words; later ones just leave the mark.
        if (m_result.lost.empty()) m_result.lost.assign(begin, end);
        m_result.lossy = true;
    }

    void read(const char* p) {
        if (const char* number = p, *equals = skip(digits_end(p + 1)); *p == '#' && *equals == '=') {
            m_text.append(number, digits_end(p + 1)) += '=';
            p = skip(equals + 1);
        }
        // A parenthesis in place of a name opens a record of several parts, as in
        // "#1=(A(1)B(2));", and the loop below then reads one part after another.
        bool combined = *p == '(';
        if (combined) {
            m_text += '(';
            p = skip(p + 1);
        }
        do {
            const char* name = p;
            if (*p == '!' || is_letter(*p)) p = skip(name_end(p + 1));
            if (p == name || *p != '(') {
                lose(name, m_end);
                // Without a finished part the record is given up and its text left empty.
                // Otherwise the parts so far are kept: "#1=(A(1) 5);" becomes "#1=(A(1));" and
                // "5)" is lost.
                if (m_text.empty() || m_text.back() != ')') return m_text.clear();
                p = m_end;
                break;
            }
            m_text.append(name, name_end(name + 1));
            p = skip(read_list(p, 0));
            if (combined && *p == ',') p = skip(p + 1);
        } while (combined && p != m_end && *p != ')');
        if (combined) {
            if (*p == ')')
                p = skip(p + 1);
            else
                tell(m_result.damage, no_parenthesis);
            m_text += ')';
        }
        m_text += ';';
        if (*p == ';' && p != m_end) p = skip(p + 1);
        // Letters or digits left over may have meant something and count as lost: the B in
        // "A(1)B;". The second parenthesis in "A(1));" is only damage.
        if (std::any_of(p, m_end, is_name))
            lose(p, m_end);
        else if (p != m_end)
            tell(m_result.damage, "Characters that belong to nothing end this record.");
    }

    const char* read_list(const char* p, std::size_t depth) {
        m_text += '(';
        p = skip(p + 1);
        while (*p != ')' && p != m_end) {
            p = read_value(p, depth);
            if (*p == ',') {
                p = skip(p + 1);
                m_result.lossy |= p == m_end;  // a value is broken off
                const bool last = *p == ')' || p == m_end;
                // Inside a nested list the comma is dropped, so "(1,2,)" becomes "(1,2)". In the
                // record's own list it keeps a place for a value: "A(1,)" becomes "A(1,$)".
                if (last && depth) {
                    tell(m_result.slips, "A comma that no value follows was left out of a list.");
                    break;
                }
                m_text += ',';
                if (!last) continue;
                m_text += '$';
                tell(m_result.slips, no_value);
            } else if (*p != ')' && p != m_end) {
                // The value ended where another plainly begins: "(1 'a')" becomes "(1,'a')".
                m_text += ',';
                tell(m_result.slips, no_comma);
            }
        }
        m_text += ')';
        if (p != m_end) return p + 1;
        tell(m_result.damage, no_parenthesis);
        return p;
    }

    // Returns what follows the value: a comma, a parenthesis, the end or the next value.
    const char* read_value(const char* begin, std::size_t depth) {
        if (*begin == ',') {
            // An empty place keeps its position: "(1,,2)" becomes "(1,$,2)". The comma is left for
            // read_list().
            m_text += '$';
            tell(m_result.slips, no_value);
            return begin;
        }
        // read_sound_value() may have written a part before it fails, so the length is kept to
        // take that back.
        std::size_t size = m_text.size();
        const char* p = read_sound_value(begin, depth);
        if (p && (ends_value(p = skip(p)) || opens_value(p))) return p;
        m_text.resize(size);
        m_text += '$';
        if (!p) p = begin;
        // Goes to the end of this value, over whole parentheses within it. The count cannot fall
        // below 0, since a ')' at 0 ends the loop. In "(12 34)" all of "12 34" is lost and '$'
        // stands for it.
        for (depth = 0; p != m_end && (depth || !ends_value(p)); ++p) depth += (*p == '(') - (*p == ')');
        lose(begin, p);
        return p;
    }

    // Null when there is none.
    const char* read_sound_value(const char* p, std::size_t depth) {
        if (*p == '\'') return read_text(p);
        const char* begin = p;
        if (*p == '!' || is_letter(*p)) {
            p = name_end(p + 1);
            m_text.append(begin, p);
            p = skip(p);
            // A name is a value only with a list behind it. The name already written is taken back
            // by read_value().
            if (*p != '(') return nullptr;
        }
        // The limit keeps the recursion from using up the stack; what is nested deeper becomes
        // '$'.
        if (*p == '(') return depth < deepest_nesting ? read_list(p, depth + 1) : nullptr;
        if (!(p = token_end(p))) return nullptr;
        m_text.append(begin, p);
        return p;
    }

    const char* read_text(const char* begin) {
        // An earlier search from m_unclosed reached the end without a closing quote, so one that
        // starts behind it would fail, too. This keeps the time in proportion to the size.
        if (begin >= m_unclosed) return nullptr;
        for (const char* p = begin + 1; (p = std::find(p, m_end, '\'')) != m_end; ++p) {
            if (ends_text(p)) {
                put_text(begin + 1, p);
                return p + 1;
            }
            // A doubled apostrophe is passed over as a pair, unless its second quote ends the
            // text.
            if (p[1] == '\'' && !ends_text(p + 1)) {
                ++p;
            } else if (const char* comma = trimmed(begin, p) - 1; *comma == ',') {
                // In "('a,'b')" the quote before b ends no text but follows a comma, so the text
                // ends before that comma and the result is "('a','b')".
                put_text(begin + 1, comma);
                tell(m_result.damage, "A quote is missing in this record; it was added before a comma.");
                return comma;
            }
        }
        m_unclosed = begin;
        return nullptr;
    }

    void put_text(const char* p, const char* end) {
        m_text += '\'';
        for (; p != end; ++p) {
            m_text += *p;
            if (*p != '\'') continue;
            // Each apostrophe is written twice. One that was doubled already is passed over as a
            // pair, so "it''s" stays and "it's" becomes "it''s".
            m_text += *p;
            if (p + 1 != end && p[1] == '\'') {
                ++p;
                continue;
            }
            tell(m_result.slips, "An apostrophe is not doubled in this record; it ends no text.");
            // Before a comma and another value it may have ended one.
            const char* next = skip(p + 1);
            m_result.lossy |= *next == ',' && (opens_value(next = skip(next + 1)) || token_end(next));
        }
        m_text += '\'';
    }

    bool ends_value(const char* p) const { return *p == ',' || *p == ')' || p == m_end; }
    // Whether a value begins here that can go on no other.
    static bool opens_value(const char* p) { return *p == '(' || *p == '\'' || (*p == '#' && is_digit(p[1])); }

    // Where a text ends, a value does, and the next quote opens another text: else this one is an apostrophe.
    bool ends_text(const char* quote) const {
        const char* p = skip(quote + 1);
        // Two quotes side by side are an apostrophe; with blanks between them they are the end of
        // one text and the beginning of the next.
        if (*p == '\'') return p != quote + 1;
        if (!ends_value(p) && !opens_value(p)) return false;
        // In "('a', b','c')" the quote behind a is followed by a comma, but the next quote comes
        // after b and opens nothing. So the first is an apostrophe and the text goes on to the
        // quote behind b.
        const char* next = std::find(p, m_end, '\'');
        if (next == m_end) return true;
        next = trimmed(p, next) - 1;
        return *next == ',' || *next == '(';
    }

    Bounds m_bounds;
    const char* m_end;       // the record's semicolon
    const char* m_unclosed;  // from here on, no quote ends a text
    Mended& m_result;
    std::string& m_text;
};

}  // namespace

Mended mend(Span record) {
    // Some writers cut lines at a fixed width, be it in the middle of a name or number.
    std::string joined;
    joined.reserve(record.size() + 1);
    auto is_part = [](char c) { return is_name(c) || std::strchr(".#+-", c); };
    bool in_text = false, cut = false, begins_line = false, has_margins = false;
    const char* p = record.begin;
    for (; p != record.end; ++p) {
        if (!*p && !is_lone_nul(p)) break;
        const bool is_margin = begins_line && !in_text && (*p == '>' || *p == '|');  // marks of quotes in mails
        has_margins |= is_margin;
        begins_line = is_break(*p) || (begins_line && (is_margin || is_blank(*p)));
        if (!*p || is_break(*p) || is_margin) continue;
        // A break between two such characters cut a name or number: "12" and "34" on two lines are
        // read as 1234.
        cut |= !in_text && !joined.empty() && is_break(p[-1]) && is_part(joined.back()) && is_part(*p);
        // A doubled apostrophe switches twice and so changes nothing.
        in_text ^= *p == '\'';
        joined += *p;
    }
    // What follows the last of these belongs to no record, or to a value that is broken off.
    std::size_t size = joined.find_last_of(",();") + 1;
    Mended mended;
    // The size is 0 when none of them is found, since npos + 1 wraps around. Blanks behind the
    // last one are no loss.
    mended.lossy =
        p != record.end || trimmed(joined.data() + size, joined.data() + joined.size()) != joined.data() + size;
    joined.resize(size);
    if (size && (joined.back() == ',' || joined.back() == '(')) {
        // "A(1," becomes "A(1,$" here, and Mender adds the parenthesis.
        joined += '$';
        mended.lossy = true;
    }
    const bool ended = size && joined.back() == ';';
    if (!ended) joined += ';';
    const Bounds bounds(joined.data() + joined.size());
    Head head;
    Scan scan;
    scan_record(head_at(joined.data(), bounds, head) ? head.text : joined.data(), bounds, scan);
    // The scan has to end exactly at the end; a record that is complete earlier has something
    // behind it.
    const bool is_sound = scan.next == bounds.end;
    if (is_sound)
        mended.text = std::move(joined);
    else
        Mender(joined, mended);
    mended.lossy |= mended.text.empty();
    // Set before the next two remarks are added, as those about line breaks and the last semicolon
    // do not count as changes.
    mended.is_changed = !mended.slips.empty() || !mended.damage.empty();
    if (cut) mended.slips.push_back("The record is read as if there were no line break in it.");
    if (!ended) mended.damage.push_back("The record does not end with a semicolon.");
    if ((!is_sound || has_margins) && !mended.is_changed && !mended.lossy)
        mended.slips.push_back("Between values of this record stand characters that are no blanks.");
    return mended;
}

}  // namespace p21
