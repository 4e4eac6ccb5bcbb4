/*
 * Turns a schema into C++ source text: a header and a source file for each definition, and two
 * texts about the whole library, one that declares the types and one that loads them.
 * class_files() first groups the schema's classes, so that aggregates share the files of the
 * definition before them; the members of ClassFile then write the texts according to the kind of
 * definition. The results are returned as strings and no file is opened here. Header and source
 * must agree on the names of fields and on the order of a select's members, so a change to one
 * usually needs the same change in the other.
 */
#include "classes.h"

#include <set>
#include <sstream>

namespace {

// A class mek_line of the subject geometry gives meklib/geometry/mek_line.h.
std::string header_of(const Definition& definition) {
    return "meklib/" + definition.subject + '/' + definition.cpp() + ".h";
}

// What a header needs for a value of the type beyond its declaration: the constants of an enumeration.
void add_header(std::set<std::string>& headers, const Type& declared) {
    // Classes are used through pointers, for which a declaration is enough. An enumeration is held
    // by value and its field starts with a constant of it, so its definition has to be there.
    const Type& type = declared.stored();
    if (type.kind == Type::named && type.definition->kind == Definition::enumeration)
        headers.insert(header_of(*type.definition));
    if (type.depth() > 1 && !type.innermost()) headers.insert("meklib/nested_values.h");
}

void write_includes(std::ostream& out, const std::set<std::string>& headers) {
    // The set puts the headers in alphabetical order and names each once, so the text does not
    // depend on the order of attributes.
    for (const std::string& header : headers) out << "#include <" << header << ">\n";
}

constexpr std::size_t line_length = 120;

// A member function of one statement.
void write_function(std::ostream& out, const std::string& head, const std::string& body, const char* comment = "") {
    std::string line = "    " + head + " { " + body + "; }" + comment;
    // The comment counts in the length, and a line of exactly 120 characters still stays whole. In
    // the longer form the comment moves behind the opening brace.
    if (line.size() > line_length) line = "    " + head + " {" + comment + "\n        " + body + ";\n    }";
    out << line << '\n';
}

// Items separated by commas, on as many lines as they need.
void write_list(std::ostream& out, const std::string& head, const std::vector<std::string>& items, const char* end) {
    std::string line = head;
    for (const std::string& item : items) {
        // The last item is recognised by its address, so an equal string earlier in the list is
        // not taken for it. With no items at all, only the head is written, without the end or a
        // line break.
        std::string next = item + (&item == &items.back() ? end : ",");
        if (line.size() + next.size() > line_length) {
            // Cuts the space that follows the last comma before the line is broken.
            line.erase(line.find_last_not_of(' ') + 1);
            out << line << '\n';
            line = "        ";
        }
        line += next + (&item == &items.back() ? "\n" : " ");
    }
    out << line;
}

void write_attribute(std::ostream& out, const Attribute& attribute) {
    const Type& type = attribute.type.stored();
    std::string name = accessor(attribute.name), field = "m_" + attribute.name, cpp = type.cpp();
    // Numbers and char* are passed as they are, the rest through a pointer; enumerations are put
    // right below.
    std::string pointer = type.is_number() || cpp == "char*" ? cpp : cpp + '*';
    bool is_text = type.kind == Type::text || type.kind == Type::binary;
    bool is_enumeration = type.kind == Type::named && type.definition->kind == Definition::enumeration;

    if (is_enumeration) pointer = cpp;
    std::string get = field;
    // Numbers, texts and enumerations are returned straight from the field, while aggregates and
    // references go through a function that also gets the owner. For a number with the accessor
    // radius and the C++ type double this writes: double radius() { return m_radius; }
    if (type.is_aggregate())
        get = "veld_aggregate(this, " + field + ", " + type.descriptor() + ')';
    else if (!type.is_number() && !is_text && !is_enumeration)
        get = "veld_reference(this, " + field + ')';
    // The plain store serves references, enumerations and numbers that must have a value; the
    // cases below replace it for the others. An optional number has a case of its own because its
    // field starts as 0, which may also be a real value.
    std::string set = "veld_store(this, " + field + ", value)";
    if (type.is_aggregate())
        set = "veld_store_aggregate(this, " + field + ", value)";
    else if (is_text)
        set = "veld_update_prim(this, &" + field + ", value)";
    else if (type.is_number() && (attribute.optional || attribute.redeclared))
        set = "veld_store_optional(this, " + field + ", value)";

    write_function(out, pointer + ' ' + name + "()", "return " + get, attribute.optional ? "  // optional" : "");
    // A text is taken as const char* though the getter returns the field's own type.
    write_function(out, "void " + name + '(' + (is_text ? "const char*" : pointer) + " value)", set);
}

void write_field(std::ostream& out, const Attribute& attribute) {
    const Type& type = attribute.type.stored();
    std::string cpp = type.cpp();
    out << "    ";
    // An enumeration cannot start with 0, which is its first item, so it starts with its _unset
    // constant. Numbers start with 0 and pointers with null. A char* is a pointer already and gets
    // no second star.
    if (type.kind == Type::named && type.definition->kind == Definition::enumeration)
        out << cpp << " m_" << attribute.name << " = " << cpp << "_unset;\n";
    else if (type.is_number())
        out << cpp << " m_" << attribute.name << " = 0;\n";
    else
        out << cpp << (cpp == "char*" ? " m_" : "* m_") << attribute.name << " = nullptr;\n";
}

void write_class(std::ostream& out, const Entity& entity) {
    std::set<std::string> headers;
    // A base class must be complete, so the supertypes' headers are included and not just their
    // declarations.
    for (const Entity* super : entity.supertypes) headers.insert(header_of(*super));
    // A supertype's header brings these two along, directly or through its own supertypes. The
    // test has to stand before the attributes add their headers, or a class without supertypes
    // could end up without them.
    if (headers.empty()) headers = {"meklib/declarations.h", "veld/schema_class.h"};
    for (const Attribute& attribute : entity.attributes) add_header(headers, attribute.type);
    write_includes(out, headers);

    // The class itself stands first in names, as the entity macro wants it, and its bases follow;
    // the loop therefore starts at 1.
    std::vector<std::string> bases, names = {entity.cpp()};
    for (const Entity* super : entity.supertypes) names.push_back(super->cpp());
    if (entity.supertypes.empty()) names.push_back("VeldStructure");
    // Virtual bases leave one copy of a supertype that is reached by several ways.
    for (std::size_t i = 1; i < names.size(); ++i) bases.push_back("public virtual " + names[i]);
    out << '\n';
    write_list(out, "class VELD_CLASS " + entity.cpp() + " : ", bases, " {");
    write_list(out, "    VELD_ENTITY(MEKLIB_API, ", names, ")");
    if (!entity.attributes.empty()) {
        out << "public:\n";
        for (const Attribute& attribute : entity.attributes) write_attribute(out, attribute);
        out << "\nprivate:\n";
        for (const Attribute& attribute : entity.attributes) write_field(out, attribute);
    }
    out << "};\n";
}

void write_class(std::ostream& out, const Select& select) {
    std::set<std::string> headers = {"meklib/declarations.h", "veld/schema_class.h"};
    for (const Type& member : select.members) add_header(headers, member);
    write_includes(out, headers);

    out << "\nclass VELD_CLASS " << select.cpp() << " : public VeldUnion {\n    VELD_SELECT(MEKLIB_API, "
        << select.cpp() << ")\n"
        << "public:\n";
    // The position is what the accessors pass to the runtime. source_text() registers the members
    // in the same order, so position 2 means the third variable there.
    int position = 0;
    for (const Type& member : select.members) {
        const Type& type = member.stored();
        std::string name = accessor(member.name), cpp = type.cpp(), at = std::to_string(position++);
        // The type that is returned and the type that is taken are kept apart because they differ
        // for texts.
        std::string get, value = cpp;
        switch (type.kind) {
            case Type::text:
            case Type::binary:
                get = "text(" + at + ')', value = "const char*";
                break;
            case Type::real:
                get = "real(" + at + ')';
                break;
            case Type::integer:
                get = "integer(" + at + ')';
                break;
            case Type::boolean:
            case Type::logical:
                get = "byte(" + at + ')';
                break;
            default:
                if (type.kind == Type::named && type.definition->kind == Definition::enumeration) {
                    // The runtime hands out the number of the item, which has to be cast to the
                    // enumeration.
                    get = "static_cast<" + cpp + ">(enumeration(" + at + "))";
                } else {
                    get = "reference<" + cpp + ">(" + at + ", " + type.descriptor() + ')';
                    // Makes both types pointers. It must follow the line above, which needs the
                    // class name without a star: reference<mek_line>(0, ...) belongs to an
                    // accessor that returns mek_line*.
                    value = cpp += '*';
                }
        }
        write_function(out, "char is_" + name + "()", "return holds(" + at + ')');
        write_function(out, cpp + " _" + name + "()", "return " + get);
        write_function(out, "void _" + name + '(' + value + " value)", "put(" + at + ", value)");
    }
    out << "};\n";
}

void write_class(std::ostream& out, const Enumeration& enumeration, bool has_aggregates) {
    std::set<std::string> headers = {"meklib/declarations.h"};
    // An enumeration by itself uses none of the class macros, but its aggregates, which follow in
    // the same header, do.
    if (has_aggregates) headers.insert("veld/schema_class.h");
    write_includes(out, headers);
    // With _unset at -1 the items count from 0 in the schema's order. The underlying type must
    // stay int, as declarations_text() declares the enumeration with it.
    out << "\nenum " << enumeration.cpp() << " : int {\n    " << enumeration.cpp() << "_unset = -1,\n";
    for (const std::string& item : enumeration.items) out << "    " << enumeration.cpp() << '_' << item << ",\n";
    out << "};\nMEKLIB_API void veld_update_prim(VeldObject* owner, " << enumeration.cpp() << "* slot, "
        << enumeration.cpp() << " value);\n";
}

void write_aggregate(std::ostream& out, const Type& aggregate) {
    static const char* const macros[] = {"LIST", "SET", "BAG", "ARRAY"};
    // The kinds list, set, bag and array must follow each other in Type in just this order,
    // because their distance from list picks the macro.
    out << "VELD_" << macros[aggregate.kind - Type::list] << "(MEKLIB_API, " << aggregate.cpp() << ", "
        << aggregate.element->cpp() << ")\n";
}

// Lines of `type->variable(...)->variable(...)`, a type's attributes or members.
void write_variables(std::ostream& out, const std::vector<std::string>& variables) {
    if (variables.empty()) {
        out << " {}\n";
        return;
    }
    // The first variable opens the body and the others continue the same chain of calls, so one
    // semicolon ends it.
    const char* start = " {\n    type->variable(";
    for (const std::string& variable : variables) {
        out << start << variable << ')';
        start = "\n        ->variable(";
    }
    out << ";\n}\n";
}

}  // namespace

