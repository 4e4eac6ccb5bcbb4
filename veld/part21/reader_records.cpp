// The reader's second pass: what the records hold.
#include <veld/part21/numerals.h>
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
    bool has_part = m_class->type->is_complex() || (entity == m_class->type && usual == m_class->fields.size());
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
    auto* object = reinterpret_cast<VeldObject*>(m_object + of.object);
    const char* p = skip(text + 1);
    for (Part part; part_at(p, part);) {
        auto [keyword, values, unused, id] = part;
        const VeldType* entity = id == no_class ? nullptr : m_classes[id]->type;
        if (entity && !is_met(entity) && of.type->is_a(entity)) {
            std::size_t first = 0, count = 0;
            for (std::size_t i = 0; i < of.fields.size(); ++i)
                if (of.fields[i].field->declared_by == entity && !count++) first = i;
            const char* value = skip(values + 1);
            if (count && *value == ')') {  // another part may mean the same entity and have its values
                empty.emplace_back(entity, keyword);
                p = next_part(value + 1);
            } else {
                met.push_back(entity);
                if (m_classes[id]->hooked)
                    if (std::string name(keyword.begin, keyword.end); !is_usual(*m_classes[id], object, name))
                        keywords += (keywords.empty() ? "" : " ") + name;
                p = next_part(read_values(values, entity, of.fields, first, count));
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
    for (const Field& field : of.fields) {
        const VeldType* entity = field.field->declared_by;
        if (is_met(entity)) continue;
        if (!field.untouched) keep_field(field, absent, absent + 1);
        if (!field.can_be_absent) missing = entity;
    }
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
