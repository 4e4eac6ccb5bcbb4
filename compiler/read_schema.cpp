// Puts the parts of a schema together: resolves names and checks what would make no sense, or no library.
#include "parser.h"

#include <algorithm>
#include <iostream>
#include <map>
#include <set>
#include <sstream>

namespace fs = std::filesystem;

namespace {

// The members of the runtime's objects that an accessor could hide. A test compares them with `VeldObject`.
const std::set<std::string> object_members = {
    "_address",     "activate",  "add_manager", "clear_value", "design",          "design_section", "each_reference",
    "find_manager", "has_value", "is_modified", "is_noted",    "is_owned",        "modified",       "noted_number",
    "oid",          "owned",     "p21_id",      "size",        "veld_attributes", "veld_members",   "veld_supertypes",
    "veld_type"};

// To those that a schema needs, `accessor` gives a capital letter.
const std::set<std::string> cpp_words = {
    "alignas",  "alignof",      "and",        "and_eq",    "asm",      "auto",      "bitand",        "bitor",
    "bool",     "break",        "case",       "catch",     "char",     "class",     "compl",         "concept",
    "const",    "constexpr",    "const_cast", "continue",  "decltype", "default",   "delete",        "do",
    "double",   "dynamic_cast", "else",       "enum",      "explicit", "export",    "extern",        "false",
    "float",    "for",          "friend",     "goto",      "if",       "inline",    "int",           "long",
    "max",      "min",          "mutable",    "namespace", "new",      "noexcept",  "not",           "not_eq",
    "nullptr",  "operator",     "or",         "or_eq",     "private",  "protected", "public",        "register",
    "requires", "return",       "short",      "signed",    "sizeof",   "static",    "static_assert", "static_cast",
    "struct",   "switch",       "template",   "this",      "throw",    "true",      "try",           "typedef",
    "typeid",   "typename",     "union",      "unsigned",  "using",    "virtual",   "void",          "volatile",
    "while",    "xor",          "xor_eq"};

// Runs the steps from parsed files to a checked schema, each relying on those before it. Faults
// are printed and counted, so one run can report many, and `read` stops at the points where later
// steps would follow null pointers or go round in circles. Resolving stores pointers into the
// vectors of the schema; these must not be sorted or grow afterwards.
class Reader {
public:
    Reader(const fs::path& folder, Schema& schema) : m_folder(folder), m_schema(schema) {}

    // Sorting comes before `resolve`, since it moves the definitions that the pointers lead to.
    // `check_cycles` needs each name resolved, and the steps after it follow supertypes and stored
    // types, which have to end somewhere. From `redeclare` on, the steps run through in spite of
    // faults, to report as many as possible.
    bool read() {
        parse();
        if (m_faults) return false;  // half a schema only gives false alarms
        sort(m_schema.entities);
        sort(m_schema.selects);
        sort(m_schema.enumerations);
        sort(m_schema.defined_types);
        check_names();
        resolve();
        if (m_faults) return false;
        check_cycles();
        if (m_faults) return false;
        redeclare();
        combine();
        aggregates();
        short_names();
        check_accessors();
        check_constants();
        return !m_faults;
    }

private:
    // Doesn't stop the step that calls it: the caller has to skip what can't go on, and `read`
    // looks at the count.
    void fault(const Place& place, const std::string& what) {
        std::cerr << place.file << ':' << place.line << ": error: " << what << '\n';
        ++m_faults;
    }
    // Makes a fault of a `SourceError`, so that a bad file or line doesn't keep the next ones from
    // being read.
    template <class Work> void guarded(Work work) {
        try {
            work();
        } catch (const SourceError& error) {
            fault(error.place, error.what());
        }
    }

