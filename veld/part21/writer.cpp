#include <veld/part21/file.h>
#include <veld/part21/messages.h>
#include <veld/part21/names.h>
#include <veld/part21/number.h>
#include <veld/part21/text.h>
#include <veld/part21/text_record.h>
#include <veld/union.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <unordered_map>

using namespace p21;

int VeldP21Writer::use_short_names = 0;

// Writes the records of a design, each on a line of its own.
class VeldP21Emitter {
public:
    VeldP21Emitter(VeldDesign* design, const char* path, Output& output, VeldP21Report& report)
        : m_design(design),
          m_section(design->dflt_section()),
          m_path(path),
          m_output(output),
          m_messages(path, report),
          m_names(design),
          m_same_protocol(m_section->ap_context() == design->state().file_context) {}

    void write();

private:
    // How values of a type are written.
    struct Shape {
        VeldType* type;
        VeldKind kind;
        Shape* element = nullptr;        // of an aggregate
        std::vector<std::string> names;  // of a select's members with their parenthesis, of an enumeration's items
        std::vector<Shape*> members;     // of a select
        // Of a reference: the virtual table met last, and where the VeldObject part lies from there.
        void* table = nullptr;
        std::ptrdiff_t object = 0;
    };
    struct Field {
        const VeldField* field;
        Shape* shape;
        unsigned offset;
        bool can_be_absent;
        bool whole_number;
    };
    // The values that stand behind one keyword.
    struct Part {
        const VeldType* entity;
        std::string opening;  // the keyword and its parenthesis
        bool has_other_names;
        std::vector<Field> fields;
    };
    struct Plan {
        VeldType* type;
        unsigned object;  // where the VeldObject part lies
        bool combined;
        bool simple;  // neither combined nor known by its text only
        Part whole;
        std::vector<Part> partials;  // one for each entity, in the order of their names
        bool partials_have_other_names = false;
    };

    void number_objects();
    bool last_is_numbered() const;
    std::uint64_t next_number();
    std::uint64_t number_of(VeldObject* object);
    // Most objects lie near each other, so a few chunks that are known to be the design's own suffice.
    bool is_known_own(VeldObject* object) const {
        auto chunk = reinterpret_cast<std::uintptr_t>(object) / VeldChunk::size;
        return m_own_chunks[chunk % most_known_chunks] == chunk;
    }
    // Parts with the same virtual table lie alike in their objects.
    static VeldObject* object_of(Shape& shape, void* part) {
        void* table;
        std::memcpy(&table, part, sizeof table);
        if (table != shape.table) {
            VeldObject* object = shape.type->address() ? shape.type->address()(part) : static_cast<VeldObject*>(part);
            shape.table = table;
            shape.object = reinterpret_cast<char*>(object) - static_cast<char*>(part);
        }
        return reinterpret_cast<VeldObject*>(static_cast<char*>(part) + shape.object);
    }

    void write_header();
    void write_header(VeldObject* header);
    const char* schema_name() const;
    bool is_usable_schema(const char* name) const;
    bool is_usable_schema(VeldObject* header) const;
    void write_record(char* start, const Plan& plan, std::uint64_t number);
    void write_body(char* start, const Plan& plan);
    void write_part(char* start, VeldObject* object, const Part& part);
    char* write_usual(Shape& shape, const char* slot, char* out, bool zero_is_value);
    char* write_usual_reference(Shape& shape, void* part, char* out);
    static constexpr std::size_t room_for_usual = 2048;
    void write_in_order(char* start, const Plan& plan, const char* others);
    std::string opening(const Part& part, VeldObject* object);
    void write_field(const Field& field, VeldObject* object, char* slot);
    void write_empty(const Field& field, VeldObject* object, char* slot);
    static bool holds_pointer(const Shape& shape) {
        return shape.kind == VeldKind::object || shape.kind == VeldKind::select || shape.element;
    }
    void write_value(Shape& shape, void* slot);
    void write_text(const char* text);
    void write_reference(Shape& shape, void* part);
    void write_select(VeldUnion* select);
    void write_aggregate(Shape& shape, VeldAggregate* aggregate);
    void write_element(Shape& shape, void** slot, VeldAggregate* aggregate);
    bool is_gone(const Shape& element, void* held);

