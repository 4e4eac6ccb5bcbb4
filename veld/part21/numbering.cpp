/*
 * Gives the objects of a design numbers that don't clash, and then tells the number of each object
 * asked for. The design's own objects carry theirs. Objects of other designs get one at the first
 * request, out of what give_numbers left free, and it is kept in a table chosen by the object's
 * address. Numbering::of looks into a small cache of areas and comes to find only when that has no
 * answer; find then fills the cache.
 */
#include <veld/part21/numbering.h>

#include <algorithm>

namespace p21 {

// With last at 4 and 3, 5, 6 and 9 taken, the answer is 7: 3 is passed, and 5 and 6 each push it
// on by one. One pass suffices only because taken is sorted.
std::uint64_t FreeNumbers::next() {
    ++last;
    for (; next_taken < taken.size() && taken[next_taken] <= last; ++next_taken)
        if (taken[next_taken] == last) ++last;
    return last;
}

// Whether the object made last has a number, and with it all those made before.
static bool last_is_numbered(VeldDesignSection* section) {
    // Takes the first object listed in each chunk and ends with that of the last chunk that has
    // one, so it relies on chunks listing their newest entries first.
    VeldObject* last = nullptr;
    for (VeldChunk* chunk = section->store().first_chunk(); chunk; chunk = chunk->next)
        for (std::uint32_t* entry = chunk->entries_begin; entry != chunk->entries_end(); ++entry) {
            char* start = reinterpret_cast<char*>(chunk) + (std::size_t{*entry >> VeldChunk::type_bits} << 3);
            if (!veld_is_object(start)) continue;
            last = VeldType::all()[*entry & ((1u << VeldChunk::type_bits) - 1)]->address()(start);
            break;
        }
    return last && last->p21_id();
}

// Whether an object has the number of another. Telling that none has is cheap unless numbers are far apart.
static bool may_repeat(VeldDesign* design, std::uint64_t last, std::size_t count) {
    // The bitmap needs a bit for every number up to the last, so it is made only for up to some 64
    // numbers per object. Beyond that, true just means that the caller has to sort and see.
    if (last / 64 > count) return true;
    std::vector<bool> seen(last + 1);
    for (VeldWalk walk(design, nullptr); walk.next();) {
        std::uint64_t number = walk.object()->p21_id();
        if (number && seen[number]) return true;
        seen[number] = true;
    }
    return false;
}

FreeNumbers give_numbers(VeldDesign* design) {
    VeldDesign::State& state = design->state();
    // A new object is none of those that somebody still refers to.
    FreeNumbers free;
    free.taken = state.awaited_numbers;
    for (auto& [number, object] : state.kept_references)
        if (!object) free.taken.push_back(number);
    std::sort(free.taken.begin(), free.taken.end());
    free.last = state.last_in_order;
    if (free.last && last_is_numbered(design->dflt_section())) return free;

    free.last = 0;
    std::vector<VeldObject*> unnumbered;
    bool in_order = true;
    std::uint64_t last = 0;
    std::size_t count = 0;
    for (VeldWalk walk(design, nullptr); walk.next();) {
        VeldObject* object = walk.object();
        std::uint64_t number = object->p21_id();
        if (!number) {
            unnumbered.push_back(object);
            continue;
        }
        ++count;
        in_order &= number > last;
        last = number;
        free.last = std::max(free.last, number);
    }
    constexpr std::uint64_t large = std::uint64_t{1} << 62;
    if (free.last >= large || (!in_order && may_repeat(design, free.last, count))) {
        std::vector<std::pair<std::uint64_t, VeldObject*>> numbered;
        for (VeldWalk walk(design, nullptr); walk.next();)
            if (std::uint64_t number = walk.object()->p21_id()) numbered.emplace_back(number, walk.object());
        auto before = [](const auto& a, const auto& b) { return a.first < b.first; };
        // The sort is stable, so of objects with the same number the one walked first keeps it.
        // With 1, 2, 2 and one without a number, that last one gets 3 and the second 2 becomes 4.
        std::stable_sort(numbered.begin(), numbered.end(), before);
        for (std::size_t i = 1; i < numbered.size(); ++i)
            if (numbered[i].first == numbered[i - 1].first) free.replaced.push_back(numbered[i]);
        for (auto& [number, object] : free.replaced) unnumbered.push_back(object);
        // There may be too little room above such numbers, so all those in use count as taken and
        // the search for gaps starts again at 1.
        if (free.last >= large) {  // so use what is free below
            for (auto& [number, object] : numbered) free.taken.push_back(number);
            std::sort(free.taken.begin(), free.taken.end());
            free.last = 0;
        }
    }
    for (VeldObject* object : unnumbered) object->p21_id(free.next());
    return free;
}

std::uint64_t Numbering::find(VeldObject* object) {
    if (VeldDesignSection::of(object) == m_section) {
        std::uintptr_t index = reinterpret_cast<std::uintptr_t>(object) / area_size;
        m_areas[index % most_areas] = {index, nullptr};
        return object->p21_id();
    }
    std::uint32_t& guest = guest_at(object);
    if (!guest) {
        // Counted from the last own number, it is at least 1, so zero can mean that the guest has
        // none yet. With 100 as the last own number and 101 taken, the first guest is stored as 2
        // and has the number 102.
        std::uint64_t number = m_free.next() - m_last_own;
        if (number > ~std::uint32_t{0}) throw std::bad_alloc();  // no memory has room for so many
        guest = static_cast<std::uint32_t>(number);
        if (m_guests.empty()) m_guests.reserve(veld_huge_page / sizeof object);  // growing there would cost more
        m_guests.push_back(object);
    }
    return m_last_own + guest;
}

std::uint32_t& Numbering::guest_at(VeldObject* object) {
    auto address = reinterpret_cast<std::uintptr_t>(object);
    std::uintptr_t index = address / area_size;
    std::uint32_t*& table = m_guest_tables[index];
    if (!table) {
        constexpr std::size_t size = (place_in_area(area_size - 1) + 1) * sizeof *table;
        void* place = m_tables.allocate(size);
        if (!place) throw std::bad_alloc();
        table = static_cast<std::uint32_t*>(std::memset(place, 0, size));
    }
    // Another area with the same remainder may take this place in the cache. The table itself
    // stays in the map and is found there again.
    m_areas[index % most_areas] = {index, table};
    return table[place_in_area(address)];
}

}  // namespace p21
