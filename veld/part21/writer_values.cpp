// What the records hold.
#include <veld/part21/numerals.h>
#include <veld/part21/text.h>
#include <veld/part21/writer.h>

#include <algorithm>
#include <cmath>

using namespace p21;

// Parts with the same virtual table lie alike in their objects.
static VeldObject* object_of(WriterPlans::Shape& shape, void* part) {
    void* table;
    std::memcpy(&table, part, sizeof table);
    // The shape remembers the last table and distance, so that address() is called again only when
    // the table changes. If a part at 1000 has its object at 1016, the distance is 16, and a part
    // at 2000 with the same table gives 2016.
    if (table != shape.table) {
        VeldObject* object = shape.type->address()(part);
        shape.table = table;
        shape.object = reinterpret_cast<char*>(object) - static_cast<char*>(part);
    }
    return reinterpret_cast<VeldObject*>(static_cast<char*>(part) + shape.object);
}

void VeldP21Emitter::write_part(char* start, VeldObject* object, const Part& part, const std::string& opening) {
    m_output.put(opening);
    bool noted = object->is_noted();
    const VeldNotes::Note* length =
        noted ? VeldNotes::of(object).find(object, VeldNotes::length_slot(part.entity)) : nullptr;
    const Field *first = part.fields.data(), *end = first + part.fields.size();
    // The note's number is a count of values. Fields beyond it are dropped from the end, as long
    // as they are blank. With five fields and a number of 3, the last two go if both are blank; if
    // the fifth has a value, all five are written, since a gap would shift the values.
    if (length)
        while (static_cast<std::uint64_t>(end - first) > length->number &&
               veld_blank(object, *end[-1].field, start + end[-1].offset))
            --end;
    // Characters go straight into the reserved room and count only once written() or room_after()
    // is told where they end. That must happen before anything else writes to the output, and new
    // room must be asked for afterwards.
    char* out = m_output.room(room_for_usual);
    for (const Field* field = first; field != end; ++field) {
        if (field != first) *out++ = ',';
        char* slot = start + field->offset;
        // In an object with notes, or a field that can be absent, zero may stand for no value, so
        // the short way has to refuse it. What a refused attempt left behind out is not counted
        // and gets overwritten; the same goes for the digits of a field that wants a whole number.
        if (char* next = write_usual(*field->shape, slot, out, !noted && !field->can_be_absent);
            next && !field->whole_number) {
            out = m_output.room_after(next, room_for_usual);
        } else {
            m_output.written(out);
            write_field(*field, object, slot);
            out = m_output.room(room_for_usual);
        }
    }
    if (length) {
        m_output.written(out);
        // The text of the note follows the last field, inside the parenthesis. It goes through the
        // output itself, hence the new room for the one character that is left.
        m_kept.write(length->text, object, m_number);
        out = m_output.room(1);
    }
    *out++ = ')';
    m_output.written(out);
}

// Most of a file are short lists and values without any peculiarity. They are written here, where there is room for
// them; null stands for all others, which take the long way through write_field.
inline char* VeldP21Emitter::write_usual(Shape& shape, const char* slot, char* out, bool zero_is_value) {
    constexpr unsigned longest_text = 100, longest_list = 16;
    // The room has to take the fullest list, 16 elements and two parentheses, because nothing
    // below checks for space.
    static_assert(room_for_usual >= longest_list * longest_number + 2 && room_for_usual <= Output::most_at_once);
    switch (shape.kind) {
        case VeldKind::object:
            return write_usual_reference(shape, *reinterpret_cast<void* const*>(slot), out);
        case VeldKind::text: {
            const char* text = *reinterpret_cast<const char* const*>(slot);
            if (!text) return nullptr;
            *out++ = '\'';
            // A text of exactly 100 characters passes, as the loop ends at its terminator; with
            // 101 the end is met first and the text is refused. Characters that need encoding are
            // refused too.
            for (const char* end = text + longest_text; *text; *out++ = *text++)
                if (!is_plain(*text) || text == end) return nullptr;
            *out++ = '\'';
            return out;
        }
        case VeldKind::real: {
            double value = *reinterpret_cast<const double*>(slot);
            return std::isfinite(value) && (zero_is_value || value != 0) ? write_real(out, value) : nullptr;
        }
        case VeldKind::boolean:
        case VeldKind::logical:
            // Unknown and odd values are left to the long way, which can write .U. or warn.
            if (*slot != veld_true && (*slot != veld_false || !zero_is_value)) return nullptr;
            std::memcpy(out, *slot ? ".T." : ".F.", 3);
            return out + 3;
        case VeldKind::values:
        case VeldKind::objects: {
            void* held = *reinterpret_cast<void* const*>(slot);
            if (!veld_is_object(held)) return nullptr;
            auto* aggregate = static_cast<VeldAggregate*>(held);
            unsigned count = aggregate->m_count;
            // Empty lists may be provisional and noted ones may have kept texts, which write_field
            // and write_aggregate look after.
            if (!count || count > longest_list || aggregate->is_noted()) return nullptr;
            *out = '(';
            if (shape.element->kind == VeldKind::real) {
                // Each value is followed by a comma at out, and the next value starts one behind
                // it. The comma after the last value is then overwritten by the closing
                // parenthesis.
                for (auto* value = static_cast<const double*>(aggregate->m_data); count; --count, *out = ',') {
                    if (!std::isfinite(*value)) return nullptr;
                    out = write_real(out + 1, *value++);
                }
            } else if (shape.element->kind == VeldKind::object) {
                // One reference without a living object sends the whole list the long way, where
                // each element is judged by itself.
                for (auto* part = static_cast<void* const*>(aggregate->m_data); count; --count, *out = ',')
                    if (!(out = write_usual_reference(*shape.element, *part++, out + 1))) return nullptr;
            } else {
                return nullptr;
            }
            *out = ')';
            return out + 1;
        }
        default:
            return nullptr;
    }
}

