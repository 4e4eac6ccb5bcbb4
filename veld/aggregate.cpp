#include <veld/blank.h>
#include <veld/member_path.h>
#include <veld/store.h>

#include <algorithm>
#include <cstdlib>
#include <unordered_set>
#include <utility>

// Its address stands in a gap and reads as that of a deleted object.
static void* gap = nullptr;

// Finds elements by their addresses, in open addressing. Of equal ones the first is found first.
struct VeldAggregate::Index {
    unsigned covered;    // elements entered so far; none after some have moved
    unsigned patience;   // searches still worth doing without it then
    unsigned changes;    // VeldUnion::changes when the first was entered
    unsigned room;       // for so many more elements, or those that replace others
    VeldType* selects;   // their type in a set of selects, which has a second table, of the objects in them
    unsigned mask;       // of places in a table
    unsigned places[1];  // of elements + 1, or 0

    static std::size_t size(unsigned mask, bool of_selects) {
        return sizeof(Index) + ((std::size_t{mask} + 1) << of_selects) * sizeof(unsigned);
    }
    unsigned* objects() { return places + mask + 1; }
    void moved() {
        if (covered) patience = 32;
        covered = 0;
    }

    static unsigned hash(const void* address) {
        return static_cast<unsigned>((reinterpret_cast<std::uintptr_t>(address) >> 3) * 0x9E3779B97F4A7C15u >> 32);
    }
    template <class Fits> unsigned find(const unsigned* table, const void* address, void** elements, Fits fits) const {
        for (unsigned i = hash(address); unsigned place = table[i & mask]; ++i)
            if (fits(elements[place - 1])) return place - 1;
        return veld_not_found;
    }
    // These are false when there is no room, or when too many are in the way: the same one again and again.
    bool enter(unsigned* table, const void* address, unsigned place) {
        unsigned i = hash(address), too_far = i + 1000;
        while (table[i & mask])
            if (++i == too_far) return false;
        table[i & mask] = place + 1;
        return true;
    }
    bool enter(void* element, unsigned place) {
        if (!element || element == &gap) return true;  // nobody looks for them
        if (!room) return false;
        --room;
        // A select is found by its object, and by itself when that is gone.
        void* object = selects ? object_in(element, selects, true) : nullptr;
        return enter(places, element, place) && (!object || enter(objects(), object, place));
    }
    bool enter_up_to(unsigned end, void** elements) {
        unsigned i = covered;
        while (i < end && enter(elements[i], i)) ++i;
        covered = i;
        return i == end;
    }

    // The object in a select of that type, with however many selects around it; null when there is none.
    static VeldObject* object_in(void* outermost, VeldType* type, bool is_entered) {
        auto* select = static_cast<VeldUnion*>(outermost);
        while (veld_is_object(select)) {
            if (is_entered) select->m_flags |= flag_indexed;
            if (select->m_member >= type->variables().size()) break;
            type = type->variables()[select->m_member].type->operator->();
            if (type->kind() < VeldKind::object) break;  // a value
            void* held = veld_reference(select, select->m_value.pointer);
            if (held && type->kind() != VeldKind::select) return type->address()(held);
            select = static_cast<VeldUnion*>(held);
        }
        return nullptr;
    }
};

static unsigned lowest_bit(unsigned number) { return number & (~number + 1); }

// Beside the elements of an aggregate with gaps. How many there are up to a place follows from a few sums (a Fenwick
// tree), in which those still to be added are there already.
struct VeldAggregate::Thinned {
    unsigned capacity;
    unsigned end;             // places in use, with the gaps
    unsigned looks;           // at single elements since the last was taken out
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
    unsigned place_of(unsigned i) {
        unsigned place = 0;
        for (unsigned step = 1u << 31; step; step /= 2)
            if (step <= capacity - place && sums()[place + step] <= i) i -= sums()[place += step];
        return place;
    }
    void remove(unsigned place) {
        for (++place; place <= capacity; place += lowest_bit(place)) --sums()[place];
        looks = 0;
    }
};

// What an aggregate outside all designs has itself. It stands before the elements.
struct VeldAggregate::Own {
    std::vector<VeldChange> changes;
    std::unordered_set<char*> texts;  // that were elements

    ~Own() {
        for (char* text : texts) std::free(text);
    }
};

VeldAggregate::VeldAggregate(unsigned capacity) noexcept {
    if (capacity) reserve(capacity, sizeof(void*));
}

