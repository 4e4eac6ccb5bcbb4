// Reads the EXPRESS that the schema's sources use: defined types, enumerations, selects and entities with
// explicit and redeclared attributes. Rules, functions and derived attributes have no place in the library.
#include "parser.h"

#include <algorithm>
#include <cctype>
#include <fstream>
#include <iterator>
#include <set>
#include <stdexcept>
#include <string_view>

namespace {

// Turns EXPRESS text into the unresolved parts of a `Schema`, by recursive descent with one token
// of lookahead. The constructor loads the first token; from then on `accept`, `expect` and `name`
// test `m_token` and move past it with `advance`. A declaration is built as a local and joins the
// schema when its own text has been read, so an error keeps the declarations before it and drops
// the broken one. The free functions below wrap this for a whole file or for a single type on a
// line.
class Parser {
public:
    Parser(const Place& start, std::string subject, std::string text, Schema& schema)
        : m_file(start.file),
          m_subject(std::move(subject)),
          m_text(std::move(text)),
          m_schema(schema),
          m_next_line(start.line) {
        advance();
    }

    void declarations() {
        while (!m_token.empty()) {
            if (accept("TYPE")) {
                type_declaration();
            } else if (accept("ENTITY")) {
                entity();
            } else {
                fail("expected TYPE or ENTITY");
            }
        }
    }

    // Tries the built-in words first; what is left has to be a name, which stays unresolved here.
    // An aggregate calls this again for its element, so `LIST OF SET OF point` becomes a list
    // whose element is a set whose element is the name `point`.
    Type type() {
        static constexpr std::pair<std::string_view, Type::Kind> words[] = {
            {"STRING", Type::text},     {"BINARY", Type::binary},   {"REAL", Type::real},       {"NUMBER", Type::real},
            {"INTEGER", Type::integer}, {"BOOLEAN", Type::boolean}, {"LOGICAL", Type::logical}, {"LIST", Type::list},
            {"SET", Type::set},         {"BAG", Type::bag},         {"ARRAY", Type::array}};
        Type type;
        for (auto [word, kind] : words) {
            if (!accept(word)) continue;
            type.kind = kind;
            if (type.is_aggregate()) {
                // For `ARRAY [1:3] OF REAL` this skips `1`, `:` and `3`. The test for `;` and the
                // empty token ends the loop when the bracket isn't closed. Other aggregates don't
                // take bounds: `LIST [` fails at the `OF` that is expected next.
                if (type.kind == Type::array && accept("["))  // bounds; nothing in the library checks them
                    while (!accept("]")) {
                        if (m_token.empty() || m_token == ";") fail("expected ']'");
                        advance();
                    }
                expect("OF");
                type.element = std::make_shared<Type>(this->type());
            }
            return type;
        }
        type.name = name();
        return type;
    }

    void end() {
        if (!m_token.empty()) fail("expected the end of the line");
    }

private:
    [[noreturn]] void fail(const std::string& what) const {
        static const std::set<std::string> without_a_place = {"[", "DERIVE", "INVERSE", "SUPERTYPE", "UNIQUE", "WHERE"};
        throw SourceError(place(), what + (m_token.empty() ? " at the end" : " before '" + m_token + "'") +
                                       (without_a_place.count(m_token) ? ", which the library has no place for" : ""));
    }
    Place place() const { return {m_file, m_line}; }

