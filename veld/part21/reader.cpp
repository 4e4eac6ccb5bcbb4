#include <veld/part21/reader.h>

#include <veld/part21/file.h>
#include <veld/part21/text.h>

#include <algorithm>
#include <cerrno>
#include <new>

using namespace p21;

unsigned (*VeldP21Parser::set_schemas_fn)(VeldDesign* design, ListOfString* names) = nullptr;

VeldDesign* VeldP21Parser::read(const char* path, VeldP21Report* report) {
    errno = 0;
    Contents file(path);
    const char* reason = errno ? std::strerror(errno) : "there is not enough memory";
    if (file.is_open()) return read(file.text().begin, file.text().size(), path, report);
    VeldP21Report own;
    Messages(path, report ? * report = {} : own).error(0, nullptr, "The file can not be read: %s.", reason);
    return nullptr;
}

VeldDesign* VeldP21Parser::read(const char* data, std::size_t size, const char* name, VeldP21Report* report) {
    VeldP21Report own;
    return VeldP21Reader({data, data + size}, name, report ? *report = {} : own).read();
}

VeldP21Reader::VeldP21Reader(Span text, const char* name, VeldP21Report& report)
    : m_begin(text.begin), m_end(text.end), m_text_end(text.end), m_name(name), m_messages(name, report, text) {
    while (m_end > m_begin && m_end[-1] != ';') --m_end;
    if (m_end - m_begin > 3 && std::memcmp(m_begin, "\xEF\xBB\xBF", 3) == 0) m_begin += 3;  // the mark of UTF-8
    m_next = m_begin;
}

VeldDesign* VeldP21Reader::read() {
    if (!find_header()) return nullptr;
    m_design = VELD.newDesign(m_name, nullptr);
    try {
        m_section = m_design->dflt_section();
        m_store = &m_section->store();
        if (!choose_schemas()) {
            VELD.closeDesign(m_design);
            return nullptr;
        }
        read_headers();
        find_records();
        m_targets.enter(m_records, [this](const Record& record) {
            m_messages.report().lossy = true;
            m_messages.error(
                record.number, record.text,
                "Another record has this number; references mean that one, and this one gets a new number.");
        });
        for (const Record& record : m_records) read_record(record);
        auto& missing = m_design->state().missing_numbers;
        std::sort(missing.begin(), missing.end());
        missing.erase(std::unique(missing.begin(), missing.end()), missing.end());
        auto in_order = [](const Record& a, const Record& b) { return a.number >= b.number; };
        constexpr std::uint64_t large = std::uint64_t{1} << 40;
        if (!m_records.empty() && m_records.back().number < large &&
            std::adjacent_find(m_records.begin(), m_records.end(), in_order) == m_records.end())
            m_design->state().last_in_order = m_records.back().number;
        m_messages.report().records = m_records.size();
        return m_design;
    } catch (const std::bad_alloc&) {
        m_messages.error(m_number, nullptr, "There is not enough memory to read the file.");
        VELD.closeDesign(m_design);
        return nullptr;
    }
}

static bool is(Span word, const char* what) {
    const char* p = word.begin;
    for (; p != word.end && *what && upper(*p) == *what; ++p, ++what) {
    }
    return p == word.end && !*what;
}

// The word that begins a section or ends it; "ISO-10303-21" has characters that no other name has.
static Span word_at(const char* p) {
    const char* end = p;
    while (is_name(*end) || *end == '-') ++end;
    return {p, end};
}

// Notes the records of the header and stops after the beginning of the first section with data.
bool VeldP21Reader::find_header() {
    bool known = false;
    while (m_next < m_end) {
        const char* p = skip(m_next);
        Span word = word_at(p);
        known |= is(word, "ISO-10303-21") || is(word, "HEADER") || is(word, "DATA");
        if (!known) break;
        const char* end = statement_end(p);
        m_next = end;
        if (is(word, "DATA")) return true;
        if (*skip(word.end) == '(') m_headers.push_back({p, end});
    }
    m_messages.error(0, nullptr,
                     known ? "The file has no data section." : "This is not an exchange file (ISO 10303-21).");
    return false;
}

bool VeldP21Reader::choose_schemas() {
    auto& names = *made(new (m_section, nullptr) ListOfString);
    for (Span header : m_headers) {
        if (!is(word_at(header.begin), "FILE_SCHEMA")) continue;
        for (const char* p = header.begin; *p != ';';) {
            if (*p == '/') p = skip(p);
            if (*p != '\'') {
                p += *p != ';';
                continue;
            }
            const char* end = text_end(p, m_end);
            if (!end) break;
            if (decode_text({p + 1, end - 1}, m_decoded)) names.add(m_decoded.c_str());
            p = end;
        }
    }
    if (!VeldP21Parser::set_schemas_fn || VeldP21Parser::set_schemas_fn(m_design, &names) != 0) {
        m_messages.error(0, nullptr, "There is no schema to read the file by.");
        return false;
    }
    m_design->state().file_context = m_design->own_ap_context();
    m_names = std::make_unique<Names>(m_design);
    m_class_ids.assign(VeldType::all().size(), no_class);
    m_keywords.resize(std::size_t{1} << keyword_bits);
    return true;
}

