// The reader's second pass: what the records hold.
#include <veld/part21/number.h>
#include <veld/part21/reader.h>
#include <veld/part21/text.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <new>

using namespace p21;

namespace {

constexpr char absent[] = "$;", derived[] = "*;";  // the semicolon stops who scans them

// Whether nothing is left of the value that was read up to p. The next record ends it too.
bool is_after_value(const char* p) { return *p == ',' || *p == ')' || *p == ';' || begins_statement(p); }

bool ends_element(const char* p) { return *p == ',' || *p == ')'; }

int printed(std::ptrdiff_t length) { return static_cast<int>(length < 60 ? length : 60); }

const char* trimmed(const char* begin, const char* end) {
    while (end > begin && is_blank(end[-1])) --end;
    return end;
}

// How many values the list at p holds; it has at least one.
std::size_t value_count(const char* p, const Bounds& bounds) {
    std::size_t count = 0;
    do p = value_end(p + 1, bounds), ++count;
    while (*p == ',');
    return count;
}

}  // namespace

// The header's records are objects like others where the workspace has a dictionary for them.
void VeldP21Reader::read_headers() {
    VeldDesign* schema = VELD.findDesignInWorkspace("header_section_schema");
    for (Span header : m_headers) {
        m_number = 0;
        Span keyword = word_at(header.begin);
        std::string name;
        std::remove_copy_if(keyword.begin, keyword.end, std::back_inserter(name), is_break);
        VeldDomain* domain = schema ? schema->findDomain(name.c_str()) : nullptr;
        if (domain && domain->type()) {
            VeldObject* object = made(m_design->pnewInstance(domain, 0));
            m_design->state().add_header(object);
            m_class = m_classes[class_of(domain->type())].get();
            m_object = reinterpret_cast<char*>(object) - m_class->object;
            read_values(skip(keyword.end), m_class->type, m_class->fields, 0, m_class->fields.size());
        } else {
            bool is_section = *skip(keyword.end) == ';';
            std::string remains;
            if (!is_section && !is_well_formed(header)) {
                bool lossy = false;
                remains = mended(header, m_bounds, lossy);
                if (remains[0] == '$') {
                    m_messages.loss(0, header.begin, "This record of the header is malformed and was left out.");
                    continue;
                }
                tell_mended(header, lossy);
                header = {remains.data(), remains.data() + remains.size()};
            }
            note_references(header);
            m_design->state().add_header(text_record(header));
        }
    }
}

void VeldP21Reader::read_records() {
    const char* needed = nullptr;  // no text before it is looked at again
    if (m_file)
        m_store->spare([&](std::size_t& size) {
            char* pages = m_file->hand_over(needed, size);
            if (pages) m_messages.forget_before(pages + size);
            return pages;
        });
    for (const Record& record : m_records) {
        needed = record.text;
        !m_joined.empty() && m_joined.front().place == record.text ? read_joined(record) : read_record(record);
    }
    m_store->spare(nullptr);
}

void VeldP21Reader::read_joined(const Record& record) {
    const Joined& joined = m_joined.front();
    Bounds bounds(joined.text.data() + joined.text.size());
    m_messages.come_to(record.text);
    std::swap(m_bounds, bounds);
    read_record({record.number, record.target, joined.record});
    std::swap(m_bounds, bounds);
    m_joined.pop_front();
}

void VeldP21Reader::read_record(const Record& record) {
    Class& of = *m_classes[record.target.class_id()];
    m_class = &of;
    m_object = record.target.start();
    m_number = record.number;
    if (of.type == VeldTextRecord::veld_type().raw()) return;
    const char* p = name_end(record.text);
    if (*record.text == '(')
        p = read_combined(record.text, of);
    else if (of.hooked)
        p = read_by_hook(skip(p), of, {record.text, p});
    else
        p = read_values(skip(p), of.type, of.fields, 0, of.fields.size());
    if (*p == ';' || begins_statement(p)) return;
    m_messages.loss(m_number, p, "This follows the values of the record and was left out: \"%.*s\".",
                    printed(statement_end(p, m_bounds) - p), p);
}

