#include <veld/aggregate.h>
#include <veld/change_log.h>

#include <algorithm>
#include <new>
#include <unordered_map>

void VeldChangeLog::make_place() noexcept {
    try {
        if (m_changes.size() >= m_most) forget_old();
        if (m_changes.size() == m_changes.capacity())
            m_changes.reserve(std::max<std::size_t>(m_changes.size() * 2, 16));
    } catch (const std::bad_alloc&) {
        m_changes.erase(m_changes.begin(), m_changes.end() - static_cast<std::ptrdiff_t>(m_changes.size() / 2));
    }
}

// What remains is the last quarter of a million changes and, whatever happens to others, of each aggregate twice as
// many as it has room for elements. An iterator that misses more than that may leave out elements or meet some again.
void VeldChangeLog::forget_old() {
    constexpr std::ptrdiff_t recent = std::ptrdiff_t{1} << 18;
    std::unordered_map<const VeldAggregate*, std::size_t> counts;
    auto kept = m_changes.end();
    for (auto change = m_changes.end(); change != m_changes.begin();) {
        const VeldAggregate* aggregate = (--change)->aggregate;  // if it was deleted, it has no room
        if (++counts[aggregate] / 2 < aggregate->m_capacity || m_changes.end() - change <= recent) *--kept = *change;
    }
    m_changes.erase(m_changes.begin(), kept);
    m_most = std::max(m_most, 2 * m_changes.size());
}

bool VeldChangeLog::Part::follow(std::size_t& at, std::size_t& end) const {
    bool is_there = true;
    for (const Change* change = m_begin; change != m_end; ++change) {
        if (change->aggregate != m_aggregate) continue;
        std::size_t first = change->place, count = change->taken_out;
        auto moved = [=](std::size_t place) {
            return place < first ? place : count ? std::max(place, first + count) - count : place + 1;
        };
        if (count && at == first) is_there = false;
        at = moved(at);
        end = moved(end);
    }
    return is_there;
}

bool VeldChangeLog::Part::lost_before(std::size_t at, std::uint64_t value) const {
    for (const Change* change = m_end; change != m_begin;) {
        if ((--change)->aggregate != m_aggregate || change->place > at) continue;
        if (change->value == value) return true;
        at = change->taken_out ? at + change->taken_out : at - 1;
    }
    return false;
}
