// What the text of a value means.
#include <veld/part21/numerals.h>
#include <veld/part21/reader.h>
#include <veld/part21/text.h>

#include <algorithm>
#include <cmath>

using namespace p21;

// Turns the text of one value into what its slot in memory holds. The kind of the Shape picks a
// reader, and the readers of selects and lists call back into read_value for what they contain.
// All share the cursor p: success leaves it behind the value, while a failure can leave it
// anywhere, so whoever goes on afterwards has to save the beginning and return to it. Lists keep
// the text of elements that can not be read. The slot must have the type that belongs to the kind,
// because it arrives as a bare void pointer.
bool VeldP21Reader::read_value(Shape& shape, const char*& p, void* slot) {
    switch (shape.kind) {
        case VeldKind::text:
            return read_text(p, *static_cast<char**>(slot));
        case VeldKind::binary:
            return read_binary(p, *static_cast<char**>(slot));
        case VeldKind::real:
            return read_number(p, *static_cast<double*>(slot));
        case VeldKind::single: {
            double value;
            // The number is read into a local double and then narrowed, since the slot has room
            // for a float only. A failure leaves the slot as it was.
            if (!read_number(p, value)) return false;
            *static_cast<float*>(slot) = static_cast<float>(value);
            return true;
        }
        case VeldKind::integer:
            return read_number(p, *static_cast<int*>(slot));
        // Both logical kinds are stored in a char; the last argument decides whether .U. is
        // accepted.
        case VeldKind::boolean:
            return read_logical(p, *static_cast<char*>(slot), false);
        case VeldKind::logical:
            return read_logical(p, *static_cast<char*>(slot), true);
        case VeldKind::enumeration:
            return read_enumerator(shape, p, *static_cast<int*>(slot));
        case VeldKind::object:
            return read_reference(shape, p, *static_cast<void**>(slot));
        case VeldKind::select:
            return read_select(shape, p, *static_cast<void**>(slot));
        case VeldKind::objects:
        case VeldKind::enumerations:
        case VeldKind::values:
            return read_aggregate(shape, p, *static_cast<void**>(slot));
        case VeldKind::none:
            break;
    }
    return unexpected(p, "nothing");
}

bool VeldP21Reader::read_number(const char*& p, double& slot) {
    const char* begin = p;
    return read_real(p, slot) || unexpected(begin, "a number");
}

bool VeldP21Reader::read_number(const char*& p, int& slot) {
    const char* begin = p;
    return read_integer(p, slot) || unexpected(begin, "a whole number in range");
}

bool VeldP21Reader::read_text(const char*& p, char*& slot) {
    if (*p != '\'') return unexpected(p, "a text");
    const char* end = text_end(p, m_bounds);
    // Both quotes are left out: end is behind the closing one, so 'AB' gives a span of two
    // characters.
    Span raw{p + 1, end - 1};
    if (is_plain(raw)) {
        slot = made(m_store->text(raw.begin, raw.size()));
    } else {
        // p still stands at the opening quote here, so the message can show the whole text.
        if (!decode_text(raw, m_decoded)) return unexpected(p, "a text without NUL or half characters");
        slot = made(m_store->text(m_decoded.data(), m_decoded.size()));
        // This needs the finished slot, because the original form is filed under the decoded text.
        keep_form(raw, slot);
    }
    p = end;
    return true;
}

// The writer has its own way to write a text, but one that nobody changes goes back with the bytes it came with. Only a
// short one that needs no escapes loses them: '\X\41' comes back as 'A'.
void VeldP21Reader::keep_form(Span raw, const char* text) {
    std::string form = joined_text(raw);
    // The flag limits this warning to one for each reader, however many texts are affected.
    if (!m_encoding_reported && !is_utf8({form.data(), form.data() + form.size()})) {
        m_encoding_reported = true;
        m_messages.warning(m_number, raw.begin,
                           "Texts of this file are in an encoding that is not known. They are read as ISO 8859-1, and "
                           "written as they came unless they are changed.");
    }
    // The original bytes cost memory, so they are kept only where encoding the decoded text again
    // would give something else. An empty text gets no entry.
    if (*text && form != encode_text(text)) m_store->forms()[text] = made(m_store->text(form.data(), form.size()));
}