    // Why a value can not stand in a file; null when it can.
    const char* flaw(const Shape& shape, const void* slot) const;
    bool enter(void* value);
    void leave() { m_around.pop_back(); }
    void write_nothing(const char* reason);
    void write_kept(const char* text, VeldObject* owner);
    void put_kept(Span text);
    bool refers_elsewhere(const char* text, VeldObject* owner) const;

    const Plan& plan_of(VeldType* type);
    const Plan& make_plan(VeldType* type);
    Shape& shape_of(VeldType* type);

    VeldDesign* m_design;
    VeldDesignSection* m_section;
    const char* m_path;
    Output& m_output;
    Messages m_messages;
    Names m_names;
    bool m_same_protocol;

    std::vector<std::unique_ptr<Plan>> m_plans;  // by type index
    std::unordered_map<const VeldType*, std::unique_ptr<Shape>> m_shapes;

    std::uint64_t m_last_number = 0;
    std::vector<std::uint64_t> m_taken;  // above the last one, in order
    std::size_t m_next_taken = 0;

    static constexpr std::size_t most_known_chunks = 256;
    std::uintptr_t m_own_chunks[most_known_chunks] = {};

    // Objects that live elsewhere, with their numbers in this file.
    std::unordered_map<VeldObject*, std::uint64_t> m_guest_numbers;
    std::vector<VeldObject*> m_guests;

    // The record being written.
    std::uint64_t m_written = 0;
    std::uint64_t m_number = 0;
    const Plan* m_plan = nullptr;
    const VeldField* m_field = nullptr;
    std::vector<void*> m_around;  // selects and aggregates around the value
};

bool VeldP21Writer::write(VeldDesign* design, const char* path, VeldP21Report* report) {
    VeldP21Report own;
    VeldP21Report& result = report ? * report = {} : own;
    std::string problem = "there is no design";
    if (design) {
        try {
            Output output(path);
            if (output.problem().empty()) VeldP21Emitter(design, path, output, result).write();
            if (output.complete()) return true;
            problem = output.problem();
        } catch (const std::bad_alloc&) {
            problem = "there is not enough memory";
        }
    }
    result.lossy = true;
    Messages(path, result).error(0, nullptr, "The file was not written: %s.", problem.c_str());
    return false;
}

inline const VeldP21Emitter::Plan& VeldP21Emitter::plan_of(VeldType* type) {
    if (type->index() < m_plans.size() && m_plans[type->index()]) return *m_plans[type->index()];
    return make_plan(type);
}

void VeldP21Emitter::write() {
    number_objects();
    write_header();
    m_output.put("DATA;\n");
    VeldWalk walk(m_design, nullptr);
    while (walk.next()) {
        const Plan& plan = plan_of(walk.type());
        char* start = static_cast<char*>(walk.start());
        auto* object = reinterpret_cast<VeldObject*>(start + plan.object);
        write_record(start, plan, object->p21_id());
    }
    for (std::size_t i = 0; i < m_guests.size(); ++i) {
        const Plan& plan = plan_of(m_guests[i]->classType().operator->());
        write_record(reinterpret_cast<char*>(m_guests[i]) - plan.object, plan, number_of(m_guests[i]));
    }
    m_output.put("ENDSEC;\nEND-ISO-10303-21;\n");
    m_messages.report().records = m_written;
}

// Whether the object made last has a number, and with it all those made before.
bool VeldP21Emitter::last_is_numbered() const {
    VeldObject* last = nullptr;
    for (VeldChunk* chunk = m_section->store().first_chunk(); chunk; chunk = chunk->next)
        for (std::uint32_t* entry = chunk->entries_begin; entry != chunk->entries_end(); ++entry) {
            char* start = reinterpret_cast<char*>(chunk) + (std::size_t{*entry >> VeldChunk::type_bits} << 3);
            if (!veld_is_object(start)) continue;
            last = VeldType::all()[*entry & ((1u << VeldChunk::type_bits) - 1)]->address()(start);
            break;
        }
    return last && last->p21_id();
}

