#include <veld/change_log.h>

#include <algorithm>
#include <new>

void VeldChangeLog::make_place(unsigned room) noexcept {
    m_most = std::max(m_most, std::size_t{room} * 2);
    if (m_changes.capacity() < m_most) try {
            return m_changes.reserve(std::max<std::size_t>(m_changes.capacity() * 2, 16));
        } catch (const std::bad_alloc&) {  // then older ones make room
        }
    m_changes.erase(m_changes.begin(), m_changes.end() - static_cast<std::ptrdiff_t>(m_changes.size() / 2));
}

VeldChangeLog::Part VeldChangeLog::last(const VeldAggregate* aggregate, std::uint64_t count) const {
    Part part;
    part.m_aggregate = aggregate;
    part.m_begin = part.m_end = m_changes.data() + m_changes.size();
    while (count && part.m_begin != m_changes.data())
        if ((--part.m_begin)->aggregate == aggregate) --count;
    return part;
}

bool VeldChangeLog::Part::follow(std::size_t& at, std::size_t& end) const {
    bool is_there = true;
    for (const Change* change = m_begin; change != m_end; ++change) {
        if (change->aggregate != m_aggregate) continue;
        if (change->taken_out && change->place == at) is_there = false;
        std::size_t behind = std::size_t{change->place} + change->taken_out;
        for (std::size_t* place : {&at, &end})
            if (*place >= change->place)
                *place = change->taken_out ? std::max(*place, behind) - change->taken_out : *place + 1;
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
