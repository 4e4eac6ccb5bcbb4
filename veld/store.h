// The memory of a design section, and what is remembered beside its objects. Internal.
#pragma once

#include <veld/annex.h>
#include <veld/design.h>
#include <veld/numbers.h>
#include <veld/union.h>

#include <functional>
#include <map>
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

// What a file held in the place of a reference that could not be made. Slots hold an odd address in it, where no object
// can lie, and find zeros there: so it reads as null, and is never taken for the place of a deleted object.
struct VeldRemnant {
    const void* none[2];
    const char* text;

    void* slot_value() const { return const_cast<char*>(reinterpret_cast<const char*>(this)) + 1; }
    static const VeldRemnant* at(const void* slot_value) {
        auto address = reinterpret_cast<std::uintptr_t>(slot_value);
        if (!(address & 1) || address == veld_unresolved) return nullptr;
        return reinterpret_cast<const VeldRemnant*>(address - 1);
    }
};

// What is remembered of single values and objects; few have any.
class VeldNotes {
public:
    enum class Kind : unsigned char {
        zero,      // the zero in the slot is a value
        absent,    // the zero in the slot is none, and a file has '$' there
        text,      // what a file held instead of a value
        pending,   // the marker in the slot stands for the object of this number
        partials,  // partial records for which the object has no part (slot: null)
        keyword,   // the names under which a file held the record or its parts, with blanks between them, and a bit for
                   // each value that it had no place for (slot: null + 1)
        number,    // an object's number, when it is too large for the object (slot: null + 2)
        length,    // how many values a record has for the entity, and the text of those beyond (slot: its type)
        single,    // an aggregate's only value had no parentheses around it (slot: null + 3)
        zeros,     // a bit for each of some slots whose zero is a value, and for each whose zero is none
    };
    struct Note {
        Kind kind;
        const char* text = nullptr;
        std::uint64_t number = 0;
        VeldTypePtr* type = nullptr;
    };
    static const void* partials_slot() { return nullptr; }
    static const void* keyword_slot() { return reinterpret_cast<const void*>(std::uintptr_t{1}); }
    static const void* number_slot() { return reinterpret_cast<const void*>(std::uintptr_t{2}); }
    static const void* single_slot() { return reinterpret_cast<const void*>(std::uintptr_t{3}); }
    static const void* length_slot(const VeldType* entity) { return entity; }

    static VeldNotes& of(const VeldObject* owner);

    const Note* find(const VeldObject* owner, const void* slot) const;
    void put(VeldObject* owner, const void* slot, Note note);
    void forget(VeldObject* owner, const void* slot);
    void forget_all(VeldObject* owner);
    // The texts among them.
    std::vector<const char*> texts(const VeldObject* owner) const;
    // Those of the owner's marked slots whose objects are there meanwhile get them.
    void resolve(VeldObject* owner);
    // The slots from begin to end moved.
    void shift(VeldObject* owner, const char* begin, const char* end, const char* to);
    void clear();

    void add_manager(VeldObject* owner, VeldManager* manager);
    VeldManager* find_manager(VeldObject* owner, unsigned type) const;

private:
    // An object can have many zeros: those in the same part of its memory share a note.
    struct Zeros {
        const void* slot;  // of the note
        std::uint64_t value, absent;
    };
    static Zeros zeros_at(const void* slot);

    std::map<std::pair<const VeldObject*, const void*>, Note> m_notes;
    std::unordered_map<VeldObject*, std::vector<std::unique_ptr<VeldManager>>> m_managers;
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
    // Large blocks go back at once, others with the section.
    void release(void* block) noexcept;
    const VeldRemnant* remnant(const char* text, std::size_t length) noexcept;

    // Offers memory that would be given back otherwise: pages of at most that size, which it may reduce, or null.
    using Spare = std::function<char*(std::size_t& size)>;
    void spare(Spare offer) { m_spare = std::move(offer); }

    VeldChunk* first_chunk() const { return m_first; }
    VeldChunk* last_chunk() const { return m_chunk; }
    VeldNotes& notes() { return m_notes; }
    VeldAnnexes& annexes() { return m_annexes; }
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
    VeldAnnexes m_annexes;
    std::unordered_map<const char*, const char*> m_forms;
};

