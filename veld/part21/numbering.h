// Who gets which instance number.
#pragma once

#include <veld/design_state.h>
#include <veld/pages.h>

#include <unordered_map>
#include <utility>
#include <vector>

namespace p21 {

// Those that a design has for new records: no object has them, and nobody refers to them.
struct FreeNumbers {
    std::uint64_t last = 0;            // all up to this one are in use or were passed over
    std::vector<std::uint64_t> taken;  // in order; those up to the last one don't matter
    std::size_t next_taken = 0;
    // Objects whose number belongs to another one, and that number; they got new ones.
    std::vector<std::pair<std::uint64_t, VeldObject*>> replaced;

    std::uint64_t next();
};

// Gives every object of the design a number of its own; those that have one keep it. Answers what is left.
FreeNumbers give_numbers(VeldDesign* design);

// The numbers of the records of a file, those for objects of other designs included.
class Numbering {
public:
    explicit Numbering(VeldDesign* design)
        : m_section(design->dflt_section()), m_free(give_numbers(design)), m_last_own(m_free.last) {}

    std::uint64_t of(VeldObject* object) {
        auto address = reinterpret_cast<std::uintptr_t>(object);
        const Area& area = m_areas[address / area_size % most_areas];
        if (area.index == address / area_size) {
            if (!area.guests) return object->p21_id();
            if (std::uint32_t guest = area.guests[place_in_area(address)]) return m_last_own + guest;
        }
        return find(object);
    }

    const auto& replaced() const { return m_free.replaced; }

    // Objects of other designs that were asked for, in the order in which that happened.
    const std::vector<VeldObject*, VeldPages<VeldObject*>>& guests() const { return m_guests; }

private:
    std::uint64_t find(VeldObject* object);
    std::uint32_t& guest_at(VeldObject* object);

    VeldDesignSection* m_section;
    FreeNumbers m_free;

    // A piece of memory. It has only objects of the design, or a table with the number of each guest, counted from the
    // design's last one. Most objects lie near each other, so it suffices to remember the areas met last.
    struct Area {
        std::uintptr_t index = 0;
        std::uint32_t* guests = nullptr;
    };
    static constexpr std::size_t area_size = VeldChunk::size / 2, most_areas = 512;
    static constexpr std::size_t place_in_area(std::uintptr_t address) {
        return address % area_size / sizeof(VeldObject);
    }
    Area m_areas[most_areas];
    std::unordered_map<std::uintptr_t, std::uint32_t*> m_guest_tables;  // by the area's index
    VeldDesignSection::Store m_tables{nullptr};                         // their memory
    std::uint64_t m_last_own;
    std::vector<VeldObject*, VeldPages<VeldObject*>> m_guests;
};

}  // namespace p21
