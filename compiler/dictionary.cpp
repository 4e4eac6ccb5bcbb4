/*
 * Writes the dictionary that describes the types at run time, as constant tables in C++ source.
 * Three dictionaries are built first, in which things refer to each other by name: additions to
 * the runtime's own, the header section of exchange files, and the schema. Tables then numbers
 * their objects, replaces names by numbers and appends the records to common tables. Domain
 * numbers are kept from one dictionary to the next, so a later one can refer to an earlier one but
 * not the other way round. Object identifiers are given out in the order of the objects, so the
 * order in which things are added is part of the result.
 */
#include "dictionary.h"

#include <algorithm>
#include <map>
#include <sstream>
#include <stdexcept>
#include <unordered_map>

namespace {

using std::string;
using std::vector;

// The runtime's own types that a dictionary refers to, in the order of their numbers.
const char* const builtin_types[] = {
    "VeldAttribute", "ListOfInteger",    "ListOfDouble",      "ListOfFloat",         "ListOfString",
    "ListOfBoolean", "ListOfVeldObject", "ArrayOfInteger",    "ArrayOfDouble",       "ArrayOfFloat",
    "ArrayOfString", "ArrayOfBoolean",   "ArrayOfVeldObject", "SetOfInteger",        "SetOfDouble",
    "SetOfFloat",    "SetOfString",      "SetOfBoolean",      "SetOfVeldObject",     "BagOfInteger",
    "BagOfDouble",   "BagOfFloat",       "BagOfString",       "BagOfBoolean",        "BagOfVeldObject",
    "VeldSTR",       "VeldDomain",       "VeldStructure",     "ListOfVeldAttribute", "ListOfVeldDomain",
    "VeldPtrList",   "VeldPtrBag",       "VeldPtrSet",        "VeldPtrArray",        "double",
    "int",           "VeldBoolean",      "VeldBinarySTR",     "VeldLogical",         "VeldEnum",
    "VeldEnumList",  "VeldUnion",        "VeldEnumSet",
};

// Which class a combined record gets when none fits it exactly: one that keeps what these hold.
const char* const fit_priority[] = {
    "angularity_tolerance",
    "circular_runout_tolerance",
    "coaxiality_tolerance",
    "concentricity_tolerance",
    "conversion_based_unit",
    "cylindricity_tolerance",
    "datum_feature",
    "derived_unit",
    "dimensional_size",
    "flatness_tolerance",
    "geometric_representation_context",
    "geometric_tolerance_with_datum_reference",
    "geometric_tolerance_with_modifiers",
    "global_uncertainty_assigned_context",
    "global_unit_assigned_context",
    "line_profile_tolerance",
    "measure_representation_item",
    "parallelism_tolerance",
    "perpendicularity_tolerance",
    "position_tolerance",
    "roundness_tolerance",
    "si_unit",
    "straightness_tolerance",
    "surface_profile_tolerance",
    "symmetry_tolerance",
    "total_runout_tolerance",
};

// A dictionary by names, before its objects have numbers.
struct Dictionary {
    // The domain is a name that Tables::domain() must find: a builtin type, or a domain of this
    // dictionary or of one added before.
    struct Attribute {
        string name;
        string domain;
        bool optional = false;
    };
    struct Domain {
        string name;
        vector<string> supers;
        vector<Attribute> attributes;
    };
    // Says for a named type which domain stores its values and, if it was declared on another
    // defined type, which one.
    struct DefinedType {
        string name;
        string stored_as;
        string declared_on;  // another defined type, or empty
    };
    // An entity that gives an inherited attribute a narrower type. The attribute must belong to a
    // domain of the same dictionary, because attribute numbers are not kept any longer.
    struct Refined {
        string declared_by;
        string attribute;
        string refined_by;
    };
    // A list of domains that is found by its name, unlike the lists of supertypes.
    struct DomainNames {
        string name;
        vector<string> domains;
    };
    // Identifiers that exchange between designs knows objects by: a prefix and the low parts it gives out.
    struct Identifiers {
        // An index into oid_prefixes.
        int prefix;
        int first;
        int count;
    };

