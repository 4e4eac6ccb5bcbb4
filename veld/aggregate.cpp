/*
 * Keeps the elements of lists and sets in one growable block, inside a design or outside. Storing,
 * inserting and resizing go through reserve, make_room and reach, which hold block, count and
 * notes in step. Large aggregates of pointers may leave gaps when elements are removed, so a place
 * in the block is then not the index of an element, and code must translate it or close the gaps
 * first. Changes are counted, and logged while flag_walked is set, so that catch_up can correct
 * the position of an iterator.
 */
#include <veld/blank.h>
#include <veld/member_path.h>
#include <veld/store.h>

#include <algorithm>
#include <cstdlib>
#include <unordered_set>
#include <utility>

// What an aggregate outside all designs has itself. It stands before the elements.
struct VeldAggregate::Own {
    VeldChangeLog changes;
    VeldLargeAggregate large;
    std::unordered_set<char*> texts;  // that were elements

    ~Own() {
        for (char* text : texts) std::free(text);
    }
};

VeldAggregate::VeldAggregate(unsigned capacity) noexcept {
    m_number = large_number;
    // The class of the finished object isn't known yet in a base constructor, so room is taken for
    // pointers. Elements of the size of an int just get some to spare.
    if (capacity) reserve(capacity, sizeof(void*));
}

VeldAggregate::~VeldAggregate() {
    VeldDesignSection* section = design_section();
    // Drops the section's entry for this address. The block of an aggregate in a design is not
    // freed here.
    if (section) section->store().large().erase(this);
    if (section || !m_capacity) return;
    // The block really starts one pointer earlier, where Own is kept. Without capacity there is no
    // block, hence the return above.
    void** data = static_cast<void**>(m_data) - 1;
    delete static_cast<Own*>(*data);
    std::free(data);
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
    // The address is worked out from the index alone, which holds only when the elements lie
    // without gaps.
    close_gaps();
    return index < m_count ? static_cast<char*>(m_data) + std::size_t{index} * recordSize() : nullptr;
}

char VeldAggregate::isObjectAllowed(VeldObject* object, unsigned index) {
    return classType()->kind() == VeldKind::objects && veld_fits(slotType(nullptr, index), object);
}

char VeldAggregate::addObject(VeldObject* object) {
    VeldTypePtr& type = slotType(nullptr, m_count);
    void* part = classType()->kind() == VeldKind::objects ? veld_value_for(type, object, design_section()) : nullptr;
    if (!part) return 0;
    // A set that already has the object stays as it is, and the answer is still 1. Zero means that
    // the object doesn't fit.
    classType()->aggregate_kind() == VeldAggregateKind::set ? _addIfAbsent(part, type) : _add(part, type);
    return 1;
}

bool VeldAggregate::is_set() { return classType()->aggregate_kind() == VeldAggregateKind::set; }

// Makes Own at the first request. It reads the word before the elements, so it may be called only
// outside designs and once a block exists. Null means that there was no memory.
VeldAggregate::Own* VeldAggregate::own() noexcept {
    Own*& own = static_cast<Own**>(m_data)[-1];
    if (!own) own = new (std::nothrow) Own;
    return own;
}

VeldChangeLog* VeldAggregate::changes() noexcept {
    if (VeldDesignSection* section = design_section()) return &section->store().changes();
    Own* own = this->own();
    return own ? &own->changes : nullptr;
}

VeldLargeAggregate* VeldAggregate::large(bool is_set) noexcept {
    VeldLargeAggregate* none = nullptr;
    // A set remembers the answer in m_large. For a list the reference is to a local variable, so
    // each call looks it up anew.
    VeldLargeAggregate*& large = is_set ? static_cast<VeldSet*>(this)->m_large : none;
    if (large) return large;
    if (VeldDesignSection* section = design_section()) try {
            return large = &section->store().large()[this];
        } catch (const std::bad_alloc&) {
            return nullptr;
        }
    Own* own = this->own();
    return large = own ? &own->large : nullptr;
}

// Call this only while there are gaps: begin_gaps has then made sure that large() has an answer,
// which is not checked here.
VeldGaps& VeldAggregate::gaps() noexcept { return *large(is_set())->gaps; }

VeldElementIndex* VeldAggregate::known_index() noexcept {
    VeldLargeAggregate* large = is_set() ? static_cast<VeldSet*>(this)->m_large : nullptr;
    return large ? &large->index : nullptr;
}

void VeldAggregate::moved() noexcept {
    if (VeldElementIndex* index = known_index()) index->moved();
}

VeldDataPtr VeldAggregate::data() {
    close_gaps();
    // The caller may write through the pointer unseen, so the index of a set can no longer count
    // on the places it knows.
    moved();  // as far as we know
    return m_data;
}

