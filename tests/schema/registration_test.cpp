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

std::string text_of(const fs::path& file) {
    std::ifstream stream(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

// A type as EXPRESS writes it where it is used.
std::string express(VeldType* type) {
    static const std::map<std::string, std::string> simple = {{"VeldSTR", "STRING"},      {"VeldBinarySTR", "BINARY"},
                                                              {"double", "REAL"},         {"int", "INTEGER"},
                                                              {"VeldBoolean", "BOOLEAN"}, {"VeldLogical", "LOGICAL"}};
    static const char* const aggregates[] = {"", "LIST OF ", "SET OF ", "BAG OF ", "ARRAY OF "};
    if (type->aggregate_kind() != VeldAggregateKind::none)
        return aggregates[static_cast<int>(type->aggregate_kind())] + express(type->element());
    auto found = simple.find(type->name());
    return found == simple.end() ? type->name() : found->second;
}

// A registered type as its source declares it.
std::string declaration(VeldType* type) {
    std::string text, separator = "  (", name = type->name();
    if (type->kind() == VeldKind::object) {
        text = "ENTITY " + name + (type->is_abstract() ? "\n  ABSTRACT SUPERTYPE" : "");
        separator = "\n  SUBTYPE OF (";
        for (VeldTypePtr* super : type->supers()) {
            if (super == &veldtype_VeldStructure) continue;
            text += separator + (*super)->name();
            separator = ", ";
        }
        text += separator == ", " ? ");\n" : ";\n";
        for (const VeldVariable& attribute : type->variables())
            text += std::string("  ") + attribute.name + " : " + (attribute.optional ? "OPTIONAL " : "") +
                    express(attribute.type->operator->()) + ";\n";
        return text + "END_ENTITY;\n";
    }
    bool select = type->kind() == VeldKind::select;
    text = "TYPE " + name + (select ? " = SELECT\n" : " = ENUMERATION OF\n");
    for (const VeldVariable& member : type->variables()) {
        text += separator + (member.name + select);  // members are registered with an underscore
        separator = ",\n   ";
    }
    return text + ");\nEND_TYPE;\n";
}

class Registration : public testing::Test {
protected:
    static void SetUpTestSuite() { meklib_init(); }

    static bool of_schema(VeldType* type) {
        return type->schema_name() && type->schema_name() == std::string("step_merged_ap_schema");
    }

    Registration() {
        for (VeldType* type : VeldType::all()) {
            VeldType* innermost = type;
            while (innermost->aggregate_kind() != VeldAggregateKind::none && innermost->element())
                innermost = innermost->element();
            if (of_schema(innermost)) (innermost == type ? types : aggregates).push_back(type);
        }
    }

    std::vector<VeldType*> types, aggregates;
};

TEST_F(Registration, Totals) {
    std::map<std::string, std::size_t> totals;
    for (VeldType* type : types) {
        std::size_t variables = type->variables().size();
        if (type->kind() == VeldKind::enumeration) {
            ++totals["enumerations"];
            totals["enumerators"] += variables;
        } else if (type->kind() == VeldKind::select) {
            ++totals["selects"];
            totals["members"] += variables;
        } else {
            ++totals[type->is_complex() ? "combinations" : "entities"];
            totals["abstract entities"] += type->is_abstract();
            totals["attributes"] += variables;
            for (auto& attribute : type->variables()) totals["optional attributes"] += attribute.optional;
            for (VeldTypePtr* super : type->supers())
                ++totals[super == &veldtype_VeldStructure ? "roots" : "supertype links"];
        }
    }
    totals["aggregates"] = aggregates.size();
    std::map<std::string, std::size_t> expected = {
        {"enumerations", 69}, {"enumerators", 502},         {"selects", 289},           {"members", 4121},
        {"entities", 2301},   {"combinations", 272},        {"abstract entities", 164}, {"attributes", 2203},
        {"roots", 289},       {"optional attributes", 268}, {"supertype links", 2843},  {"aggregates", 311}};
    EXPECT_EQ(totals, expected);
}

TEST_F(Registration, AgreesWithTheSources) {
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
            if (word == "ENTITY" || word == "TYPE") name = next.substr(0, next.find(';'));
            if (std::size_t at = line.find(" = "); at != std::string::npos && line.back() == ';')
                defined_types[name] = line.substr(at + 3, line.size() - at - 4);
            if (line.rfind("  SELF\\", 0) == 0)
                redeclared.insert(name + ' ' + line.substr(7, line.find(' ', 7) - 7));
            else if (!name.empty())
                declared[name] += line + '\n';
            if (word.rfind("END_", 0) == 0) name.clear();
        }
    }
    for (auto& [name, type] : defined_types) declared.erase(name);
    auto stored = [&](std::string type) {
        while (defined_types.count(type)) type = defined_types[type];
        return type.rfind("ARRAY [", 0) == 0 ? "ARRAY" + type.substr(type.find(']') + 1) : type;
    };

    std::map<std::string, VeldType*> by_name;
    for (VeldType* type : types) {
        by_name[type->name()] = type;
        if (type->is_complex()) continue;
        std::string text;
        std::istringstream lines(declared[type->name()]);
        for (std::string line; std::getline(lines, line);) {
            std::size_t last = line.rfind(' ') + 1;
            bool is_attribute = line.find(" : ") != std::string::npos;
            text +=
                is_attribute ? line.substr(0, last) + stored(line.substr(last, line.size() - last - 1)) + ';' : line;
            text += '\n';
        }
        if (std::size_t at = text.find("LIST OF LOGICAL"); at != std::string::npos)  // has the BOOLEANs' class
            text.replace(at, 15, "LIST OF BOOLEAN");
        EXPECT_EQ(declaration(type), text);
        declared.erase(type->name());
        if (type->kind() != VeldKind::select) continue;
        for (const VeldVariable& member : type->variables())
            EXPECT_EQ(express(member.type->operator->()), stored(member.name + 1)) << type->name();
    }
    EXPECT_TRUE(declared.empty()) << declared.begin()->first << " is not registered";

    EXPECT_EQ(redeclared.size(), 243u);
    for (const std::string& entry : redeclared) {
        std::size_t space = entry.find(' ');
        const VeldField* field = by_name.at(entry.substr(0, space))->field(entry.substr(space + 1).c_str());
        EXPECT_TRUE(field && field->redeclared) << entry;
    }

    // In the order in which the reader looks for one that fits.
    std::vector<std::string> combinations;
    for (VeldDomain* domain : *veld_cast<ListOfVeldDomain>(meklib_schema()->findObject("_____VELD_COMPLEX"))) {
        std::string components;
        for (VeldTypePtr* super : domain->type()->supers())
            components += (components.empty() ? "" : " & ") + std::string((*super)->name());
        combinations.push_back(components);
    }
    std::istringstream lines(text_of(fs::path(SCHEMA) / "complex" / "combinations.txt"));
    std::vector<std::string> listed;
    for (std::string line; std::getline(lines, line);)
        if (!line.empty() && line[0] != '#') listed.push_back(line);
    EXPECT_EQ(combinations, listed);
}

