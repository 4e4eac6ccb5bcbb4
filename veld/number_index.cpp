#include <veld/number_index.h>

#include <veld/store.h>

static bool has(VeldObject* object, std::uint64_t number) {
    return veld_is_object(object) && object->p21_id() == number;
}

// In the order of walks; what they don't find comes last.
static bool precedes(VeldObject* a, VeldObject* b) {
    bool walked = a->classType()->kind() == VeldKind::object;
    if (walked != (b->classType()->kind() == VeldKind::object)) return walked;
    const VeldChunk *chunk = VeldChunk::of(a), *other = VeldChunk::of(b);
    if (chunk == other) return a < b;
    while (chunk && chunk != other) chunk = chunk->next;
    return chunk != nullptr;
}

VeldObject* VeldNumberIndex::find(VeldDesign* design, std::uint64_t number) {
    if (!number) return nullptr;
    if (!m_complete) {
        for (VeldWalk walk(design, nullptr); walk.next();)
            if (std::uint64_t its = walk.object()->p21_id()) enter(its, walk.object());
        m_complete = true;
    }
    auto found = m_objects.find(number);
    if (found == m_objects.end()) return nullptr;
    if (has(found->second, number)) return found->second;
    auto [begin, end] = m_others.equal_range(number);
    auto first = end;
    for (auto other = begin; other != end;) {
        if (!has(other->second, number)) {
            other = m_others.erase(other);
            continue;
        }
        if (first == end || precedes(other->second, first->second)) first = other;
        ++other;
    }
    if (first == end) {
        m_objects.erase(found);
        return nullptr;
    }
    found->second = first->second;
    m_others.erase(first);
    return found->second;
}

void VeldNumberIndex::changed(VeldObject* object, std::uint64_t before, std::uint64_t now) {
    if (before == now || (!m_complete && object->classType()->kind() == VeldKind::object)) return;
    if (auto found = m_objects.find(before);
        found != m_objects.end() && found->second == object && !m_others.count(before))
        m_objects.erase(found);
    if (now) enter(now, object);
}

void VeldNumberIndex::enter(std::uint64_t number, VeldObject* object) {
    VeldObject*& first = m_objects.emplace(number, object).first->second;
    if (first == object) return;
    // One that has the number no more makes find look for the first of the others.
    if (has(first, number) && precedes(object, first)) std::swap(first, object);
    m_others.emplace(number, object);
}
