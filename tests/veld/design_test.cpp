/*
 * Exercises designs as containers: how they are found, closed, given schemas and protocol
 * contexts, and how they look up their objects by name or number. A design made with newDesign is
 * closed by the test that made it. Diagnostics go through a callback that a Messages object
 * installs for its own lifetime, so a test can count them. Some tests use the shapes schema;
 * others build a small dictionary by hand, putting names, supertypes and attributes in place
 * before they call activate().
 */
#include "shapes.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// Collects what is reported while it lives.
class Messages {
public:
    Messages() {
        // The lambda holds a pointer to this object, so the destructor has to unregister it;
        // otherwise a later message would write into a dead vector. The text is copied, so it can
        // be read after the callback returns.
        veld_on_message([this](const VeldMessage& message) { texts.emplace_back(message.text); });
    }
    ~Messages() { veld_on_message(nullptr); }
    std::vector<std::string> texts;
};

TEST(Designs, AreFoundInMemoryOnly) {
    Messages messages;
    VeldDesign* design = VELD.newDesign("found", nullptr);
    EXPECT_EQ(VELD.findDesignInWorkspace("found"), design);
    EXPECT_EQ(VELD.findDesign("found"), design);
    EXPECT_TRUE(messages.texts.empty());
    VELD.closeDesign(design);
    EXPECT_EQ(VELD.findDesign("found"), nullptr);
    // The two successful lookups reported nothing, so the count of 1 belongs to the failed one.
    ASSERT_EQ(messages.texts.size(), 1u);
    EXPECT_NE(messages.texts[0].find("found"), std::string::npos);

    // The entry belongs to veld_ec(), not to this test, so it is enabled again by hand below; left
    // disabled, it would silence later lookups too. While it is disabled the lookup still returns
    // null, but the count stays at 1.
    VeldErrorEntry* entry = veld_ec()->find_error(veld_error_design_not_found);
    veld_error_disable(entry);
    EXPECT_EQ(VELD.findDesign("found"), nullptr);
    EXPECT_EQ(messages.texts.size(), 1u);
    entry->enabled = true;
    EXPECT_EQ(veld_ec()->find_error(1), nullptr);
    VELD.error("%d of %s", 3, "four");
    EXPECT_EQ(messages.texts.back(), "3 of four");
}

TEST(Designs, HaveAProtocolContextThatSectionsCanReplace) {
    VeldDesign* design = VELD.newDesign("contexts");
    VeldDesignSection* section = design->dflt_section();
    EXPECT_EQ(section->ap_context(), nullptr);
    static int number = 4711;  // contexts stay: each repetition has its own
    // Incrementing inside the expression keeps name and number in step: the first run gives "Some
    // Schema { 4712 }" and 4712 for both contexts.
    const std::string name = "Some Schema { " + std::to_string(++number) + " }";
    auto* first = new VeldAPContext(name.c_str(), number);
    auto* second = new VeldAPContext("other", number);
    design->own_ap_context(first);
    // A section without a context of its own answers with that of its design; once it owns one,
    // its own takes precedence.
    EXPECT_EQ(section->ap_context(), first);
    section->own_ap_context(second);
    EXPECT_EQ(section->ap_context(), second);
    // Both contexts carry this number, and the one made first is returned.
    EXPECT_EQ(VeldAPContext::find(number), first);
    // "Some Schema" has 11 characters, so substr(11) keeps the part in braces and only the case
    // differs. Without that part the name does not match.
    EXPECT_EQ(VeldAPContext::find(("SOME SCHEMA" + name.substr(11)).c_str()), first);
    EXPECT_EQ(VeldAPContext::find("some schema"), nullptr);
    VELD.closeDesign(design);
}

