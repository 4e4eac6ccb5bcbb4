/*
 * Lets an owner and other objects, its annexes, act as one object whose types are spread over
 * them. A cast from one of them goes to the owner, picks the object that has the wanted type, and
 * first brings the fields that several of them hold into agreement. To tell what was changed, each
 * annex has a snapshot of its slots, taken when it is added and renewed for the fields copied into
 * it.
 */
#include <veld/annex.h>
#include <veld/blank.h>
#include <veld/store.h>

#include <algorithm>

static bool is_blank(VeldObject* object, const VeldField& field, void* slot) {
    return veld_is_unset(field.kind, slot) && veld_blank(object, field, slot);
}

VeldAnnexes& VeldAnnexes::of(const VeldObject* object) { return VeldDesignSection::Store::of(object).annexes(); }

// Values that differ already at this point do not count as changes: with 1 in the owner and 7 in
// the annex, the first settling gives the annex 1.
void VeldAnnexes::add(VeldObject* owner, VeldObject* annex) {
    VeldDesignSection::Store::of(annex).hide_last_entity();  // the record is there already
    VeldType* type = annex->classType().operator->();
    // An image of the object, then one byte per field in the order of fields(): size 48 with 5
    // fields takes 53 bytes, flags from 48 on.
    std::unique_ptr<char[]> settled(new char[type->size() + type->fields().size()]);
    std::memcpy(settled.get(), annex->_address(), type->size());
    char* was_blank = settled.get() + type->size();
    for (const VeldField& field : type->fields())
        *was_blank++ = is_blank(annex, field, static_cast<char*>(annex->_address()) + field.offset);
    m_owners[annex] = owner;
    m_annexes[owner].push_back({annex, std::move(settled)});
    m_all.push_back(annex);
    annex->m_number = owner->m_number;
    constexpr std::uint16_t annexed = VeldObject::flag_annexed | VeldObject::flag_noted;
    owner->m_flags |= annexed;
    annex->m_flags |= annexed;
}

VeldObject* VeldAnnexes::owner_of(VeldObject* object) {
    if (!object->is_annexed()) return object;
    auto& owners = of(object).m_owners;
    auto found = owners.find(object);
    // An owner has the flag too but no entry here, so it answers itself.
    return found == owners.end() ? object : found->second;
}

const std::vector<VeldAnnexes::Annex>* VeldAnnexes::annexes_of(VeldObject* owner) {
    if (!owner->is_annexed()) return nullptr;
    auto& annexes = of(owner).m_annexes;
    auto found = annexes.find(owner);
    return found == annexes.end() ? nullptr : &found->second;
}

// The owner comes first, then annexes in the order they were added, so a part that several have
// always gets the same holder.
VeldObject* VeldAnnexes::holder_of(const VeldType* part, VeldObject* owner) {
    if (owner->classType()->is_a(part)) return owner;
    if (auto* annexes = annexes_of(owner))
        for (const Annex& annex : *annexes)
            if (annex.object->classType()->is_a(part)) return annex.object;
    return nullptr;
}

void* VeldAnnexes::cast(VeldObject* object, VeldTypePtr& type) {
    VeldObject* owner = owner_of(object);
    VeldObject* holder = holder_of(type.raw(), owner);
    if (!holder) return nullptr;
    settle(owner);
    return static_cast<char*>(holder->_address()) + holder->classType()->offset_of(type.raw());
}

// With what is remembered of the value.
static void copy_value(VeldObject* from, void* slot, VeldObject* to, void* its, const VeldField& field) {
    std::memcpy(its, slot, veld_slot_size(field.kind));
    veld_forget_note(to, its);
    // A zero that was set has the same bytes as a blank slot; only the note keeps them apart in
    // the copy.
    if (veld_is_zero(field.kind, slot) && !veld_blank(from, field, slot))
        veld_note_zero(to, its);
    else if (const VeldNotes::Note* note = VeldNotes::of(from).find(from, slot))
        VeldNotes::of(to).put(to, its, *note);
}

void VeldAnnexes::settle(VeldObject* owner) {
    const std::vector<Annex>* annexes = annexes_of(owner);
    if (!annexes) return;
    // What somebody changed in an annex goes to the part's holder, and from there to all others.
    for (bool back : {false, true})
        for (const Annex& annex : *annexes) {
            VeldType* type = annex.object->classType().operator->();
            char* start = static_cast<char*>(annex.object->_address());
            char* was_blank = annex.settled.get() + type->size();
            for (const VeldField& field : type->fields()) {
                // The flag pointer must advance for skipped fields too, or later fields would read
                // the wrong flags.
                char *its = start + field.offset, *settled = annex.settled.get() + field.offset, &blank = *was_blank++;
                VeldObject* holder = holder_of(field.declared_by, owner);
                if (holder == annex.object) continue;
                // The holder may be of another class, so the place is worked out from the
                // declaring type, not from field.offset.
                char* slot = static_cast<char*>(holder->_address()) +
                             holder->classType()->offset_of(field.declared_by) + field.variable().offset;
                if (back) {
                    // Needs the first pass finished for all annexes: a 5 set in the last one is
                    // then in the holder and reaches the first one too.
                    copy_value(holder, slot, annex.object, its, field);
                    std::memcpy(settled, its, veld_slot_size(field.kind));
                    blank = is_blank(annex.object, field, its);
                } else if (std::memcmp(its, settled, veld_slot_size(field.kind)) != 0 ||
                           is_blank(annex.object, field, its) != (blank != 0)) {
                    copy_value(annex.object, its, holder, slot, field);
                }
            }
        }
}

void VeldAnnexes::forget(VeldObject* object) noexcept {
    if (auto owner = m_owners.find(object); owner != m_owners.end()) {
        auto& annexes = m_annexes[owner->second];
        annexes.erase(std::remove_if(annexes.begin(), annexes.end(),
                                     [object](const Annex& annex) { return annex.object == object; }),
                      annexes.end());
        m_owners.erase(owner);
    }
    // They may come back here themselves.
    if (auto annexes = m_annexes.extract(object))
        for (const Annex& annex : annexes.mapped()) {
            // Goes before the delete, so that a nested call for this annex finds no owner and
            // leaves m_annexes alone.
            m_owners.erase(annex.object);
            delete annex.object;
        }
}