    void parse() {
        // A directory is walked in no particular order. The set sorts the paths, and with them the
        // order of definitions and of error messages.
        std::set<fs::path> files;  // in the same order everywhere
        for (const auto& entry : fs::recursive_directory_iterator(m_folder))
            if (entry.path().extension() == ".exp") files.insert(entry.path());
        for (const fs::path& file : files)
            guarded([&] { parse_express(file, file.parent_path().filename().string(), m_schema); });
    }

    // Stable, so that definitions of the same name stay in the order of the files and `twice`
    // reports the later one.
    template <class D> void sort(std::vector<D>& definitions) {
        std::stable_sort(definitions.begin(), definitions.end(),
                         [](const D& a, const D& b) { return a.name < b.name; });
    }

    // The work is called with four different types, so it has to be generic or take a
    // `Definition`. Combinations are not among them.
    template <class Work> void each_definition(Work work) {
        for (Entity& entity : m_schema.entities) work(entity);
        for (Select& select : m_schema.selects) work(select);
        for (Enumeration& enumeration : m_schema.enumerations) work(enumeration);
        for (DefinedType& defined : m_schema.defined_types) work(defined);
    }

    // A second declaration of a name.
    void twice(std::map<std::string, Place>& seen, const std::string& name, const Place& place) {
        // `emplace` keeps the place that is there already, so a third declaration is also reported
        // against the first.
        auto [first, is_new] = seen.emplace(name, place);
        const Place& other = first->second;
        if (!is_new)
            fault(place, "'" + name + "' is declared already in line " + std::to_string(other.line) +
                             (other.file == place.file ? "" : " of " + other.file));
    }
    void check_names() {
        std::map<std::string, Place> names;
        // All four kinds share one set of names: an entity and a select can't have the same one.
        each_definition([&](const Definition& definition) { twice(names, definition.name, definition.place); });
        for (const Entity& entity : m_schema.entities) {
            std::map<std::string, Place> attributes, supertypes;
            for (const Attribute& attribute : entity.attributes) twice(attributes, attribute.name, attribute.place);
            for (const std::string& super : entity.supertype_names) twice(supertypes, super, entity.place);
        }
        for (const Select& select : m_schema.selects) {
            std::map<std::string, Place> members;
            for (const Type& member : select.members) twice(members, member.name, select.place);
        }
        for (const Enumeration& enumeration : m_schema.enumerations) {
            std::map<std::string, Place> items;
            for (const std::string& item : enumeration.items) twice(items, item, enumeration.place);
        }
    }

    void resolve(Type& type, const Place& place) {
        if (type.is_aggregate()) {
            // Changes a copy and then puts it in place of the old element. The element is held by
            // a shared pointer, so other copies of this type may still refer to the old one.
            Type element = *type.element;
            resolve(element, place);
            type.element = std::make_shared<Type>(std::move(element));
        } else if (type.kind == Type::named) {
            type.definition = m_schema.find(type.name);
            if (!type.definition) fault(place, "there is no type '" + type.name + "'");
        }
    }
    void resolve() {
        for (DefinedType& defined : m_schema.defined_types) resolve(defined.type, defined.place);
        for (Select& select : m_schema.selects)
            for (Type& member : select.members) resolve(member, select.place);
        for (Entity& entity : m_schema.entities) {
            for (Attribute& attribute : entity.attributes) resolve(attribute.type, attribute.place);
            for (Redeclaration& redeclaration : entity.redeclared) resolve(redeclaration.type, redeclaration.place);
            for (const std::string& name : entity.supertype_names) {
                // Added even when null, which keeps `supertypes` in step with `supertype_names`.
                // The fault makes `read` stop before anything follows the pointer.
                entity.supertypes.push_back(m_schema.find_entity(name));
                if (!entity.supertypes.back()) fault(entity.place, "there is no entity '" + name + "'");
            }
        }
    }

