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

// The number behind '#', which can go on in the next line.
static std::uint64_t number_at(const char* p) {
    std::uint64_t number = 0;
    for (++p; is_digit(*p) || is_break(*p); ++p)
        if (is_digit(*p)) number = number * 10 + static_cast<unsigned>(*p - '0');
    return number;
}

void LostRecords::look_over() {
    if (std::exchange(m_looked_over, true)) return;
    const Bounds bounds = m_bounds;
    Scan scan;
    std::vector<Span> doubtful;
    for (const char* p = m_file; p < bounds.end;) {
        const char* begin = p = skip(p, bounds);
        if (*p == ';') {
            ++p;
            continue;
        }
        Span word = word_at(p);
        if (is(word, "END-ISO-10303-21")) break;
        if (*p == '#') m_numbers.push_back(number_at(p));
        Head head{p, 0, p};
        head_at(p, bounds, head);
        scan_record(head.text, bounds, scan);
        if (scan.next)
            p = scan.next;
        else if (!word.size() || *(p = skip(word.end, bounds)) != ';')
            p = gap_after(begin, bounds).end;
        if (scan.next && scan.line) doubtful.push_back({begin, p});
        for (begin = head.text; (begin = next_reference(begin, p)) != p; ++begin)
            m_lacking.push_back(number_at(begin));
    }
    sort(m_numbers);
    sort(m_lacking);
    auto is_there = [this](std::uint64_t number) { return has(m_numbers, number); };
    m_lacking.erase(std::remove_if(m_lacking.begin(), m_lacking.end(), is_there), m_lacking.end());
    m_in_texts = std::any_of(doubtful.begin(), doubtful.end(), [this](Span record) { return first_in(record); });
}

const char* LostRecords::first_in(Span text) const {
    const char* first = nullptr;
    for (const char* p = text.begin; (p = next_record(p, text.end)) != text.end; ++p) {
        const std::uint64_t number = number_at(p);
        if (has(m_numbers, number)) continue;
        if (!first) first = p;
        if (has(m_lacking, number)) return first;
    }
    return nullptr;
}

const char* LostRecords::first_in_comment(Span comment) {
    if (next_record(comment.begin, comment.end) == comment.end) return nullptr;
    look_over();
    return first_in(comment);
}

}  // namespace p21
