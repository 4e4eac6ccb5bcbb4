// Finds elements of large aggregates. Internal.
#pragma once

#include <veld/aggregate.h>
#include <veld/select_log.h>

#include <algorithm>
#include <memory>
#include <unordered_map>

struct VeldElements {
    void** places;
    unsigned end;
    VeldType* selects;  // their type in a set of selects, where those with the same object are the same; else null
};

// Knows the places of elements by their addresses and, in sets of selects, by those of the objects in them. That can be
// out of date, so it always looks at the element too. It learns by itself of elements behind those that it has, and of
// selects that got other objects; all else the aggregate has to tell.
class VeldElementIndex {
public:
    // The first place with such an element, or veld_not_found.
    unsigned find(const VeldElements& elements, void* value) noexcept;
    // The same without an index.
    static unsigned look_through(const VeldElements& elements, void* value) {
        void **begin = elements.places, **end = begin + elements.end;
        void** found = elements.selects ? look_for_object(elements, value) : std::find(begin, end, value);
        return found == end ? veld_not_found : static_cast<unsigned>(found - begin);
    }

    // Another element stands in the place.
    void replaced(const VeldElements& elements, unsigned place) noexcept;
    // Elements changed their places.
    void moved() noexcept;

private:
    // Places by address, in open addressing. As any number of them can have the same one, those that would come to lie
    // far behind the others stand beside the table.
    class Table {
    public:
        void clear(std::size_t size);
        bool has_room(std::uint64_t count) const { return count <= m_room; }
        void enter(const void* address, unsigned place) {
            if (m_room) --m_room;
            std::size_t i = hash(address), end = i + most_steps;
            while (m_slots[i & m_mask])
                if (++i == end) return enter_beside(address, place);
            m_slots[i & m_mask] = place + 1;
        }
        template <class Is> unsigned find(const void* address, Is is_there);  // forgets some that aren't
        std::vector<unsigned> all(const void* address) const;                 // and others

    private:
        static constexpr std::size_t most_steps = 32;
        static std::size_t hash(const void* address) {
            return (reinterpret_cast<std::uintptr_t>(address) >> 3) * 0x9E3779B97F4A7C15u >> 32;
        }
        void enter_beside(const void* address, unsigned place);

        struct Places {
            std::vector<unsigned> all;
            std::size_t first = 0;  // those before it are out of date
        };
        std::vector<unsigned> m_slots;  // places + 1, or 0
        std::unordered_map<const void*, Places> m_others;
        std::size_t m_mask = 0;
        std::size_t m_room = 0;
    };
    struct Source {
        std::shared_ptr<VeldSelectLog> log;
        std::uint64_t read;  // up to here
    };
    static void** look_for_object(const VeldElements& elements, void* value);
    template <class Meet> static VeldObject* object_in(void* outermost, VeldType* type, Meet meet);
    static VeldObject* object_in(void* select, VeldType* type);
    bool has_room(const VeldElements& elements, std::uint64_t count) const;
    bool has_news() const {
        for (const Source& source : m_sources)
            if (source.read != source.log->end()) return true;
        return false;
    }
    bool catch_up(const VeldElements& elements) noexcept;
    bool read_sources(const VeldElements& elements);
    void build(const VeldElements& elements);
    void put_off(unsigned searches) noexcept;  // that are worth doing without an index
    void enter(const VeldElements& elements, unsigned place);
    void enter_held(const VeldElements& elements, unsigned place, const void* below);
    void watch(VeldUnion* select, std::size_t count);  // of elements

    Table m_addresses;  // of elements and of selects in them
    Table m_objects;
    std::vector<Source> m_sources;
    bool m_is_nested = false;  // there are selects in selects
    unsigned m_entered = 0;    // elements so far; none when the index is to be built anew
    unsigned m_patience = 0;   // searches until then
};
