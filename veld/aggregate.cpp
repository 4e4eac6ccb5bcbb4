#include <veld/store.h>

#include <cstdlib>

// Positions of the elements, in open addressing.
struct VeldSet::Index {
    unsigned covered;   // elements entered so far
    unsigned patience;  // searches still worth doing without it after elements have moved
    bool stale;
    unsigned mask;
    unsigned places[1];  // position + 1, or 0

    static std::size_t size(unsigned mask) { return sizeof(Index) + std::size_t{mask} * sizeof(unsigned); }
    void moved() {
        if (!stale) patience = 32;
        stale = true;
    }
    void clear() {
        covered = 0;
        stale = false;
        std::memset(places, 0, (std::size_t{mask} + 1) * sizeof *places);
    }
    unsigned place(std::uint64_t hash) const { return static_cast<unsigned>(hash * 0x9E3779B97F4A7C15u >> 32); }
};

VeldAggregate::VeldAggregate(unsigned capacity) noexcept {
    if (capacity) reserve(capacity, sizeof(void*));
}

VeldAggregate::~VeldAggregate() {
    if (m_capacity && !VeldDesignSection::of(this)) std::free(m_data);
}

VeldTypePtr& VeldAggregate::classType() { return veldtype_VeldAggregate; }

unsigned VeldAggregate::recordSize() {
    switch (classType()->kind()) {
        case VeldKind::values:
            return slotType(nullptr, 0)->size();
        case VeldKind::enumerations:
            return sizeof(int);
        default:
            return sizeof(void*);
    }
}

VeldDataPtr VeldAggregate::slotAddress(VeldAttribute*, unsigned index) {
    return index < m_count ? static_cast<char*>(m_data) + std::size_t{index} * recordSize() : nullptr;
}

char VeldAggregate::isObjectAllowed(VeldObject* object, unsigned index) {
    return classType()->kind() == VeldKind::objects && veld_cast(object, slotType(nullptr, index)) != nullptr;
}

char VeldAggregate::addObject(VeldObject* object) {
    if (!isObjectAllowed(object, m_count)) return 0;
    VeldTypePtr& type = slotType(nullptr, m_count);
    void* part = veld_cast(object, type);
    classType()->aggregate_kind() == VeldAggregateKind::set ? _addIfAbsent(part, type) : _add(part, type);
    return 1;
}

void VeldAggregate::resolve_all() {
    if (classType()->kind() != VeldKind::objects) return;
    for (unsigned i = 0; i < m_count; ++i) {
        auto* slot = static_cast<std::uintptr_t*>(m_data) + i;
        if (*slot == veld_unresolved) _resolveExternal(slot, nullptr, i);
    }
}

void VeldAggregate::moved() noexcept {
    if (classType()->aggregate_kind() != VeldAggregateKind::set) return;
    if (VeldSet::Index* index = static_cast<VeldSet*>(this)->m_index) index->moved();
}

bool VeldAggregate::reserve(unsigned capacity, unsigned element_size) noexcept {
    if (capacity <= m_capacity) return true;
    void* held = m_capacity ? m_data : nullptr;
    std::size_t old_size = std::size_t{m_capacity} * element_size, new_size = std::size_t{capacity} * element_size;
    VeldDesignSection* section = VeldDesignSection::of(this);
    void* data = section ? section->store().extend(held, old_size, new_size) : std::realloc(held, new_size);
    if (!data) {
        veld_report_no_memory();
        return false;
    }
    if (is_noted() && held != data)
        VeldNotes::of(this).shift(this, static_cast<char*>(held), static_cast<char*>(held) + old_size,
                                  static_cast<char*>(data));
    m_data = data;
    m_capacity = capacity;
    return true;
}

static unsigned grown(unsigned capacity, unsigned wanted) {
    unsigned doubled = capacity < 4 ? 4 : capacity > ~0u / 2 ? ~0u : capacity * 2;
    return doubled < wanted ? wanted : doubled;
}