// The values between the parentheses at p belong to these fields of the entity. Returns what follows them.
const char* VeldP21Reader::read_values(const char* p, const VeldType* entity, const std::vector<Field>& fields,
                                       std::size_t first, std::size_t count) {
    const char* start = p;
    p = skip(p + 1);
    std::size_t read = 0;
    bool more = *p != ')';
    while (more && read < count) {
        p = read_field(fields[first + read++], p);
        more = *p == ',' || opens_value(p);
        if (*p == ',') p = skip(p + 1);
    }
    for (std::size_t i = read; i < count; ++i)
        if (!fields[first + i].untouched) keep_field(fields[first + i], absent, absent + 1);
    if (read < count || more) p = keep_length(start, p, entity, read, count);
    if (*p != ')') {
        m_messages.loss(m_number, start, "The record of %s is broken off.", m_class->type->name());
        return p;
    }
    return skip(p + 1);
}

// A record with more values than the entity has, or less, is written as long as it was; those at p are kept as text.
const char* VeldP21Reader::keep_length(const char* start, const char* p, const VeldType* entity, std::size_t length,
                                       std::size_t usual) {
    std::string more;
    m_field = nullptr;
    while (length >= usual && *p != ')') {
        const char* begin = p;
        p = value_end(p, m_bounds);
        Span text = kept({begin, trimmed(begin, p)});
        if (length++) more += ',';
        more.append(text.begin, text.end);
        if (*p != ',') break;
        p = skip(p + 1);
    }
    if (*p != ')' || length == usual) return p;  // broken off, or only a comma too many
    auto has = static_cast<unsigned>(length), of = static_cast<unsigned>(usual);
    if (length < usual)
        m_messages.error(m_number, start, "%s has %u values here and %u in the schema; the last ones are absent.",
                         entity->name(), has, of);
    else
        m_messages.warning(m_number, start,
                           "%s has %u values here and %u in the schema; the last ones are kept as text.",
                           entity->name(), has, of);
    auto* object = reinterpret_cast<VeldObject*>(m_object + m_class->object);
    bool has_part = m_class->type->is_complex() || object->is_annexed() ||
                    (entity == m_class->type && usual == m_class->fields.size());
    if (!has_part) {  // the record is combined, and written so only where it must be
        if (more.empty()) return p;
        m_store->notes().put(object, VeldNotes::partials_slot(), {VeldNotes::Kind::partials, ";"});
    }
    VeldNotes::Note note{VeldNotes::Kind::length, made(m_store->text(more.data(), more.size()))};
    note.number = length;
    m_store->notes().put(object, VeldNotes::length_slot(entity), note);
    return p;
}

// Reads the value at p and returns the comma or parenthesis after it, or the next value when there is none.
const char* VeldP21Reader::read_field(const Field& field, const char* p) {
    m_field = &field;
    auto is_read = [this](const char* next) { return is_after_value(next) || lacks_comma(next); };
    char* slot = m_object + field.offset;
    const char* begin = p;
    if (*p == '$' || *p == '*') {
        char held = *p;
        p = skip(p + 1);
        if (is_read(p)) {
            if (held != field.untouched) keep_field(field, begin, begin + 1);
            return p;
        }
    } else if (read_value(*field.shape, p, slot) &&
               (!field.whole_number || std::fabs(*reinterpret_cast<double*>(slot)) <= largest_whole_number ||
                unexpected(begin, "a whole number in range"))) {
        p = skip(p);
        if (is_read(p)) {
            if (field.can_be_absent && veld_is_zero(field.shape->kind, slot))
                veld_note_zero(reinterpret_cast<VeldObject*>(m_object + m_class->object), slot);
            return p;
        }
        unexpected(p, "a comma or parenthesis");
    }
    p = value_end(begin, m_bounds);
    Span text{begin, trimmed(begin, p)};
    std::string better;
    if (breaks_in_token(text.begin, text.end)) {
        m_messages.warning(m_number, begin, "%s is read as if there were no line break in it.", place());
        std::remove_copy_if(text.begin, text.end, std::back_inserter(better), is_break);
    } else if (Span rest = kept(text); rest.begin != text.begin && rest.size() > 1) {
        better.assign(rest.begin, rest.end);
    } else {
        if (rest.begin == absent && field.field->redeclared) rest = {derived, derived + 1};
        keep_field(field, rest.begin, rest.end);
    }
    if (better.empty()) return p;
    better += ';';
    Bounds bounds(better.data() + better.size());
    std::swap(m_bounds, bounds);
    const char* rest = read_field(field, better.data());
    if (*rest != ';') m_messages.loss(m_number, begin, "%s: this was left out after the value: \"%s\".", place(), rest);
    std::swap(m_bounds, bounds);
    return p;
}

