// What the library registers against the schema's sources, read here line by line.
#include <meklib/meklib.h>

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <set>
#include <sstream>

namespace fs = std::filesystem;

namespace {

// Returns the bytes as they are, line ends included, since the stream is binary. A file that
// cannot be opened gives an empty text.
std::string text_of(const fs::path& file) {
    std::ifstream stream(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

// The lines of a list among the sources.
std::vector<std::string> listed(const char* file) {
    std::istringstream lines(text_of(fs::path(SCHEMA) / file));
    std::vector<std::string> listed;
    // Leaves out empty lines and remarks, but keeps the order, which matters where the
    // combinations are compared.
    for (std::string line; std::getline(lines, line);)
        if (!line.empty() && line[0] != '#') listed.push_back(line);
    return listed;
}

// A type as EXPRESS writes it where it is used.
std::string express(VeldType* type) {
    // From the runtime's names for simple types to those of EXPRESS. A name that is not found here
    // belongs to the schema and is used as it is.
    static const std::map<std::string, std::string> simple = {{"VeldSTR", "STRING"},      {"VeldBinarySTR", "BINARY"},
                                                              {"double", "REAL"},         {"int", "INTEGER"},
                                                              {"VeldBoolean", "BOOLEAN"}, {"VeldLogical", "LOGICAL"}};
    // Indexed with the value of VeldAggregateKind, so the order has to be that of the enumeration.
    static const char* const aggregates[] = {"", "LIST OF ", "SET OF ", "BAG OF ", "ARRAY OF "};
    // Goes inwards one aggregate at a time: a list of sets of double becomes "LIST OF SET OF
    // REAL".
    if (type->aggregate_kind() != VeldAggregateKind::none)
        return aggregates[static_cast<int>(type->aggregate_kind())] + express(type->element());
    auto found = simple.find(type->name());
    return found == simple.end() ? type->name() : found->second;
}

// A registered type as its source declares it.
std::string declaration(VeldType* type) {
    // The separator opens the parenthesis before the first name and is a comma from then on, so
    // nothing has to be cut off at the end.
    std::string text, separator = "  (", name = type->name();
    if (type->kind() == VeldKind::object) {
        text = "ENTITY " + name + (type->is_abstract() ? "\n  ABSTRACT SUPERTYPE" : "");
        separator = "\n  SUBTYPE OF (";
        for (VeldTypePtr* super : type->supers()) {
            // The sources do not name this base, so it must not appear in the text that is
            // compared with them.
            if (super == &veldtype_VeldStructure) continue;
            text += separator + (*super)->name();
            separator = ", ";
        }
        // Only if a supertype was written has the separator become a comma; then there is a
        // parenthesis to close.
        text += separator == ", " ? ");\n" : ";\n";
        for (const VeldVariable& attribute : type->variables())
            text += std::string("  ") + attribute.name + " : " + (attribute.optional ? "OPTIONAL " : "") +
                    express(attribute.type->operator->()) + ";\n";
        return text + "END_ENTITY;\n";
    }
    bool select = type->kind() == VeldKind::select;
    text = "TYPE " + name + (select ? " = SELECT\n" : " = ENUMERATION OF\n");
    for (const VeldVariable& member : type->variables()) {
        // The bool counts as 0 or 1 in pointer arithmetic: "_item" of a select becomes "item",
        // while the name of an enumeration value stays whole.
        text += separator + (member.name + select);  // members are registered with an underscore
        separator = ",\n   ";
    }
    return text + ");\nEND_TYPE;\n";
}

// Sorts the registered types of the schema into types and aggregates, afresh for each test, after
// the library has been initialised once for all of them.
class Registration : public testing::Test {
protected:
    static void SetUpTestSuite() { meklib_init(); }

    static bool of_schema(VeldType* type) {
        // A type may have no schema name. The std::string makes this a comparison of texts rather
        // than of addresses.
        return type->schema_name() && type->schema_name() == std::string("step_merged_ap_schema");
    }

    Registration() {
        for (VeldType* type : VeldType::all()) {
            // An aggregate counts as the schema's if the element at its core does, however deeply
            // it is nested.
            VeldType* innermost = type;
            while (innermost->aggregate_kind() != VeldAggregateKind::none && innermost->element())
                innermost = innermost->element();
            if (of_schema(innermost)) (innermost == type ? types : aggregates).push_back(type);
        }
    }

    std::vector<VeldType*> types, aggregates;
};

TEST_F(Registration, AgreesWithTheSources) {
    // declared has the source text for each name, and defined_types what stands behind the equals
    // sign in a declaration of one line.
    std::map<std::string, std::string> declared, defined_types;
    std::set<std::string> redeclared;
    for (const auto& file : fs::recursive_directory_iterator(SCHEMA)) {
        if (file.path().extension() != ".exp") continue;
        std::istringstream lines(text_of(file.path()));
        std::string name;
        for (std::string line; std::getline(lines, line);) {
            std::istringstream words(line);
            std::string word, next;
            words >> word >> next;
            // "ENTITY line;" gives line. Without a semicolon find returns npos, and substr takes
            // the whole word.
            if (word == "ENTITY" || word == "TYPE") name = next.substr(0, next.find(';'));
            // For "TYPE b = a;" the position is 6 and the size 11, so one character from 9 on is
            // taken: a.
            if (std::size_t at = line.find(" = "); at != std::string::npos && line.back() == ';')
                defined_types[name] = line.substr(at + 3, line.size() - at - 4);
            // The prefix has 7 characters. "  SELF\item.name : STRING;" within line is noted as
            // "line item.name" and kept out of the declaration, as it is compared with the
            // dictionary instead.
            if (line.rfind("  SELF\\", 0) == 0)
                redeclared.insert(name + ' ' + line.substr(7, line.find(' ', 7) - 7));
            else if (!name.empty())
                declared[name] += line + '\n';
            // Comes after the line was added, so that END_ENTITY or END_TYPE still belongs to the
            // text, but what lies between declarations does not.
            if (word.rfind("END_", 0) == 0) name.clear();
        }
    }
    // These names do not appear as types of their own, but as what they stand for, and would be
    // left over in the check for unregistered ones.
    for (auto& [name, type] : defined_types) declared.erase(name);
    // Follows a name through its definitions until something else is reached, and drops the bounds
    // of an array, as express() writes none: "ARRAY [1:3] OF REAL" becomes "ARRAY OF REAL".
    auto stored = [&](std::string type) {
        while (defined_types.count(type)) type = defined_types[type];
        return type.rfind("ARRAY [", 0) == 0 ? "ARRAY" + type.substr(type.find(']') + 1) : type;
    };

    std::map<std::string, std::string> dictionary_types;
    std::set<std::string> refined;
    for (VeldWalk walk(meklib_schema(), nullptr); walk.next();) {
        VeldObject* record = walk.object();
        if (auto* stored_as = veld_cast<VeldDomain>(record->getObject("veld_def")))
            dictionary_types[record->getString("name")] = express(stored_as->type());
        // Put together in the form of redeclared, the entity, a space, then owner and attribute,
        // so that the two sets can be compared directly.
        if (auto* attribute = veld_cast<VeldAttribute>(record->getObject("refined_att")))
            refined.insert(veld_cast<VeldDomain>(record->getObject("refined_by"))->name() + std::string(" ") +
                           attribute->owner()->name() + '.' + attribute->name());
    }
    EXPECT_EQ(refined, redeclared);

    for (VeldType* type : types) {
        // These have no declaration in the sources; their components are compared with the list of
        // combinations below.
        if (type->is_complex()) continue;
        std::string text;
        std::istringstream lines(declared[type->name()]);
        for (std::string line; std::getline(lines, line);) {
            // The last word of an attribute is its type or that of its elements. With label
            // defined as STRING, "  a : OPTIONAL label;" becomes "  a : OPTIONAL STRING;", and
            // what precedes the word stays.
            std::size_t last = line.rfind(' ') + 1;
            bool is_attribute = line.find(" : ") != std::string::npos;
            text +=
                is_attribute ? line.substr(0, last) + stored(line.substr(last, line.size() - last - 1)) + ';' : line;
            text += '\n';
        }
        if (std::size_t at = text.find("LIST OF LOGICAL"); at != std::string::npos)  // has the BOOLEANs' class
            text.replace(at, 15, "LIST OF BOOLEAN");
        EXPECT_EQ(declaration(type), text);
        // Whatever is still in declared after the loop was never registered.
        declared.erase(type->name());
        if (type->kind() != VeldKind::select) continue;
        for (const VeldVariable& member : type->variables()) {
            VeldType* member_type = member.type->operator->();
            // The first character is the underscore, which the sources lack.
            EXPECT_EQ(express(member_type), stored(member.name + 1)) << type->name();
            if (member_type->kind() != VeldKind::object) {
                EXPECT_EQ(dictionary_types[member.name + 1], stored(member.name + 1));
            }
        }
    }
    // The message is only put together on failure, so begin() is not read when the map is empty.
    EXPECT_TRUE(declared.empty()) << declared.begin()->first << " is not registered";

    // In the order in which the reader looks for one that fits.
    std::vector<std::string> combinations;
    for (VeldDomain* domain : *veld_cast<ListOfVeldDomain>(meklib_schema()->findObject("_____VELD_COMPLEX"))) {
        std::string components;
        for (VeldTypePtr* super : domain->type()->supers())
            components += (components.empty() ? "" : " & ") + std::string((*super)->name());
        combinations.push_back(components);
    }
    EXPECT_EQ(combinations, listed("complex/combinations.txt"));

    std::set<std::string> offered;
    for (VeldType* type : aggregates) offered.insert(express(type));
    // Checked in one direction only: the library may offer aggregates that the list does not ask
    // for.
    for (const std::string& line : listed("aggregates.txt")) EXPECT_TRUE(offered.count(line)) << line;
}

TEST_F(Registration, AgreesWithTheDictionary) {
    // Changes the fixture of this test alone. From here on aggregates are checked like the other
    // types.
    types.insert(types.end(), aggregates.begin(), aggregates.end());
    for (VeldType* type : types) {
        SCOPED_TRACE(type->name());
        VeldDomain* domain = meklib_schema()->findDomain(type->name());
        // An ASSERT, as the lines below go through the pointer; the sizes are asserted for the
        // same reason before they are used as bounds.
        ASSERT_NE(domain, nullptr);
        EXPECT_EQ(domain->type(), type);
        EXPECT_EQ(type->domain(), domain);
        ASSERT_EQ(domain->supers()->size(), type->supers().size());
        for (unsigned i = 0; i < type->supers().size(); ++i)
            EXPECT_STREQ(domain->supers()->get(i)->name(), (*type->supers()[i])->name());
        ASSERT_EQ(domain->attributes()->size(), type->variables().size());
        for (unsigned i = 0; i < type->variables().size(); ++i) {
            const VeldVariable& variable = type->variables()[i];
            VeldAttribute* attribute = domain->attributes()->get(i);
            EXPECT_EQ(type->attribute(i), attribute);
            EXPECT_STREQ(attribute->name(), variable.name);
            // A variable without a type has to appear in the dictionary with the domain int.
            EXPECT_STREQ(attribute->domain()->name(), variable.type ? variable.type->raw()->name() : "int");
        }
    }
}

// Where a class is not complete, the compiler shows the line that declares it.
TEST(Declarations, TellTheHeader) {
    std::istringstream lines(text_of(fs::path(GENERATED) / "include/meklib/declarations.h"));
    std::map<std::string, std::string> headers;
    for (std::string line; std::getline(lines, line);) {
        std::size_t begin = line.find("  // <");
        if (begin == std::string::npos) continue;
        std::string name = line.substr(line.find(' ') + 1), header = line.substr(begin + 6);
        // Many lines can name the same header, so its text is read at the first of them and kept.
        std::string& text = headers[header.substr(0, header.find('>'))];
        if (text.empty()) text = text_of(fs::path(GENERATED) / "include" / header.substr(0, header.find('>')));
        name.resize(name.find_first_of(" ;"));
        // Names without the prefix mek_ are those of aggregates, which are not looked for among
        // the header's includes.
        bool is_aggregate = name.compare(0, 4, "mek_") != 0;
        EXPECT_TRUE(is_aggregate || text.find('/' + name + ".h>") != std::string::npos) << line;
    }
    // Makes sure that at least one line had the expected form, since otherwise nothing would have
    // been compared.
    EXPECT_FALSE(headers.empty());
}

TEST(Examples, AreWhatTheCompilerWrites) {
    // Found by file name alone, whatever folder it was generated in. For an example that has no
    // counterpart the path is empty, and so is the text it is compared with.
    std::map<std::string, fs::path> generated;
    for (const auto& file : fs::recursive_directory_iterator(GENERATED))
        generated[file.path().filename().string()] = file.path();
    for (const auto& example : fs::directory_iterator(fs::path(SCHEMA) / "examples"))
        EXPECT_EQ(text_of(example.path()), text_of(generated[example.path().filename().string()]))
            << "If the change is as you want it, copy " << generated[example.path().filename().string()] << " to "
            << example.path();
}

}  // namespace
