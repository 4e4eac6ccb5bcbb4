// Selects that got other objects while an index had them. Internal.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <new>
#include <vector>

class VeldUnion;

// Indexes find selects by their objects, and don't know when a select gets another one. It goes in here, and each index
// reads on from where it last stood. Every section has such a log for its selects. That of selects outside all designs
// serves all threads, hence the lock.
class VeldSelectLog {
public:
    void add(VeldUnion* select) noexcept {
        constexpr std::size_t most = 1 << 16;  // so seldom, indexes may as well begin anew
        std::lock_guard<std::mutex> lock(m_mutex);
        if (m_selects.size() == most) m_selects.clear();
        try {
            m_selects.push_back(select);
        } catch (const std::bad_alloc&) {
            m_selects.clear();  // also this one is unknown then
        }
        ++m_end;
    }
    std::uint64_t end() const noexcept { return m_end; }
    // The select that came in as the i-th, or null when that is forgotten.
    VeldUnion* at(std::uint64_t i) {
        std::lock_guard<std::mutex> lock(m_mutex);
        std::uint64_t back = m_end - i;
        return back <= m_selects.size() ? m_selects[m_selects.size() - back] : nullptr;
    }

private:
    std::mutex m_mutex;
    std::vector<VeldUnion*> m_selects;  // the last ones
    std::atomic<std::uint64_t> m_end{0};
};
