/*
 * Tells where an element stands in a large aggregate without going through it each time. find()
 * first lets catch_up() enter elements that were added behind the others and read the logs of
 * selects that got other objects; when that fails or isn't worth it yet, it goes through the
 * elements instead. Entries are only hints: outdated ones may stay in the tables, so a hit counts
 * only after a look at the element in that place. Other changes go unnoticed here unless the
 * aggregate calls replaced() or moved().
 */
#include <veld/element_index.h>
#include <veld/gaps.h>
#include <veld/store.h>
#include <veld/union.h>

#include <algorithm>

// The number of slots has to be a power of two, since slot() wraps around with the mask.
void VeldElementIndex::Table::clear(std::size_t slots) {
    m_slots.assign(slots, {});
    m_beside.clear();
    m_mask = slots - 1;
    m_count = 0;
}

// Slots are not emptied before clear(), so an address gets into m_beside only when all 32 slots
// from its start are taken. find() and all() rely on that: an empty slot on their way means that
// there is nothing further on.
inline void VeldElementIndex::Table::enter(const void* address, unsigned place) {
    ++m_count;
    const unsigned hash = hash_of(address);
    for (std::size_t i = start(hash), end = i + most_steps; i != end; ++i)
        if (slot(i).place == veld_not_found) return void(slot(i) = {place, hash});
    m_beside[address].push_back(place);
}

template <class Is> unsigned VeldElementIndex::Table::find(const void* address, Is is_there) {
    const unsigned hash = hash_of(address);
    for (std::size_t i = start(hash), end = i + most_steps; i != end; ++i) {
        const Slot known = slot(i);
        if (known.place == veld_not_found) return veld_not_found;
        if (known.hash == hash && is_there(known.place)) return known.place;
    }
    auto beside = m_beside.find(address);
    if (beside == m_beside.end()) return veld_not_found;
    std::deque<unsigned>& places = beside->second;
    while (!places.empty() && !is_there(places.front())) places.pop_front();
    return places.empty() ? veld_not_found : places.front();
}

std::vector<unsigned> VeldElementIndex::Table::all(const void* address) {
    std::vector<unsigned> places;
    const unsigned hash = hash_of(address);
    for (std::size_t i = start(hash), end = i + most_steps; i != end; ++i) {
        const Slot known = slot(i);
        if (known.place == veld_not_found) return places;
        if (known.hash == hash && !std::count(places.begin(), places.end(), known.place)) places.push_back(known.place);
    }
    if (auto beside = m_beside.find(address); beside != m_beside.end())
        places.insert(places.end(), beside->second.begin(), beside->second.end());
    return places;
}

