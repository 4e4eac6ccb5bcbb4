// The schema as its sources declare it, with all names resolved.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <utility>
#include <vector>

struct Attribute;
struct Definition;
struct Entity;

struct Place {
    std::string file;
    int line = 0;
};

// Aggregates of aggregates of numbers, which need no class of the schema: `frame` has them.
inline constexpr const char* nested_values[] = {"ListOfListOfInteger",         "SetOfListOfInteger",
                                                "ArrayOfArrayOfDouble",        "ListOfListOfDouble",
                                                "ArrayOfArrayOfArrayOfDouble", "ListOfListOfListOfDouble"};

// The type of an attribute, a select's member or an aggregate's element.
struct Type {
    enum Kind { text, binary, real, integer, boolean, logical, list, set, bag, array, named };
    Kind kind = named;
    std::shared_ptr<const Type> element;     // of a list, set, bag or array
    std::string name;                        // of a named type
    const Definition* definition = nullptr;  // the same, resolved

    bool is_aggregate() const { return kind >= list && kind <= array; }
    bool is_number() const { return kind >= real && kind <= logical; }  // a value that cannot be null

    // What stores a value of this type: defined types followed to the type that they are declared on.
    const Type& stored() const;
    // The name of the stored type in the data dictionary: "representation_item", "SetOfrepresentation_item",
    // and the runtime's own "VeldSTR", "double", "ListOfDouble".
    std::string domain() const;
    // The class or enumerated type: "mek_representation_item", "SetOfmek_representation_item", "ListOfDouble";
    // "char*", "double", "int" or "char" for simple values. Its descriptor is the next one.
    std::string cpp() const;
    std::string descriptor() const;
    // The entity, select or enumeration that an aggregate holds at its innermost; null for simple values.
    const Definition* innermost() const;
    // How many aggregates lie around the innermost element.
    int depth() const;
};

struct Definition {
    enum Kind { entity, select, enumeration, defined_type };
    explicit Definition(Kind kind) : kind(kind) {}

    Kind kind;
    std::string name;
    std::string subject;  // the folder that declares it
    Place place;

    std::string cpp() const { return "mek_" + name; }
    std::string file() const { return std::filesystem::path(place.file).filename().string(); }
};

struct DefinedType : Definition {
    DefinedType() : Definition(defined_type) {}
    Type type;
};

struct Enumeration : Definition {
    Enumeration() : Definition(enumeration) {}
    std::vector<std::string> items;
};

struct Select : Definition {
    Select() : Definition(select) {}
    std::vector<Type> members;  // named types; a member is called by its type's name
};

struct Attribute {
    std::string name;
    Type type;
    bool optional = false;
    bool redeclared = false;  // by at least one subtype, which then derives its value
    Place place;
};

struct Redeclaration {
    const Entity* declared_by = nullptr;
    const Attribute* attribute = nullptr;  // the one that is redeclared
    std::string entity_name;
    std::string attribute_name;
    Type type;
    Place place;
};

struct Entity : Definition {
    Entity() : Definition(entity) {}
    bool abstract = false;
    bool combination = false;  // of the entities that are its supertypes
    std::vector<std::string> supertype_names;
    std::vector<const Entity*> supertypes;
    std::vector<Attribute> attributes;  // explicit ones of its own
    std::vector<Redeclaration> redeclared;

    bool is_a(const Entity* other) const;
};

// A class of the library: a definition's own or an aggregate's.
struct Class {
    const Definition* definition;  // an aggregate's innermost element
    const Type* aggregate;         // null for the definition's own class
};

struct Schema {
    std::string name = "step_merged_ap_schema";

    // In byte order of their names.
    std::vector<Entity> entities;
    std::vector<Select> selects;
    std::vector<Enumeration> enumerations;
    std::vector<DefinedType> defined_types;
    // In order of registration.
    std::vector<Entity> combinations;
    // Each aggregate type of entities, selects and enumeration values once.
    std::vector<Type> aggregates;
    // Entity and the name that abbreviates it in exchange files.
    std::vector<std::pair<std::string, std::string>> short_names;

    // An entity (not a combination), select, enumeration or defined type; null if unknown.
    const Definition* find(const std::string& name) const;
    const Entity* find_entity(const std::string& name) const;

    // Every class and enumeration in the order in which the library registers and completes them: enumerations
    // and selects, entities, combinations, each followed by its aggregates.
    std::vector<Class> classes() const;
};

// What the accessors of an attribute or select member are called: its name, with a capital letter where C++, a
// common macro or the runtime's own classes have claimed it, or callers know it so.
std::string accessor(const std::string& name);

// Reads a folder of sources, a subfolder for each subject. Prints what is wrong with them, each fault with its
// file and line, and answers whether the schema can be used.
bool read_schema(const std::filesystem::path& folder, Schema& schema);