inline char* VeldP21Emitter::write_usual_reference(Shape& shape, void* part, char* out) {
    if (!veld_is_object(part)) return nullptr;
    *out = '#';
    return write_integer(out + 1, m_numbers.of(object_of(shape, part)));
}

void VeldP21Emitter::write_field(const Field& field, VeldObject* object, char* slot) {
    // The messages name the field from here. The short way reports nothing and so does not set it.
    m_field = field.field;
    Shape& shape = *field.shape;
    bool empty = false;
    switch (shape.kind) {
        case VeldKind::real:
            empty = *reinterpret_cast<double*>(slot) == 0;
            break;
        case VeldKind::single:
            empty = *reinterpret_cast<float*>(slot) == 0;
            break;
        case VeldKind::integer:
            empty = *reinterpret_cast<int*>(slot) == 0;
            break;
        case VeldKind::boolean:
        case VeldKind::logical:
            empty = *slot == 0;
            break;
        case VeldKind::enumeration:
            // Zero is the first item of an enumeration, so -1 marks the missing value.
            empty = *reinterpret_cast<int*>(slot) == -1;
            break;
        case VeldKind::text:
        case VeldKind::binary:
            empty = !*reinterpret_cast<char**>(slot);
            break;
        default: {
            void* held = *reinterpret_cast<void**>(slot);
            empty = !veld_is_object(held) || (shape.element && static_cast<VeldAggregate*>(held)->is_provisional());
            // Such a select still exists but its innermost value is null. As the field is
            // optional, '$' is written without reporting a loss. The other kinds of absence go on
            // to write_value, which reports them.
            if (!empty && shape.kind == VeldKind::select && field.field->optional &&
                absence_of(shape, held, object) == Absence::no_object)  // its value was taken out
                return m_output.put('$');
        }
    }
    if (empty) return write_empty(field, object, slot);
    // Infinity and NaN go on to write_value, which writes '$' and reports the loss.
    if (field.whole_number && std::isfinite(*reinterpret_cast<double*>(slot)))
        return write_whole_number(*reinterpret_cast<double*>(slot));
    write_value(shape, slot);
}

// Zero, or no object: that may be a value, none at all, or a reference that leads nowhere.
void VeldP21Emitter::write_empty(const Field& field, VeldObject* object, char* slot) {
    if (field.shape->holds_pointer()) {
        void*& held = *reinterpret_cast<void**>(slot);
        // An unresolved reference is fetched before it is judged. As held refers to the slot
        // itself, the tests below see what the call stored there.
        if (reinterpret_cast<std::uintptr_t>(held) == veld_unresolved) veld_access_object(object, slot);
        // Neither null, nor a remnant, nor a provisional aggregate: either the object has been
        // found by now, or write_value reports that it is gone.
        if (held && !VeldRemnant::at(held) &&
            !(veld_is_object(held) && field.shape->element && static_cast<VeldAggregate*>(held)->is_provisional()))
            return write_value(*field.shape, slot);
    }
    if (const char* blank = veld_blank(object, *field.field, slot)) {
        // An aggregate that a getter made has the text, and may come from another design.
        void* held = field.shape->holds_pointer() ? *reinterpret_cast<void**>(slot) : nullptr;
        return m_kept.write(blank, veld_is_object(held) ? static_cast<VeldAggregate*>(held) : object, m_number);
    }
    if (field.whole_number) return write_whole_number(*reinterpret_cast<double*>(slot));
    // No text explains the emptiness, so the value is taken as it is: a real 0 is written as a
    // number, while a null pointer or an enumeration's -1 fails in flaw and becomes '$' with a
    // loss reported.
    write_value(*field.shape, slot);
}

