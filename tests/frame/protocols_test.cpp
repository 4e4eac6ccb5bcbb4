/*
 * Checks how the protocol of a design is told from the schema names in a file header, kept with
 * the design and written out again. A name leads to a context, the context to a protocol, and a
 * design or its section refers to a context. The hook of the parser makes that choice while a file
 * is read and falls back to AP242 if no name is of use. Contexts are shared by the process, so the
 * tests also check that they are reused and that their number stays bounded.
 */
#include <gtest/gtest.h>
#include <meklib/meklib.h>

#include <cstdio>
#include <fstream>
#include <iterator>

#include "../temporary_path.h"
#include "messages.h"

namespace {

// Opens an empty design for each test; the contexts that a test causes to be made are not undone.
class Protocols : public testing::Test {
protected:
    void SetUp() override {
        meklib_init();
        design = VELD.newDesign("part");
    }
    void TearDown() override { VELD.closeDesign(design); }

    VeldDesign* design;
};

// The name a design gets for AP242 if no file has given it another. It is compared exactly, so the
// spaces inside the braces count.
constexpr char ap242_name[] = "AP242_MANAGED_MODEL_BASED_3D_ENGINEERING_MIM_LF { 1 0 10303 442 3 1 4 }";

TEST_F(Protocols, AreToldByTheNamesOfFileHeaders) {
    // What stands in braces does not decide: AUTOMOTIVE_DESIGN means AP214 with 1 0, with 1 2 or
    // with nothing behind it. The word before the braces must be known as a whole, so
    // AUTOMOTIVE_DESIGN_CC2 is AP214 but AUTOMOTIVE_DESIGN_CC is other.
    const struct {
        const char* name;
        MeklibSchemaType protocol;
    } cases[] = {
        {"CONFIG_CONTROL_DESIGN", meklib_schema_ap203},
        {"config_control_design", meklib_schema_ap203},
        {"AP203_CONFIGURATION_CONTROLLED_3D_DESIGN_OF_MECHANICAL_PARTS_AND_ASSEMBLIES_MIM_LF {1 0 10303 403 3 1 4}",
         meklib_schema_ap203e2},
        {"CCD_CLA_GVP_AST_ASD", meklib_schema_ap203e2},
        {"CCD_CLA_GVP_AST { 1 0 }", meklib_schema_ap203e2},
        {"AUTOMOTIVE_DESIGN", meklib_schema_ap214},
        {"AUTOMOTIVE_DESIGN { 1 0 10303 214 1 1 1 1 }", meklib_schema_ap214},
        {"AUTOMOTIVE_DESIGN { 1 2 10303 214 1 1 1 1 }", meklib_schema_ap214},
        {"automotive_design", meklib_schema_ap214},
        {"AUTOMOTIVE_DESIGN_CC2 {1 2 10303 214 -1 1 5 1}", meklib_schema_ap214},
        {"FEATURE_BASED_PROCESS_PLANNING", meklib_schema_ap224},
        {"TECHNICAL_DATA_PACKAGING", meklib_schema_ap232},
        {"INTEGRATED_CNC_SCHEMA", meklib_schema_ap238},
        {"MODEL_BASED_INTEGRATED_MANUFACTURING_SCHEMA", meklib_schema_ap238e2},
        {"PROCESS_PLANNING_SCHEMA", meklib_schema_ap240},
        {"AP242_MANAGED_MODEL_BASED_3D_ENGINEERING_MIM_LF {1 0 10303 442 1 1 4 }", meklib_schema_ap242},
        {"SHAPE_APPEARANCE_LAYERS_GROUPS", meklib_schema_other},
        {"AUTOMOTIVE_DESIGN_CC", meklib_schema_other},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.name);
        VeldAPContext* context = meklib_schema_context(c.name);
        EXPECT_EQ(meklib_get_schema(context), c.protocol);
        // Asking again must give the same context and not a second one with an equal name.
        EXPECT_EQ(meklib_schema_context(c.name), context);
        // The kept name may differ from the one asked for in case only.
        EXPECT_EQ(veld_strcasecmp(context->name(), c.name), 0);
    }
    EXPECT_EQ(meklib_schema_context(""), nullptr);
    // The casts choose between the overload for names and the one for protocols.
    EXPECT_EQ(meklib_schema_context(static_cast<const char*>(nullptr)), nullptr);
    // Many names count as other, so that value alone leads to no context.
    EXPECT_EQ(meklib_schema_context(meklib_schema_other), nullptr);
    EXPECT_EQ(meklib_schema_context(static_cast<MeklibSchemaType>(99)), nullptr);
}

