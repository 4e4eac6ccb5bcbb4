#include <veld/part21/numbering.h>

#include <algorithm>

namespace p21 {

Numbering::Numbering(VeldDesign* design) : m_design(design), m_section(design->dflt_section()) {
    VeldDesign::State& state = design->state();
    // A new object is none of those that somebody still refers to.
    m_taken = state.awaited_numbers;
    for (auto& [number, object] : state.kept_references)
        if (!object) m_taken.push_back(number);
    std::sort(m_taken.begin(), m_taken.end());
    m_last = state.last_in_order;
    if (!m_last || !last_is_numbered()) number_all();
    m_last_own = m_last;
}

// Whether the object made last has a number, and with it all those made before.
bool Numbering::last_is_numbered() const {
    VeldObject* last = nullptr;
    for (VeldChunk* chunk = m_section->store().first_chunk(); chunk; chunk = chunk->next)
        for (std::uint32_t* entry = chunk->entries_begin; entry != chunk->entries_end(); ++entry) {
            char* start = reinterpret_cast<char*>(chunk) + (std::size_t{*entry >> VeldChunk::type_bits} << 3);
            if (!veld_is_object(start)) continue;
            last = VeldType::all()[*entry & ((1u << VeldChunk::type_bits) - 1)]->address()(start);
            break;
        }
    return last && last->p21_id();
}

void Numbering::number_all() {
    m_last = 0;
    std::vector<VeldObject*> unnumbered;
    std::vector<std::pair<std::uint64_t, VeldObject*>> numbered;
    bool in_order = true;
    VeldWalk walk(m_design, nullptr);
    for (std::uint64_t last = 0; walk.next();) {
        VeldObject* object = walk.object();
        std::uint64_t number = object->p21_id();
        if (!number) {
            unnumbered.push_back(object);
            continue;
        }
        in_order &= number > last;
        last = number;
        if (number > m_last) m_last = number;
    }
    constexpr std::uint64_t large = std::uint64_t{1} << 62;
    if (!in_order || m_last >= large) {
        VeldWalk again(m_design, nullptr);
        while (again.next()) {
            VeldObject* object = again.object();
            if (std::uint64_t number = object->p21_id()) numbered.emplace_back(number, object);
        }
        auto before = [](const auto& a, const auto& b) { return a.first < b.first; };
        std::stable_sort(numbered.begin(), numbered.end(), before);
        for (std::size_t i = 1; i < numbered.size(); ++i)
            if (numbered[i].first == numbered[i - 1].first) m_replaced.push_back(numbered[i]);
        for (auto& [number, object] : m_replaced) unnumbered.push_back(object);
    }
    if (m_last >= large) {  // so use what is free below
        for (auto& [number, object] : numbered) m_taken.push_back(number);
        std::sort(m_taken.begin(), m_taken.end());
        m_last = 0;
    }
    for (VeldObject* object : unnumbered) object->p21_id(next());
}

std::uint64_t Numbering::next() {
    ++m_last;
    for (; m_next_taken < m_taken.size() && m_taken[m_next_taken] <= m_last; ++m_next_taken)
        if (m_taken[m_next_taken] == m_last) ++m_last;
    return m_last;
}

std::uint64_t Numbering::find(VeldObject* object) {
    if (VeldDesignSection::of(object) == m_section) {
        std::uintptr_t index = reinterpret_cast<std::uintptr_t>(object) / area_size;
        m_areas[index % most_areas] = {index, nullptr};
        return object->p21_id();
    }
    VeldObject* owner = VeldAnnexes::owner_of(object);
    std::uint32_t& guest = guest_at(owner);
    if (!guest) {
        std::uint64_t number = next() - m_last_own;
        if (number > ~std::uint32_t{0}) throw std::bad_alloc();  // no memory has room for so many
        guest = static_cast<std::uint32_t>(number);
        if (m_guests.empty()) m_guests.reserve(veld_huge_page / sizeof owner);  // growing there would cost more
        m_guests.push_back(owner);
    }
    return m_last_own + (guest_at(object) = guest);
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
    m_areas[index % most_areas] = {index, table};
    return table[place_in_area(address)];
}

}  // namespace p21
