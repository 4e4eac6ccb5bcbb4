#include <veld/part21/mend.h>

#include <algorithm>

namespace p21 {

namespace {

// Ideas of where a text ends in a broken record. A value follows after a comma, and two quotes are an apostrophe, but:
enum class Quotes {
    usual,
    single,    // two quotes before a comma can be an apostrophe and the end, and a comma can be missing
    missing,   // a quote after a comma begins the next text
    followed,  // the value after the comma can be broken
};

constexpr char no_comma[] = "A comma is missing in this record; it was added.";
constexpr char no_semicolon[] = "The record does not end with a semicolon.";
constexpr char no_parenthesis[] = "A parenthesis is missing in this record; it was added.";
constexpr char no_value[] = "A value is missing in this record; '$' stands for it.";

// A record as it reads with one idea of where its texts end.
class Reading {
public:
    Reading(const std::string& record, Quotes quotes, const ValueCount& count)
        : m_bounds(record.data() + record.size()),
          m_end(m_bounds.end - 1),
          m_unclosed(m_end),
          m_quotes(quotes),
          m_count(&count) {
        m_text.reserve(record.size() + 2);
        read(skip(record.data()));
    }

    bool is_perfect() const { return m_fits && !m_losses; }
    bool is_better_than(const Reading& other) const {
        return m_fits != other.m_fits ? m_fits : m_losses < other.m_losses;
    }

    Mended result() const {
        bool misplaced = !m_fits && is_changed();  // the values may be those of other attributes
        return {m_text, m_slips, m_damage, m_losses || misplaced, {m_lost.begin, m_lost.end}};
    }

private:
    bool is_changed() const { return m_losses || !m_slips.empty() || !m_damage.empty(); }
    const char* skip(const char* p) const { return p21::skip(p, m_bounds); }
    static void tell(std::vector<const char*>& remarks, const char* remark) {
        if (std::find(remarks.begin(), remarks.end(), remark) == remarks.end()) remarks.push_back(remark);
    }
    void lose(const char* begin, const char* end) {
        if (!m_losses++) m_lost = {begin, end};
    }

    void read(const char* p) {
        if (Head head; head_at(p, m_bounds, head)) {
            m_text.append(p, name_end(p + 1)) += '=';
            p = head.text;
        }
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
                if (m_text.empty() || m_text.back() != ')') return m_text.clear();
                p = m_end;
                break;
            }
            Span keyword{name, name_end(name + 1)};
            m_text.append(keyword.begin, keyword.end);
            int has = 0, usual = (*m_count)(keyword, combined);
            p = skip(read_list(p, 0, has));
            m_fits &= usual < 0 || usual == has;
            if (has < usual && is_changed()) {
                m_text.pop_back();
                while (has < usual) m_text += has++ ? ",$" : "$";
                m_text += ')';
            }
            if (combined && *p == ',') p = skip(p + 1);
        } while (combined && p != m_end && *p != ')');
        if (combined) {
            if (*p == ')')
                p = skip(p + 1);
            else
                tell(m_damage, no_parenthesis);
            m_text += ')';
        }
        m_text += ';';
        if (*p == ';' && p != m_end) p = skip(p + 1);
        if (std::any_of(p, m_end, is_name))
            lose(p, m_end);
        else if (p != m_end)
            tell(m_damage, "Characters that belong to nothing end this record.");
    }

    const char* read_list(const char* p, std::size_t depth, int& count) {
        m_text += '(';
        p = skip(p + 1);
        while (*p != ')' && p != m_end) {
            if (count++) m_text += ',';
            p = read_value(p, depth);
            if (*p == ',') {
                p = skip(p + 1);
                if (*p != ')' || depth) continue;
                m_text += ",$";
                ++count;
                tell(m_slips, no_value);
            } else if (*p != ')' && p != m_end) {
                tell(m_slips, no_comma);
            }
        }
        m_text += ')';
        if (p != m_end) return p + 1;
        tell(m_damage, no_parenthesis);
        return p;
    }