// Outside designs each block has room for a pointer before it: see Own.
static void* extend(VeldDesignSection* section, void* block, std::size_t old_size, std::size_t new_size) noexcept {
    if (section) return section->store().extend(block, old_size, new_size);
    void* before = block ? static_cast<void**>(block) - 1 : nullptr;
    auto** place = static_cast<void**>(std::realloc(before, sizeof(void*) + new_size));
    // A new block starts with no Own. When an old one grows, realloc carries the pointer along
    // with the elements.
    if (place && !block) *place = nullptr;
    return place ? place + 1 : nullptr;
}

bool VeldAggregate::reserve(unsigned capacity, unsigned element_size, bool is_needed) noexcept {
    if (capacity <= m_capacity) return true;
    void* held = m_capacity ? m_data : nullptr;
    // The old size comes from the capacity and not from the count, because with gaps there are
    // elements beyond m_count.
    std::size_t old_size = std::size_t{m_capacity} * element_size, new_size = std::size_t{capacity} * element_size;
    void* data = extend(design_section(), held, old_size, new_size);
    if (!data) {
        if (is_needed) veld_report_no_memory();
        return false;
    }
    // Notes are found by the address of their slot, so they must follow when the block moves.
    if (is_noted() && held != data)
        VeldNotes::of(this).shift(this, static_cast<char*>(held), static_cast<char*>(held) + old_size,
                                  static_cast<char*>(data));
    m_data = data;
    m_capacity = capacity;
    return true;
}

// Doubling keeps the cost of repeated adding low: 0 gives 4, 4 gives 8, and a wish for 20 at
// capacity 8 gives 20. Above half the range it answers the largest unsigned instead of
// overflowing.
static unsigned grown(unsigned capacity, unsigned wanted) {
    unsigned doubled = capacity < 4 ? 4 : capacity > ~0u / 2 ? ~0u : capacity * 2;
    return doubled < wanted ? wanted : doubled;
}

void VeldAggregate::note_change(unsigned place, unsigned taken_out, std::uint64_t value) noexcept {
    // When m_changes wraps to 0, the carry goes to m_number, so that changes_in can put both
    // together into one longer count.
    if (!++m_changes) ++m_number;
    if (!(m_flags & flag_walked)) return;
    if (VeldChangeLog* changes = this->changes()) changes->note({this, place, taken_out, value});
}

std::uint64_t VeldAggregate::changes_in(std::uint64_t state) noexcept {
    // The top 16 bits of the state are the low part of the count, and the masked rest goes above
    // them. With 5 in the top bits and 2 in the rest, the result is 2 * 65536 + 5 = 131077.
    return (state & (large_number - 1)) << 16 | state >> 48;
}

// Brings a walk up to date with the changes since the given state. If the log can't follow them
// all, the position is only cut to the present count and no longer taken to mean a certain
// element.
VeldAggregate::Walk VeldAggregate::catch_up(Walk walk, std::uint64_t state, bool is_at_element) noexcept {
    std::uint64_t missed = changes_in(this->state()) - changes_in(state);
    if (!missed) return walk;
    VeldChangeLog* log = changes();
    if (log && !log->follow(this, missed, walk.at, walk.end)) is_at_element = false;
    walk.end = std::min<std::size_t>(walk.end, m_count);
    // Who takes out the value that an iterator is at means that element, though the first of its like goes.
    if (log && is_at_element && walk.at < walk.end &&
        log->lost_before(this, missed, walk.at, value_at(static_cast<unsigned>(walk.at))))
        ++walk.at;
    walk.at = std::min<std::size_t>(walk.at, m_count);
    return walk;
}

std::uint64_t VeldAggregate::value_at(unsigned i) noexcept {
    if (classType()->kind() == VeldKind::objects) return reinterpret_cast<std::uintptr_t>(other_element(i));
    // Smaller elements fill only some of the bytes, so the others must be zero for two equal
    // values to compare equal.
    std::uint64_t value = 0;
    std::memcpy(&value, slotAddress(nullptr, i).address(), recordSize());
    return value;
}

// Opens a zeroed slot at index, which must not be above m_count. On failure the count and the
// elements are unchanged, and the caller must not write.
bool VeldAggregate::make_room(unsigned index, unsigned element_size) noexcept {
    close_gaps();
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
    // Adding at the end shifts nothing and is not noted: with 3 elements, index 3 gives 4 == 4.
    // Index 1 gives 4 != 2 and is noted.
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
        // The note of the removed element must go first, since the note of its successor moves to
        // the same address.
        VeldNotes::of(this).forget(this, place);
        VeldNotes::of(this).shift(this, place + element_size, place + element_size + size, place);
    }
    std::uint64_t bits = 0;
    std::memcpy(&bits, value, element_size);
    note_change(index, 1, bits);
    filled();
}