TEST_F(Protocols, OfADesignAndItsSection) {
    // The namespace cannot be worked out from the name: for AP242 the name has 442 3 1 4 in
    // braces, while the namespace ends in 242.1.1.4. Without a protocol the name is that of the
    // merged schema, but the namespace is the one of AP238.
    const struct {
        MeklibSchemaType protocol;
        const char* name;
        const char* space;
    } cases[] = {
        {meklib_schema_none, "step_merged_ap_schema", "urn:oid:1.0.10303.238.1.0.1"},
        {meklib_schema_ap203, "CONFIG_CONTROL_DESIGN", "urn:oid:1.0.10303.203.1.0.1"},
        {meklib_schema_ap203e2,
         "AP203_CONFIGURATION_CONTROLLED_3D_DESIGN_OF_MECHANICAL_PARTS_AND_ASSEMBLIES_MIM_LF { 1 0 10303 203 3 1 4 }",
         "urn:oid:1.0.10303.203.3.1.4"},
        {meklib_schema_ap214, "AUTOMOTIVE_DESIGN { 1 0 10303 214 3 1 1 }", "urn:oid:1.0.10303.214.3.1.1"},
        {meklib_schema_ap224, "FEATURE_BASED_PROCESS_PLANNING", "urn:oid:1.0.10303.224.3.0.1"},
        {meklib_schema_ap232, "TECHNICAL_DATA_PACKAGING", "urn:oid:1.0.10303.232.1.0.1"},
        {meklib_schema_ap238, "INTEGRATED_CNC_SCHEMA", "urn:oid:1.0.10303.238.1.0.1"},
        {meklib_schema_ap238e2, "MODEL_BASED_INTEGRATED_MANUFACTURING_SCHEMA", "urn:oid:1.0.10303.238.2.0.1"},
        {meklib_schema_ap240, "PROCESS_PLANNING_SCHEMA", "urn:oid:1.0.10303.240.1.0.1"},
        {meklib_schema_ap242, ap242_name, "urn:oid:1.0.10303.242.1.1.4"},
    };
    VeldDesignSection* section = design->dflt_section();
    for (auto& c : cases) {
        SCOPED_TRACE(c.name);
        meklib_put_schema(design, c.protocol);
        EXPECT_EQ(meklib_get_schema(design), c.protocol);
        // Nothing has been set on the section yet, so it answers with the protocol of its design.
        EXPECT_EQ(meklib_get_schema(section), c.protocol);
        EXPECT_STREQ(meklib_get_schema_name(design), c.name);
        EXPECT_STREQ(meklib_p28_schema_namespace(design, nullptr), c.space);
    }
    // A name set on the section hides the one of the design, even when the design is asked.
    meklib_put_schema_name(section, "SOMETHING_ELSE");
    EXPECT_EQ(meklib_get_schema(design), meklib_schema_other);
    EXPECT_EQ(meklib_p28_schema_namespace(design, nullptr), nullptr);
    // Clearing the section uncovers AP242 again, which the last row of the loop had put on the
    // design itself.
    meklib_put_schema(section, meklib_schema_none);
    EXPECT_EQ(meklib_get_schema(design), meklib_schema_ap242);
    // An empty name clears the design just as meklib_schema_none clears the section.
    meklib_put_schema_name(design, "");
    EXPECT_EQ(meklib_get_schema(design), meklib_schema_none);

    // The typed null picks the overload for designs. Reading from it gives the values of a design
    // without a protocol, and setting a protocol on it must do nothing.
    VeldDesign* none = nullptr;
    EXPECT_EQ(meklib_get_schema(none), meklib_schema_none);
    EXPECT_STREQ(meklib_get_schema_name(none), "step_merged_ap_schema");
    meklib_put_schema(none, meklib_schema_ap203);
}

