// Reads and writes small exchange files for the tests.
#pragma once

#include "../temporary_path.h"
#include "look.h"

#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

struct Message {
    std::string text;
    std::uint64_t line, instance;
};

class Exchange : public ::testing::Test {
protected:
    static void SetUpTestSuite() { meklib_init(); }
    void SetUp() override {
        folder = temporary_path("part21");
        std::filesystem::create_directory(folder);
        // The handler holds this, so TearDown replaces it with an empty one before the fixture
        // goes away.
        veld_on_message([this](const VeldMessage& message) {
            messages.push_back({message.text, message.line, message.instance});
        });
    }
    void TearDown() override {
        close();
        veld_on_message({});
        std::filesystem::remove_all(folder);
    }

    static constexpr char ap203[] = "CONFIG_CONTROL_DESIGN";
    static constexpr char ap214[] = "AUTOMOTIVE_DESIGN { 1 0 10303 214 3 1 1 }";

    // The first record is in line 8.
    static std::string file(const std::string& records, const char* schema = ap214) {
        // The schema goes between two quotes, so one written as A','B gives FILE_SCHEMA two names.
        return std::string(
                   "ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION((''),'2;1');\n"
                   "FILE_NAME('','',(''),(''),'','','');\nFILE_SCHEMA(('") +
               schema + "'));\nENDSEC;\nDATA;\n" + records + "\nENDSEC;\nEND-ISO-10303-21;\n";
    }

    void close() {
        VELD.closeDesign(design);
        design = nullptr;
    }
    void read(const std::string& text) {
        // Objects found in an earlier design go with it, so pointers from object() end here.
        // write() clears no messages: its own come after those of the last read.
        close();
        messages.clear();
        design = VeldP21Parser::read(text.data(), text.size(), "test.stp", &report);
    }

    // What the writer makes of the design; its records by number, the header's one after the other under 0.
    std::map<std::uint64_t, std::string> write() {
        std::string path = (folder / "written.stp").string(), text;
        EXPECT_TRUE(VeldP21Writer::write(design, path.c_str(), &report));
        std::map<std::uint64_t, std::string> records;
        std::FILE* written = std::fopen(path.c_str(), "rb");
        for (int c; (c = std::fgetc(written)) != EOF;) {
            // A line break ends a line of the output and is itself dropped, so the header's lines
            // join without gaps.
            if (c != '\n') {
                text += static_cast<char>(c);
                continue;
            }
            // Of #12=DIRECTION(''); the key is 12 and the value DIRECTION(''): the count leaves
            // out what stands before the equals sign, that sign and the semicolon. This takes a
            // record to be on one line.
            if (text[0] == '#')
                records[std::stoull(text.substr(1))] =
                    text.substr(text.find('=') + 1, text.size() - text.find('=') - 2);
            else
                records[0] += text;
            text.clear();
        }
        std::fclose(written);
        return records;
    }

    template <class T> T* object(std::uint64_t number) { return veld_cast<T>(design->findObject(number)); }

    std::filesystem::path folder;
    VeldDesign* design = nullptr;
    VeldP21Report report;
    std::vector<Message> messages;
};
