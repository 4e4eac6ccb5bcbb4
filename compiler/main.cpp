// Turns the schema's sources into the library's classes and its data dictionary:
//
//     schema_compiler <folder of sources> <folder to write to> <number of batches>
//
// Class sources are compiled in batches, files that include them in order.
#include "classes.h"
#include "dictionary.h"

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <set>

namespace fs = std::filesystem;

namespace {

// The files of the library. They may get into a folder that holds others, so a list there tells which ones are these.
class Output {
public:
    explicit Output(fs::path folder) : m_folder(std::move(folder)) {}

    void add(const std::string& name, std::string text) { m_files[name] = std::move(text); }

    // Writes them and removes what an earlier schema had and this one hasn't.
    void save() const {
        std::set<std::string> earlier, now;
        std::ifstream list(m_folder / list_name, std::ios::binary);
        for (std::string name; std::getline(list, name);) earlier.insert(name);
        list.close();
        for (auto& [name, text] : m_files) now.insert(name);

        std::set<std::string> all = earlier;
        all.insert(now.begin(), now.end());
        write(list_name, lines(all));  // also when this is interrupted
        for (auto& [name, text] : m_files) write(name, text);
        for (const std::string& name : earlier)
            if (!now.count(name)) fs::remove(m_folder / name);
        write(list_name, lines(now));
    }

private:
    static constexpr char list_name[] = "files.txt";

    static std::string lines(const std::set<std::string>& names) {
        std::string text;
        for (const std::string& name : names) text += name + '\n';
        return text;
    }

    // A file that says the same already keeps its date, and what depends on it need not be built again.
    void write(const std::string& name, const std::string& text) const {
        fs::path file = m_folder / name;
        std::ifstream old(file, std::ios::binary);
        if (old && std::string(std::istreambuf_iterator<char>(old), {}) == text) return;
        old.close();
        fs::create_directories(file.parent_path());
        std::ofstream stream(file, std::ios::binary);
        stream << text;
        stream.close();
        if (!stream) throw fs::filesystem_error("cannot write", file, std::make_error_code(std::errc::io_error));
    }

    fs::path m_folder;
    std::map<std::string, std::string> m_files;
};

// FNV-1a
void add_to(std::uint64_t& hash, const std::string& text) {
    for (unsigned char c : text) hash = (hash ^ c) * 0x100000001b3;
}

void write_library(const Schema& schema, std::size_t batches, Output& output) {
    std::vector<ClassFile> files = class_files(schema);
    std::map<std::string, std::string> subjects;
    std::uint64_t hash = 0xcbf29ce484222325;
    for (const ClassFile& file : files) {
        std::string header = file.header_text(), source = file.source_text(schema);
        add_to(hash, header);
        add_to(hash, source);
        output.add("include/" + file.header(), header);
        output.add("source/" + file.source(), source);
        subjects[file.definition->subject] += "#include <" + file.header() + ">\n";
    }
    char state[17];
    std::snprintf(state, sizeof state, "%016llx", static_cast<unsigned long long>(hash));
    output.add("include/meklib/declarations.h", declarations_text(schema, state));
    for (auto& [subject, includes] : subjects)
        output.add("include/meklib/" + subject + ".h", "// All classes of one subject.\n#pragma once\n\n" + includes);

    for (std::size_t batch = 0; batch < batches; ++batch) {
        std::string text;
        for (std::size_t i = files.size() * batch / batches; i < files.size() * (batch + 1) / batches; ++i)
            text += "#include \"" + files[i].source() + "\"\n";
        output.add("source/batch_" + std::to_string(batch) + ".cpp", text);
    }
    output.add("source/force_load.cpp", force_load_text(schema));
    output.add("source/dictionary.cpp", dictionary_source(schema));
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 4) {
        std::cerr << "usage: schema_compiler <sources> <output> <batches>\n";
        return 2;
    }
    try {
        Schema schema;
        if (!read_schema(arguments[1], schema)) return 1;
        Output output(arguments[2]);
        write_library(schema, std::strtoul(arguments[3], nullptr, 10), output);
        output.save();
        return 0;
    } catch (const std::exception& error) {
        std::cerr << "error: " << error.what() << '\n';
        return 1;
    }
}
