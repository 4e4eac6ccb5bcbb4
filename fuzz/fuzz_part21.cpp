// Whatever the reader makes of an input, its writer's file must say the same: read again, it is written with the same
// bytes, and looking at the objects between changes nothing.

#include <meklib/meklib.h>

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

static void look_at_all(VeldDesign* design) {
    for (VeldWalk walk(design, nullptr); walk.next();)
        for (const VeldField& field : walk.type()->fields()) {
            walk.object()->getObject(field.name());
            walk.object()->getString(field.name());
        }
}

static std::string written(VeldDesign* design, VeldP21Report* report) {
    static const std::string path = std::filesystem::temp_directory_path() / ("part21-" + std::to_string(getpid()));
    if (!VeldP21Writer::write(design, path.c_str(), report)) std::abort();
    std::ifstream file(path, std::ios::binary);
    std::string text{std::istreambuf_iterator<char>(file), {}};
    std::filesystem::remove(path);
    return text;
}

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    veld_on_message([](const VeldMessage&) {});
    meklib_init();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    VeldDesign* design = VeldP21Parser::read(reinterpret_cast<const char*>(data), size, "input");
    if (!design) return 0;
    VeldP21Report first_report, second_report;
    std::string first = written(design, &first_report);
    look_at_all(design);
    bool unchanged = written(design, nullptr) == first;
    VELD.closeDesign(design);

    design = VeldP21Parser::read(first.data(), first.size(), "input written", &second_report);
    if (!design || !unchanged || second_report.records != first_report.records || written(design, nullptr) != first) {
        std::fprintf(stderr, "The written file is not read as what was written:\n%s", first.c_str());
        std::abort();
    }
    VELD.closeDesign(design);
    return 0;
}
