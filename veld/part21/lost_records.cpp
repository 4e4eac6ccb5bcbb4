#include <veld/part21/lost_records.h>

#include <algorithm>
#include <utility>

namespace p21 {

static bool has(const std::vector<std::uint64_t>& numbers, std::uint64_t number) {
    return std::binary_search(numbers.begin(), numbers.end(), number);
}

static void sort(std::vector<std::uint64_t>& numbers) {
    std::sort(numbers.begin(), numbers.end());
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
}

// The number after '#'. Lines that were cut can go on in it.
static std::uint64_t number_at(const char*& p) {
    std::uint64_t number = 0;
    for (++p; is_digit(*p) || is_blank(*p); ++p)
        if (is_digit(*p)) number = number * 10 + static_cast<unsigned>(*p - '0');
    return number;
}

void LostRecords::look_over() {
    if (std::exchange(m_is_looked_over, true)) return;
    std::size_t known;
    do {  // the records that come back can refer to more
        known = m_needed.size();
        find_needed();
    } while (m_needed.size() != known && m_bounds.patience);
}

void LostRecords::find_needed() {
    std::vector<std::uint64_t> present, needed;
    std::vector<Span> doubtful;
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
        else if (p = skip(word.end, bounds); *p == ';')
            ++p;
        else
            p = gap_after(begin, bounds).end;
        if (scan.next && scan.line) doubtful.push_back({scan.line, p});
        while ((begin = next_reference(begin, p)) != p) {
            const std::uint64_t number = number_at(begin);
            (*skip(begin, bounds) == '=' ? present : needed).push_back(number);
        }
    }
    m_bounds.patience = bounds.patience;
    m_bounds.lose_patience(m_file, m_bounds.end);
    sort(present);
    auto is_present = [&present](std::uint64_t number) { return has(present, number); };
    needed.erase(std::remove_if(needed.begin(), needed.end(), is_present), needed.end());
    m_needed.insert(m_needed.end(), needed.begin(), needed.end());
    sort(m_needed);
    if (m_present.empty()) m_present = std::move(present);
    for (Span text : doubtful) m_are_in_texts |= find_in(text).is_needed;
}

LostRecords::Find LostRecords::find_in(Span text) {
    Find found{nullptr, false};
    for (const char* p = text.begin; !found.is_needed && (p = next_record(p, text.end)) != text.end;) {
        look_over();
        const char* record = p;
        const std::uint64_t number = number_at(p);
        if (!number || has(m_present, number)) continue;
        if (!found.record) found.record = record;
        found.is_needed = has(m_needed, number);
    }
    return found;
}

bool LostRecords::are_in_texts() {
    look_over();
    return m_are_in_texts;
}

}  // namespace p21
