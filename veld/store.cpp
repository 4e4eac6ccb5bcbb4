#include <veld/pages.h>
#include <veld/store.h>

#include <atomic>
#include <cstdlib>
#include <utility>

namespace {

// Which chunk-sized pieces of the address space are chunks: two levels over 48-bit addresses, read without locks.
constexpr unsigned half = 14;
static_assert(VeldChunk::size == std::size_t{1} << (48 - 2 * half));
using Leaf = std::atomic<bool>[std::size_t{1} << half];
std::atomic<Leaf*> roots[std::size_t{1} << half];

std::atomic<bool>* place_of(const void* address, bool make) {
    std::uintptr_t number = reinterpret_cast<std::uintptr_t>(address) / VeldChunk::size;
    if (number >> (2 * half)) return nullptr;
    std::atomic<Leaf*>& root = roots[number >> half];
    Leaf* leaf = root.load(std::memory_order_acquire);
    if (!leaf) {
        if (!make) return nullptr;
        auto* made = static_cast<Leaf*>(std::calloc(1, sizeof(Leaf)));
        if (!made) return nullptr;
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
        std::size_t size = chunk->region;
        do chunk = chunk->next;
        while (chunk && !chunk->region);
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
    if (size > VeldChunk::size - sizeof(VeldChunk) - sizeof(void*)) return false;
    std::size_t region = 0;
    if (m_region_next == m_region_end) {
        // A small design takes one chunk; larger ones take more at a time.
        region = m_region ? m_region * 2 : VeldChunk::size;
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
    auto* chunk = reinterpret_cast<VeldChunk*>(m_region_next);
    m_region_next += VeldChunk::size;
    *chunk = {m_section, nullptr, region, chunk->entries_end(), {}};
    (m_chunk ? m_chunk->next : m_first) = chunk;
    m_chunk = chunk;
    m_next = reinterpret_cast<char*>(chunk + 1);
    m_limit = reinterpret_cast<char*>(chunk->entries_end());
    return true;
}

void* VeldDesignSection::Store::allocate_elsewhere(std::size_t size) noexcept {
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
    new_size = (new_size + 7) & ~std::size_t{7};
    if (!block) return allocate(new_size);
    if (static_cast<char*>(block) + old_size == m_next &&
        new_size - old_size <= static_cast<std::size_t>(m_limit - m_next)) {
        m_next += new_size - old_size;
        return block;
    }
    if (!VeldDesignSection::of(block)) {
        Block* old_block = static_cast<Block*>(block) - 1;
        leave(old_block);
        auto* moved = static_cast<Block*>(std::realloc(old_block, sizeof(Block) + new_size));
        enter(moved ? moved : old_block);
        return moved ? moved + 1 : nullptr;
    }
    void* copy = allocate(new_size);
    if (copy) std::memcpy(copy, block, old_size);
    return copy;
}

void VeldDesignSection::Store::release(void* block) noexcept {
    if (VeldDesignSection::of(block)) return;
    Block* old_block = static_cast<Block*>(block) - 1;
    leave(old_block);
    std::free(old_block);
}

char* VeldDesignSection::Store::text(const char* text, std::size_t length) noexcept {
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

VeldDesignSection* VeldDesignSection::of(const void* address) noexcept {
    std::atomic<bool>* place = place_of(address, false);
    return place && place->load(std::memory_order_acquire) ? VeldChunk::of(address)->section : nullptr;
}

VeldDesignSection& VeldDesignSection::process() {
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

static Vacant** vacant_of(std::size_t size) {
    return size / sizeof(void*) < std::size(vacant) ? &vacant[size / sizeof(void*)] : nullptr;
}

static void give_back(VeldAggregate* aggregate) {
    std::size_t size = aggregate->classType()->size();
    aggregate->~VeldAggregate();
    std::memset(static_cast<void*>(aggregate), 0, size);
    if (Vacant** first = vacant_of(size)) *first = new (aggregate) Vacant{nullptr, *first};
}

void* veld_new(std::size_t size, VeldDesignSection* section, VeldDomain*, VeldTypePtr& type) noexcept {
    VeldDesignSection::Store& store = section ? section->store() : VeldDesignSection::Store::of(nullptr);
    VeldType* of = type.operator->();
    if (of->kind() != VeldKind::object) {
        Vacant** first = section ? nullptr : vacant_of(size);
        if (!first || !*first) return store.allocate(size);
        return std::exchange(*first, (*first)->next);
    }
    if (size != of->size()) {
        report_class();
        return nullptr;
    }
    return store.allocate_entity(size, of);
}

VeldNotes& VeldNotes::of(const VeldObject* owner) {
    // A design lies on the heap, but what is its own concerns no other thread.
    if (auto* design = VeldDesignSection::of(owner) ? nullptr : dynamic_cast<const VeldDesign*>(owner))
        return const_cast<VeldDesign*>(design)->dflt_section()->store().notes();
    return VeldDesignSection::Store::of(owner).notes();
}

VeldNotes::Zeros VeldNotes::zeros_at(const void* slot) {
    constexpr std::uintptr_t together = 32, no_address = ~(~std::uintptr_t{0} >> 1);
    auto address = reinterpret_cast<std::uintptr_t>(slot);
    std::uint64_t bit = std::uint64_t{1} << address % together;
    return {reinterpret_cast<const void*>((address - address % together) | no_address), bit, bit << together};
}

const VeldNotes::Note* VeldNotes::find(const VeldObject* owner, const void* slot) const {
    auto note = m_notes.find({owner, slot});
    if (note != m_notes.end()) return &note->second;
    Zeros zeros = zeros_at(slot);
    note = m_notes.find({owner, zeros.slot});
    if (note == m_notes.end()) return nullptr;
    static const Note value{Kind::zero}, absent{Kind::absent, "$"};
    return note->second.number & zeros.value ? &value : note->second.number & zeros.absent ? &absent : nullptr;
}

void VeldNotes::put(VeldObject* owner, const void* slot, Note note) {
    if (owner->is_noted()) forget(owner, slot);
    if (note.kind == Kind::zero || note.kind == Kind::absent) {
        Zeros zeros = zeros_at(slot);
        m_notes.try_emplace({owner, zeros.slot}, Note{Kind::zeros}).first->second.number |=
            note.kind == Kind::zero ? zeros.value : zeros.absent;
    } else {
        m_notes[{owner, slot}] = note;
    }
    owner->m_flags |= VeldObject::flag_noted;
}

void VeldNotes::forget(VeldObject* owner, const void* slot) {
    m_notes.erase({owner, slot});
    Zeros zeros = zeros_at(slot);
    auto others = m_notes.find({owner, zeros.slot});
    if (others != m_notes.end() && !(others->second.number &= ~(zeros.value | zeros.absent))) m_notes.erase(others);
    auto other = m_notes.lower_bound({owner, nullptr});
    if (!owner->is_annexed() && (other == m_notes.end() || other->first.first != owner))
        owner->m_flags &= static_cast<std::uint8_t>(~VeldObject::flag_noted);
}

std::vector<const char*> VeldNotes::texts(const VeldObject* owner) const {
    std::vector<const char*> texts;
    for (auto note = m_notes.lower_bound({owner, nullptr}); note != m_notes.end() && note->first.first == owner; ++note)
        if (note->second.text) texts.push_back(note->second.text);
    return texts;
}

void VeldNotes::resolve(VeldObject* owner) {
    std::vector<void*> slots;
    for (auto note = m_notes.lower_bound({owner, nullptr}); note != m_notes.end() && note->first.first == owner; ++note)
        if (note->second.kind == Kind::pending) slots.push_back(const_cast<void*>(note->first.second));
    for (void* slot : slots) veld_access_object(owner, slot);
}

void VeldNotes::shift(VeldObject* owner, const char* begin, const char* end, const char* to) {
    std::vector<std::pair<const char*, Note>> shifted;
    auto note = m_notes.lower_bound({owner, begin});
    while (note != m_notes.end() && note->first.first == owner && note->first.second < end) {
        shifted.emplace_back(static_cast<const char*>(note->first.second) - begin + to, note->second);
        note = m_notes.erase(note);
    }
    for (auto& [slot, its] : shifted) m_notes[{owner, slot}] = its;
}

// Managers go last and from outside the register: they may delete objects themselves.

void VeldNotes::forget_all(VeldObject* owner) {
    auto first = m_notes.lower_bound({owner, nullptr});
    auto last = first;
    while (last != m_notes.end() && last->first.first == owner) ++last;
    m_notes.erase(first, last);
    auto managers = m_managers.extract(owner);
}

void VeldNotes::clear() {
    while (!m_managers.empty()) auto managers = m_managers.extract(m_managers.begin());
    m_notes.clear();
}

void VeldNotes::add_manager(VeldObject* owner, VeldManager* manager) {
    m_managers[owner].emplace_back(manager);
    owner->m_flags |= VeldObject::flag_managed;
}

VeldManager* VeldNotes::find_manager(VeldObject* owner, unsigned type) const {
    auto managers = m_managers.find(owner);
    if (managers == m_managers.end()) return nullptr;
    for (auto& manager : managers->second)
        if (manager->manager_type() == type) return manager.get();
    return nullptr;
}

static bool holds_text(VeldKind kind) { return kind == VeldKind::text || kind == VeldKind::binary; }

void veld_update_prim(VeldObject* owner, char** slot, const char* value) {
    VeldDesignSection* section = owner->design_section();
    char *old = *slot, *copy = old;
    if (!value || !old || std::strcmp(old, value) != 0) {
        std::size_t length = value ? std::strlen(value) : 0;
        copy = !value    ? nullptr
               : section ? section->store().text(value, length)
                         : static_cast<char*>(std::malloc(length + 1));
        if (value && !copy) return veld_report_no_memory();
        if (value && !section) std::memcpy(copy, value, length + 1);
    }
    veld_store(owner, *slot, copy);
    if (owner->is_noted()) veld_forget_note(owner, slot);
    if (!section && copy != old) std::free(old);
}

void veld_drop_values(void* part, VeldTypePtr& type) noexcept {
    VeldDesignSection* section = VeldDesignSection::of(part);
    if (section && section->design()) return;
    for (const VeldVariable& variable : type->variables()) {
        VeldType* of = variable.type->operator->();
        void* slot = static_cast<char*>(part) + variable.offset;
        if (holds_text(of->kind())) std::free(*static_cast<char**>(slot));
        if (of->aggregate_kind() == VeldAggregateKind::none) continue;
        // One that the program made may be gone already, and its memory with it.
        auto* aggregate = *static_cast<VeldAggregate**>(slot);
        section = VeldDesignSection::of(aggregate);
        if (section && !section->design() && veld_is_object(aggregate) && aggregate->is_owned()) give_back(aggregate);
    }
}

namespace {

std::size_t number_size(VeldKind kind) {
    switch (kind) {
        case VeldKind::real:
            return sizeof(double);
        case VeldKind::single:
            return sizeof(float);
        case VeldKind::integer:
            return sizeof(int);
        case VeldKind::boolean:
        case VeldKind::logical:
            return sizeof(char);
        default:
            return 0;
    }
}

bool is_aggregate(VeldKind kind) {
    return kind == VeldKind::objects || kind == VeldKind::enumerations || kind == VeldKind::values;
}

// What a record holds when nothing is known but that the field is empty; null when that is a value.
const char* usual_blank(const VeldField& field) {
    if (field.redeclared) return "*";
    if (field.optional) return "$";
    if (number_size(field.kind)) return nullptr;
    return is_aggregate(field.kind) ? "()" : "$";
}

}  // namespace

std::size_t veld_slot_size(VeldKind kind) {
    if (std::size_t size = number_size(kind)) return size;
    return kind == VeldKind::enumeration ? sizeof(int) : sizeof(void*);
}

bool veld_is_zero(VeldKind kind, const void* slot) {
    static const char zeros[8] = {};
    std::size_t size = number_size(kind);
    return size && std::memcmp(slot, zeros, size) == 0;
}

bool veld_is_unset(VeldKind kind, const void* slot) {
    if (kind == VeldKind::enumeration) return *static_cast<const int*>(slot) == -1;
    if (holds_text(kind)) return !*static_cast<const char* const*>(slot);
    return veld_is_zero(kind, slot);
}

const char* veld_blank(VeldObject* object, const VeldField& field, void* slot) {
    if (number_size(field.kind) || field.kind == VeldKind::enumeration || holds_text(field.kind)) {
        if (!veld_is_unset(field.kind, slot)) return nullptr;
    } else {
        const void* held = *static_cast<void**>(slot);
        if (reinterpret_cast<std::uintptr_t>(held) == veld_unresolved) return nullptr;
        if (veld_is_object(held)) {
            if (!is_aggregate(field.kind)) return nullptr;
            auto* aggregate = static_cast<const VeldAggregate*>(held);
            if (!aggregate->is_provisional()) return nullptr;
            held = aggregate->held_before();
        }
        const VeldRemnant* remnant = VeldRemnant::at(held);
        return remnant ? remnant->text : usual_blank(field);
    }
    if (object->is_noted())
        if (const VeldNotes::Note* note = VeldNotes::of(object).find(object, slot))
            return note->kind == VeldNotes::Kind::zero ? nullptr : note->text;
    return usual_blank(field);
}

void veld_keep_text(VeldObject* object, const VeldField& field, void* slot, const char* text, std::size_t length) {
    const char* usual = usual_blank(field);
    bool note = !usual || std::strlen(usual) != length || std::memcmp(usual, text, length) != 0;
    if (std::size_t size = number_size(field.kind)) {
        std::memset(slot, 0, size);
    } else if (field.kind == VeldKind::enumeration) {
        *static_cast<int*>(slot) = -1;
    } else if (holds_text(field.kind)) {
        *static_cast<char**>(slot) = nullptr;
    } else {
        const VeldRemnant* remnant = note ? VeldDesignSection::Store::of(object).remnant(text, length) : nullptr;
        *static_cast<void**>(slot) = remnant ? remnant->slot_value() : nullptr;
        return;
    }
    if (note && length == 1 && *text == '$')
        VeldNotes::of(object).put(object, slot, {VeldNotes::Kind::absent});
    else if (note)
        VeldNotes::of(object).put(object, slot,
                                  {VeldNotes::Kind::text, VeldDesignSection::Store::of(object).text(text, length)});
    else if (object->is_noted())
        veld_forget_note(object, slot);
}

void veld_note_zero(VeldObject* owner, void* slot) { VeldNotes::of(owner).put(owner, slot, {VeldNotes::Kind::zero}); }

void veld_forget_note(VeldObject* owner, void* slot) { VeldNotes::of(owner).forget(owner, slot); }