// Every object gets a number of its own; those that have one keep it.
void VeldP21Emitter::number_objects() {
    m_taken = m_design->state().missing_numbers;
    if (std::uint64_t last = m_design->state().last_in_order; last && last_is_numbered()) {
        m_last_number = last;
        return;
    }
    std::vector<VeldObject*> unnumbered;
    std::vector<std::pair<std::uint64_t, VeldObject*>> numbered;
    bool in_order = true;
    VeldWalk walk(m_design, nullptr);
    for (std::uint64_t last = 0; walk.next();) {
        const Plan& plan = plan_of(walk.type());
        auto* object = reinterpret_cast<VeldObject*>(static_cast<char*>(walk.start()) + plan.object);
        std::uint64_t number = object->p21_id();
        if (!number) {
            unnumbered.push_back(object);
            continue;
        }
        in_order &= number > last;
        last = number;
        if (number > m_last_number) m_last_number = number;
    }
    constexpr std::uint64_t large = std::uint64_t{1} << 62;
    if (!in_order || m_last_number >= large) {
        VeldWalk again(m_design, nullptr);
        while (again.next()) {
            VeldObject* object = again.object();
            if (std::uint64_t number = object->p21_id()) numbered.emplace_back(number, object);
        }
        auto before = [](const auto& a, const auto& b) { return a.first < b.first; };
        std::stable_sort(numbered.begin(), numbered.end(), before);
        for (std::size_t i = 1; i < numbered.size(); ++i)
            if (numbered[i].first == numbered[i - 1].first) unnumbered.push_back(numbered[i].second);
    }
    if (m_last_number >= large) {  // so use what is free below
        for (auto& [number, object] : numbered) m_taken.push_back(number);
        std::sort(m_taken.begin(), m_taken.end());
        m_last_number = 0;
    }
    for (VeldObject* object : unnumbered) object->p21_id(next_number());
}

std::uint64_t VeldP21Emitter::next_number() {
    ++m_last_number;
    for (; m_next_taken < m_taken.size() && m_taken[m_next_taken] <= m_last_number; ++m_next_taken)
        if (m_taken[m_next_taken] == m_last_number) ++m_last_number;
    return m_last_number;
}

std::uint64_t VeldP21Emitter::number_of(VeldObject* object) {
    if (is_known_own(object)) return object->p21_id();
    if (VeldDesignSection::of(object) == m_section) {
        auto chunk = reinterpret_cast<std::uintptr_t>(object) / VeldChunk::size;
        m_own_chunks[chunk % most_known_chunks] = chunk;
        return object->p21_id();
    }
    std::uint64_t& number = m_guest_numbers[object];
    if (!number) {
        number = next_number();
        m_guests.push_back(object);
    }
    return number;
}

static bool begins_with(const char* record, const char* keyword) {
    while (*keyword && upper(*record) == *keyword) ++record, ++keyword;
    return !*keyword && !is_name(*record);
}

// The three records that every file has come first, made up where the design has none.
void VeldP21Emitter::write_header() {
    m_output.put("ISO-10303-21;\nHEADER;\n");
    std::vector<VeldObject*> headers;
    for (VeldObject* header : m_design->state().headers)
        if (veld_is_object(header)) headers.push_back(header);
    auto take = [&headers](const char* keyword) {
        VeldObject* taken = nullptr;
        for (VeldObject*& header : headers) {
            auto* text = veld_cast<VeldTextRecord>(header);
            if (begins_with(text ? text->record : header->classType()->name(), keyword)) std::swap(taken, header);
            if (taken) break;
        }
        headers.erase(std::remove(headers.begin(), headers.end(), nullptr), headers.end());
        return taken;
    };
    if (VeldObject* description = take("FILE_DESCRIPTION"))
        write_header(description);
    else
        m_output.put("FILE_DESCRIPTION((''),'2;1');\n");
    if (VeldObject* name = take("FILE_NAME")) {
        write_header(name);
    } else {
        m_output.put("FILE_NAME(");
        write_text(std::filesystem::path(m_path).filename().u8string().c_str());
        m_output.put(",");
        write_text(veld_time_stamp().c_str());
        m_output.put(",(''),(''),'veld','','');\n");
    }
    VeldObject* schema = take("FILE_SCHEMA");
    if (schema && m_same_protocol && is_usable_schema(schema)) {
        write_header(schema);
    } else {
        m_output.put("FILE_SCHEMA((");
        write_text(schema_name());
        m_output.put("));\n");
    }
    for (VeldObject* header : headers) write_header(header);
    m_output.put("ENDSEC;\n");
}

void VeldP21Emitter::write_header(VeldObject* header) {
    const Plan& plan = plan_of(header->classType().operator->());
    write_body(reinterpret_cast<char*>(header) - plan.object, plan);
    m_output.put(";\n");
}

