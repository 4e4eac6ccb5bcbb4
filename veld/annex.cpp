#include <veld/annex.h>
#include <veld/store.h>

#include <algorithm>

VeldAnnexes& VeldAnnexes::of(const VeldObject* object) { return VeldDesignSection::Store::of(object).annexes(); }

void VeldAnnexes::add(VeldObject* owner, VeldObject* annex) {
    VeldDesignSection::Store::of(annex).hide_last_entity();  // the record is there already
    std::size_t size = annex->classType()->size();
    std::unique_ptr<char[]> settled(new char[size]);
    std::memcpy(settled.get(), annex->_address(), size);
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
    return found == owners.end() ? object : found->second;
}

const std::vector<VeldAnnexes::Annex>* VeldAnnexes::annexes_of(VeldObject* owner) {
    if (!owner->is_annexed()) return nullptr;
    auto& annexes = of(owner).m_annexes;
    auto found = annexes.find(owner);
    return found == annexes.end() ? nullptr : &found->second;
}

void* VeldAnnexes::cast(VeldObject* object, VeldTypePtr& type) {
    VeldObject* owner = owner_of(object);
    const std::vector<Annex>* annexes = annexes_of(owner);
    if (!annexes) return nullptr;
    settle(owner);
    auto part_of = [&type](VeldObject* whole) -> void* {
        unsigned part = whole->classType()->offset_of(type.raw());
        return part == VeldType::absent ? nullptr : static_cast<char*>(whole->_address()) + part;
    };
    void* part = part_of(owner);
    for (auto annex = annexes->begin(); !part && annex != annexes->end(); ++annex) part = part_of(annex->object);
    return part;
}

void VeldAnnexes::settle(VeldObject* owner) {
    const std::vector<Annex>* annexes = annexes_of(owner);
    if (!annexes) return;
    VeldType* of_owner = owner->classType().operator->();
    char* start = static_cast<char*>(owner->_address());
    for (const Annex& annex : *annexes) {
        char* its_start = static_cast<char*>(annex.object->_address());
        for (const VeldField& field : annex.object->classType()->fields()) {
            unsigned part = of_owner->offset_of(field.declared_by);
            if (part == VeldType::absent) continue;
            char *slot = start + part + field.variable().offset, *its = its_start + field.offset;
            char* settled = annex.settled.get() + field.offset;
            std::size_t size = veld_slot_size(field.kind);
            if (std::memcmp(its, settled, size) != 0) {  // somebody changed it there
                std::memcpy(slot, its, size);
                if (owner->is_noted()) veld_forget_note(owner, slot);
                if (veld_is_zero(field.kind, slot)) veld_note_zero(owner, slot);
            }
            std::memcpy(its, slot, size);
            std::memcpy(settled, slot, size);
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
            m_owners.erase(annex.object);
            delete annex.object;
        }
}
