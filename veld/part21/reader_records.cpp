// The reader's second pass: what the records hold.
#include <veld/part21/numerals.h>
#include <veld/part21/reader.h>
#include <veld/part21/text.h>

#include <algorithm>
#include <iterator>
#include <new>

using namespace p21;

// The header's records are objects like others where the workspace has a dictionary for them.
void VeldP21Reader::read_headers() {
    VeldDesign* schema = VELD.findDesignInWorkspace("header_section_schema");
    m_number = 0;
    for (const Copy& header : m_headers) {
        m_messages.come_to(header.place);
        Elsewhere there(m_bounds, header.text);
        Span keyword = word_at(header.text.data());
        VeldDomain* domain = schema ? schema->findDomain(std::string(keyword.begin, keyword.end).c_str()) : nullptr;
        if (domain && domain->type()) {
            VeldObject* object = made(m_design->pnewInstance(domain, 0));
            m_design->state().add_header(object);
            m_class = m_classes[class_of(domain->type())].get();
            m_object = reinterpret_cast<char*>(object) - m_class->object;
            read_values(skip(keyword.end), m_class->type, m_class->fields, 0, m_class->fields.size());
        } else {
            m_design->state().add_header(text_record({keyword.begin, m_bounds.end - 1}));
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
        m_number = record.number;
        if (!m_mended.empty() && m_mended.front().place == record.text) {
            m_messages.come_to(record.text);
            const std::string& text = m_mended.front().text;
            Elsewhere there(m_bounds, text);
            Head head;
            head_at(text.data(), m_bounds, head);
            read_record(record.target, head.text);
            m_mended.pop_front();
        } else {
            read_record(record.target, record.text);
        }
    }
    m_store->spare(nullptr);
}

void VeldP21Reader::read_record(Target target, const char* text) {
    Class& of = *m_classes[target.class_id()];
    m_class = &of;
    m_object = target.start();
    if (of.type == VeldTextRecord::veld_type().raw()) return;
    const char* p = name_end(text);
    if (*text == '(')
        read_combined(text, of);
    else if (of.hooked)
        read_by_hook(skip(p), of, {text, p});
    else
        read_values(skip(p), of.type, of.fields, 0, of.fields.size());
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
        more = *p == ',';
        if (more) p = skip(p + 1);
    }
    for (std::size_t i = read; i < count; ++i)
        if (!fields[first + i].untouched) keep_field(fields[first + i], "$", 1);
    if (read < count || more) p = keep_length(start, p, entity, read, count);
    return skip(p + 1);
}

