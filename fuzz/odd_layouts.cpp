// Valid files in odd layouts, whose comments and texts hold what looks like records, quotes and ends of sections. Each
// must be written as its plain twin: the same records without layout and comments.
//
//     odd_layouts [FILES [SEED]]

#include "../tests/temporary_path.h"

#include <meklib/meklib.h>

#include <array>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>

namespace {

// Makes random exchange files from seeds, takes each through the library's reader and writer, and
// demands the bytes of the plain form back. main builds that form from filled records, odd
// scatters gaps and line breaks over it, and written does the reading and writing. All random
// choices draw on dice, seeded anew for each file, so a file depends on its seed alone.
const char header[] =
    "ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION((''),'2;1');\nFILE_NAME('a','t',(''),(''),'','','');\n"
    "FILE_SCHEMA(('AUTOMOTIVE_DESIGN'));\n!OWN_RECORD(1);\nENDSEC;\nDATA;\n";
// Added after odd has run, so its layout stays plain. Records get numbers up to 75 (25 of them, in
// steps of at most 3), which leaves 91 to 94 free.
const char end[] =
    "#91=CARTESIAN_POINT('',(0.));\n#92=(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.));\n"
    "#93=APPLICATION_CONTEXT('');\n#94=PRODUCT_CONTEXT('',#93,'');\nENDSEC;\nEND-ISO-10303-21;\n";

// A text stands for each '?', and a number that some record may have for each '@'.
const std::vector<const char*> records = {
    "CARTESIAN_POINT(?,(1.,-2.5))",
    "DIRECTION(?,(0.,0.25,12345.678))",
    "VERTEX_POINT(?,#91)",
    "ORIENTED_EDGE(?,*,*,$,.T.)",
    "PRODUCT(?,?,?,(#94))",
    "REPRESENTATION(?,(#91),$)",
    "MEASURE_WITH_UNIT(LENGTH_MEASURE(2.5),#92)",
    "(LENGTH_MEASURE_WITH_UNIT()MEASURE_REPRESENTATION_ITEM()MEASURE_WITH_UNIT(LENGTH_MEASURE(2.5),#92)"
    "REPRESENTATION_ITEM(?))",
};
const std::vector<const char*> looks_like_more = {
    "#@=DIRECTION('a',(1.,2.));",
    "#@=DIRECTION('',(1.,2.));",
    "#@=VERTEX_POINT('',#@);",
    "#@=VERTEX_POINT('',#@)",
    "#@=VERTEX_POINT('",
    "#@=(LENGTH_UNIT()NAMED_UNIT(*)",
    "#@=NO_SUCH(",
    "#@=",
    "DATA;",
    "ENDSEC;",
    "END-ISO-10303-21;",
};
const std::vector<const char*> signs = {"'",   "','", "',#1);", "/*", "*/", "(",   ")",
                                        "));", ",",   ";",      "=",  "$",  "1.5", "it's"};

std::mt19937 dice;

unsigned below(std::size_t limit) { return static_cast<unsigned>(dice() % limit); }
const char* one_of(const std::vector<const char*>& choice) { return choice[below(choice.size())]; }

std::string replaced(const std::string& text, char what, const char* by) {
    std::string result;
    for (char c : text) c == what ? result += by : result += c;
    return result;
}

std::string filled(const char* form);

// Calls filled, which calls this for a '?'. Only records have a '?', so the forms chosen here end
// the recursion.
std::string held() {
    std::string text;
    for (unsigned n = below(6); n; --n) text += filled(one_of(below(2) ? looks_like_more : signs));
    return text;
}

std::string filled(const char* form) {
    std::string text;
    for (; *form; ++form)
        if (*form == '?')
            text += '\'' + replaced(held(), '\'', "''") + '\'';
        else if (*form == '@')
            text += std::to_string(1 + below(60));
        else
            text += *form;
    return text;
}

// Line breaks mean nothing in texts and comments, but make what looks like a record begin a line.
bool breaks_before(char c) { return std::strchr("#DE", c) && below(3) == 0; }

std::string gap() {
    if (below(3) == 0) return one_of({" ", "\t", "\n", "\n\n  "});
    std::string text = held(), comment = "/* ";
    // Cut at the first end of a comment, or the rest would be read as records. Without one, find
    // gives npos and substr takes it all.
    for (char c : text.substr(0, text.find("*/"))) {
        if (breaks_before(c)) comment += '\n';
        comment += c;
    }
    return comment + " */";
}

// Between two of these a gap could split a number, a keyword or a reference such as #91.
bool is_word(char c) { return std::isalnum(static_cast<unsigned char>(c)) || std::strchr("_#.+-", c); }

std::string odd(const std::string& plain) {
    const unsigned percent = std::array{0, 5, 30, 90}[below(4)];
    if (!percent) return plain;
    std::string text;
    bool in_text = false;
    // Leaves out the last character, the final line break, so that next is always there.
    for (std::size_t i = 0; i + 1 < plain.size(); ++i) {
        if (plain[i] == '!')  // the record is written as it stands
            while (plain[i + 1] != ';') text += plain[i++];
        const char c = plain[i], next = plain[i + 1];
        // Each line break in plain follows a ';', so nothing runs together when one is dropped.
        if (c != '\n' || below(9)) text += c;
        if (c == '\'') in_text = !in_text;
        if (in_text && breaks_before(next)) text += '\n';
        // Between the quotes of a doubled one in_text is false, yet a gap there would cut the text
        // in two.
        const bool ends = !in_text && (c != '\'' || next != '\'') && !(is_word(c) && is_word(next));
        if (ends && below(100) < percent) text += gap();
    }
    return below(3) ? text : replaced(text, '\n', "\r\n");
}

std::string written(const std::string& text) {
    static const std::string path = temporary_path("odd_layouts").string();
    VeldDesign* design = VeldP21Parser::read(text.data(), text.size(), "odd");
    std::string copy;
    // If reading or writing fails, copy stays empty, which main reports as a difference. The block
    // closes the file before it is removed.
    if (design && VeldP21Writer::write(design, path.c_str())) {
        std::ifstream file(path, std::ios::binary);
        copy.assign(std::istreambuf_iterator<char>(file), {});
    }
    VELD.closeDesign(design);
    std::filesystem::remove(path);
    return copy;
}

std::string line_at(const std::string& text, std::size_t place) {
    // For place 0, place - 1 would wrap round and search from the end. In the first line rfind
    // gives npos, and npos + 1 is 0.
    std::size_t begin = place ? text.rfind('\n', place - 1) + 1 : 0;
    return text.substr(begin, text.find('\n', place) - begin);
}

}  // namespace