TEST_F(Protocols, AreChosenFromAllNamesOfAHeader) {
    // Too long to be taken as a schema name; the last row expects it to be passed over like an
    // empty one.
    const std::string long_name(2000, 'X');
    // The first known name wins, even behind an unknown one. If none is known, the first unknown
    // name is kept in capitals and the protocol is other. If nothing usable is left, AP242 is
    // chosen and a message says so.
    const struct {
        std::vector<const char*> names;
        MeklibSchemaType protocol;
        const char* context;
        const char* message;
    } cases[] = {
        {{}, meklib_schema_ap242, ap242_name, "No schema declared in header, reading as AP242"},
        {{"CONFIG_CONTROL_DESIGN"}, meklib_schema_ap203, "CONFIG_CONTROL_DESIGN", ""},
        {{"Unheard_Of", "AUTOMOTIVE_DESIGN { 1 0 10303 214 3 1 1 }"},
         meklib_schema_ap214,
         "AUTOMOTIVE_DESIGN { 1 0 10303 214 3 1 1 }",
         ""},
        {{"AUTOMOTIVE_DESIGN { 1 0 10303 214 3 1 1 }", "PROCESS_PLANNING_SCHEMA"},
         meklib_schema_ap214,
         "AUTOMOTIVE_DESIGN { 1 0 10303 214 3 1 1 }",
         ""},
        {{"First_Unheard_Of", "Second_Unheard_Of"}, meklib_schema_other, "FIRST_UNHEARD_OF", ""},
        {{"", nullptr}, meklib_schema_ap242, ap242_name, "No recognizable schema in header, reading as AP242"},
        {{long_name.c_str()}, meklib_schema_ap242, ap242_name, "No recognizable schema in header, reading as AP242"},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.names.empty() ? "none" : c.names[0] ? c.names[0] : "null");
        ListOfString names;
        for (const char* name : c.names) names.add(name);
        Messages messages;
        // The result is 0 even in the rows with a message, as falling back to AP242 is no failure.
        // The design is the same in each round, so each choice has to replace the one before.
        EXPECT_EQ(VeldP21Parser::set_schemas_fn(design, &names), 0u);
        EXPECT_EQ(meklib_get_schema(design), c.protocol);
        EXPECT_STREQ(meklib_get_schema_name(design), c.context);
        EXPECT_EQ(messages.text(), c.message);
    }
    // Seven calls on one design leave a single entry, so the dictionary is not added again each
    // time.
    EXPECT_EQ(design->schemas(), std::vector<VeldDesign*>{meklib_schema()});
}

TEST_F(Protocols, WhatIsSaidOfThemIsInTheReport) {
    // Sends a warning of its own and then leaves the choice to the usual function.
    VeldP21Parser::set_schemas_fn = [](VeldDesign* read, ListOfString* names) {
        veld_send({VeldSeverity::warning, "An old edition", read->design_name(), 0, 0});
        return meklib_p21_set_schemas(read, names);
    };
    Messages messages;
    VeldP21Report report;
    // The header is empty, so the usual function adds its own message to the warning.
    const std::string file = "ISO-10303-21;HEADER;ENDSEC;DATA;ENDSEC;END-ISO-10303-21;";
    VELD.closeDesign(VeldP21Parser::read(file.data(), file.size(), "file", &report));
    // The hook is shared by the process, and later reads rely on the usual function.
    VeldP21Parser::set_schemas_fn = meklib_p21_set_schemas;
    // The texts are joined with nothing between them, which is why the two sentences run together.
    EXPECT_EQ(messages.text(), "An old editionNo schema declared in header, reading as AP242");
    // The warning from the hook counts as one, and the fallback to AP242 counts as the error.
    EXPECT_EQ(report.warnings, 1u);
    EXPECT_EQ(report.errors, 1u);
}