    // A type that needs itself before it can exist: an entity its own ancestor, a select or defined type its own
    // member. An aggregate in between breaks the circle.
    void check_cycles() {
        std::map<const Definition*, int> state;  // 1 while being looked at, 2 when found good
        each_definition([&](const Definition& definition) { visit(definition, state); });
        if (m_faults) return;
        for (const DefinedType& defined : m_schema.defined_types) {  // aggregates of nothing but themselves
            std::set<const Type*> seen;
            // Goes from element to element through the stored types. It ends at something that is
            // no aggregate, which is good, or at a type it has met before, which means that the
            // nesting has no bottom, as with a type `a` that is a `LIST OF a`.
            const Type* type = &defined.type.stored();
            while (type->is_aggregate() && seen.insert(type).second) type = &type->element->stored();
            if (type->is_aggregate()) fault(defined.place, "'" + defined.name + "' is declared in terms of itself");
        }
    }
    // Depth first. Meeting a definition in state 1 means that the path has come back to it: with
    // `a` a subtype of `b` and `b` one of `a`, the visit goes a, b, a and reports `a`. It then
    // returns because the state isn't 0, so the recursion ends. Supertypes and definitions are
    // followed without a test for null, hence the stop in `read` after `resolve`.
    void visit(const Definition& definition, std::map<const Definition*, int>& state) {
        int& mine = state[&definition];
        if (mine == 1) fault(definition.place, "'" + definition.name + "' is declared in terms of itself");
        if (mine) return;
        mine = 1;
        if (definition.kind == Definition::entity)
            for (const Entity* super : static_cast<const Entity&>(definition).supertypes) visit(*super, state);
        if (definition.kind == Definition::select)
            for (const Type& member : static_cast<const Select&>(definition).members)
                if (member.definition->kind != Definition::entity) visit(*member.definition, state);
        if (definition.kind == Definition::defined_type)
            if (auto* named = static_cast<const DefinedType&>(definition).type.definition)
                if (named->kind != Definition::entity) visit(*named, state);
        state[&definition] = 2;
    }

    // Finds for each `SELF\entity.attribute` the attribute that it means, and marks that as
    // redeclared. Also reports attributes that an ancestor has under the same name. The attribute
    // must stand in the named supertype itself; one that this supertype inherits isn't found.
    void redeclare() {
        // From the name of an attribute to the entities that declare it, so that the search for a
        // clash looks at these alone and not at every pair of entities.
        std::map<std::string, std::vector<const Entity*>> declared;
        for (const Entity& entity : m_schema.entities)
            for (const Attribute& attribute : entity.attributes) declared[attribute.name].push_back(&entity);
        for (Entity& entity : m_schema.entities) {
            for (const Attribute& attribute : entity.attributes)
                for (const Entity* other : declared[attribute.name])
                    if (other != &entity && entity.is_a(other))
                        fault(attribute.place,
                              "'" + other->name + "' has the attribute '" + attribute.name + "' already");
            for (Redeclaration& redeclaration : entity.redeclared) {
                redeclaration.declared_by = m_schema.find_entity(redeclaration.entity_name);
                if (!redeclaration.declared_by || redeclaration.declared_by == &entity ||
                    !entity.is_a(redeclaration.declared_by)) {
                    fault(redeclaration.place,
                          "'" + redeclaration.entity_name + "' is no supertype of '" + entity.name + "'");
                    continue;
                }
                // `declared_by` points to a const entity, so its index is used to reach the same
                // one for writing. This holds as long as `find_entity` returns pointers into
                // `m_schema.entities`.
                auto& attributes = m_schema.entities[redeclaration.declared_by - m_schema.entities.data()].attributes;
                auto found = std::find_if(attributes.begin(), attributes.end(), [&](const Attribute& attribute) {
                    return attribute.name == redeclaration.attribute_name;
                });
                if (found == attributes.end()) {
                    fault(redeclaration.place, "'" + redeclaration.entity_name + "' has no attribute '" +
                                                   redeclaration.attribute_name + "' to redeclare");
                    continue;
                }
                found->redeclared = true;
                // Points into the vector of the supertype's attributes, which must not change its
                // size from here on.
                redeclaration.attribute = &*found;
            }
        }
    }

