#include <veld/aggregate.h>
#include <veld/element_index.h>
#include <veld/gaps.h>
#include <veld/store.h>
#include <veld/union.h>

#include <algorithm>

static std::size_t hash(const void* address) {
    return (reinterpret_cast<std::uintptr_t>(address) >> 3) * 0x9E3779B97F4A7C15u >> 32;
}

void VeldElementIndex::Table::clear(std::size_t size) {
    m_slots.assign(size, 0);
    m_others.clear();
    m_entered = 0;
}

void VeldElementIndex::Table::enter(const void* address, unsigned place) {
    ++m_entered;
    std::size_t mask = m_slots.size() - 1;
    for (std::size_t i = hash(address), end = i + far; i != end; ++i)
        if (unsigned& slot = m_slots[i & mask]; !slot) {
            slot = place + 1;
            return;
        }
    m_others[address].all.push_back(place);
}

template <class Is> unsigned VeldElementIndex::Table::find(const void* address, Is is_there) {
    std::size_t mask = m_slots.size() - 1;
    for (std::size_t i = hash(address), end = i + far; i != end; ++i) {
        unsigned slot = m_slots[i & mask];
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
    std::size_t mask = m_slots.size() - 1;
    for (std::size_t i = hash(address), end = i + far; i != end; ++i)
        if (unsigned slot = m_slots[i & mask]; !slot)
            return places;
        else if (!std::count(places.begin(), places.end(), slot - 1))
            places.push_back(slot - 1);
    if (auto others = m_others.find(address); others != m_others.end())
        places.insert(places.end(), others->second.all.begin(), others->second.all.end());
    return places;
}

static bool is_select(VeldType* type) { return type && type->kind() == VeldKind::select; }

// What a select of that type holds, which then is the type of that; null when it is no object.
VeldObject* VeldElementIndex::held_by(VeldUnion* select, VeldType*& type) {
    if (!veld_is_object(select) || select->m_member >= type->variables().size()) return nullptr;
    type = type->variables()[select->m_member].type->operator->();
    void* held = type->kind() < VeldKind::object ? nullptr : veld_reference(select, select->m_value.pointer);
    return held ? type->address()(held) : nullptr;
}

// With however many selects around it; null when there is none.
VeldObject* VeldElementIndex::object_in(void* element, VeldType* selects) {
    auto* object = static_cast<VeldObject*>(element);
    while (object && is_select(selects)) object = held_by(static_cast<VeldUnion*>(object), selects);
    return object;
}

unsigned VeldElementIndex::look_through(const VeldElements& elements, void* value) {
    void **begin = elements.places, **end = begin + elements.end;
    VeldObject* object = elements.selects ? object_in(value, elements.selects) : nullptr;
    void** found = object
                       ? std::find_if(begin, end, [&](void* it) { return object_in(it, elements.selects) == object; })
                       : std::find(begin, end, value);
    return found == end ? veld_not_found : static_cast<unsigned>(found - begin);
}

unsigned VeldElementIndex::find(const VeldElements& elements, void* value) noexcept {
    if (!m_entered && m_patience) {
        --m_patience;
        return look_through(elements, value);
    }
    if (!is_current(elements)) try {
            if (!m_entered || !catch_up(elements)) build(elements);
        } catch (const std::bad_alloc&) {
            give_up(elements);
            return look_through(elements, value);
        }
    void** places = elements.places;
    VeldType* selects = elements.selects;
    if (VeldObject* object = selects ? object_in(value, selects) : nullptr)
        return m_objects.find(object, [=](unsigned place) { return object_in(places[place], selects) == object; });
    return m_addresses.find(value, [=](unsigned place) { return places[place] == value; });
}

void VeldElementIndex::replaced(const VeldElements& elements, unsigned place) noexcept {
    if (place >= m_entered) return;
    if (!has_room(elements, 1)) {
        m_entered = 0;
        return;
    }
    try {
        enter(elements, place);
    } catch (const std::bad_alloc&) {
        give_up(elements);
    }
}

void VeldElementIndex::moved() noexcept {
    if (m_entered) m_patience = 32;
    m_entered = 0;
}

void VeldElementIndex::give_up(const VeldElements& elements) noexcept {
    m_entered = 0;
    m_patience = elements.end;
}

bool VeldElementIndex::is_current(const VeldElements& elements) const {
    return m_entered == elements.end && std::all_of(m_sources.begin(), m_sources.end(), [](const Source& source) {
               return source.read == source.log->end();
           });
}

bool VeldElementIndex::has_room(const VeldElements& elements, std::uint64_t count) const {
    return m_addresses.has_room(count) && (!elements.selects || m_objects.has_room(count));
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

// False when it is less work to build it anew, or can't be done otherwise.
bool VeldElementIndex::catch_up(const VeldElements& elements) {
    std::uint64_t missed = elements.end - m_entered;
    for (const Source& source : m_sources) missed += source.log->end() - source.read;
    if (missed > elements.end || !has_room(elements, missed)) return false;
    for (; m_entered < elements.end; ++m_entered) enter(elements, m_entered);
    for (std::size_t i = 0; i < m_sources.size(); ++i)
        for (std::uint64_t end = m_sources[i].log->end(); m_sources[i].read != end;) {
            VeldUnion* select = m_sources[i].log->at(m_sources[i].read++);
            if (!select) return false;
            for (unsigned place : m_addresses.all(select)) enter_held(elements, place, select);
        }
    return true;
}

void VeldElementIndex::enter(const VeldElements& elements, unsigned place) {
    void* element = elements.places[place];
    if (!element || element == VeldGaps::mark()) return;  // nobody looks for these
    m_addresses.enter(element, place);
    if (elements.selects) enter_held(elements, place, static_cast<VeldUnion*>(element));
}

// What a select holds that is or stands in the element.
void VeldElementIndex::enter_held(const VeldElements& elements, unsigned place, const VeldUnion* changed) {
    auto* select = static_cast<VeldUnion*>(elements.places[place]);
    for (VeldType* type = elements.selects; veld_is_object(select);) {
        VeldObject* held = held_by(select, type);
        watch(select, elements.end);
        if (select == changed) changed = nullptr;
        if (!held) return;
        bool is_last = !is_select(type);
        if (!changed) (is_last ? m_objects : m_addresses).enter(held, place);
        if (is_last) return;
        select = static_cast<VeldUnion*>(held);
    }
}

// Its log will tell when it gets another object.
void VeldElementIndex::watch(VeldUnion* select, std::size_t count) {
    select->m_flags |= VeldUnion::flag_indexed;
    const std::shared_ptr<VeldSelectLog>& log = VeldDesignSection::Store::of(select).selects();
    for (const Source& source : m_sources)
        if (source.log == log) return;
    log->keep(count);
    m_sources.push_back({log, log->end()});
}
