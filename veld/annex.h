// Parts of combined records for which the record's class has no place. Internal.
#pragma once

#include <veld/object.h>

#include <memory>
#include <unordered_map>
#include <vector>

// Such a part lies in an object of its own class, an annex of the record's object. Both are the same to users: casts
// lead from one to the other, and they have one number. What both classes inherit, both objects have; it is settled
// between them whenever somebody changes over from one to the other, and before writing.
class VeldAnnexes {
public:
    struct Annex {
        VeldObject* object;
        std::unique_ptr<char[]> settled;  // its bytes as they were then, and for each field whether it had no value
    };

    // Those of the section that the object lies in.
    static VeldAnnexes& of(const VeldObject* object);

    // The annex must be the entity object made last.
    void add(VeldObject* owner, VeldObject* annex);
    // The record's own object; most have no annexes, and are that themselves.
    static VeldObject* owner_of(VeldObject* object);
    // Null when there are none.
    static const std::vector<Annex>* annexes_of(VeldObject* owner);
    // The one of a record's objects whose values count for the part, which several can have; null when none has it.
    static VeldObject* holder_of(const VeldType* part, VeldObject* owner);
    // The part of the type in the objects of the same record; null when none has it.
    static void* cast(VeldObject* object, VeldTypePtr& type);
    static void settle(VeldObject* owner);
    // Without the object that is being destroyed, and without its annexes.
    void forget(VeldObject* object) noexcept;

    // All annexes of the section, those that were deleted included.
    const std::vector<VeldObject*>& all() const { return m_all; }

private:
    std::unordered_map<VeldObject*, std::vector<Annex>> m_annexes;
    std::unordered_map<VeldObject*, VeldObject*> m_owners;
    std::vector<VeldObject*> m_all;
};
