/*
 * Checks the life of the schema dictionary: it is built once, can be asked for by many threads at
 * the same moment, comes with two companion designs and is refused when a part of it is wrong. The
 * dictionaries belong to the process and not to a test. The last test closes and replaces them,
 * and therefore has them built again before it ends.
 */
#include <gtest/gtest.h>
#include <meklib/meklib.h>

#include <atomic>
#include <map>
#include <thread>

#include "messages.h"

namespace {

// The kinds of objects in a dictionary, and how many there are of each.
std::map<std::string, int> population(VeldDesign* dictionary) {
    std::map<std::string, int> count;
    // With null as the second argument the walk is not bound to one kind of object. A name met for
    // the first time starts at 0 in the map and is then counted.
    for (VeldWalk walk(dictionary, nullptr); walk.next();) ++count[walk.type()->name()];
    return count;
}

// Notes addresses and the number of aliases after the first start, then starts the library again.
// Nothing may move, grow or be reported.
TEST(Dictionary, IsBuiltOnce) {
    Messages messages;
    meklib_init();
    VeldDesign* schema = meklib_schema();
    ASSERT_NE(schema, nullptr);
    EXPECT_EQ(VELD.findDesign("step_merged_ap_schema"), schema);
    std::vector<VeldAPContext*> contexts;
    // Protocol 1 goes to index 0 and protocol 9 to index 8, hence the "protocol - 1" further down.
    for (int protocol = 1; protocol <= 9; ++protocol) contexts.push_back(VeldAPContext::find(protocol));
    unsigned aliases = schema->aliases()->size();

    meklib_init();
    meklib_create_builtin_schemas();
    EXPECT_EQ(meklib_schema(), schema);
    EXPECT_EQ(schema->aliases()->size(), aliases);
    for (int protocol = 1; protocol <= 9; ++protocol) {
        ASSERT_NE(contexts[protocol - 1], nullptr);
        EXPECT_EQ(VeldAPContext::find(protocol), contexts[protocol - 1]);
    }
    EXPECT_EQ(VeldP21Parser::set_schemas_fn, meklib_p21_set_schemas);
    EXPECT_EQ(messages.text(), "");
}

// In a process of its own, as ctest runs it, nothing of the library has been used before.
TEST(Dictionary, IsThereForThreadsThatBeginAtOnce) {
    std::atomic<unsigned> ready{0}, attributes{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            // Each thread counts itself in and yields until all 8 have done so, which brings their
            // first calls into the library as close together as possible.
            for (++ready; ready < 8;) std::this_thread::yield();
            meklib_init();
            for (VeldType* type : VeldType::all())
                for (VeldAttribute* attribute : *type->acquireDomain()->typeAttributes()) attributes += !!attribute;
        });
    for (std::thread& thread : threads) thread.join();
    // Counted again by one thread after the joins. If all 8 threads saw whole domains, their
    // shared total is 8 times this sum; a thread that met a half-built domain would make it fall
    // short.
    unsigned expected = 0;
    for (VeldType* type : VeldType::all()) expected += type->domain()->typeAttributes()->size();
    EXPECT_EQ(attributes, 8 * expected);
}

// The maps are compared whole, so a new kind of object fails the test just as a changed count
// does.
TEST(Dictionary, HasCompanions) {
    meklib_init();
    using Population = std::map<std::string, int>;
    EXPECT_EQ(population(VELD.findDesign("lintel_extensions")),
              (Population{{"VeldDomain", 127}, {"VeldAttribute", 131}}));
    EXPECT_EQ(population(VELD.findDesign("header_section_schema")),
              (Population{{"VeldDomain", 6}, {"VeldAttribute", 17}}));
}

TEST(Dictionary, TellsWhatClassesDoNot) {
    VeldDesign* schema = meklib_schema();
    ASSERT_NE(schema, nullptr);
    EXPECT_TRUE(schema->findDomain("geometric_tolerance")->type()->is_abstract());
    EXPECT_FALSE(schema->findDomain("position_tolerance")->type()->is_abstract());
    EXPECT_TRUE(schema->findDomain("cartesian_transformation_operator")->type()->field("scale")->optional);
    EXPECT_FALSE(schema->findDomain("circle")->type()->field("radius")->optional);
    // The same attribute differs by entity: oriented_edge declares edge_start anew, while
    // edge_curve takes it as it is.
    EXPECT_TRUE(schema->findDomain("oriented_edge")->type()->field("edge_start")->redeclared);
    EXPECT_FALSE(schema->findDomain("edge_curve")->type()->field("edge_start")->redeclared);
    EXPECT_STREQ(schema->findDomain("representation_item")->short_name(), "rpritm");
    // The list is found by its object name inside the dictionary and has to be cast, since the
    // lookup is not bound to one class.
    auto* priority = veld_cast<ListOfVeldDomain>(schema->findObject("_____VELD_FIT_PRIORITY"));
    ASSERT_NE(priority, nullptr);
    EXPECT_TRUE(priority->contains(schema->findDomain("position_tolerance")));
}

// Leaves none of the three names taken, so that the next call of meklib_schema() has to build the
// dictionaries again.
void close_dictionaries() {
    for (const char* name : {"step_merged_ap_schema", "header_section_schema", "lintel_extensions"})
        VELD.closeDesign(VELD.findDesign(name));
}

TEST(Dictionary, ThatIsNotWholeIsNotUsed) {
    meklib_init();
    VeldDesign* design = VELD.newDesign("part");
    ListOfString names;
    names.add("AUTOMOTIVE_DESIGN");
    // Something else stands in the place of what the dictionary is built on.
    for (const char* name : {"lintel_extensions", "step_merged_ap_schema"}) {
        SCOPED_TRACE(name);
        close_dictionaries();
        // An empty design takes the name, so a lookup by name succeeds but finds none of the
        // expected content.
        VELD.newDesign(name);
        // Collected anew in each round, so the message has to come for both names.
        Messages messages;
        EXPECT_EQ(meklib_schema(), nullptr);
        EXPECT_TRUE(messages.hold("Can not find STEP merged compiled schema."));
        // A refusal gives 3, where success gives 0 below, and leaves the design without schemas
        // and without a protocol.
        EXPECT_EQ(meklib_p21_set_schemas(design, &names), 3u);
        EXPECT_TRUE(design->schemas().empty());
        EXPECT_EQ(meklib_get_schema(design), meklib_schema_none);
    }
    // With the empty designs gone the dictionary is built after all, and the design that was
    // refused is accepted.
    close_dictionaries();
    EXPECT_NE(meklib_schema(), nullptr);
    EXPECT_EQ(meklib_p21_set_schemas(design, &names), 0u);
    VELD.closeDesign(design);
}

}  // namespace