TEST_F(Protocols, KeepTheNamesThatFilesHaveForThem) {
    constexpr char first_edition[] = "AP242_MANAGED_MODEL_BASED_3D_ENGINEERING_MIM_LF { 1 0 10303 442 1 1 4 }";
    ListOfString names;
    names.add(first_edition);
    EXPECT_EQ(meklib_p21_set_schemas(design, &names), 0u);
    // The design has this protocol already, so putting it again must not swap the name from the
    // file for the default one.
    meklib_put_schema(design, meklib_schema_ap242);
    EXPECT_STREQ(meklib_get_schema_name(design), first_edition);
    meklib_put_schema(design->dflt_section(), meklib_schema_ap242);
    EXPECT_STREQ(meklib_get_schema_name(design), first_edition);
    // Clears the section first, or its AP242 would hide what is put on the design next.
    meklib_put_schema(design->dflt_section(), meklib_schema_none);
    // Going to another protocol and back is what loses the name from the file: afterwards AP242
    // comes with its default name.
    meklib_put_schema(design, meklib_schema_ap203);
    meklib_put_schema(design, meklib_schema_ap242);
    EXPECT_STREQ(meklib_get_schema_name(design), ap242_name);
}

TEST_F(Protocols, AreNamedInFiles) {
    VeldDesign* other = VELD.newDesign("other");
    // The name handed over is step_merged_ap_schema, and setting that one means no protocol
    // instead of other.
    meklib_put_schema_name(design, meklib_get_schema_name(other));  // which has none
    VELD.closeDesign(other);
    EXPECT_EQ(meklib_get_schema(design), meklib_schema_none);
    // A design without a protocol is written as AP242; the name of the merged schema does not get
    // into the file.
    const struct {
        MeklibSchemaType protocol;
        const char* line;
    } cases[] = {
        {meklib_schema_none,
         "FILE_SCHEMA(('AP242_MANAGED_MODEL_BASED_3D_ENGINEERING_MIM_LF { 1 0 10303 442 3 1 4 }'));"},
        {meklib_schema_ap203, "FILE_SCHEMA(('CONFIG_CONTROL_DESIGN'));"},
    };
    design->pnewInstance(meklib_schema()->findDomain("representation_item"), 0);
    const std::string path = temporary_path("protocols_test").string();
    for (auto& c : cases) {
        if (c.protocol) meklib_put_schema(design, c.protocol);
        ASSERT_TRUE(VeldP21Writer::write(design, path.c_str()));
        std::ifstream file(path);
        std::string text(std::istreambuf_iterator<char>(file), {});
        EXPECT_NE(text.find(c.line), std::string::npos) << text;
    }
    std::remove(path.c_str());
}

// The last test here: after it the process keeps no more of them.
TEST_F(Protocols, OfFilesOutliveTheirDesignsButDoNotFillTheProcess) {
    // Returns the name after its design has been closed, so the comparisons below read text that
    // must live longer than the design.
    auto name_of_file = [](const std::string& name, MeklibSchemaType protocol) {
        ListOfString names;
        names.add(name.c_str());
        VeldDesign* read = VELD.newDesign("read");
        EXPECT_EQ(meklib_p21_set_schemas(read, &names), 0u);
        const char* found = meklib_get_schema_name(read);
        EXPECT_EQ(meklib_get_schema(read), protocol);
        VELD.closeDesign(read);
        return found;
    };
    // If these readings were kept, they would use up the room that the names below need.
    for (int i = 0; i < 1000; ++i) name_of_file("step_merged_ap_schema", meklib_schema_none);  // of which none is kept
    // An unknown name is still kept at this point, in capitals and with its braces.
    EXPECT_STREQ(name_of_file("Unheard_Of { 1 }", meklib_schema_other), "UNHEARD_OF { 1 }");
    const char* found = nullptr;
    // The 2000 names all differ. Number 100 finds room and is kept; by number 1999 there is none
    // left, and the design gets the default name of AP214, which is still the right protocol.
    for (int i = 0; i < 2000; ++i)
        found = name_of_file("AUTOMOTIVE_DESIGN { " + std::to_string(i) + " }", meklib_schema_ap214);
    EXPECT_STREQ(found, "AUTOMOTIVE_DESIGN { 1 0 10303 214 3 1 1 }");
    EXPECT_NE(VeldAPContext::find("AUTOMOTIVE_DESIGN { 100 }"), nullptr);
    EXPECT_EQ(VeldAPContext::find("AUTOMOTIVE_DESIGN { 1999 }"), nullptr);
    // Once the room is used up, an unknown name has no default to fall back on, unlike AP214, so
    // the design ends up with no protocol at all.
    EXPECT_STREQ(name_of_file("Unheard_Of { 2 }", meklib_schema_none), "step_merged_ap_schema");
}

}  // namespace
