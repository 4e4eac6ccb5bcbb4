// Finds elements of large aggregates. Internal.
#pragma once

#include <veld/aggregate.h>
#include <veld/select_log.h>

#include <deque>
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
    // The first place with such an element, or veld_not_found. Selects that got their objects later come last.
    unsigned find(const VeldElements& elements, void* value) noexcept;
    // The same without an index.
    static unsigned look_through(const VeldElements& elements, void* value);

    // Another element stands in the place now.
    void replaced(const VeldElements& elements, unsigned place) noexcept;
    // Elements changed their places.
    void moved() noexcept;

private:
    // Places by address, in open addressing. As any number of them can have the same one, those that would come to lie
    // far behind the others stand beside the table.
    class Table {
    public:
        void clear(std::size_t slots);
        bool has_room(std::size_t count) const { return m_count + count <= m_mask / 4 * 3; }
        void enter(const void* address, unsigned place);
        template <class Is> unsigned find(const void* address, Is is_there);  // forgets some that aren't
        std::vector<unsigned> all(const void* address);                       // and some of other addresses

    private:
        static constexpr std::size_t most_steps = 32;
        struct Slot {
            unsigned place = veld_not_found, hash = 0;  // the latter tells most other addresses without their elements
        };
        static unsigned hash_of(const void* address) {
            return static_cast<unsigned>((reinterpret_cast<std::uintptr_t>(address) >> 3) * 0x9E3779B97F4A7C15u >> 32);
        }
        // Where to look first, by the highest bits: many objects lie at equal distances, and differ least in the lower.
        std::size_t start(unsigned hash) const { return std::uint64_t{hash} * (m_mask + 1) >> 32; }
        Slot& slot(std::size_t i) { return m_slots[i & m_mask]; }

        std::vector<Slot> m_slots;
        std::unordered_map<const void*, std::deque<unsigned>> m_beside;
        std::size_t m_mask = 0;
        std::size_t m_count = 0;
    };
    struct Source {
        std::shared_ptr<VeldSelectLog> log;
        std::uint64_t read;  // up to here
    };
    template <class Meet> static VeldObject* object_in(void* outermost, VeldType* type, Meet meet);
    static VeldObject* object_in(void* select, VeldType* type);
    std::uint64_t news() const {  // that the sources have
        std::uint64_t count = 0;
        for (const Source& source : m_sources) count += source.log->end() - source.read;
        return count;
    }
    bool has_room(const VeldElements& elements, std::size_t count) const {
        return m_addresses.has_room(count) && (!elements.selects || m_objects.has_room(count));
    }
    bool catch_up(const VeldElements& elements) noexcept;
    bool read_news(const VeldElements& elements);
    void build(const VeldElements& elements);
    void enter(const VeldElements& elements, unsigned place);
    // What is in the changed select, which is the element or in it.
    void enter_held(const VeldElements& elements, unsigned place, const void* changed);
    void watch(VeldUnion* select);

    Table m_addresses;  // of elements and of selects in them
    Table m_objects;
    std::vector<Source> m_sources;
    bool m_is_nested = false;  // there are selects in selects
    unsigned m_entered = 0;    // elements so far; none when the index is to be built anew
    unsigned m_patience = 0;   // searches until then
};