// The field gets no value; the text is written again in its place.
void VeldP21Reader::keep_field(const Field& field, const char* begin, const char* end) {
    veld_keep_text(reinterpret_cast<VeldObject*>(m_object + m_class->object), *field.field, m_object + field.offset,
                   begin, static_cast<std::size_t>(end - begin));
}

// What is written again for a value that could not be read: its text, with '$' for what no file can hold.
p21::Span VeldP21Reader::kept(Span text) {
    if (!text.size()) return {absent, absent + 1};
    if (!is_well_formed(text)) {
        bool lossy = false;
        std::string remains = mended(text, m_bounds, lossy);
        std::size_t size = remains.size();
        remains += ';';
        bool sound = size > 1 && is_well_formed({remains.data(), remains.data() + size});
        if (lossy || !sound)
            m_messages.loss(m_number, text.begin, "%s can not be kept: \"%.*s\".", place(),
                            printed(text.end - text.begin), text.begin);
        if (!sound) return {absent, absent + 1};
        text.begin = made(m_store->text(remains.data(), size));
        text.end = text.begin + size;
    }
    note_references(text);
    return text;
}

// Each part holds the values that its entity declares. Returns what follows the record.
const char* VeldP21Reader::read_combined(const char* text, Class& of) {
    std::string others, keywords;
    std::vector<const VeldType*> met;
    std::vector<std::pair<const VeldType*, Span>> empty;
    auto is_met = [&met](const VeldType* entity) { return std::find(met.begin(), met.end(), entity) != met.end(); };
    // Values go to the object that has a place for them.
    char* const start = m_object;
    auto* object = reinterpret_cast<VeldObject*>(start + of.object);
    auto* annexes = VeldAnnexes::annexes_of(object);
    auto turn_to = [&](VeldObject* holder) {
        m_class = holder == object ? &of : m_classes[class_of(holder->classType().operator->())].get();
        m_object = reinterpret_cast<char*>(holder) - m_class->object;
    };
    auto turn_to_holder = [&](const VeldType* entity) {
        VeldObject* holder = VeldAnnexes::holder_of(entity, object);
        turn_to(holder ? holder : object);
        return holder != nullptr;
    };
    const char* p = skip(text + 1);
    for (Part part; part_at(p, part);) {
        auto [keyword, values, unused, id] = part;
        const VeldType* entity = id == no_class ? nullptr : m_classes[id]->type;
        if (entity && !is_met(entity) && turn_to_holder(entity)) {
            const std::vector<Field>& fields = m_class->fields;
            std::size_t first = 0, count = 0;
            for (std::size_t i = 0; i < fields.size(); ++i)
                if (fields[i].field->declared_by == entity && !count++) first = i;
            const char* value = skip(values + 1);
            if (count && *value == ')') {  // another part may mean the same entity and have its values
                empty.emplace_back(entity, keyword);
                p = next_part(value + 1);
            } else {
                met.push_back(entity);
                if (m_classes[id]->hooked)
                    if (std::string name(keyword.begin, keyword.end); !is_usual(*m_classes[id], object, name))
                        keywords += (keywords.empty() ? "" : " ") + name;
                p = next_part(read_values(values, entity, fields, first, count));
            }
            continue;
        }
        const char* end = *values == '(' ? list_end(values, m_bounds) : nullptr;
        if (!end) break;
        m_field = nullptr;
        Span text = kept({values, end});
        others.append(keyword.begin, keyword.end).append(text.begin, text.end);
        p = next_part(end);
    }
    if (*p == ')') p = skip(p + 1);
    for (auto& [entity, keyword] : empty)
        if (is_met(entity)) others.append(keyword.begin, keyword.end).append("()");
    const VeldType* missing = nullptr;
    auto complete = [&](VeldObject* holder) {
        turn_to(holder);
        for (const Field& field : m_class->fields) {
            const VeldType* entity = field.field->declared_by;
            if (is_met(entity) || (holder != object && VeldAnnexes::holder_of(entity, object) != holder)) continue;
            if (!field.untouched) keep_field(field, absent, absent + 1);
            if (!field.can_be_absent) missing = entity;
        }
    };
    if (annexes)
        for (auto& annex : *annexes) complete(annex.object);
    complete(object);
    if (missing)
        m_messages.warning(m_number, text, "The record lacks the part %s; its values are absent.", missing->name());
    keep_keywords(object, std::move(keywords), 0);
    // In a simple record the entity's own values would not be told from those of its ancestors.
    bool own_length = !of.type->is_complex() && m_store->notes().find(object, VeldNotes::length_slot(of.type));
    if (others.empty() && own_length)
        m_store->notes().put(object, VeldNotes::partials_slot(), {VeldNotes::Kind::partials, ";"});
    if (others.empty()) return p;
    others += ';';
    m_messages.warning(m_number, text, "%s has no place for all parts of this record; the others are kept as text.",
                       of.type->name());
    VeldNotes::of(object).put(object, VeldNotes::partials_slot(),
                              {VeldNotes::Kind::partials, made(m_store->text(others.data(), others.size()))});
    return p;
}

