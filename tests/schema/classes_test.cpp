// One class of each pattern.
#include <meklib/complex.h>
#include <meklib/constraints.h>
#include <meklib/expressions.h>
#include <meklib/geometry.h>
#include <meklib/kinematics.h>
#include <meklib/management.h>
#include <meklib/manufacturing.h>
#include <meklib/meklib.h>
#include <meklib/presentation.h>
#include <meklib/product.h>
#include <meklib/quality.h>
#include <meklib/representation.h>
#include <meklib/tolerances.h>
#include <meklib/topology.h>

#include <gtest/gtest.h>

namespace {

// Turns the offsets of a type into the names of its parts, keeping order and repeats, so that a
// test can compare them as a list. base points to a pointer and is followed once before the type
// can be asked for its name.
std::vector<std::string> names(const std::vector<VeldType::Offset>& offsets) {
    std::vector<std::string> names;
    for (auto& offset : offsets) names.push_back((*offset.base)->name());
    return names;
}

// The test framework builds a new fixture object for each test, so no test sees the objects of
// another; the destructor closes the design. meklib_init runs once, before the first design of the
// suite is made.
class Classes : public testing::Test {
protected:
    static void SetUpTestSuite() { meklib_init(); }
    ~Classes() override { VELD.closeDesign(design); }

    // Places the object in the default section of the design. Tests do not delete what they make;
    // closing the design is the only cleanup.
    template <class X> X* make() { return new (design->dflt_section(), nullptr) X; }

