#include <veld/part21/lost_records.h>

#include <algorithm>
#include <utility>

namespace p21 {

// The number after '#'. Lines that were cut can go on in it.
static std::uint64_t number_at(const char*& p) {
    std::uint64_t number = 0;
    for (++p; is_digit(*p) || is_blank(*p); ++p)
        if (is_digit(*p)) number = number * 10 + static_cast<unsigned>(*p - '0');
    return number;
}

LostRecords::Find LostRecords::find_in(Span text) {
    Find found{nullptr, false};
    for (const char* p = text.begin; !found.is_needed && (p = next_record(p, text.end)) != text.end;) {
        look_over();
        const char* record = p;
        const std::uint64_t number = number_at(p);
        if (!number || m_present.find(number)) continue;
        if (!found.record) found.record = record;
        found.is_needed = std::binary_search(m_needed.begin(), m_needed.end(), number);
    }
    return found;
}

bool LostRecords::are_in_texts() {
    look_over();
    return m_are_in_texts;
}

bool LostRecords::are_in_comment(Span& comment) {
    static constexpr char opening[] = {'/', '*'};
    const auto [record, is_needed] = find_in(comment);
    if (!record) return false;
    // Another comment that begins behind the record may be the one that ends here.
    const bool has_other = std::search(record, comment.end, std::begin(opening), std::end(opening)) != comment.end;
    if (is_needed || (has_other && m_are_in_comments)) comment.end = record;
    return is_needed || has_other;
}

void LostRecords::look_over() {
    if (std::exchange(m_is_looked_over, true)) return;
    m_present = find_needed();
    // Records that come back refer to others in their turn.
    for (std::size_t known = 0; m_needed.size() != known && m_bounds.patience;) {
        known = m_needed.size();
        find_needed();
    }
}

// Answers the records that the file has, read with what is known so far.
Targets LostRecords::find_needed() {
    struct Record {
        std::uint64_t number;
        Target target;
    };
    std::vector<Record> records;
    std::vector<std::uint64_t> references;
    Scan scan;
    const Bounds bounds = m_bounds;
    for (const char* p = m_file; p < bounds.end;) {
        const char* begin = skip(p, bounds);
        const Span word = word_at(begin);
        if (is(word, "END-ISO-10303-21")) break;
        Head head;
        scan_record(head_at(begin, bounds, head) ? head.text : begin, bounds, scan);
        if (scan.next)
            p = scan.next;
        else if (p = skip(word.end, bounds); *p == ';')  // the name of a section, or nothing
            ++p;
        else
            p = gap_after(begin, bounds).end;
        m_are_in_texts |= scan.next && scan.line && find_in({scan.line, p}).is_needed;
        const Span comment = bounds.comments.doubtful;
        m_are_in_comments |= comment.size() && *comment.end == '#';
        for (const char* q = begin; (q = next_reference(q, p)) != p;) {
            const bool is_glued = q != begin && head_at(q, bounds, head);
            const std::uint64_t number = number_at(q);
            if (*skip(q, bounds) != '=')
                references.push_back(number);
            else if (!is_glued)
                records.push_back({number, Target(m_file, 0)});
        }
    }
    m_bounds.patience = bounds.patience;
    m_bounds.lose_patience(m_file, m_bounds.end);

    Targets present;
    present.enter(records, [](const Record&) {});
    for (std::uint64_t number : references)
        if (!present.find(number)) m_needed.push_back(number);
    std::sort(m_needed.begin(), m_needed.end());
    m_needed.erase(std::unique(m_needed.begin(), m_needed.end()), m_needed.end());
    return present;
}

}  // namespace p21
