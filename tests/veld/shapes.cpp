/*
 * Registers the classes of shapes.h with the library and builds the dictionary of their schema.
 * The registrations tie the name of an attribute to its type and member, and shp_schema reads them
 * back through supers() and variables(). It works in two passes, first giving the listed types a
 * named domain, then linking supers and attributes, so that types may refer to each other in any
 * order. Optional, complex and alias entries follow, and the schema is activated after them.
 */
#include "shapes.h"

// The names follow the enumerators' values: "red" goes with 0 and "green" with 1, while the unset
// value -1 has no name.
VELD_REGISTER_ENUMERATION(shp_colour, "colour", "shapes", "red", "green")
VELD_REGISTER_AGGREGATE(ListOfshp_colour, "ListOfcolour")

VELD_REGISTER_ENTITY(shp_item, "item", "shapes") { type->variable(veldtype_VeldSTR, "name", &m_name); }
VELD_REGISTER_AGGREGATE(SetOfshp_item, "SetOfitem")

VELD_REGISTER_ENTITY(shp_point, "point", "shapes") {
    type->variable(veldtype_ListOfDouble, "coordinates", &m_coordinates);
}
VELD_REGISTER_AGGREGATE(ListOfshp_point, "ListOfpoint")

VELD_REGISTER_ENTITY(shp_curve, "curve", "shapes") {
    // Positions count from 0 along this chain, so closed is 1, the number that shp_schema passes
    // to note_redeclared.
    type->variable(veldtype_shp_colour, "colour", &m_colour)->variable(veldtype_VeldBoolean, "closed", &m_closed);
}

VELD_REGISTER_ENTITY(shp_circle, "circle", "shapes") {
    // shp_schema picks scale by its position, 2 after centre and radius, so a variable put in
    // before it would make another one optional.
    type->variable(veldtype_shp_point, "centre", &m_centre)
        ->variable(veldtype_double, "radius", &m_radius)
        ->variable(veldtype_double, "scale", &m_scale)
        ->variable(veldtype_shp_measure, "size_given", &m_size_given);
}

VELD_REGISTER_ENTITY(shp_tagged, "tagged", "shapes") {
    type->variable(veldtype_VeldSTR, "name", &m_name)
        ->variable(veldtype_SetOfshp_item, "items", &m_items)
        ->variable(veldtype_int, "count", &m_count);
}

VELD_REGISTER_COMPLEX(shp_tagged_circle, "circle_and_tagged", "shapes")

VELD_REGISTER_SELECT(shp_measure, "measure", "shapes") {
    // The position of a variable is the number that shp_measure passes to holds and put: _colour
    // is 4 in both places. The members are null because the class declares none of its own.
    type->variable(veldtype_double, "_length", nullptr)
        ->variable(veldtype_int, "_count", nullptr)
        ->variable(veldtype_VeldSTR, "_label", nullptr)
        ->variable(veldtype_VeldBoolean, "_flag", nullptr)
        ->variable(veldtype_shp_colour, "_colour", nullptr)
        ->variable(veldtype_shp_item, "_item", nullptr)
        ->variable(veldtype_shp_circle, "_circle", nullptr)
        ->variable(veldtype_shp_target, "_target", nullptr);
}

VELD_REGISTER_AGGREGATE(SetOfshp_measure, "SetOfmeasure")

VELD_REGISTER_SELECT(shp_target, "target", "shapes") { type->variable(veldtype_shp_tagged, "_tagged", nullptr); }

VeldDesign* shp_schema() {
    static VeldDesign* schema = nullptr;
    if (schema) return schema;
    schema = VELD.newDesign("shapes");
    VeldDesignSection* section = schema->dflt_section();

    std::vector<VeldType*> types;
    for (VeldTypePtr* type :
         {&veldtype_shp_item, &veldtype_shp_point, &veldtype_shp_curve, &veldtype_shp_circle, &veldtype_shp_tagged,
          &veldtype_shp_tagged_circle, &veldtype_shp_measure, &veldtype_shp_target, &veldtype_SetOfshp_item,
          &veldtype_ListOfshp_point, &veldtype_shp_colour, &veldtype_ListOfshp_colour}) {
        types.push_back(type->operator->());
        auto* domain = new (section, nullptr) VeldDomain;
        domain->putString(types.back()->name(), "name", 0);
        schema->addName(types.back()->name(), domain);
    }
    // Types that were not given a domain above, such as veldtype_double, are not found in the
    // schema and bring their own.
    auto domain_of = [&](VeldTypePtr& type) {
        VeldDomain* own = schema->findDomain(type->name());
        return own ? own : type->acquireDomain();
    };
    for (VeldType* type : types) {
        auto* supers = new (section, nullptr) ListOfVeldDomain;
        for (VeldTypePtr* super : type->supers()) supers->add(domain_of(*super));
        auto* attributes = new (section, nullptr) ListOfVeldAttribute;
        for (const VeldVariable& variable : type->variables()) {
            auto* attribute = new (section, nullptr) VeldAttribute;
            attribute->putString(variable.name, "name", 0);
            // A variable registered without a type gets the domain of int.
            attribute->putObject(domain_of(variable.type ? *variable.type : veldtype_int), "domain", 0);
            attributes->add(attribute);
        }
        VeldDomain* domain = schema->findDomain(type->name());
        domain->putObject(supers, "listOfSuper", 0);
        domain->putObject(attributes, "listOfAttribute", 0);
    }
    auto* optionals = new (section, nullptr) ListOfVeldAttribute;
    optionals->add(schema->findDomain("circle")->attributes()->get(2));
    schema->addName("_____VELD_OPTIONALS", optionals);
    auto* complexes = new (section, nullptr) ListOfVeldDomain;
    complexes->add(schema->findDomain("circle_and_tagged"));
    schema->addName("_____VELD_COMPLEX", complexes);

    auto* aliases = new DictionaryOfString;
    aliases->caseSensitive(0);
    aliases->put("crcl", "circle");
    schema->aliases(aliases);
    // The aliases are merged after the domains have been named, so "circle" is already there for
    // "crcl" to lead to.
    veld_merge_aliases(schema, aliases);

    schema->activate();
    veldtype_shp_circle->note_redeclared(veldtype_shp_curve.operator->(), 1);
    VeldType::notes_complete();
    return schema;
}
