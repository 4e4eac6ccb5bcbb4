/*
 * Writes a design, and objects of others, as an exchange file. write_file opens the output, lets a
 * VeldP21Emitter fill it and turns each failure it handles into a message and a false result. The
 * emitter writes the header, the design's own objects and then the guests, each by write_record.
 * write_body chooses the form of a record: the plain one of its plan, or one that follows the
 * notes kept with the object, which hold the names and parts that a file had for it.
 */
#include <veld/part21/writer.h>

#include <veld/part21/numerals.h>
#include <veld/part21/text_record.h>

#include <algorithm>
#include <sstream>

using namespace p21;

int VeldP21Writer::use_short_names = 0;

static bool write_file(VeldDesign* design, const std::vector<VeldDesign*>& all, const char* path,
                       VeldP21Report* report) {
    VeldP21Report own;
    // A report that the caller passes is emptied first, so nothing from an earlier file remains in
    // it.
    VeldP21Report& result = report ? * report = {} : own;
    auto fail = [path, &result](const char* text) {
        result.lossy = true;
        ++result.errors;
        veld_send({VeldSeverity::error, text, path, 0, 0});
        return false;
    };
    if (!design) return fail("The file was not written: there is no design.");
    try {
        Output output(path);
        // With a problem at opening, nothing is emitted and the message comes from the end of this
        // block.
        if (output.problem().empty() && !VeldP21Emitter(design, path, output, result).write(all))
            return fail(
                "The file was not written: there is no schema to write it by; initialise the library that has "
                "one first.");
        return output.complete() || fail(("The file was not written: " + output.problem() + ".").c_str());
    } catch (const std::bad_alloc&) {
        return fail("The file was not written: there is not enough memory.");
    }
}

bool VeldP21Writer::write(VeldDesign* design, const char* path, VeldP21Report* report) {
    return write_file(design, {}, path, report);
}

bool VeldP21Writer::write(const std::vector<VeldDesign*>& designs, const char* path, VeldP21Report* report) {
    // The first design is the one written; an empty list ends as a missing design.
    return write_file(designs.empty() ? nullptr : designs.front(), designs, path, report);
}

bool VeldP21Emitter::write(const std::vector<VeldDesign*>& designs) {
    // Comes before any output, since the caller takes false to mean that there is no schema.
    if (!*schema_name()) return false;
    for (auto& [number, object] : m_numbers.replaced())
        m_messages.warning(object->p21_id(), nullptr,
                           "This %s was given the number #%llu, which another object has; it got a new one.",
                           object->classType()->name(), static_cast<unsigned long long>(number));
    write_header();
    m_output.put("DATA;\n");
    VeldWalk walk(m_design, nullptr);
    while (walk.next()) {
        const Plan& plan = m_plans.plan_of(walk.type());
        char* start = static_cast<char*>(walk.start());
        auto* object = reinterpret_cast<VeldObject*>(start + plan.object);
        write_record(start, plan, object->p21_id());
    }
    // The first design was walked above. Here the numbers are asked for only for their effect:
    // they make the objects guests, which the next loop writes.
    for (std::size_t i = 1; i < designs.size(); ++i)
        for (VeldWalk others(designs[i], nullptr); others.next();) m_numbers.of(others.object());
    for (std::size_t i = 0; i < m_numbers.guests().size(); ++i) {  // writing one may bring others
        VeldObject* guest = m_numbers.guests()[i];
        const Plan& plan = m_plans.plan_of(guest->classType().operator->());
        // Set anew for each guest from the store it lives in. The design's own records are done by
        // then, as nothing sets it back.
        m_forms = &VeldDesignSection::Store::of(guest).forms();
        // The plan holds the distance from the start of the memory to the VeldObject in it; the
        // walk above adds it, and here it is taken off again.
        write_record(reinterpret_cast<char*>(guest) - plan.object, plan, m_numbers.of(guest));
    }
    m_output.put("ENDSEC;\nEND-ISO-10303-21;\n");
    m_messages.report().records = m_written;
    return true;
}

void VeldP21Emitter::write_record(char* start, const Plan& plan, std::uint64_t number) {
    m_number = number;
    char* out = m_output.room(longest_number);
    *out++ = '#';
    out = write_integer(out, number);
    *out++ = '=';
    // Has to come before the body, which writes to the same output.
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
    // The short way for objects without notes; all below may have to look into them.
    if (plan.simple && !object->is_noted()) return write_part(start, object, plan.whole);
    const VeldNotes::Note* others =
        object->is_noted() ? VeldNotes::of(object).find(object, VeldNotes::partials_slot()) : nullptr;
    if (plan.type == VeldTextRecord::veld_type().raw()) {
        m_kept.write(reinterpret_cast<VeldTextRecord*>(start)->record, object, m_number);
    } else if (others || (plan.combined && (plan.partials_have_other_names || object->is_noted()))) {
        // Other names can change the order of the parts, and notes can add or drop some. Without
        // either, the plan's order is used as it is.
        write_in_order(start, plan, others);
    } else if (plan.combined) {
        m_output.put('(');
        for (const Part& part : plan.partials) write_part(start, object, part);
        m_output.put(')');
    } else if (!write_as_read(start, plan)) {
        write_part(start, object, plan.whole);
    }
}