bool VeldP21Reader::read_binary(const char*& p, char*& slot) {
    const char* end = *p == '"' ? binary_end(p + 1) : nullptr;
    if (!end || *end != '"') return unexpected(p, "a BINARY");
    // The content is stored as it stands, without its quotes and without decoding: "0F" is kept as
    // the two characters 0F.
    slot = made(m_store->text(p + 1, static_cast<std::size_t>(end - p - 1)));
    p = end + 1;
    return true;
}

bool VeldP21Reader::read_logical(const char*& p, char& slot, bool unknown_allowed) {
    // The tests run from left to right and stop at the first mismatch, so nothing behind a
    // terminating NUL is looked at. Only one letter between dots passes: .T. does, .TRUE. does
    // not.
    if (*p != '.' || !is_letter(p[1]) || p[2] != '.') return unexpected(p, unknown_allowed ? "a LOGICAL" : "a BOOLEAN");
    switch (upper(p[1])) {
        case 'T':
            slot = veld_true;
            break;
        case 'F':
            slot = veld_false;
            break;
        case 'U':
            if (unknown_allowed) {
                slot = veld_unknown;
                break;
            }
            // For a BOOLEAN, .U. is refused like any other letter.
            [[fallthrough]];
        default:
            return unexpected(p, unknown_allowed ? "a LOGICAL" : "a BOOLEAN");
    }
    p += 3;
    return true;
}

bool VeldP21Reader::read_enumerator(const Shape& shape, const char*& p, int& slot) {
    // Without a leading dot, end stays at p, where there is no dot either, so the next test fails
    // and the value is refused.
    const char* end = *p == '.' ? name_end(p + 1) : p;
    if (*end == '.') {
        for (const VeldVariable& item : shape.type->variables()) {
            const char *name = item.name, *c = p + 1;
            while (c != end && upper(*c) == upper(*name)) ++c, ++name;
            // Both sides must be used up. Otherwise .RED. would match an item REDDISH, or
            // .REDDISH. an item RED.
            if (c != end || *name) continue;
            // For the items of an enumeration, the offset field carries the number that goes into
            // the slot.
            slot = static_cast<int>(item.offset);
            p = end + 1;
            return true;
        }
    }
    return unexpected(p, shape.type->name());
}

// The object that the reference at p stands for.
Target VeldP21Reader::target_at(const char*& p) {
    // Steps over the "#". The cursor moves on even when no target is found, so callers keep their
    // own copy of the beginning.
    const char* begin = p++;
    std::uint64_t number;
    bool sound = p21::read_number(p, number);
    if (Target target = sound ? m_targets.find(number) : Target()) return target;
    // A record with the number 0 is looked for in the ordinary way first; m_zero only steps in
    // when that finds nothing.
    if (sound && !number && m_zero) return m_zero;
    p = name_end(p);  // the name of a record elsewhere
    m_messages.warning(m_number, begin, "%s refers to %.*s, which no record has.", place(), printed(p - begin), begin);
    return {};
}

unsigned VeldP21Reader::part_for(Shape& shape, Target target) {
    // Marks classes not asked about yet. It differs from VeldType::absent, so the answer that a
    // class has no such part is remembered, too, and not worked out again.
    constexpr unsigned not_looked_up = VeldType::absent - 1;
    // One step makes room for all classes, so later lookups in this shape only index.
    if (target.class_id() >= shape.parts.size()) shape.parts.resize(m_classes.size(), not_looked_up);
    unsigned& part = shape.parts[target.class_id()];
    if (part == not_looked_up) part = m_classes[target.class_id()]->type->offset_of(shape.type);
    return part;
}

bool VeldP21Reader::read_reference(Shape& shape, const char*& p, void*& slot) {
    if (*p != '#') return unexpected(p, "a reference");
    const char* begin = p;
    Target target = target_at(p);
    if (!target) return false;
    unsigned part = part_for(shape, target);
    // The object exists, but its class has no part of the wanted type. For a VeldTextRecord this
    // fails without a warning.
    if (part == VeldType::absent) {
        const VeldType* type = m_classes[target.class_id()]->type;
        if (type != VeldTextRecord::veld_type().raw())
            m_messages.warning(m_number, begin, "%s refers to %.*s, whose class is %s instead of %s.", place(),
                               printed(p - begin), begin, type->name(), shape.type->name());
        return false;
    }
    // The slot gets the address of the part that has the wanted type, which need not be where the
    // object starts.
    slot = target.start() + part;
    return true;
}

