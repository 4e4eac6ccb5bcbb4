// Runs the functions of the tasks' page, which go on from the guide's.

#include "guide.inc"

#include "tasks.inc"

#include "design_test.h"

namespace {

// Fixture around one current design, which the helpers search and some of them replace. Objects
// belong to the design they were found in, so after read_sample_with or write_and_read has closed
// that design the pointers taken before are dead, and a test must look its objects up again by
// part name, type or number.
class Tasks : public DesignTest {
protected:
    // Counts by walking the instances of T. With VeldStructure as T the tests take the result as
    // the number of objects in the design, and compare it before and after keep_only to see that
    // nothing was lost.
    template <class T> unsigned count() {
        unsigned found = 0;
        for (T* object : veld_instances<T>(design)) found += object != nullptr;
        return found;
    }
    // Scans the product definitions for the first whose product has exactly this name, and gives
    // null if there is none. It follows formation and of_product without a check, so a product
    // definition that a test makes needs both, and a product name, before the next call.
    mek_product_definition* part(const char* name) {
        for (auto* part : veld_instances<mek_product_definition>(design))
            if (std::string(part->formation()->of_product()->name()) == name) return part;
        return nullptr;
    }
    // Gives the first face of the outer shell of the solid with this name, or null if no solid has
    // it. Tests that want a face without a colour of its own take another one, because
    // read_sample_with_styles paints this one.
    mek_face* face_of(const char* solid_name) {
        for (auto* solid : veld_instances<mek_manifold_solid_brep>(design))
            if (std::string(solid->name()) == solid_name) return solid->outer()->cfs_faces()->first();
        return nullptr;
    }
    // The sample with more records, whose numbers are above 1000.
    void read_sample_with(std::vector<std::string> records, std::uint64_t warnings = 0) {
        std::ifstream file(SAMPLE, std::ios::binary);
        std::string sample{std::istreambuf_iterator<char>(file), {}}, more;
        // Records are given without their semicolon, which is added here.
        for (const std::string& record : records) more += record + ";\n";
        // The last ENDSEC closes the data section; the header has one too, so a search from the
        // front would put the records in the wrong place. The new records can refer to the
        // sample's numbers and to each other in either direction.
        sample.insert(sample.rfind("ENDSEC;"), more);
        VeldP21Report report;
        // Some tests call this more than once, so the design of the previous call is closed before
        // its pointer is overwritten.
        if (design) VELD.closeDesign(design);
        design = VeldP21Parser::read(sample.data(), sample.size(), "sample", &report);
        // A failed ASSERT leaves only this helper, not the test that called it. The test goes on
        // with a null design.
        ASSERT_TRUE(design);
        EXPECT_EQ(report.errors, 0u);
        // The number must match exactly: a record that the reader complains about fails the test
        // unless the caller announced the warning.
        EXPECT_EQ(report.warnings, warnings);
    }
    // Finds an object by the number it has in the file, so that a test can name what it wrote as
    // #1001 in a record. T has to be a type that the object with this number has.
    template <class T> T* numbered(unsigned number) { return veld_cast<T>(design->findObject(number)); }
    // The sample with what only refers to its parts: the pin's solid in a shape that is tied to the one it names, a
    // painted face and a hidden layer on each solid.
    void read_sample_with_styles() {
        design = VeldP21Parser::read(SAMPLE);
        ASSERT_TRUE(design);
        // Takes the pin's shape while it is still the only holder of the solid. The solid is
        // expected as its last item, which is why last() is moved below.
        auto* named = shapes_of(part("Pin"), Users(design)).front();
        auto* tied = veld_make<mek_advanced_brep_shape_representation>(design);
        tied->name("");
        tied->context_of_items(named->context_of_items());
        auto* solid = named->items()->last();
        // The solid must leave the named shape before it is added to the other. Afterwards the
        // part leads to its solid only through the relationship made below, so code that looks
        // just at the shape the part names finds no solid.
        named->items()->removeValue(solid);
        tied->items()->add(solid);
        auto* tie = veld_make<mek_shape_representation_relationship>(design);
        tie->name("");
        tie->putObject(named, "rep_1", 0);
        tie->putObject(tied, "rep_2", 0);

        auto* layer = veld_make<mek_presentation_layer_assignment>(design);
        layer->name("solids");
        layer->description("");
        // The one layer lists the solids of both parts. A test that drops a part can thus see
        // whether the layer stays and loses just the entry of the solid that went.
        for (auto* each : veld_instances<mek_manifold_solid_brep>(design)) layer->assigned_items()->addObject(each);
        // Made after the tie and the layer, so that the references added above are there when it
        // collects who uses what.
        Users users(design);
        paint(face_of("Pin"), tied, users, {1, 0.5, 0});
        paint(face_of("Plate"), tied, users, {0, 0, 1});
        // Writing and reading gives the new objects their place and number in a file, as if the
        // sample had come with them. The pointers taken above end here.
        write_and_read();
    }
    // Replaces the design by what its own file says. Writing must lose nothing and reading must
    // give neither error nor warning, so a test that ends with this call also checks that what
    // keep_only left still makes a complete file.
    void write_and_read() {
        VeldP21Report report;
        ASSERT_TRUE(VeldP21Writer::write(design, path.c_str(), &report));
        EXPECT_FALSE(report.lossy);
        // Closed only after the file is written. From here until the read below succeeds, the
        // member points to a closed design.
        VELD.closeDesign(design);
        design = VeldP21Parser::read(path.c_str(), &report);
        ASSERT_TRUE(design);
        EXPECT_EQ(report.errors + report.warnings, 0u);
    }
};

// Users turns references round: for an object it gives those that refer to it. The test counts
// references forwards with each_reference and backwards with users.of; equal totals mean that none
// is missing or listed too often.
TEST_F(Tasks, UsersAreInTheOrderOfTheFile) {
    design = VeldP21Parser::read(SAMPLE);
    ASSERT_TRUE(design);
    Users users(design);
    std::size_t references = 0, found = 0;
    for (VeldObject* object : veld_instances<VeldStructure>(design)) {
        object->each_reference([&](const char*, VeldObject*) { ++references; });
        // Starts again for each object, since the order holds among the users of one object.
        // EXPECT_LE lets a number repeat, because one user can refer to the same object by two
        // attributes or twice in a list.
        std::uint64_t last = 0;
        for (auto& use : users.of(object)) {
            EXPECT_LE(last, use.user->p21_id());
            last = use.user->p21_id();
            ++found;
        }
    }
    EXPECT_EQ(found, references);
}

// First keeps the whole assembly, which must change nothing, and then only the pin. What stays has
// to be found in both directions: what the part refers to, and what refers to the part, such as
// styles, layers, tolerances and documents.
TEST_F(Tasks, APartComesWithAllAboutIt) {
    read_sample_with_styles();
    unsigned objects = count<VeldStructure>();
    keep_only(part("Pinned plate"));
    // Both parts belong to the pinned plate, so each object of the file, including the tied shape,
    // the layer and the styles, has a reason to stay.
    EXPECT_EQ(count<VeldStructure>(), objects);

    // What nothing else leads to, and says by an attribute of its own what it is about.
    auto* shaft = veld_cast<mek_shape_aspect>(only<mek_cylindricity_tolerance>()->toleranced_shape_aspect());
    // One identifier is for an aspect of the pin and the other for the plate's formation. When
    // only the pin is kept, one of the two must remain, which the count below checks.
    for (VeldObject* named : {static_cast<VeldObject*>(shaft), static_cast<VeldObject*>(part("Plate")->formation())}) {
        auto* id = veld_make<mek_id_attribute>(design);
        id->attribute_value("7");
        id->putObject(named, "identified_item", 0);
    }
    // The formation and the product are filled in at once, because part() follows them for every
    // product definition that it passes.
    auto* drawing = veld_make<mek_product_definition>(design);  // a document, which is a product too
    drawing->formation(veld_make<mek_product_definition_formation>(design));
    drawing->formation()->of_product(make_named<mek_product>(design, "Drawing"));
    // The path from the pin to the drawing changes direction at each step: the applied reference
    // names pin and document, and the equivalence names document and drawing. Neither the pin nor
    // the document refers to the drawing, yet it has to stay with the pin.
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
    // The second argument lists what is to go although it belongs to the part. Without the
    // document its reference has nothing to assign and goes too, and so does the drawing, which
    // leaves one product in the count below.
    keep_only(part("Pin"), {document});
    EXPECT_EQ(count<mek_applied_document_reference>(), 0u);
    write_and_read();
    EXPECT_EQ(count<mek_product>(), 1u);
    EXPECT_EQ(count<mek_manifold_solid_brep>(), 1u);
    // This is the tie between the shape that the pin names and the one that holds its solid. If it
    // were dropped, the solid would be cut off from its part.
    EXPECT_EQ(count<mek_representation_relationship>(), 1u);
    EXPECT_EQ(count<mek_next_assembly_usage_occurrence>(), 0u);
    EXPECT_EQ(count<mek_plus_minus_tolerance>() + count<mek_dimensional_characteristic_representation>(), 2u);
    // The layer listed two solids. It has to stay for the pin's and lose the entry for the
    // plate's.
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
    // The tolerance of the size leads to its face by way of the dimension, the cylindricity by way
    // of its aspect. Both concern the same face and must give the same result.
    EXPECT_EQ(geometry_of(only<mek_plus_minus_tolerance>(), users), geometry_of(tolerance, users));
    auto dimension = dimension_of(only<mek_dimensional_size>(), users);
    // Lower and upper are distances from the nominal size, not sizes: 8 with -0.009 and 0 allows
    // from 7.991 to 8.
    EXPECT_EQ(dimension.nominal, 8);
    EXPECT_EQ(dimension.lower, -0.009);
    EXPECT_EQ(dimension.upper, 0);
}

// Puts a solid of a second design into the plate's shape and then drops the plate. Deleting must
// stop at the border between designs, so the solid and its shell have to be there afterwards.
TEST_F(Tasks, OtherDesignsKeepWhatIsReferredTo) {
    VeldDesign* other = VeldP21Parser::read(SAMPLE);
    design = VeldP21Parser::read(SAMPLE);
    ASSERT_TRUE(design && other);
    auto* item = *veld_instances<mek_manifold_solid_brep>(other).begin();
    shapes_of(part("Plate"), Users(design)).front()->items()->add(item);
    keep_only(part("Pin"));
    EXPECT_EQ(*veld_instances<mek_manifold_solid_brep>(other).begin(), item);
    EXPECT_TRUE(item->outer());
    // The fixture's member holds only one design, so the second has to be closed here.
    VELD.closeDesign(other);
}

// Numbers tell who owns a record: #1001 to #1020 are shared, #1101 to #1113 are about the plate
// and #1201 to #1213 about the pin. Keeping the pin must remove exactly the middle group, although
// both groups use the same people, dates, roles and approval status.
TEST_F(Tasks, OtherPartsPapersGo) {
    std::vector<std::string> records{
        // What the plate and the pin share.
        "#1001=PERSON('1','Doe',$,$,$,$)",
        "#1002=ORGANIZATION($,'Plates and Pins','')",
        "#1003=PERSON_AND_ORGANIZATION(#1001,#1002)",
        "#1004=PERSONAL_ADDRESS($,$,$,$,'Springfield',$,$,$,$,$,$,$,(#1001),$)",
        "#1005=PERSON_AND_ORGANIZATION_ROLE('classification_officer')",
        "#1006=SECURITY_CLASSIFICATION_LEVEL('secret')",
        "#1007=APPROVAL_STATUS('approved')",
        "#1008=DOCUMENT_TYPE('drawing')",
        "#1009=EXTERNAL_SOURCE(IDENTIFIER('archive'))",
        "#1010=IDENTIFICATION_ROLE('location',$)",
        "#1011=CALENDAR_DATE(2026,1,1)",
        "#1012=DATE_ROLE('classification_date')",
        "#1013=APPROVAL(#1007,'both')",
        "#1014=APPLIED_APPROVAL_ASSIGNMENT(#1013,(#11,#216,#1101,#1201))",
        "#1015=PRODUCT_RELATED_PRODUCT_CATEGORY('document',$,(#1110,#1210))",
        // Styles that hold in one context.
        "#1016=PRESENTATION_STYLE_BY_CONTEXT((),#263)",
        "#1017=STYLED_ITEM('',(#1016),#259)",
        "#1018=ID_ATTRIBUTE('',#1)",
        // The standard that their context names.
        "#1019=DOCUMENT('ISO 1101','','',#1008)",
        "#1020=APPLIED_DOCUMENT_REFERENCE(#1019,'',(#4))",
    };
    for (std::string part : {"11", "12"}) {
        // The plate's product definition is #11 in the sample, and the pin's is #216.
        std::string n = "#" + part, definition = part == "11" ? "#11" : "#216";
        // The number is put together as text: for part "11", n is "#11" and n + "01" is #1101, the
        // classification of the plate. Each record hangs on the definition directly or through
        // others, such as an approval of the classification, or an identification of the document
        // that the part refers to.
        records.insert(
            records.end(),
            {n + "01=SECURITY_CLASSIFICATION('" + part + "','',#1006)",
             n + "02=APPLIED_SECURITY_CLASSIFICATION_ASSIGNMENT(" + n + "01,(" + definition + "))",
             n + "03=APPLIED_PERSON_AND_ORGANIZATION_ASSIGNMENT(#1003,#1005,(" + n + "01))",
             n + "04=APPLIED_DATE_ASSIGNMENT(#1011,#1012,(" + n + "01))", n + "05=APPROVAL(#1007,'" + part + "')",
             n + "06=APPLIED_APPROVAL_ASSIGNMENT(" + n + "05,(" + n + "01))",
             n + "07=DOCUMENT_FILE('" + part + "','',$,#1008,'',$)",
             n + "08=APPLIED_DOCUMENT_REFERENCE(" + n + "07,'',(" + definition + "))",
             n + "09=APPLIED_EXTERNAL_IDENTIFICATION_ASSIGNMENT('',#1010,#1009,(" + n + "07))",
             // The document as a product.
             n + "10=PRODUCT('" + part + "','',$,(#3))", n + "11=PRODUCT_DEFINITION_FORMATION('',$," + n + "10)",
             n + "12=PRODUCT_DEFINITION('',$," + n + "11,#4)",
             n + "13=DOCUMENT_PRODUCT_EQUIVALENCE('',$," + n + "07," + n + "11)"});
    }
    read_sample_with(records);
    keep_only(part("Pin"));
    // Some shared records, such as #1014 and #1015, list items of both parts. They must survive
    // with the plate's entries gone. The number is printed when a check fails.
    for (unsigned i = 1; i <= 20; ++i) EXPECT_TRUE(design->findObject(1000 + i)) << i;
    for (unsigned i = 1; i <= 13; ++i) {
        EXPECT_FALSE(design->findObject(1100 + i)) << i;
        EXPECT_TRUE(design->findObject(1200 + i)) << i;
    }
    write_and_read();
}

// The assembly uses the pin twice and the plate once. Dropping one use of the pin must leave the
// part for the other use; dropping the last one must take the part along.
TEST_F(Tasks, AComponentGoesWithItsUsages) {
    read_sample_with_styles();
    // Asks for the users of the pin that refer to it by this attribute, which are the usages where
    // it is the component, not the assembly.
    auto usages = Users(design).of<mek_next_assembly_usage_occurrence>(part("Pin"), "related_product_definition");
    ASSERT_EQ(usages.size(), 2u);
    keep_only(part("Pinned plate"), {usages[0]});
    EXPECT_EQ(count<mek_product>(), 3u);
    // Of three usages two are left. The placement of the dropped one goes with it, so the counts
    // below for its shape representation, relationship and transformation are two as well.
    EXPECT_EQ(count<mek_next_assembly_usage_occurrence>(), 2u);
    EXPECT_EQ(count<mek_context_dependent_shape_representation>(), 2u);
    EXPECT_EQ(count<mek_representation_relationship_with_transformation>(), 2u);
    EXPECT_EQ(count<mek_item_defined_transformation>(), 2u);
    // The design is still the same one, so the second pointer from before is valid. No usage of
    // the pin is left now: its product, its solid and the tolerance on its face go, while the
    // assembly and the plate stay.
    keep_only(part("Pinned plate"), {usages[1]});
    EXPECT_EQ(count<mek_product>(), 2u);
    EXPECT_EQ(count<mek_manifold_solid_brep>(), 1u);
    EXPECT_EQ(count<mek_cylindricity_tolerance>(), 0u);
    write_and_read();
}

// Removes one painted face from a solid. Its styled item, and the presentation that held only this
// item, must go too, while the rest of the shell stays.
TEST_F(Tasks, AFaceGoesWithItsColours) {
    read_sample_with_styles();
    auto* shell = veld_cast<mek_manifold_solid_brep>(*veld_instances<mek_manifold_solid_brep>(design).begin())->outer();
    unsigned faces = shell->cfs_faces()->size();
    unsigned styles = count<mek_styled_item>();
    // Worked out before the face is deleted, because its bounds can't be asked for afterwards.
    unsigned bounds = count<mek_face_bound>() - shell->cfs_faces()->first()->bounds()->size();
    keep_only(part("Pinned plate"), {shell->cfs_faces()->first()});
    EXPECT_EQ(count<mek_styled_item>(), styles - 1);
    EXPECT_EQ(count<mek_face_bound>(), bounds);
    EXPECT_EQ(count<mek_mechanical_design_geometric_presentation_representation>(), styles - 1);
    write_and_read();
    // The shell pointer belonged to the design that write_and_read closed, so the solid is fetched
    // again. Only the number of faces was carried over.
    EXPECT_EQ((*veld_instances<mek_manifold_solid_brep>(design).begin())->outer()->cfs_faces()->size(), faces - 1);
}

// Takes away a face with requirements and then a whole solid. Requirements, their drawn callouts
// and topology that served nothing else must go, but the product itself and a note without a
// requirement must stay.
TEST_F(Tasks, WhatOnlyServedAFaceOrSolidGoesWithIt) {
    read_sample_with_styles();
    auto* tolerance = only<mek_cylindricity_tolerance>();
    auto* shown = veld_make<mek_draughting_model>(design);
    // Two callouts go into the same model. The first is linked to the tolerance; null stands for
    // the second, which is linked to nothing and so must outlast the tolerance.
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
    // Connects the model with the plate's shape. This is what makes the note part of what the
    // assembly keeps, once the tolerance is gone.
    auto* of_model = make_named<mek_representation_relationship>(design);
    of_model->putObject(shown, "rep_1", 0);
    of_model->putObject(shapes_of(plate, Users(design)).front(), "rep_2", 0);
    // This is the face that the tolerance on the pin is about. With it go the tolerance, the size
    // and the aspect they share, and the callout drawn for the tolerance, so that of two callouts
    // the note is left.
    keep_only(part("Pinned plate"), {geometry_of(tolerance, Users(design)).front()});
    EXPECT_EQ(count<mek_geometric_tolerance>() + count<mek_dimensional_size>() + count<mek_shape_aspect>(), 0u);
    EXPECT_EQ(count<mek_draughting_callout>(), 1u);

    // The last item of the plate's shape is its solid. The plate remains a product without a
    // solid, so three products are still counted, while its faces and vertices are gone.
    keep_only(part("Pinned plate"), {shapes_of(plate, Users(design)).front()->items()->last()});
    EXPECT_EQ(count<mek_product>(), 3u);
    EXPECT_EQ(count<mek_face>(), 2u) << "the ends of the pin";
    EXPECT_EQ(count<mek_vertex>(), 2u);
    write_and_read();
}

// Builds an assembly from two designs, writes both into one file and checks the placement of the
// pin. Then it states the same placement in other ways, which placements_of must read with the
// same result.
TEST_F(Tasks, PartsBecomeAnAssembly) {
    design = VeldP21Parser::read(SAMPLE);
    ASSERT_TRUE(design);
    keep_only(part("Pin"));
    VeldDesign* pin_design = design;
    // part() searches the fixture's member, so the pin has to be looked up before the next line
    // but one makes that member the plate's design.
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
    // The direction has length 2 on purpose of the check below: the result fits only if the axis
    // is brought to length 1. No reference direction is given, so the x direction has to be
    // derived.
    place->axis()->direction_ratios()->add(0)->add(2)->add(0);
    plate_shape->items()->add(place);
    add_component(plate, plate_shape, place, pin, pin_shape,
                  veld_cast<mek_axis2_placement_3d>(pin_shape->items()->first()), "1");
    // The plate's design now refers to objects of the pin's design, so both are written together.
    // After that both can be closed, and the file alone holds the assembly.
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
    // Exchanges two attributes by name. The first value is fetched before it is overwritten.
    auto swap = [](VeldObject* object, const char* a, const char* b) {
        VeldObject* first = object->getObject(a);
        object->putObject(object->getObject(b), a, 0);
        object->putObject(first, b, 0);
    };
    // Now the order of the shapes is reversed but not that of the placements. The direction can
    // still be told, because each placement is an item of one of the two shapes.
    swap(relation, "rep_1", "rep_2");
    EXPECT_NEAR(placements_of(usage, Users(design))[0]({1, 2, 3})[2], 28, 1e-9) << "by the items of the shapes";
    swap(move, "transform_item_1", "transform_item_2");
    EXPECT_NEAR(placements_of(usage, Users(design))[0]({1, 2, 3})[2], 28, 1e-9);
    auto* shape = shapes_of(part("Pin"), Users(design)).front();
    // After the swap this is the placement of the plate. With it the pin's shape holds both
    // placements, so membership no longer tells them apart and the order of the shapes has to
    // decide.
    shape->items()->add(move->transform_item_1());
    EXPECT_NEAR(placements_of(usage, Users(design))[0]({1, 2, 3})[2], 28, 1e-9) << "by the order of the shapes";
    auto* millimetres = shape->context_of_items();
    // Gives the pin its own units. A coordinate of 2 is then 2 centimetres, or 20 millimetres of
    // the plate, and z becomes 30 - 20 = 10 instead of 28.
    shape->context_of_items(make_context(design));
    veld_cast<mek_si_unit>(
        veld_cast<mek_global_unit_assigned_context>(shape->context_of_items())->units()->first()->_named_unit())
        ->prefix(mek_si_prefix_centi);
    EXPECT_NEAR(placements_of(usage, Users(design))[0]({1, 2, 3})[2], 10, 1e-9) << "in centimetres";
    // Put back, so that the mapped item below is checked in millimetres again.
    shape->context_of_items(millimetres);
    auto* source = veld_make<mek_representation_map>(design);
    // The mapping carries the pin's own placement to the plate's. The variable was taken before
    // the swap, when the pin's placement was transform_item_1; that attribute now holds the
    // plate's, which is used as target below.
    source->mapping_origin(origin);
    source->mapped_representation(shapes_of(part("Pin"), Users(design)).front());
    auto* mapped = veld_make<mek_mapped_item>(design);
    mapped->mapping_source(source);
    mapped->mapping_target(move->transform_item_1());
    shapes_of(part("Plate"), Users(design)).front()->items()->add(mapped);
    // This object ties the usage to the relationship. Without it only the mapped item in the
    // plate's shape can tell where the pin is, and exactly one placement must still be found.
    veld_delete(only<mek_context_dependent_shape_representation>());
    placements = placements_of(usage, Users(design));
    ASSERT_EQ(placements.size(), 1u);
    EXPECT_NEAR(placements[0]({1, 2, 3})[2], 28, 1e-9);
}

// Paints a shape, its solid and one face in turn, and asks for the colour of the face after each
// step. The style closest to the face must win, and a face without its own style takes that of the
// solid, then that of the shape.
TEST_F(Tasks, TheNearestStyleCounts) {
    read_sample_with_styles();
    auto* solid = *veld_instances<mek_manifold_solid_brep>(design).begin();
    auto* face = solid->outer()->cfs_faces()->last();
    // Looks afresh at each call, with new users, since the test adds styles in between. A triple
    // of -1 stands for no colour, as no real component is negative.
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
    // The solid lies in the painted shape, so its new style must name the one of the shape as the
    // style it over-rides.
    EXPECT_EQ(veld_cast<mek_over_riding_styled_item>(of_solid)->over_ridden_style(), of_shape);
    of_solid->styles()->add(nullptr);  // one that the reader did not understand
    EXPECT_EQ(colour(face), (Rgb{0, 1, 0}));
    // The first face of this solid was painted by read_sample_with_styles. The colour of the part
    // is still that of the whole solid.
    EXPECT_EQ(colour_of(part(solid->name()), Users(design)), (Rgb{0, 1, 0})) << "though one face has another";
    Look before;
    look_at(face, Users(design), before);
    // The face has no style of its own yet, so the look must report the solid's styled item.
    EXPECT_EQ(before.style, of_solid);
    EXPECT_FALSE(before.hidden);
    auto* style = paint(face, shape, Users(design), {1, 1, 0});
    EXPECT_EQ(colour(face), (Rgb{1, 1, 0}));
    auto* of_edges = veld_make<mek_curve_style>(design);
    // The assignment now has something besides the surface colour. Painting again must reuse the
    // same styled item and change only the colour, so the curve style must still be among what it
    // needs.
    style->styles()->first()->styles()->addObject(of_edges);
    EXPECT_EQ(paint(face, shape, Users(design), {0, 1, 1}), style) << "painted again";
    EXPECT_EQ(colour(face), (Rgb{0, 1, 1}));
    EXPECT_TRUE(with_all_it_needs(style).count(of_edges));
    auto* named = veld_make<mek_draughting_pre_defined_colour>(design);
    named->name("cyan");
    EXPECT_EQ(rgb(named), (Rgb{0, 1, 1}));

    auto* circle = veld_make<mek_oriented_closed_shell>(design);
    // A shell that refers to itself as its element: the search for a style must come to an end and
    // report no colour.
    circle->closed_shell_element(circle);
    EXPECT_EQ(colour(circle), (Rgb{-1, -1, -1}));

    // Hides the layer, not the face. The face must count as hidden because its solid is listed in
    // that layer.
    veld_make<mek_invisibility>(design)->invisible_items()->addObject(before.layer);
    Look after;
    look_at(face, Users(design), after);
    EXPECT_TRUE(after.hidden);
}

// In these cases red is the colour of the outside and blue the one that must not be reported: on
// edges, hatching or the inner side, in one context only, or over-ridden. #1011 to #1017 repeat
// the chain from colour to assignment of #1001 to #1007, and #1020 is a blue curve style.
TEST_F(Tasks, AColourIsThatOfTheOutside) {
    // #1007 and #1017 are red and blue surfaces, #162 is a face and #208 its solid.
    const std::vector<std::string> styles{
        "#1001=DRAUGHTING_PRE_DEFINED_COLOUR('red')",
        "#1002=FILL_AREA_STYLE_COLOUR('',#1001)",
        "#1003=FILL_AREA_STYLE('',(#1002))",
        "#1004=SURFACE_STYLE_FILL_AREA(#1003)",
        "#1005=SURFACE_SIDE_STYLE('',(#1004))",
        "#1006=SURFACE_STYLE_USAGE(.BOTH.,#1005)",
        "#1007=PRESENTATION_STYLE_ASSIGNMENT((#1006))",
        "#1011=DRAUGHTING_PRE_DEFINED_COLOUR('blue')",
        "#1012=FILL_AREA_STYLE_COLOUR('',#1011)",
        "#1013=FILL_AREA_STYLE('',(#1012))",
        "#1014=SURFACE_STYLE_FILL_AREA(#1013)",
        "#1015=SURFACE_SIDE_STYLE('',(#1014))",
        "#1016=SURFACE_STYLE_USAGE(.BOTH.,#1015)",
        "#1017=PRESENTATION_STYLE_ASSIGNMENT((#1016))",
        "#1020=CURVE_STYLE('',$,$,#1011)",
    };
    // One variant: records to add to the shared styles, and what look_at must find for face #162.
    // A null colour means that none may be found.
    struct Case {
        const char* what;
        std::vector<std::string> records;
        const char* colour;
        bool hidden = false;
    };
    const Case cases[] = {
        {"edges", {"#1030=PRESENTATION_STYLE_ASSIGNMENT((#1020,#1006))", "#1031=STYLED_ITEM('',(#1030),#162)"}, "red"},
        {"boundaries and hatching",
         {"#1030=SURFACE_STYLE_BOUNDARY(#1020)", "#1031=FILL_AREA_STYLE_HATCHING('',#1020,$,$,$,0.)",
          "#1032=FILL_AREA_STYLE('',(#1031,#1002))", "#1033=SURFACE_STYLE_FILL_AREA(#1032)",
          "#1034=SURFACE_SIDE_STYLE('',(#1030,#1033))", "#1035=SURFACE_STYLE_USAGE(.POSITIVE.,#1034)",
          "#1036=PRESENTATION_STYLE_ASSIGNMENT((#1035))", "#1037=STYLED_ITEM('',(#1036),#162)"},
         "red"},
        {"the inner side",
         {"#1030=SURFACE_STYLE_USAGE(.NEGATIVE.,#1015)", "#1031=SURFACE_STYLE_USAGE(.POSITIVE.,#1005)",
          "#1032=PRESENTATION_STYLE_ASSIGNMENT((#1030,#1031))", "#1033=STYLED_ITEM('',(#1032),#162)"},
         "red"},
        {"edges of the face, surface of the solid",
         {"#1030=PRESENTATION_STYLE_ASSIGNMENT((#1020))", "#1031=STYLED_ITEM('',(#1030),#162)",
          "#1032=STYLED_ITEM('',(#1007),#208)"},
         "red"},
        {"one context",
         {"#1030=CONTEXT_DEPENDENT_OVER_RIDING_STYLED_ITEM('',(#1017),#162,#1031,(#301))",
          "#1031=STYLED_ITEM('',(#1007,#1032),#162)", "#1032=PRESENTATION_STYLE_BY_CONTEXT((#1016),#290)",
          "#1033=CONTEXT_DEPENDENT_INVISIBILITY((#1031),#1034)", "#1034=DRAUGHTING_MODEL('',(#1031),#289)"},
         "red"},
        {"a style in one context over-rides no other",
         {"#1030=STYLED_ITEM('',(#1007),#162)",
          "#1031=CONTEXT_DEPENDENT_OVER_RIDING_STYLED_ITEM('',(#1017),#162,#1030,(#301))"},
         "red"},
        {"nor does one whose assignments are by context",
         {"#1030=STYLED_ITEM('',(#1007),#162)", "#1031=OVER_RIDING_STYLED_ITEM('',(#1032),#162,#1030)",
          "#1032=PRESENTATION_STYLE_BY_CONTEXT((#1016),#290)"},
         "red"},
        {"over-riding styles",
         {"#1030=OVER_RIDING_STYLED_ITEM('',(#1017),#162,#1031)", "#1031=STYLED_ITEM('',(#1017),#162)",
          "#1032=OVER_RIDING_STYLED_ITEM('',(#1007),#162,#1030)"},
         "red"},
        {"over-riding the style of the solid",
         {"#1030=STYLED_ITEM('',(#1017),#162)", "#1031=OVER_RIDING_STYLED_ITEM('',(#1007),#162,#1032)",
          "#1032=STYLED_ITEM('',(#1017),#208)"},
         "red"},
        {"in a circle",
         {"#1030=OVER_RIDING_STYLED_ITEM('',(#1017),#162,#1031)",
          "#1031=OVER_RIDING_STYLED_ITEM('',(#1017),#162,#1030)"},
         nullptr},
        {"hidden", {"#1030=STYLED_ITEM('',(#1007),#208)", "#1031=INVISIBILITY((#1030))"}, "red", true},
    };
    // Runs each case with its records in both orders. The numbers stay with the records, so the
    // meaning is the same, and an answer that depends on which style comes first in the file shows
    // up as a failure.
    for (const Case& each : cases)
        for (bool reversed : {false, true}) {
            SCOPED_TRACE(std::string(each.what) + (reversed ? ", reversed" : ""));
            std::vector<std::string> records = styles;
            records.insert(records.end(), each.records.begin(), each.records.end());
            if (reversed) std::reverse(records.begin(), records.end());
            read_sample_with(records);
            Look look;
            look_at(numbered<mek_face>(162), Users(design), look);
            auto* colour = veld_cast<mek_pre_defined_colour>(look.colour);
            // EXPECT_STREQ takes two null pointers as equal, which the case with styles that
            // over-ride each other in a circle relies on.
            EXPECT_STREQ(colour ? colour->name() : nullptr, each.colour);
            EXPECT_EQ(look.hidden, each.hidden);
        }
    // The reader is expected to give one warning for this layer, hence the 1. The search must not
    // run in circles, and must still find the layer for the face.
    read_sample_with({"#1001=PRESENTATION_LAYER_ASSIGNMENT('','',(#162,#1001))"}, 1);  // a layer that lists itself
    Look look;
    look_at(numbered<mek_face>(162), Users(design), look);
    EXPECT_EQ(look.layer, numbered<mek_presentation_layer_assignment>(1001));
}

// Solid #208 is red and transparent. Painting it, or a face that takes its look from it, must
// change the colour but not the transparency.
TEST_F(Tasks, WhatIsTransparentStaysSo) {
    read_sample_with({"#1001=COLOUR_RGB('',1.,0.,0.)", "#1002=SURFACE_STYLE_TRANSPARENT(0.7)",
                      "#1003=SURFACE_STYLE_RENDERING_WITH_PROPERTIES(.NORMAL_SHADING.,#1001,(#1002))",
                      "#1004=SURFACE_SIDE_STYLE('',(#1003))", "#1005=SURFACE_STYLE_USAGE(.BOTH.,#1004)",
                      "#1006=PRESENTATION_STYLE_ASSIGNMENT((#1005))", "#1007=STYLED_ITEM('',(#1006),#208)"});
    // The three rounds differ in where the transparency comes from: the face inherits it from the
    // solid, the solid has it in the style from the file, and the second time the solid has it in
    // the style that paint left.
    for (unsigned number : {162, 208, 208}) {  // a face, its solid, and that once more
        auto* item = numbered<mek_representation_item>(number);
        auto* style = paint(item, numbered<mek_representation>(212), Users(design), {0, 1, 0});
        auto needs = with_all_it_needs(style->styles()->last());
        // The new style must lead to the very object #1002 and no longer to the old colour #1001.
        EXPECT_EQ(needs.count(numbered<mek_surface_style_transparent>(1002)), 1u) << number;
        EXPECT_EQ(needs.count(numbered<mek_colour>(1001)), 0u) << number;
    }
}

// Checks how datums become text: each modifier follows in parentheses, and the datums of a common
// one are joined by a hyphen. One element lists itself; it must be passed over, not followed
// without end.
TEST_F(Tasks, DatumsHaveModifiers) {
    read_sample_with({
        "#1001=DATUM('',$,#217,.F.,'A')",
        "#1002=DATUM('',$,#217,.F.,'B')",
        "#1003=DATUM_REFERENCE_COMPARTMENT('',$,#217,.F.,#1001,(SIMPLE_DATUM_REFERENCE_MODIFIER("
        ".MAXIMUM_MATERIAL_REQUIREMENT.),#1004))",
        "#1004=DATUM_REFERENCE_MODIFIER_WITH_VALUE(.PROJECTED.,$)",
        // One that contains itself.
        "#1005=DATUM_REFERENCE_COMPARTMENT('',$,#217,.F.,COMMON_DATUM_LIST((#1006,#1007,#1013)),"
        "(SIMPLE_DATUM_REFERENCE_MODIFIER(.LINE.)))",
        "#1006=DATUM_REFERENCE_ELEMENT('',$,#217,.F.,#1002,(SIMPLE_DATUM_REFERENCE_MODIFIER(.FREE_STATE.)))",
        "#1007=DATUM_REFERENCE_ELEMENT('',$,#217,.F.,COMMON_DATUM_LIST((#1007)),$)",
        "#1013=DATUM_REFERENCE_ELEMENT('',$,#217,.F.,#1001,$)",
        "#1008=DATUM_SYSTEM('',$,#217,.F.,(#1003,#1005))",
        "#1009=PERPENDICULARITY_TOLERANCE('',$,$,#265,(#1008))",
        // As older files have it.
        "#1010=DATUM_REFERENCE(1,#1001)",
        "#1011=REFERENCED_MODIFIED_DATUM(2,#1002,.LEAST_MATERIAL_CONDITION.)",
        "#1012=(GEOMETRIC_TOLERANCE('',$,$,#265)GEOMETRIC_TOLERANCE_WITH_DATUM_REFERENCE((#1011,#1010))"
        "MODIFIED_GEOMETRIC_TOLERANCE(.MAXIMUM_MATERIAL_CONDITION.)POSITION_TOLERANCE())",
    });
    using Texts = std::vector<std::string>;
    // Compartment #1005 lists B with its own modifier, the element that contains itself, and A.
    // This gives B(free_state)-A, and as the compartment has a modifier too, the pair is put in
    // parentheses before (line).
    EXPECT_EQ(requirement_of(numbered<mek_geometric_tolerance>(1009)).datums,
              (Texts{"A(maximum_material_requirement)(projected)", "(B(free_state)-A)(line)"}));
    auto older = requirement_of(numbered<mek_geometric_tolerance>(1012));
    // The set names #1011 before #1010, but their precedences are 2 and 1, so A comes first.
    EXPECT_EQ(older.datums, (Texts{"A", "B(least_material_condition)"}));
    EXPECT_EQ(older.modifiers, Texts{"maximum_material_condition"});
}

// Builds a tolerance by hand with datums in the order B, B-C, A, which is not alphabetical, so
// that sorting by name would show. It also checks which geometry belongs to a tolerance and to a
// distance.
TEST_F(Tasks, ATolerancesDatumsAreInOrder) {
    design = VeldP21Parser::read(SAMPLE);
    ASSERT_TRUE(design);
    auto* simple = only<mek_cylindricity_tolerance>();
    // One object that has several types at once. Its kind must come out as "position", not as one
    // of the general types it also has.
    auto* tolerance = veld_make<
        mek_geometric_tolerance_with_datum_reference_and_geometric_tolerance_with_modifiers_and_position_tolerance>(
        design);
    tolerance->magnitude(simple->magnitude());
    tolerance->modifiers()->add(mek_geometric_tolerance_modifier_free_state);
    auto* system = veld_make<mek_datum_system>(design);
    // Makes a datum and a compartment for it, and appends the compartment to the system. The order
    // of the calls is therefore the order of the datums.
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
    // Takes the datums of the first two compartments, B and C, as the elements of the common
    // datum. This must come before the base of the second is replaced by the list, since it reads
    // that base as a single datum.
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
    // The face belongs to this aspect, and the tolerance is moved to the whole. The face can then
    // be found only by going from the whole to its parts.
    of->related_shape_aspect(veld_cast<mek_shape_aspect>(simple->toleranced_shape_aspect()));
    tolerance->putObject(whole, "toleranced_shape_aspect", 0);
    auto* edges = veld_make<mek_item_identified_representation_usage>(design);
    edges->putObject(whole, "definition", 0);
    auto* set = veld_make<SetOfmek_representation_item>(design);
    for (int i = 0; i < 2; ++i) set->add(veld_make<mek_edge_curve>(design));
    edges->putObject(set, "identified_item", 0);
    auto* drawn = veld_make<mek_draughting_model_item_association>(design);
    drawn->putObject(whole, "definition", 0);
    // A callout is tied to the whole in the same manner as the edges, but it is no geometry and
    // must not be counted.
    drawn->putObject(veld_make<mek_draughting_callout>(design), "identified_item", 0);
    auto* distance = veld_make<mek_dimensional_location>(design);  // which doesn't make one part of the other
    distance->relating_shape_aspect(of->related_shape_aspect());
    distance->related_shape_aspect(veld_make<mek_shape_aspect>(design));
    auto* use = veld_make<mek_item_identified_representation_usage>(design);
    // Gives the other end of the distance the plate's face. If a distance were taken for a whole
    // and its part, the tolerance would get this face too and have four items instead of three.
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

    // Takes the datum system out, so that only the references added below can supply datums.
    tolerance->datum_system()->removeValue(tolerance->datum_system()->first());
    // Added as 3, 1, 2, with the precedence as the name of the datum, so the expected result 1, 2,
    // 3 shows that precedence decides and not the order of adding.
    for (int precedence : {3, 1, 2}) {
        auto* reference = veld_make<mek_datum_reference>(design);
        reference->precedence(precedence);
        reference->referenced_datum(veld_make<mek_datum>(design));
        reference->referenced_datum()->identification(std::to_string(precedence).c_str());
        tolerance->datum_system()->addObject(reference);
    }
    EXPECT_EQ(requirement_of(tolerance).datums, (std::vector<std::string>{"1", "2", "3"}));
}

// A datum is used by the tolerances that refer to it, not only by its face. It must stay when its
// own face goes, and go when the last tolerance that needs it does.
TEST_F(Tasks, ADatumOutlivesItsFace) {
    design = VeldP21Parser::read(SAMPLE);
    ASSERT_TRUE(design);
    auto* shaft = only<mek_cylindricity_tolerance>()->toleranced_shape_aspect();
    auto* face_of_shaft = geometry_of(veld_cast<mek_shape_aspect>(shaft), Users(design)).front();
    // The last face of the shell that holds the shaft's face. The test needs it to be another one,
    // so that either can be dropped without the other.
    auto* end = Users(design).of<mek_closed_shell>(face_of_shaft).front()->cfs_faces()->last();
    auto* datum = make_named<mek_datum>(design);
    datum->identification("A");
    auto* usage = make_named<mek_geometric_item_specific_usage>(design);
    usage->putObject(datum, "definition", 0);
    usage->putObject(end, "identified_item", 0);
    // This property refers to the datum but is no reason to keep it, and has to go with it.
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
    // The toleranced face goes, so both the perpendicularity and the cylindricity end. Nothing
    // uses the datum any more, and the counts must be zero.
    keep_only(part("Pinned plate"), {face_of_shaft});
    EXPECT_EQ(count<mek_geometric_tolerance>() + count<mek_datum>(), 0u);
}

// A size can be stated by limits instead of a tolerance. The items are told apart by their names:
// the upper limit is added before the lower one, so their order can't be what decides.
TEST_F(Tasks, ADimensionCanHaveLimits) {
    design = VeldP21Parser::read(SAMPLE);
    ASSERT_TRUE(design);
    // The tolerance is taken away so that the limits have to come from the items of the
    // representation.
    veld_delete(only<mek_plus_minus_tolerance>());
    auto* values = only<mek_dimensional_characteristic_representation>()->representation()->items();
    auto* nominal = values->first();
    for (const char* name : {"upper limit", "lower limit"}) {
        auto* limit = make_named<mek_measure_representation_item>(design, name);
        set_measure(limit, *name == 'u' ? 8.25 : 7.5, *veld_instances<mek_length_unit_and_si_unit>(design).begin());
        values->add(limit);
    }
    auto dimension = dimension_of(only<mek_dimensional_size>(), Users(design));
    // With a nominal size the limits come back as distances from it: 7.5 - 8 = -0.5 and 8.25 - 8 =
    // 0.25.
    EXPECT_EQ(dimension.nominal, 8);
    EXPECT_EQ(dimension.lower, -0.5);
    EXPECT_EQ(dimension.upper, 0.25);
    values->removeValue(nominal);
    dimension = dimension_of(only<mek_dimensional_size>(), Users(design));
    // Without a nominal size there is nothing to measure from, so it is NaN and the limits come
    // back as they are, 7.5 and 8.25.
    EXPECT_TRUE(std::isnan(dimension.nominal));
    EXPECT_EQ(dimension.lower, 7.5);
    EXPECT_EQ(dimension.upper, 8.25);
}

// Reads properties of a part, whatever kind of item holds the value, and checks where the name
// comes from when several objects could give one.
TEST_F(Tasks, PropertiesAreTextsAndNumbers) {
    design = make_plate_part("plate.stp");
    auto* plate = only<mek_product_definition>();
    auto* length = *veld_instances<mek_length_unit_and_si_unit>(design).begin();
    // Builds the chain from part to value: a property of the plate, a representation with one
    // item, and the link between the two. The name given goes to the representation; the property
    // is called the same each time.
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
    // The name is that of the representation if it has one, here in spite of the item being called
    // Steel. Otherwise it is the item's, as for the number of walls, and failing that the
    // property's, as for the wall.
    EXPECT_EQ(properties[0].name + ": " + properties[0].text, "material name: Steel");
    EXPECT_EQ(properties[1].name, "material property");
    EXPECT_EQ(properties[1].number, 2.5);
    EXPECT_EQ(properties[2].name, "number of walls");
    EXPECT_EQ(properties[2].number, 4);
    EXPECT_EQ(size_of(properties[1].unit), 1);

    read_sample_with(
        {"#1001=VALUE_REPRESENTATION_ITEM('holes',COUNT_MEASURE(2.))",
         "#1002=VALUE_REPRESENTATION_ITEM('finish',DESCRIPTIVE_MEASURE('matt'))",
         "#1003=BOOLEAN_REPRESENTATION_ITEM('painted',.T.)", "#1004=LOGICAL_REPRESENTATION_ITEM('tested',.U.)",
         "#1005=REPRESENTATION('',(#1001,#1002,#1003,#1004),#211)", "#1006=PROPERTY_DEFINITION('',$,#11)",
         "#1007=PROPERTY_DEFINITION_REPRESENTATION(#1006,#1005)",
         // One that defines and represents itself.
         "#1008=SCALAR_VARIABLE('',$,#11,#1008,#1008,'',(#1009),#211,'')", "#1009=INTEGER_REPRESENTATION_ITEM('x',7)"});
    std::string found;
    // An empty text marks a value that is a number. Truth values come as texts, with .U. as
    // unknown, and the object that is property, representation and link in one must give its x
    // once.
    for (auto& [name, text, number, unit] : properties_of(part("Plate"), Users(design)))
        found += name + '=' + (text.empty() ? std::to_string(int(number)) : text) + ' ';
    EXPECT_EQ(found, "holes=2 finish=matt painted=true tested=unknown x=7 ");
}

// Steps are added out of order and one of them lies in an inner plan, so the list must follow the
// positions and open the inner plan where it stands: first (1), second inside the plan at 2, last
// (3).
TEST_F(Tasks, APlanIsInOrder) {
    design = VELD.newDesign("plan");
    meklib_put_schema(design, meklib_schema_ap238e2);
    auto* plan = veld_make<mek_machining_workplan>(design);
    auto* inner = veld_make<mek_machining_workplan>(design);
    auto* drilling = veld_make<mek_drilling_operation>(design);
    auto* tool = veld_make<mek_machining_tool>(design);
    // The tool refers to the operation and not the other way round, so the tool of a step has to
    // be found among the users of its operation.
    tool->usage()->addObject(drilling);
    add_workingstep(plan, "last", 3, drilling);
    add_workingstep(inner, "second", 1, drilling);
    auto* first = add_workingstep(plan, "first", 1, drilling);
    auto* entry = veld_make<mek_machining_process_sequence_relationship>(design);
    entry->relating_method(plan);
    entry->related_method(inner);
    entry->sequence_position(2);
    auto* circle = veld_make<mek_machining_process_sequence_relationship>(design);
    // The inner plan contains the outer one again. The walk must not enter a plan it is already
    // in, or it would not end with three steps.
    circle->relating_method(inner);
    circle->related_method(plan);

    auto* hole = veld_make<mek_instanced_feature>(design);
    auto* process = veld_make<mek_machining_feature_process>(design);
    auto* link = veld_make<mek_machining_feature_relationship>(design);
    // The feature hangs on the first step only, through a chain: step, feature process, property
    // process, association, property, feature. The second step shares the operation, so it must
    // show the tool but no feature.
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

// Two operations have a technology, a feed and a tool each, and share a further tool. Dropping one
// operation must take what served it alone and leave the shared tool.
TEST_F(Tasks, AnOperationGoesWithItsTool) {
    design = make_plate_part("plan.stp");
    auto* plan = veld_make<mek_machining_workplan>(design);
    auto* process = veld_make<mek_product_definition_process>(design);
    process->chosen_method(plan);
    auto* association = veld_make<mek_process_product_association>(design);
    association->putObject(only<mek_product_definition>(), "defined_product", 0);
    // Process and association connect the plan with the part. Without them keep_only would have no
    // way from the product to the plan.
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

    // The first operation is the mill. Both workingsteps stay, also the one that has lost its
    // operation; of three tools the drill and the shared one stay, and one feed and one tool size
    // are left.
    keep_only(only<mek_product_definition>(), {*veld_instances<mek_machining_operation>(design).begin()});
    EXPECT_EQ(count<mek_machining_workingstep>(), 2u);
    EXPECT_STREQ(only<mek_machining_operation>()->name(), "drill");
    EXPECT_EQ(count<mek_machining_tool>(), 2u);
    EXPECT_TRUE(only<mek_machining_feed_speed_representation>());
    EXPECT_TRUE(only<mek_machining_tool_dimension_representation>());
}

// A value is missing if it was never set: an empty text counts as given, but a set without members
// does not. Attributes that may be left out, such as the description of a product, are not listed.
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