void VeldP21Reader::find_records() {
    // Room for more than most files need; what is not used costs nothing.
    m_records.reserve(static_cast<std::size_t>(m_end - m_next) / 40 + 1);
    bool in_data = true;
    while (m_next < m_end) {
        const char* p = skip(m_next);
        if (*p == '#') {
            m_next = p;
            find_record();
            continue;
        }
        Span word = word_at(p);
        m_next = statement_end(p);
        if (is(word, "END-ISO-10303-21")) return;
        if (is(word, "ENDSEC")) {
            in_data = false;
        } else if (is(word, "DATA")) {
            in_data = true;
        } else if (in_data || word.size()) {
            m_messages.report().lossy = true;
            if (in_data)
                m_messages.error(0, p, "This is no record: \"%.*s\". It was left out.",
                                 static_cast<int>(std::min<std::ptrdiff_t>(m_next - p, 40)), p);
            else
                m_messages.error(0, p, "The section %.*s was left out.",
                                 static_cast<int>(std::min<std::size_t>(word.size(), 40)), word.begin);
            while (!in_data && m_next < m_end && !is(word_at(p = skip(m_next)), "ENDSEC")) m_next = statement_end(p);
        }
    }
    if (std::all_of(m_end, m_text_end, is_blank)) {
        m_messages.warning(0, m_end - 1, "The file ends without END-ISO-10303-21.");
    } else {
        m_messages.report().lossy = true;
        m_messages.error(0, m_end, "The file breaks off in the middle of a record.");
    }
}

// Whether a record begins at p, as far as one sees at once.
static bool is_record_start(const char* p) {
    while (*p == ' ' || *p == '\t') ++p;
    if (*p++ != '#' || !is_digit(*p)) return false;
    while (is_digit(*p)) ++p;
    while (*p == ' ' || *p == '\t') ++p;
    return *p == '=';
}

// Past the semicolon that ends the statement. Where one is missing, be it for a quote too many, the next line that
// begins a record ends it.
const char* VeldP21Reader::statement_end(const char* p) {
    for (;; ++p) {
        p = next_mark(p, m_end);
        switch (*p) {
            case ';':
                return p + 1;
            case '\n':
                if (is_record_start(p + 1)) return p + 1;
                break;
            case '/':
                if (p[1] == '*') p = comment_end(p, m_end) - 1;
                break;
            case '\'': {
                const char* after = text_end(p, m_end);
                const char* line = p;
                const char* stop = after ? after : m_end;
                char next = after ? *skip(after) : '\0';
                if (next != ',' && next != ')')
                    while ((line = static_cast<const char*>(
                                std::memchr(line, '\n', static_cast<std::size_t>(stop - line)))))
                        if (is_record_start(++line)) return line;
                if (!after) return m_end;
                p = after - 1;
                break;
            }
        }
    }
}

void VeldP21Reader::find_record() {
    const char* start = m_next;
    const char* p = start + 1;
    std::uint64_t number;
    bool fits = read_number(p, number), numbered = p != start + 1;
    p = skip(p);
    if (!numbered || *p != '=') {
        m_next = statement_end(start + 1);
        m_messages.report().lossy = true;
        m_messages.error(0, start, "A record begins with its number and '='; this one was left out.");
        return;
    }
    if (!fits) {
        number = 0;
        m_messages.report().lossy = true;
        m_messages.error(0, start, "The record's number is too large; it gets a new one.");
    }
    p = skip(p + 1);
    const char* end = m_next = statement_end(p);
    m_number = number;
    Target target = make_object(number, p, end);
    if (!target) {
        m_messages.report().lossy = true;
        m_messages.error(number, start, "The record is malformed and was left out.");
        return;
    }
    if (end[-1] != ';') m_messages.error(number, start, "The record does not end with a semicolon.");
    m_records.push_back({number, target, p});
}

Target VeldP21Reader::make_object(std::uint64_t number, const char* text, const char* end) {
    if (end[-1] != ';') {
        const char* last = end;
        while (is_blank(last[-1])) --last;
        if (last[-1] != ')') return {};  // broken off
    }
    Target target;
    if (*text == '(') {
        target = make_combined(text);
    } else {
        Span keyword{text, name_end(text)};
        if (!keyword.size() ? *text != '!' : *skip(keyword.end) != '(') return {};
        unsigned id = class_of_keyword(keyword);
        if (id != no_class) {
            const Class& of = *m_classes[id];
            VeldObject* object = made(of.type->creator()(m_section, nullptr, 0));
            target = Target(reinterpret_cast<char*>(object) - of.object, id);
        }
    }
    if (!target) {
        const char* last = end;
        while (last > text && (is_blank(last[-1]) || last[-1] == ';')) --last;
        target = make_text_record({text, last});
        if (!target) return {};
    }
    VeldObject* object = reinterpret_cast<VeldObject*>(target.start() + m_classes[target.class_id()]->object);
    object->p21_id(number);
    return target;
}