    string name;
    int pass;
    // Used up one after the other, in this order.
    vector<Identifiers> identifiers;
    vector<Domain> domains;
    vector<DefinedType> defined_types;
    vector<Refined> refined;
    vector<DomainNames> lists;
    // With -1 the lists take their identifiers from the same supply as the other objects.
    int list_prefix = -1;  // of the named lists, where they have one of their own
};

// Other systems know objects by these, so none may change. A new one goes to the end and differs from all others.
constexpr unsigned char oid_prefixes[][20] = {
    {0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x2c, 0x02, 0x7e,
     0x66, 0x00, 0x00, 0x0b, 0x31, 0x04, 0x00, 0x00, 0x00, 0x00},
    {0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x2d, 0x19, 0xbe,
     0x2f, 0x00, 0x00, 0x70, 0x9c, 0x0c, 0x00, 0x00, 0x00, 0x00},
    {0x00, 0x80, 0x71, 0x05, 0x61, 0x00, 0x00, 0x2e, 0x85, 0xf1,
     0x1a, 0x00, 0x00, 0x4f, 0x1b, 0x03, 0x00, 0x00, 0x00, 0x00},
    {0x02, 0x80, 0xa0, 0x95, 0x85, 0x00, 0x00, 0x38, 0xf3, 0x87,
     0xbe, 0x00, 0x00, 0x66, 0x02, 0x00, 0x00, 0x00, 0x00, 0x00},
    {0x00, 0x80, 0x71, 0x05, 0x61, 0x00, 0x00, 0x2d, 0x9a, 0x64,
     0x52, 0x00, 0x00, 0x2e, 0x51, 0x02, 0x00, 0x00, 0x00, 0x00},
    {0x02, 0x80, 0xa0, 0x95, 0x85, 0x00, 0x00, 0x39, 0x34, 0x02,
     0x46, 0x00, 0x00, 0x4e, 0xa7, 0x01, 0x00, 0x00, 0x00, 0x00},
    {0x01, 0x00, 0x00, 0x04, 0xd2, 0x00, 0x00, 0x3a, 0xe5, 0xae,
     0xdc, 0x00, 0x00, 0x16, 0x2e, 0x01, 0x00, 0x00, 0x00, 0x00},
    {0x01, 0x00, 0x00, 0x04, 0xd2, 0x00, 0x00, 0x66, 0x8e, 0x90,
     0xbb, 0x00, 0x00, 0x54, 0xfc, 0x00, 0x00, 0x00, 0x00, 0x00},
    {0x01, 0x00, 0x00, 0x04, 0xd2, 0x00, 0x00, 0x66, 0x8e, 0x90,
     0xbb, 0x00, 0x00, 0x54, 0xfc, 0x01, 0x00, 0x00, 0x00, 0x00},
    {0x01, 0x00, 0x00, 0x04, 0xd2, 0x00, 0x00, 0x66, 0x8e, 0x90,
     0xbb, 0x00, 0x00, 0x54, 0xfc, 0x02, 0x00, 0x00, 0x00, 0x00},
    {0x01, 0x00, 0x00, 0x04, 0xd2, 0x00, 0x00, 0x66, 0x8e, 0x90,
     0xbb, 0x00, 0x00, 0x54, 0xfc, 0x05, 0x02, 0x00, 0x00, 0x00},
    {0x01, 0x00, 0x00, 0x04, 0xd2, 0x00, 0x00, 0x66, 0x8e, 0x90,
     0xbb, 0x00, 0x00, 0x54, 0xfc, 0x03, 0x00, 0x00, 0x00, 0x00},
    {0x01, 0x00, 0x00, 0x04, 0xd2, 0x00, 0x00, 0x66, 0x8e, 0x90,
     0xbb, 0x00, 0x00, 0x54, 0xfc, 0x04, 0x00, 0x00, 0x00, 0x00},
};
// A prefix used as a whole gives out the low parts 0 to 4095.
constexpr int all_low_parts = 4096;

// What the runtime's own dictionary lacks: aggregates of aggregates, and the classes that describe defined types and
// redeclared attributes.
Dictionary extensions() {
    // The counts add up to 512, exactly the objects made here: 131 attributes, 127 lists of
    // attributes, 127 lists of supertypes and 127 domains. One more domain with one attribute
    // needs four more identifiers.
    Dictionary dictionary{"lintel_extensions", 0, {{0, 1, 480}, {1, 0, 4}, {2, 0, 20}, {3, 0, 8}}, {}, {}, {}, {}};
    auto add = [&](const string& name, const string& super, vector<Dictionary::Attribute> attributes) {
        dictionary.domains.push_back({name, {super}, std::move(attributes)});
    };
    const char* const elements[] = {"Integer", "Double", "Float", "String", "Boolean", "VeldObject"};
    // Each kind gives 24 aggregates of two levels and 6 of three levels of the same kind, 120
    // together. The single attribute tells the element: ListOfSetOfDouble has one named
    // SetOfDouble, of the domain with that name.
    for (string kind : {"List", "Bag", "Set", "Array"}) {
        string outer = kind + "Of";
        for (string inner : {"ListOf", "ArrayOf", "SetOf", "BagOf"})
            for (string element : elements)
                add(outer + inner + element, "VeldPtr" + kind, {{inner + element, inner + element}});
        for (string element : elements)
            add(outer + outer + outer + element, "VeldPtr" + kind,
                {{outer + outer + element, outer + outer + element}});
    }
    // The loops make three levels of the same kind only, so this mixed one is added by itself.
    add("ListOfListOfArrayOfDouble", "VeldPtrList", {{"ListOfArrayOfDouble", "ListOfArrayOfDouble"}});
    // Tables::add() fills in attributes of this class and the next by name, so the names must
    // match those it uses. A class may refer to itself, as express_def does, because domains get
    // their numbers before records are written.
    add("VeldDefType", "VeldStructure",
        {{"name", "VeldSTR"}, {"veld_def", "VeldDomain"}, {"express_def", "VeldDefType"}});
    add("VeldRefined", "VeldStructure",
        {{"refined_att", "VeldAttribute"}, {"refined_by", "VeldDomain"}, {"refined_to", "VeldDomain"}});
    add("ListOfVeldDefType", "VeldPtrList", {{"VeldDefType", "VeldDefType"}});
    add("ListOfVeldRefined", "VeldPtrList", {{"VeldRefined", "VeldRefined"}});
    add("BagOfVeldStructure", "VeldPtrBag", {{"VeldStructure", "VeldStructure"}});
    add("SetOfVeldStructure", "VeldPtrSet", {{"VeldStructure", "VeldStructure"}});
    return dictionary;
}

// The records in the header of an exchange file.
Dictionary header_section() {
    constexpr bool optional = true;
    vector<string> root = {"VeldStructure"};
    return {"header_section_schema",
            1,
            {{4, 0, 19}, {5, 0, 11}, {6, 0, 6}},
            {
                {"file_description", root, {{"description", "ListOfString"}, {"implementation_level", "VeldSTR"}}},
                {"file_name",
                 root,
                 {{"name", "VeldSTR"},
                  {"time_stamp", "VeldSTR"},
                  {"author", "ListOfString"},
                  {"organization", "ListOfString"},
                  {"preprocessor_version", "VeldSTR"},
                  {"originating_system", "VeldSTR"},
                  {"authorisation", "VeldSTR"}}},
                {"file_schema", root, {{"schema_identifiers", "ListOfString"}}},
                {"section_language", root, {{"section", "VeldSTR", optional}, {"default_language", "VeldSTR"}}},
                {"section_context", root, {{"section", "VeldSTR", optional}, {"context_identifiers", "ListOfString"}}},
                {"file_population",
                 root,
                 {{"governing_schema", "VeldSTR"},
                  {"determination_method", "VeldSTR"},
                  {"governed_sections", "SetOfString", optional}}},
            },
            {},
            {},
            {}};
}

Dictionary::Domain aggregate_domain(const Type& type) {
    const char* kind = type.kind == Type::list  ? "List"
                       : type.kind == Type::set ? "Set"
                       : type.kind == Type::bag ? "Bag"
                                                : "Array";
    // The element is described by the type that stores it, not by a defined type's name.
    const Type& element = type.element->stored();
    // Lists and sets of enumerations have bases of their own. builtin_types has no such base for
    // bags and arrays, so for these Tables::domain() would throw.
    bool enumeration = element.definition && element.definition->kind == Definition::enumeration;
    return {
        type.domain(), {string(enumeration ? "VeldEnum" : "VeldPtr") + kind}, {{element.domain(), element.domain()}}};
}

// Select members keep the names of types in exchange files; this tells what stores their values.
vector<Dictionary::DefinedType> defined_types(const Schema& schema) {
    // The map keeps one entry for a name and sorts them, so the order does not depend on which
    // select mentions a type first.
    std::map<string, Dictionary::DefinedType> found;
    // A lambda cannot name itself, so it gets itself as a parameter in order to recurse.
    auto add = [&](const Type& type, auto& add) -> void {
        // Entities and types without a name need no entry.
        if (type.kind != Type::named || type.definition->kind == Definition::entity) return;
        Dictionary::DefinedType entry{type.name, type.domain(), ""};
        if (type.definition->kind == Definition::defined_type) {
            const Type& declared_on = static_cast<const DefinedType*>(type.definition)->type;
            if (declared_on.kind == Type::named) entry.declared_on = declared_on.name;
            // The type underneath is added as well, so that declared_on finds an entry when
            // Tables::add() looks it up. If A is declared on B and B on a real number, A refers to
            // B and B to nothing.
            add(declared_on, add);
        }
        found.emplace(type.name, entry);
    };
    for (const Select& select : schema.selects)
        for (const Type& member : select.members) add(member, add);

    vector<Dictionary::DefinedType> types;
    for (auto& [name, type] : found) types.push_back(type);
    return types;
}

Dictionary merged(const Schema& schema) {
    // Prefix 10 is missing among the identifiers because it is kept for the named lists. The
    // prefixes 7, 8, 9, 11 and 12 give the other objects 20,480 identifiers.
    Dictionary dictionary{schema.name,
                          1,
                          {{7, 0, all_low_parts}, {8, 0, all_low_parts}, {9, 0, all_low_parts}},
                          {},
                          defined_types(schema),
                          {},
                          {},
                          10};
    // A prefix added at the end of oid_prefixes is taken up here without further changes.
    for (int prefix = 11; prefix < static_cast<int>(std::size(oid_prefixes)); ++prefix)
        dictionary.identifiers.push_back({prefix, 0, all_low_parts});
    auto add_entity = [&](const Entity& entity) {
        Dictionary::Domain domain{entity.name, {}, {}};
        for (const Entity* supertype : entity.supertypes) domain.supers.push_back(supertype->name);
        // An entity without supertypes stands directly below the runtime's base class, as
        // write_class() in classes.cpp has it.
        if (domain.supers.empty()) domain.supers = {"VeldStructure"};
        for (const Attribute& attribute : entity.attributes)
            domain.attributes.push_back({attribute.name, attribute.type.domain(), attribute.optional});
        dictionary.domains.push_back(domain);
    };
    // Entities, combinations, selects, enumerations and aggregates follow in this order, which
    // decides the identifiers of their objects.
    vector<string> abstract, complex;
    for (const Entity& entity : schema.entities) {
        add_entity(entity);
        if (entity.abstract) abstract.push_back(entity.name);
        for (const Redeclaration& redeclared : entity.redeclared)
            dictionary.refined.push_back({redeclared.declared_by->name, redeclared.attribute->name, entity.name});
    }
    for (const Entity& combination : schema.combinations) {
        add_entity(combination);
        complex.push_back(combination.name);
    }
    for (const Select& select : schema.selects) {
        Dictionary::Domain domain{select.name, {"VeldUnion"}, {}};
        // The underscore belongs to the name under which the select's class registers the member.
        for (const Type& member : select.members) domain.attributes.push_back({"_" + member.name, member.domain()});
        dictionary.domains.push_back(domain);
    }
    for (const Enumeration& enumeration : schema.enumerations) {
        Dictionary::Domain domain{enumeration.name, {"VeldEnum"}, {}};
        // An item's place in the list is its value, since the generated enumeration counts the
        // same items from 0.
        for (const string& item : enumeration.items) domain.attributes.push_back({item, "int"});
        dictionary.domains.push_back(domain);
    }
    for (const Type& aggregate : schema.aggregates) dictionary.domains.push_back(aggregate_domain(aggregate));

    // The place of a list gives its low part: 1 for the abstract entities, 2 for the priorities, 3
    // for the combinations. Another order would give them other identifiers.
    dictionary.lists = {{"_____VELD_ABSTRACT", abstract},
                        {"_____VELD_FIT_PRIORITY", {std::begin(fit_priority), std::end(fit_priority)}},
                        {"_____VELD_COMPLEX", complex}};
    return dictionary;
}

// Numbers the objects and writes their records.
class Tables {
public:
    Tables() {
        int number = 0;
        // Builtin types get negative numbers, VeldAttribute -1 and ListOfInteger -2, and so cannot
        // be confused with objects, which count from 0.
        for (const char* name : builtin_types) m_domains[name] = --number;
        // Puts the empty text at 0, so that a 0 in a record means no name.
        text("");
    }