// A record with more values than the entity has, or less, is written as long as it was; those at p are kept as text.
const char* VeldP21Reader::keep_length(const char* start, const char* p, const VeldType* entity, std::size_t length,
                                       std::size_t usual) {
    m_field = nullptr;
    std::string more;
    while (length >= usual && *p != ')') {
        Span text = keep(p);
        if (length++) more += ',';
        more.append(text.begin, text.end);
        if (*p == ',') p = skip(p + 1);
    }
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

// Reads the value at p and returns the comma or parenthesis after it.
const char* VeldP21Reader::read_field(const Field& field, const char* p) {
    m_field = &field;
    char* slot = m_object + field.offset;
    const char* begin = p;
    if (*p == '$' || *p == '*') {
        char held = *p;
        p = skip(p + 1);
        if (ends_value(p)) {
            if (held != field.untouched) keep_field(field, begin, 1);
            return p;
        }
    } else if (read_value(*field.shape, p, slot) &&
               (!field.whole_number || !is_rounded(begin, p, *reinterpret_cast<double*>(slot)) ||
                unexpected(begin, "a whole number in range"))) {
        p = skip(p);
        if (ends_value(p)) {
            if (field.can_be_absent && veld_is_zero(field.shape->kind, slot))
                veld_note_zero(reinterpret_cast<VeldObject*>(m_object + m_class->object), slot);
            return p;
        }
    }
    p = begin;
    Span text = keep(p);
    keep_field(field, text.begin, text.size());
    return p;
}

// The field gets no value; the text is written again in its place.
void VeldP21Reader::keep_field(const Field& field, const char* text, std::size_t length) {
    veld_keep_text(reinterpret_cast<VeldObject*>(m_object + m_class->object), *field.field, m_object + field.offset,
                   text, length);
}

// The text of a value of which nothing can be made; p moves past it.
p21::Span VeldP21Reader::keep(const char*& p) {
    const char* begin = p;
    p = value_end(p, m_bounds);
    Span text{begin, trimmed(begin, p)};
    note_references(text);
    return text;
}

// Each part holds the values that its entity declares.
void VeldP21Reader::read_combined(const char* text, Class& of) {
    std::string others, keywords;
    std::vector<const VeldType*> met;
    std::vector<std::pair<const VeldType*, Span>> empty;
    auto is_met = [&met](const VeldType* entity) { return std::find(met.begin(), met.end(), entity) != met.end(); };
    auto* object = reinterpret_cast<VeldObject*>(m_object + of.object);
    const char* p = skip(text + 1);
    while (*p != ')') {
        const Span keyword{p, name_end(p + 1)};
        const char* values = skip(keyword.end);
        unsigned id = class_of_keyword(keyword);
        const VeldType* entity = id == no_class ? nullptr : m_classes[id]->type;
        if (entity && !is_met(entity) && of.type->is_a(entity)) {
            std::size_t first = 0, count = 0;
            for (std::size_t i = 0; i < of.fields.size(); ++i)
                if (of.fields[i].field->declared_by == entity && !count++) first = i;
            const char* value = skip(values + 1);
            if (count && *value == ')') {  // another part may mean the same entity and have its values
                empty.emplace_back(entity, keyword);
                p = skip(value + 1);
            } else {
                met.push_back(entity);
                if (std::string name = name_to_keep(*m_classes[id], object, keyword); !name.empty())
                    keywords += (keywords.empty() ? "" : " ") + name;
                p = read_values(values, entity, of.fields, first, count);
            }
            continue;
        }
        p = list_end(values, m_bounds);
        note_references({values, p});
        others.append(keyword.begin, keyword.end).append(values, p);
        p = skip(p);
    }
    std::uint64_t lacking = 0, bit = 1;
    if (met.size() < of.entities.size())
        for (const VeldType* entity : of.entities) {
            auto is_it = [entity](auto& part) { return part.first == entity; };
            if (!is_met(entity) && std::none_of(empty.begin(), empty.end(), is_it)) lacking |= bit;
            bit <<= 1;
        }
    for (auto& [entity, keyword] : empty)
        if (is_met(entity)) others.append(keyword.begin, keyword.end).append("()");
    const VeldType* missing = nullptr;
    for (const Field& field : of.fields) {
        const VeldType* entity = field.field->declared_by;
        if (is_met(entity)) continue;
        if (!field.untouched) keep_field(field, "$", 1);
        if (!field.can_be_absent) missing = entity;
    }
    if (missing)
        m_messages.warning(m_number, text, "The record lacks the part %s; its values are absent.", missing->name());
    keep_keywords(object, std::move(keywords), 0);
    // In a simple record the entity's own values would not be told from those of its ancestors.
    bool in_parts = of.type->is_complex() ? lacking != 0
                                          : m_store->notes().find(object, VeldNotes::length_slot(of.type)) ||
                                                m_store->notes().find(object, VeldNotes::partials_slot());
    if (!others.empty())
        m_messages.warning(m_number, text, "%s has no place for all parts of this record; the others are kept as text.",
                           of.type->name());
    else if (!in_parts)
        return;
    others += ';';
    m_store->notes().put(object, VeldNotes::partials_slot(),
                         {VeldNotes::Kind::partials, made(m_store->text(others.data(), others.size())), lacking});
}

// The entity's domain may know which values a record under this name holds.
void VeldP21Reader::read_by_hook(const char* p, Class& of, Span keyword) {
    auto* object = reinterpret_cast<VeldObject*>(m_object + of.object);
    std::string name(keyword.begin, keyword.end);
    // A record that holds all values is read like any other, whatever its name.
    bool ask = of.domain->p21_read_attributes && list_size(p, m_bounds) < of.fields.size();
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
        read_values(p, of.type, fields, 0, fields.size());
    } else {
        read_values(p, of.type, of.fields, 0, of.fields.size());
    }
    keep_keywords(object, name_to_keep(of, object, keyword), left_out);
}

// Where an entity has several names, a record keeps the one it has unless the writer would choose it anyway. A short
// name stands for a long one.
std::string VeldP21Reader::name_to_keep(const Class& of, VeldObject* object, Span keyword) const {
    if (!of.hooked) return {};
    std::string name(keyword.begin, keyword.end);
    if (const char* own = of.domain->short_name(); own && veld_strcasecmp(own, name.c_str()) == 0)
        name = of.domain->name();
    const char* written = of.domain->p21_write_name ? of.domain->p21_write_name(of.domain, object) : nullptr;
    bool is_usual = of.domain->has_short_name(name.c_str()) ||
                    veld_strcasecmp(written ? written : of.type->name(), name.c_str()) == 0;
    return is_usual ? std::string() : name;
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
        Target target = number ? m_targets.find(number) : m_zero;
        references.push_back({number, target ? object_of(target) : nullptr});
    }
}

// "oriented_edge.orientation", for a message.
const char* VeldP21Reader::place() {
    m_place = m_class->type->name();
    m_place = m_field ? m_place + "." + m_field->field->name() : "A value of " + m_place;
    return m_place.c_str();
}
