// What the writer has to know of each class, found out once.
#pragma once

#include <veld/blank.h>
#include <veld/store.h>

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace p21 {

class WriterPlans {
public:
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

        bool holds_pointer() const { return kind == VeldKind::object || kind == VeldKind::select || element; }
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
        std::uint64_t bit = 0;  // in the note of what a record lacks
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

    const Plan& plan_of(VeldType* type) {
        if (type->index() < m_plans.size() && m_plans[type->index()]) return *m_plans[type->index()];
        return make_plan(type);
    }
    Shape& shape_of(VeldType* type);

private:
    const Plan& make_plan(VeldType* type);

    std::vector<std::unique_ptr<Plan>> m_plans;  // by type index
    std::unordered_map<const VeldType*, std::unique_ptr<Shape>> m_shapes;
};

std::string upper_case(std::string text);

}  // namespace p21
