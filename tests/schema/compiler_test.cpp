// What the schema compiler says about sources that make no sense.
#include "../temporary_path.h"
#include "model.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <regex>
#include <set>

namespace fs = std::filesystem;

namespace {

// One source that must be refused: text goes into file, a path relative to the schema's folder,
// and message is what has to follow that path and a colon, so it begins with the number of the
// line.
struct Fault {
    const char* file;
    const char* text;
    const char* message;  // with the line
};

// Gives each test a small schema that is read without complaint, so that what is reported later
// comes from the one text a test adds.
class SmallSchema : public testing::Test {
protected:
    void SetUp() override {
        fs::create_directories(folder / "geometry");
        fs::create_directories(folder / "complex");
        std::ofstream(folder / "geometry" / "points.exp")
            << "ENTITY item;\n  name : STRING;\nEND_ENTITY;\n\nENTITY point\n  SUBTYPE OF (item);\nEND_ENTITY;\n\n"
               "TYPE colour = ENUMERATION OF\n  (red);\nEND_TYPE;\n";
        // Opening the streams is enough to create the three lists. They stay empty until a test
        // writes entries of its own.
        for (const char* list : {"aggregates.txt", "short_names.txt", "complex/combinations.txt"})
            std::ofstream(folder / list) << "";
        Schema good;
        // Without this check, a mistake in the sources above would make each faulty text look as
        // if it had been detected.
        ASSERT_TRUE(read_schema(folder, good));
    }
    void TearDown() override { fs::remove_all(folder); }

    // Writes text over whatever file held, reads the whole folder into a fresh Schema and returns
    // all that went to stderr in the meantime.
    std::string messages_about(const char* file, const std::string& text) {
        std::ofstream(folder / file) << text;
        testing::internal::CaptureStderr();
        Schema schema;
        // This is no ASSERT, as those cannot leave a function that returns a value; going on also
        // makes sure that the capture is ended below.
        EXPECT_FALSE(read_schema(folder, schema));
        return testing::internal::GetCapturedStderr();
    }

