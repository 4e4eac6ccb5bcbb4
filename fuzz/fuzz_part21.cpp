// Whatever the reader makes of an input, its writer's file must say the same: read again, it is written with the same
// bytes, and looking at the objects between changes nothing.

#include "../tests/part21/look.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>

static std::string written(VeldDesign* design) {
    design->header("file_name");  // or each file would have one of its own, with its time
    static const std::string path =
        (std::filesystem::temp_directory_path() / ("part21-" + std::to_string(std::random_device()()))).string();
    if (!VeldP21Writer::write(design, path.c_str())) std::abort();
    std::ifstream file(path, std::ios::binary);
    std::string text{std::istreambuf_iterator<char>(file), {}};
    file.close();
    std::filesystem::remove(path);
    return text;
}

[[noreturn]] static void fail(const char* what, const std::string& expected, const std::string& found) {
    std::size_t same = 0;
    while (same < expected.size() && same < found.size() && expected[same] == found[same]) ++same;
    std::size_t line = same ? expected.rfind('\n', same - 1) + 1 : 0;
    std::fprintf(stderr, "%s:\n%s\nbecomes\n%s\n", what, expected.substr(line, 300).c_str(),
                 found.substr(line, 300).c_str());
    std::abort();
}

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    veld_on_message([](const VeldMessage&) {});
    meklib_init();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    VeldDesign* design = VeldP21Parser::read(reinterpret_cast<const char*>(data), size, "input");
    if (!design) return 0;
    std::string first = written(design);
    look_at_everything(design);
    std::string again = written(design);
    VELD.closeDesign(design);
    if (again != first) fail("Looking changes what is written", first, again);

    design = VeldP21Parser::read(first.data(), first.size(), "input written");
    if (!design) fail("What was written cannot be read", first, "");
    again = written(design);
    VELD.closeDesign(design);
    if (again != first) fail("What was written is read as something else", first, again);
    return 0;
}
