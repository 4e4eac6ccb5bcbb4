// Runs the functions of the guide.

#include "guide.inc"

#include <map>

#include "design_test.h"

namespace {

using Guide = DesignTest;

TEST_F(Guide, CopiesAFile) {
    ASSERT_TRUE(copy_file(SAMPLE, path.c_str()));
    // Reads the copy and not the sample, so the sum below depends on what was written.
    design = VeldP21Parser::read(path.c_str());
    ASSERT_TRUE(design);
    // The plate's 12 edges, two seams of 10 mm in its holes and one of 30 mm on the pin.
    EXPECT_DOUBLE_EQ(total_length_of_lines(design), 4 * (80 + 40 + 10) + 2 * 10 + 30);
}

TEST_F(Guide, ReadsMeasures) {
    design = VeldP21Parser::read(SAMPLE);
    ASSERT_TRUE(design);
    auto* tolerance = only<mek_cylindricity_tolerance>();
    ASSERT_TRUE(tolerance && tolerance->magnitude());
    EXPECT_DOUBLE_EQ(value_of(tolerance->magnitude()), 0.004);
    auto* inch = veld_make<mek_conversion_based_unit_and_length_unit>(design);
    // Despite its name the unit is worth what the tolerance is, 0.004, so that 2 of it make the
    // 0.008 expected below.
    inch->conversion_factor(tolerance->magnitude());
    auto* measure = veld_make<mek_measure_with_unit>(design);
    measure->value_component(veld_make<mek_measure_value>(design));
    measure->value_component()->_positive_length_measure(2);
    measure->unit_component(veld_make<mek_unit>(design));
    measure->unit_component()->_named_unit(inch);
    EXPECT_DOUBLE_EQ(value_of(measure), 0.008);
    // Setting another alternative replaces the length. A description is no number, even if its
    // text is "7", and gives NaN.
    measure->value_component()->_descriptive_measure("7");
    EXPECT_TRUE(std::isnan(value_of(measure)));
    // acos(0) is half of pi, which in radians without a prefix is the 90 degrees expected below.
    measure->value_component()->_plane_angle_measure(std::acos(0));
    measure->unit_component()->_named_unit(
        make_unit<mek_plane_angle_unit_and_si_unit>(design, mek_si_unit_name_radian, mek_si_prefix_unset));
    EXPECT_DOUBLE_EQ(value_of(measure), 90);

    auto* shape = *veld_instances<mek_advanced_brep_shape_representation>(design).begin();
    EXPECT_EQ(unit_in_millimetres(shape), 1);
    // Without a context there is no unit to find, and the answer must be NaN and not a silent 1.
    shape->context_of_items(nullptr);
    EXPECT_TRUE(std::isnan(unit_in_millimetres(shape)));
}

TEST_F(Guide, FindsTheObjectInASelect) {
    std::string file =
        "ISO-10303-21;HEADER;FILE_DESCRIPTION((''),'2;1');FILE_NAME('','',(''),(''),'','','');"
        "FILE_SCHEMA(('AUTOMOTIVE_DESIGN'));ENDSEC;DATA;\n#1=PROPERTY_DEFINITION('',$,$);\n"
        "#2=ITEM_IDENTIFIED_REPRESENTATION_USAGE('',$,#1,$,$);ENDSEC;END-ISO-10303-21;";
    design = VeldP21Parser::read(file.data(), file.size(), "file");
    ASSERT_TRUE(design);
    auto* definition = only<mek_item_identified_representation_usage>()->definition();
    // The record refers to #1 directly, so the nested select that could hold a property definition
    // too stays empty.
    EXPECT_EQ(definition->_represented_definition(), nullptr) << "a select that could hold it as well";
    // The cast goes through the select to the object it holds, and yields the same pointer as the
    // search by type.
    EXPECT_EQ(veld_cast<mek_property_definition>(definition), only<mek_property_definition>());
}

TEST_F(Guide, ChangesADesign) {
    design = VeldP21Parser::read(SAMPLE);
    ASSERT_TRUE(design);
    auto* product = *veld_instances<mek_product>(design).begin();
    auto* point = *veld_instances<mek_cartesian_point>(design).begin();
    auto* shape = *veld_instances<mek_advanced_brep_shape_representation>(design).begin();
    // Counted before the change, which takes one item out of the shape.
    unsigned items = shape->items()->size();
    change(product, point, shape);
    EXPECT_STREQ(product->name(), "Cover");
    // The result of price_of can be assigned to, so one function serves for setting and for
    // reading.
    price_of(product) = 12;
    EXPECT_EQ(price_of(product), 12);
    auto* other = veld_make<mek_cartesian_point>(design);
    move_to(other, point);
    // Changes the list of one point after move_to; the other must keep its 12.5, so the two points
    // may not share a list.
    other->coordinates()->put(1, 0);
    EXPECT_EQ(point->coordinates()->first(), 12.5);
    EXPECT_EQ(shape->items()->size(), items - 1);
}

TEST_F(Guide, FindsWhatAnObjectNeeds) {
    design = make_plate_part("plate.stp");
    auto needs = with_all_it_needs(only<mek_shape_definition_representation>());
    unsigned missing = 0;
    // The lookup gives 0 or 1, so each object outside the set adds one.
    for (auto* object : veld_instances<VeldStructure>(design)) missing += !needs.count(object);
    EXPECT_EQ(missing, 2u);  // the protocol's definition and the category, to which nothing refers
    // The set contains the object it starts from, or the link would have been a third missing one
    // above. The 2 is thus the context and one object more.
    EXPECT_EQ(with_all_it_needs(only<mek_product_context>()).size(), 2u);
}

TEST_F(Guide, MergesSets) {
    design = VeldP21Parser::read(SAMPLE);
    ASSERT_TRUE(design);
    std::vector<mek_closed_shell*> shells;
    for (auto* shell : veld_instances<mek_closed_shell>(design)) shells.push_back(shell);
    ASSERT_EQ(shells.size(), 2u);
    EXPECT_EQ(merge_faces(shells[0], shells[1]), 11u);
    // Merging the same shells once more still gives 11, since faces that are already there are not
    // added twice.
    EXPECT_EQ(merge_faces(shells[0], shells[1]), 11u);
}

TEST_F(Guide, TellsAbsentValuesAndNamesApart) {
    design = VELD.newDesign("test");
    auto* transformation = veld_make<mek_cartesian_transformation_operator_3d>(design);
    // An absent scale counts as 1, whereas a 0 that was set stays 0; the two must not be mixed up.
    EXPECT_EQ(scale_of(transformation), 1);
    transformation->scale(0);
    EXPECT_EQ(scale_of(transformation), 0);
    transformation->clear_value("scale");
    EXPECT_EQ(scale_of(transformation), 1);

    // The object inherits two names, one from each side, so the calls have to say which is meant.
    // Setting this one leaves the other absent.
    transformation->mek_functionally_defined_transformation::name("move");
    EXPECT_FALSE(transformation->has_value("representation_item.name"));
    transformation->mek_representation_item::name("item");
    // The bare name leads to the one of representation_item; the other is reached only with its
    // entity in front.
    EXPECT_STREQ(transformation->getString("name"), "item");
    EXPECT_STREQ(transformation->getString("functionally_defined_transformation.name"), "move");
}

TEST_F(Guide, MakesAPartFromNothing) {
    // Kept in a local variable because it is closed before the file is read; what is checked
    // afterwards can then come only from the file.
    VeldDesign* made = make_plate_part("plate.stp");
    VeldP21Report report;
    bool written = VeldP21Writer::write(made, path.c_str(), &report);
    VELD.closeDesign(made);
    ASSERT_TRUE(written);
    EXPECT_EQ(report.errors + report.warnings, 0u);

    design = VeldP21Parser::read(path.c_str(), &report);
    ASSERT_TRUE(design);
    EXPECT_EQ(report.errors + report.warnings, 0u);
    EXPECT_EQ(meklib_get_schema(design), meklib_schema_ap214);
    EXPECT_STREQ(only<mek_product>()->name(), "Plate");
    EXPECT_EQ(only<mek_product_related_product_category>()->products()->first(), only<mek_product>());

    auto* link = only<mek_shape_definition_representation>();
    ASSERT_TRUE(link && link->used_representation());
    auto* solid = veld_cast<mek_manifold_solid_brep>(link->used_representation()->items()->first());
    ASSERT_TRUE(solid && solid->outer());
    // The shell is closed: in all loops, as their faces turn them, each edge is gone along once in each direction.
    std::map<mek_edge*, std::vector<bool>> uses;
    for (mek_face* face : *solid->outer()->cfs_faces())
        for (mek_face_bound* bound : *face->bounds())
            for (mek_oriented_edge* use : *veld_cast<mek_edge_loop>(bound->bound())->edge_list())
                uses[use->edge_element()].push_back(use->orientation() == bound->orientation());
    // Six edges with two uses each make twelve oriented edges in all.
    EXPECT_EQ(uses.size(), 6u);
    // The size is compared first, so the two elements are looked at only if they exist.
    for (auto& [edge, directions] : uses) EXPECT_TRUE(directions.size() == 2 && directions[0] != directions[1]);

    auto* context = veld_cast<mek_global_unit_assigned_context>(link->used_representation()->context_of_items());
    ASSERT_TRUE(context);
    EXPECT_EQ(context->units()->size(), 3u);
    EXPECT_EQ(unit_in_millimetres(link->used_representation()), 1);
    EXPECT_EQ(value_of(only<mek_uncertainty_measure_with_unit>()), 0.00001);
}

TEST_F(Guide, StampsAFile) {
    // The list of authors may be filled, empty or absent; in the last case the stamp finds no list
    // that it could change.
    for (const char* authors : {"('A','B')", "()", "$"}) {
        SCOPED_TRACE(authors);
        std::string file = std::string("ISO-10303-21;HEADER;FILE_DESCRIPTION((''),'2;1');FILE_NAME('old','then',") +
                           authors +
                           ",(''),'','','');FILE_SCHEMA(('AUTOMOTIVE_DESIGN'));ENDSEC;DATA;\n#7=DIRECTION('',(1.));"
                           "ENDSEC;END-ISO-10303-21;";
        design = VeldP21Parser::read(file.data(), file.size(), "file");
        ASSERT_TRUE(design);
        stamp(design, "new.stp");
        ASSERT_TRUE(VeldP21Writer::write(design, path.c_str()));
        VELD.closeDesign(design);
        // The design is closed already, and TearDown closes whatever is not null.
        design = nullptr;
        // The 2 begins the new time, of which no more can be fixed here; the old "then" must be
        // gone.
        EXPECT_NE(text().find("FILE_NAME('new.stp','2"), std::string::npos) << text();
        EXPECT_NE(text().find("'Jane Doe'"), std::string::npos) << text();
        EXPECT_EQ(text().find("then"), std::string::npos);
    }
}

TEST_F(Guide, WritesForAnotherProtocol) {
    design = VELD.newDesign("test");
    // The object has the name of the merged schema in memory and gets its AP203 name only in the
    // file.
    veld_make<mek_applied_approval_assignment>(design);
    ASSERT_TRUE(write_as_ap203(design, path.c_str()));
    EXPECT_NE(text().find("CONFIG_CONTROL_DESIGN"), std::string::npos);
    EXPECT_NE(text().find("CC_DESIGN_APPROVAL("), std::string::npos);
}

TEST_F(Guide, CollectsMessages) {
    std::vector<std::string> messages;
    // The vector is filled while the file is read, so this has to come before the parser is
    // called.
    collect_messages(messages);
    // The point refers to #8, which the file does not define, where a list of coordinates belongs.
    std::string file =
        "ISO-10303-21;HEADER;FILE_DESCRIPTION((''),'2;1');FILE_NAME('','',(''),(''),'','','');"
        "FILE_SCHEMA(('AUTOMOTIVE_DESIGN'));ENDSEC;DATA;\n#7=CARTESIAN_POINT('',#8);ENDSEC;END-ISO-10303-21;";
    design = VeldP21Parser::read(file.data(), file.size(), "file");
    // Stops the test if there is no message, since the next line looks at the first one.
    ASSERT_FALSE(messages.empty());
    EXPECT_EQ(messages[0].substr(0, 4), "#7: ");
}

}  // namespace