std::string ClassFile::header() const { return header_of(*definition); }

std::string ClassFile::source() const { return definition->subject + '/' + definition->cpp() + ".cpp"; }

std::string ClassFile::header_text() const {
    std::ostringstream out;
    out << "// Generated from schema/" << definition->subject << '/' << definition->file() << ".\n#pragma once\n\n";
    switch (definition->kind) {
        case Definition::entity:
            write_class(out, static_cast<const Entity&>(*definition));
            break;
        case Definition::select:
            write_class(out, static_cast<const Select&>(*definition));
            break;
        // Whatever is neither an entity nor a select is cast to an enumeration, so a defined type
        // must not get here.
        default:
            write_class(out, static_cast<const Enumeration&>(*definition), !aggregates.empty());
    }
    if (!aggregates.empty()) out << '\n';
    for (const Type* aggregate : aggregates) write_aggregate(out, *aggregate);
    return out.str();
}

std::string ClassFile::source_text(const Schema& schema) const {
    std::ostringstream out;
    // The parenthesis stays open, because the branches below add different endings.
    std::string names = '(' + definition->cpp() + ", \"" + definition->name + "\", \"" + schema.name + '"';
    std::vector<std::string> variables;
    write_includes(out, {header(), "veld/schema_class.h"});
    out << '\n';
    if (definition->kind == Definition::entity) {
        auto& entity = static_cast<const Entity&>(*definition);
        // A combination is registered by its names alone, without variables.
        if (entity.combination) {
            out << "VELD_REGISTER_COMPLEX" << names << ")\n";
        } else {
            // The address of the field is given as m_ and the attribute's name, just as
            // write_field() spells it.
            for (const Attribute& attribute : entity.attributes)
                variables.push_back(attribute.type.descriptor() + ", \"" + attribute.name + "\", &m_" + attribute.name);
            out << "VELD_REGISTER_ENTITY" << names << ')';
            write_variables(out, variables);
        }
    } else if (definition->kind == Definition::select) {
        // A select has no field for each member, so null stands in place of an address.
        for (const Type& member : static_cast<const Select&>(*definition).members)
            variables.push_back(member.descriptor() + ", \"_" + member.name + "\", nullptr");
        out << "VELD_REGISTER_SELECT" << names << ')';
        write_variables(out, variables);
    } else {
        for (const std::string& item : static_cast<const Enumeration&>(*definition).items)
            variables.push_back('"' + item + '"');
        write_list(out, "VELD_REGISTER_ENUMERATION" + names + ", ", variables, ")");
    }
    for (const Type* aggregate : aggregates)
        out << "VELD_REGISTER_AGGREGATE(" << aggregate->cpp() << ", \"" << aggregate->domain() << "\")\n";
    return out.str();
}