TEST(Designs, BindTheirDictionaryToTheClasses) {
    VeldDesign* schema = shp_schema();
    EXPECT_TRUE(schema->is_schema());
    VeldDomain* circle = schema->findDomain("Circle");
    ASSERT_NE(circle, nullptr);
    EXPECT_EQ(circle->type(), veldtype_shp_circle.raw());
    EXPECT_EQ(veldtype_shp_circle->domain(), circle);
    EXPECT_STREQ(circle->short_name(), "crcl");
    // Aliases match without regard to case but only in full: "crc" is a mere beginning of "crcl"
    // and finds nothing.
    EXPECT_STREQ(schema->aliases()->get("CRCL"), "circle");
    EXPECT_EQ(schema->aliases()->get("crc"), nullptr);

    std::vector<std::string> names;
    for (VeldAttribute* attribute : *circle->typeAttributes()) names.emplace_back(attribute->name());
    // Inherited attributes come before the circle's own, and a redeclared one such as closed is
    // listed once, at its inherited place.
    EXPECT_EQ(names, (std::vector<std::string>{"name", "colour", "closed", "centre", "radius", "scale", "size_given"}));
    EXPECT_EQ(circle->typeAttributes()->get(5)->variable(), 2u);
}

TEST(Designs, KeepTheirSchemaUntilTheyAreClosed) {
    VeldDesign* schema = VELD.newDesign("kept");
    auto* domain = new (schema->dflt_section(), nullptr) VeldDomain;
    domain->putString("thing", "name", 0);
    schema->addName("thing", domain);
    VeldDesign* user = VELD.newDesign("user");
    user->addSchema(schema);
    user->addSchema(schema);
    // The user design still refers to the schema, so closing only takes it out of the workspace;
    // its domain must stay readable through user->schemas(). The second close uses the same
    // pointer while that reference lasts.
    VELD.closeDesign(schema);
    VELD.closeDesign(schema);  // does nothing
    EXPECT_EQ(VELD.findDesignInWorkspace("kept"), nullptr);
    EXPECT_STREQ(user->schemas().front()->findDomain("thing")->name(), "thing");
    VELD.closeDesign(user);
}

TEST(Designs, ReportADictionaryThatDoesNotFitTheClasses) {
    Messages messages;
    VeldDesign* other = VELD.newDesign("shapes");  // a second schema of that name, with one domain, misspelt
    auto* domain = new (other->dflt_section(), nullptr) VeldDomain;
    domain->putString("cirkle", "name", 0);
    // Both lists are present but empty, so the domain has no supertypes and no attributes, and the
    // one message expected is about its name.
    domain->putObject(new (other->dflt_section(), nullptr) ListOfVeldDomain, "listOfSuper", 0);
    domain->putObject(new (other->dflt_section(), nullptr) ListOfVeldAttribute, "listOfAttribute", 0);
    other->addName("cirkle", domain);
    other->activate();
    EXPECT_FALSE(other->is_schema());
    ASSERT_EQ(messages.texts.size(), 1u);
    EXPECT_NE(messages.texts[0].find("cirkle"), std::string::npos);
    VELD.closeDesign(other);
}

TEST(Designs, HoldRecordsOfDomainsWithoutAClass) {
    VeldDesign* schema = VELD.newDesign("notes");
    auto* section = schema->dflt_section();
    auto* note = new (section, nullptr) VeldDomain;
    auto* attributes = new (section, nullptr) ListOfVeldAttribute;
    auto attribute = [&](const char* name, VeldDomain* domain) {
        auto* made = new (section, nullptr) VeldAttribute;
        EXPECT_TRUE(made->putString(name, "name", 0));
        EXPECT_TRUE(made->putObject(domain, "domain", 0));
        attributes->add(made);
    };
    attribute("text", veldtype_VeldSTR->acquireDomain());
    attribute("lines", veldtype_ListOfString->acquireDomain());
    // The note is the domain of its own attribute. That works because the object exists already,
    // although its name and lists are put in further down.
    attribute("answer", note);
    auto* supers = new (section, nullptr) ListOfVeldDomain;
    supers->add(veldtype_VeldStructure->acquireDomain());
    note->putString("note", "name", 0);
    note->putObject(supers, "listOfSuper", 0);
    note->putObject(attributes, "listOfAttribute", 0);
    schema->addName("note", note);
    schema->activate();
    EXPECT_TRUE(schema->is_schema());

    VeldDesign* design = VELD.newDesign("user");
    // No C++ class stands behind these objects, so their values are reached by attribute name
    // only, and the domain decides what each attribute accepts: a note for answer, but not a
    // design.
    VeldObject* first = design->pnewInstance(schema->findDomain("note"), 0);
    VeldObject* second = design->pnewInstance(schema->findDomain("note"), 0);
    ASSERT_NE(second, nullptr);
    EXPECT_STREQ(first->classType()->name(), "note");
    EXPECT_FALSE(first->has_value("text"));
    EXPECT_TRUE(first->putString("hello", "text", 0));
    EXPECT_STREQ(first->getString("text"), "hello");
    EXPECT_TRUE(first->putObject(second, "answer", 0));
    EXPECT_EQ(first->getObject("answer"), second);
    EXPECT_FALSE(first->putObject(design, "answer", 0));
    auto* lines = new (design->dflt_section(), nullptr) ListOfString;
    EXPECT_TRUE(first->putObject(lines, "lines", 0));
    EXPECT_EQ(first->getObject("lines"), static_cast<VeldObject*>(lines));
    VELD.closeDesign(design);
    VELD.closeDesign(schema);
}