// The object for a record with several entities; none when nothing can be made of them.
Target VeldP21Reader::make_combined(const char* text) {
    std::vector<VeldType*> entities;
    const char* p = skip(text + 1);
    while (is_letter(*p) || *p == '!') {
        Span keyword{p, name_end(p + 1)};
        p = skip(keyword.end);
        if (*p != '(') return {};
        unsigned id = class_of_keyword(keyword);
        if (id != no_class) entities.push_back(m_classes[id]->type);
        p = list_end(p, m_end);
        if (!p) return {};
        p = skip(p);
    }
    VeldType* type = *p == ')' && !entities.empty() ? m_names->combination(entities) : nullptr;
    if (!type) return {};
    unsigned id = class_of(type);
    VeldObject* object = made(type->creator()(m_section, nullptr, 0));
    return Target(reinterpret_cast<char*>(object) - m_classes[id]->object, id);
}

// Keeps the text of a record that the schema has no class for; none when it could not stand in a file again.
Target VeldP21Reader::make_text_record(Span text) {
    if (std::memchr(text.begin, '\0', text.size())) return {};
    const char* values = text.begin;
    if (*values == '(') {
        for (const char* p = skip(values + 1); *p != ')';) {
            const char* name = p;
            p = skip(name_end(p + 1));
            if (!(is_letter(*name) || *name == '!') || *p != '(') return {};
            const char* end = list_end(p, m_end);
            if (!end || end >= text.end || !is_well_formed({p, end})) return {};
            p = skip(end);
        }
    } else if (!is_well_formed(text)) {
        return {};
    }
    unsigned id = class_of(VeldTextRecord::veld_type().operator->());
    VeldTextRecord* record = text_record(text);
    note_references(text);
    const char* end = name_end(text.begin + (*text.begin == '!'));
    if (*text.begin == '(')
        m_messages.warning(m_number, text.begin,
                           "The schema has no class for this combination; the record is kept as text.");
    else
        m_messages.warning(m_number, text.begin, "The schema has no entity %.*s; the record is kept as text.",
                           static_cast<int>(std::min<std::ptrdiff_t>(end - text.begin, 80)), text.begin);
    return Target(record, id);
}

VeldTextRecord* VeldP21Reader::text_record(Span text) {
    VeldObject* object = made(VeldTextRecord::veld_type()->creator()(m_section, nullptr, 0));
    auto* record = static_cast<VeldTextRecord*>(object->_address());
    record->record = made(m_store->text(text.begin, text.size()));
    return record;
}

unsigned VeldP21Reader::class_of_keyword(Span keyword) {
    // Length, beginning and end tell most names apart.
    std::size_t size = keyword.size();
    std::uint64_t first = 0, last = 0;
    std::memcpy(&first, keyword.begin, size < 8 ? size : 8);
    if (size > 8) std::memcpy(&last, keyword.end - 8, 8);
    std::uint64_t hash = (first ^ last * 31 ^ size) * 0x9E3779B97F4A7C15u;
    Keyword& met = m_keywords[hash >> (64 - keyword_bits)];
    if (size && met.text.size() == size && std::memcmp(met.text.begin, keyword.begin, size) == 0) return met.class_id;
    VeldType* type = keyword.size() ? m_names->entity(std::string(keyword.begin, keyword.end)) : nullptr;
    met = {keyword, type ? class_of(type) : no_class};
    return met.class_id;
}

unsigned VeldP21Reader::class_of(VeldType* type) {
    if (type->index() >= m_class_ids.size()) m_class_ids.resize(type->index() + 1, no_class);
    unsigned& id = m_class_ids[type->index()];
    if (id != no_class) return id;
    auto made = std::make_unique<Class>();
    made->type = type;
    made->domain = type->domain();
    made->object = type->offset_of(veldtype_VeldObject.raw());
    made->hooked = made->domain && (made->domain->p21_read_attributes || made->domain->p21_write_name);
    for (const VeldField& field : type->fields()) {
        char* prototype = static_cast<char*>(type->prototype_start());
        const char* blank = nullptr;
        if (prototype)
            blank =
                veld_blank(reinterpret_cast<VeldObject*>(prototype + made->object), field, prototype + field.offset);
        made->fields.push_back({&field, &shape_of(field.type), field.offset, blank && !blank[1] ? blank[0] : '\0',
                                field.optional || field.redeclared});
    }
    id = static_cast<unsigned>(m_classes.size());
    m_classes.push_back(std::move(made));
    return id;
}

VeldP21Reader::Shape& VeldP21Reader::shape_of(VeldType* type) {
    std::unique_ptr<Shape>& shape = m_shapes[type];
    if (!shape) {
        shape = std::make_unique<Shape>();
        shape->type = type;
        shape->kind = type->kind();
        Shape& made = *shape;  // the map may move while the element's shape is made
        if (type->aggregate_kind() != VeldAggregateKind::none) {
            // Aggregates of BOOLEANs hold LOGICALs too.
            VeldType* element = type->element();
            made.element =
                &shape_of(element->kind() == VeldKind::boolean ? veldtype_VeldLogical.operator->() : element);
        }
        return made;
    }
    return *shape;
}