// The name by which a schema's dictionary is known here means nothing to other systems.
bool VeldP21Emitter::is_usable_schema(const char* name) const {
    auto& schemas = m_design->schemas();
    return name && *name && std::none_of(schemas.begin(), schemas.end(), [name](VeldDesign* schema) {
               return veld_p21_schema_name_cmp(name, schema->design_name()) == 0;
           });
}

bool VeldP21Emitter::is_usable_schema(VeldObject* header) const {
    auto* names = veld_cast<ListOfString>(header->getObject("schema_identifiers"));
    if (!names) return veld_cast<VeldTextRecord>(header) != nullptr;
    return names->size() &&
           std::all_of(names->begin(), names->end(), [this](char* name) { return is_usable_schema(name); });
}

// That of the design's protocol, or of the schema to which its objects belong; without any, of one that is there.
const char* VeldP21Emitter::schema_name() const {
    if (VeldAPContext* context = m_section->ap_context(); context && is_usable_schema(context->name()))
        return context->name();
    VeldDesign* schema = m_design->schemas().empty() ? nullptr : m_design->schemas().front();
    VeldWalk walk(m_design, nullptr);
    while (!schema && walk.next())
        if (VeldDomain* domain = walk.type()->domain()) schema = domain->design();
    for (std::size_t i = 0; !schema && i < VeldType::all().size(); ++i) {
        VeldDomain* domain = VeldType::all()[i]->domain();
        if (domain && domain->design() && domain->design()->own_ap_context()) schema = domain->design();
    }
    if (!schema) return "";
    VeldAPContext* context = schema->own_ap_context();
    return context && context->name() ? context->name() : schema->design_name();
}

void VeldP21Emitter::write_record(char* start, const Plan& plan, std::uint64_t number) {
    m_number = number;
    char* out = m_output.room(longest_number);
    *out++ = '#';
    out = write_integer(out, number);
    *out++ = '=';
    m_output.written(out);
    write_body(start, plan);
    out = m_output.room(2);
    *out++ = ';';
    *out++ = '\n';
    m_output.written(out);
    ++m_written;
}

void VeldP21Emitter::write_body(char* start, const Plan& plan) {
    m_plan = &plan;
    auto* object = reinterpret_cast<VeldObject*>(start + plan.object);
    if (plan.simple && !object->is_noted()) return write_part(start, object, plan.whole);
    const VeldNotes::Note* others =
        object->is_noted() ? VeldNotes::of(object).find(object, VeldNotes::partials_slot()) : nullptr;
    if (others && refers_elsewhere(others->text, object)) {
        m_messages.report().lossy = true;
        m_messages.error(m_number, nullptr,
                         "Parts of the %s that were kept as text mean another file, and were left out.",
                         plan.type->name());
        others = nullptr;
    }
    if (plan.type == VeldTextRecord::veld_type().raw()) {
        const char* record = reinterpret_cast<VeldTextRecord*>(start)->record;
        put_kept({record, record + std::strlen(record)});
    } else if (others || (plan.combined && (plan.partials_have_other_names || object->is_noted()))) {
        write_in_order(start, plan, others ? others->text : ";");
    } else if (plan.combined) {
        m_output.put('(');
        for (const Part& part : plan.partials) write_part(start, object, part);
        m_output.put(')');
    } else {
        write_part(start, object, plan.whole);
    }
}

static std::string upper_case(std::string text) {
    veld_strtoupper(text.data());
    return text;
}

// A combined record whose parts have other names than usual, or are not all among those of the class: `others` holds
// the text of the latter, with a semicolon at its end.
void VeldP21Emitter::write_in_order(char* start, const Plan& plan, const char* others) {
    auto* object = reinterpret_cast<VeldObject*>(start + plan.object);
    struct Partial {
        std::string opening;
        const Part* part;
        Span text;
    };
    std::vector<Partial> partials;
    for (const Part& part : plan.partials) partials.push_back({opening(part, object), &part, {}});
    const Bounds bounds(others + std::strlen(others));
    for (const char* text = others; *text != ';';) {
        const char* after_name = name_end(text + 1);
        const char* next = list_end(skip(after_name, bounds), bounds);
        partials.push_back({upper_case({text, after_name}) + '(', nullptr, {text, next}});
        text = next;
    }
    std::stable_sort(partials.begin(), partials.end(),
                     [](const Partial& a, const Partial& b) { return a.opening < b.opening; });
    m_output.put('(');
    for (const Partial& partial : partials) {
        if (partial.part)
            write_part(start, object, *partial.part);
        else
            put_kept(partial.text);
    }
    m_output.put(')');
}