TEST(Designs, FindObjectsByNameAndNumber) {
    VeldDesign* design = VELD.newDesign("numbers");
    auto* point = new (design->dflt_section(), nullptr) shp_point;
    point->oid(4097);
    design->addName("origin", point);
    EXPECT_EQ(design->findObject("origin"), static_cast<VeldObject*>(point));
    EXPECT_EQ(design->findObject(4097), static_cast<VeldObject*>(point));
    EXPECT_EQ(design->findObject("Origin"), nullptr);
    auto* list = new (design->dflt_section(), nullptr) ListOfDouble;
    list->oid(4098);
    EXPECT_EQ(design->findObject(4098), static_cast<VeldObject*>(list));
    auto* second = new (design->dflt_section(), nullptr) shp_point;
    second->oid(4097);
    // For a moment two points had 4097. When the later one moves on to 1, the entry of the first
    // must survive.
    second->oid(1);
    EXPECT_EQ(design->findObject(4097), static_cast<VeldObject*>(point)) << "which still has it";
    veld_delete(point);
    EXPECT_EQ(design->findObject("origin"), nullptr);
    EXPECT_EQ(design->findObject(4097), nullptr);
    VELD.closeDesign(design);

    static unsigned char repetition = 0;  // prefixes stay too
    VeldOIDPrefix prefix{{1, 2, ++repetition}, 0};
    EXPECT_EQ(VELD.design_index()->findPrefix(&prefix), nullptr);
    const VeldOIDPrefix* known = VELD.design_index()->addPrefix(&prefix);
    ASSERT_NE(known, nullptr);
    EXPECT_EQ(VELD.design_index()->findPrefix(&prefix), known);
    // The low 12 bits are clear, so the base is a multiple of 4096.
    EXPECT_EQ(known->base & 4095, 0u);
}

// Whoever asks, and whenever: of two objects with one number the first made has it.
TEST(Designs, HaveOneRuleForANumberGivenTwice) {
    for (bool asked_before : {false, true}) {
        VeldDesign* design = VELD.newDesign("numbers");
        VeldObject* points[3];
        for (auto*& point : points) point = new (design->dflt_section(), nullptr) shp_point;
        // The early lookup happens in one of the two rounds, before any number is given. All
        // results below must be the same in both.
        if (asked_before) design->findObject(1);
        // points[0] gets its number last but was made first, so it wins. As it moves to 2 and
        // points[1] is deleted, number 1 passes to points[1] and then to points[2].
        for (int i : {1, 2, 0}) points[i]->p21_id(1);
        EXPECT_EQ(design->findObject(1), points[0]);
        points[0]->p21_id(2);
        EXPECT_EQ(design->findObject(1), points[1]);
        EXPECT_EQ(design->findObject(2), points[0]);
        veld_delete(points[1]);
        EXPECT_EQ(design->findObject(1), points[2]);
        // The replacement sits at index 1 but is now the youngest of the three. After the five
        // changes below all of them have 7, and points[0] is still the oldest.
        points[1] = new (design->dflt_section(), nullptr) shp_point;
        for (auto [i, number] : {std::pair(2, 7), {1, 7}, {2, 8}, {0, 7}, {2, 7}}) points[i]->p21_id(number);
        EXPECT_EQ(design->findObject(7), points[0]);
        // 2^32 + 1 cut to 32 bits would be 1, so a lookup by oid() could hit the wrong object.
        points[0]->p21_id((std::uint64_t{1} << 32) + 1);
        EXPECT_EQ(design->findObject(points[0]->oid()), nullptr) << "and not #1";
        VELD.closeDesign(design);
    }
}