// The entity's domain may know which values a record under this name holds.
const char* VeldP21Reader::read_by_hook(const char* p, Class& of, Span keyword) {
    auto* object = reinterpret_cast<VeldObject*>(m_object + of.object);
    std::string name(keyword.begin, keyword.end);
    // A record that holds all values is read like any other, whatever its name.
    bool ask = of.domain->p21_read_attributes && value_count(p, m_bounds) < of.fields.size();
    auto* attributes = ask ? of.domain->p21_read_attributes(of.domain, object, name.c_str()) : nullptr;
    std::uint64_t left_out = 0;
    if (attributes) {
        std::vector<Field> fields;
        for (VeldAttribute* attribute : *attributes)
            for (const Field& field : of.fields)
                if (attribute && field.field->declared_by == attribute->owner() &&
                    field.field->index == attribute->variable())
                    fields.push_back(field);
        std::uint64_t bit = 1;
        for (const Field& field : of.fields) {
            auto same = [&field](const Field& read) { return read.field == field.field; };
            if (std::none_of(fields.begin(), fields.end(), same)) left_out |= bit;
            bit <<= 1;
        }
        p = read_values(p, of.type, fields, 0, fields.size());
    } else {
        p = read_values(p, of.type, of.fields, 0, of.fields.size());
    }
    if (!is_usual(of, object, name)) keep_keywords(object, std::move(name), left_out);
    return p;
}

// Where an entity has several names, a record keeps the one it has unless the writer would choose it anyway.
bool VeldP21Reader::is_usual(const Class& of, VeldObject* object, const std::string& keyword) const {
    if (!of.hooked) return true;
    const char* written = of.domain->p21_write_name ? of.domain->p21_write_name(of.domain, object) : nullptr;
    return of.domain->has_short_name(keyword.c_str()) ||
           veld_strcasecmp(written ? written : of.type->name(), keyword.c_str()) == 0;
}