// The name of the entity as the design's protocol has it, and a parenthesis.
std::string VeldP21Emitter::opening(const Part& part, VeldObject* object) {
    VeldDomain* domain = part.entity->domain();
    bool short_names = VeldP21Writer::use_short_names != 0;
    if (!part.has_other_names) return part.opening;
    bool own = VeldDesignSection::of(object) == m_section;
    if (domain->p21_write_name && own && object->is_noted() && m_same_protocol && !short_names)
        if (const VeldNotes::Note* note = VeldNotes::of(object).find(object, VeldNotes::keyword_slot()))
            return std::string(note->text) + '(';
    // Objects that live elsewhere get the names of this design's protocol.
    const char* name = domain->p21_write_name ? domain->p21_write_name(domain, own ? object : m_design) : nullptr;
    if (!name && short_names) name = domain->short_name();
    return name ? upper_case(name) + '(' : part.opening;
}

void VeldP21Emitter::write_part(char* start, VeldObject* object, const Part& part) {
    if (part.has_other_names)
        m_output.put(opening(part, object));
    else
        m_output.put(part.opening);
    bool noted = object->is_noted();
    char* out = m_output.room(room_for_usual);
    const Field* first = part.fields.data();
    for (const Field& field : part.fields) {
        if (&field != first) *out++ = ',';
        char* slot = start + field.offset;
        if (char* next = write_usual(*field.shape, slot, out, !noted && !field.can_be_absent);
            next && !field.whole_number) {
            out = m_output.room_after(next, room_for_usual);
        } else {
            m_output.written(out);
            write_field(field, object, slot);
            out = m_output.room(room_for_usual);
        }
    }
    *out++ = ')';
    m_output.written(out);
}