    void add(const Dictionary& dictionary);
    void add_aliases(vector<std::pair<string, string>> short_names);
    string source() const;

private:
    struct Table {
        std::ostringstream records;
        int count = 0;

        // Writes one row: add(4, 7) appends {4,7}, and a line break. The separator is a brace
        // before the first field and a comma before the others.
        template <class... Field> void add(const Field&... fields) {
            const char* separator = "{";
            ((records << separator << fields, separator = ","), ...);
            records << "},\n";
            ++count;
        }
    };

    int text(const string& text) {
        // Gives a text's place in the one array of characters and stores equal texts once. After
        // the empty text at 0, "name" goes to 1 and takes five places with its final 0, so the
        // next new text starts at 6.
        auto [place, is_new] = m_text_places.emplace(text, m_text_size);
        if (is_new) {
            // The characters become literals as they are, so a text must not contain a single
            // quote or a backslash.
            for (char c : text) m_texts << '\'' << c << "',";
            m_texts << "0,\n";
            m_text_size += static_cast<int>(text.size()) + 1;
        }
        return place->second;
    }
    int domain(const string& name) const {
        auto found = m_domains.find(name);
        // Also thrown when a dictionary refers to a domain of one that is added later.
        if (found == m_domains.end()) throw std::logic_error("the dictionary has no domain " + name);
        return found->second;
    }