void VeldP21Reader::keep_keywords(VeldObject* object, std::string keywords, std::uint64_t left_out) {
    if (keywords.empty()) return;
    veld_strtoupper(keywords.data());
    VeldNotes::of(object).put(
        object, VeldNotes::keyword_slot(),
        {VeldNotes::Kind::keyword, made(m_store->text(keywords.data(), keywords.size())), left_out});
}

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
            if (!read_number(p, value)) return false;
            *static_cast<float*>(slot) = static_cast<float>(value);
            return true;
        }
        case VeldKind::integer:
            return read_number(p, *static_cast<int*>(slot));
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
    if (!end) return unexpected(p, "a text");
    Span raw{p + 1, end - 1};
    if (is_plain(raw)) {
        slot = made(m_store->text(raw.begin, raw.size()));
    } else {
        if (!decode_text(raw, m_decoded)) return unexpected(p, "a text without NUL or half characters");
        if (has_lone_quote(raw))
            m_messages.warning(m_number, p, "%s: an apostrophe that is not doubled ends no text here.", place());
        const char* line = raw.begin;
        while ((line = std::find_if(line, raw.end, is_break)) != raw.end && !begins_statement(++line)) {
        }
        if (line != raw.end) m_messages.loss(m_number, p, "%s holds other records: a quote is missing.", place());
        slot = made(m_store->text(m_decoded.data(), m_decoded.size()));
        keep_form(raw, slot);
    }
    p = end;
    return true;
}

// The writer has its own way to write a text, but one that nobody changes goes back with the bytes it came with.
void VeldP21Reader::keep_form(Span raw, const char* text) {
    std::string form = repaired_text(raw);
    if (!m_encoding_reported && !is_utf8({form.data(), form.data() + form.size()})) {
        m_encoding_reported = true;
        m_messages.warning(m_number, raw.begin,
                           "Texts of this file are in an encoding that is not known. They are read as ISO 8859-1, and "
                           "written as they came unless they are changed.");
    }
    if (*text && form != encode_text(text)) m_store->forms()[text] = made(m_store->text(form.data(), form.size()));
}

bool VeldP21Reader::read_binary(const char*& p, char*& slot) {
    const char* end = *p == '"' ? binary_end(p + 1) : nullptr;
    if (!end || *end != '"') return unexpected(p, "a BINARY");
    slot = made(m_store->text(p + 1, static_cast<std::size_t>(end - p - 1)));
    p = end + 1;
    return true;
}

bool VeldP21Reader::read_logical(const char*& p, char& slot, bool unknown_allowed) {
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
            [[fallthrough]];
        default:
            return unexpected(p, unknown_allowed ? "a LOGICAL" : "a BOOLEAN");
    }
    p += 3;
    return true;
}

bool VeldP21Reader::read_enumerator(const Shape& shape, const char*& p, int& slot) {
    const char* end = *p == '.' ? name_end(p + 1) : p;
    if (*end == '.' && end != p) {
        for (const VeldVariable& item : shape.type->variables()) {
            const char *name = item.name, *c = p + 1;
            while (c != end && upper(*c) == upper(*name)) ++c, ++name;
            if (c != end || *name) continue;
            slot = static_cast<int>(item.offset);
            p = end + 1;
            return true;
        }
    }
    return unexpected(p, shape.type->name());
}

// The object that the reference at p stands for.
Target VeldP21Reader::target_at(const char*& p) {
    const char* begin = p++;
    std::uint64_t number;
    bool sound = p21::read_number(p, number);
    if (Target target = sound ? m_targets.find(number) : Target()) return target;
    if (sound && !number && m_zero) return m_zero;
    if (sound) m_kept_numbers.push_back(number);
    p = name_end(p);  // the name of a record elsewhere
    m_messages.warning(m_number, begin, "%s refers to %.*s, which no record has.", place(), printed(p - begin), begin);
    return {};
}