void VeldP21Emitter::write_whole_number(double value) {
    // The lower bound is included and the upper one is not, as in a signed 64-bit integer. The
    // number is written in spite of the warning; 2.5, for example, warns because its floor is 2.
    if (value != std::floor(value) || value < -0x1p63 || value >= 0x1p63)  // 64 bits
        m_messages.warning(m_number, nullptr, "%s.%s is %g: few readers take that for a whole number.",
                           m_plan->type->name(), m_field->name(), value);
    m_output.written(write_whole(m_output.room(longest_whole_number), value));
}

const char* VeldP21Emitter::flaw(const Shape& shape, const void* slot) {
    switch (shape.kind) {
        case VeldKind::real:
            return std::isfinite(*static_cast<const double*>(slot)) ? nullptr : "it is no finite number";
        case VeldKind::single:
            return std::isfinite(*static_cast<const float*>(slot)) ? nullptr : "it is no finite number";
        case VeldKind::logical:
            return static_cast<unsigned char>(*static_cast<const char*>(slot)) <= veld_unknown ? nullptr
                                                                                               : "it is no LOGICAL";
        case VeldKind::enumeration:
            // The cast turns -1 into the largest unsigned number, so one comparison catches
            // negative values as well as those past the last item.
            return static_cast<unsigned>(*static_cast<const int*>(slot)) < shape.names.size()
                       ? nullptr
                       : "its type has no such item";
        case VeldKind::text:
            return *static_cast<char* const*>(slot) ? nullptr : "there is no text";
        case VeldKind::binary: {
            const char* digits = *static_cast<char* const*>(slot);
            if (!digits) return "there is no text";
            // The digits must reach up to the terminator, as write_sound_value puts them between
            // quotes unchanged.
            const char* end = binary_end(digits);
            return end && !*end ? nullptr : "it is no BINARY";
        }
        case VeldKind::boolean:
        case VeldKind::integer:
            return nullptr;
        default: {
            void* held = *static_cast<void* const*>(slot);
            if (!held) return "there is no object";
            return veld_is_object(held) ? nullptr : "its object is no more";
        }
    }
}

void VeldP21Emitter::write_nothing(const char* reason) {
    // The '$' keeps the place, so that the values behind it do not move up.
    m_output.put('$');
    m_messages.loss(m_number, nullptr, "%s.%s can not be written: %s.", m_plan->type->name(), m_field->name(), reason);
}

void VeldP21Emitter::write_value(Shape& shape, void* slot) {
    if (const char* reason = flaw(shape, slot))
        write_nothing(reason);
    else
        write_sound_value(shape, slot);
}

// Requires that flaw returned null for the same slot: pointers are followed and the tables of
// names are indexed here without another check.
void VeldP21Emitter::write_sound_value(Shape& shape, void* slot) {
    switch (shape.kind) {
        case VeldKind::text:
            return write_text(*static_cast<char**>(slot));
        case VeldKind::object:
            return write_reference(shape, *static_cast<void**>(slot));
        case VeldKind::real:
            return m_output.written(write_real(m_output.room(longest_number), *static_cast<double*>(slot)));
        case VeldKind::single:
            return m_output.written(write_real(m_output.room(longest_number), *static_cast<float*>(slot)));
        case VeldKind::integer: {
            // Widened before the sign is dropped, since 2147483648, the opposite of the smallest
            // 32-bit int, does not fit an int.
            std::int64_t value = *static_cast<int*>(slot);
            char* out = m_output.room(longest_number);
            if (value < 0) *out++ = '-';
            return m_output.written(write_integer(out, static_cast<std::uint64_t>(value < 0 ? -value : value)));
        }
        case VeldKind::boolean:
            if (*static_cast<char*>(slot) == veld_unknown)  // or a bit of some flags
                m_messages.warning(m_number, nullptr, "%s.%s is a BOOLEAN, but holds veld_unknown; .T. was written.",
                                   m_plan->type->name(), m_field->name());
            return m_output.put(*static_cast<char*>(slot) ? ".T." : ".F.", 3);
        case VeldKind::logical: {
            static constexpr char values[][4] = {".F.", ".T.", ".U."};
            return m_output.put(values[static_cast<unsigned char>(*static_cast<char*>(slot))], 3);
        }
        case VeldKind::enumeration:
            return m_output.put(shape.names[static_cast<unsigned>(*static_cast<int*>(slot))]);
        case VeldKind::select:
            return write_select(static_cast<VeldUnion*>(*static_cast<void**>(slot)));
        case VeldKind::binary:
            m_output.put('"');
            m_output.put(*static_cast<char**>(slot));
            return m_output.put('"');
        default:
            write_aggregate(shape, static_cast<VeldAggregate*>(*static_cast<void**>(slot)));
    }
}

