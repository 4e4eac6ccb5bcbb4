/*
 * Hands out the memory of design sections and tells from a bare address which section it lies in.
 * Small requests move a pointer through the current chunk; when that is full, the next is cut from
 * a region of pages, and requests over an eighth of a chunk get a malloc block in a list. A table
 * of chunk addresses lets a pointer be tested before its chunk header is read. In a design, texts
 * and aggregates stay until the section goes, while outside all designs texts are freed and places
 * of small aggregates reused one by one.
 */
#include <veld/blank.h>
#include <veld/pages.h>
#include <veld/store.h>

#include <atomic>
#include <cstdlib>
#include <utility>

namespace {

// Which chunk-sized pieces of the address space are chunks: two levels over 48-bit addresses, read without locks.
constexpr unsigned half = 14;
// The low 20 bits of an address lie inside a chunk; the other 28 split evenly into root and leaf
// index.
static_assert(VeldChunk::size == std::size_t{1} << (48 - 2 * half));
using Leaf = std::atomic<bool>[std::size_t{1} << half];
std::atomic<Leaf*> roots[std::size_t{1} << half];

// For address 0x400200000 the number is 0x4002, which leads to root 1 and flag 2 of its leaf.
// Without make, a missing leaf just means that no chunk was noted there.
std::atomic<bool>* place_of(const void* address, bool make) {
    std::uintptr_t number = reinterpret_cast<std::uintptr_t>(address) / VeldChunk::size;
    // Anything above 48 bits would index past the roots.
    if (number >> (2 * half)) return nullptr;
    std::atomic<Leaf*>& root = roots[number >> half];
    Leaf* leaf = root.load(std::memory_order_acquire);
    if (!leaf) {
        if (!make) return nullptr;
        auto* made = static_cast<Leaf*>(std::calloc(1, sizeof(Leaf)));
        if (!made) return nullptr;
        // Two threads may make the same leaf. The exchange that fails loads the winner's pointer
        // into leaf, so the loser frees its own and both use one. A published leaf is never freed,
        // which is why readers need no lock.
        if (root.compare_exchange_strong(leaf, made, std::memory_order_acq_rel))
            leaf = made;
        else
            std::free(made);
    }
    return &(*leaf)[number & ((1u << half) - 1)];
}

// Says that these are chunks; false when there is no memory to note it.
bool note_chunks(char* base, std::size_t size) {
    for (std::size_t offset = 0; offset < size; offset += VeldChunk::size) {
        std::atomic<bool>* place = place_of(base + offset, true);
        // Pieces marked before the failure stay marked, so the caller has to clear them.
        if (!place) return false;
        place->store(true, std::memory_order_release);
    }
    return true;
}

void forget_chunks(char* base, std::size_t size) {
    for (std::size_t offset = 0; offset < size; offset += VeldChunk::size)
        if (std::atomic<bool>* place = place_of(base + offset, false)) place->store(false, std::memory_order_release);
}

constexpr std::size_t largest_region = std::size_t{8} << 20;
constexpr std::size_t largest_in_chunk = VeldChunk::size / 8;

char empty_text[] = "";

}  // namespace

VeldDesignSection::Store::~Store() {
    m_notes.clear();  // managers may still look at their objects
    for (VeldChunk* chunk = m_first; chunk;) {
        auto* base = reinterpret_cast<char*>(chunk);
        // The size and the links are stored in the chunks themselves, so they are read before the
        // pages go.
        std::size_t size = chunk->region;
        // Chunks of one region follow each other in the list and only the first has a nonzero
        // region, so this stops at the start of the next region.
        do chunk = chunk->next;
        while (chunk && !chunk->region);
        // The marks go first, since the addresses may be in other use as soon as the pages are
        // given back.
        forget_chunks(base, size);
        veld_give_pages(base, size);
    }
    while (m_blocks) {
        Block* block = m_blocks;
        m_blocks = block->next;
        std::free(block);
    }
}

bool VeldDesignSection::Store::next_chunk(std::size_t size) noexcept {
    // A fresh chunk must hold its header, the object and the object's entry, for which the extra
    // pointer size leaves room.
    if (size > VeldChunk::size - sizeof(VeldChunk) - sizeof(void*)) return false;
    std::size_t region = 0;
    if (m_region_next == m_region_end) {
        // A small design takes one chunk; larger ones take more at a time.
        region = m_region ? m_region * 2 : VeldChunk::size;
        // Regions grow from 1 MB through 2 and 4 to 8 MB and stay there. If m_spare reduces one,
        // doubling goes on from the reduced size.
        if (region > largest_region) region = largest_region;
        char* base = m_spare ? m_spare(region) : nullptr;
        if (!base) base = static_cast<char*>(veld_take_pages(region));
        if (!base) return false;
        if (!note_chunks(base, region)) {
            forget_chunks(base, region);
            veld_give_pages(base, region);
            return false;
        }
        m_region = region;
        m_region_next = base;
        m_region_end = base + region;
    }
    // Here region is 0 unless one was just taken, so only the first chunk of a region records its
    // size, as the destructor needs.
    auto* chunk = reinterpret_cast<VeldChunk*>(m_region_next);
    m_region_next += VeldChunk::size;
    *chunk = {m_section, nullptr, region, chunk->entries_end(), {}};
    (m_chunk ? m_chunk->next : m_first) = chunk;
    m_chunk = chunk;
    // What was left of the previous chunk is not used any more.
    m_next = reinterpret_cast<char*>(chunk + 1);
    m_limit = reinterpret_cast<char*>(chunk->entries_end());
    return true;
}