// Most of a file are short lists and values without any peculiarity. They are written here, where there is room for
// them; null stands for all others, which take the long way through write_field.
inline char* VeldP21Emitter::write_usual(Shape& shape, const char* slot, char* out, bool zero_is_value) {
    constexpr unsigned longest_text = 100, longest_list = 16;
    static_assert(room_for_usual >= longest_list * longest_number + 2 && room_for_usual <= Output::most_at_once);
    switch (shape.kind) {
        case VeldKind::object:
            return write_usual_reference(shape, *reinterpret_cast<void* const*>(slot), out);
        case VeldKind::text: {
            const char* text = *reinterpret_cast<const char* const*>(slot);
            if (!text) return nullptr;
            *out++ = '\'';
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
            if (*slot != veld_true && (*slot != veld_false || !zero_is_value)) return nullptr;
            std::memcpy(out, *slot ? ".T." : ".F.", 3);
            return out + 3;
        case VeldKind::values:
        case VeldKind::objects: {
            void* held = *reinterpret_cast<void* const*>(slot);
            if (!veld_is_object(held)) return nullptr;
            auto* aggregate = static_cast<VeldAggregate*>(held);
            unsigned count = aggregate->m_count;
            if (!count || count > longest_list) return nullptr;
            *out = '(';
            if (shape.element->kind == VeldKind::real) {
                for (auto* value = static_cast<const double*>(aggregate->m_data); count; --count, *out = ',') {
                    if (!std::isfinite(*value)) return nullptr;
                    out = write_real(out + 1, *value++);
                }
            } else if (shape.element->kind == VeldKind::object) {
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
    VeldObject* object = object_of(shape, part);
    if (!is_known_own(object)) return nullptr;
    *out = '#';
    return write_integer(out + 1, object->p21_id());
}

void VeldP21Emitter::write_field(const Field& field, VeldObject* object, char* slot) {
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
            empty = *reinterpret_cast<int*>(slot) == -1;
            break;
        case VeldKind::text:
        case VeldKind::binary:
            empty = !*reinterpret_cast<char**>(slot);
            break;
        default: {
            void* held = *reinterpret_cast<void**>(slot);
            empty = !veld_is_object(held) || (shape.element && static_cast<VeldAggregate*>(held)->is_provisional());
        }
    }
    if (empty) return write_empty(field, object, slot);
    if (field.whole_number && std::isfinite(*reinterpret_cast<double*>(slot)))
        return m_output.written(write_whole(m_output.room(longest_number), *reinterpret_cast<double*>(slot)));
    write_value(shape, slot);
}

// Zero, or no object: that may be a value, none at all, or a reference that leads nowhere.
void VeldP21Emitter::write_empty(const Field& field, VeldObject* object, char* slot) {
    if (holds_pointer(*field.shape)) {
        void*& held = *reinterpret_cast<void**>(slot);
        if (reinterpret_cast<std::uintptr_t>(held) == veld_unresolved) veld_access_object(object, slot);
        if (held && !VeldRemnant::at(held) &&
            !(veld_is_object(held) && field.shape->element && static_cast<VeldAggregate*>(held)->is_provisional()))
            return write_value(*field.shape, slot);
    }
    if (const char* blank = veld_blank(object, *field.field, slot)) return write_kept(blank, object);
    if (field.whole_number) return m_output.put('0');
    write_value(*field.shape, slot);
}

const char* VeldP21Emitter::flaw(const Shape& shape, const void* slot) const {
    switch (shape.kind) {
        case VeldKind::real:
            return std::isfinite(*static_cast<const double*>(slot)) ? nullptr : "it is no finite number";
        case VeldKind::single:
            return std::isfinite(*static_cast<const float*>(slot)) ? nullptr : "it is no finite number";
        case VeldKind::boolean:
            return static_cast<unsigned char>(*static_cast<const char*>(slot)) <= veld_true ? nullptr
                                                                                            : "it is no BOOLEAN";
        case VeldKind::logical:
            return static_cast<unsigned char>(*static_cast<const char*>(slot)) <= veld_unknown ? nullptr
                                                                                               : "it is no LOGICAL";
        case VeldKind::enumeration:
            return static_cast<unsigned>(*static_cast<const int*>(slot)) < shape.names.size()
                       ? nullptr
                       : "its type has no such item";
        case VeldKind::text:
            return *static_cast<char* const*>(slot) ? nullptr : "there is no text";
        case VeldKind::binary: {
            const char* digit = *static_cast<char* const*>(slot);
            if (!digit) return "there is no text";
            while (hex_digit(*digit) >= 0) ++digit;
            return *digit ? "it is no BINARY" : nullptr;
        }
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
    m_output.put('$');
    m_messages.report().lossy = true;
    m_messages.error(m_number, nullptr, "%s.%s can not be written: %s.", m_plan->type->name(), m_field->name(), reason);
}

// Whether a text that the reader kept has numbers in it that mean records of another file.
bool VeldP21Emitter::refers_elsewhere(const char* text, VeldObject* owner) const {
    const char* end = text + std::strlen(text);
    return VeldDesignSection::of(owner) != m_section && next_reference(text, end) != end;
}

void VeldP21Emitter::write_kept(const char* text, VeldObject* owner) {
    if (refers_elsewhere(text, owner))
        write_nothing("in another design it refers to something that was never read as an object");
    else
        put_kept({text, text + std::strlen(text)});
}

// References to what was deleted meanwhile become '$'.
void VeldP21Emitter::put_kept(Span text) {
    const auto& deleted = m_design->state().deleted_numbers;
    for (const char* p = text.begin; !deleted.empty() && (p = next_reference(p, text.end)) != text.end;) {
        const char* reference = p++;
        std::uint64_t number;
        if (!read_number(p, number) || !deleted.count(number) || m_design->findObject(number)) continue;
        m_output.put(text.begin, static_cast<std::size_t>(reference - text.begin));
        m_output.put('$');
        text.begin = p;
        m_messages.report().lossy = true;
        m_messages.error(m_number, nullptr, "A value that was kept as text refers to #%llu, which was deleted.",
                         static_cast<unsigned long long>(number));
    }
    m_output.put(text.begin, text.size());
}

void VeldP21Emitter::write_value(Shape& shape, void* slot) {
    switch (shape.kind) {
        case VeldKind::text:
            if (const char* text = *static_cast<char**>(slot)) return write_text(text);
            break;
        case VeldKind::object:
            if (void* part = *static_cast<void**>(slot); veld_is_object(part)) return write_reference(shape, part);
            break;
        case VeldKind::real:
            if (double value = *static_cast<double*>(slot); std::isfinite(value))
                return m_output.written(write_real(m_output.room(longest_number), value));
            break;
        case VeldKind::single:
            if (float value = *static_cast<float*>(slot); std::isfinite(value))
                return m_output.written(write_real(m_output.room(longest_number), value));
            break;
        case VeldKind::integer: {
            std::int64_t value = *static_cast<int*>(slot);
            char* out = m_output.room(longest_number);
            if (value < 0) *out++ = '-';
            return m_output.written(write_integer(out, static_cast<std::uint64_t>(value < 0 ? -value : value)));
        }
        case VeldKind::boolean:
        case VeldKind::logical: {
            if (flaw(shape, slot)) break;
            static constexpr char values[][4] = {".F.", ".T.", ".U."};
            return m_output.put(values[static_cast<unsigned char>(*static_cast<char*>(slot))], 3);
        }
        case VeldKind::enumeration:
            if (auto item = static_cast<unsigned>(*static_cast<int*>(slot)); item < shape.names.size())
                return m_output.put(shape.names[item]);
            break;
        case VeldKind::select:
            if (void* select = *static_cast<void**>(slot); veld_is_object(select))
                return write_select(static_cast<VeldUnion*>(select));
            break;
        case VeldKind::binary:
            if (flaw(shape, slot)) break;
            m_output.put('"');
            m_output.put(*static_cast<char**>(slot));
            return m_output.put('"');
        default:
            if (void* aggregate = *static_cast<void**>(slot); veld_is_object(aggregate))
                return write_aggregate(shape, static_cast<VeldAggregate*>(aggregate));
    }
    write_nothing(flaw(shape, slot));
}

void VeldP21Emitter::write_text(const char* text) {
    if (!*text) return m_output.put("''", 2);
    m_output.put('\'');
    while (*text) {
        char* out = m_output.room(Output::most_at_once);
        char* limit = out + Output::most_at_once - longest_escape;
        while (*text && out < limit) out = encode_character(out, text);
        m_output.written(out);
    }
    m_output.put('\'');
}

void VeldP21Emitter::write_reference(Shape& shape, void* part) {
    std::uint64_t number = number_of(object_of(shape, part));
    char* out = m_output.room(longest_number);
    *out++ = '#';
    m_output.written(write_integer(out, number));
}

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
    Shape& shape = shape_of(select->classType().operator->());
    unsigned member = select->member();
    if (member >= shape.members.size()) return write_nothing("its select holds nothing");
    Shape& held = *shape.members[member];
    if (reinterpret_cast<std::uintptr_t>(select->m_value.pointer) == veld_unresolved && holds_pointer(held))
        veld_access_object(select, &select->m_value.pointer);
    if (const char* reason = flaw(held, &select->m_value)) return write_nothing(reason);
    if (!enter(select)) return;
    const VeldNotes::Note* note =
        select->is_noted() ? VeldNotes::of(select).find(select, VeldNotes::keyword_slot()) : nullptr;
    const char* name = shape.type->variables()[member].name + 1;
    bool named = held.kind != VeldKind::object && held.kind != VeldKind::select;
    if (note && m_names.is_declared_on(note->text, name)) {
        m_output.put(note->text);
        m_output.put('(');
        named = true;
    } else if (named) {
        m_output.put(shape.names[member].data(), shape.names[member].size());
    }
    write_value(held, &select->m_value);
    if (named) m_output.put(')');
    leave();
}

void VeldP21Emitter::write_aggregate(Shape& shape, VeldAggregate* aggregate) {
    Shape& element = *shape.element;
    bool nests = element.kind == VeldKind::select || element.element;
    if (nests && !enter(aggregate)) return;
    bool pointers = holds_pointer(element);
    VeldAggregateKind kind = shape.type->aggregate_kind();
    // Sets and bags can hold no '$', and do not mind becoming smaller.
    bool can_shrink = pointers && (kind == VeldAggregateKind::set || kind == VeldAggregateKind::bag);
    std::size_t size = pointers ? sizeof(void*) : element.type->size();
    char* data = aggregate->data().as<char>();
    unsigned gone = 0;
    m_output.put('(');
    for (unsigned i = 0; i < aggregate->size(); ++i, data += size) {
        auto* slot = reinterpret_cast<void**>(data);
        if (pointers && reinterpret_cast<std::uintptr_t>(*slot) == veld_unresolved)
            aggregate->_resolveExternal(slot, nullptr, 0);
        if (can_shrink && is_gone(element, *slot)) {
            ++gone;
            continue;
        }
        if (i != gone) m_output.put(',');
        if (pointers)
            write_element(element, slot, aggregate);
        else if (element.kind == VeldKind::text && !*reinterpret_cast<char**>(data))
            m_output.put('$');
        else
            write_value(element, data);
    }
    m_output.put(')');
    if (gone)
        m_messages.warning(m_number, nullptr, "%s.%s: %u elements without an object were left out.",
                           m_plan->type->name(), m_field->name(), gone);
    if (nests) leave();
}

// Whether there is nothing to write: no object, a deleted one, or a select without any.
bool VeldP21Emitter::is_gone(const Shape& element, void* held) {
    const Shape* shape = &element;
    for (std::size_t depth = 0; depth < deepest_nesting; ++depth) {
        if (reinterpret_cast<std::uintptr_t>(held) == veld_unresolved) return false;  // somebody meant an object
        if (!veld_is_object(held)) return !VeldRemnant::at(held);
        if (shape->kind != VeldKind::select) return false;
        auto* select = static_cast<VeldUnion*>(held);
        auto& members = shape_of(select->classType().operator->()).members;
        if (select->member() >= members.size()) return true;
        shape = members[select->member()];
        if (!holds_pointer(*shape)) return false;
        if (reinterpret_cast<std::uintptr_t>(select->m_value.pointer) == veld_unresolved)
            veld_access_object(select, &select->m_value.pointer);
        held = select->m_value.pointer;
    }
    return false;
}

void VeldP21Emitter::write_element(Shape& shape, void** slot, VeldAggregate* aggregate) {
    if (!*slot && aggregate->classType()->aggregate_kind() == VeldAggregateKind::array) return m_output.put('$');
    const VeldRemnant* remnant = VeldRemnant::at(*slot);
    if (remnant) return write_kept(remnant->text, aggregate);
    write_value(shape, slot);
}

const VeldP21Emitter::Plan& VeldP21Emitter::make_plan(VeldType* type) {
    if (type->index() >= m_plans.size()) m_plans.resize(VeldType::all().size());
    std::unique_ptr<Plan>& plan = m_plans[type->index()];
    plan = std::make_unique<Plan>();
    plan->type = type;
    plan->object = type->offset_of(veldtype_VeldObject.raw());
    plan->combined = type->is_complex();
    plan->simple = !plan->combined && type != VeldTextRecord::veld_type().raw();
    auto entities = entities_of(type);
    auto part_of = [](const VeldType* entity) {
        VeldDomain* domain = entity->domain();
        bool has_other_names = domain && (domain->p21_write_name || VeldP21Writer::use_short_names);
        return Part{entity, upper_case(entity->name()) + '(', has_other_names, {}};
    };
    plan->whole = part_of(type);
    for (const VeldType* entity : entities) plan->partials.push_back(part_of(entity));
    for (const VeldField& field : type->fields()) {
        bool whole = holds_whole_numbers(entities, field);
        plan->whole.fields.push_back(
            {&field, &shape_of(field.type), field.offset, field.optional || field.redeclared, whole});
        for (Part& part : plan->partials)
            if (part.entity == field.declared_by) part.fields.push_back(plan->whole.fields.back());
    }
    std::sort(plan->partials.begin(), plan->partials.end(),
              [](const Part& a, const Part& b) { return a.opening < b.opening; });
    for (const Part& part : plan->partials) plan->partials_have_other_names |= part.has_other_names;
    return *plan;
}

VeldP21Emitter::Shape& VeldP21Emitter::shape_of(VeldType* type) {
    std::unique_ptr<Shape>& place = m_shapes[type];
    if (place) return *place;
    place = std::make_unique<Shape>();
    Shape& shape = *place;  // the map may move while the inner shapes are made
    shape.type = type;
    shape.kind = type->kind();
    if (type->aggregate_kind() != VeldAggregateKind::none) {
        // Aggregates of BOOLEANs hold LOGICALs too.
        VeldType* element = type->element();
        shape.element = &shape_of(element->kind() == VeldKind::boolean ? veldtype_VeldLogical.operator->() : element);
    }
    for (const VeldVariable& variable : type->variables()) {
        if (shape.kind == VeldKind::select) {
            shape.names.push_back(upper_case(variable.name + 1) + '(');
            shape.members.push_back(&shape_of(variable.type->operator->()));
        } else if (shape.kind == VeldKind::enumeration) {
            shape.names.push_back('.' + upper_case(variable.name) + '.');
        }
    }
    return shape;
}