void VeldP21Emitter::write_text(const char* text) {
    m_output.put('\'');
    // The map's keys are pointers, so a text is found by its address and not by its characters.
    // The form found is used only if it still decodes to the present text; after a change in place
    // the text is encoded anew.
    auto found = m_forms->find(text);
    const char* form = found == m_forms->end() ? nullptr : found->second;
    std::string decoded;
    bool unchanged = form && decode_text({form, form + std::strlen(form)}, decoded) && decoded == text;
    m_output.put(unchanged ? form : encode_text(text));
    m_output.put('\'');
}

void VeldP21Emitter::write_reference(Shape& shape, void* part) {
    std::uint64_t number = m_numbers.of(object_of(shape, part));
    char* out = m_output.room(longest_number);
    *out++ = '#';
    m_output.written(write_integer(out, number));
}

// On false, '$' has already been written and nothing was pushed, so the caller must return without
// calling leave(). On true it owes one leave().
bool VeldP21Emitter::enter(void* value) {
    if (std::find(m_around.begin(), m_around.end(), value) != m_around.end()) {
        write_nothing("it contains itself");
        return false;
    }
    if (m_around.size() >= deepest_nesting) {
        write_nothing("it is nested too deeply");
        return false;
    }
    m_around.push_back(value);
    return true;
}

// Of selects in each other only the value remains, with its type's name where it has one.
void VeldP21Emitter::write_select(VeldUnion* select) {
    // The shape comes from the class of the select at hand, which need not be the type that the
    // field or the outer select declares.
    Shape& shape = m_plans.shape_of(select->classType().operator->());
    unsigned member = select->member();
    if (member >= shape.members.size()) return write_nothing("its select holds nothing");
    Shape& held = *shape.members[member];
    // Resolved before flaw looks at it, as the mark for an unresolved reference is no object and
    // would be reported as a loss.
    if (reinterpret_cast<std::uintptr_t>(select->m_value.pointer) == veld_unresolved && held.holds_pointer())
        veld_access_object(select, &select->m_value.pointer);
    if (const char* reason = flaw(held, &select->m_value)) return write_nothing(reason);
    if (!enter(select)) return;
    const VeldNotes::Note* note =
        select->is_noted() ? VeldNotes::of(select).find(select, VeldNotes::keyword_slot()) : nullptr;
    const char* name = shape.type->variables()[member].name + 1;
    // An object's reference needs no type name, and an inner select adds its own. For a select in
    // a select that holds a real, the outer one writes nothing around it and the inner one writes
    // the name and the parentheses.
    bool named = held.kind != VeldKind::object && held.kind != VeldKind::select;
    // The kept keyword counts only while it fits the member that is set now. It then replaces the
    // usual name, and gives even an object a name and parentheses.
    if (note && m_names.is_declared_on(note->text, name)) {
        m_output.put(note->text);
        m_output.put('(');
        named = true;
    } else if (named) {
        m_output.put(shape.names[member].data(), shape.names[member].size());
    }
    write_sound_value(held, &select->m_value);
    if (named) m_output.put(')');
    leave();
}

