#include <veld/gaps.h>

static unsigned lowest_bit(unsigned number) { return number & (~number + 1); }

VeldGaps::VeldGaps(unsigned count) : m_sums(std::size_t{count} + 1) {
    for (unsigned i = 1; i <= count; ++i) m_sums[i] = lowest_bit(i);
}

unsigned VeldGaps::place_of(unsigned i) const {
    unsigned place = 0, step = 1;
    while (step <= places() / 2) step *= 2;
    for (; step; step /= 2)
        if (step <= places() - place && m_sums[place + step] <= i) i -= m_sums[place += step];
    return place;
}

unsigned VeldGaps::count_before(unsigned place) const {
    unsigned sum = 0;
    for (; place; place -= lowest_bit(place)) sum += m_sums[place];
    return sum;
}

void VeldGaps::take_out(unsigned place) {
    for (unsigned i = place + 1; i <= places(); i += lowest_bit(i)) --m_sums[i];
}

void VeldGaps::add() {
    unsigned last = places() + 1, sum = 1;
    for (unsigned i = last - 1; i != last - lowest_bit(last); i -= lowest_bit(i)) sum += m_sums[i];
    m_sums.push_back(sum);
}
