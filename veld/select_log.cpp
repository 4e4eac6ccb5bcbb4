/*
 * Numbers each added select by a running count that goes on when the list is emptied, so a reader
 * can tell forgotten selects from kept ones.
 */
#include <veld/select_log.h>

#include <algorithm>
#include <new>

void VeldSelectLog::add(VeldUnion* select) noexcept {
    std::lock_guard<std::mutex> lock(m_mutex);
    if (m_selects.size() >= m_most) m_selects.clear();
    try {
        m_selects.push_back(select);
    } catch (const std::bad_alloc&) {
        m_selects.clear();  // also this one is unknown then
    }
    m_end.store(m_end.load(std::memory_order_relaxed) + 1, std::memory_order_release);
}

VeldUnion* VeldSelectLog::at(std::uint64_t i) {
    std::lock_guard<std::mutex> lock(m_mutex);
    // With end() at 10 and 3 selects kept, i = 8 makes back 2, the last but one; i = 6 makes it 4,
    // which is forgotten.
    std::uint64_t back = end() - i;
    return back <= m_selects.size() ? m_selects[m_selects.size() - back] : nullptr;
}

void VeldSelectLog::keep(std::size_t count) {
    std::lock_guard<std::mutex> lock(m_mutex);
    m_most = std::max(m_most, count);
}
