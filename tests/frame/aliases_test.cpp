/*
 * Checks that an entity can go by other names in files. The writing side asks a hook of the domain
 * for the name that fits the protocol of a design, the reading side looks an alias up in the
 * schema, and one alias also changes which attributes are read. The fixture prepares the library
 * before it opens a design, since the tests find domains in the schema and make objects from them.
 * The last test takes aliases through the whole parser.
 */
#include <gtest/gtest.h>
#include <meklib/management.h>
#include <meklib/meklib.h>
#include <meklib/representation.h>
#include <meklib/topology.h>

#include "messages.h"

namespace {

// Each test gets a design of its own, while the schema is shared and is not closed here.
class Aliases : public testing::Test {
protected:
    void SetUp() override {
        meklib_init();
        schema = meklib_schema();
        design = VELD.newDesign("part");
    }
    void TearDown() override {
        // The flag is static and the first test leaves it at 1, so it is put back before another
        // test runs.
        VeldP21Writer::use_short_names = 0;
        VELD.closeDesign(design);
    }
    VeldObject* make(VeldDomain* domain) { return design->pnewInstance(domain, 0); }

    VeldDesign* schema;
    VeldDesign* design;
};

TEST_F(Aliases, AreWhatEachProtocolWrites) {
    // A null name means that the hook offers none for that protocol: applied_document_reference
    // has another name for AP203 but not for AP224.
    const struct {
        const char* entity;
        MeklibSchemaType protocol;
        const char* name;
        const char* short_name;
    } cases[] = {
        {"applied_approval_assignment", meklib_schema_ap203, "cc_design_approval", "CCDSAP"},
        {"applied_approval_assignment", meklib_schema_ap224, "feature_based_pp_approval_assignment", "FBP0"},
        {"applied_approval_assignment", meklib_schema_ap242, nullptr, nullptr},
        {"applied_approval_assignment", meklib_schema_none, nullptr, nullptr},
        {"applied_document_reference", meklib_schema_ap203, "cc_design_specification_reference", "CDS"},
        {"applied_document_reference", meklib_schema_ap224, nullptr, nullptr},
        {"product_context", meklib_schema_ap203, "mechanical_context", "MCHCNT"},
        {"applied_date_assignment", meklib_schema_ap203, nullptr, nullptr},
        {"applied_date_assignment", meklib_schema_ap224, "feature_based_pp_date_assignment", "FBPDA"},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(std::string(c.entity) + " for " + std::to_string(c.protocol));
        VeldDomain* domain = schema->findDomain(c.entity);
        // The hook can be null, as it is for instanced_feature in the next test, so it is checked
        // before it is called.
        ASSERT_TRUE(domain && domain->p21_write_name);
        meklib_put_schema(design, c.protocol);
        // The protocol can be found from an instance or from the design itself. The cast gives
        // both elements of the braces one type, without which the loop does not compile.
        for (VeldObject* object : {make(domain), static_cast<VeldObject*>(design)}) {
            VeldP21Writer::use_short_names = 0;
            EXPECT_STREQ(domain->p21_write_name(domain, object), c.name);
            VeldP21Writer::use_short_names = 1;
            EXPECT_STREQ(domain->p21_write_name(domain, object), c.short_name);
        }
        // Without an object there is no protocol to go by, so the answer is null even in a row
        // that has a name.
        EXPECT_EQ(domain->p21_write_name(domain, nullptr), nullptr);
    }
}

TEST_F(Aliases, AreReadAsTheEntityInAnyCase) {
    // Long and short aliases of different protocols may lead to one entity: ccdsap and FBP0 both
    // mean applied_approval_assignment.
    const char* const cases[][2] = {
        {"cc_design_approval", "applied_approval_assignment"},
        {"CC_DESIGN_APPROVAL", "applied_approval_assignment"},
        {"ccdsap", "applied_approval_assignment"},
        {"FBP0", "applied_approval_assignment"},
        {"DESIGN_CONTEXT", "product_definition_context"},
        {"FEATURE_BASED_PP_ACTION_REQUEST_ASSIGNMENT", "applied_action_request_assignment"},
        {"MACHINING_FEATURE", "instanced_feature"},
        {"advanced_brep_representation", "advanced_brep_shape_representation"},
        {"aeaa", "a3m_equivalence_accuracy_association"},
        {"AEAA", "a3m_equivalence_accuracy_association"},
    };
    for (auto& [alias, entity] : cases) {
        EXPECT_STREQ(schema->aliases()->get(alias), entity) << alias;
        EXPECT_NE(schema->findDomain(entity), nullptr);
    }
    EXPECT_EQ(schema->aliases()->get("no_such_name"), nullptr);
    // MACHINING_FEATURE is read as this entity, but there is no hook that would write it under
    // another name.
    EXPECT_EQ(schema->findDomain("instanced_feature")->p21_write_name, nullptr);
    // A protocol's short name does not replace the entity's own.
    EXPECT_STREQ(schema->findDomain("product_context")->short_name(), "prdcnt");
}

TEST_F(Aliases, CanMeanOneValueLess) {
    VeldDomain* domain = schema->findDomain("advanced_brep_shape_representation");
    ASSERT_TRUE(domain->p21_read_attributes);
    auto names = [&](VeldObject* object, const char* record) {
        // A space follows every name, the last one too, which is why the expected strings end in
        // one.
        std::string names;
        for (VeldAttribute* attribute : *domain->p21_read_attributes(domain, object, record))
            names += std::string(attribute->name()) + ' ';
        return names;
    };
    auto* shape = veld_cast<mek_advanced_brep_shape_representation>(make(domain));
    shape->name("kept");
    for (const char* own_name : {"ADVANCED_BREP_SHAPE_REPRESENTATION", "absr"}) {
        EXPECT_EQ(names(shape, own_name), "name items context_of_items ");
        EXPECT_STREQ(shape->name(), "kept");
    }
    // Asking for the shorter list also empties the name: the record will bring no value for it,
    // and "kept" would otherwise stay.
    EXPECT_EQ(names(shape, "ADVANCED_BREP_REPRESENTATION"), "items context_of_items ");
    EXPECT_STREQ(shape->name(), "");

    auto* manager = MeklibP21AttReadManager::find(domain);
    ASSERT_NE(manager, nullptr);
    // Text that is neither of the entity's own names gets the shorter list, so that list is the
    // fallback and not bound to one alias.
    EXPECT_EQ(domain->p21_read_attributes(domain, shape, "other"), manager->fancy_read());
    // A domain has one manager, found again at the same address.
    EXPECT_EQ(MeklibP21AttReadManager::find(domain), manager);
    EXPECT_EQ(manager->manager_type(), MeklibP21AttReadManager::type());
    EXPECT_EQ(MeklibP21AttReadManager::find(nullptr), nullptr);
}

TEST_F(Aliases, OfRecordsInAFile) {
    // The first two records use the same alias, but only #1 leaves the name out; the alias alone
    // does not settle how many values follow. References also run ahead, as #1 names #9 and #8
    // long before they are defined.
    const std::string file = R"(ISO-10303-21;
HEADER;
FILE_DESCRIPTION((''),'2;1');
FILE_NAME('','',(''),(''),'','','');
FILE_SCHEMA(('CONFIG_CONTROL_DESIGN'));
ENDSEC;
DATA;
#1=ADVANCED_BREP_REPRESENTATION((#9),#8);
#2=ADVANCED_BREP_REPRESENTATION('box',(#9),#8);
#3=ADVANCED_BREP_SHAPE_REPRESENTATION('box',(#9),#8);
#4=absr('box',(#9),#8);
#5=CC_DESIGN_APPROVAL(#7,());
#6=MACHINING_FEATURE('','','','',$,.T.);
#7=APPROVAL($,'');
#8=REPRESENTATION_CONTEXT('','');
#9=REPRESENTATION_ITEM('');
ENDSEC;
END-ISO-10303-21;
)";
    Messages messages;
    VeldDesign* read = VeldP21Parser::read(file.data(), file.size(), "aliases.stp");
    // Neither the aliases nor the value that #1 lacks may cause a message.
    EXPECT_EQ(messages.text(), "");
    ASSERT_NE(read, nullptr);
    // The names of records #1 to #4, so index 0 belongs to #1.
    const char* const names[] = {"", "box", "box", "box"};
    for (unsigned i = 0; i < 4; ++i) {
        SCOPED_TRACE(i + 1);
        auto* shape = veld_cast<mek_advanced_brep_shape_representation>(read->findObject(i + 1));
        ASSERT_NE(shape, nullptr);
        EXPECT_STREQ(shape->name(), names[i]);
        EXPECT_EQ(shape->items()->size(), 1u);
        EXPECT_NE(shape->context_of_items(), nullptr);
    }
    EXPECT_STREQ(read->findObject(5)->classType()->name(), "applied_approval_assignment");
    EXPECT_STREQ(read->findObject(6)->classType()->name(), "instanced_feature");
    VELD.closeDesign(read);
}

}  // namespace
