#include <veld/aggregate.h>
#include <veld/change_log.h>

#include <algorithm>
#include <new>
#include <unordered_map>

void VeldChangeLog::note(const Change& change) noexcept {
    try {
        if (m_changes.size() >= m_most) forget_old();
        m_changes.push_back(change);
    } catch (const std::bad_alloc&) {  // the older half makes room
        m_changes.erase(m_changes.begin(), m_changes.end() - static_cast<std::ptrdiff_t>(m_changes.size() / 2));
        if (m_changes.size() < m_changes.capacity()) m_changes.push_back(change);
    }
}

// What remains is the last quarter of a million changes and, whatever happens to others, of each aggregate twice as
// many as it has room for elements. An iterator that misses more than that may leave out elements or meet some again.
void VeldChangeLog::forget_old() {
    std::size_t recent = std::size_t{1} << 18;
    std::unordered_map<const VeldAggregate*, std::size_t> counts;
    auto is_old = [&](const Change& change) {  // an aggregate that was deleted has no room
        bool is_needed = ++counts[change.aggregate] / 2 < change.aggregate->m_capacity;
        return recent ? --recent, false : !is_needed;
    };
    m_changes.erase(m_changes.begin(), std::remove_if(m_changes.rbegin(), m_changes.rend(), is_old).base());
    m_most = std::max(m_most, 2 * m_changes.size());
}

bool VeldChangeLog::follow(const VeldAggregate* aggregate, std::uint64_t count, std::size_t& at,
                           std::size_t& end) const {
    auto change = m_changes.end();
    while (count && change != m_changes.begin())
        if ((--change)->aggregate == aggregate) --count;
    bool is_there = true;
    for (; change != m_changes.end(); ++change) {
        if (change->aggregate != aggregate) continue;
        std::size_t first = change->place, behind = first + change->taken_out;
        if (change->taken_out && at == first) is_there = false;
        for (std::size_t* place : {&at, &end})
            if (*place >= first) *place = change->taken_out ? std::max(*place, behind) - change->taken_out : *place + 1;
    }
    return is_there;
}

bool VeldChangeLog::lost_before(const VeldAggregate* aggregate, std::uint64_t count, std::size_t at,
                                std::uint64_t value) const {
    for (auto change = m_changes.end(); count && change != m_changes.begin();) {
        if ((--change)->aggregate != aggregate) continue;
        --count;
        if (change->place > at) continue;
        if (change->value == value) return true;
        at = change->taken_out ? at + change->taken_out : at - 1;
    }
    return false;
}
