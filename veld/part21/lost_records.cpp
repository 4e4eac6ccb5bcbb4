/*
 * Finds out which record numbers the file has and which are referred to but missing, to tell
 * records swallowed by a text or comment from mere quotations. Questions that need this call
 * look_over(), which does the work once, by running read_through() until nothing new turns up. The
 * bounds used for reading point back to this object, so questions can also arrive during that
 * work. They are then answered from what is known so far, and may add to it.
 */
#include <veld/part21/lost_records.h>

#include <veld/part21/mend.h>

#include <algorithm>
#include <tuple>

namespace p21 {

// The number after '#'. Lines that were cut can go on in it.
static std::uint64_t number_at(const char*& p) {
    std::uint64_t number = 0;
    // Expects p on the '#' and leaves it behind the last digit or blank. "#12 3" gives 123; a '#'
    // without digits gives 0, which first_in() passes over.
    for (++p; is_digit(*p) || is_blank(*p); ++p)
        if (is_digit(*p)) number = number * 10 + static_cast<unsigned>(*p - '0');
    return number;
}

const char* LostRecords::first_in(Span text) {
    for (const char* p = text.begin; (p = next_record(p, text.end)) != text.end;) {
        look_over();
        // number_at() moves p, so the place is saved first, and the search goes on behind the
        // number.
        const char* record = p;
        if (const std::uint64_t number = number_at(p); number && !m_present.find(number)) return record;
    }
    return nullptr;
}

bool LostRecords::has_data() {
    look_over();
    return m_has_data;
}

bool LostRecords::is_missing(const char* record, bool taken_out) {
    look_over();
    if (taken_out) return is_needed(record);
    const char* number = record;
    if (const Target present = m_present.find(number_at(number))) return present.start() == record;
    // read_through() compares this with the place of what it notes: on a match the record is
    // entered among the quoted ones, and its references make nothing needed.
    m_quoted = record;
    return true;
}

bool LostRecords::is_needed(const char* record) {
    return std::binary_search(m_needed.begin(), m_needed.end(), number_at(record));
}

bool LostRecords::hold_needed(Span text) {
    const char* p = text.begin;
    while (!m_needed.empty() && (p = next_record(p, text.end)) != text.end)
        if (is_needed(p++)) return true;
    return false;
}

bool LostRecords::are_in_text(Span text) {
    look_over();
    // The verdict is for the whole file: a needed record in one text turns it on for all texts. It
    // can change only during the look over the file, so later answers do not depend on the order
    // of questions.
    if (m_looked_over == now) m_are_in_texts = m_are_in_texts || hold_needed(text);
    auto ends_line = [this](char c) { return is_break(c) || (m_share_lines && c == ';'); };
    return m_are_in_texts && next_record(std::find_if(text.begin, text.end, ends_line), text.end) != text.end;
}

const char* LostRecords::end_of_comment(Span comment) {
    // Only the end of another comment, which begins behind the record, can be taken for that of this one.
    auto hides = [end = comment.end](const char* record) {
        static constexpr char opening[] = {'/', '*'};
        return record && std::search(record, end, std::begin(opening), std::end(opening)) != end;
    };
    // This cheap test comes first, so that a comment without a record and a later opening does not
    // cause the whole file to be read. The second one is stricter, as it starts at a record that
    // stands nowhere else.
    if (!hides(next_record(comment.begin, comment.end))) return comment.end;
    const char* record = first_in(comment);
    if (!hides(record)) return comment.end;
    if (m_looked_over == now) m_are_in_comments = m_are_in_comments || hold_needed({record, comment.end});
    doubt = {comment.begin, m_are_in_comments ? record : nullptr};
    return m_are_in_comments ? record : comment.end;
}

void LostRecords::look_over() {
    if (m_looked_over != not_yet) return;
    // Set before reading, because a question that arrives meanwhile calls this method again and
    // must return at once.
    m_looked_over = now;
    // Only this first reading fills m_present. The rounds below are run for m_needed and the two
    // verdicts; the targets they return are dropped.
    m_present = read_through();
    // Records that come back refer to others in their turn.
    auto found = [this] { return std::tuple(m_needed.size(), m_are_in_texts, m_are_in_comments); };
    // The three values can only grow, so equal ones mean that a round found nothing new. If the
    // first reading finds one needed record, the count goes from 0 to 1 and a second round
    // follows; if it is still 1 after that, the loop ends.
    for (decltype(found()) known{}; found() != known && m_bounds.patience; read_through()) known = found();
    doubt = {};
    m_looked_over = done;
}

// Reads the file with what is known so far, as far as it takes to see what its records are called and refer to. Answers
// which there are.
Targets LostRecords::read_through() {
    struct Record {
        std::uint64_t number;
        Target target;
    };
    std::vector<Record> records, quoted;
    std::vector<std::uint64_t> references;
    auto note = [&](const char* place, Span text, const Bounds& bounds) {
        for (const char* p = text.begin; (p = next_reference(p, text.end)) != text.end;) {
            const std::uint64_t number = number_at(p);
            // In "#5=X(#6);" 5 is noted as a record and 6 as a reference. The target gets `place`,
            // not p, since p may point into a mended copy that is soon gone.
            if (*skip(p, bounds) == '=')
                (place == m_quoted ? quoted : records).push_back({number, Target(place, 0)});
            else if (number && place != m_quoted)
                references.push_back(number);
        }
    };
    m_quoted = nullptr;
    Scan scan;
    const Bounds bounds = m_bounds;
    const char* end = nullptr;  // of the last sound record
    Span section;               // the last word that began or ended one
    for (const char* p = m_file; p < bounds.end;) {
        const char* begin = skip(p, bounds);
        // One '#' on the line where the last sound record ended is enough to set this for good.
        m_share_lines = m_share_lines || (end && *begin == '#' && std::none_of(end, begin, is_break));
        const Span word = word_at(begin);
        if (is(section, "END-ISO-10303-21") && follows_file(begin)) break;
        Head head;
        scan_record(head_at(begin, bounds, head) ? head.text : begin, bounds, scan);
        const char* definitions = is(section, "ENDSEC") ? definitions_end(word, bounds) : nullptr;
        if (word.size() && begins_statement(begin)) section = word;
        m_has_data |= is(section, "DATA");
        if (const char* next = scan.next ? scan.next : definitions) {
            note(begin, {begin, next}, bounds);
            p = next;
            if (scan.next) end = scan.next;
        } else if (*begin == ';') {
            p = begin + 1;
        } else if (const char* after = skip(word.end, bounds); *after == ';' && begins_statement(begin)) {
            p = after + 1;  // behind the name of a section
        } else {
            const Span gap = gap_after(begin, bounds);
            // What cannot be scanned is mended just to see its numbers. The copy lasts for this
            // step only, so it is read with bounds of its own, while p goes on in the file behind
            // the gap.
            const std::string text = mend({begin, gap.begin}).text;
            note(begin, {text.data(), text.data() + text.size()}, Bounds(text.data() + text.size()));
            p = gap.end;
        }
    }
    // What patience the copy has left is carried over, since the loop in look_over() stops when it
    // is gone.
    m_bounds.patience = bounds.patience;
    m_bounds.lose_patience(m_file, m_bounds.end);

    Targets present;
    // Of several with a number, those above the last may be quoted, too.
    std::reverse(records.begin(), records.end());
    records.insert(records.end(), quoted.begin(), quoted.end());
    present.enter(records, [](const Record&) {});
    // Decided only after all records are entered, as a reference may stand before its record.
    for (std::uint64_t number : references)
        if (!present.find(number)) m_needed.push_back(number);
    // is_needed() searches by halves and needs the order. Numbers from earlier rounds are still in
    // here, so doubles go, or the size would grow without news.
    std::sort(m_needed.begin(), m_needed.end());
    m_needed.erase(std::unique(m_needed.begin(), m_needed.end()), m_needed.end());
    return present;
}

}  // namespace p21
