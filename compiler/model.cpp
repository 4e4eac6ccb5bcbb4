#include "model.h"

#include <algorithm>
#include <map>
#include <set>

const Type& Type::stored() const {
    const Type* type = this;
    while (type->kind == named && type->definition->kind == Definition::defined_type)
        type = &static_cast<const DefinedType*>(type->definition)->type;
    return *type;
}

static const char* prefix(Type::Kind kind) {
    switch (kind) {
        case Type::list:
            return "ListOf";
        case Type::set:
            return "SetOf";
        case Type::bag:
            return "BagOf";
        default:
            return "ArrayOf";
    }
}

// What the names of the runtime's aggregates call their elements.
static const char* element_name(Type::Kind kind) {
    switch (kind) {
        case Type::text:
            return "String";
        case Type::real:
            return "Double";
        case Type::integer:
            return "Integer";
        case Type::boolean:
        case Type::logical:
            return "Boolean";
        default:
            return "Binary";
    }
}

static std::string aggregate_name(const Type& type, std::string (Type::*name)() const) {
    const Type& element = type.element->stored();
    bool simple = !element.is_aggregate() && element.kind != Type::named;
    return prefix(type.kind) + (simple ? element_name(element.kind) : (element.*name)());
}

std::string Type::domain() const {
    const Type& type = stored();
    switch (type.kind) {
        case text:
            return "VeldSTR";
        case binary:
            return "VeldBinarySTR";
        case real:
            return "double";
        case integer:
            return "int";
        case boolean:
            return "VeldBoolean";
        case logical:
            return "VeldLogical";
        case named:
            return type.definition->name;
        default:
            return aggregate_name(type, &Type::domain);
    }
}

std::string Type::cpp() const {
    const Type& type = stored();
    switch (type.kind) {
        case text:
        case binary:
            return "char*";
        case real:
            return "double";
        case integer:
            return "int";
        case boolean:
        case logical:
            return "char";
        case named:
            return type.definition->cpp();
        default:
            return aggregate_name(type, &Type::cpp);
    }
}

std::string Type::descriptor() const {
    const Type& type = stored();
    return "veldtype_" + (type.is_aggregate() || type.kind == named ? type.cpp() : type.domain());
}

const Definition* Type::innermost() const {
    const Type& type = stored();
    return type.is_aggregate() ? type.element->innermost() : type.definition;
}

int Type::depth() const {
    const Type& type = stored();
    return type.is_aggregate() ? 1 + type.element->depth() : 0;
}

bool Entity::is_a(const Entity* other) const {
    return this == other ||
           std::any_of(supertypes.begin(), supertypes.end(), [=](const Entity* super) { return super->is_a(other); });
}

template <class D> static const D* find_in(const std::vector<D>& sorted, const std::string& name) {
    auto found = std::lower_bound(sorted.begin(), sorted.end(), name,
                                  [](const D& definition, const std::string& name) { return definition.name < name; });
    return found != sorted.end() && found->name == name ? &*found : nullptr;
}

const Entity* Schema::find_entity(const std::string& name) const { return find_in(entities, name); }

const Definition* Schema::find(const std::string& name) const {
    if (auto* entity = find_entity(name)) return entity;
    if (auto* select = find_in(selects, name)) return select;
    if (auto* enumeration = find_in(enumerations, name)) return enumeration;
    return find_in(defined_types, name);
}

std::vector<Class> Schema::classes() const {
    std::vector<const Definition*> types, order;
    for (const Select& select : selects) types.push_back(&select);
    for (const Enumeration& enumeration : enumerations) types.push_back(&enumeration);
    std::sort(types.begin(), types.end(), [](auto* a, auto* b) { return a->name < b->name; });

    order = types;
    for (const Entity& entity : entities) order.push_back(&entity);
    // Clients know the classes in this order, which departs from the alphabet in one place.
    auto planning = std::find(order.begin(), order.end(), find_entity("machining_operation_planning_relationship"));
    auto relationship = std::find(order.begin(), order.end(), find_entity("machining_operation_relationship"));
    if (planning < relationship && relationship != order.end()) std::rotate(planning, relationship, relationship + 1);
    for (const Entity& combination : combinations) order.push_back(&combination);

    std::map<const Definition*, std::vector<const Type*>> aggregates_by_element;
    for (const Type& aggregate : aggregates) aggregates_by_element[aggregate.innermost()].push_back(&aggregate);
    std::vector<Class> classes;
    for (const Definition* definition : order) {
        classes.push_back({definition, nullptr});
        for (const Type* aggregate : aggregates_by_element[definition]) classes.push_back({definition, aggregate});
    }
    return classes;
}

std::string accessor(const std::string& name) {
    static const std::set<std::string> capitalised = {"address", "attributes", "class",      "concept",
                                                      "design",  "domain",     "identifier", "max",
                                                      "min",     "operator",   "size"};
    if (!capitalised.count(name)) return name;
    std::string accessor = name;
    accessor[0] = static_cast<char>(accessor[0] - 'a' + 'A');
    return accessor;
}