    // A token is a run of letters, digits and underscores or else one single character; at the end
    // of the text it is empty, which the other methods take as the end. `m_line` has to be set
    // after the space is skipped and before the token is read, so that it is the line where the
    // token stands.
    void advance() {
        skip_space();
        m_line = m_next_line;
        std::size_t start = m_at;
        if (m_at < m_text.size() && is_word(m_text[m_at])) {
            while (m_at < m_text.size() && is_word(m_text[m_at])) ++m_at;
        } else if (m_at < m_text.size()) {
            ++m_at;
        }
        m_token = m_text.substr(start, m_at - start);
    }
    // Leaves `m_at` at the next token or at the end of the text. Newlines inside comments count
    // too, otherwise the places after a comment of several lines would be wrong.
    void skip_space() {
        while (m_at < m_text.size()) {
            if (m_text.compare(m_at, 2, "(*") == 0) {
                std::size_t end = m_text.find("*)", m_at + 2);
                if (end == std::string::npos) throw SourceError({m_file, m_next_line}, "comment without an end");
                for (; m_at < end + 2; ++m_at) m_next_line += m_text[m_at] == '\n';
            } else if (std::isspace(static_cast<unsigned char>(m_text[m_at]))) {
                m_next_line += m_text[m_at++] == '\n';
            } else {
                return;
            }
        }
    }
    static bool is_word(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

    // A token that doesn't match stays where it is, so alternatives can be tried one after the
    // other.
    bool accept(std::string_view token) {
        if (m_token != token) return false;
        advance();
        return true;
    }
    void expect(std::string_view token) {
        if (!accept(token)) fail("expected '" + std::string(token) + "'");
    }
    // Keywords are matched in capitals and names must be lower case, so a keyword can't slip
    // through as a name. `edge_2` passes; `Edge`, `_edge`, `2nd` and the empty token at the end of
    // the text fail.
    std::string name() {
        bool good = !m_token.empty() && std::islower(static_cast<unsigned char>(m_token[0]));
        for (char c : m_token) good = good && is_word(c) && !std::isupper(static_cast<unsigned char>(c));
        if (!good) fail("expected a name in lower case");
        std::string name = m_token;
        advance();
        return name;
    }

    template <class Definition> Definition start() {
        Definition definition;
        // Before `name()`, which moves on and would leave the place of the token after the name.
        definition.place = place();
        definition.name = name();
        definition.subject = m_subject;
        return definition;
    }

    void type_declaration() {
        DefinedType defined = start<DefinedType>();
        expect("=");
        if (accept("ENUMERATION")) {
            expect("OF");
            Enumeration enumeration;
            // Assigns the base part alone, so name, place and subject come over from `defined` and
            // the items stay as they are. What follows the `=` decides the kind, which is why the
            // common part is read before it is known.
            static_cast<Definition&>(enumeration) = named(defined, Definition::enumeration);
            expect("(");
            do enumeration.items.push_back(name());
            while (accept(","));
            expect(")");
            m_schema.enumerations.push_back(std::move(enumeration));
        } else if (accept("SELECT")) {
            Select select;
            static_cast<Definition&>(select) = named(defined, Definition::select);
            expect("(");
            do {
                Type member;
                member.name = name();
                select.members.push_back(std::move(member));
            } while (accept(","));
            expect(")");
            m_schema.selects.push_back(std::move(select));
        } else {
            defined.type = type();
            m_schema.defined_types.push_back(std::move(defined));
        }
        expect(";");
        expect("END_TYPE");
        expect(";");
    }
    static Definition named(const Definition& definition, Definition::Kind kind) {
        Definition copy = definition;
        copy.kind = kind;
        return copy;
    }

    // Reads the header up to its `;`, then one attribute or redeclaration for each `;` until
    // `END_ENTITY`. If the text ends early, `name()` fails on the empty token, so the loop can't
    // run on.
    void entity() {
        Entity entity = start<Entity>();
        if (accept("ABSTRACT")) {
            accept("SUPERTYPE");
            entity.abstract = true;
        }
        if (accept("SUBTYPE")) {
            expect("OF");
            expect("(");
            do entity.supertype_names.push_back(name());
            while (accept(","));
            expect(")");
        }
        expect(";");
        while (!accept("END_ENTITY")) {
            // Taken before `SELF` or the name is consumed, so that later faults point to the start
            // of the attribute.
            Place at = place();
            if (accept("SELF")) {
                Redeclaration redeclaration;
                redeclaration.place = at;
                expect("\\");
                redeclaration.entity_name = name();
                expect(".");
                redeclaration.attribute_name = name();
                expect(":");
                redeclaration.type = type();
                entity.redeclared.push_back(std::move(redeclaration));
            } else {
                Attribute attribute;
                attribute.place = at;
                attribute.name = name();
                expect(":");
                attribute.optional = accept("OPTIONAL");
                attribute.type = type();
                entity.attributes.push_back(std::move(attribute));
            }
            expect(";");
        }
        expect(";");
        m_schema.entities.push_back(std::move(entity));
    }

    std::string m_file;
    std::string m_subject;
    std::string m_text;
    Schema& m_schema;
    std::size_t m_at = 0;
    // The line that `m_at` has reached, while `m_line` is that of the current token.
    int m_next_line;
    std::string m_token;
    int m_line = 0;
};

std::string read(const std::filesystem::path& file) {
    std::ifstream stream(file, std::ios::binary);
    if (!stream) throw SourceError({file.generic_string(), 0}, "cannot be read");
    return {std::istreambuf_iterator<char>(stream), {}};
}

}  // namespace

void parse_express(const std::filesystem::path& file, const std::string& subject, Schema& schema) {
    Parser({file.generic_string(), 1}, subject, read(file), schema).declarations();
}

Type parse_type(const Line& line) {
    // The parser needs a schema to refer to, but `type()` doesn't touch it. The caller has to
    // resolve the names in the result.
    Schema none;
    Parser parser(line.place, "", line.text, none);
    Type type = parser.type();
    parser.end();
    return type;
}

std::vector<Line> read_lines(const std::filesystem::path& file) {
    std::vector<Line> lines;
    std::string text = read(file);
    int number = 0;
    for (std::size_t at = 0; at < text.size();) {
        // A last line without a newline gives `npos`, which is cut to the size of the text; `at`
        // then passes the end and the loop stops.
        std::size_t end = std::min(text.find('\n', at), text.size());
        std::string line = text.substr(at, end - at);
        at = end + 1;
        // Counted before empty lines are dropped, so that the numbers are those of the file.
        ++number;
        // Without a `#` this erases from the end, that is nothing; `npos` itself would make
        // `erase` throw. The loop below also takes off a carriage return.
        line.erase(std::min(line.find('#'), line.size()));
        while (!line.empty() && std::isspace(static_cast<unsigned char>(line.back()))) line.pop_back();
        if (!line.empty()) lines.push_back({{file.generic_string(), number}, line});
    }
    return lines;
}