// The object in a select of that type, with however many selects around it, all of which `meet` is shown; null when
// there is none.
template <class Meet> inline VeldObject* VeldElementIndex::object_in(void* outermost, VeldType* type, Meet meet) {
    auto* select = static_cast<VeldUnion*>(outermost);
    while (veld_is_object(select)) {
        const auto& members = type->variables();
        type = select->m_member < members.size() ? members[select->m_member].type->operator->() : nullptr;
        // Kinds below object are plain values with nothing to follow, and a member number out of
        // range is treated alike. `meet` is shown the select even then, so that watch() covers one
        // that has no object yet.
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

unsigned VeldElementIndex::look_through(const VeldElements& elements, void* value) {
    void **begin = elements.places, **end = begin + elements.end;
    void** found = std::find(begin, end, value);
    VeldType* selects = elements.selects;
    // Only when the value itself isn't there does another select with the same object count. A
    // select without object can be found by its address alone.
    if (VeldObject* object = found == end && selects ? object_in(value, selects) : nullptr)
        found = std::find_if(begin, end, [=](void* element) { return object_in(element, selects) == object; });
    return found == end ? veld_not_found : static_cast<unsigned>(found - begin);
}

unsigned VeldElementIndex::find(const VeldElements& elements, void* value) noexcept {
    if ((m_entered != elements.end || news()) && !catch_up(elements)) return look_through(elements, value);
    void** places = elements.places;
    unsigned found = m_addresses.find(value, [=](unsigned place) { return places[place] == value; });
    VeldType* selects = elements.selects;
    if (VeldObject* object = found == veld_not_found && selects ? object_in(value, selects) : nullptr)
        return m_objects.find(object, [=](unsigned place) { return object_in(places[place], selects) == object; });
    return found;
}

void VeldElementIndex::replaced(const VeldElements& elements, unsigned place) noexcept {
    // The next catch_up() enters places from m_entered on anyway.
    if (place >= m_entered) return;
    try {
        // The entry of the former element stays and fails the check in find(). Without room,
        // build() enters everything anew, this place included.
        has_room(elements, 1) ? enter(elements, place) : build(elements);
    } catch (const std::bad_alloc&) {
        moved();
    }
}

void VeldElementIndex::moved() noexcept {
    constexpr unsigned worth_it = 32;
    // Only an index in use sets the patience, so several moves in a row don't put off the next
    // build any further. The next 32 searches go through the elements; the one after them builds.
    if (m_entered) m_patience = worth_it;
    m_entered = 0;
}

// False when it is not worth it yet, or there is no memory.
bool VeldElementIndex::catch_up(const VeldElements& elements) noexcept {
    if (!m_entered && m_patience) return --m_patience, false;
    try {
        std::uint64_t news = this->news();
        if (m_entered && news > elements.end) return moved(), false;  // beginning anew is less work
        // Counts one entry for each new element and each piece of news. build() also starts the
        // sources anew at the ends of their logs, so read_news() has nothing left to do after it.
        if (!m_entered || !has_room(elements, news + elements.end - m_entered)) build(elements);
        for (; m_entered < elements.end; ++m_entered) enter(elements, m_entered);
        return !news || read_news(elements) || (moved(), false);
    } catch (const std::bad_alloc&) {
        return moved(), false;
    }
}

void VeldElementIndex::build(const VeldElements& elements) {
    // At most half of the slots are taken at first: 1000 plain elements get 2048 slots, of which
    // has_room() lets 1533 be used, so 533 more entries fit before the next build. Selects inside
    // elements need entries of their own, hence four times as many once there are some.
    std::size_t slots = 128;
    while (slots / 2 < elements.end) slots *= 2;
    m_addresses.clear(m_is_nested ? 4 * slots : slots);
    m_objects.clear(elements.selects ? slots : 1);
    m_sources.clear();
    for (m_entered = 0; m_entered < elements.end; ++m_entered) enter(elements, m_entered);
}

inline void VeldElementIndex::enter(const VeldElements& elements, unsigned place) {
    void* element = elements.places[place];
    if (!element || element == VeldGaps::mark()) return;  // nobody looks for these
    m_addresses.enter(element, place);
    if (elements.selects) enter_held(elements, place, element);
}

// Goes from the element inwards and enters only what lies within `changed`, as the selects around
// it have their entries already. For a new element both are the same. If the element no longer
// contains `changed`, nothing is entered.
void VeldElementIndex::enter_held(const VeldElements& elements, unsigned place, const void* changed) {
    bool is_new = false;
    VeldObject* object = object_in(elements.places[place], elements.selects, [&](VeldUnion* select) {
        if (is_new) m_addresses.enter(select, place), m_is_nested = true;
        is_new |= select == changed;
        watch(select);
    });
    if (object && is_new) m_objects.enter(object, place);
}

// Its log will tell when it gets another object.
void VeldElementIndex::watch(VeldUnion* select) {
    select->m_flags |= VeldUnion::flag_indexed;
    const std::shared_ptr<VeldSelectLog>& log = VeldDesignSection::Store::of(select).selects();
    for (const Source& source : m_sources)
        if (source.log == log) return;
    // Earlier news doesn't matter, because the select is being read in its present state.
    m_sources.push_back({log, log->end()});
}

// False when some are forgotten.
bool VeldElementIndex::read_news(const VeldElements& elements) {
    // enter_held() can add sources through watch(), which may move the vector's contents; so they
    // are reached by number each time.
    for (std::size_t i = 0; i < m_sources.size(); ++i)  // there may be others soon
        for (std::uint64_t end = m_sources[i].log->end(); m_sources[i].read != end;) {
            VeldUnion* select = m_sources[i].log->at(m_sources[i].read++);
            if (!select) return false;
            // Some places may be outdated or belong to another address with the same hash. With
            // selects in selects, the changed one need not be the element itself, so enter_held()
            // has to look for it.
            for (unsigned place : m_addresses.all(select))
                if (elements.places[place] == select || m_is_nested) enter_held(elements, place, select);
        }
    return true;
}
