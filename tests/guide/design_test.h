// Runs the code of a page on a design and a file of its own.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "../temporary_path.h"

// Base of the guide's tests. A test may put a design in the member and write to the path; both are
// cleaned up after it, whether or not it used them.
class DesignTest : public testing::Test {
protected:
    static void SetUpTestSuite() { meklib_init(); }
    void TearDown() override {
        if (design) VELD.closeDesign(design);
        veld_on_message(nullptr);
        std::filesystem::remove(path);
    }
    // Gives null if there is no such object. With several, the test fails but goes on with the
    // last one.
    template <class T> T* only() {
        T* found = nullptr;
        for (T* object : veld_instances<T>(design)) {
            EXPECT_FALSE(found) << "more than one";
            found = object;
        }
        return found;
    }
    std::string text() {
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    std::string path = temporary_path("guide").string();
    // A test that closes this design itself must set it back to null, or it would be closed twice.
    VeldDesign* design = nullptr;
};
