#include <veld/blank.h>
#include <veld/member_path.h>
#include <veld/store.h>

#include <algorithm>
#include <cstdlib>

// Positions of the elements by their values, in open addressing. Of equal ones the first is found first.
struct VeldAggregate::Index {
    unsigned covered;   // elements entered so far
    unsigned entries;   // places in use; an element that changed has more than one
    unsigned changed;   // position + 1 of an element that is to be entered again, or 0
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
        covered = entries = changed = 0;
        stale = false;
        std::memset(places, 0, (std::size_t{mask} + 1) * sizeof *places);
    }
    unsigned room() const { return mask - mask / 4; }
    unsigned place(std::uint64_t hash) const { return static_cast<unsigned>(hash * 0x9E3779B97F4A7C15u >> 32); }
    void enter(unsigned i, std::uint64_t hash) {
        unsigned place = this->place(hash);
        while (places[place & mask]) ++place;
        places[place & mask] = i + 1;
        ++entries;
    }
};

static unsigned lowest_bit(unsigned number) { return number & (~number + 1); }

// What stands in the place of an aggregate's elements while it has gaps. How many there are up to a place follows from
// a few sums (a Fenwick tree).
struct VeldAggregate::Thinned {
    void** elements;  // null where one was taken out
    unsigned capacity;
    unsigned end;  // places in use, with the gaps
    unsigned count;
    unsigned looked_through;  // for elements that read as null: there were none before this place
    Index* index;             // unless the aggregate has one itself

    static std::size_t size(unsigned capacity) {
        return sizeof(Thinned) + (std::size_t{capacity} + 1) * sizeof(unsigned);
    }
    unsigned* sums() { return reinterpret_cast<unsigned*>(this + 1); }

    unsigned count_before(unsigned place) {
        unsigned sum = 0;
        for (; place; place -= lowest_bit(place)) sum += sums()[place];
        return sum;
    }
    bool is_gap(unsigned place) { return !elements[place] && count_before(place + 1) == count_before(place); }
    unsigned place_of(unsigned i) {
        unsigned place = 0;
        for (unsigned step = 1u << 31; step; step /= 2)
            if (step <= end - place && sums()[place + step] <= i) i -= sums()[place += step];
        return place;
    }
    void take_out(unsigned i) {
        unsigned place = place_of(i);
        elements[place] = nullptr;
        for (++place; place <= end; place += lowest_bit(place)) --sums()[place];
        --count;
    }
    void add(void* value) {
        elements[end++] = value;
        unsigned sum = 1;
        for (unsigned step = 1; step < lowest_bit(end); step *= 2) sum += sums()[end - step];
        sums()[end] = sum;
        ++count;
    }
};

VeldAggregate::VeldAggregate(unsigned capacity) noexcept {
    if (capacity) reserve(capacity, sizeof(void*));
}

VeldAggregate::~VeldAggregate() {
    settle();
    if (m_capacity && !design_section()) std::free(m_data);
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
    if (is_thinned()) return thinned_slot(index);
    return index < m_count ? static_cast<char*>(m_data) + std::size_t{index} * recordSize() : nullptr;
}

char VeldAggregate::isObjectAllowed(VeldObject* object, unsigned index) {
    return classType()->kind() == VeldKind::objects && veld_fits(slotType(nullptr, index), object);
}

char VeldAggregate::addObject(VeldObject* object) {
    VeldTypePtr& type = slotType(nullptr, m_count);
    void* part = classType()->kind() == VeldKind::objects ? veld_value_for(type, object, design_section()) : nullptr;
    if (!part) return 0;
    classType()->aggregate_kind() == VeldAggregateKind::set ? _addIfAbsent(part, type) : _add(part, type);
    return 1;
}

bool VeldAggregate::is_set() { return classType()->aggregate_kind() == VeldAggregateKind::set; }

VeldAggregate::Index** VeldAggregate::index() noexcept {
    if (is_set()) return &static_cast<VeldSet*>(this)->m_index;
    return is_thinned() ? &thinned().index : nullptr;
}

void VeldAggregate::moved() noexcept {
    if (Index** index = this->index(); index && *index) (*index)->moved();
}

void VeldAggregate::changed(unsigned i) noexcept {
    Index** index = this->index();
    if (!index || !*index) return;
    if ((*index)->changed && (*index)->changed != i + 1) return (*index)->moved();
    (*index)->changed = i + 1;
}

VeldDataPtr VeldAggregate::data() {
    settle();
    moved();  // as far as we know
    return m_data;
}