const Path& VeldP21Reader::member_for(Shape& shape, Target target) {
    if (target.class_id() >= shape.members.size()) shape.members.resize(m_classes.size());
    // The paths are held by pointer, so a reference handed out earlier stays valid when the vector
    // grows.
    std::unique_ptr<Path>& path = shape.members[target.class_id()];
    if (!path) path = std::make_unique<Path>(Path::nearest(shape.type, m_classes[target.class_id()]->type));
    return *path;
}

bool VeldP21Reader::read_select(Shape& shape, const char*& p, void*& slot) {
    VeldUnion* innermost;
    if (*p == '#') {
        const char* begin = p;
        Target target = target_at(p);
        if (!target) return false;
        const Path& path = member_for(shape, target);
        // A path without steps means that the class can not be reached through this select. That
        // answer is cached like the others.
        if (path.steps.empty()) {
            const VeldType* type = m_classes[target.class_id()]->type;
            if (type != VeldTextRecord::veld_type().raw())
                m_messages.warning(m_number, begin, "%s refers to %.*s, whose class %s is no member of %s.", place(),
                                   printed(p - begin), begin, type->name(), shape.type->name());
            return false;
        }
        if (is_too_deep(path)) return unexpected(begin, "less nesting");
        // This makes the unions along the path. The outermost goes into the slot, while innermost
        // is the one that takes the value.
        VeldUnion* select = made(path.make(m_section, innermost));
        // The offset is looked up for the type of the last step, not for the select, because that
        // is the type as which the innermost union holds the object.
        innermost->m_value.pointer = target.start() + part_for(shape_of(path.steps.back().type()), target);
        slot = select;
        return true;
    }
    if (!is_letter(*p)) return unexpected(p, "a reference or a typed value");
    const char* begin = p;
    std::string keyword(p, name_end(p));
    // The cache uses the keyword as spelled in the file, so another mix of upper and lower case
    // gets an entry of its own. Unknown keywords are remembered with an empty path.
    auto known = shape.typed.find(keyword);
    if (known == shape.typed.end())
        known = shape.typed.emplace(keyword, m_names->member_for(shape.type, keyword)).first;
    const Path& path = known->second;
    p = skip(p + keyword.size());
    if (path.steps.empty() || *p != '(') return unexpected(begin, shape.type->name());
    if (is_too_deep(path)) return unexpected(begin, "less nesting");
    VeldUnion* select = made(path.make(m_section, innermost));
    p = skip(p + 1);
    // Each step of the path counts as a level of nesting for whatever the value contains. The
    // levels are taken back before the result is tested, so a failure does not leave the depth
    // raised for later values.
    m_depth += path.steps.size();
    const char* value = p;
    Shape& held = shape_of(path.steps.back().type());
    bool sound = read_value(held, p, &innermost->m_value);
    m_depth -= path.steps.size();
    if (!sound) return false;
    // Measures can be a NUMBER, of which the schema says only that it is a REAL. Beyond 64 bits nobody counts: that is
    // a REAL without its point.
    const double number = held.kind == VeldKind::real ? innermost->m_value.real : 0;
    // Only text made of digits behind its first character, which may be a sign, is refused here;
    // 1.5 passes because of its point. The case matters from 2^53 on: 9007199254740993 would
    // become 9007199254740992 as a double.
    if (std::fabs(number) <= 0x1p64 && is_rounded(value, p, number) && std::find_if_not(value + 1, p, is_digit) == p)
        return unexpected(value, "a whole number in range");
    p = skip(p);
    if (*p != ')') return unexpected(p, "a closing parenthesis");
    ++p;
    // A member that is a select itself is written without its name unless a file had it.
    if (path.renamed || path.steps.back().type()->kind() == VeldKind::select) {
        veld_strtoupper(keyword.data());
        VeldNotes::of(innermost).put(innermost, VeldNotes::keyword_slot(),
                                     {VeldNotes::Kind::keyword, made(m_store->text(keyword.data(), keyword.size()))});
    }
    slot = select;
    return true;
}

