#include <veld/store.h>

#include <cstdlib>

// Sets of objects keep an index.
static VeldPtrSet* indexed_set(VeldAggregate* aggregate) {
    VeldType* type = aggregate->classType().operator->();
    bool set = type->kind() == VeldKind::objects && type->aggregate_kind() == VeldAggregateKind::set;
    return set ? static_cast<VeldPtrSet*>(aggregate) : nullptr;
}

VeldAggregate::VeldAggregate(unsigned capacity) noexcept {
    if (capacity) reserve(capacity, sizeof(void*));
}

VeldAggregate::~VeldAggregate() {
    if (m_capacity && !VeldDesignSection::of(this)) std::free(m_data);
}

VeldTypePtr& VeldAggregate::classType() { return veldtype_VeldAggregate; }

unsigned VeldAggregate::recordSize() {
    switch (classType()->kind()) {
        case VeldKind::values: return slotType(nullptr, 0)->size();
        case VeldKind::enumerations: return sizeof(int);
        default: return sizeof(void*);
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

bool VeldAggregate::reserve(unsigned capacity, unsigned element_size) noexcept {
    if (capacity <= m_capacity) return true;
    // References still to be resolved are remembered by their place, so they are resolved before it changes.
    if (is_noted())
        for (unsigned i = 0; i < m_count; ++i) {
            void* slot = static_cast<char*>(m_data) + std::size_t{i} * element_size;
            if (element_size == sizeof(void*) && *static_cast<std::uintptr_t*>(slot) == veld_unresolved)
                veld_access_object(this, slot);
        }
    void* held = m_capacity ? m_data : nullptr;
    std::size_t old_size = std::size_t{m_capacity} * element_size, new_size = std::size_t{capacity} * element_size;
    VeldDesignSection* section = VeldDesignSection::of(this);
    void* data = section ? section->store().extend(held, old_size, new_size) : std::realloc(held, new_size);
    if (!data) return false;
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
    if (index != m_count) std::memmove(place + element_size, place, std::size_t{m_count - index} * element_size);
    std::memset(place, 0, element_size);
    ++m_count;
    filled();
    return true;
}

void VeldAggregate::close_gap(unsigned index, unsigned element_size) noexcept {
    char* place = static_cast<char*>(m_data) + std::size_t{index} * element_size;
    --m_count;
    std::memmove(place, place + element_size, std::size_t{m_count - index} * element_size);
    filled();
}

char VeldAggregate::size(unsigned count, int) {
    unsigned element_size = recordSize();
    if (count > m_count) {
        if (count > m_capacity && !reserve(count, element_size)) return 0;
        int none = classType()->kind() == VeldKind::enumerations ? -1 : 0;
        std::memset(static_cast<char*>(m_data) + std::size_t{m_count} * element_size, none,
                    std::size_t{count - m_count} * element_size);
    } else if (auto* set = indexed_set(this)) {
        set->elements_moved();
    }
    m_count = count;
    filled();
    return 1;
}

bool VeldAggregate::reach(unsigned index) noexcept {
    if (index < m_count) {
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

void VeldAggregate::insert_pointer(void* value, unsigned index) noexcept {
    if (index > m_count) index = m_count;
    if (open_gap(index, sizeof(void*))) static_cast<void**>(m_data)[index] = value;
}

void VeldAggregate::put_pointer(void* value, unsigned index) noexcept {
    if (reach(index)) static_cast<void**>(m_data)[index] = value;
}

void VeldAggregate::put_enumerator(int value, unsigned index) noexcept {
    if (reach(index)) static_cast<int*>(m_data)[index] = value;
}

void VeldAggregate::_add(void* value, VeldTypePtr&) { insert_pointer(value, m_count); }

void VeldAggregate::_addIfAbsent(void* value, VeldTypePtr& type) {
    if (_find(value, type) == veld_not_found) _add(value, type);
}

unsigned VeldAggregate::_find(const void* value, VeldTypePtr&) {
    constexpr unsigned worth_an_index = 32;
    if (m_count > worth_an_index)
        if (auto* set = indexed_set(this)) return set->find(value);
    void** elements = static_cast<void**>(m_data);
    for (unsigned i = 0; i < m_count; ++i)
        if (elements[i] == value) return i;
    return veld_not_found;
}

void VeldAggregate::_remove(const void* value, VeldTypePtr& type) {
    unsigned i = _find(value, type);
    if (i == veld_not_found) return;
    close_gap(i, sizeof(void*));
    if (auto* set = indexed_set(this)) set->elements_moved();
}

void VeldAggregate::_add(int value) {
    if (open_gap(m_count, sizeof(int))) static_cast<int*>(m_data)[m_count - 1] = value;
}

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
    return veld_access_object(this, slot) != nullptr;
}

// Positions of the elements by their address, in open addressing.
struct VeldPtrSet::Index {
    unsigned covered;  // elements entered so far
    unsigned mask;
    unsigned places[1];  // position + 1, or 0

    static std::size_t size(unsigned mask) { return sizeof(Index) + std::size_t{mask} * sizeof(unsigned); }
    void clear() {
        covered = 0;
        std::memset(places, 0, (std::size_t{mask} + 1) * sizeof *places);
    }
    static unsigned hash(const void* value) {
        return static_cast<unsigned>((reinterpret_cast<std::uintptr_t>(value) >> 3) * 0x9E3779B97F4A7C15u >> 32);
    }
};

VeldPtrSet::~VeldPtrSet() {
    if (m_index && !VeldDesignSection::of(this)) std::free(m_index);
}

void VeldPtrSet::elements_moved() noexcept {
    if (m_index) m_index->clear();
}

unsigned VeldPtrSet::find(const void* value) {
    void** elements = static_cast<void**>(m_data);
    if (!m_index || m_index->mask - m_index->mask / 4 < m_count) {
        unsigned mask = 127;
        while (mask / 2 < m_count && mask < ~0u / 2) mask = mask * 2 + 1;
        VeldDesignSection* section = VeldDesignSection::of(this);
        std::size_t old_size = m_index ? Index::size(m_index->mask) : 0;
        void* place = section ? section->store().extend(m_index, old_size, Index::size(mask))
                              : std::realloc(m_index, Index::size(mask));
        if (place) {
            m_index = static_cast<Index*>(place);
            m_index->mask = mask;
            m_index->clear();
        }
    }
    if (!m_index || m_index->mask < m_count) {  // no memory for it
        for (unsigned i = 0; i < m_count; ++i)
            if (elements[i] == value) return i;
        return veld_not_found;
    }
    for (unsigned& i = m_index->covered; i < m_count; ++i) {
        unsigned place = Index::hash(elements[i]);
        while (m_index->places[place & m_index->mask]) ++place;
        m_index->places[place & m_index->mask] = i + 1;
    }
    for (unsigned place = Index::hash(value); unsigned found = m_index->places[place & m_index->mask]; ++place)
        if (elements[found - 1] == value) return found - 1;
    return veld_not_found;
}

void VeldPtrList::_allocateElements(unsigned capacity) { reserve(capacity, sizeof(void*)); }
void VeldPtrSet::_allocateElements(unsigned capacity) { reserve(capacity, sizeof(void*)); }
void VeldPtrBag::_allocateElements(unsigned capacity) { reserve(capacity, sizeof(void*)); }
void VeldPtrArray::_allocateElements(unsigned capacity) { reserve(capacity, sizeof(void*)); }
void VeldEnumList::_allocateElements(unsigned capacity) { reserve(capacity, sizeof(int)); }
void VeldEnumSet::_allocateElements(unsigned capacity) { reserve(capacity, sizeof(int)); }

void VeldPtrList::_put(void* value, VeldTypePtr&, unsigned index) { put_pointer(value, index); }
void VeldPtrBag::_put(void* value, VeldTypePtr&, unsigned index) { put_pointer(value, index); }
void VeldPtrArray::_put(void* value, VeldTypePtr&, unsigned index) { put_pointer(value, index); }
void VeldPtrList::_insert(void* value, VeldTypePtr&, unsigned index) { insert_pointer(value, index); }
void VeldEnumList::_put(int value, unsigned index) { put_enumerator(value, index); }
void VeldEnumSet::_put(int value, unsigned index) { put_enumerator(value, index); }

void VeldPtrSet::_put(void* value, VeldTypePtr&, unsigned index) {
    elements_moved();
    put_pointer(value, index);
}

void VeldEnumList::_insert(int value, unsigned index) {
    if (index > m_count) index = m_count;
    if (open_gap(index, sizeof(int))) static_cast<int*>(m_data)[index] = value;
}