// Where a class is not complete, the compiler shows the line that declares it.
TEST(Declarations, TellTheHeader) {
    std::istringstream lines(text_of(fs::path(GENERATED) / "include/meklib/declarations.h"));
    std::map<std::string, std::string> headers;
    for (std::string line; std::getline(lines, line);) {
        std::size_t begin = line.find("  // <");
        if (begin == std::string::npos) continue;
        std::string name = line.substr(line.find(' ') + 1), header = line.substr(begin + 6);
        std::string& text = headers[header.substr(0, header.find('>'))];
        if (text.empty()) text = text_of(fs::path(GENERATED) / "include" / header.substr(0, header.find('>')));
        name.resize(name.find_first_of(" ;"));
        bool is_aggregate = name.compare(0, 4, "mek_") != 0;
        EXPECT_TRUE(is_aggregate || text.find('/' + name + ".h>") != std::string::npos) << line;
    }
    EXPECT_EQ(headers.size(), 13u);
}

TEST(Examples, AreWhatTheCompilerWrites) {
    std::map<std::string, fs::path> generated;
    for (const auto& file : fs::recursive_directory_iterator(GENERATED))
        generated[file.path().filename().string()] = file.path();
    for (const auto& example : fs::directory_iterator(fs::path(SCHEMA) / "examples"))
        EXPECT_EQ(text_of(example.path()), text_of(generated[example.path().filename().string()]))
            << "If the change is as you want it, copy " << generated[example.path().filename().string()] << " to "
            << example.path();
}

}  // namespace