unsigned VeldP21Reader::part_for(Shape& shape, Target target) {
    constexpr unsigned not_looked_up = VeldType::absent - 1;
    if (target.class_id() >= shape.parts.size()) shape.parts.resize(m_classes.size(), not_looked_up);
    unsigned& part = shape.parts[target.class_id()];
    if (part == not_looked_up) part = m_classes[target.class_id()]->type->offset_of(shape.type);
    return part;
}

// The first annex of the object that fits; none when there is none.
template <class Fits> Target VeldP21Reader::annex_of(Target target, Fits fits) {
    if (auto* annexes = VeldAnnexes::annexes_of(object_of(target)))
        for (auto& annex : *annexes) {
            unsigned id = class_of(annex.object->classType().operator->());
            Target its(reinterpret_cast<char*>(annex.object) - m_classes[id]->object, id);
            if (fits(its)) return its;
        }
    return {};
}

bool VeldP21Reader::read_reference(Shape& shape, const char*& p, void*& slot) {
    if (*p != '#') return unexpected(p, "a reference");
    const char* begin = p;
    Target target = target_at(p);
    if (!target) return false;
    unsigned part = part_for(shape, target);
    if (part == VeldType::absent)
        if (Target annex = annex_of(target, [&](Target its) { return part_for(shape, its) != VeldType::absent; }))
            part = part_for(shape, target = annex);
    if (part == VeldType::absent) {
        const VeldType* type = m_classes[target.class_id()]->type;
        if (type != VeldTextRecord::veld_type().raw())
            m_messages.warning(m_number, begin, "%s refers to %.*s, whose class is %s instead of %s.", place(),
                               printed(p - begin), begin, type->name(), shape.type->name());
        return false;
    }
    slot = target.start() + part;
    return true;
}

const Path& VeldP21Reader::member_for(Shape& shape, Target target) {
    if (target.class_id() >= shape.members.size()) shape.members.resize(m_classes.size());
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
        if (member_for(shape, target).steps.empty())
            if (Target annex = annex_of(target, [&](Target its) { return !member_for(shape, its).steps.empty(); }))
                target = annex;
        const Path& path = member_for(shape, target);
        if (path.steps.empty()) {
            const VeldType* type = m_classes[target.class_id()]->type;
            if (type != VeldTextRecord::veld_type().raw())
                m_messages.warning(m_number, begin, "%s refers to %.*s, whose class %s is no member of %s.", place(),
                                   printed(p - begin), begin, type->name(), shape.type->name());
            return false;
        }
        if (is_too_deep(path)) return unexpected(begin, "less nesting");
        VeldUnion* select = made(path.make(m_section, innermost));
        innermost->m_value.pointer = target.start() + part_for(shape_of(path.steps.back().type()), target);
        slot = select;
        return true;
    }
    if (!is_letter(*p)) return unexpected(p, "a reference or a typed value");
    const char* begin = p;
    std::string keyword(p, name_end(p));
    auto known = shape.typed.find(keyword);
    if (known == shape.typed.end())
        known = shape.typed.emplace(keyword, m_names->member_for(shape.type, keyword)).first;
    const Path& path = known->second;
    p = skip(p + keyword.size());
    if (path.steps.empty() || *p != '(') return unexpected(begin, shape.type->name());
    if (is_too_deep(path)) return unexpected(begin, "less nesting");
    VeldUnion* select = made(path.make(m_section, innermost));
    p = skip(p + 1);
    m_depth += path.steps.size();
    bool sound = read_value(shape_of(path.steps.back().type()), p, &innermost->m_value);
    m_depth -= path.steps.size();
    if (!sound) return false;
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
    if (m_depth == deepest_nesting) return unexpected(p, "less nesting");
    p = skip(p + 1);
    auto* aggregate = static_cast<VeldAggregate*>(made(shape.type->creator()(m_section, nullptr, 0)));
    if (*p != ')') {
        ++m_depth;
        bool sound = read_elements(shape, p, aggregate);
        --m_depth;
        if (!sound) return false;
    }
    if (aggregate->m_count > m_field->longest_list)
        m_messages.warning(m_number, p, "%s has %u values instead of at most %u; are there commas for decimal points?",
                           place(), aggregate->m_count, m_field->longest_list);
    ++p;
    slot = aggregate;
    return true;
}

