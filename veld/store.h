// The memory of a design section. Internal.
#pragma once

#include <veld/change_log.h>
#include <veld/design.h>
#include <veld/element_index.h>
#include <veld/gaps.h>
#include <veld/notes.h>

#include <functional>
#include <optional>
#include <unordered_map>

// Memory comes in chunks aligned to their size, so that the chunk of an object follows from its address. A chunk
// is filled from both ends: upwards with objects, texts and elements, downwards with one entry for each entity
// object, which keeps their order and types at four bytes an object.
struct VeldChunk {
    static constexpr std::size_t size = std::size_t{1} << 20;
    static constexpr unsigned type_bits = 15;

    VeldDesignSection* section;
    VeldChunk* next;
    std::size_t region;            // bytes taken from the system at once, in the first chunk of them; else 0
    std::uint32_t* entries_begin;  // the newest entry; the oldest ends the chunk
    std::uint64_t types[8];        // which types have entries, by index modulo 512

    std::uint32_t* entries_end() { return reinterpret_cast<std::uint32_t*>(reinterpret_cast<char*>(this) + size); }
    static VeldChunk* of(const void* address) {
        return reinterpret_cast<VeldChunk*>(reinterpret_cast<std::uintptr_t>(address) & ~(size - 1));
    }
};

// What a large aggregate has beside its elements.
struct VeldLargeAggregate {
    VeldElementIndex index;
    std::optional<VeldGaps> gaps;  // while there are any
};

class VeldDesignSection::Store {
public:
    explicit Store(VeldDesignSection* section) : m_section(section) {}
    // Where what belongs to the object is kept: its section, or process-wide.
    static Store& of(const VeldObject* owner);
    ~Store();
    Store(const Store&) = delete;
    Store& operator=(const Store&) = delete;

    // Eight-byte aligned; null when there is no memory.
    void* allocate(std::size_t size) noexcept {
        size = (size + 7) & ~std::size_t{7};
        if (size <= static_cast<std::size_t>(m_limit - m_next)) {
            void* place = m_next;
            m_next += size;
            return place;
        }
        return allocate_elsewhere(size);
    }
    // Storage for an entity object, which takes its place in the order of the section's objects.
    void* allocate_entity(std::size_t size, const VeldType* type) noexcept {
        size = (size + 7) & ~std::size_t{7};
        if (size + sizeof(std::uint32_t) > static_cast<std::size_t>(m_limit - m_next) && !next_chunk(size))
            return nullptr;
        char* place = m_next;
        m_next += size;
        m_limit -= sizeof(std::uint32_t);
        unsigned index = type->index();
        m_chunk->entries_begin = reinterpret_cast<std::uint32_t*>(m_limit);
        *m_chunk->entries_begin =
            static_cast<std::uint32_t>((place - reinterpret_cast<char*>(m_chunk)) >> 3 << VeldChunk::type_bits) | index;
        m_chunk->types[(index >> 6) & 7] |= std::uint64_t{1} << (index & 63);
        return place;
    }
    // The entity object made last is none of the design's: walks pass it over.
    void hide_last_entity() noexcept {
        ++m_chunk->entries_begin;
        m_limit += sizeof(std::uint32_t);
    }
    // A copy that ends in NUL; the empty text costs nothing.
    char* text(const char* text, std::size_t length) noexcept;
    // Makes a block larger, in place where that is possible.
    void* extend(void* block, std::size_t old_size, std::size_t new_size) noexcept;
    const VeldRemnant* remnant(const char* text, std::size_t length) noexcept;

    // Offers memory that would be given back otherwise: pages of at most that size, which it may reduce, or null.
    using Spare = std::function<char*(std::size_t& size)>;
    void spare(Spare offer) { m_spare = std::move(offer); }

    VeldChunk* first_chunk() const { return m_first; }
    VeldChunk* last_chunk() const { return m_chunk; }
    VeldNotes& notes() { return m_notes; }
    VeldChangeLog& changes() { return m_changes; }
    const std::shared_ptr<VeldSelectLog>& selects() { return m_selects; }
    std::unordered_map<const VeldAggregate*, VeldLargeAggregate>& large() { return m_large; }
    // What a file held for texts that would be written otherwise.
    std::unordered_map<const char*, const char*>& forms() { return m_forms; }

private:
    // A block too large for a chunk; its memory follows.
    struct Block {
        Block* next;
        Block* previous;
    };
    void enter(Block* block) noexcept;
    void leave(Block* block) noexcept;
    void* allocate_elsewhere(std::size_t size) noexcept;
    bool next_chunk(std::size_t size) noexcept;

    char* m_next = nullptr;
    char* m_limit = nullptr;
    VeldChunk* m_chunk = nullptr;
    VeldChunk* m_first = nullptr;
    VeldDesignSection* m_section;
    std::size_t m_region = 0;       // size of the last region
    char* m_region_next = nullptr;  // its first unused chunk
    char* m_region_end = nullptr;
    Spare m_spare;
    Block* m_blocks = nullptr;
    VeldNotes m_notes;
    VeldChangeLog m_changes;
    std::shared_ptr<VeldSelectLog> m_selects = std::make_shared<VeldSelectLog>();
    std::unordered_map<const VeldAggregate*, VeldLargeAggregate> m_large;
    std::unordered_map<const char*, const char*> m_forms;
};

// Without taking any itself.
void veld_report_no_memory() noexcept;