void* VeldAggregate::extend(void* block, std::size_t old_size, std::size_t new_size) noexcept {
    VeldDesignSection* section = design_section();
    return section ? section->store().extend(block, old_size, new_size) : std::realloc(block, new_size);
}

void VeldAggregate::release(void* block) noexcept {
    if (VeldDesignSection* section = design_section())
        section->store().release(block);
    else
        std::free(block);
}

bool VeldAggregate::reserve(unsigned capacity, unsigned element_size) noexcept {
    if (capacity <= m_capacity) return true;
    void* held = m_capacity ? m_data : nullptr;
    std::size_t old_size = std::size_t{m_capacity} * element_size, new_size = std::size_t{capacity} * element_size;
    void* data = extend(held, old_size, new_size);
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

namespace {

// Where the aggregates of this thread had elements taken out or put in lately, so that walks can follow.
struct Change {
    const VeldAggregate* aggregate;
    unsigned place;
    unsigned taken_out;  // from there on; none when one was put in
};
thread_local struct {
    Change changes[256];
    std::uint8_t next;
} noted = {};  // a constant: else Windows guards each access

}  // namespace

void VeldAggregate::note_change(unsigned place, unsigned taken_out) noexcept {
    ++m_changes;
    noted.changes[noted.next++] = {this, place, taken_out};
}

bool VeldAggregate::open_gap(unsigned index, unsigned element_size) noexcept {
    settle();
    if (m_count == ~0u) return false;  // there can't be more
    if (m_count == m_capacity && !reserve(grown(m_capacity, m_count + 1), element_size)) return false;
    char* place = static_cast<char*>(m_data) + std::size_t{index} * element_size;
    if (index != m_count) {
        moved();
        std::size_t size = std::size_t{m_count - index} * element_size;
        std::memmove(place + element_size, place, size);
        if (is_noted()) VeldNotes::of(this).shift(this, place, place + size, place + element_size);
    }
    std::memset(place, 0, element_size);
    if (++m_count != index + 1) note_change(index, 0);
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
    note_change(index, 1);
    filled();
}

char VeldAggregate::size(unsigned count, int) {
    settle();
    unsigned element_size = recordSize();
    if (count > m_count) {
        if (count > m_capacity && !reserve(count, element_size)) return 0;
        int none = classType()->kind() == VeldKind::enumerations ? -1 : 0;
        std::memset(static_cast<char*>(m_data) + std::size_t{m_count} * element_size, none,
                    std::size_t{count - m_count} * element_size);
    } else if (count < m_count) {
        VeldType* type = classType().operator->();
        if (type->kind() == VeldKind::values && type->element()->kind() == VeldKind::text) drop_texts(count, m_count);
        forget_notes(count, m_count);
        moved();
        note_change(count, m_count - count);
    }
    m_count = count;
    filled();
    return 1;
}

void VeldAggregate::forget_notes(unsigned first, unsigned end) noexcept {
    if (!is_noted()) return;
    for (unsigned i = first; i < end; ++i) VeldNotes::of(this).forget(this, slotAddress(nullptr, i).address());
}

const char* VeldAggregate::noted_text(unsigned i) {
    const void* slot = slotAddress(nullptr, i).address();
    const VeldNotes::Note* note = VeldNotes::of(this).find(this, slot);
    return note && veld_is_unset(classType()->element()->kind(), slot) ? note->text : nullptr;
}

bool VeldAggregate::reach(unsigned index) noexcept {
    settle();
    if (index < m_count) {
        forget_notes(index, index + 1);
        changed(index);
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

char VeldAggregate::put_text(unsigned i, const char* text) {
    if (!reach(i)) return 0;
    veld_update_prim(this, static_cast<char**>(m_data) + i, text);
    return 1;
}

void VeldAggregate::drop_texts(unsigned first, unsigned end) noexcept {
    if (design_section()) return;
    for (unsigned i = first; i < end; ++i) std::free(static_cast<char**>(m_data)[i]);
}

void VeldAggregate::_allocateElements(unsigned capacity) { reserve(capacity, recordSize()); }

void VeldAggregate::_insert(void* value, VeldTypePtr&, unsigned index) {
    if (is_thinned() && index >= thinned().count && thinned().end < thinned().capacity) return thinned().add(value);
    settle();
    if (index > m_count) index = m_count;
    if (open_gap(index, sizeof(void*))) static_cast<void**>(m_data)[index] = value;
}

void VeldAggregate::_insert(int value, unsigned index) {
    if (index > m_count) index = m_count;
    if (open_gap(index, sizeof(int))) static_cast<int*>(m_data)[index] = value;
}

char VeldAggregate::_put(void* value, VeldTypePtr& type, unsigned index) {
    if (value && is_set() && find_equal(value, type) != veld_not_found) return 1;
    if (!reach(index)) return 0;
    static_cast<void**>(m_data)[index] = value;
    return 1;
}

char VeldAggregate::_put(int value, unsigned index) {
    if (value != -1 && is_set() && _find(value) != veld_not_found) return 1;
    if (!reach(index)) return 0;
    static_cast<int*>(m_data)[index] = value;
    return 1;
}

void VeldAggregate::_add(void* value, VeldTypePtr& type) { _insert(value, type, count()); }

void VeldAggregate::_addIfAbsent(void* value, VeldTypePtr& type) {
    if ((value ? find_equal(value, type) : _find(value, type)) == veld_not_found) _add(value, type);
}

// The object that the select at the address holds, however deep; itself when it holds none.
static const VeldObject* held_at(const void* element) {
    VeldObject* object = *static_cast<VeldObject* const*>(element);
    while (veld_is_object(object) && object->classType()->kind() == VeldKind::select) {
        VeldObject* held = object->objectAt(0);
        if (!held) break;
        object = held;
    }
    return object;
}

static std::uint64_t hash_of(const void* address) { return reinterpret_cast<std::uintptr_t>(address) >> 3; }

unsigned VeldAggregate::find_equal(const void* value, VeldTypePtr& type) {
    if (is_noted()) VeldNotes::of(this).resolve(this);
    if (is_set() && type->kind() == VeldKind::select)
        return search(&value, {sizeof value, [](const void* element) { return hash_of(held_at(element)); },
                               [](const void* a, const void* b) { return held_at(a) == held_at(b); }});
    return search(&value,
                  {sizeof value, [](const void* element) { return hash_of(*static_cast<void* const*>(element)); },
                   [](const void* a, const void* b) { return std::memcmp(a, b, sizeof(void*)) == 0; }});
}

unsigned VeldAggregate::_find(const void* value, VeldTypePtr& type) {
    void** elements = is_thinned() ? thinned().elements : static_cast<void**>(m_data);
    unsigned end = is_thinned() ? thinned().end : m_count;
    auto find = [&](unsigned from, auto fits) {
        while (from < end && !fits(from)) ++from;
        return from;
    };
    auto position = [&](unsigned place) {
        return place == end ? veld_not_found : is_thinned() ? thinned().count_before(place) : place;
    };
    if (value) {
        unsigned found = find_equal(value, type);
        if (found != veld_not_found || !is_set() || type->kind() != VeldKind::select) return found;
        // A select may hold something else than when the set's index heard of it.
        return position(find(0, [&](unsigned i) { return elements[i] == value; }));
    }
    if (is_noted()) VeldNotes::of(this).resolve(this);
    // What reads as null is found as null, so that all that a list shows can be taken out.
    auto reads_null = [&](unsigned i) {
        return !veld_is_object(elements[i]) && !(is_thinned() && thinned().is_gap(i));
    };
    unsigned looked_through = is_thinned() ? thinned().looked_through : 0;
    unsigned place = find(looked_through, reads_null);
    if (place == end && looked_through) place = find(0, reads_null);  // some may have been deleted since
    if (is_thinned()) thinned().looked_through = place;
    return position(place);
}

void VeldAggregate::_remove(const void* value, VeldTypePtr& type) {
    unsigned i = _find(value, type);
    if (i == veld_not_found) return;
    if (!is_thinned() && !thin()) return close_gap(i, sizeof(void*));
    if (is_noted()) VeldNotes::of(this).forget(this, thinned_slot(i));
    thinned().take_out(i);
    note_change(i, 1);
    filled();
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
    return veld_access_object(this, slot) != nullptr;
}

VeldSet::~VeldSet() {
    settle();
    if (m_index) release(m_index);
}

unsigned VeldAggregate::search(const void* element, const Comparison& comparison) {
    constexpr unsigned worth_an_index = 32;
    auto* elements = static_cast<const char*>(is_thinned() ? thinned().elements : m_data);
    unsigned end = is_thinned() ? thinned().end : m_count;
    auto at = [&](unsigned i) { return elements + std::size_t{i} * comparison.element_size; };
    auto position = [&](unsigned place) { return is_thinned() ? thinned().count_before(place) : place; };
    auto look_through = [&] {
        for (unsigned i = 0; i < end; ++i)
            if (comparison.same(at(i), element)) return position(i);
        return veld_not_found;
    };
    Index** own = index();
    if (!own || end <= worth_an_index) return look_through();
    Index*& index = *own;
    if (index && index->stale && index->patience) {
        --index->patience;
        return look_through();
    }
    if (!index || index->room() < index->entries + (end - index->covered) + 1) {
        unsigned mask = index ? index->mask : 127;
        while (mask / 2 < end && mask < ~0u / 2) mask = mask * 2 + 1;
        if (!index || mask != index->mask) {
            bool first = !index;
            void* place = extend(index, index ? Index::size(index->mask) : 0, Index::size(mask));
            if (!place) return look_through();
            index = static_cast<Index*>(place);
            index->mask = mask;
            if (first) {
                index->stale = false;
                index->moved();
                return look_through();
            }
        }
        index->stale = true;
    }
    if (index->stale) index->clear();
    if (unsigned changed = index->changed; changed && changed <= index->covered)
        index->enter(changed - 1, comparison.hash(at(changed - 1)));
    index->changed = 0;
    for (unsigned& i = index->covered; i < end; ++i) index->enter(i, comparison.hash(at(i)));
    for (unsigned place = index->place(comparison.hash(element));; ++place) {
        unsigned found = index->places[place & index->mask];
        if (!found) return veld_not_found;
        if (comparison.same(at(found - 1), element)) return position(found - 1);
    }
}

unsigned VeldAggregate::thinned_size() const noexcept { return thinned().count; }

void** VeldAggregate::thinned_slot(unsigned i) noexcept {
    return is_thinned() && i < thinned().count ? thinned().elements + thinned().place_of(i) : nullptr;
}

bool VeldAggregate::thin() noexcept {
    constexpr unsigned worth_it = 16384;  // below, moving the others up is no more work
    if (m_count < worth_it) return false;
    void* place = extend(nullptr, 0, Thinned::size(m_capacity));
    if (!place) return false;
    auto* thinned = new (place) Thinned{static_cast<void**>(m_data), m_capacity, m_count, m_count, 0, nullptr};
    for (unsigned i = 1; i <= m_count; ++i) thinned->sums()[i] = lowest_bit(i);
    m_data = thinned;
    m_count = m_capacity = 0;
    m_flags |= flag_thinned;
    return true;
}

void VeldAggregate::move_together() noexcept {
    Thinned& thinned = this->thinned();
    void** elements = thinned.elements;
    unsigned count = 0;
    for (unsigned i = 0; i < thinned.end; ++i) {
        if (thinned.is_gap(i)) continue;
        if (is_noted() && count != i) {
            auto* place = reinterpret_cast<char*>(elements + i);
            VeldNotes::of(this).shift(this, place, place + sizeof(void*), reinterpret_cast<char*>(elements + count));
        }
        elements[count++] = elements[i];
    }
    m_data = elements;
    m_count = count;
    m_capacity = thinned.capacity;
    m_flags &= static_cast<std::uint8_t>(~flag_thinned);
    if (thinned.index) release(thinned.index);
    release(&thinned);
    moved();
}

VeldAggregate::Walk VeldAggregate::arrive_after_changes(Walk walk, const void* before) noexcept {
    unsigned next = walk.at, end = next + walk.left;
    unsigned to_find = static_cast<std::uint16_t>(changes() - walk.changes), back = 0;
    while (to_find && back < std::size(noted.changes))
        if (noted.changes[static_cast<std::uint8_t>(noted.next - ++back)].aggregate == this) --to_find;
    // Where more has changed than is noted, this one was taken out and others behind it,
    if (to_find) --next;
    end -= std::min(end, to_find);
    for (; back; --back) {
        const Change& change = noted.changes[static_cast<std::uint8_t>(noted.next - back)];
        if (change.aggregate != this) continue;
        auto follow = [&change](unsigned& place) {
            if (place > change.place) place -= std::min(change.taken_out, place - change.place);
        };
        follow(next);
        follow(end);
        if (change.taken_out || change.place > next) continue;
        ++next;
        ++end;
    }
    // unless it still stands near its place.
    bool is_known = before && reinterpret_cast<std::uintptr_t>(before) != veld_unresolved;
    for (unsigned away = 0; to_find && is_known && away <= to_find; ++away) {
        auto is_at = [&](unsigned i) { return i < count() && *slot(i) == before; };
        if (is_at(next + away)) {
            next += away + 1;
            end += 2 * away;  // so many were put in
        } else if (is_at(next - away)) {
            next -= away - 1;
        } else {
            continue;
        }
        break;
    }
    end = std::min(end, count());
    return {next, next < end ? end - next : 0, changes()};
}
