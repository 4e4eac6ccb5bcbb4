// Gaps among the elements of a large aggregate. Internal.
#pragma once

#include <vector>

// Elements that are taken out one by one leave their places empty, so that the others keep theirs. This tells which
// place has element i, and how many elements there are before a place: both follow from a few sums (a Fenwick tree).
class VeldGaps {
public:
    // What stands in a gap; it reads as a deleted object.
    static void* mark() { return const_cast<void**>(&no_object); }

    explicit VeldGaps(unsigned count);  // so many places, none of them empty yet

    unsigned places() const { return static_cast<unsigned>(m_sums.size() - 1); }
    unsigned place_of(unsigned i) const;
    unsigned count_before(unsigned place) const;
    void take_out(unsigned place);
    void add();  // an element in a new place behind the others

private:
    static inline void* const no_object = nullptr;
    std::vector<unsigned> m_sums;  // the i-th: of elements in the last places up to the i-th, as many as its lowest bit
};