void* VeldDesignSection::Store::allocate_elsewhere(std::size_t size) noexcept {
    // At most 128 KB surely fits a fresh chunk, so allocate() does not come back here a second
    // time.
    if (size <= largest_in_chunk) return next_chunk(size) ? allocate(size) : nullptr;
    auto* block = static_cast<Block*>(std::malloc(sizeof(Block) + size));
    if (!block) return nullptr;
    enter(block);
    return block + 1;
}

void VeldDesignSection::Store::enter(Block* block) noexcept {
    block->previous = nullptr;
    block->next = m_blocks;
    if (m_blocks) m_blocks->previous = block;
    m_blocks = block;
}

void VeldDesignSection::Store::leave(Block* block) noexcept {
    (block->previous ? block->previous->next : m_blocks) = block->next;
    if (block->next) block->next->previous = block->previous;
}

void* VeldDesignSection::Store::extend(void* block, std::size_t old_size, std::size_t new_size) noexcept {
    old_size = (old_size + 7) & ~std::size_t{7};
    // Rounded as in allocate(), or the end of the block would not meet m_next: 20 bytes count as
    // 24, and 50 as 56.
    new_size = (new_size + 7) & ~std::size_t{7};
    if (!block) return allocate(new_size);
    // The newest piece of the chunk can grow in place as long as it stays below the entries; from
    // 24 to 56 bytes, m_next moves on by 32.
    if (static_cast<char*>(block) + old_size == m_next &&
        new_size - old_size <= static_cast<std::size_t>(m_limit - m_next)) {
        m_next += new_size - old_size;
        return block;
    }
    // A block that lies in no chunk came from malloc and has its Block header just before it.
    if (!VeldDesignSection::of(block)) {
        Block* old_block = static_cast<Block*>(block) - 1;
        // realloc may move the block, so its neighbours must not point to it meanwhile. If it
        // fails, the old block is still valid and goes back into the list, so that the destructor
        // frees it.
        leave(old_block);
        auto* moved = static_cast<Block*>(std::realloc(old_block, sizeof(Block) + new_size));
        enter(moved ? moved : old_block);
        return moved ? moved + 1 : nullptr;
    }
    void* copy = allocate(new_size);
    if (copy) std::memcpy(copy, block, old_size);
    return copy;
}

char* VeldDesignSection::Store::text(const char* text, std::size_t length) noexcept {
    // Empty texts share one static array, so a text from here must never be passed to free().
    if (length == 0) return empty_text;
    char* copy = static_cast<char*>(allocate(length + 1));
    if (copy) {
        std::memcpy(copy, text, length);
        copy[length] = '\0';
    }
    return copy;
}

const VeldRemnant* VeldDesignSection::Store::remnant(const char* text, std::size_t length) noexcept {
    const char* copy = this->text(text, length);
    void* place = copy ? allocate(sizeof(VeldRemnant)) : nullptr;
    if (!place) return nullptr;
    return new (place) VeldRemnant{{}, copy};
}

VeldDesignSection::VeldDesignSection(VeldDesign* design) : m_design(design), m_store(new Store(this)) {}

VeldDesignSection::~VeldDesignSection() = default;

// The mark is tested first, because rounding down an address outside all chunks would lead to
// foreign memory. Large malloc blocks of a section therefore give null as well.
VeldDesignSection* VeldDesignSection::of(const void* address) noexcept {
    std::atomic<bool>* place = place_of(address, false);
    return place && place->load(std::memory_order_acquire) ? VeldChunk::of(address)->section : nullptr;
}

VeldDesignSection& VeldDesignSection::process() {
    // Never deleted, so objects outside all designs can still use it while statics are destroyed.
    // Its null design tells it from the sections of designs.
    static auto* section = new VeldDesignSection(nullptr);
    return *section;
}

VeldDesignSection::Store& VeldDesignSection::Store::of(const VeldObject* owner) {
    VeldDesignSection* section = VeldDesignSection::of(owner);
    return (section ? section : &process())->store();
}

