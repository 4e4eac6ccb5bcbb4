/*
 * Finds the first object with a number through a hash table that may be out of date. The first
 * search walks the design and enters what it finds; from then on changed keeps the table up.
 * Entries that no longer hold may stay, so find checks each candidate and drops the wrong ones.
 */
#include <veld/number_index.h>

#include <veld/store.h>

static bool has(VeldObject* object, std::uint64_t number) {
    // Whether it is still an object comes first: the entry may outlive it, and then it has no
    // number to ask for.
    return veld_is_object(object) && object->p21_id() == number;
}

// In the order of walks; what they don't find comes last.
static bool precedes(VeldObject* a, VeldObject* b) {
    bool walked = a->classType()->kind() == VeldKind::object;
    if (walked != (b->classType()->kind() == VeldKind::object)) return walked;
    // Follows the chunks from that of a: reaching the other's means that a comes first, running
    // out means that it does not. Within one chunk the address decides.
    const VeldChunk *chunk = VeldChunk::of(a), *other = VeldChunk::of(b);
    if (chunk == other) return a < b;
    while (chunk && chunk != other) chunk = chunk->next;
    return chunk != nullptr;
}

VeldObject* VeldNumberIndex::find(VeldDesign* design, std::uint64_t number) {
    if (!number) return nullptr;
    if (!m_complete) {
        for (VeldWalk walk(design, nullptr); walk.next();)
            if (std::uint64_t its = walk.object()->p21_id()) m_objects.emplace(its, walk.object());
        m_complete = true;
    }
    VeldObject* first = nullptr;
    auto [next, end] = m_objects.equal_range(number);
    while (next != end) {
        VeldObject* object = next->second;
        if (!has(object, number)) {
            next = m_objects.erase(next);
            continue;
        }
        if (!first || precedes(object, first)) first = object;
        ++next;
    }
    return first;
}

void VeldNumberIndex::changed(VeldObject* object, std::uint64_t before, std::uint64_t now) {
    // Before the first search, objects that walks find need no entry, for that search will enter
    // them with the number they have then.
    if (before == now || (!m_complete && object->classType()->kind() == VeldKind::object)) return;
    // Behind others with the same number it stays until somebody looks for that: there may be many.
    if (auto found = m_objects.find(before); found != m_objects.end() && found->second == object)
        m_objects.erase(found);
    if (now) m_objects.emplace(now, object);
}
