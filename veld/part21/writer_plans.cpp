/*
 * Works out once for each class what writing its objects takes, so that the writer need not ask
 * the dictionary for each record. A plan lists the fields twice: together under the class's own
 * keyword, and split among the entities that declare them. Fields point to shapes, which are
 * shared by all fields of one type and made recursively for elements and select members. Plans and
 * shapes are held by pointer, so references to them outlast the growth of their containers.
 */
#include <veld/part21/writer_plans.h>

#include <veld/part21.h>
#include <veld/part21/names.h>
#include <veld/part21/text_record.h>

#include <algorithm>

namespace p21 {

std::string upper_case(std::string text) {
    veld_strtoupper(text.data());
    return text;
}

const WriterPlans::Plan& WriterPlans::make_plan(VeldType* type) {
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
    std::uint64_t bit = 1;
    for (const VeldType* entity : entities) {
        plan->partials.push_back(part_of(entity));
        // Bits follow the order of entities_of, so they must be given before the sort below
        // changes the order.
        plan->partials.back().bit = bit;
        bit <<= 1;
    }
    for (const VeldField& field : type->fields()) {
        bool whole = holds_whole_numbers(entities, field);
        plan->whole.fields.push_back(
            {&field, &shape_of(field.type), field.offset, field.optional || field.redeclared, whole});
        for (Part& part : plan->partials)
            if (part.entity == field.declared_by) part.fields.push_back(plan->whole.fields.back());
    }
    // Sorted by the opening, parenthesis included, which is built from the entity's full name even
    // where another name may be written.
    std::sort(plan->partials.begin(), plan->partials.end(),
              [](const Part& a, const Part& b) { return a.opening < b.opening; });
    for (const Part& part : plan->partials) plan->partials_have_other_names |= part.has_other_names;
    return *plan;
}

WriterPlans::Shape& WriterPlans::shape_of(VeldType* type) {
    std::unique_ptr<Shape>& place = m_shapes[type];
    if (place) return *place;
    // Stored before the inner shapes are made: a select that can hold a list of itself then finds
    // this entry, where it would otherwise recurse without end.
    place = std::make_unique<Shape>();
    Shape& shape = *place;  // the map may move while the inner shapes are made
    shape.type = type;
    shape.kind = type->kind();
    if (type->aggregate_kind() != VeldAggregateKind::none) shape.element = &shape_of(type->element_value());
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

}  // namespace p21
