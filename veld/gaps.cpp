/*
 * Keeps the sums by which places and element numbers are converted into each other while gaps are
 * open. Each operation follows the lowest set bits of a place, so it touches few sums even in a
 * large aggregate.
 */
#include <veld/aggregate.h>
#include <veld/gaps.h>

#include <algorithm>

static unsigned lowest_bit(unsigned number) { return number & (~number + 1); }

VeldGaps::VeldGaps(unsigned count, unsigned capacity) {
    m_sums.reserve(std::size_t{capacity} + 1);
    m_sums.resize(std::size_t{count} + 1);
    for (unsigned i = 1; i <= count; ++i) m_sums[i] = lowest_bit(i);
}

// For place 6 it adds m_sums[6], which covers places 4 and 5, and m_sums[4], which covers 0 to 3.
unsigned VeldGaps::count_before(unsigned place) const {
    unsigned sum = 0;
    for (; place; place -= lowest_bit(place)) sum += m_sums[place];
    return sum;
}

// Counts from 0. With five places and a gap at 1, i = 1 skips the first two places, which have one
// element, and gives 2. An i past the last element gives places().
unsigned VeldGaps::place_of(unsigned i) {
    ++m_looks;
    unsigned place = 0, step = 1;
    while (step <= places() / 2) step *= 2;
    for (; step; step /= 2)
        if (step <= places() - place && m_sums[place + step] <= i) i -= m_sums[place += step];
    return place;
}

unsigned VeldGaps::place_of_null(void** elements) {
    void** end = elements + places();
    auto is_null = [](void* element) { return !veld_is_object(element) && element != mark(); };
    void** found = std::find_if(elements + m_no_null_before, end, is_null);
    if (found == end) found = std::find_if(elements, end, is_null);  // some may have been deleted since
    m_no_null_before = static_cast<unsigned>(found - elements);
    return found == end ? veld_not_found : m_no_null_before;
}

void VeldGaps::add(void** elements, void* element) {
    elements[places()] = element;
    // The new sum also covers the places before it that share its range: the 8th adds sums 7, 6
    // and 4 to its own 1.
    unsigned last = places() + 1, sum = 1;
    for (unsigned i = last - 1; i != last - lowest_bit(last); i -= lowest_bit(i)) sum += m_sums[i];
    m_sums.push_back(sum);
}

// The place must not be a gap already, or the sums would count it out twice. For place 2 of 8,
// sums 3, 4 and 8 change.
void VeldGaps::take_out(void** elements, unsigned place) {
    elements[place] = mark();
    for (unsigned i = place + 1; i <= places(); i += lowest_bit(i)) --m_sums[i];
    m_looks = 0;
}

// The sums stay as they are, so they don't describe the elements afterwards.
void VeldGaps::close(void** elements) const {
    void** end = elements + places();
    std::fill(std::remove(elements, end, mark()), end, nullptr);
}