// The name that the file had for the entity's part of the record, if it is another than usual and still of use.
std::string VeldP21Emitter::kept_keyword(VeldObject* object, const VeldType* entity) const {
    // Names from a file are kept only under the same protocol and for objects of this design's
    // section.
    bool of_use = m_same_protocol && VeldDesignSection::of(object) == m_section;
    const VeldNotes::Note* note =
        of_use && object->is_noted() ? VeldNotes::of(object).find(object, VeldNotes::keyword_slot()) : nullptr;
    if (!note) return {};
    // The note lists names with blanks between them, for a combined record one for several parts;
    // the first that means this entity is taken.
    std::istringstream keywords(note->text);
    for (std::string keyword; keywords >> keyword;)
        if (m_names.entity(keyword) == entity) return keyword;
    return {};
}

// The record under the name that the file had for it, as long as the values that have no place there are empty.
bool VeldP21Emitter::write_as_read(char* start, const Plan& plan) {
    auto* object = reinterpret_cast<VeldObject*>(start + plan.object);
    std::string keyword = kept_keyword(object, plan.whole.entity);
    if (keyword.empty()) return false;
    if (VeldP21Writer::use_short_names) {
        // Among an entity's names its own has a short one that protocols don't replace.
        VeldDomain* domain = plan.whole.entity->domain();
        if (!domain->short_name() || veld_strcasecmp(keyword.c_str(), domain->name()) != 0) return false;
        keyword = upper_case(domain->short_name());
    }
    Part part{plan.whole.entity, keyword + '(', false, {}};
    // The note exists, or there would be no keyword. Its lowest bit stands for the first field: 5,
    // binary 101, says that the first and third had no place in the record. Each of these must be
    // blank or an empty text, or its value would be lost.
    std::uint64_t left_out = VeldNotes::of(object).find(object, VeldNotes::keyword_slot())->number;
    for (const Field& field : plan.whole.fields) {
        char* slot = start + field.offset;
        if (!(left_out & 1))
            part.fields.push_back(field);
        else if (!veld_blank(object, *field.field, slot) &&
                 (field.shape->kind != VeldKind::text || **reinterpret_cast<char**>(slot)))
            return false;
        left_out >>= 1;
    }
    write_part(start, object, part);
    return true;
}

// A combined record whose parts have other names than usual, or are not just those of the class. The note's text is
// that of the others, with a semicolon at its end.
void VeldP21Emitter::write_in_order(char* start, const Plan& plan, const VeldNotes::Note* note) {
    // A lone semicolon ends the loop over the others at once.
    const char* others = note ? note->text : ";";
    auto* object = reinterpret_cast<VeldObject*>(start + plan.object);
    struct Partial {
        std::string opening;
        const Part* part;
        Span text;
    };
    std::vector<Partial> partials;
    for (const Part& part : plan.partials) {
        // Two parts may mean the same entity, so here a name is kept even where others are short.
        std::string keyword = kept_keyword(object, part.entity);
        partials.push_back({keyword.empty() ? opening(part, object) : keyword + '(', &part, {}});
    }
    const Bounds bounds(others + std::strlen(others));
    for (const char* text = others; *text != ';';) {
        const char* after_name = name_end(text + 1);
        const char* list = skip(after_name, bounds);
        // The note has to hold well-formed lists, as the end found here is where the next part
        // begins.
        const char* next = list_end(list, bounds);
        std::string keyword(text, after_name), place = upper_case(keyword) + '(';
        // Of several parts for one entity a reader takes the first that has its values.
        bool empty = *skip(list + 1, bounds) == ')';
        const VeldType* entity = m_names.entity(keyword);
        // A part for an entity that the class has too takes over its opening and so sorts next to
        // it. An empty one does so only if the class's part has no fields either. The index fits
        // both lists, because the class's parts were put in first and in the same order.
        for (std::size_t i = 0; i < plan.partials.size(); ++i)
            if (const Part& part = plan.partials[i]; part.entity == entity && (!empty || part.fields.empty()))
                place = partials[i].opening;
        partials.push_back({place, nullptr, {text, next}});
        text = next;
    }
    // Stable, so that among equal openings the class's own part stays ahead of those from the
    // note.
    std::stable_sort(partials.begin(), partials.end(),
                     [](const Partial& a, const Partial& b) { return a.opening < b.opening; });
    m_output.put('(');
    for (const Partial& partial : partials) {
        if (!partial.part) {
            m_kept.write(partial.text, object, m_number);
            continue;
        }
        // What the record lacked, it gets with the first value.
        auto is_blank = [&](const Field& field) { return veld_blank(object, *field.field, start + field.offset); };
        const std::vector<Field>& fields = partial.part->fields;
        // The note's bits mark parts that the record did not have. Such a part is left out while
        // all its fields are blank, which holds for one without fields too.
        if (!note || !(note->number & partial.part->bit) || !std::all_of(fields.begin(), fields.end(), is_blank))
            write_part(start, object, *partial.part, partial.opening);
    }
    m_output.put(')');
}

// The name of the entity as the design's protocol has it, and a parenthesis.
const std::string& VeldP21Emitter::opening(const Part& part, VeldObject* object) {
    VeldDomain* domain = part.entity->domain();
    bool short_names = VeldP21Writer::use_short_names != 0;
    if (!part.has_other_names) return part.opening;
    bool own = VeldDesignSection::of(object) == m_section;
    // Objects that live elsewhere get the names of this design's protocol.
    const char* name = domain->p21_write_name ? domain->p21_write_name(domain, own ? object : m_design) : nullptr;
    if (!name && short_names) name = domain->short_name();
    // The protocol's name goes before the short one, and the usual opening is the last resort. A
    // name made here lives in m_opening until the next call, so a caller that needs it longer must
    // copy it.
    return name ? m_opening = upper_case(name) + '(' : part.opening;
}
