// Writes the records of a design, each on a line of its own, or on several where a text that was kept has line breaks.
#pragma once

#include <veld/aggregate.h>
#include <veld/part21/kept_text.h>
#include <veld/part21/names.h>
#include <veld/part21/numbering.h>
#include <veld/part21/writer_plans.h>
#include <veld/union.h>

// What VeldP21Writer does, which users call.
class VeldP21Emitter {
public:
    VeldP21Emitter(VeldDesign* design, const char* path, p21::Output& output, VeldP21Report& report)
        : m_design(design),
          m_section(design->dflt_section()),
          m_path(path),
          m_output(output),
          m_messages(path, report),
          m_names(design),
          m_numbers(design),
          m_kept(design, m_numbers, output, m_messages),
          m_forms(&m_section->store().forms()),
          m_same_schema(m_section->ap_context() == design->state().file_context),
          m_same_protocol(number_of(m_section->ap_context()) == number_of(design->state().file_context)) {}

    bool write(const std::vector<VeldDesign*>& designs);  // false when there is no schema

private:
    using Span = p21::Span;
    using Shape = p21::WriterPlans::Shape;
    using Field = p21::WriterPlans::Field;
    using Part = p21::WriterPlans::Part;
    using Plan = p21::WriterPlans::Plan;

    static int number_of(VeldAPContext* context) { return context ? context->number() : 0; }

    void write_header();
    void write_header(VeldObject* header);
    const char* schema_name() const;
    bool is_usable_schema(const char* name) const;
    bool is_usable_schema(VeldObject* header) const;

    void write_record(char* start, const Plan& plan, std::uint64_t number);
    void write_body(char* start, const Plan& plan);
    bool write_as_read(char* start, const Plan& plan);
    void write_in_order(char* start, const Plan& plan, const VeldNotes::Note* note);
    std::string kept_keyword(VeldObject* object, const VeldType* entity) const;
    const std::string& opening(const Part& part, VeldObject* object);

    void write_part(char* start, VeldObject* object, const Part& part) {
        write_part(start, object, part, part.has_other_names ? opening(part, object) : part.opening);
    }
    void write_part(char* start, VeldObject* object, const Part& part, const std::string& opening);
    char* write_usual(Shape& shape, const char* slot, char* out, bool zero_is_value);
    char* write_usual_reference(Shape& shape, void* part, char* out);
    static constexpr std::size_t room_for_usual = 2048;
    void write_field(const Field& field, VeldObject* object, char* slot);
    void write_empty(const Field& field, VeldObject* object, char* slot);

    void write_whole_number(double value);
    // Why a value can not stand in a file; null when it can.
    static const char* flaw(const Shape& shape, const void* slot);
    void write_value(Shape& shape, void* slot);
    void write_sound_value(Shape& shape, void* slot);
    void write_text(const char* text);
    void write_reference(Shape& shape, void* part);
    void write_select(VeldUnion* select);
    void write_aggregate(Shape& shape, VeldAggregate* aggregate);
    void write_element(Shape& shape, void** slot, VeldAggregate* aggregate);
    enum class Absence { none, deleted, no_object, no_member };  // the last of a select that nobody gave a value
    Absence absence_of(const Shape& element, void* held, VeldObject* owner);
    bool enter(void* value);
    void leave() { m_around.pop_back(); }
    void write_nothing(const char* reason);

    VeldDesign* m_design;
    VeldDesignSection* m_section;
    const char* m_path;
    p21::Output& m_output;
    p21::Messages m_messages;
    p21::Names m_names;
    p21::Numbering m_numbers;
    p21::KeptTexts m_kept;
    p21::WriterPlans m_plans;
    const std::unordered_map<const char*, const char*>* m_forms;  // of the texts of the section being written
    bool m_same_schema, m_same_protocol;                          // as in the file that the design came from

    // The record being written.
    std::uint64_t m_written = 0;
    std::uint64_t m_number = 0;
    const Plan* m_plan = nullptr;
    const VeldField* m_field = nullptr;
    std::vector<void*> m_around;  // selects and aggregates around the value
    std::string m_opening;
};
