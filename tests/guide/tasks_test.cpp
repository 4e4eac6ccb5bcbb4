// Runs the functions of the tasks' page, which go on from the guide's.

#include "guide.inc"

#include "tasks.inc"

#include "design_test.h"

namespace {

class Tasks : public DesignTest {
protected:
    template <class T> unsigned count() {
        unsigned found = 0;
        for (T* object : veld_instances<T>(design)) found += object != nullptr;
        return found;
    }
    mek_product_definition* part(const char* name) {
        for (auto* part : veld_instances<mek_product_definition>(design))
            if (std::string(part->formation()->of_product()->name()) == name) return part;
        return nullptr;
    }
    mek_face* face_of(const char* solid_name) {
        for (auto* solid : veld_instances<mek_manifold_solid_brep>(design))
            if (std::string(solid->name()) == solid_name) return solid->outer()->cfs_faces()->first();
        return nullptr;
    }
    // The sample with what only refers to its parts: the pin's solid in a shape that is tied to the one it names, a
    // painted face and a hidden layer on each solid.
    void read_sample_with_styles() {
        design = VeldP21Parser::read(SAMPLE);
        ASSERT_TRUE(design);
        auto* named = shapes_of(part("Pin"), Users(design)).front();
        auto* tied = veld_make<mek_advanced_brep_shape_representation>(design);
        tied->name("");
        tied->context_of_items(named->context_of_items());
        auto* solid = named->items()->last();
        named->items()->removeValue(solid);
        tied->items()->add(solid);
        auto* tie = veld_make<mek_shape_representation_relationship>(design);
        tie->name("");
        tie->putObject(named, "rep_1", 0);
        tie->putObject(tied, "rep_2", 0);

        auto* layer = veld_make<mek_presentation_layer_assignment>(design);
        layer->name("solids");
        layer->description("");
        for (auto* each : veld_instances<mek_manifold_solid_brep>(design)) layer->assigned_items()->addObject(each);
        Users users(design);
        paint(face_of("Pin"), tied, users, {1, 0.5, 0});
        paint(face_of("Plate"), tied, users, {0, 0, 1});
        write_and_read();
    }
    void write_and_read() {
        VeldP21Report report;
        ASSERT_TRUE(VeldP21Writer::write(design, path.c_str(), &report));
        EXPECT_FALSE(report.lossy);
        VELD.closeDesign(design);
        design = VeldP21Parser::read(path.c_str(), &report);
        ASSERT_TRUE(design);
        EXPECT_EQ(report.errors + report.warnings, 0u);
    }
};

TEST_F(Tasks, APartComesWithAllAboutIt) {
    read_sample_with_styles();
    unsigned objects = count<VeldStructure>();
    keep_only(part("Pinned plate"));
    EXPECT_EQ(count<VeldStructure>(), objects);

    // What nothing else leads to, and says by an attribute of its own what it is about.
    auto* shaft = veld_cast<mek_shape_aspect>(only<mek_cylindricity_tolerance>()->toleranced_shape_aspect());
    for (VeldObject* named : {static_cast<VeldObject*>(shaft), static_cast<VeldObject*>(part("Plate")->formation())}) {
        auto* id = veld_make<mek_id_attribute>(design);
        id->attribute_value("7");
        id->putObject(named, "identified_item", 0);
    }
    auto* drawing = veld_make<mek_product_definition>(design);  // a document, which is a product too
    drawing->formation(veld_make<mek_product_definition_formation>(design));
    drawing->formation()->of_product(make_named<mek_product>(design, "Drawing"));
    auto* document = make_named<mek_document>(design);
    auto* equal = make_named<mek_document_product_equivalence>(design);
    equal->relating_document(document);
    equal->putObject(drawing, "related_product", 0);
    auto* of_pin = veld_make<mek_applied_document_reference>(design);
    of_pin->assigned_document(document);
    of_pin->items()->addObject(part("Pin"));
    keep_only(part("Pin"));
    EXPECT_EQ(count<mek_id_attribute>(), 1u);
    EXPECT_TRUE(part("Drawing"));
    keep_only(part("Pin"), {document});
    EXPECT_EQ(count<mek_applied_document_reference>(), 0u);
    write_and_read();
    EXPECT_EQ(count<mek_product>(), 1u);
    EXPECT_EQ(count<mek_manifold_solid_brep>(), 1u);
    EXPECT_EQ(count<mek_representation_relationship>(), 1u);
    EXPECT_EQ(count<mek_next_assembly_usage_occurrence>(), 0u);
    EXPECT_EQ(count<mek_plus_minus_tolerance>() + count<mek_dimensional_characteristic_representation>(), 2u);
    EXPECT_EQ(only<mek_presentation_layer_assignment>()->assigned_items()->size(), 1u);
    Users users(design);
    Look look;
    look_at(face_of("Pin"), users, look);
    ASSERT_TRUE(look.colour && look.layer);
    EXPECT_EQ(rgb(look.colour), (std::array<double, 3>{1, 0.5, 0}));
    auto* tolerance = only<mek_cylindricity_tolerance>();
    EXPECT_DOUBLE_EQ(requirement_of(tolerance).millimetres, 0.004);
    EXPECT_EQ(requirement_of(tolerance).kind, "cylindricity");
    EXPECT_EQ(geometry_of(tolerance, users).size(), 1u);
    EXPECT_EQ(geometry_of(only<mek_plus_minus_tolerance>(), users), geometry_of(tolerance, users));
    auto dimension = dimension_of(only<mek_dimensional_size>(), users);
    EXPECT_EQ(dimension.nominal, 8);
    EXPECT_EQ(dimension.lower, -0.009);
    EXPECT_EQ(dimension.upper, 0);
}

TEST_F(Tasks, AComponentGoesWithItsUsages) {
    read_sample_with_styles();
    auto usages = Users(design).of<mek_next_assembly_usage_occurrence>(part("Pin"), "related_product_definition");
    ASSERT_EQ(usages.size(), 2u);
    keep_only(part("Pinned plate"), {usages[0]});
    EXPECT_EQ(count<mek_product>(), 3u);
    EXPECT_EQ(count<mek_next_assembly_usage_occurrence>(), 2u);
    EXPECT_EQ(count<mek_context_dependent_shape_representation>(), 2u);
    EXPECT_EQ(count<mek_representation_relationship_with_transformation>(), 2u);
    EXPECT_EQ(count<mek_item_defined_transformation>(), 2u);
    keep_only(part("Pinned plate"), {usages[1]});
    EXPECT_EQ(count<mek_product>(), 2u);
    EXPECT_EQ(count<mek_manifold_solid_brep>(), 1u);
    EXPECT_EQ(count<mek_cylindricity_tolerance>(), 0u);
    write_and_read();
}

TEST_F(Tasks, AFaceGoesWithItsColours) {
    read_sample_with_styles();
    auto* shell = veld_cast<mek_manifold_solid_brep>(*veld_instances<mek_manifold_solid_brep>(design).begin())->outer();
    unsigned faces = shell->cfs_faces()->size();
    unsigned styles = count<mek_styled_item>();
    unsigned bounds = count<mek_face_bound>() - shell->cfs_faces()->first()->bounds()->size();
    keep_only(part("Pinned plate"), {shell->cfs_faces()->first()});
    EXPECT_EQ(count<mek_styled_item>(), styles - 1);
    EXPECT_EQ(count<mek_face_bound>(), bounds);
    EXPECT_EQ(count<mek_mechanical_design_geometric_presentation_representation>(), styles - 1);
    write_and_read();
    EXPECT_EQ((*veld_instances<mek_manifold_solid_brep>(design).begin())->outer()->cfs_faces()->size(), faces - 1);
}

TEST_F(Tasks, WhatOnlyServedAFaceOrSolidGoesWithIt) {
    read_sample_with_styles();
    auto* tolerance = only<mek_cylindricity_tolerance>();
    auto* shown = veld_make<mek_draughting_model>(design);
    for (VeldObject* requirement : {static_cast<VeldObject*>(tolerance), static_cast<VeldObject*>(nullptr)}) {
        auto* callout = make_named<mek_draughting_callout>(design);
        shown->items()->add(callout);
        if (!requirement) continue;  // a note
        auto* drawn = veld_make<mek_draughting_model_item_association>(design);
        drawn->putObject(requirement, "definition", 0);
        drawn->putObject(callout, "identified_item", 0);
        drawn->putObject(shown, "used_representation", 0);
    }
    auto* plate = part("Plate");
    auto* of_model = make_named<mek_representation_relationship>(design);
    of_model->putObject(shown, "rep_1", 0);
    of_model->putObject(shapes_of(plate, Users(design)).front(), "rep_2", 0);
    keep_only(part("Pinned plate"), {geometry_of(tolerance, Users(design)).front()});
    EXPECT_EQ(count<mek_geometric_tolerance>() + count<mek_dimensional_size>() + count<mek_shape_aspect>(), 0u);
    EXPECT_EQ(count<mek_draughting_callout>(), 1u);

    keep_only(part("Pinned plate"), {shapes_of(plate, Users(design)).front()->items()->last()});
    EXPECT_EQ(count<mek_product>(), 3u);
    EXPECT_EQ(count<mek_face>(), 2u) << "the ends of the pin";
    EXPECT_EQ(count<mek_vertex>(), 2u);
    write_and_read();
}

TEST_F(Tasks, PartsBecomeAnAssembly) {
    design = VeldP21Parser::read(SAMPLE);
    ASSERT_TRUE(design);
    keep_only(part("Pin"));
    VeldDesign* pin_design = design;
    auto* pin = part("Pin");
    design = VeldP21Parser::read(SAMPLE);
    keep_only(part("Plate"));
    auto* plate = part("Plate");

    auto* pin_shape = shapes_of(pin, Users(pin_design)).front();
    auto* plate_shape = shapes_of(plate, Users(design)).front();
    auto* place = veld_make<mek_axis2_placement_3d>(design);
    place->name("");
    place->location(make_point(design, 10, 20, 30));
    place->axis(veld_make<mek_direction>(design));
    place->axis()->name("");
    place->axis()->direction_ratios()->add(0)->add(2)->add(0);
    plate_shape->items()->add(place);
    add_component(plate, plate_shape, place, pin, pin_shape,
                  veld_cast<mek_axis2_placement_3d>(pin_shape->items()->first()), "1");
    ASSERT_TRUE(VeldP21Writer::write({design, pin_design}, path.c_str()));
    VELD.closeDesign(pin_design);
    VELD.closeDesign(design);
    design = VeldP21Parser::read(path.c_str());

    EXPECT_EQ(count<mek_manifold_solid_brep>(), 2u);
    EXPECT_EQ(shapes_of(part("Pin"), Users(design)).size(), 1u);
    auto* usage = only<mek_next_assembly_usage_occurrence>();
    auto placements = placements_of(usage, Users(design));
    ASSERT_EQ(placements.size(), 1u);
    // The pin's z is the plate's y, and x stays x.
    Vector point = placements[0]({1, 2, 3});
    EXPECT_NEAR(point[0], 11, 1e-9);
    EXPECT_NEAR(point[1], 23, 1e-9);
    EXPECT_NEAR(point[2], 28, 1e-9);

    // The other way to say it, and the relationship the other way round.
    auto* relation = only<mek_representation_relationship_with_transformation>();
    auto* move = veld_cast<mek_item_defined_transformation>(relation->transformation_operator());
    auto* origin = move->transform_item_1();
    auto swap = [](VeldObject* object, const char* a, const char* b) {
        VeldObject* first = object->getObject(a);
        object->putObject(object->getObject(b), a, 0);
        object->putObject(first, b, 0);
    };
    swap(relation, "rep_1", "rep_2");
    EXPECT_NEAR(placements_of(usage, Users(design))[0]({1, 2, 3})[2], 28, 1e-9) << "by the items of the shapes";
    swap(move, "transform_item_1", "transform_item_2");
    EXPECT_NEAR(placements_of(usage, Users(design))[0]({1, 2, 3})[2], 28, 1e-9);
    auto* shape = shapes_of(part("Pin"), Users(design)).front();
    shape->items()->add(move->transform_item_1());
    EXPECT_NEAR(placements_of(usage, Users(design))[0]({1, 2, 3})[2], 28, 1e-9) << "by the order of the shapes";
    auto* millimetres = shape->context_of_items();
    shape->context_of_items(make_context(design));
    veld_cast<mek_si_unit>(
        veld_cast<mek_global_unit_assigned_context>(shape->context_of_items())->units()->first()->_named_unit())
        ->prefix(mek_si_prefix_centi);
    EXPECT_NEAR(placements_of(usage, Users(design))[0]({1, 2, 3})[2], 10, 1e-9) << "in centimetres";
    shape->context_of_items(millimetres);
    auto* source = veld_make<mek_representation_map>(design);
    source->mapping_origin(origin);
    source->mapped_representation(shapes_of(part("Pin"), Users(design)).front());
    auto* mapped = veld_make<mek_mapped_item>(design);
    mapped->mapping_source(source);
    mapped->mapping_target(move->transform_item_1());
    shapes_of(part("Plate"), Users(design)).front()->items()->add(mapped);
    veld_delete(only<mek_context_dependent_shape_representation>());
    placements = placements_of(usage, Users(design));
    ASSERT_EQ(placements.size(), 1u);
    EXPECT_NEAR(placements[0]({1, 2, 3})[2], 28, 1e-9);
}

TEST_F(Tasks, TheNearestStyleCounts) {
    read_sample_with_styles();
    auto* solid = *veld_instances<mek_manifold_solid_brep>(design).begin();
    auto* face = solid->outer()->cfs_faces()->last();
    auto colour = [&](VeldObject* item) {
        Look look;
        look_at(item, Users(design), look);
        return look.colour ? rgb(look.colour) : std::array<double, 3>{-1, -1, -1};
    };
    using Rgb = std::array<double, 3>;
    EXPECT_EQ(colour(face), (Rgb{-1, -1, -1}));
    auto* shape = shapes_of(part(solid->name()), Users(design)).back();
    auto* of_shape = paint(shape, shape, Users(design), {1, 0, 1});
    EXPECT_EQ(colour(face), (Rgb{1, 0, 1}));
    auto* of_solid = paint(solid, shape, Users(design), {0, 1, 0});
    EXPECT_EQ(veld_cast<mek_over_riding_styled_item>(of_solid)->over_ridden_style(), of_shape);
    of_solid->styles()->add(nullptr);  // one that the reader did not understand
    EXPECT_EQ(colour(face), (Rgb{0, 1, 0}));
    EXPECT_EQ(colour_of(part(solid->name()), Users(design)), (Rgb{0, 1, 0})) << "though one face has another";
    Look before;
    look_at(face, Users(design), before);
    EXPECT_EQ(before.style, of_solid);
    EXPECT_FALSE(before.hidden);
    auto* style = paint(face, shape, Users(design), {1, 1, 0});
    EXPECT_EQ(colour(face), (Rgb{1, 1, 0}));
    auto* of_edges = veld_make<mek_curve_style>(design);
    style->styles()->first()->styles()->addObject(of_edges);
    EXPECT_EQ(paint(face, shape, Users(design), {0, 1, 1}), style) << "painted again";
    EXPECT_EQ(colour(face), (Rgb{0, 1, 1}));
    EXPECT_TRUE(with_all_it_needs(style).count(of_edges));
    auto* named = veld_make<mek_draughting_pre_defined_colour>(design);
    named->name("cyan");
    EXPECT_EQ(rgb(named), (Rgb{0, 1, 1}));

    auto* circle = veld_make<mek_oriented_closed_shell>(design);
    circle->closed_shell_element(circle);
    EXPECT_EQ(colour(circle), (Rgb{-1, -1, -1}));

    veld_make<mek_invisibility>(design)->invisible_items()->addObject(before.layer);
    Look after;
    look_at(face, Users(design), after);
    EXPECT_TRUE(after.hidden);
}

TEST_F(Tasks, ATolerancesDatumsAreInOrder) {
    design = VeldP21Parser::read(SAMPLE);
    ASSERT_TRUE(design);
    auto* simple = only<mek_cylindricity_tolerance>();
    auto* tolerance = veld_make<
        mek_geometric_tolerance_with_datum_reference_and_geometric_tolerance_with_modifiers_and_position_tolerance>(
        design);
    tolerance->magnitude(simple->magnitude());
    tolerance->modifiers()->add(mek_geometric_tolerance_modifier_free_state);
    auto* system = veld_make<mek_datum_system>(design);
    auto compartment = [&](const char* name) {
        auto* datum = veld_make<mek_datum>(design);
        datum->identification(name);
        auto* made = veld_make<mek_datum_reference_compartment>(design);
        made->putObject(datum, "base", 0);
        system->constituents()->add(made);
        return made;
    };
    compartment("B");
    auto* both = compartment("C");
    auto* common = veld_make<ListOfmek_datum_reference_element>(design);
    for (auto* named : {system->constituents()->first(), both}) {
        auto* element = veld_make<mek_datum_reference_element>(design);
        element->putObject(veld_cast<mek_datum>(named->base()), "base", 0);
        common->add(element);
    }
    both->putObject(common, "base", 0);
    compartment("A");
    tolerance->datum_system()->addObject(system);
    // An aspect that is made of the one with the face.
    auto* whole = veld_make<mek_composite_shape_aspect>(design);
    auto* of = veld_make<mek_shape_aspect_relationship>(design);
    of->relating_shape_aspect(whole);
    of->related_shape_aspect(veld_cast<mek_shape_aspect>(simple->toleranced_shape_aspect()));
    tolerance->putObject(whole, "toleranced_shape_aspect", 0);
    auto* edges = veld_make<mek_item_identified_representation_usage>(design);
    edges->putObject(whole, "definition", 0);
    auto* set = veld_make<SetOfmek_representation_item>(design);
    for (int i = 0; i < 2; ++i) set->add(veld_make<mek_edge_curve>(design));
    edges->putObject(set, "identified_item", 0);
    auto* drawn = veld_make<mek_draughting_model_item_association>(design);
    drawn->putObject(whole, "definition", 0);
    drawn->putObject(veld_make<mek_draughting_callout>(design), "identified_item", 0);
    auto* distance = veld_make<mek_dimensional_location>(design);  // which doesn't make one part of the other
    distance->relating_shape_aspect(of->related_shape_aspect());
    distance->related_shape_aspect(veld_make<mek_shape_aspect>(design));
    auto* use = veld_make<mek_item_identified_representation_usage>(design);
    use->putObject(distance->related_shape_aspect(), "definition", 0);
    use->putObject(face_of("Plate"), "identified_item", 0);
    // Elements that the reader did not understand.
    tolerance->modifiers()->add(mek_geometric_tolerance_modifier_unset);
    system->constituents()->add(nullptr);
    common->add(nullptr);

    auto requirement = requirement_of(tolerance);
    EXPECT_EQ(requirement.kind, "position");
    EXPECT_EQ(requirement.modifiers, std::vector<std::string>{"free_state"});
    EXPECT_EQ(requirement.datums, (std::vector<std::string>{"B", "B-C", "A"}));
    EXPECT_EQ(geometry_of(tolerance, Users(design)).size(), 3u) << "two edges and a face";
    EXPECT_EQ(geometry_of(distance, Users(design)).size(), 2u) << "a face at each end";

    tolerance->datum_system()->removeValue(tolerance->datum_system()->first());
    for (int precedence : {3, 1, 2}) {
        auto* reference = veld_make<mek_datum_reference>(design);
        reference->precedence(precedence);
        reference->referenced_datum(veld_make<mek_datum>(design));
        reference->referenced_datum()->identification(std::to_string(precedence).c_str());
        tolerance->datum_system()->addObject(reference);
    }
    EXPECT_EQ(requirement_of(tolerance).datums, (std::vector<std::string>{"1", "2", "3"}));
}

TEST_F(Tasks, ADatumOutlivesItsFace) {
    design = VeldP21Parser::read(SAMPLE);
    ASSERT_TRUE(design);
    auto* shaft = only<mek_cylindricity_tolerance>()->toleranced_shape_aspect();
    auto* face_of_shaft = geometry_of(veld_cast<mek_shape_aspect>(shaft), Users(design)).front();
    auto* end = Users(design).of<mek_closed_shell>(face_of_shaft).front()->cfs_faces()->last();
    auto* datum = make_named<mek_datum>(design);
    datum->identification("A");
    auto* usage = make_named<mek_geometric_item_specific_usage>(design);
    usage->putObject(datum, "definition", 0);
    usage->putObject(end, "identified_item", 0);
    make_named<mek_property_definition>(design)->putObject(datum, "definition", 0);
    auto* compartment = make_named<mek_datum_reference_compartment>(design);
    compartment->putObject(datum, "base", 0);
    auto* system = make_named<mek_datum_system>(design);
    system->constituents()->add(compartment);
    auto* tolerance = make_named<mek_perpendicularity_tolerance>(design);
    tolerance->datum_system()->addObject(system);
    tolerance->toleranced_shape_aspect(shaft);

    keep_only(part("Pinned plate"), {end});
    ASSERT_TRUE(only<mek_perpendicularity_tolerance>());
    EXPECT_EQ(requirement_of(tolerance).datums, std::vector<std::string>{"A"});
    keep_only(part("Pinned plate"), {face_of_shaft});
    EXPECT_EQ(count<mek_geometric_tolerance>() + count<mek_datum>(), 0u);
}

TEST_F(Tasks, ADimensionCanHaveLimits) {
    design = VeldP21Parser::read(SAMPLE);
    ASSERT_TRUE(design);
    veld_delete(only<mek_plus_minus_tolerance>());
    auto* values = only<mek_dimensional_characteristic_representation>()->representation()->items();
    auto* nominal = values->first();
    for (const char* name : {"upper limit", "lower limit"}) {
        auto* limit = make_named<mek_measure_representation_item>(design, name);
        set_measure(limit, *name == 'u' ? 8.25 : 7.5, *veld_instances<mek_length_unit_and_si_unit>(design).begin());
        values->add(limit);
    }
    auto dimension = dimension_of(only<mek_dimensional_size>(), Users(design));
    EXPECT_EQ(dimension.nominal, 8);
    EXPECT_EQ(dimension.lower, -0.5);
    EXPECT_EQ(dimension.upper, 0.25);
    values->removeValue(nominal);
    dimension = dimension_of(only<mek_dimensional_size>(), Users(design));
    EXPECT_TRUE(std::isnan(dimension.nominal));
    EXPECT_EQ(dimension.lower, 7.5);
    EXPECT_EQ(dimension.upper, 8.25);
}

TEST_F(Tasks, PropertiesAreTextsAndNumbers) {
    design = make_plate_part("plate.stp");
    auto* plate = only<mek_product_definition>();
    auto* length = *veld_instances<mek_length_unit_and_si_unit>(design).begin();
    auto add = [&](const char* name, mek_representation_item* item) {
        auto* property = make_named<mek_property_definition>(design, "material property");
        property->putObject(plate, "definition", 0);
        auto* values = make_named<mek_representation>(design, name);
        values->items()->add(item);
        auto* link = veld_make<mek_property_definition_representation>(design);
        link->putObject(property, "definition", 0);
        link->putObject(values, "used_representation", 0);
    };
    auto* steel = make_named<mek_descriptive_representation_item>(design, "Steel");
    steel->description("Steel");
    add("material name", steel);
    auto* wall = make_named<mek_measure_representation_item>(design);
    set_measure(wall, 2.5, length);
    add("", wall);
    auto* walls = make_named<mek_integer_representation_item>(design, "number of walls");
    walls->the_value(4);
    add("", walls);
    auto properties = properties_of(plate, Users(design));
    ASSERT_EQ(properties.size(), 3u);
    EXPECT_EQ(properties[0].name + ": " + properties[0].text, "material name: Steel");
    EXPECT_EQ(properties[1].name, "material property");
    EXPECT_EQ(properties[1].number, 2.5);
    EXPECT_EQ(properties[2].name, "number of walls");
    EXPECT_EQ(properties[2].number, 4);
    EXPECT_EQ(size_of(properties[1].unit), 1);
}

TEST_F(Tasks, APlanIsInOrder) {
    design = VELD.newDesign("plan");
    meklib_put_schema(design, meklib_schema_ap238e2);
    auto* plan = veld_make<mek_machining_workplan>(design);
    auto* inner = veld_make<mek_machining_workplan>(design);
    auto* drilling = veld_make<mek_drilling_operation>(design);
    auto* tool = veld_make<mek_machining_tool>(design);
    tool->usage()->addObject(drilling);
    add_workingstep(plan, "last", 3, drilling);
    add_workingstep(inner, "second", 1, drilling);
    auto* first = add_workingstep(plan, "first", 1, drilling);
    auto* entry = veld_make<mek_machining_process_sequence_relationship>(design);
    entry->relating_method(plan);
    entry->related_method(inner);
    entry->sequence_position(2);
    auto* circle = veld_make<mek_machining_process_sequence_relationship>(design);
    circle->relating_method(inner);
    circle->related_method(plan);

    auto* hole = veld_make<mek_instanced_feature>(design);
    auto* process = veld_make<mek_machining_feature_process>(design);
    auto* link = veld_make<mek_machining_feature_relationship>(design);
    link->relating_method(first);
    link->related_method(process);
    auto* of_process = veld_make<mek_property_process>(design);
    of_process->chosen_method(process);
    auto* property = veld_make<mek_property_definition>(design);
    property->putObject(hole, "definition", 0);
    auto* association = veld_make<mek_process_property_association>(design);
    association->process(of_process);
    association->putObject(property, "property_or_shape", 0);

    ASSERT_TRUE(VeldP21Writer::write(design, path.c_str()));
    VELD.closeDesign(design);
    design = VeldP21Parser::read(path.c_str());

    std::vector<Step> steps;
    add_steps(*veld_instances<mek_machining_workplan>(design).begin(), Users(design), steps);
    ASSERT_EQ(steps.size(), 3u);
    EXPECT_STREQ(steps[0].workingstep->name(), "first");
    EXPECT_STREQ(steps[1].workingstep->name(), "second");
    EXPECT_STREQ(steps[2].workingstep->name(), "last");
    EXPECT_TRUE(steps[0].feature && !steps[1].feature);
    EXPECT_TRUE(steps[1].tool && steps[1].operation);
}

TEST_F(Tasks, AnOperationGoesWithItsTool) {
    design = make_plate_part("plan.stp");
    auto* plan = veld_make<mek_machining_workplan>(design);
    auto* process = veld_make<mek_product_definition_process>(design);
    process->chosen_method(plan);
    auto* association = veld_make<mek_process_product_association>(design);
    association->putObject(only<mek_product_definition>(), "defined_product", 0);
    association->process(process);
    auto* shared = veld_make<mek_machining_tool>(design);
    for (const char* name : {"mill", "drill"}) {
        auto* operation = veld_make<mek_machining_operation>(design);
        operation->name(name);
        add_workingstep(plan, name, 1, operation);
        auto* technology = veld_make<mek_machining_technology>(design);
        auto* link = veld_make<mek_machining_technology_relationship>(design);
        link->relating_method(operation);
        link->related_method(technology);
        auto* feed = veld_make<mek_action_property>(design);
        feed->putObject(technology, "definition", 0);
        auto* speed = veld_make<mek_action_property_representation>(design);
        speed->property(feed);
        speed->representation(veld_make<mek_machining_feed_speed_representation>(design));
        auto* tool = veld_make<mek_machining_tool>(design);
        tool->name(name);
        for (auto* used : {tool, shared}) used->usage()->addObject(operation);
        auto* property = veld_make<mek_resource_property>(design);
        property->putObject(tool, "resource", 0);
        auto* size = veld_make<mek_resource_property_representation>(design);
        size->property(property);
        size->representation(veld_make<mek_machining_tool_dimension_representation>(design));
    }
    unsigned objects = count<VeldStructure>();
    keep_only(only<mek_product_definition>());
    EXPECT_EQ(count<VeldStructure>(), objects);

    keep_only(only<mek_product_definition>(), {*veld_instances<mek_machining_operation>(design).begin()});
    EXPECT_EQ(count<mek_machining_workingstep>(), 2u);
    EXPECT_STREQ(only<mek_machining_operation>()->name(), "drill");
    EXPECT_EQ(count<mek_machining_tool>(), 2u);
    EXPECT_TRUE(only<mek_machining_feed_speed_representation>());
    EXPECT_TRUE(only<mek_machining_tool_dimension_representation>());
}

TEST_F(Tasks, MissingValuesAreNamed) {
    design = VELD.newDesign("test");
    auto* product = veld_make<mek_product>(design);
    EXPECT_EQ(missing_from(product),
              (std::vector<std::string>{"product.id", "product.name", "product.frame_of_reference"}));
    product->id("1");
    product->name("");
    product->frame_of_reference()->add(veld_make<mek_product_context>(design));
    EXPECT_TRUE(missing_from(product).empty());
}

}  // namespace