    // Each line names entities joined by `&`: `circle & plane` becomes an entity
    // `circle_and_plane` with both as supertypes. They are kept apart from `entities`, whose
    // vector would otherwise grow and leave the resolved pointers dangling.
    void combine() {
        fs::path file = m_folder / "complex" / "combinations.txt";
        std::map<std::string, Place> names;
        for (const Line& line : read_lines(file)) {
            Entity combination;
            combination.combination = true;
            combination.subject = "complex";
            combination.place = line.place;
            std::istringstream words(line.text);
            std::string name, sign = "&";
            // Reads a name and a sign in turn. At the end of the line the second read fails and
            // leaves `sign` as `&`, so any other value afterwards is a word that stood in the
            // place of the sign: `a b` ends with `b`. The `continue` for an unknown name still
            // reads the sign.
            for (; sign == "&" && words >> name; words >> sign) {
                const Entity* component = m_schema.find_entity(name);
                if (!component) {
                    fault(line.place, "there is no entity '" + name + "'");
                    continue;
                }
                for (const Entity* other : combination.supertypes) {
                    // If one is an ancestor of the other, an instance of the descendant has both
                    // already.
                    if (other->is_a(component) || component->is_a(other))
                        fault(line.place, "'" + name + "' and '" + other->name + "' are already one");
                    // Alphabetical order leaves one spelling for each combination, so that `twice`
                    // can find a repeated one by its name.
                    if (other->name > name) fault(line.place, "'" + name + "' belongs before '" + other->name + "'");
                }
                combination.name += (combination.name.empty() ? "" : "_and_") + name;
                combination.supertype_names.push_back(name);
                combination.supertypes.push_back(component);
            }
            if (sign != "&") {
                fault(line.place, "expected '&' before '" + sign + "'");
                continue;
            }
            if (combination.supertypes.size() < 2) fault(line.place, "a combination needs two entities or more");
            twice(names, combination.name, line.place);
            if (m_schema.find(combination.name)) fault(line.place, "'" + combination.name + "' is an entity already");
            m_schema.combinations.push_back(std::move(combination));
        }
    }

    // Works from the inside out: for a list of lists the inner list is added first, then the
    // outer. Faults are for aggregates that the library has no class for; those for which
    // `innermost()` gives something are collected, and the remaining ones must be among the
    // library's own.
    void add_aggregate(const Type& declared, const Place& place) {
        const Type& type = declared.stored();
        if (!type.is_aggregate()) return;
        add_aggregate(*type.element, place);
        const Type& element = type.element->stored();
        bool enumerations = element.definition && element.definition->kind == Definition::enumeration;
        // Enumerations can stand in lists and sets but not in bags and arrays.
        if (enumerations && type.kind != Type::list && type.kind != Type::set) {
            fault(place, "the library has no class " + type.domain());
        } else if (type.innermost()) {
            // An aggregate that many attributes use is entered once, since `emplace` leaves a
            // known key alone.
            m_aggregates.emplace(std::pair(type.depth(), type.domain()), type);
        } else {
            std::string name = type.domain();
            bool known = type.depth() == 1 || std::count(std::begin(nested_values), std::end(nested_values), name);
            if (name.find("Binary") != std::string::npos || !known) fault(place, "the library has no class " + name);
        }
    }
    // Collects the aggregates of attributes and select members, then those that `aggregates.txt`
    // asks for in addition. The file is read last, so that a line for an aggregate that is in use
    // already can be reported as superfluous.
    void aggregates() {
        for (const Entity& entity : m_schema.entities)
            for (const Attribute& attribute : entity.attributes) add_aggregate(attribute.type, attribute.place);
        for (const Select& select : m_schema.selects)
            for (const Type& member : select.members) add_aggregate(member, select.place);
        for (const Line& line : read_lines(m_folder / "aggregates.txt")) {
            guarded([&] {
                Type type = parse_type(line);
                // `resolve` counts its faults and doesn't throw, so comparing the count tells
                // whether this line failed. Going on would mean working with a name that has no
                // definition.
                int faults = m_faults;
                resolve(type, line.place);
                if (m_faults > faults) return;
                if (m_aggregates.count({type.depth(), type.domain()}))
                    fault(line.place, "this aggregate is there already");
                add_aggregate(type, line.place);
            });
        }
        // The key starts with the depth, so shallower aggregates come before deeper ones, and
        // those of the same depth are in order of their names.
        for (auto& [key, type] : m_aggregates) m_schema.aggregates.push_back(type);
    }

