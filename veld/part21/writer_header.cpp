// The header section.
#include <veld/part21/text_record.h>
#include <veld/part21/writer.h>

#include <algorithm>
#include <filesystem>

using namespace p21;

// Compares without regard to case in the record, but the keyword has to be given in upper case.
// The character after the match must not belong to a name, so "file_name(" begins with FILE_NAME
// and "FILE_NAMES(" does not.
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
    // Takes the first matching record out of the list and returns it, or null. The swap leaves
    // null in its place, which the erase removes, so that what remains can be written later
    // without repeating it. A second record of the same keyword stays in the list and comes out
    // among the others.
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
    // The record has been taken from the list by now, even if it is not usable, so a replaced
    // FILE_SCHEMA does not turn up again further down.
    if (schema && m_same_schema && is_usable_schema(schema)) {
        write_header(schema);
    } else {
        m_output.put("FILE_SCHEMA((");
        write_text(schema_name());
        m_output.put("));\n");
    }
    auto is_section = [](VeldObject* header) {
        auto* text = veld_cast<VeldTextRecord>(header);
        // A text that does not end with a parenthesis counts as a section of its own and has to
        // come after the header's ENDSEC.
        return text && text->record[std::strlen(text->record) - 1] != ')';
    };
    // Stable, so that records and sections each keep the order they have in the design.
    auto sections = std::stable_partition(headers.begin(), headers.end(), std::not_fn(is_section));
    std::for_each(headers.begin(), sections, [this](VeldObject* header) { write_header(header); });
    m_output.put("ENDSEC;\n");
    std::for_each(sections, headers.end(), [this](VeldObject* section) { write_header(section); });
}

void VeldP21Emitter::write_header(VeldObject* header) {
    const Plan& plan = m_plans.plan_of(header->classType().operator->());
    // Offsets in a plan count from the start of the whole object, so the distance to its
    // VeldObject part is taken off first.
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
    // A record kept as text is accepted without a look at its names; another object without the
    // list is refused, as is an empty list below.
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
    // The last resort, for a design without schemas or objects of a known domain: the first
    // registered type whose design has a context of its own.
    for (std::size_t i = 0; !schema && i < VeldType::all().size(); ++i) {
        VeldDomain* domain = VeldType::all()[i]->domain();
        if (domain && domain->design() && domain->design()->own_ap_context()) schema = domain->design();
    }
    if (!schema) return "";
    VeldAPContext* context = schema->own_ap_context();
    return context && context->name() ? context->name() : schema->design_name();
}
