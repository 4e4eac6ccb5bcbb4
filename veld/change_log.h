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
    void note(const Change& change) noexcept;

    // The last `count` changes of an aggregate move these positions with their elements; to the next element when
    // theirs went. False when that was so at the first.
    bool follow(const VeldAggregate* aggregate, std::uint64_t count, std::size_t& at, std::size_t& end) const;
    // Whether they took out such a value in front of the element that is there now.
    bool lost_before(const VeldAggregate* aggregate, std::uint64_t count, std::size_t at, std::uint64_t value) const;

private:
    void forget_old();

    std::vector<Change> m_changes;
    std::size_t m_most = std::size_t{1} << 19;  // before old ones are forgotten
};