VeldAggregate::~VeldAggregate() {
    settle();
    if (!m_capacity || design_section()) return;
    delete static_cast<Own**>(m_data)[-1];
    release(m_data);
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
    settle();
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

VeldAggregate::Index** VeldAggregate::index(bool is_set) noexcept {
    if (is_set) return &static_cast<VeldSet*>(this)->m_index;
    return is_thinned() ? &thinned().index : nullptr;
}

void VeldAggregate::moved() noexcept {
    if (Index** index = this->index(is_set()); index && *index) (*index)->moved();
}

VeldDataPtr VeldAggregate::data() {
    settle();
    moved();  // as far as we know
    return m_data;
}

// Outside designs each block has room for a pointer before it: see Own.
void* VeldAggregate::extend(void* block, std::size_t old_size, std::size_t new_size) noexcept {
    if (VeldDesignSection* section = design_section()) return section->store().extend(block, old_size, new_size);
    void* before = block ? static_cast<void**>(block) - 1 : nullptr;
    auto** place = static_cast<void**>(std::realloc(before, sizeof(void*) + new_size));
    if (place && !block) *place = nullptr;
    return place ? place + 1 : nullptr;
}

void VeldAggregate::release(void* block) noexcept {
    VeldDesignSection* section = design_section();
    section ? section->store().release(block) : std::free(static_cast<void**>(block) - 1);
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

// Iterators are not registered: they may be copied, left and outlive their aggregates, and cost nothing where nothing
// changes. Instead they look up here what has changed since they moved last. Each design has a list, and so has each
// aggregate outside. It goes back a quarter of a million changes of aggregates that iterators may stand in. That is
// exact; an iterator that missed more, or 65,536 of its own aggregate's, may leave out elements or meet some again.
std::vector<VeldChange>& VeldAggregate::noted_changes() {
    VeldDesignSection* section = design_section();
    return section ? section->store().changes() : own().changes;
}

VeldAggregate::Own& VeldAggregate::own() {
    Own*& own = static_cast<Own**>(m_data)[-1];
    if (!own) own = new Own;
    return *own;
}

void VeldAggregate::note_change(unsigned place, unsigned taken_out, std::uint64_t value) noexcept {
    constexpr std::size_t most = std::size_t{1} << 19;
    ++m_changes;
    if (!(m_flags & flag_walked)) return;
    try {
        std::vector<VeldChange>& changes = noted_changes();
        if (changes.size() == most) changes.erase(changes.begin(), changes.begin() + most / 2);
        changes.push_back({this, place, taken_out, value});
    } catch (const std::bad_alloc&) {  // to iterators it is one change too many
    }
}

VeldAggregate::Walk VeldAggregate::catch_up(Walk walk, std::uint64_t state, bool is_at_element) noexcept {
    auto missed = static_cast<std::uint16_t>(m_changes - (state >> 48));
    if (!missed) return walk;
    const std::vector<VeldChange>& noted = noted_changes();
    auto first = noted.end();
    while (missed && first != noted.begin())
        if ((--first)->aggregate == this) --missed;
    for (auto change = first; change != noted.end(); ++change) {
        if (change->aggregate != this) continue;
        if (change->taken_out && change->place == walk.at) is_at_element = false;
        std::size_t behind = std::size_t{change->place} + change->taken_out;
        for (std::size_t* place : {&walk.at, &walk.end})
            if (*place >= change->place)
                *place = change->taken_out ? std::max(*place, behind) - change->taken_out : *place + 1;
    }
    walk.end = std::min<std::size_t>(walk.end, m_count);
    if (is_at_element && walk.at < walk.end) {
        // Who takes out the value that an iterator is at means that element, though the first of its like goes. That
        // one was before it, so this follows the element back.
        std::uint64_t value = value_at(static_cast<unsigned>(walk.at));
        std::size_t at = walk.at;
        for (auto change = noted.end(); change != first;) {
            if ((--change)->aggregate != this || change->place > at) continue;
            if (change->value == value) {
                ++walk.at;
                break;
            }
            at = change->taken_out ? at + change->taken_out : at - 1;
        }
    }
    walk.at = std::min<std::size_t>(walk.at, m_count);
    return walk;
}

std::uint64_t VeldAggregate::value_at(unsigned i) noexcept {
    if (classType()->kind() == VeldKind::objects) return reinterpret_cast<std::uintptr_t>(other_element(i));
    std::uint64_t value = 0;
    std::memcpy(&value, slotAddress(nullptr, i).address(), recordSize());
    return value;
}

bool VeldAggregate::make_room(unsigned index, unsigned element_size) noexcept {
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

void VeldAggregate::take_out(unsigned index, unsigned element_size, const void* value) noexcept {
    moved();
    char* place = static_cast<char*>(m_data) + std::size_t{index} * element_size;
    --m_count;
    std::size_t size = std::size_t{m_count - index} * element_size;
    std::memmove(place, place + element_size, size);
    std::memset(place + size, 0, element_size);  // an iterator may look there
    if (is_noted()) {
        VeldNotes::of(this).forget(this, place);
        VeldNotes::of(this).shift(this, place + element_size, place + element_size + size, place);
    }
    std::uint64_t bits = 0;
    std::memcpy(&bits, value, element_size);
    note_change(index, 1, bits);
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
        std::memset(static_cast<char*>(m_data) + std::size_t{count} * element_size, 0,
                    std::size_t{m_count - count} * element_size);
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
    char*& slot = static_cast<char**>(m_data)[i];
    if (text && slot && std::strcmp(text, slot) == 0) return 1;
    char* copy = nullptr;
    veld_update_prim(this, &copy, text);
    if (text && !copy) return 0;
    if (slot) drop_texts(i, i + 1);
    slot = copy;
    return 1;
}

void VeldAggregate::drop_texts(unsigned first, unsigned end) noexcept {
    if (first == end || design_section()) return;
    char** texts = static_cast<char**>(m_data);
    if (!(m_flags & flag_walked)) {
        std::for_each(texts + first, texts + end, std::free);
        return;
    }
    try {
        std::unordered_set<char*>& gone = own().texts;
        gone.insert(texts + first, texts + end);
        // An algorithm such as std::remove_if may have left one in two places. Finding out takes a look at all
        // elements, so it waits until as many texts are gone.
        if (gone.size() < m_count) return;
        for (unsigned i = 0; i < m_count; ++i)
            if (i < first || i >= end) gone.erase(texts[i]);
        for (char* text : std::exchange(gone, {})) std::free(text);
    } catch (const std::bad_alloc&) {  // nobody remembers these texts: they stay
    }
}

void VeldAggregate::_allocateElements(unsigned capacity) { reserve(capacity, recordSize()); }

void VeldAggregate::_insert(void* value, VeldTypePtr&, unsigned index) {
    if (index > m_count) index = m_count;
    if (is_thinned() && index == m_count && thinned().end < m_capacity) {
        static_cast<void**>(m_data)[thinned().end++] = value;
        ++m_count;
    } else if (make_room(index, sizeof(void*))) {
        static_cast<void**>(m_data)[index] = value;
    }
}

void VeldAggregate::_insert(int value, unsigned index) {
    if (index > m_count) index = m_count;
    if (make_room(index, sizeof(int))) static_cast<int*>(m_data)[index] = value;
}

char VeldAggregate::_put(void* value, VeldTypePtr& type, unsigned index) {
    if (value && is_set() && place_of(value, type) != veld_not_found) return 1;
    if (!reach(index)) return 0;
    static_cast<void**>(m_data)[index] = value;
    if (Index* known = is_set() ? *this->index(true) : nullptr; known && index < known->covered)
        if (!known->enter(value, index)) known->covered = 0;
    return 1;
}

char VeldAggregate::_put(int value, unsigned index) {
    if (value != -1 && is_set() && _find(value) != veld_not_found) return 1;
    if (!reach(index)) return 0;
    static_cast<int*>(m_data)[index] = value;
    return 1;
}

void VeldAggregate::_add(void* value, VeldTypePtr& type) { _insert(value, type, m_count); }

void VeldAggregate::_addIfAbsent(void* value, VeldTypePtr& type) {
    if (place_of(value, type) == veld_not_found) _add(value, type);
}

VeldAggregate::Index* VeldAggregate::build(Index*& index, VeldType* selects) {
    if (index && !index->covered && index->patience) {
        --index->patience;
        return nullptr;
    }
    unsigned end = places(), mask = 127;
    while (mask / 2 < end && mask < ~0u / 2) mask = mask * 2 + 1;
    if (!index || mask > index->mask) {
        std::size_t old_size = index ? Index::size(index->mask, selects) : 0;
        void* place = extend(index, old_size, Index::size(mask, selects));
        if (!place) return nullptr;
        index = static_cast<Index*>(place);
        index->mask = mask;
    }
    index->covered = 0;
    index->room = index->mask - index->mask / 4;
    index->changes = VeldUnion::changes;
    index->selects = selects;
    std::memset(index->places, 0, Index::size(index->mask, selects) - sizeof(Index));
    if (index->enter_up_to(end, static_cast<void**>(m_data))) return index;
    index->covered = 0;
    index->patience = end;
    return nullptr;
}

template <class Fits> static unsigned look_through(void** elements, unsigned end, Fits fits) {
    void** found = std::find_if(elements, elements + end, fits);
    return found == elements + end ? veld_not_found : static_cast<unsigned>(found - elements);
}

unsigned VeldAggregate::place_of(const void* value, VeldTypePtr& type) {
    constexpr unsigned worth_an_index = 32;
    if (is_noted()) VeldNotes::of(this).resolve(this);
    if (!value) return place_of_null();
    void** elements = static_cast<void**>(m_data);
    unsigned end = places();
    bool is_set = this->is_set();
    VeldType* selects = is_set && type->kind() == VeldKind::select ? type.operator->() : nullptr;
    Index** slot = end > worth_an_index ? this->index(is_set) : nullptr;
    Index* index = slot ? *slot : nullptr;
    if (slot && !(index && index->covered && index->enter_up_to(end, elements))) index = build(*slot, selects);
    if (VeldObject* object = selects ? Index::object_in(const_cast<void*>(value), selects, false) : nullptr)
        return place_of_object(object, value, selects, index);
    auto is_it = [=](void* element) { return element == value; };
    return index ? index->find(index->places, value, elements, is_it) : look_through(elements, end, is_it);
}

unsigned VeldAggregate::place_of_object(VeldObject* object, const void* select, VeldType* type, Index* index) {
    void** elements = static_cast<void**>(m_data);
    auto holds_it = [=](void* element) { return Index::object_in(element, type, false) == object; };
    if (index) {
        unsigned place = index->find(index->objects(), object, elements, holds_it);
        if (place != veld_not_found || index->changes == VeldUnion::changes || !(object->m_flags & flag_indexed))
            return place;
        // Selects got other objects since, and one of them got this.
        place = index->find(index->places, select, elements, [=](void* element) { return element == select; });
        if (place != veld_not_found) return place;
        index->moved();
    }
    return look_through(elements, places(), holds_it);
}

// What reads as null is found as null, so that all that a list shows can be taken out.
unsigned VeldAggregate::place_of_null() {
    auto first_null = [elements = static_cast<void**>(m_data), end = places()](unsigned from) {
        while (from < end && (veld_is_object(elements[from]) || elements[from] == &gap)) ++from;
        return from < end ? from : veld_not_found;
    };
    if (!is_thinned()) return first_null(0);
    unsigned place = first_null(thinned().looked_through);
    if (place == veld_not_found) place = first_null(0);  // some may have been deleted since
    thinned().looked_through = std::min(place, thinned().end);
    return place;
}

unsigned VeldAggregate::_find(const void* value, VeldTypePtr& type) {
    unsigned place = place_of(value, type);
    return place == veld_not_found || !is_thinned() ? place : thinned().count_before(place);
}

void VeldAggregate::_remove(const void* value, VeldTypePtr& type) {
    unsigned place = place_of(value, type);
    if (place == veld_not_found) return;
    if (!is_thinned() && !thin()) return take_out(place, sizeof(void*), &value);
    static_cast<void**>(m_data)[place] = &gap;
    note_change(thinned().count_before(place), 1, reinterpret_cast<std::uintptr_t>(value));
    thinned().remove(place);
    --m_count;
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
    if (i != veld_not_found) take_out(i, sizeof(int), &value);
}

char VeldAggregate::_resolveExternal(void* slot, VeldAttribute*, unsigned) {
    return veld_access_object(this, slot) != nullptr;
}

VeldSet::~VeldSet() {
    if (m_index) release(m_index);
}

unsigned VeldAggregate::places() const noexcept { return is_thinned() ? thinned().end : m_count; }

void* VeldAggregate::other_element(unsigned i) {
    constexpr unsigned share = 64;  // of the elements: looking at so many takes as long as moving all together
    if (i >= m_count) return nullptr;
    if (is_thinned() && ++thinned().looks > m_count / share) move_together();
    void** slot = static_cast<void**>(m_data) + (is_thinned() ? thinned().place_of(i) : i);
    if (reinterpret_cast<std::uintptr_t>(*slot) == veld_unresolved && !_resolveExternal(slot, nullptr, i))
        return nullptr;
    return veld_is_object(*slot) ? *slot : nullptr;
}

bool VeldAggregate::thin() noexcept {
    // Below this size moving the others up is no more work, and neither is it for a few.
    constexpr unsigned worth_it = 16384, few = 8;
    if (m_count < worth_it || is_noted() || m_changes % few != few - 1 || !reserve(m_count + 1, sizeof(void*)))
        return false;
    void* place = extend(nullptr, 0, Thinned::size(m_capacity));
    if (!place) return false;
    auto* thinned = new (place) Thinned{m_capacity - 1, m_count, 0, 0, nullptr};
    for (unsigned i = 1; i < m_capacity; ++i) thinned->sums()[i] = lowest_bit(i);
    static_cast<void**>(m_data)[--m_capacity] = thinned;
    m_flags |= flag_thinned;
    return true;
}

void VeldAggregate::move_together() noexcept {
    Thinned& thinned = this->thinned();
    void **elements = static_cast<void**>(m_data), **end = elements + thinned.end;
    std::fill(std::remove(elements, end, &gap), end, nullptr);
    if (thinned.index) release(thinned.index);
    release(&thinned);
    ++m_capacity;
    m_flags &= static_cast<std::uint8_t>(~flag_thinned);
    moved();
}
