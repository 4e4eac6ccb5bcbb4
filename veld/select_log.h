// Selects that got other objects while an index had them. Internal.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <vector>

class VeldUnion;

// Indexes find selects by their objects, and don't know when a select gets another one. It goes in here, and each index
// reads on from where it last stood. Every section has such a log for its selects. That of selects outside all designs
// serves all threads, hence the lock.
class VeldSelectLog {
public:
    void add(VeldUnion* select) noexcept;
    std::uint64_t end() const noexcept { return m_end.load(std::memory_order_acquire); }
    // The select that came in as the i-th, or null when that is no longer known.
    VeldUnion* at(std::uint64_t i);
    // From now on the log may forget older ones each time there are so many, for then it takes an index as long to read
    // them as to begin anew.
    void keep(std::size_t count);

private:
    std::mutex m_mutex;
    std::vector<VeldUnion*> m_selects;
    std::size_t m_most = 1024;
    std::atomic<std::uint64_t> m_end{0};
};