// Where a list should be, one value without parentheses is a list of one.
bool VeldP21Reader::read_single(Shape& shape, const char*& p, void*& slot) {
    if (shape.element->element) return unexpected(p, "a list of values");
    const char* begin = p;
    char value[sizeof(double)] = {};
    if (read_value(*shape.element, p, value)) {
        m_messages.warning(m_number, begin, "%s is read as a list of one value: it has no parentheses.", place());
    } else {
        Span text;
        p = begin;
        bool refers = *p == '#' && (shape.element->kind == VeldKind::object || shape.element->kind == VeldKind::select);
        if (!refers || !keep_element(p, text)) return false;
        void* reference = remnant(text);
        std::memcpy(value, &reference, sizeof reference);
    }
    auto* aggregate = static_cast<VeldAggregate*>(made(shape.type->creator()(m_section, nullptr, 0)));
    fill(aggregate, value, 1, aggregate->recordSize());
    m_store->notes().put(aggregate, VeldNotes::single_slot(), {VeldNotes::Kind::single});
    slot = aggregate;
    return true;
}

void VeldP21Reader::fill(VeldAggregate* aggregate, const void* elements, std::size_t count, std::size_t element_size) {
    if (count > ~0u) throw std::bad_alloc();
    aggregate->m_data = made(m_store->allocate(count * element_size));
    std::memcpy(aggregate->m_data, elements, count * element_size);
    aggregate->m_count = aggregate->m_capacity = static_cast<unsigned>(count);
}

// Among elements, one that can not be read keeps its place, and its text there. False when all are better read once
// more without the line breaks in them, or the list has no end.
bool VeldP21Reader::keep_element(const char*& p, Span& text) {
    const char* begin = p;
    p = value_end(p, m_bounds);
    const char* end = trimmed(begin, p);
    if (!ends_element(p) || breaks_in_token(begin, end)) return false;
    text = kept({begin, end});
    return true;
}

template <class T, class Read>
bool VeldP21Reader::read_simple_elements(const char*& p, VeldAggregate* aggregate, T none, Read read) {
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
        if (read(p, few[count])) {
            p = skip(p);
            if (ends_element(p)) {
                ++count;
                if (*p == ',') continue;
                break;
            }
            unexpected(p, "a comma or parenthesis");
        }
        p = begin;
        if (*p == ')') break;  // only a comma too many
        Span text;
        if (!keep_element(p, text)) {
            m_kept.clear();
            return false;
        }
        m_kept.emplace_back(m_values.size() + count * sizeof(T), text);
        few[count++] = none;
        if (*p == ')') break;
    }
    if (m_values.empty()) {
        fill(aggregate, few, count, sizeof(T));
    } else {
        m_values.append(reinterpret_cast<char*>(few), count * sizeof(T));
        fill(aggregate, m_values.data(), m_values.size() / sizeof(T), sizeof(T));
    }
    if (!m_kept.empty()) note_kept(aggregate);
    return true;
}

void VeldP21Reader::note_kept(VeldAggregate* aggregate) {
    for (auto& [offset, text] : m_kept)
        m_store->notes().put(aggregate, static_cast<char*>(aggregate->m_data) + offset,
                             {VeldNotes::Kind::text, made(m_store->text(text.begin, text.size()))});
    m_kept.clear();
}

