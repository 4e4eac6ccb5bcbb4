// Reads an exchange file in two passes over its text. The first finds the records and makes an object for each, the
// second fills in their values. So every reference finds its target, whatever the order of the records.
#pragma once

#include <veld/aggregate.h>
#include <veld/blank.h>
#include <veld/part21/file.h>
#include <veld/part21/lost_records.h>
#include <veld/part21/mend.h>
#include <veld/part21/messages.h>
#include <veld/part21/names.h>
#include <veld/part21/targets.h>
#include <veld/part21/text_record.h>
#include <veld/union.h>

#include <deque>
#include <optional>
#include <unordered_map>

// What VeldP21Parser does, which users call.
class VeldP21Reader {
public:
    // The text may be that of a file, whose memory the design takes over as far as it was read.
    VeldP21Reader(p21::Span text, const char* name, VeldP21Report& report, p21::Contents* file = nullptr);

    VeldDesign* read();

private:
    using Span = p21::Span;
    using Target = p21::Target;

    static constexpr unsigned no_class = ~0u;

    // How values of a type are read.
    struct Shape {
        VeldType* type;
        VeldKind kind;
        Shape* element = nullptr;  // of an aggregate
        // For each class of the file: where the part that a reference to its objects designates lies in them.
        std::vector<unsigned> parts;
        // A select's members, for each class of the file and for the types that values name.
        std::vector<std::unique_ptr<p21::Path>> members;
        std::unordered_map<std::string, p21::Path> typed;
    };
    struct Field {
        const VeldField* field;
        Shape* shape;
        unsigned offset;
        char untouched;  // what is written for the field while nobody has set it: '$', '*' or neither
        bool can_be_absent;
        bool whole_number;
        unsigned longest_list;
    };
    // A class of which the file has objects.
    struct Class {
        VeldType* type;
        VeldDomain* domain;
        unsigned object;  // where the VeldObject part lies
        std::vector<Field> fields;
        std::vector<const VeldType*> entities;  // whose parts a combined record has
        bool hooked = false;  // its domain has a say in how records are read or named, or the file has another name
    };
    struct Record {
        std::uint64_t number;
        Target target;
        const char* text;  // its keyword, or the parenthesis of a combined record; of a mended one its beginning
    };

    // First pass.
    bool find_header();
    const char* find_beginning(const char* p);
    void find_header_record(Span keyword);
    const char* past(Span section);
    bool begins_data(Span word);
    void begin_data(Span word);
    void leave_out(const char* p);
    void leave_out_section(Span name);
    bool keep_section(Span name);
    bool choose_schemas();
    void find_records();
    void look_at_the_rest(const char* rest, bool in_data);
    bool goes_on();
    void find_record();
    void find_broken_record();
    void tell_doubt(const p21::Scan& scan);
    void tell_doubt(const p21::LostRecords::Doubt& doubt);
    void tell(const p21::Mended& mended, const char* place);
    bool has_usual_length(const char* text);
    void enter(const p21::Head& head, const char* place);
    Target make_object(const char* text);
    Target make_text_record(Span text);
    VeldTextRecord* text_record(Span text);
    unsigned class_of_parts();
    unsigned class_of_keyword(Span keyword);
    unsigned class_of(VeldType* type);

    // Second pass.
    void read_headers();
    void read_records();
    void read_record(Target target, const char* text);
    const char* read_values(const char* p, const VeldType* entity, const std::vector<Field>& fields, std::size_t first,
                            std::size_t count);
    const char* keep_length(const char* start, const char* p, const VeldType* entity, std::size_t length,
                            std::size_t usual);
    const char* read_field(const Field& field, const char* p);
    void read_combined(const char* text, Class& of);
    void read_by_hook(const char* p, Class& of, Span keyword);
    std::string name_to_keep(const Class& of, VeldObject* object, Span keyword) const;
    void keep_keywords(VeldObject* object, std::string keywords, std::uint64_t left_out);
    void keep_field(const Field& field, const char* text, std::size_t length);
    Span keep(const char*& p);

