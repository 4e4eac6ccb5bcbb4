/*
 * Brings exchange files into one plain form, so that two of them can be compared as strings,
 * record by record. plain_file cuts the text at semicolons and hands each statement to plain_form,
 * which rewrites names, numbers and texts and sorts the parts of combined records. Both leap over
 * comments and quoted texts with past, which answers the end of the text for one that isn't
 * closed. difference then sets two such results against each other by record number.
 */
#include "plain_reader.h"

#include <algorithm>
#include <cctype>
#include <codecvt>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <locale>
#include <vector>

namespace {

bool hex(const std::string& text, std::size_t at, int count, unsigned& code) {
    code = 0;
    for (int i = 0; i < count; ++i) {
        if (at + i >= text.size() || !std::isxdigit(static_cast<unsigned char>(text[at + i]))) return false;
        code = code * 16 + static_cast<unsigned>(std::stoi(text.substr(at + i, 1), nullptr, 16));
    }
    return true;
}

void add(std::string& out, unsigned code) {
    char text[16];
    std::snprintf(text, sizeof text, code >= 32 && code < 127 ? "%c" : "<%X>", code);
    out += text;
}

// The characters of a text, those beyond ASCII by number. Raw bytes are UTF-8 if all of them are, else ISO 8859-1.
std::string characters(const std::string& raw) {
    std::string out;
    // Given these two strings, the converter answers the second one for bytes that aren't UTF-8
    // instead of throwing.
    std::wstring_convert<std::codecvt_utf8<char32_t>, char32_t> utf8("", U"");
    std::u32string decoded = utf8.from_bytes(raw);
    for (std::size_t i = 0; i < raw.size();) {
        unsigned code, high = 0;
        // Both backslashes are taken at once, so that the second can't begin an escape: \\X\41
        // becomes \X\41 and not \A.
        if (raw.compare(i, 2, "\\\\") == 0) {
            out += '\\';
            i += 2;
        } else if (raw.compare(i, 3, "\\X\\") == 0 && hex(raw, i + 3, 2, code)) {
            add(out, code);
            i += 5;
        } else if (raw.compare(i, 4, "\\X2\\") == 0 || raw.compare(i, 4, "\\X4\\") == 0) {
            int digits = raw[i + 2] == '2' ? 4 : 8;
            for (i += 4; hex(raw, i, digits, code); i += digits) {
                // The first half of a surrogate pair waits in high for the next group: D83D and
                // DE00 give 10000 + 3D * 400 + 200 = 1F600, all in hexadecimal.
                if (code >= 0xD800 && code < 0xDC00) {
                    high = code;
                    continue;
                }
                if (high) code = 0x10000 + (high - 0xD800) * 0x400 + (code - 0xDC00);
                high = 0;
                add(out, code);
            }
            i += 4;
        } else if (raw.compare(i, 3, "\\S\\") == 0) {
            add(out, static_cast<unsigned char>(raw[i + 3]) + 128u);
            i += 4;
        } else if (static_cast<unsigned char>(raw[i]) >= 0x80) {
            // In UTF-8 the bytes of the form 10xxxxxx belong to the character before them, so C3
            // A9 has length 2. Otherwise each byte is a character.
            std::size_t length = 1;
            while (!decoded.empty() && i + length < raw.size() && (raw[i + length] & 0xC0) == 0x80) ++length;
            add(out, decoded.empty() ? static_cast<unsigned char>(raw[i]) : utf8.from_bytes(raw.substr(i, length))[0]);
            i += length;
        } else {
            out += raw[i++];
        }
    }
    return out;
}

bool is_comment(const std::string& text, std::size_t at) { return text.compare(at, 2, "/*") == 0; }

// Where the comment or quoted text ends that begins here: in damaged files with everything.
std::size_t past(const std::string& text, std::size_t at) {
    if (is_comment(text, at)) {
        std::size_t end = text.find("*/", at + 2);
        return end == std::string::npos ? text.size() : end + 2;
    }
    while ((at = text.find('\'', at + 1)) != std::string::npos) {
        // A doubled quote belongs to the text: for 'it''s' the search passes the quotes at 3 and 4
        // and answers 7, just behind the last one. At the very end text[at + 1] is the terminating
        // zero, which a string lets one read.
        if (text[at + 1] != '\'') return at + 1;
        ++at;
    }
    return text.size();
}

// Splits "A(1)B(2)" into its parts.
std::vector<std::string> parts_of(const std::string& text) {
    std::vector<std::string> parts;
    int depth = 0;
    std::size_t start = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Brackets in quoted texts don't count. One less than past answers, because the loop adds
        // it again.
        if (text[i] == '\'') i = past(text, i) - 1;
        if (text[i] == '(') ++depth;
        if (text[i] == ')' && --depth == 0) {
            parts.push_back(text.substr(start, i + 1 - start));
            start = i + 1;
        }
    }
    return parts;
}

}  // namespace