// The first of the schema's classes must be a definition, since an aggregate goes to the file
// before it. A, ListOfA, SetOfA, B give two files, the first with two aggregates.
std::vector<ClassFile> class_files(const Schema& schema) {
    std::vector<ClassFile> files;
    for (const Class& type : schema.classes())
        if (type.aggregate)
            files.back().aggregates.push_back(type.aggregate);
        else
            files.push_back({type.definition, {}});
    return files;
}

static std::string class_name(const Class& type) {
    return type.aggregate ? type.aggregate->cpp() : type.definition->cpp();
}

std::string declarations_text(const Schema& schema, const std::string& state) {
    std::ostringstream out;
    out << "// Declares every type of the schema and defines none.\n"
        << "// State " << state << ": changes with any class, so that a build notices.\n"
        << "#pragma once\n\n#include <meklib/api.h>\n#include <veld/api.h>\n\n";
    const Definition* definition = nullptr;  // aggregates stand in the header of the class before them
    for (const Class& type : schema.classes()) {
        if (!type.aggregate) definition = type.definition;
        // A list behind an enumeration is a class, although definition still points to the
        // enumeration.
        bool enumeration = !type.aggregate && definition->kind == Definition::enumeration;
        out << (enumeration ? "enum " : "class ") << class_name(type) << (enumeration ? " : int;" : ";")
            << "  // <meklib/" << definition->subject << ".h>\n";
    }
    out << '\n';
    for (const Class& type : schema.classes())
        out << "extern MEKLIB_API VeldTypePtr veldtype_" << class_name(type) << ";\n";
    return out.str();
}

std::string force_load_text(const Schema& schema) {
    std::ostringstream out;
    out << "#include \"frame.h\"\n\n#include <meklib/declarations.h>\n#include <meklib/nested_values.h>\n\n"
        << "static VeldTypePtr* const types[] = {\n";
    // The table holds the addresses of the type pointers, and the pointers are read when the
    // function runs. It therefore does not matter in which order the source files set them at
    // start-up.
    for (const Class& type : schema.classes()) out << "    &veldtype_" << class_name(type) << ",\n";
    for (const char* name : nested_values) out << "    &veldtype_" << name << ",\n";
    out << "};\n\nvoid meklib_force_load_all() {\n    for (VeldTypePtr* type : types) (*type)->force_load();\n}\n";
    return out.str();
}
