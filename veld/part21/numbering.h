// The numbers of a file's records.
#pragma once

#include <veld/store.h>

#include <unordered_map>
#include <vector>

namespace p21 {

// Gives every object of the design a number of its own; those that have one keep it.
class Numbering {
public:
    explicit Numbering(VeldDesign* design);

    std::uint64_t of(VeldObject* object);

    // Most objects lie near each other, so a few chunks that are known to be the design's own suffice.
    bool is_known_own(VeldObject* object) const {
        auto chunk = reinterpret_cast<std::uintptr_t>(object) / VeldChunk::size;
        return m_own_chunks[chunk % most_known_chunks] == chunk;
    }

    // Objects of other designs that were asked for, in the order in which that happened.
    const std::vector<VeldObject*>& guests() const { return m_guests; }

private:
    bool last_is_numbered() const;
    void number_all();
    std::uint64_t next();

    VeldDesign* m_design;
    VeldDesignSection* m_section;

    std::uint64_t m_last = 0;
    std::vector<std::uint64_t> m_taken;  // above the last one, in order
    std::size_t m_next_taken = 0;

    static constexpr std::size_t most_known_chunks = 256;
    std::uintptr_t m_own_chunks[most_known_chunks] = {};

    std::unordered_map<VeldObject*, std::uint64_t> m_guest_numbers;
    std::vector<VeldObject*> m_guests;
};

}  // namespace p21