    // GoogleTest makes a new fixture object for each test, so each gets a path with a random
    // number of its own, which TearDown removes.
    fs::path folder = temporary_path("faulty_schema");
};

class Faults : public SmallSchema, public testing::WithParamInterface<Fault> {};

TEST_P(Faults, AreReportedWithTheirLine) {
    // The whole output is compared, so a second message that merely follows from the first is a
    // failure as well. The path is expected with forward slashes on each platform.
    EXPECT_EQ(messages_about(GetParam().file, GetParam().text),
              (folder / GetParam().file).generic_string() + ':' + GetParam().message + '\n');
}

// SetUp writes no file of this name, so item, point and colour stay available to the text under
// test.
const char new_file[] = "geometry/more.exp";

// All that the runtime's objects can do stays within reach.
TEST_F(SmallSchema, AccessorsHideNoMember) {
    std::ifstream header(fs::path(SCHEMA) / "../include/veld/object.h");
    std::string line, entity = "ENTITY line;\n";
    while (std::getline(header, line) && line != "class VELD_API VeldObject {") continue;
    // A set, because overloads would otherwise give the entity the same attribute twice, which is
    // an error of another kind.
    std::set<std::string> members;
    // Takes a name in lower case that stands directly before a parenthesis, unless it begins with
    // m_.
    const std::regex function("\\b(?!m_)([a-z][a-z0-9_]*)\\(");
    // Reads on to the end of the public part. A name that accessor() changes is left out, since
    // its accessor would be called something else and hide nothing.
    while (std::getline(header, line) && line != "protected:")
        for (std::smatch found; std::regex_search(line, found, function); line = found.suffix())
            if (accessor(found[1]) == found[1]) members.insert(found[1]);
    // If the header were laid out differently, the loops above could find nothing and the test
    // would pass without having checked a name; this known member rules that out.
    EXPECT_TRUE(members.count("owned"));
    for (auto& member : members) entity += "  " + member + " : REAL;\n";
    const std::string messages = messages_about(new_file, entity + "END_ENTITY;\n");
    // All names are looked for in the output of one run, so the compiler has to go on after the
    // first that it refuses.
    for (auto& member : members) EXPECT_NE(messages.find("'" + member + "'"), std::string::npos) << member;
}

// A message names the line where the fault is noticed: a text that ends too early after "ENTITY
// line;\n" gives 2, the empty line behind the line break. In the case with a_b, the entity a_b and
// the value b of the enumeration a both lead to mek_a_b.
INSTANTIATE_TEST_SUITE_P(
    All, Faults,
    testing::Values(
        Fault{new_file, "ENTITY line;\n  length REAL;\nEND_ENTITY;\n", "2: error: expected ':' before 'REAL'"},
        Fault{new_file, "ENTITY line;\n", "2: error: expected a name in lower case at the end"},
        Fault{new_file, "(* never ends\n", "1: error: comment without an end"},
        Fault{new_file, "ENTITY line;\n  start : piont;\nEND_ENTITY;\n", "2: error: there is no type 'piont'"},
        Fault{new_file, "\nENTITY line\n  SUBTYPE OF (colour);\nEND_ENTITY;\n",
              "2: error: there is no entity 'colour'"},
        Fault{new_file, "ENTITY line;\n  a : REAL;\n  a : REAL;\nEND_ENTITY;\n",
              "3: error: 'a' is declared already in line 2"},
        Fault{new_file, "ENTITY a\n  SUBTYPE OF (b);\nEND_ENTITY;\nENTITY b\n  SUBTYPE OF (a);\nEND_ENTITY;\n",
              "1: error: 'a' is declared in terms of itself"},
        Fault{new_file, "TYPE a = SELECT\n  (b);\nEND_TYPE;\nTYPE b = a;\nEND_TYPE;\n",
              "1: error: 'a' is declared in terms of itself"},
        Fault{new_file, "ENTITY line\n  SUBTYPE OF (point);\n  SELF\\item.nmae : STRING;\nEND_ENTITY;\n",
              "3: error: 'item' has no attribute 'nmae' to redeclare"},
        Fault{new_file, "ENTITY line;\n  SELF\\item.name : STRING;\nEND_ENTITY;\n",
              "2: error: 'item' is no supertype of 'line'"},
        Fault{new_file, "ENTITY line;\n  modified : BOOLEAN;\nEND_ENTITY;\n",
              "2: error: the accessor 'modified' would hide one of the runtime's members"},
        Fault{new_file, "ENTITY line;\n  union : BOOLEAN;\nEND_ENTITY;\n",
              "2: error: 'union' is a word of C++: its accessor needs a capital letter"},
        Fault{new_file, "ENTITY a_b;\nEND_ENTITY;\nTYPE a = ENUMERATION OF\n  (b);\nEND_TYPE;\n",
              "3: error: 'mek_a_b' is declared already in line 1"},
        Fault{new_file, "ENTITY line;\n  a : SET OF SET OF REAL;\nEND_ENTITY;\n",
              "2: error: the library has no class SetOfSetOfDouble"},
        Fault{new_file, "ENTITY line;\n  a : ARRAY [1:3] OF colour;\nEND_ENTITY;\n",
              "2: error: the library has no class ArrayOfcolour"},
        Fault{new_file, "ENTITY line;\n  a : ARRAY [2:? OF REAL;\nEND_ENTITY;\n", "2: error: expected ']' before ';'"},
        Fault{new_file, "ENTITY line;\n  a : LIST [2:?] OF REAL;\nEND_ENTITY;\n",
              "2: error: expected 'OF' before '[', which the library has no place for"},
        Fault{new_file, "ENTITY line;\n  a : REAL;\nWHERE\n  WR1: a > 0;\nEND_ENTITY;\n",
              "3: error: expected a name in lower case before 'WHERE', which the library has no place for"},
        Fault{new_file, "TYPE nest = LIST OF nest;\nEND_TYPE;\n", "1: error: 'nest' is declared in terms of itself"},
        Fault{new_file, "ENTITY line\n  SUBTYPE OF (point);\n  name : REAL;\nEND_ENTITY;\n",
              "3: error: 'item' has the attribute 'name' already"},
        Fault{"aggregates.txt", "# more\nSET OF line\n", "2: error: there is no type 'line'"},
        Fault{"short_names.txt", "line ln\n", "1: error: there is no entity 'line'"},
        Fault{"short_names.txt", "point\n", "1: error: expected an entity and its short name"},
        Fault{"short_names.txt", "point pnt item itm\n", "1: error: expected an entity and its short name"},
        Fault{"complex/combinations.txt", "item & point\n", "1: error: 'point' and 'item' are already one"},
        Fault{"complex/combinations.txt", "item point\n", "1: error: expected '&' before 'point'"}));

// Compiles twice into one folder, first with three batches and then with two. The second run has
// to remove the batch that is left over, but not a file that was there before.
TEST(Compiler, RemovesOnlyWhatItWrote) {
    fs::path folder = temporary_path("compiled_schema");
    fs::create_directories(folder / "source");
    std::ofstream(folder / "source" / "letters.txt") << "mine";
    auto compile = [&](const char* batches) {
        // COMPILER and SCHEMA are string literals from the build, joined with their neighbours by
        // the preprocessor. The quotes keep paths with spaces in one piece.
        std::string command = "\"" COMPILER "\" \"" SCHEMA "\" \"" + folder.string() + "\" " + batches;
#if defined(_WIN32)
        command = '"' + command + '"';  // its shell takes a pair away
#endif
        return std::system(command.c_str());
    };
    ASSERT_EQ(compile("3"), 0);
    // The highest number is one less than the count, so 3 batches end with batch_2 and 2 batches
    // with batch_1.
    EXPECT_TRUE(fs::exists(folder / "source" / "batch_2.cpp"));
    ASSERT_EQ(compile("2"), 0);
    EXPECT_FALSE(fs::exists(folder / "source" / "batch_2.cpp"));
    EXPECT_TRUE(fs::exists(folder / "source" / "batch_1.cpp"));
    EXPECT_TRUE(fs::exists(folder / "source" / "letters.txt"));
    fs::remove_all(folder);
}

}  // namespace