    VeldDesign* design = VELD.newDesign("classes");
};

TEST_F(Classes, EntityStartsWithItsDefaults) {
    auto* curve = make<mek_b_spline_curve>();
    EXPECT_EQ(curve->name(), nullptr);
    EXPECT_EQ(curve->degree(), 0);
    EXPECT_EQ(curve->curve_form(), mek_b_spline_curve_form_unset);
    EXPECT_EQ(curve->closed_curve(), 0);
    EXPECT_FALSE(curve->is_modified());
    EXPECT_EQ(curve->control_points_list()->size(), 0u);

    // A pointer to a base may lie elsewhere within the object, so _address() must give the start
    // of the whole, and classType() the variable of the full class and not that of mek_curve.
    mek_curve* seen_as_curve = curve;
    EXPECT_EQ(&seen_as_curve->classType(), &veldtype_mek_b_spline_curve);
    EXPECT_EQ(seen_as_curve->_address(), curve);
    EXPECT_EQ(dynamic_cast<mek_b_spline_curve*>(seen_as_curve), curve);
}

TEST_F(Classes, TypeDeclaresTheParts) {
    EXPECT_EQ(names(veldtype_mek_address->super_offsets()),
              (std::vector<std::string>{"VeldObject", "VeldStructure", "address"}));
    EXPECT_EQ(veldtype_mek_address->variables().size(), 12u);
    // VeldObject and VeldStructure return for each root, such as group or shape_aspect, because
    // these are separate parts of the object. product_definition_shape has none of its own, since
    // it builds on property_definition, and the type itself comes last.
    EXPECT_EQ(names(veldtype_mek_mated_part_relationship->super_offsets()),
              (std::vector<std::string>{"VeldObject", "VeldStructure", "group", "VeldObject", "VeldStructure",
                                        "group_assignment", "VeldObject", "VeldStructure", "property_definition",
                                        "product_definition_shape", "VeldObject", "VeldStructure",
                                        "product_definition_relationship", "VeldObject", "VeldStructure",
                                        "shape_aspect", "mated_part_relationship"}));

    // Where the type says a part lies, there the language has put it.
    VeldObject* object = veldtype_mek_mated_part_relationship->creator()(design->dflt_section(), nullptr, 0);
    // The object has several VeldObject parts, and dynamic_cast finds the whole from the one
    // handed back. The checks below then compare veld_cast with static_cast, which follows the
    // layout of the compiler; if they differed, a veld_cast would point into the wrong part.
    auto* relationship = dynamic_cast<mek_mated_part_relationship*>(object);
    ASSERT_TRUE(relationship);
    EXPECT_EQ(veld_cast<mek_shape_aspect>(object), static_cast<mek_shape_aspect*>(relationship));
    EXPECT_EQ(veld_cast<mek_property_definition>(object), static_cast<mek_property_definition*>(relationship));
}

TEST_F(Classes, AncestorOnTwoPathsIsOnePart) {
    auto* usage = make<mek_chain_based_geometric_item_specific_usage>();
    // The name is set along one path and read along the other; with two copies of the ancestor the
    // second name would still be null.
    static_cast<mek_geometric_item_specific_usage*>(usage)->name("one");
    EXPECT_STREQ(static_cast<mek_chain_based_item_identified_representation_usage*>(usage)->name(), "one");
}

TEST_F(Classes, CombinationHasTheAttributesOfAll) {
    auto* unit = make<mek_length_unit_and_si_unit>();
    unit->prefix(mek_si_prefix_milli);
    mek_named_unit* as_named = unit;
    EXPECT_EQ(as_named->dimensions(), nullptr);
    // veld_cast goes sideways here, from the named unit to the SI unit within the same object.
    EXPECT_EQ(veld_cast<mek_si_unit>(as_named)->prefix(), mek_si_prefix_milli);
    EXPECT_EQ(veld_cast<mek_si_unit>(as_named)->name(), mek_si_unit_name_unset);
}

TEST_F(Classes, CapitalisedAccessorsKeepTheNameOfTheSchema) {
    auto* interval = make<mek_finite_integer_interval>();
    interval->Min(3);
    EXPECT_TRUE(interval->has_value("min"));
    auto* item = make<mek_classification_item>();
    item->_Class(make<mek_class>());
    EXPECT_TRUE(item->is_Class());
    EXPECT_STREQ(item->getAttribute(nullptr)->name(), "_class");
}

TEST_F(Classes, SelectHoldsOneMember) {
    auto* value = make<mek_measure_value>();
    EXPECT_FALSE(value->is_length_measure());
    value->_length_measure(2.5);
    EXPECT_TRUE(value->is_length_measure());
    EXPECT_EQ(value->_length_measure(), 2.5);
    // Setting the text also ends the length measure. The text lies in a local array, and a
    // different pointer from the getter shows that the select keeps its own copy.
    char text[] = "long";
    value->_descriptive_measure(text);
    EXPECT_FALSE(value->is_length_measure());
    EXPECT_STREQ(value->_descriptive_measure(), "long");
    EXPECT_NE(value->_descriptive_measure(), text);
}

TEST_F(Classes, Aggregates) {
    auto* face = make<mek_triangulated_face>();
    auto* triangle = make<ListOfInteger>()->add(1)->add(2)->add(3);
    // The same triangle added twice counts as two in a list, while the set below takes it once.
    // add returns the aggregate, so calls can be chained.
    EXPECT_EQ(face->triangles()->add(triangle)->add(triangle)->size(), 2u);
    EXPECT_EQ(face->triangles()->last()->get(2), 3);

    auto* patterns = make<SetOfListOfInteger>();
    EXPECT_EQ(patterns->add(triangle)->add(triangle)->size(), 1u);

    auto* modifiers = make<SetOfmek_geometric_tolerance_modifier>();
    // An empty aggregate answers first() with the unset value.
    EXPECT_EQ(modifiers->first(), mek_geometric_tolerance_modifier_unset);
    modifiers->add(mek_geometric_tolerance_modifier_free_state)->add(mek_geometric_tolerance_modifier_free_state);
    EXPECT_EQ(modifiers->size(), 1u);
    EXPECT_EQ(&modifiers->slotType(nullptr, 0), &veldtype_mek_geometric_tolerance_modifier);
}

}  // namespace
