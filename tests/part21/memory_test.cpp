// What happens when the system gives no more memory.
#include "exchange.h"

#include <meklib/geometry.h>
#include <meklib/presentation.h>

#include <cstdlib>
#include <limits>
#include <new>

namespace {

// The largest int stands for "no limit": as a value of granted it switches the counting in
// operator new off, and as a number of refusals it means every request from there on.
constexpr int all = std::numeric_limits<int>::max();

// Requests that are still granted, and those that are refused after them.
thread_local int granted = all, refused = 0;

// Limits the memory of this thread until the end of a scope. The destructor sets granted to all,
// not to what it was before, so these must not be nested; refused may keep its value, as it isn't
// looked at while granted is all.
struct Shortage {
    Shortage(int grants, int refusals) { granted = grants, refused = refusals; }
    ~Shortage() { granted = all; }
};

}  // namespace

void* operator new(std::size_t size) {
    // With 2 grants and 1 refusal, granted goes 1, 0, -1: the third request throws, and the fourth
    // passes because refused is 0 by then. Below zero, granted tells the tests that the limit was
    // passed.
    if (granted != all && --granted < 0 && refused > 0) {
        --refused;
        throw std::bad_alloc();
    }
    // malloc may answer null for 0 bytes, which would look like missing memory here.
    if (void* memory = std::malloc(size ? size : 1)) return memory;
    throw std::bad_alloc();
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {  // a sanitizer's own would not come here
    try {
        // Goes through the counting operator, so that these requests are refused too; the
        // exception must end here, as the function is noexcept.
        return operator new(size);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}
// Where they are inlined, GCC warns of memory that new gave and free takes.
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

// Raises grants from 0 until a run stays within them, so that each request of the reader, then of
// the writer, gets its turn as the first to be refused.
TEST_F(Exchange, MissingMemoryEndsInAMessage) {
    const std::string text = file(
        "#1=(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.));\n#2=MEASURE_WITH_UNIT(LENGTH_MEASURE(2.),#1);\n"
        "#3=NO_SUCH('a',#2);\n#4=GEOMETRIC_SET('',(#5,#6));\n#5=CARTESIAN_POINT('',(1.));\n#5=DIRECTION('a'");
    const std::string path = folder / "part.stp";
    int messages = 0;
    veld_on_message([&messages](const VeldMessage& message) { messages += message.severity == VeldSeverity::error; });
    design = VeldP21Parser::read(text.data(), text.size(), "test.stp");
    // The text has errors of its own. A design that is read in spite of a shortage must report at
    // least as many, and a null one at least one.
    const int usual = messages;
    // One request is refused, or all from there on.
    for (int refusals : {1, all}) {
        bool enough = false;
        for (int grants = 0; !enough; ++grants) {
            messages = 0;
            VeldDesign* read;
            {
                // The inner block ends the shortage before the assertions, which may need memory
                // themselves. granted has to be read inside it, since the destructor resets it.
                Shortage shortage(grants, refusals);
                read = VeldP21Parser::read(text.data(), text.size(), "test.stp");
                enough = granted >= 0;
            }
            ASSERT_GE(messages, read ? usual : 1) << grants;
            ASSERT_TRUE(read || !enough);
            VELD.closeDesign(read);
        }
        enough = false;
        for (int grants = 0; !enough; ++grants) {
            messages = 0;
            // The folder must be empty before each attempt, as the last assertion takes anything
            // in it, even a half-made file, for a trace of a failed one.
            std::filesystem::remove(path);
            bool written;
            {
                Shortage shortage(grants, refusals);
                written = VeldP21Writer::write(design, path.c_str(), &report);
                enough = granted >= 0;
            }
            ASSERT_TRUE(written ? !report.lossy : messages > 0 && report.lossy) << grants;
            ASSERT_TRUE(written || !enough);
            ASSERT_EQ(std::filesystem::is_empty(folder), !written);
        }
    }
}

TEST_F(Exchange, DeletingTakesNoMemory) {
    read(
        file("#1=(DIRECTION()LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.));\n#2=NO_SUCH('a',#1);\n"
             "#3=CARTESIAN_POINT('',(0.,7));\n#4=EDGE_LOOP('',(#1,#2,#9));\n#1099511627776=DIRECTION('',$);"));
    std::vector<VeldObject*> objects;
    for (auto* item : veld_instances<VeldStructure>(design)) objects.push_back(item);
    // The text gives the number 3 to a record of its own as well. The search must answer the
    // object that got it here, and nothing once all are deleted.
    objects[0]->p21_id(3);
    EXPECT_EQ(design->findObject(3), objects[0]);
    Shortage shortage(0, all);
    for (VeldObject* object : objects) veld_delete(object);
    EXPECT_EQ(design->findObject(3), nullptr);
    // A single request would have made it -1, even one whose failure the library had caught.
    EXPECT_GE(granted, 0);
}

TEST_F(Exchange, TextsLeaveListsWithoutMemory) {
    ListOfString texts;
    texts.add("a")->add("b")->add("c");
    EXPECT_STREQ(*texts.begin(), "a") << "now an iterator may stand there";
    // Taken before the list gives these two up: put replaces the text at 0 and removeValue takes
    // out "b", which leaves "d" and "c".
    char *a = texts.get(0), *b = texts.get(1);
    {
        Shortage shortage(0, all);
        texts.put("d", 0);
        texts.removeValue("b");
    }
    EXPECT_EQ(texts.size(), 2u);
    EXPECT_STREQ(texts.first(), "d");
    for (char* text : {a, b}) std::free(text);  // the list could not remember them
}

TEST_F(Exchange, SetsDoTheSameWithoutMemory) {
    constexpr unsigned count = 1100;
    design = VELD.newDesign("short");
    // Two for each select: points[i] is its first value, and points[count + i] replaces it where i
    // is even.
    std::vector<mek_cartesian_point*> points(2 * count);
    for (auto*& point : points) point = veld_make<mek_cartesian_point>(design);
    for (int refusals : {1, all}) {
        bool enough = false;
        for (int grants = 0; !enough; ++grants) {
            std::vector<mek_layered_item*> selects(count), left;
            for (auto*& select : selects) select = veld_make<mek_layered_item>(design);
            auto* layer = veld_make<SetOfmek_layered_item>(design);
            {
                Shortage shortage(grants, refusals);
                for (unsigned i = 0; i < count; ++i) {
                    selects[i]->_representation_item(points[i]);
                    layer->add(selects[i]);
                }
                // Changes values of selects that are already in the set; it must still find them
                // when they are removed and added again below.
                for (unsigned i = 0; i < count; i += 2) selects[i]->_representation_item(points[count + i]);
                for (unsigned i = 0; i < count; i += 3) layer->removeValue(selects[i]);
                // Those still in the set must not come in twice, while the removed ones go to its
                // end.
                for (mek_layered_item* select : selects) layer->add(select);
                enough = granted >= 0;
            }
            // The expected order: for 0 to 6 it is 1, 2, 4, 5 and then 0, 3, 6. It must come out
            // the same however many requests were refused.
            for (unsigned i = 0; i < count; ++i)
                if (i % 3) left.push_back(selects[i]);
            for (unsigned i = 0; i < count; i += 3) left.push_back(selects[i]);
            ASSERT_EQ(std::vector<mek_layered_item*>(layer->begin(), layer->end()), left) << grants;
        }
    }
}