char VeldAggregate::size(unsigned count, int) {
    close_gaps();
    unsigned element_size = recordSize();
    if (count > m_count) {
        if (count > m_capacity && !reserve(count, element_size)) return 0;
        // Bytes of -1 make each int -1, which is the unset value of an enumeration. Other elements
        // start as zero or null.
        int none = classType()->kind() == VeldKind::enumerations ? -1 : 0;
        std::memset(static_cast<char*>(m_data) + std::size_t{m_count} * element_size, none,
                    std::size_t{count - m_count} * element_size);
    } else if (count < m_count) {
        VeldType* type = classType().operator->();
        // Texts, notes and the change entry all need the old elements or the old count, so they
        // are dealt with before the slots are cleared and m_count is set.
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
    // A note counts only while its slot is unset. Once a value is there, the text of the note is
    // no longer the answer.
    return note && veld_is_unset(classType()->element()->kind(), slot) ? note->text : nullptr;
}

// Makes the slot at index ready to be overwritten and drops its note. Beyond the end the aggregate
// grows, and the slots between are left unset: with 2 elements, index 5 gives 6.
bool VeldAggregate::reach(unsigned index) noexcept {
    close_gaps();
    if (index < m_count) {
        forget_notes(index, index + 1);
        filled();
        return true;
    }
    if (index == veld_not_found) {
        veld_send({VeldSeverity::error,
                   "A value was not stored: its place is what find answers for one that is absent.", nullptr, 0, 0});
        return false;
    }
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
    // The copy is made before the old text goes. So the old one survives a lack of memory, and the
    // given text may even be a part of it.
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
    // Without a walk nobody else should hold these texts, so they go at once. Otherwise an
    // iterator may still show them, and they are collected in Own.
    if (!(m_flags & flag_walked)) {
        std::for_each(texts + first, texts + end, std::free);
        return;
    }
    try {
        Own* own = this->own();
        if (!own) return;
        std::unordered_set<char*>& gone = own->texts;
        gone.insert(texts + first, texts + end);
        // An algorithm such as std::remove_if may have left one in two places. Finding out takes a look at all
        // elements, so it waits until as many texts are gone.
        if (gone.size() < m_count) return;
        // A collected text that is still an element outside the range is kept. Slots inside the
        // range don't count, as put_text and size overwrite them right after this.
        for (unsigned i = 0; i < m_count; ++i)
            if (i < first || i >= end) gone.erase(texts[i]);
        for (char* text : std::exchange(gone, {})) std::free(text);
    } catch (const std::bad_alloc&) {  // nobody remembers these texts: they stay
    }
}

void VeldAggregate::_allocateElements(unsigned capacity) { reserve(capacity, recordSize()); }

void VeldAggregate::_insert(void* value, VeldTypePtr&, unsigned index) {
    // With gaps, a value for the end can go behind the last used place as long as there is room.
    // Any other insertion goes through make_room, which closes the gaps.
    if (index >= m_count && has_gaps() && gaps().places() < m_capacity) {
        gaps().add(static_cast<void**>(m_data), value);
        ++m_count;
        filled();
        return;
    }
    if (index > m_count) index = m_count;
    if (make_room(index, sizeof(void*))) static_cast<void**>(m_data)[index] = value;
}

void VeldAggregate::_insert(int value, unsigned index) {
    if (index > m_count) index = m_count;
    if (make_room(index, sizeof(int))) static_cast<int*>(m_data)[index] = value;
}

// The type of elements that a set finds by their objects, or null.
static VeldType* selects_in(VeldTypePtr& type) {
    VeldType* of = type.operator->();
    return of->kind() == VeldKind::select ? of : nullptr;
}

char VeldAggregate::_put(void* value, VeldTypePtr& type, unsigned index) {
    // A set that has the value elsewhere reports success and leaves the slot at index as it was.
    // Null is exempt, so several slots may be unset.
    if (value && is_set() && place_of(value, type) != veld_not_found) return 1;
    if (!reach(index)) return 0;
    static_cast<void**>(m_data)[index] = value;
    // No element moved, so the index of the set is told of the one replaced slot instead of being
    // given up.
    if (VeldElementIndex* known = known_index())
        known->replaced({static_cast<void**>(m_data), m_count, selects_in(type)}, index);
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

// Answers a place in the block, counting gaps, or veld_not_found. Callers that want an index among
// the elements must convert it, as _find does.
unsigned VeldAggregate::place_of(const void* value, VeldTypePtr& type) {
    if (is_noted()) VeldNotes::of(this).resolve(this);
    if (!value) return place_of_null();
    bool is_set = this->is_set();
    VeldType* selects = is_set ? selects_in(type) : nullptr;
    const unsigned worth_an_index = selects ? 32 : 64;  // looking into a select takes longer than comparing addresses
    // With gaps the index is needed at any size. Without them a lack of memory merely leads to the
    // plain search below.
    VeldLargeAggregate* large = has_gaps() || (is_set && m_count > worth_an_index) ? this->large(is_set) : nullptr;
    VeldElements elements{static_cast<void**>(m_data), has_gaps() ? large->gaps->places() : m_count, selects};
    auto* element = const_cast<void*>(value);
    return large ? large->index.find(elements, element) : VeldElementIndex::look_through(elements, element);
}

// What reads as null is found as null, so that all that a list shows can be taken out.
unsigned VeldAggregate::place_of_null() {
    auto** elements = static_cast<void**>(m_data);
    if (has_gaps()) return gaps().place_of_null(elements);
    void** found = std::find_if_not(elements, elements + m_count, veld_is_object);
    return found == elements + m_count ? veld_not_found : static_cast<unsigned>(found - elements);
}

unsigned VeldAggregate::_find(const void* value, VeldTypePtr& type) {
    unsigned place = place_of(value, type);
    // If 2 gaps lie before place 10, the element there has index 8.
    return place == veld_not_found || !has_gaps() ? place : gaps().count_before(place);
}

void VeldAggregate::_remove(const void* value, VeldTypePtr& type) {
    unsigned place = place_of(value, type);
    if (place == veld_not_found) return;
    // For a small aggregate, or when gaps can't be started, the followers move up. Otherwise the
    // slot becomes a gap and no other element changes its place.
    if (!has_gaps() && !begin_gaps()) return take_out(place, sizeof(void*), &value);
    VeldGaps& gaps = this->gaps();
    gaps.take_out(static_cast<void**>(m_data), place);
    --m_count;
    note_change(gaps.count_before(place), 1, reinterpret_cast<std::uintptr_t>(value));
    filled();
}

void VeldAggregate::_add(int value) { _insert(value, m_count); }

void VeldAggregate::_addIfAbsent(int value) {
    if (_find(value) == veld_not_found) _add(value);
}

// Reads the block directly, which is possible because only the removal of pointers starts gaps,
// not that of an int.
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

void* VeldAggregate::other_element(unsigned i) {
    if (i >= m_count) return nullptr;
    // Finding an element among gaps costs more than plain indexing. When pay() refuses, the gaps
    // are closed, and so has_gaps() must be asked again below.
    if (has_gaps() && !gaps().pay()) move_together();
    const unsigned place = has_gaps() ? gaps().place_of(i) : i;
    void*& slot = static_cast<void**>(m_data)[place];
    // The slot is a reference, so the test below sees what resolving has put there.
    if (reinterpret_cast<std::uintptr_t>(slot) == veld_unresolved) _resolveExternal(&slot, nullptr, i);
    if (veld_is_object(slot)) return slot;
    if (has_gaps()) gaps().null_seen_at(place);
    return nullptr;
}

bool VeldAggregate::begin_gaps() noexcept {
    // For a few, or in a small list, moving the others up is no more work. A set loses its index by that.
    constexpr unsigned few = 16;
    // Passes only when m_changes is 15, 31, 47 and so on, with at least 512 elements in a set or
    // 768 in a list.
    if (m_changes % few != few - 1 || m_count < (is_set() ? 512 : 768)) return false;
    auto** elements = static_cast<void**>(m_data);
    if (is_noted() && VeldNotes::of(this).has_any(this, elements, elements + m_count)) return false;
    // With less room, new elements would soon want the gaps closed again.
    VeldLargeAggregate* large = reserve(m_count + m_count / 4, sizeof(void*), false) ? this->large(is_set()) : nullptr;
    if (!large) return false;
    try {
        large->gaps.emplace(m_count, m_capacity);
    } catch (const std::bad_alloc&) {
        return false;
    }
    m_flags |= flag_gaps;
    return true;
}

void VeldAggregate::move_together() noexcept {
    VeldLargeAggregate* large = this->large(is_set());
    large->gaps->close(static_cast<void**>(m_data));
    large->gaps.reset();
    // Told directly, because moved() reaches only the index of a set, while a list with gaps has
    // one too.
    large->index.moved();
    m_flags &= static_cast<std::uint8_t>(~flag_gaps);
}