bool VeldP21Reader::read_aggregate(Shape& shape, const char*& p, void*& slot) {
    if (*p != '(') return read_single(shape, p, slot);
    // Lists can contain lists, and each level is a further round of calls. This limit bounds the
    // recursion.
    if (m_depth == deepest_nesting) return unexpected(p, "less nesting");
    p = skip(p + 1);
    auto* aggregate = static_cast<VeldAggregate*>(made(shape.type->creator()(m_section, nullptr, 0)));
    // An empty list skips the elements altogether, since read_elements expects at least one.
    if (*p != ')') {
        ++m_depth;
        read_elements(shape, p, aggregate);
        --m_depth;
    }
    // Too many values cause a warning, but all of them stay. With commas for decimal points,
    // (1,5,2,5,0,0) has six values where three were meant.
    if (aggregate->m_count > m_field->longest_list)
        m_messages.warning(m_number, p, "%s has %u values instead of at most %u; are there commas for decimal points?",
                           place(), aggregate->m_count, m_field->longest_list);
    // The elements end at their closing parenthesis without taking it, and an empty list stands
    // there already.
    ++p;
    slot = aggregate;
    return true;
}

// Where a list should be, one value without parentheses is a list of one.
bool VeldP21Reader::read_single(Shape& shape, const char*& p, void*& slot) {
    // A single value can replace a flat list only. For a list of lists it would not be clear which
    // level is absent.
    if (shape.element->element) return unexpected(p, "a list of values");
    const char* begin = p;
    char value[sizeof(double)] = {};
    if (read_value(*shape.element, p, value)) {
        m_messages.warning(m_number, begin, "%s is read as a list of one value: it has no parentheses.", place());
    } else {
        // The failed attempt may have moved p, and the text has to be kept from its beginning.
        // Only references are kept this way, for only slots with pointers can hold a remnant.
        p = begin;
        if (*p != '#' || (shape.element->kind != VeldKind::object && shape.element->kind != VeldKind::select))
            return false;
        void* reference = remnant(keep(p));
        std::memcpy(value, &reference, sizeof reference);
    }
    auto* aggregate = static_cast<VeldAggregate*>(made(shape.type->creator()(m_section, nullptr, 0)));
    // The buffer has room for a double, but only as many bytes as one element of this list has are
    // copied.
    fill(aggregate, value, 1, aggregate->recordSize());
    m_store->notes().put(aggregate, VeldNotes::single_slot(), {VeldNotes::Kind::single});
    slot = aggregate;
    return true;
}

void VeldP21Reader::fill(VeldAggregate* aggregate, const void* elements, std::size_t count, std::size_t element_size) {
    // The count is stored as an unsigned, so a larger one must not get as far as the cast below.
    if (count > ~0u) throw std::bad_alloc();
    aggregate->m_data = made(m_store->allocate(count * element_size));
    std::memcpy(aggregate->m_data, elements, count * element_size);
    aggregate->m_count = aggregate->m_capacity = static_cast<unsigned>(count);
}

// Among elements, one that can not be read keeps its place, and its text there.
template <class T, class Read>
void VeldP21Reader::read_simple_elements(const char*& p, VeldAggregate* aggregate, T none, Read read) {
    // Short lists stay on the stack. With 70 elements, the first 64 move to m_values when the 65th
    // is due, and the last 6 follow at the end. Exactly 64 never leave the stack.
    constexpr std::size_t most = 64;
    T few[most];
    std::size_t count = 0;
    m_values.clear();
    for (;; p = skip(p + 1)) {
        if (count == most) {
            m_values.append(reinterpret_cast<char*>(few), sizeof few);
            count = 0;
        }
        const char* begin = p;
        // A readable beginning is not enough: in "1 2" the 1 is a number, but no comma or
        // parenthesis follows, so the element is kept as text.
        if (!read(p, few[count]) || !ends_value(p = skip(p))) {
            p = begin;
            // The final array does not exist yet, so the place is noted as an offset in bytes. For
            // doubles, the element with index 66 is at 512 + 2 * 8 = 528.
            m_kept.emplace_back(m_values.size() + count * sizeof(T), keep(p));
            few[count] = none;
        }
        ++count;
        if (*p == ')') break;
    }
    if (m_values.empty()) {
        fill(aggregate, few, count, sizeof(T));
    } else {
        m_values.append(reinterpret_cast<char*>(few), count * sizeof(T));
        fill(aggregate, m_values.data(), m_values.size() / sizeof(T), sizeof(T));
    }
    if (!m_kept.empty()) note_kept(aggregate);
}

