#include <veld/element_index.h>
#include <veld/gaps.h>
#include <veld/store.h>
#include <veld/union.h>

void VeldElementIndex::Table::clear(std::size_t size) {
    m_slots.assign(size, 0);
    m_others.clear();
    m_mask = size - 1;
    m_room = size / 4 * 3;
}

void VeldElementIndex::Table::enter_beside(const void* address, unsigned place) {
    m_others[address].all.push_back(place);
}

template <class Is> unsigned VeldElementIndex::Table::find(const void* address, Is is_there) {
    for (std::size_t i = hash(address), end = i + most_steps; i != end; ++i) {
        unsigned slot = m_slots[i & m_mask];
        if (!slot) return veld_not_found;
        if (is_there(slot - 1)) return slot - 1;
    }
    auto others = m_others.find(address);
    if (others == m_others.end()) return veld_not_found;
    auto& [all, first] = others->second;
    while (first < all.size() && !is_there(all[first])) ++first;
    return first < all.size() ? all[first] : veld_not_found;
}

std::vector<unsigned> VeldElementIndex::Table::all(const void* address) const {
    std::vector<unsigned> places;
    for (std::size_t i = hash(address), end = i + most_steps; i != end; ++i)
        if (unsigned slot = m_slots[i & m_mask]; !slot)
            return places;
        else if (!std::count(places.begin(), places.end(), slot - 1))
            places.push_back(slot - 1);
    if (auto others = m_others.find(address); others != m_others.end())
        places.insert(places.end(), others->second.all.begin(), others->second.all.end());
    return places;
}

// The object in a select of that type, with however many selects around it, all of which `meet` is shown; null when
// there is none.
template <class Meet> inline VeldObject* VeldElementIndex::object_in(void* outermost, VeldType* type, Meet meet) {
    auto* select = static_cast<VeldUnion*>(outermost);
    while (veld_is_object(select)) {
        const auto& members = type->variables();
        type = select->m_member < members.size() ? members[select->m_member].type->operator->() : nullptr;
        bool is_value = !type || type->kind() < VeldKind::object;
        void* held = is_value ? nullptr : veld_reference(select, select->m_value.pointer);
        meet(select);
        if (!held) break;
        if (type->kind() != VeldKind::select) return type->address()(held);
        select = static_cast<VeldUnion*>(held);
    }
    return nullptr;
}

inline VeldObject* VeldElementIndex::object_in(void* select, VeldType* type) {
    return object_in(select, type, [](VeldUnion*) {});
}

void** VeldElementIndex::look_for_object(const VeldElements& elements, void* value) {
    void **begin = elements.places, **end = begin + elements.end;
    VeldType* selects = elements.selects;
    VeldObject* object = object_in(value, selects);
    return object ? std::find_if(begin, end, [=](void* element) { return object_in(element, selects) == object; })
                  : std::find(begin, end, value);
}

bool VeldElementIndex::has_room(const VeldElements& elements, std::uint64_t count) const {
    return m_addresses.has_room(count) && (!elements.selects || m_objects.has_room(count));
}

// Its log will tell when it gets another object.
inline void VeldElementIndex::watch(VeldUnion* select, std::size_t count) {
    select->m_flags |= VeldUnion::flag_indexed;
    const std::shared_ptr<VeldSelectLog>& log = VeldDesignSection::Store::of(select).selects();
    for (const Source& source : m_sources)
        if (source.log == log) return;
    log->keep(count);
    m_sources.push_back({log, log->end()});
}

// What stands in the select that is the element, or only what stands in one of those in it.
void VeldElementIndex::enter_held(const VeldElements& elements, unsigned place, const void* below) {
    bool is_below = false;
    VeldObject* object = object_in(elements.places[place], elements.selects, [&](VeldUnion* select) {
        if (is_below) {
            m_addresses.enter(select, place);
            m_is_nested = true;
        }
        is_below |= select == below;
        watch(select, elements.end);
    });
    if (object && is_below) m_objects.enter(object, place);
}

void VeldElementIndex::enter(const VeldElements& elements, unsigned place) {
    void* element = elements.places[place];
    if (!element || element == VeldGaps::mark()) return;  // nobody looks for these
    m_addresses.enter(element, place);
    if (elements.selects) enter_held(elements, place, element);
}

// False when it is not worth it yet, or there is no memory.
inline bool VeldElementIndex::catch_up(const VeldElements& elements) noexcept {
    if (!m_entered && m_patience) return --m_patience, false;
    try {
        if (!m_entered || !has_room(elements, elements.end - m_entered)) build(elements);
        for (; m_entered < elements.end; ++m_entered) enter(elements, m_entered);
        return !has_news() || read_sources(elements);
    } catch (const std::bad_alloc&) {
        return put_off(elements.end), false;
    }
}

unsigned VeldElementIndex::find(const VeldElements& elements, void* value) noexcept {
    if ((m_entered != elements.end || has_news()) && !catch_up(elements)) return look_through(elements, value);
    void** places = elements.places;
    VeldType* selects = elements.selects;
    if (VeldObject* object = selects ? object_in(value, selects) : nullptr)
        return m_objects.find(object, [=](unsigned place) { return object_in(places[place], selects) == object; });
    return m_addresses.find(value, [=](unsigned place) { return places[place] == value; });
}

void VeldElementIndex::replaced(const VeldElements& elements, unsigned place) noexcept {
    if (place >= m_entered) return;
    try {
        has_room(elements, 1) ? enter(elements, place) : put_off(0);
    } catch (const std::bad_alloc&) {
        put_off(elements.end);
    }
}

void VeldElementIndex::moved() noexcept {
    if (m_entered) put_off(32);
}

void VeldElementIndex::put_off(unsigned searches) noexcept {
    m_entered = 0;
    m_patience = searches;
}

void VeldElementIndex::build(const VeldElements& elements) {
    std::size_t size = 64;
    do {
        do size *= 2;
        while (size / 2 < elements.end);
        m_addresses.clear(size);
        m_objects.clear(elements.selects ? size : 0);
        m_sources.clear();
        for (m_entered = 0; m_entered < elements.end; ++m_entered) enter(elements, m_entered);
    } while (!has_room(elements, size / 4));  // with selects in selects
}

// False when there are so many changes that it is less work to build the index anew, some time.
bool VeldElementIndex::read_sources(const VeldElements& elements) {
    constexpr unsigned patience = 8;
    std::uint64_t missed = 0;
    for (const Source& source : m_sources) missed += source.log->end() - source.read;
    if (missed > elements.end) return put_off(patience), false;
    if (!has_room(elements, missed)) build(elements);
    for (std::size_t i = 0; i < m_sources.size(); ++i)
        for (std::uint64_t end = m_sources[i].log->end(); m_sources[i].read != end;) {
            VeldUnion* select = m_sources[i].log->at(m_sources[i].read++);
            if (!select) return put_off(patience), false;
            for (unsigned place : m_addresses.all(select))
                if (elements.places[place] == select || m_is_nested) enter_held(elements, place, select);
        }
    return true;
}