    // Returns what follows the value: a comma, a parenthesis, the end or the next value.
    const char* read_value(const char* begin, std::size_t depth) {
        if (*begin == ',') {
            m_text += '$';
            tell(m_slips, no_value);
            return begin;
        }
        std::size_t size = m_text.size();
        const char* p = read_sound_value(begin, depth);
        if (p && (ends_value(p = skip(p)) || opens_value(p))) return p;
        m_text.resize(size);
        m_text += '$';
        if (!p) p = begin;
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
            if (*p != '(') return nullptr;
        }
        int count = 0;
        if (*p == '(') return depth < deepest_nesting ? read_list(p, depth + 1, count) : nullptr;
        if (!(p = token_end(p))) return nullptr;
        m_text.append(begin, p);
        return p;
    }

    const char* read_text(const char* begin) {
        if (begin >= m_unclosed) return nullptr;
        for (const char* p = begin + 1; (p = std::find(p, m_end, '\'')) != m_end; ++p) {
            bool pair = p[1] == '\'';
            if (pair && (m_quotes != Quotes::single || !ends_text(p + 1))) {
                ++p;
            } else if (pair || ends_text(p)) {
                put_text(begin + 1, p + pair);
                return p + pair + 1;
            } else if (m_quotes == Quotes::missing) {
                const char* comma = trimmed(begin + 1, p) - 1;
                if (*comma != ',' || comma == begin) continue;
                put_text(begin + 1, comma);
                tell(m_damage, "A quote is missing in this record; it was added before a comma.");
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
            m_text += *p;
            if (p + 1 != end && p[1] == '\'')
                ++p;
            else
                tell(m_slips, "An apostrophe is not doubled in this record; it ends no text.");
        }
        m_text += '\'';
    }

    bool ends_value(const char* p) const { return *p == ',' || *p == ')' || p == m_end; }
    // Whether a value begins here that can go on no other.
    static bool opens_value(const char* p) { return *p == '(' || *p == '\'' || (*p == '#' && is_digit(p[1])); }

    bool ends_text(const char* quote) const {
        const char* p = skip(quote + 1);
        if (*p == ',') {
            p = skip(p + 1);
            if (m_quotes == Quotes::followed || *p == '\'' || *p == '(' || ends_value(p)) return true;
            if (*p == '!' || is_letter(*p)) return *skip(name_end(p + 1)) == '(';
            p = token_end(p);
            return p && (ends_value(p = skip(p)) || (*p != '\'' && opens_value(p)));
        }
        return ends_value(p) || (m_quotes == Quotes::single && opens_value(p) && (*p != '\'' || p != quote + 1));
    }

    Bounds m_bounds;
    const char* m_end;       // the record's semicolon
    const char* m_unclosed;  // from here on, no quote ends a text
    Quotes m_quotes;
    const ValueCount* m_count;

    std::string m_text;
    std::vector<const char*> m_slips, m_damage;
    int m_losses = 0;
    Span m_lost;         // the first one
    bool m_fits = true;  // the entities have so many values
};

}  // namespace

Mended mend(Span record, const ValueCount& count) {
    // Some writers cut lines at a fixed width, be it in the middle of a name or number.
    std::string joined;
    joined.reserve(record.size() + 1);
    auto is_part = [](char c) { return is_name(c) || std::strchr(".#+-", c); };
    bool in_text = false, cut = false;
    const char* p = record.begin;
    for (; p != record.end; ++p) {
        if (!*p && !is_lone_nul(p)) break;
        if (!*p || is_break(*p)) continue;
        cut |= !in_text && p != record.begin && is_break(p[-1]) && !joined.empty() && is_part(joined.back()) &&
               is_part(*p);
        in_text ^= *p == '\'';
        joined += *p;
    }
    // What follows the last of these belongs to no record, or to a value that is broken off.
    std::size_t size = joined.find_last_of(";)") + 1;
    bool lossy =
        p != record.end || trimmed(joined.data() + size, joined.data() + joined.size()) != joined.data() + size;
    joined.resize(size);
    bool ended = size && joined.back() == ';';
    if (!ended) joined += ';';

    Reading best(joined, Quotes::usual, count);
    for (Quotes quotes : {Quotes::single, Quotes::missing, Quotes::followed}) {
        if (best.is_perfect()) break;
        Reading other(joined, quotes, count);
        if (other.is_better_than(best)) best = std::move(other);
    }
    Mended mended = best.result();
    mended.lossy |= lossy || mended.text.empty();
    if (cut) mended.slips.push_back("The record is read as if there were no line break in it.");
    if (!ended) mended.damage.push_back(no_semicolon);
    return mended;
}

}  // namespace p21