bool VeldAggregate::open_gap(unsigned index, unsigned element_size) noexcept {
    if (m_count == m_capacity && !reserve(grown(m_capacity, m_count + 1), element_size)) return false;
    char* place = static_cast<char*>(m_data) + std::size_t{index} * element_size;
    if (index != m_count) {
        moved();
        std::size_t size = std::size_t{m_count - index} * element_size;
        std::memmove(place + element_size, place, size);
        if (is_noted()) VeldNotes::of(this).shift(this, place, place + size, place + element_size);
    }
    std::memset(place, 0, element_size);
    ++m_count;
    filled();
    return true;
}

void VeldAggregate::close_gap(unsigned index, unsigned element_size) noexcept {
    moved();
    char* place = static_cast<char*>(m_data) + std::size_t{index} * element_size;
    --m_count;
    std::size_t size = std::size_t{m_count - index} * element_size;
    std::memmove(place, place + element_size, size);
    if (is_noted()) {
        VeldNotes::of(this).forget(this, place);
        VeldNotes::of(this).shift(this, place + element_size, place + element_size + size, place);
    }
    filled();
}

char VeldAggregate::size(unsigned count, int) {
    unsigned element_size = recordSize();
    if (count > m_count) {
        if (count > m_capacity && !reserve(count, element_size)) return 0;
        int none = classType()->kind() == VeldKind::enumerations ? -1 : 0;
        std::memset(static_cast<char*>(m_data) + std::size_t{m_count} * element_size, none,
                    std::size_t{count - m_count} * element_size);
    } else {
        VeldType* type = classType().operator->();
        if (type->kind() == VeldKind::values && type->element()->kind() == VeldKind::text) drop_texts(count, m_count);
        moved();
    }
    m_count = count;
    filled();
    return 1;
}

bool VeldAggregate::reach(unsigned index) noexcept {
    if (index < m_count) {
        moved();
        filled();
        return true;
    }
    if (index == ~0u) return false;
    if (index >= m_capacity) {
        // Filling one by one from the end must not copy each time.
        _allocateElements(grown(m_capacity, index + 1));
        if (index >= m_capacity) return false;
    }
    return size(index + 1, -1);
}

VeldDataPtr VeldAggregate::place_for(unsigned i) { return reach(i) ? slotAddress(nullptr, i) : VeldDataPtr(); }

void VeldAggregate::put_text(unsigned i, const char* text) {
    char*& slot = static_cast<char**>(m_data)[i];
    if (VeldDesignSection::of(this)) return veld_update_prim(this, &slot, text);
    char* copy = nullptr;
    if (text) {
        std::size_t size = std::strlen(text) + 1;
        copy = static_cast<char*>(std::malloc(size));
        if (!copy) return veld_report_no_memory();
        std::memcpy(copy, text, size);
    }
    std::free(slot);
    slot = copy;
    filled();
}

void VeldAggregate::drop_texts(unsigned first, unsigned end) noexcept {
    if (VeldDesignSection::of(this)) return;
    for (unsigned i = first; i < end; ++i) std::free(static_cast<char**>(m_data)[i]);
}

void VeldAggregate::_allocateElements(unsigned capacity) { reserve(capacity, recordSize()); }

void VeldAggregate::_insert(void* value, VeldTypePtr&, unsigned index) {
    if (index > m_count) index = m_count;
    if (open_gap(index, sizeof(void*))) static_cast<void**>(m_data)[index] = value;
}

void VeldAggregate::_insert(int value, unsigned index) {
    if (index > m_count) index = m_count;
    if (open_gap(index, sizeof(int))) static_cast<int*>(m_data)[index] = value;
}

void VeldAggregate::_put(void* value, VeldTypePtr&, unsigned index) {
    if (reach(index)) static_cast<void**>(m_data)[index] = value;
}

void VeldAggregate::_put(int value, unsigned index) {
    if (reach(index)) static_cast<int*>(m_data)[index] = value;
}

void VeldAggregate::_add(void* value, VeldTypePtr& type) { _insert(value, type, m_count); }

