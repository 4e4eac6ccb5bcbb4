// Gaps among the elements of a large aggregate. Internal.
#pragma once

#include <algorithm>
#include <vector>

// Elements that are taken out one by one leave their places empty, so that the others keep theirs. This knows how many
// elements there are before a place, and which place has the i-th: both follow from a few sums (a Fenwick tree). The
// elements themselves stay with the aggregate, which hands them over where they are needed.
class VeldGaps {
public:
    // What stands in a gap; it reads as a deleted object.
    static void* mark() { return const_cast<void**>(&no_object); }

    // None of the elements is taken out yet. Others have room behind them, up to the capacity.
    VeldGaps(unsigned count, unsigned capacity);

    unsigned places() const { return static_cast<unsigned>(m_sums.size() - 1); }
    unsigned count_before(unsigned place) const;
    unsigned place_of(unsigned i);
    unsigned place_of_null(void** elements);  // or veld_not_found
    // Who sees a null may take it out, and then means no later one.
    void null_seen_at(unsigned place) { m_no_null_before = std::min(m_no_null_before, place); }

    void add(void** elements, void* element);  // behind the others
    void take_out(void** elements, unsigned place);
    void close(void** elements) const;  // moves them together, in front of nulls
    // False when single elements were looked at so often that it's less work to close the gaps.
    bool pay() const { return m_looks <= places() / 64; }

private:
    static inline void* const no_object = nullptr;
    std::vector<unsigned> m_sums;  // the i-th: of elements in the last places up to the i-th, as many as its lowest bit
    unsigned m_looks = 0;          // since the last was taken out
    unsigned m_no_null_before = 0;  // this place, unless more were deleted that nobody has seen since
};
