/*
 * Keeps facts about objects and their slots in a map sorted by owner, then by slot. So the notes
 * of one owner lie together, and a range of its slots is found with two searches. Flags in the
 * owner tell whether a search is worthwhile: put and add_manager set them, and forget clears the
 * one for notes with the last note. Managers have a map of their own, which owns them.
 */
#include <veld/notes.h>
#include <veld/store.h>

VeldNotes& VeldNotes::of(const VeldObject* owner) {
    // A design lies on the heap, but what is its own concerns no other thread.
    if (auto* design = VeldDesignSection::of(owner) ? nullptr : dynamic_cast<const VeldDesign*>(owner))
        return const_cast<VeldDesign*>(design)->dflt_section()->store().notes();
    return VeldDesignSection::Store::of(owner).notes();
}

// Slots in the same 32 bytes share a note, the lower half of its number for zeros that are values,
// the upper for those that are none. Slot 0x1048 lies 8 bytes into the block at 0x1040, so its
// bits are 8 and 40. The top bit set in the address keeps this key apart from that of a single
// slot at 0x1040.
VeldNotes::Zeros VeldNotes::zeros_at(const void* slot) {
    constexpr std::uintptr_t together = 32, no_address = ~(~std::uintptr_t{0} >> 1);
    auto address = reinterpret_cast<std::uintptr_t>(slot);
    std::uint64_t bit = std::uint64_t{1} << address % together;
    return {reinterpret_cast<const void*>((address - address % together) | no_address), bit, bit << together};
}

const VeldNotes::Note* VeldNotes::find(const VeldObject* owner, const void* slot) const {
    auto note = m_notes.find({owner, slot});
    if (note != m_notes.end()) return &note->second;
    Zeros zeros = zeros_at(slot);
    note = m_notes.find({owner, zeros.slot});
    if (note == m_notes.end()) return nullptr;
    // The shared note cannot be handed out, as it speaks of several slots; these two stand in for
    // what its bits say of one.
    static const Note value{Kind::zero}, absent{Kind::absent, "$"};
    return note->second.number & zeros.value ? &value : note->second.number & zeros.absent ? &absent : nullptr;
}

void VeldNotes::put(VeldObject* owner, const void* slot, Note note) {
    // A slot has one note at most. Without this, an older text would hide a new zero from find,
    // which looks at the slot's own note first. It may clear the flag, so the flag is set at the
    // end.
    if (owner->is_noted()) forget(owner, slot);
    if (note.kind == Kind::zero || note.kind == Kind::absent) {
        Zeros zeros = zeros_at(slot);
        m_notes.try_emplace({owner, zeros.slot}, Note{Kind::zeros}).first->second.number |=
            note.kind == Kind::zero ? zeros.value : zeros.absent;
    } else {
        m_notes[{owner, slot}] = note;
    }
    owner->m_flags |= VeldObject::flag_noted;
}

void VeldNotes::forget(VeldObject* owner, const void* slot) {
    m_notes.erase({owner, slot});
    Zeros zeros = zeros_at(slot);
    auto others = m_notes.find({owner, zeros.slot});
    if (others != m_notes.end() && !(others->second.number &= ~(zeros.value | zeros.absent))) m_notes.erase(others);
    // Null sorts before the other slots, so this finds the owner's first note if one is left.
    auto other = m_notes.lower_bound({owner, nullptr});
    if (other == m_notes.end() || other->first.first != owner)
        owner->m_flags &= static_cast<std::uint8_t>(~VeldObject::flag_noted);
}

std::vector<const char*> VeldNotes::texts(const VeldObject* owner) const {
    std::vector<const char*> texts;
    for (auto note = m_notes.lower_bound({owner, nullptr}); note != m_notes.end() && note->first.first == owner; ++note)
        if (note->second.text) texts.push_back(note->second.text);
    return texts;
}

void VeldNotes::resolve(VeldObject* owner) {
    // Collected first, because veld_access_object erases the note of a slot it can fill, and the
    // loop would stand on it. Slots whose object is still missing keep their notes.
    std::vector<void*> slots;
    for (auto note = m_notes.lower_bound({owner, nullptr}); note != m_notes.end() && note->first.first == owner; ++note)
        if (note->second.kind == Kind::pending) slots.push_back(const_cast<void*>(note->first.second));
    for (void* slot : slots) veld_access_object(owner, slot);
}

bool VeldNotes::has_any(const VeldObject* owner, const void* begin, const void* end) const {
    // Includes begin but not end. Both bounds have the same owner, so they differ just when a note
    // of that owner lies between.
    return m_notes.lower_bound({owner, begin}) != m_notes.lower_bound({owner, end});
}

void VeldNotes::shift(VeldObject* owner, const char* begin, const char* end, const char* to) {
    // Taken out before they are put back, since the ranges may overlap: moving 100 to 116 by 8
    // puts the note of 108 at 116, and that of 100 at 108.
    std::vector<std::pair<const char*, Note>> shifted;
    auto note = m_notes.lower_bound({owner, begin});
    while (note != m_notes.end() && note->first.first == owner && note->first.second < end) {
        shifted.emplace_back(static_cast<const char*>(note->first.second) - begin + to, note->second);
        note = m_notes.erase(note);
    }
    for (auto& [slot, its] : shifted) m_notes[{owner, slot}] = its;
}

// Managers go last and from outside the register: they may delete objects themselves.

void VeldNotes::forget_all(VeldObject* owner) {
    // Leaves the owner's flags as they are; VeldObject::forget_notes clears them beforehand.
    auto first = m_notes.lower_bound({owner, nullptr});
    auto last = first;
    while (last != m_notes.end() && last->first.first == owner) ++last;
    m_notes.erase(first, last);
    // Holds the managers until the function ends, when the map no longer knows them.
    auto managers = m_managers.extract(owner);
}

void VeldNotes::clear() {
    while (!m_managers.empty()) auto managers = m_managers.extract(m_managers.begin());
    m_notes.clear();
}

void VeldNotes::add_manager(VeldObject* owner, VeldManager* manager) {
    // Takes over the manager, which is deleted with the notes of its owner.
    m_managers[owner].emplace_back(manager);
    owner->m_flags |= VeldObject::flag_managed;
}

VeldManager* VeldNotes::find_manager(VeldObject* owner, unsigned type) const {
    auto managers = m_managers.find(owner);
    if (managers == m_managers.end()) return nullptr;
    for (auto& manager : managers->second)
        if (manager->manager_type() == type) return manager.get();
    return nullptr;
}

void veld_note_zero(VeldObject* owner, void* slot) { VeldNotes::of(owner).put(owner, slot, {VeldNotes::Kind::zero}); }

void veld_forget_note(VeldObject* owner, void* slot) { VeldNotes::of(owner).forget(owner, slot); }
