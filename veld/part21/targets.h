// Finds the object that a number in an exchange file stands for.
#pragma once

#include <veld/pages.h>

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

namespace p21 {

// An object and the class of it among those of the file, in one word.
class Target {
public:
    Target() = default;
    Target(const void* start, unsigned class_id)
        : m_word(reinterpret_cast<std::uintptr_t>(start) | std::uint64_t{class_id} << address_bits) {}

    explicit operator bool() const { return m_word != 0; }
    char* start() const { return reinterpret_cast<char*>(m_word & ((std::uint64_t{1} << address_bits) - 1)); }
    unsigned class_id() const { return static_cast<unsigned>(m_word >> address_bits); }

private:
    static constexpr int address_bits = 48;
    std::uint64_t m_word = 0;
};

class Targets {
public:
    // A table takes at most this much room for each record; numbers that lie further apart are searched for.
    static constexpr std::uint64_t most_places_each = 16;

    // Of records with the same number the first one counts; `surplus` is called for the others. Those with number 0
    // have none that means them.
    template <class Records, class Surplus> void enter(const Records& records, Surplus surplus) {
        std::uint64_t last = 0;
        m_first = ~std::uint64_t{0};
        for (const auto& record : records) {
            if (record.number && record.number < m_first) m_first = record.number;
            if (record.number > last) last = record.number;
        }
        if (!last) return;
        if ((last - m_first) / most_places_each <= records.size()) {
            m_table.resize(last - m_first + 1);
            for (const auto& record : records) {
                if (!record.number) continue;
                Target& place = m_table[record.number - m_first];
                place ? surplus(record) : void(place = record.target);
            }
        } else {
            m_sorted.reserve(records.size());
            for (const auto& record : records)
                if (record.number) m_sorted.emplace_back(record.number, record.target);
            std::stable_sort(m_sorted.begin(), m_sorted.end(), before);
            for (const auto& record : records)
                if (record.number && find(record.number).start() != record.target.start()) surplus(record);
        }
    }

    // The first record of that number; none when there is none.
    Target find(std::uint64_t number) const {
        if (number - m_first < m_table.size()) return m_table[number - m_first];
        if (m_sorted.empty()) return {};
        auto found = std::lower_bound(m_sorted.begin(), m_sorted.end(), std::pair(number, Target()), before);
        return found != m_sorted.end() && found->first == number ? found->second : Target();
    }

private:
    using Entry = std::pair<std::uint64_t, Target>;
    static bool before(const Entry& a, const Entry& b) { return a.first < b.first; }

    std::uint64_t m_first = 0;
    std::vector<Target, VeldPages<Target>> m_table;
    std::vector<Entry> m_sorted;
};

}  // namespace p21