// Takes minutes if each of them looks through the design.
TEST(Designs, FindObjectsWhileNumbersChange) {
    constexpr unsigned count = 200000;
    VeldDesign* design = VELD.newDesign("numbers");
    std::vector<VeldObject*> points(count + 1);
    for (unsigned i = 1; i <= count; ++i) {
        points[i] = new (design->dflt_section(), nullptr) shp_point;
        points[i]->p21_id(i);
    }
    // Each round deletes an odd-numbered point and hands its number to the next one: point 1 goes,
    // point 2 becomes 1, and 2 is free. As count is even, i + 1 stays within the vector. That
    // makes 300000 lookups between changes.
    for (unsigned i = 1; i < count; i += 2) {
        veld_delete(points[i]);
        ASSERT_EQ(design->findObject(i), nullptr);
        points[i + 1]->p21_id(i);
        ASSERT_EQ(design->findObject(i + 1), nullptr);
        ASSERT_EQ(design->findObject(i), points[i + 1]);
    }
    VELD.closeDesign(design);
}

TEST(Texts, AreComparedAndPutTogether) {
    VeldStringObject text("write ");
    text.cat("AP203 ").cat("item");
    EXPECT_STREQ(text, "write AP203 item");
    EXPECT_STREQ(veld_strtoupper(text.stop_sharing()), "WRITE AP203 ITEM");
    // Null stays null and does not turn into an empty text.
    EXPECT_EQ(VeldStringObject(nullptr).text(), nullptr);
    EXPECT_EQ(veld_strcasecmp("abC", "ABc"), 0);
    EXPECT_LT(veld_strcasecmp("ab", "abc"), 0);

    // What follows the brace, the case and blanks around the name do not count. The name itself
    // must match in full, so a suffix or an empty name makes a difference.
    const struct {
        const char *a, *b;
        bool same;
    } names[] = {
        {"AUTOMOTIVE_DESIGN { 1 0 10303 214 1 1 1 1 }", "AUTOMOTIVE_DESIGN { 1 0 10303 214 3 1 1 }", true},
        {"automotive_design", "AUTOMOTIVE_DESIGN { 1 0 10303 214 3 1 1 }", true},
        {" AUTOMOTIVE_DESIGN{", "AUTOMOTIVE_DESIGN", true},
        {"AUTOMOTIVE_DESIGN_CC2", "AUTOMOTIVE_DESIGN { 1 }", false},
        {"", "AUTOMOTIVE_DESIGN", false},
    };
    for (auto& name : names) EXPECT_EQ(veld_p21_schema_name_cmp(name.a, name.b) == 0, name.same) << name.a;
}

TEST(Designs, CanNotBeWrittenWithoutASchema) {
    Messages messages;
    VeldDesign* design = VELD.newDesign("new", nullptr);
    std::string path = ::testing::TempDir() + "without_schema.stp";
    VeldP21Report report;
    EXPECT_FALSE(VeldP21Writer::write(design, path.c_str(), &report));
    EXPECT_TRUE(report.lossy);
    ASSERT_EQ(messages.texts.size(), 1u);
    EXPECT_NE(messages.texts[0].find("no schema"), std::string::npos);
    // Mode "rb" does not create a file, so null shows that the refused write left none behind.
    EXPECT_EQ(std::fopen(path.c_str(), "rb"), nullptr);
    VELD.closeDesign(design);
}

}  // namespace
