// What is remembered of objects and their values beside them. Internal.
#pragma once

#include <veld/object.h>

#include <map>
#include <memory>
#include <unordered_map>
#include <vector>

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
        partials,  // partial records for which the object has no part, and a bit for each of its parts that the record
                   // lacks, in the order of entities_of (slot: null)
        keyword,   // the names under which a file held the record or its parts, with blanks between them, and a bit for
                   // each value that it had no place for; of a select, the name of its value's type (slot: null + 1)
        number,    // an object's number, when the object has no room for it (slot: null + 2)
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
    bool has_any(const VeldObject* owner, const void* begin, const void* end) const;  // of the slots from begin to end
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
