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

class Output {
public:
    explicit Output(fs::path folder) : m_folder(std::move(folder)) {}

    // A file that says the same already keeps its date, and what depends on it need not be built again.
    void write(const std::string& name, const std::string& text) {
        fs::path file = m_folder / name;
        m_written.insert(file);
        std::ifstream old(file, std::ios::binary);
        if (old && std::string(std::istreambuf_iterator<char>(old), {}) == text) return;
        old.close();
        fs::create_directories(file.parent_path());
        std::ofstream stream(file, std::ios::binary);
        stream << text;
        stream.close();
        if (!stream) throw fs::filesystem_error("cannot write", file, std::make_error_code(std::errc::io_error));
    }

    // What an earlier schema had and this one hasn't.
    void remove_others() {
        std::set<fs::path> others;
        for (const auto& entry : fs::recursive_directory_iterator(m_folder))
            if (entry.is_regular_file() && !m_written.count(entry.path())) others.insert(entry.path());
        for (const fs::path& file : others) fs::remove(file);
    }

private:
    fs::path m_folder;
    std::set<fs::path> m_written;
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
        output.write("include/" + file.header(), header);
        output.write("source/" + file.source(), source);
        subjects[file.definition->subject] += "#include <" + file.header() + ">\n";
    }
    char state[17];
    std::snprintf(state, sizeof state, "%016llx", static_cast<unsigned long long>(hash));
    output.write("include/meklib/declarations.h", declarations_text(schema, state));
    for (auto& [subject, includes] : subjects)
        output.write("include/meklib/" + subject + ".h", "// All classes of one subject.\n#pragma once\n\n" + includes);

    for (std::size_t batch = 0; batch < batches; ++batch) {
        std::string text;
        for (std::size_t i = files.size() * batch / batches; i < files.size() * (batch + 1) / batches; ++i)
            text += "#include \"" + files[i].source() + "\"\n";
        output.write("source/batch_" + std::to_string(batch) + ".cpp", text);
    }
    output.write("source/force_load.cpp", force_load_text(schema));
    output.write("source/dictionary.cpp", dictionary_source(schema));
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
        output.remove_others();
        return 0;
    } catch (const std::exception& error) {
        std::cerr << "error: " << error.what() << '\n';
        return 1;
    }
}
