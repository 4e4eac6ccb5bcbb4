/*
 * Decides what a record shows for a field that holds no value, and stores that state when such a
 * text is read. Numbers, enumeration values and texts mark it with 0, -1 or null in the slot, and
 * a note kept for the object tells an intended zero or an unusual text from the usual blank. Other
 * slots hold pointers and need no note: the remnant of the text sits in the slot itself.
 * veld_keep_text writes what veld_blank later looks up, so both must treat each kind alike.
 */
#include <veld/aggregate.h>
#include <veld/blank.h>
#include <veld/store.h>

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
    // The order counts: a field that is both redeclared and optional gives "*". A required number
    // has no usual blank, because its 0 is a value.
    if (field.redeclared) return "*";
    if (field.optional) return "$";
    if (number_size(field.kind)) return nullptr;
    return is_aggregate(field.kind) ? "()" : "$";
}

}  // namespace

bool veld_is_zero(VeldKind kind, const void* slot) {
    static const char zeros[8] = {};
    std::size_t size = number_size(kind);
    // Bytes are compared, so -0.0, whose sign bit is set, does not count as zero.
    return size && std::memcmp(slot, zeros, size) == 0;
}

bool veld_is_unset(VeldKind kind, const void* slot) {
    if (kind == VeldKind::enumeration) return *static_cast<const int*>(slot) == -1;
    if (veld_holds_text(kind)) return !*static_cast<const char* const*>(slot);
    return veld_is_zero(kind, slot);
}

const char* veld_blank(VeldObject* object, const VeldField& field, void* slot) {
    if (number_size(field.kind) || field.kind == VeldKind::enumeration || veld_holds_text(field.kind)) {
        if (!veld_is_unset(field.kind, slot)) return nullptr;
    } else {
        const void* held = *static_cast<void**>(slot);
        if (reinterpret_cast<std::uintptr_t>(held) == veld_unresolved) return nullptr;
        if (veld_is_object(held)) {
            if (!is_aggregate(field.kind)) return nullptr;
            auto* aggregate = static_cast<const VeldAggregate*>(held);
            if (!aggregate->is_provisional()) return nullptr;
            // For a provisional aggregate the answer comes from what the slot held before it.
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
    // The length is compared first, as the text need not end in a null. An optional field given
    // "$" needs no note; a required integer given "$" does.
    bool note = !usual || std::strlen(usual) != length || std::memcmp(usual, text, length) != 0;
    if (std::size_t size = number_size(field.kind)) {
        std::memset(slot, 0, size);
    } else if (field.kind == VeldKind::enumeration) {
        *static_cast<int*>(slot) = -1;
    } else if (veld_holds_text(field.kind)) {
        *static_cast<char**>(slot) = nullptr;
    } else {
        const VeldRemnant* remnant = note ? VeldDesignSection::Store::of(object).remnant(text, length) : nullptr;
        *static_cast<void**>(slot) = remnant ? remnant->slot_value() : nullptr;
        return;
    }
    // When the blank is the usual one, an older note has to go, or veld_blank would still answer
    // from it.
    if (note && length == 1 && *text == '$')
        VeldNotes::of(object).put(object, slot, {VeldNotes::Kind::absent});
    else if (note)
        VeldNotes::of(object).put(object, slot,
                                  {VeldNotes::Kind::text, VeldDesignSection::Store::of(object).text(text, length)});
    else if (object->is_noted())
        veld_forget_note(object, slot);
}