void VeldP21Reader::note_kept(VeldAggregate* aggregate) {
    // Only now that fill has allocated the data can the offsets become addresses, under which the
    // notes are filed.
    for (auto& [offset, text] : m_kept)
        m_store->notes().put(aggregate, static_cast<char*>(aggregate->m_data) + offset,
                             {VeldNotes::Kind::text, made(m_store->text(text.begin, text.size()))});
    // The list is shared by all aggregates, so what stayed here would be noted again for the next
    // one.
    m_kept.clear();
}

void VeldP21Reader::read_elements(Shape& shape, const char*& p, VeldAggregate* aggregate) {
    Shape& element = *shape.element;
    switch (element.kind) {
        case VeldKind::real:
            return read_simple_elements<double>(
                p, aggregate, 0, [this](const char*& at, double& value) { return read_number(at, value); });
        case VeldKind::single:
            return read_simple_elements<float>(
                p, aggregate, 0, [&](const char*& at, float& value) { return read_value(element, at, &value); });
        case VeldKind::integer:
            return read_simple_elements<int>(p, aggregate, 0,
                                             [this](const char*& at, int& value) { return read_number(at, value); });
        case VeldKind::enumeration:
            return read_simple_elements<int>(
                p, aggregate, -1, [&](const char*& at, int& value) { return read_enumerator(element, at, value); });
        case VeldKind::logical:
            return read_simple_elements<char>(
                p, aggregate, 0, [&](const char*& at, char& value) { return read_logical(at, value, true); });
        case VeldKind::text:
        case VeldKind::binary:
            return read_simple_elements<char*>(p, aggregate, nullptr, [&](const char*& at, char*& value) {
                value = nullptr;
                // A "$" counts as read and leaves a null pointer, so it needs no note.
                return *at == '$' ? ++at, true : read_value(element, at, &value);
            });
        default:
            break;
    }
    // Inner aggregates put theirs behind those of the outer ones.
    std::size_t first = m_pointers.size();
    bool is_array = shape.type->aggregate_kind() == VeldAggregateKind::array;
    for (;; p = skip(p + 1)) {
        void* value = nullptr;
        const char* begin = p;
        bool is_read = true;
        if (*p == '$') {
            // In an array, "$" becomes a null pointer. In other aggregates it becomes a remnant,
            // so that the element is not null.
            if (!is_array) value = remnant({p, p + 1});
            ++p;
        } else {
            // The parenthesis is tested here because read_aggregate would otherwise take a lone
            // value as a list of one.
            is_read = element.element && *p != '(' ? unexpected(p, "a list of values") : read_value(element, p, &value);
        }
        if (!is_read || !ends_value(p = skip(p))) {
            p = begin;
            // This also replaces a value that was read but had something else behind it.
            value = remnant(keep(p));
        }
        m_pointers.push_back(value);
        if (*p == ')') break;
    }
    fill(aggregate, m_pointers.data() + first, m_pointers.size() - first, sizeof(void*));
    m_pointers.resize(first);
}

// What an element holds instead of an object.
void* VeldP21Reader::remnant(Span text) {
    bool is_absent = text.size() == 1 && *text.begin == '$';
    // All "$" elements share one remnant, made when the first is met. Other texts get one each.
    if (is_absent && m_no_element) return m_no_element;
    void* value = made(m_store->remnant(text.begin, text.size()))->slot_value();
    if (is_absent) m_no_element = value;
    return value;
}

bool VeldP21Reader::unexpected(const char* p, const char* expected) {
    // The message shows the value up to the comma or parenthesis that ends it, passing over those
    // inside nested lists, texts and comments.
    const char* end = value_end(p, m_bounds);
    m_messages.warning(m_number, p, "%s: expected %s, found \"%.*s\".", place(), expected, printed(end - p), p);
    return false;
}