    void short_names() {
        std::map<std::string, Place> names;
        for (const Line& line : read_lines(m_folder / "short_names.txt")) {
            std::istringstream words(line.text);
            std::string entity, name, more;
            // Exactly two words: the third read has to fail.
            if (!(words >> entity >> name) || words >> more) {
                fault(line.place, "expected an entity and its short name");
                continue;
            }
            if (!m_schema.find_entity(entity)) fault(line.place, "there is no entity '" + entity + "'");
            // A short name that is also a full name could mean two entities.
            if (m_schema.find_entity(name)) fault(line.place, "'" + name + "' is an entity's full name");
            twice(names, name, line.place);
            m_schema.short_names.emplace_back(entity, name);
        }
    }

    // Compares names after `accessor` has changed them, as it is the result that ends up in C++.
    // An attribute `size` would hide the member of the runtime.
    void check_accessors() {
        for (const Entity& entity : m_schema.entities) {
            for (const Attribute& attribute : entity.attributes) {
                std::string name = accessor(attribute.name);
                if (object_members.count(name))
                    fault(attribute.place, "the accessor '" + name + "' would hide one of the runtime's members");
                if (cpp_words.count(name))
                    fault(attribute.place, "'" + name + "' is a word of C++: its accessor needs a capital letter");
            }
        }
        for (const Select& select : m_schema.selects) {
            for (const Type& member : select.members) {
                std::string name = accessor(member.name);
                // A select member gets two accessors, with `is_` and with `_` in front. One named
                // `modified` would clash through `is_modified`, one named `address` through
                // `_address`.
                if (object_members.count("is_" + name) || object_members.count("_" + name))
                    fault(select.place, "the accessors of '" + name + "' would hide one of the runtime's members");
            }
        }
    }

    // Enumeration constants share one scope with each other and with the classes.
    void check_constants() {
        std::map<std::string, Place> names;
        // `emplace` and not `twice`, because `check_names` has compared the definitions with each
        // other; here they only take up their names.
        each_definition([&](const Definition& definition) { names.emplace(definition.cpp(), definition.place); });
        for (const Enumeration& enumeration : m_schema.enumerations) {
            // Entered before the items, so an item called `unset` is reported.
            twice(names, enumeration.cpp() + "_unset", enumeration.place);
            for (const std::string& item : enumeration.items)
                twice(names, enumeration.cpp() + "_" + item, enumeration.place);
        }
    }

    fs::path m_folder;
    Schema& m_schema;
    int m_faults = 0;
    std::map<std::pair<int, std::string>, Type> m_aggregates;  // by depth, then name
};

}  // namespace

// Returns true if there were no faults; after false the schema may be filled in part. The lists
// next to the sources are read outside `guarded`, so one that can't be opened ends the run here.
// Such an error has no line, so none is printed.
bool read_schema(const fs::path& folder, Schema& schema) {
    try {
        return Reader(folder, schema).read();
    } catch (const SourceError& error) {
        std::cerr << error.place.file << ": error: " << error.what() << '\n';
    } catch (const fs::filesystem_error& error) {
        std::cerr << "error: " << error.what() << '\n';
    }
    return false;
}
