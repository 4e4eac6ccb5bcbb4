// What iterators through aggregates have missed. Internal.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

class VeldAggregate;

// Iterators are not registered: they may be copied, left and outlive their aggregates, and cost nothing where nothing
// changes. Instead they look up here where elements were taken out or put in since they moved last. Each design has a
// log, and so has each aggregate outside. Only aggregates that iterators may stand in write into it.
class VeldChangeLog {
public:
    struct Change {
        const VeldAggregate* aggregate;
        unsigned place;
        unsigned taken_out;   // from there on; none when one was put in
        std::uint64_t value;  // that somebody took out
    };
    void note(const Change& change) noexcept {
        if (m_changes.size() == m_changes.capacity()) make_place();
        if (m_changes.size() < m_changes.capacity()) m_changes.push_back(change);
    }

    // The last changes of one aggregate.
    class Part {
    public:
        // Moves these positions with their elements; to the next element when theirs went. False when that was so at
        // the first.
        bool follow(std::size_t& at, std::size_t& end) const;
        // Whether somebody took out such a value in front of the element that is there now.
        bool lost_before(std::size_t at, std::uint64_t value) const;

    private:
        friend class VeldChangeLog;
        const VeldAggregate* m_aggregate = nullptr;
        const Change *m_begin = nullptr, *m_end = nullptr;
    };
    Part last(const VeldAggregate* aggregate, std::uint64_t count) const {
        Part part;
        part.m_aggregate = aggregate;
        part.m_begin = part.m_end = m_changes.data() + m_changes.size();
        while (count && part.m_begin != m_changes.data())
            if ((--part.m_begin)->aggregate == aggregate) --count;
        return part;
    }

private:
    void make_place() noexcept;
    void forget_old();

    std::vector<Change> m_changes;
    std::size_t m_most = std::size_t{1} << 19;  // before old ones are forgotten
};