void veld_report_no_memory() noexcept {
    veld_send({VeldSeverity::error, "There is no memory left; a value was not stored.", nullptr, 0, 0});
}

static void report_class() {
    veld_send({VeldSeverity::error,
               "Only objects of registered classes can be made; data of your own goes into a VeldManager.", nullptr, 0,
               0});
}

void veld_refuse_class() {
    report_class();
    throw std::bad_alloc();
}

// Places of aggregates whose objects, outside all designs, are gone. Like all that was deleted they begin with a null.
struct Vacant {
    void* none;
    Vacant* next;
};
static Vacant* vacant[8];

// With eight-byte pointers, 40 bytes go to list 5; from 64 bytes on there is no list, and such
// places are not used again.
static Vacant** vacant_of(std::size_t size) {
    return size / sizeof(void*) < std::size(vacant) ? &vacant[size / sizeof(void*)] : nullptr;
}

// Whether it goes with an object outside all designs. One that the program made may be gone already, and its memory
// too.
static bool is_owned(VeldAggregate* aggregate) {
    // The order matters: the address is looked up without touching the aggregate, and only memory
    // in a chunk of the process-wide section is then read as an object.
    VeldDesignSection* section = VeldDesignSection::of(aggregate);
    return section && !section->design() && veld_is_object(aggregate) && aggregate->is_owned();
}

static void give_back(VeldAggregate* aggregate) {
    if (!is_owned(aggregate)) return;
    // Asked before the destructor runs, since the object itself knows its class.
    std::size_t size = aggregate->classType()->size();
    aggregate->~VeldAggregate();
    std::memset(static_cast<void*>(aggregate), 0, size);
    // The link goes into the second word, so the place still begins with a null.
    if (Vacant** first = vacant_of(size)) *first = new (aggregate) Vacant{nullptr, *first};
}

void veld_replace_aggregate(VeldObject* owner, void* aggregate) {
    // Until the owner goes, the program may use it, also for another object.
    struct Replaced : VeldManager {
        VeldAggregate* aggregate;

        explicit Replaced(void* replaced) : aggregate(static_cast<VeldAggregate*>(replaced)) {}
        ~Replaced() override { give_back(aggregate); }
        unsigned manager_type() override { return 0; }  // nobody looks for it
    };
    if (is_owned(static_cast<VeldAggregate*>(aggregate))) owner->add_manager(new Replaced(aggregate));
}

void* veld_new(std::size_t size, VeldDesignSection* section, VeldDomain*, VeldTypePtr& type) noexcept {
    VeldDesignSection::Store& store = section ? section->store() : VeldDesignSection::Store::of(nullptr);
    VeldType* of = type.operator->();
    if (of->kind() != VeldKind::object) {
        Vacant** first = section ? nullptr : vacant_of(size);
        if (!first || !*first) return store.allocate(size);
        // Takes the first place off the list. Its second word still holds the old link, so the
        // memory is not all zero.
        return std::exchange(*first, (*first)->next);
    }
    // A derived class with members of its own, for example, asks for more than the registered
    // size; it is turned down before it gets an entry under this type.
    if (size != of->size()) {
        report_class();
        return nullptr;
    }
    return store.allocate_entity(size, of);
}

void veld_update_prim(VeldObject* owner, char** slot, const char* value) {
    VeldDesignSection* section = owner->design_section();
    char *old = *slot, *copy = old;
    // An equal text keeps its old pointer, so nothing is copied or freed for it.
    if (!value || !old || std::strcmp(old, value) != 0) {
        std::size_t length = value ? std::strlen(value) : 0;
        copy = !value    ? nullptr
               : section ? section->store().text(value, length)
                         : static_cast<char*>(std::malloc(length + 1));
        // The slot still holds the old value when the copy fails.
        if (value && !copy) return veld_report_no_memory();
        if (value && !section) std::memcpy(copy, value, length + 1);
    }
    veld_store(owner, *slot, copy);
    if (owner->is_noted()) veld_forget_note(owner, slot);
    // Freed last, as value may point into the old text and the slot referred to it until the
    // store. In a section the old text stays until the section goes.
    if (!section && copy != old) std::free(old);
}

void veld_drop_values(void* part, VeldTypePtr& type) noexcept {
    VeldDesignSection* section = VeldDesignSection::of(part);
    // In a design, texts and aggregates go with the section's memory and must not be freed singly.
    if (section && section->design()) return;
    for (const VeldVariable& variable : type->variables()) {
        VeldType* of = variable.type->operator->();
        void* slot = static_cast<char*>(part) + variable.offset;
        if (veld_holds_text(of->kind())) std::free(*static_cast<char**>(slot));
        if (of->aggregate_kind() != VeldAggregateKind::none) give_back(*static_cast<VeldAggregate**>(slot));
    }
}