int main(int count, char** arguments) {
    const unsigned long files = count > 1 ? std::strtoul(arguments[1], nullptr, 10) : 5000;
    const unsigned long seed = count > 2 ? std::strtoul(arguments[2], nullptr, 10) : 1;
    veld_on_message([](const VeldMessage&) {});
    meklib_init();
    for (unsigned long i = seed; i < seed + files; ++i) {
        // A failure with seed 7 comes back with the arguments 1 7. One more draw anywhere changes
        // what the seeds make.
        dice.seed(static_cast<std::mt19937::result_type>(i));
        std::string plain = header;
        for (unsigned n = 1 + below(25), number = 0; n; --n) {
            number += 1 + below(3);
            plain += '#' + std::to_string(number) + '=' + filled(one_of(records)) + ";\n";
        }
        // Plain goes first: if that comes back changed already, the layout is not the cause.
        for (const std::string& text : {plain + end, odd(plain) + end}) {
            const std::string copy = written(text), expected = plain + end;
            if (copy == expected) continue;
            std::size_t same = 0;
            while (same < copy.size() && copy[same] == expected[same]) ++same;
            std::printf("%s\nThis file, of seed %lu, is written with\n%s\ninstead of\n%s\n", text.c_str(), i,
                        line_at(copy, same).c_str(), line_at(expected, same).c_str());
            return 1;
        }
    }
}