    // Each leaves false, with a message where one is due, when the text at p is no such value.
    bool read_value(Shape& shape, const char*& p, void* slot);
    bool read_number(const char*& p, double& slot);
    bool read_number(const char*& p, int& slot);
    bool read_text(const char*& p, char*& slot);
    void keep_form(Span raw, const char* text);
    bool read_binary(const char*& p, char*& slot);
    bool read_logical(const char*& p, char& slot, bool unknown_allowed);
    bool read_enumerator(const Shape& shape, const char*& p, int& slot);
    bool read_reference(Shape& shape, const char*& p, void*& slot);
    bool read_select(Shape& shape, const char*& p, void*& slot);
    bool read_aggregate(Shape& shape, const char*& p, void*& slot);
    bool read_single(Shape& shape, const char*& p, void*& slot);
    void read_elements(Shape& shape, const char*& p, VeldAggregate* aggregate);
    template <class T, class Read>
    void read_simple_elements(const char*& p, VeldAggregate* aggregate, T none, Read read);
    void note_kept(VeldAggregate* aggregate);
    void fill(VeldAggregate* aggregate, const void* elements, std::size_t count, std::size_t element_size);

    Target target_at(const char*& p);
    VeldObject* object_of(Target target) const {
        return reinterpret_cast<VeldObject*>(target.start() + m_classes[target.class_id()]->object);
    }
    unsigned part_for(Shape& shape, Target target);
    const p21::Path& member_for(Shape& shape, Target target);
    bool is_too_deep(const p21::Path& selects) const { return m_depth + selects.steps.size() > p21::deepest_nesting; }

    Shape& shape_of(VeldType* type);
    void* remnant(Span text);
    void note_references(Span text);
    void find_kept_references();
    bool unexpected(const char* p, const char* expected);
    const char* place();

    const char* skip(const char* p) const { return p21::skip(p, m_bounds); }
    // While there is one, another text is read than the file's. It ends with a semicolon.
    class Elsewhere {
    public:
        Elsewhere(p21::Bounds& bounds, const std::string& text) : m_bounds(bounds), m_before(bounds) {
            bounds = p21::Bounds(text.data() + text.size());
        }
        ~Elsewhere() { m_bounds = m_before; }
        Elsewhere(const Elsewhere&) = delete;
        Elsewhere& operator=(const Elsewhere&) = delete;

    private:
        p21::Bounds& m_bounds;
        const p21::Bounds m_before;
    };

    template <class T> static T* made(T* object) {
        if (!object) throw std::bad_alloc();
        return object;
    }

    const char* m_next;
    p21::Bounds m_bounds;
    std::optional<p21::LostRecords> m_lost_records;
    const char* m_name;
    p21::Contents* m_file;
    p21::Messages m_messages;
    VeldDesign* m_design = nullptr;
    VeldDesignSection* m_section = nullptr;
    VeldDesignSection::Store* m_store = nullptr;
    std::unique_ptr<p21::Names> m_names;

    // A copy of a record or section, with a semicolon at its end.
    struct Copy {
        const char* place;  // in the file
        std::string text;
    };
    std::vector<Copy> m_headers;
    p21::Scan m_scan;  // of the record met last
    std::vector<Record, VeldPages<Record>> m_records;
    p21::Targets m_targets;
    bool m_lacks_numbers = false;               // some records have none of their own
    p21::Target m_zero;                         // of the record #0, which gets another number
    std::vector<std::uint64_t> m_kept_numbers;  // those that kept texts refer to
    std::vector<std::unique_ptr<Class>> m_classes;
    std::vector<unsigned> m_class_ids;  // by type index
    std::unordered_map<const VeldType*, std::unique_ptr<Shape>> m_shapes;

    std::deque<Copy> m_mended;  // in the file's order

    // The keywords met last, by a hash of theirs.
    struct Keyword {
        std::uint64_t first = 0, last = 0;  // eight characters each
        std::string text;
        unsigned class_id = no_class;
    };
    static constexpr int keyword_bits = 11;
    std::vector<Keyword> m_keywords;

    // The value being read.
    std::uint64_t m_number = 0;
    const Class* m_class = nullptr;
    char* m_object = nullptr;
    const Field* m_field = nullptr;  // null for a value that the schema does not have
    std::size_t m_depth = 0;
    std::vector<void*> m_pointers;                     // elements of the aggregates being read, the inner ones last
    std::string m_values;                              // elements of the one with simple values
    std::vector<std::pair<std::size_t, Span>> m_kept;  // where it has texts instead
    std::string m_decoded;
    bool m_encoding_reported = false;
    void* m_no_element = nullptr;  // one for every '$' in a list or set
    std::string m_place;
};