bool VeldP21Reader::read_elements(Shape& shape, const char*& p, VeldAggregate* aggregate) {
    Shape& element = *shape.element;
    switch (element.kind) {
        case VeldKind::real:
            return read_simple_elements<double>(
                p, aggregate, 0, [this](const char*& at, double& value) { return read_number(at, value); });
        case VeldKind::single:
            return read_simple_elements<float>(
                p, aggregate, 0, [&](const char*& at, float& value) { return read_value(element, at, &value); });
        case VeldKind::integer:
        case VeldKind::enumeration:
            return read_simple_elements<int>(
                p, aggregate, element.kind == VeldKind::enumeration ? -1 : 0,
                [&](const char*& at, int& value) { return read_value(element, at, &value); });
        case VeldKind::logical:
            return read_simple_elements<char>(
                p, aggregate, 0, [&](const char*& at, char& value) { return read_logical(at, value, true); });
        case VeldKind::text:
        case VeldKind::binary:
            return read_simple_elements<char*>(p, aggregate, nullptr, [&](const char*& at, char*& value) {
                value = nullptr;
                return *at == '$' ? ++at, true : read_value(element, at, &value);
            });
        default:
            break;
    }
    // Inner aggregates put theirs behind those of the outer ones.
    std::size_t first = m_pointers.size();
    bool is_array = shape.type->aggregate_kind() == VeldAggregateKind::array;
    for (;; p = skip(p + (*p == ','))) {
        void* value = nullptr;
        const char* begin = p;
        bool sound = true;
        if (*p == '$') {
            if (!is_array) value = remnant({p, p + 1});
            ++p;
        } else if (element.element && *p != '(') {
            sound = unexpected(p, "a list of values");
        } else {
            sound = read_value(element, p, &value);
        }
        if (sound) p = skip(p);
        if (!sound || (!ends_element(p) && !lacks_comma(p) && !unexpected(p, "a comma or parenthesis"))) {
            p = begin;
            if (*p == ')') break;  // only a comma too many
            Span text;
            if (!keep_element(p, text)) {
                m_pointers.resize(first);
                return false;
            }
            value = remnant(text);
        }
        m_pointers.push_back(value);
        if (*p == ')') break;
    }
    fill(aggregate, m_pointers.data() + first, m_pointers.size() - first, sizeof(void*));
    m_pointers.resize(first);
    return true;
}

// What an element holds instead of an object.
void* VeldP21Reader::remnant(Span text) {
    bool is_absent = text.size() == 1 && *text.begin == *absent;
    if (is_absent && m_no_element) return m_no_element;
    void* value = made(m_store->remnant(text.begin, text.size()))->slot_value();
    if (is_absent) m_no_element = value;
    return value;
}

void VeldP21Reader::note_references(Span text) {
    for (const char* p = text.begin; (p = next_reference(p, text.end)) != text.end;) {
        std::uint64_t number;
        if (p21::read_number(++p, number)) m_kept_numbers.push_back(number);
    }
}

// Numbers may change and objects go, but a text means what it referred to when it was read.
void VeldP21Reader::find_kept_references() {
    std::sort(m_kept_numbers.begin(), m_kept_numbers.end());
    m_kept_numbers.erase(std::unique(m_kept_numbers.begin(), m_kept_numbers.end()), m_kept_numbers.end());
    auto& references = m_design->state().kept_references;
    references.reserve(m_kept_numbers.size());
    for (std::uint64_t number : m_kept_numbers) {
        Target target = m_targets.find(number);
        references.push_back({number, target ? object_of(target) : nullptr});
    }
}

bool VeldP21Reader::unexpected(const char* p, const char* expected) {
    const char* end = value_end(p, m_bounds);
    m_messages.warning(m_number, p, "%s: expected %s, found \"%.*s\".", place(), expected, printed(end - p), p);
    return false;
}

// Whether another value begins at p, before which there should be a comma.
bool VeldP21Reader::lacks_comma(const char* p) {
    if (opens_value(p)) m_messages.warning(m_number, p, "%s: there is no comma after a value.", place());
    return opens_value(p);
}

// "oriented_edge.orientation"
const char* VeldP21Reader::place() {
    m_place = m_class->type->name();
    m_place = m_field ? m_place + "." + m_field->field->name() : "A value of " + m_place;
    return m_place.c_str();
}