std::string plain_form(const std::string& text) {
    std::string out;
    for (std::size_t i = 0; i < text.size();) {
        char c = text[i];
        if (std::isspace(static_cast<unsigned char>(c))) {
            ++i;
        } else if (is_comment(text, i)) {
            i = past(text, i);
        } else if (c == '\'') {
            std::string raw;
            std::size_t end = past(text, i);
            // Leaves out the closing quote, makes one of each doubled quote and drops line breaks
            // within the text.
            for (++i; i + 1 < end; ++i) {
                if (text[i] == '\'') ++i;
                if (text[i] != '\n' && text[i] != '\r') raw += text[i];
            }
            i = end;
            std::string plain = characters(raw);
            // A quote left inside would end the text too early when parts_of goes over the result.
            for (char& quote : plain)
                if (quote == '\'') quote = '`';
            out += "'" + plain + "'";
        } else if (c == '#') {
            out += c;
            for (++i; std::isdigit(static_cast<unsigned char>(text[i])); ++i) out += text[i];
        } else if (std::isdigit(static_cast<unsigned char>(c)) || c == '-' || c == '+') {
            char* end;
            char number[40];
            double value = std::strtod(text.c_str() + i, &end);
            if (end == text.c_str() + i) value = 0;  // MinGW makes -0 of a mere sign
            // 17 digits tell any two doubles apart, while 2., 2.0 and 20.E-1 all become 2.
            std::snprintf(number, sizeof number, "%.17g", value);
            out += number;
            // At least one character on, as strtod takes nothing from a mere sign and the loop
            // would never end.
            i = std::max(i + 1, static_cast<std::size_t>(end - text.c_str()));
        } else if (std::isalpha(static_cast<unsigned char>(c))) {
            for (; std::isalnum(static_cast<unsigned char>(text[i])) || text[i] == '_'; ++i)
                out += static_cast<char>(std::toupper(text[i]));
        } else {
            out += c;
            ++i;
        }
    }
    // Only a bracket with a letter behind it starts a combined record. A simple record such as
    // A(1) or a list such as (1,2) keeps its order.
    if (out.size() < 2 || out[0] != '(' || !std::isalpha(static_cast<unsigned char>(out[1]))) return out;
    std::vector<std::string> parts = parts_of(out.substr(1, out.size() - 2));
    std::sort(parts.begin(), parts.end());
    out = "(";
    for (const std::string& part : parts) out += part;
    return out + ")";
}

PlainFile plain_file(const std::string& text) {
    PlainFile file;
    bool data = false;
    for (std::size_t start = 0, i = 0; i < text.size();) {
        if (text[i] == '\'' || is_comment(text, i)) {
            i = past(text, i);
            continue;
        }
        // A statement counts only once its semicolon is found, so an unfinished last one is left
        // out.
        if (text[i++] != ';') continue;
        // Makes the statement begin with its first real character, as the tests for DATA and #
        // look there. It stops at the semicolon at the latest.
        while (std::isspace(static_cast<unsigned char>(text[start])) || is_comment(text, start))
            start = is_comment(text, start) ? past(text, start) : start + 1;
        std::string statement = text.substr(start, i - 1 - start);
        start = i;
        if (statement.compare(0, 4, "DATA") == 0) data = true;
        if (!data)
            file.header += plain_form(statement) + ";";
        else if (statement[0] == '#')
            file.records[std::strtoull(statement.c_str() + 1, nullptr, 10)] =
                plain_form(statement.substr(statement.find('=') + 1));
    }
    return file;
}

std::string file_text(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    // A file that can't be opened gives an empty text rather than an error.
    return {std::istreambuf_iterator<char>(file), {}};
}

std::string difference(const PlainFile& first, const PlainFile& second) {
    std::string text;
    int count = 0;
    auto differs = [&](std::uint64_t number, const std::string& a, const std::string& b) {
        // Counts every difference but shows only the first five. The header is shown as number 0.
        if (++count <= 5)
            text += "#" + std::to_string(number) + "\n  " + a.substr(0, 500) + "\n  " + b.substr(0, 500) + "\n";
    };
    if (first.header != second.header) differs(0, first.header, second.header);
    for (auto& [number, record] : first.records) {
        auto other = second.records.find(number);
        if (other == second.records.end())
            differs(number, record, "(missing)");
        else if (other->second != record)
            differs(number, record, other->second);
    }
    // Records in both files have been compared above, so only those missing from the first are
    // left.
    for (auto& [number, record] : second.records)
        if (!first.records.count(number)) differs(number, "(missing)", record);
    return count ? text + std::to_string(count) + " differences\n" : "";
}