    Table m_designs, m_objects, m_refs, m_strings, m_aliases;
    std::ostringstream m_texts;
    int m_text_size = 0;
    std::unordered_map<string, int> m_text_places;
    std::unordered_map<string, int> m_domains;  // numbers of the domains of all dictionaries so far
};

// Objects are numbered kind by kind, each kind in the order of the domains. Only then can they refer to each other.
void Tables::add(const Dictionary& dictionary) {
    vector<const Dictionary::Attribute*> attributes;
    std::unordered_map<string, int> attribute_numbers;
    // The numbers are worked out before any record exists: refined attributes, defined types,
    // attributes, lists of attributes, lists of domains, domains. The records below must be
    // written in just this order, since an object's number is its place in the table. The header
    // section follows 512 objects, so its attributes are 512 to 528, their lists 529 to 535 with
    // the optional ones last, the lists of supertypes 536 to 541 and the domains 542 to 547.
    int first_refined = m_objects.count;
    int first_defined_type = first_refined + static_cast<int>(dictionary.refined.size());
    int first_attribute = first_defined_type + static_cast<int>(dictionary.defined_types.size());
    vector<int> optionals;
    for (const Dictionary::Domain& domain : dictionary.domains)
        for (const Dictionary::Attribute& attribute : domain.attributes) {
            int number = first_attribute + static_cast<int>(attributes.size());
            // The domain is part of the key because different domains may have attributes of the
            // same name.
            attribute_numbers[domain.name + '.' + attribute.name] = number;
            if (attribute.optional) optionals.push_back(number);
            attributes.push_back(&attribute);
        }
    int domain_count = static_cast<int>(dictionary.domains.size());
    int first_attribute_list = first_attribute + static_cast<int>(attributes.size());
    // The comparison adds 1 if there is a list of optional attributes.
    int first_domain_list = first_attribute_list + domain_count + !optionals.empty();
    int first_domain = first_domain_list + domain_count + static_cast<int>(dictionary.lists.size());
    // A domain whose name is known already replaces the earlier number, for this dictionary and
    // those after it.
    for (int i = 0; i < domain_count; ++i) m_domains[dictionary.domains[i].name] = first_domain + i;

    std::unordered_map<string, int> defined_type_numbers;
    // The size of the map serves as the position, which holds as long as no name comes twice;
    // defined_types() takes care of that.
    for (const Dictionary::DefinedType& type : dictionary.defined_types)
        defined_type_numbers.emplace(type.name, first_defined_type + static_cast<int>(defined_type_numbers.size()));

    auto identifiers = dictionary.identifiers.begin();
    int given = 0;
    auto object = [&](int type, std::size_t size = 0, const string& name = "", std::size_t list = 0) {
        // A named list with a prefix of its own uses its list number as the low part, so its
        // identifier does not change when the schema gets more objects.
        if (list && dictionary.list_prefix >= 0) {
            m_objects.add(type, dictionary.list_prefix, list, size, text(name));
        } else {
            // The next prefix is looked for only when another object needs it, so using up the
            // last identifier exactly is no error. In the extensions the 481st object gets prefix
            // 1 and low part 0.
            if (given == identifiers->count) {
                if (++identifiers == dictionary.identifiers.end())
                    throw std::length_error("object identifiers of " + dictionary.name +
                                            " are used up: add one more prefix to oid_prefixes in " __FILE__);
                given = 0;
            }
            m_objects.add(type, identifiers->prefix, identifiers->first + given++, size, text(name));
        }
        return m_objects.count - 1;
    };
    // A reference from an attribute names the attribute and has position 0; one from a list has no
    // name and gives the position.
    auto refer = [&](int owner, const char* attribute, int value) { m_refs.add(owner, text(attribute), 0, value); };
    auto call = [&](int owner, const string& name) { m_strings.add(owner, text("name"), text(name)); };
    auto element = [&](int owner, int position, int value) { m_refs.add(owner, 0, position, value); };

    for (const Dictionary::Refined& refined : dictionary.refined) {
        int number = object(domain("VeldRefined"));
        refer(number, "refined_att", attribute_numbers.at(refined.declared_by + '.' + refined.attribute));
        refer(number, "refined_by", domain(refined.refined_by));
    }
    for (const Dictionary::DefinedType& type : dictionary.defined_types) {
        int number = object(domain("VeldDefType"));
        refer(number, "veld_def", domain(type.stored_as));
        // A type declared on a basic type has no such reference.
        if (!type.declared_on.empty()) refer(number, "express_def", defined_type_numbers.at(type.declared_on));
        call(number, type.name);
    }
    for (const Dictionary::Attribute* attribute : attributes) {
        int number = object(domain("VeldAttribute"));
        refer(number, "domain", domain(attribute->domain));
        call(number, attribute->name);
    }
    // The attributes were numbered domain by domain in this same order, so counting on gives each
    // list its own ones.
    int next_attribute = first_attribute;
    for (const Dictionary::Domain& entry : dictionary.domains) {
        int number = object(domain("ListOfVeldAttribute"), entry.attributes.size());
        for (std::size_t i = 0; i < entry.attributes.size(); ++i)
            element(number, static_cast<int>(i), next_attribute++);
    }
    // Its list number follows those of the named lists: with the schema's three it is 4, and a
    // fourth list would make it 5.
    if (!optionals.empty()) {
        int number =
            object(domain("ListOfVeldAttribute"), optionals.size(), "_____VELD_OPTIONALS", dictionary.lists.size() + 1);
        for (std::size_t i = 0; i < optionals.size(); ++i) element(number, static_cast<int>(i), optionals[i]);
    }
    auto domain_list = [&](const vector<string>& domains, const string& name = "", std::size_t list = 0) {
        int number = object(domain("ListOfVeldDomain"), domains.size(), name, list);
        for (std::size_t i = 0; i < domains.size(); ++i) element(number, static_cast<int>(i), domain(domains[i]));
    };
    // One list for each domain, even if it is short, so that list i belongs to domain i below.
    for (const Dictionary::Domain& entry : dictionary.domains) domain_list(entry.supers);
    for (std::size_t i = 0; i < dictionary.lists.size(); ++i)
        domain_list(dictionary.lists[i].domains, dictionary.lists[i].name, i + 1);
    for (int i = 0; i < domain_count; ++i) {
        const string& name = dictionary.domains[i].name;
        int number = object(domain("VeldDomain"), 0, name);
        // The lists stand in the order of the domains, so adding the same i finds the right ones.
        refer(number, "listOfSuper", first_domain_list + i);
        refer(number, "listOfAttribute", first_attribute_list + i);
        call(number, name);
    }
    // Both counts include the earlier designs: the extensions end at 512 and the header section at
    // 548. A design's objects thus begin where those of the design before end.
    m_designs.add(text(dictionary.name), m_objects.count, m_aliases.count, dictionary.pass);
}

void Tables::add_aliases(vector<std::pair<string, string>> short_names) {
    // Sorted by entity, so the table does not depend on the order in the schema.
    std::sort(short_names.begin(), short_names.end());
    for (auto& [entity, short_name] : short_names) m_aliases.add(text(entity), text(short_name));
}

string Tables::source() const {
    std::ostringstream out;
    out << "// Written by the schema compiler.\n#include <dictionary_tables.h>\n\nnamespace {\n\n";
    // A table needs at least one row, since standard C++ has no arrays of size zero.
    auto rows = [&](const char* type, const char* name, const Table& table) {
        out << "constexpr " << type << ' ' << name << "[] = {\n" << table.records.str() << "};\n\n";
    };
    rows("MeklibEmbeddedDesign", "designs", m_designs);
    rows("MeklibEmbeddedObject", "objects", m_objects);
    rows("MeklibEmbeddedRef", "refs", m_refs);
    rows("MeklibEmbeddedString", "strings", m_strings);
    rows("MeklibAliasPair", "aliases", m_aliases);

    out << "constexpr unsigned char prefixes[][20] = {\n";
    for (auto& prefix : oid_prefixes) {
        const char* separator = "{";
        // As unsigned the byte is printed as a number; as unsigned char it would be printed as a
        // character.
        for (unsigned byte : prefix) {
            out << separator << byte;
            separator = ",";
        }
        out << "},\n";
    }
    out << "};\n\nVeldTypePtr* const builtin_types[] = {\n";
    // Written from the same array that gave the negative numbers, so -1 belongs to the first entry
    // and -2 to the second.
    for (const char* name : builtin_types) out << "&veldtype_" << name << ",\n";
    out << "};\n\n}  // namespace\n\n";

    // The number of rows is left to the compiler, which divides the size of the array by that of a
    // row. For the prefixes a row is 20 bytes.
    auto table = [&](const char* type, const char* name, const char* records) {
        out << "const MeklibTable<" << type << "> " << name << " = {" << records << ", sizeof " << records
            << " / sizeof *" << records << "};\n";
    };
    table("MeklibEmbeddedDesign", "meklib_embedded_designs", "designs");
    table("MeklibEmbeddedObject", "meklib_embedded_objects", "objects");
    table("MeklibEmbeddedRef", "meklib_embedded_refs", "refs");
    table("MeklibEmbeddedString", "meklib_embedded_strings", "strings");
    table("MeklibAliasPair", "meklib_embedded_aliases", "aliases");
    table("unsigned char[20]", "meklib_oid_prefixes", "prefixes");
    table("VeldTypePtr*", "meklib_builtin_types", "builtin_types");
    // The texts are collected while records are added, so every dictionary must be in before this
    // is called.
    out << "const char meklib_embedded_texts[] = {\n" << m_texts.str() << "};\n";
    return out.str();
}

}  // namespace

string dictionary_source(const Schema& schema) {
    Tables tables;
    // Comes first because the schema's defined types and refined attributes are objects of
    // VeldDefType and VeldRefined, which are added here.
    tables.add(extensions());
    tables.add(header_section());
    tables.add_aliases(schema.short_names);  // a design has the aliases that stand before its own end
    tables.add(merged(schema));
    return tables.source();
}