class VeldDesign::State {
public:
    explicit State(VeldDesign* design) : section(design) {}

    std::string name;
    std::atomic<int> holders{1};  // the workspace and the designs that use it as a schema
    VeldDesignSection section;
    VeldAPContext* context = nullptr;
    struct OwnContext : VeldAPContext {
        OwnContext(const char* name, int number) : VeldAPContext(name, number, false) {}
    };
    std::vector<std::unique_ptr<OwnContext>> own_contexts;
    std::vector<VeldDesign*> schemas;
    std::unordered_map<std::string, VeldObject*> names;
    std::unordered_map<std::string, VeldDomain*> domains;
    DictionaryOfString* aliases = nullptr;
    bool usable_schema = false;

    VeldNumbers numbers;

    // The highest number, as long as all objects are known to have one of their own, in ascending order; else 0.
    std::uint64_t last_in_order = 0;

    // Of the exchange file that the design came from.
    std::vector<VeldObject*> headers;
    void add_header(VeldObject* just_made) {
        section.store().hide_last_entity();
        headers.push_back(just_made);
    }
    VeldAPContext* file_context = nullptr;  // the protocol chosen at reading

    // What texts that were kept refer to by the numbers of the file, in their order. No record has those without
    // object.
    struct KeptReference {
        std::uint64_t number;
        VeldObject* object;
    };
    std::vector<KeptReference> kept_references;

    // Of objects that deferred references wait for.
    std::vector<std::uint64_t> awaited_numbers;

    // Of a schema: combined classes in order, those that come first when none fits exactly, and the names of
    // defined types with what stores their values.
    std::vector<VeldType*> complexes;
    std::vector<VeldType*> fit_priority;
    struct DefinedType {
        VeldDomain* stored_as;
        std::string declared_on;  // another defined type, or empty
    };
    std::unordered_map<std::string, DefinedType> defined_types;
};

// A member of a select, and those of the selects around it that lead there.
struct VeldMemberPath {
    struct Step {
        VeldType* select;
        unsigned member;
        VeldType* type() const { return select->variables()[member].type->operator->(); }
    };
    std::vector<Step> steps;  // the outermost select first; none when nothing fits
    bool renamed = false;     // the member is that of a type on which the one asked for is declared

    // Looks for a member in a select, then in the selects among its members, and so on. `fit` tells how well a member
    // fits: the lower the better, `absent` not at all.
    using Fit = std::function<unsigned(const VeldVariable&, const VeldType*)>;
    static VeldMemberPath nearest(VeldType* select, const Fit& fit);
    // The member for an object: nearest to its class, in as few selects as possible.
    static VeldMemberPath nearest(VeldType* select, const VeldType* of);

    // New selects along the path, the last one without its value; null when there is no memory.
    VeldUnion* make(VeldDesignSection* section, VeldUnion*& innermost) const;
};

// What a slot of the type can hold of the object: its part of that type, or a new select that holds it. Null when
// neither exists.
void* veld_value_for(VeldTypePtr& type, VeldObject* object, VeldDesignSection* section);
bool veld_fits(VeldTypePtr& type, VeldObject* object);

// What a record holds for a field without a value of its own: "$", "*", "()" or what a file held there. Null when
// the field has a value.
const char* veld_blank(VeldObject* object, const VeldField& field, void* slot);

// Leaves the field without a value and remembers the text, which stands as it is in a record, unless the field would
// be written so anyway.
void veld_keep_text(VeldObject* object, const VeldField& field, void* slot, const char* text, std::size_t length);

std::size_t veld_slot_size(VeldKind kind);
bool veld_is_zero(VeldKind kind, const void* slot);  // false for what is no number
// Whether the slot of a number, enumeration value or text holds what stands for none: 0, -1 or null.
bool veld_is_unset(VeldKind kind, const void* slot);

std::string veld_lower(std::string text);

// The time, as headers of files have it.
std::string veld_time_stamp();

// Without taking any itself.
void veld_report_no_memory() noexcept;