void VeldAggregate::_addIfAbsent(void* value, VeldTypePtr& type) {
    if (_find(value, type) == veld_not_found) _add(value, type);
}

unsigned VeldAggregate::_find(const void* value, VeldTypePtr&) {
    resolve_pending();
    void** elements = static_cast<void**>(m_data);
    if (!value) {  // so can be found what was deleted
        for (unsigned i = 0; i < m_count; ++i)
            if (!veld_is_object(elements[i]) && !VeldRemnant::at(elements[i])) return i;
        return veld_not_found;
    }
    if (classType()->aggregate_kind() == VeldAggregateKind::set)
        return static_cast<VeldSet*>(this)->search(
            &value,
            {sizeof value,
             [](const void* element) { return std::uint64_t{*static_cast<const std::uintptr_t*>(element) >> 3}; },
             [](const void* a, const void* b) { return std::memcmp(a, b, sizeof(void*)) == 0; }});
    for (unsigned i = 0; i < m_count; ++i)
        if (elements[i] == value) return i;
    return veld_not_found;
}

void VeldAggregate::_remove(const void* value, VeldTypePtr& type) {
    unsigned i = _find(value, type);
    if (i != veld_not_found) close_gap(i, sizeof(void*));
}

void VeldAggregate::_add(int value) { _insert(value, m_count); }

void VeldAggregate::_addIfAbsent(int value) {
    if (_find(value) == veld_not_found) _add(value);
}

unsigned VeldAggregate::_find(int value) {
    int* elements = static_cast<int*>(m_data);
    for (unsigned i = 0; i < m_count; ++i)
        if (elements[i] == value) return i;
    return veld_not_found;
}

void VeldAggregate::_remove(int value) {
    unsigned i = _find(value);
    if (i != veld_not_found) close_gap(i, sizeof(int));
}

char VeldAggregate::_resolveExternal(void* slot, VeldAttribute*, unsigned) {
    if (!veld_access_object(this, slot)) return 0;
    moved();
    return 1;
}

VeldSet::~VeldSet() {
    if (m_index && !VeldDesignSection::of(this)) std::free(m_index);
}

unsigned VeldSet::search(const void* element, const Comparison& comparison) {
    constexpr unsigned worth_an_index = 32;
    auto* elements = static_cast<const char*>(m_data);
    auto at = [&](unsigned i) { return elements + std::size_t{i} * comparison.element_size; };
    auto look_through = [&] {
        for (unsigned i = 0; i < m_count; ++i)
            if (comparison.same(at(i), element)) return i;
        return veld_not_found;
    };
    if (m_count <= worth_an_index) return look_through();
    if (m_index && m_index->stale && m_index->patience) {
        --m_index->patience;
        return look_through();
    }
    if (!m_index || m_index->mask - m_index->mask / 4 < m_count) {
        unsigned mask = 127;
        while (mask / 2 < m_count && mask < ~0u / 2) mask = mask * 2 + 1;
        VeldDesignSection* section = VeldDesignSection::of(this);
        std::size_t old_size = m_index ? Index::size(m_index->mask) : 0;
        void* place = section ? section->store().extend(m_index, old_size, Index::size(mask))
                              : std::realloc(m_index, Index::size(mask));
        if (!place) return look_through();
        m_index = static_cast<Index*>(place);
        m_index->mask = mask;
        m_index->stale = true;
    }
    if (m_index->stale) m_index->clear();
    for (unsigned& i = m_index->covered; i < m_count; ++i) {
        unsigned place = m_index->place(comparison.hash(at(i)));
        while (m_index->places[place & m_index->mask]) ++place;
        m_index->places[place & m_index->mask] = i + 1;
    }
    for (unsigned place = m_index->place(comparison.hash(element));; ++place) {
        unsigned found = m_index->places[place & m_index->mask];
        if (!found) return veld_not_found;
        if (comparison.same(at(found - 1), element)) return found - 1;
    }
}