void VeldP21Emitter::write_aggregate(Shape& shape, VeldAggregate* aggregate) {
    Shape& element = *shape.element;
    // Only elements that are selects or aggregates can lead back here. Objects are written as
    // numbers and not entered, so a list of them needs no guard.
    bool nests = element.kind == VeldKind::select || element.element;
    if (nests && !enter(aggregate)) return;
    bool pointers = element.holds_pointer();
    VeldAggregateKind kind = shape.type->aggregate_kind();
    // Sets and bags can hold no '$', and do not mind becoming smaller.
    bool can_shrink = pointers && (kind == VeldAggregateKind::set || kind == VeldAggregateKind::bag);
    // Until one of the list's functions changes it, a value that a file had in the place of a list stays that.
    bool single = aggregate->is_noted() && !aggregate->is_modified() &&
                  VeldNotes::of(aggregate).find(aggregate, VeldNotes::single_slot());
    std::size_t size = pointers ? sizeof(void*) : element.type->size();
    char* data = aggregate->data().as<char>();
    unsigned gone = 0, deleted = 0;
    if (!single) m_output.put('(');
    for (unsigned i = 0; i < aggregate->size(); ++i, data += size) {
        auto* slot = reinterpret_cast<void**>(data);
        if (pointers && reinterpret_cast<std::uintptr_t>(*slot) == veld_unresolved)
            aggregate->_resolveExternal(slot, nullptr, 0);
        // A single value is not left out, since without parentheses around it nothing at all would
        // stand in its place.
        if (Absence absence = can_shrink && !single ? absence_of(element, *slot, aggregate) : Absence::none;
            absence != Absence::none) {
            ++gone;
            deleted += absence == Absence::deleted;
            continue;
        }
        // As long as i equals gone, every element so far was left out and no comma is due. If the
        // first of three is gone, the second has i = 1 and gone = 1 and gets none; the third has i
        // = 2 and gets one.
        if (i != gone) m_output.put(',');
        // For elements that are no pointers, a text kept for the index comes before the value. A
        // missing string becomes '$' here without the loss that write_value would report.
        if (pointers)
            write_element(element, slot, aggregate);
        else if (const char* kept = aggregate->kept_text(i))
            m_kept.write(kept, aggregate, m_number);
        else if (element.kind == VeldKind::text && !*reinterpret_cast<char**>(data))
            m_output.put('$');
        else
            write_value(element, data);
    }
    if (!single) m_output.put(')');
    // Deleted elements are passed over in silence unless nothing is left. With three left out, two
    // of them deleted, the warning says 1; if all were deleted, the second warning tells that the
    // aggregate is now empty.
    if (gone != deleted)
        m_messages.warning(m_number, nullptr, "%s.%s: elements without an object were left out: %u.",
                           m_plan->type->name(), m_field->name(), gone - deleted);
    else if (gone && gone == aggregate->size())
        m_messages.warning(m_number, nullptr, "%s.%s is empty: its elements were deleted.", m_plan->type->name(),
                           m_field->name());
    if (nests) leave();
}

// Whether there is nothing to write, and why.
VeldP21Emitter::Absence VeldP21Emitter::absence_of(const Shape& element, void* held, VeldObject* owner) {
    const Shape* shape = &element;
    // The limit ends the walk when selects lead back to each other. The answer is then that
    // something is there, so that write_select goes in and enter reports the loop or the depth.
    for (std::size_t depth = 0; depth < deepest_nesting; ++depth) {
        if (reinterpret_cast<std::uintptr_t>(held) == veld_unresolved)
            return Absence::none;  // somebody meant an object
        // A remnant whose text does not lead to something gone counts as present, and
        // write_element writes that text.
        if (const VeldRemnant* remnant = VeldRemnant::at(held))
            return KeptTexts::is_gone(remnant->text, owner) ? Absence::deleted : Absence::none;
        if (!veld_is_object(held)) return held ? Absence::deleted : Absence::no_object;
        if (shape->kind != VeldKind::select) return Absence::none;
        auto* select = static_cast<VeldUnion*>(held);
        auto& members = m_plans.shape_of(select->classType().operator->()).members;
        // Kept apart from no_object so that write_field does not pass over it with a plain '$':
        // write_select then reports that the select holds nothing.
        if (select->member() >= members.size()) return Absence::no_member;
        shape = members[select->member()];
        // A null text is as good as no value. Numbers and the like have no such mark, so the next
        // line takes them as present.
        if (veld_holds_text(shape->kind) && !select->m_value.text) return Absence::no_object;
        if (!shape->holds_pointer()) return Absence::none;
        if (reinterpret_cast<std::uintptr_t>(select->m_value.pointer) == veld_unresolved)
            veld_access_object(select, &select->m_value.pointer);
        held = select->m_value.pointer;
    }
    return Absence::none;
}

void VeldP21Emitter::write_element(Shape& shape, void** slot, VeldAggregate* aggregate) {
    // A null element of an array is written as '$' without a message; in a list it reaches
    // write_value, which writes the same but reports a loss.
    if (!*slot && aggregate->classType()->aggregate_kind() == VeldAggregateKind::array) return m_output.put('$');
    const VeldRemnant* remnant = VeldRemnant::at(*slot);
    if (remnant) return m_kept.write(remnant->text, aggregate, m_number);
    write_value(shape, slot);
}
