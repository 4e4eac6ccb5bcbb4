// Reads exchange files, looks at every value as a client would, writes them and compares: nothing may have changed.
//
//     part21_round_trip FILE...
#include "look.h"
#include "plain_reader.h"

#include <cstdio>
#include <filesystem>
#include <random>

static bool check(const char* path, const std::string& copy) {
    VeldP21Report read, written;
    VeldDesign* design = VeldP21Parser::read(path, &read);
    if (!design) return false;
    // Comes before the writing, so that the comparison also shows values that were changed by
    // looking at them.
    look_at_everything(design);
    bool sound = VeldP21Writer::write(design, copy.c_str(), &written);
    VELD.closeDesign(design);
    // Kept now, since the second pass writes over the copy. The original is compared in plain
    // form, but what the library wrote itself must come out again byte for byte.
    std::string first = file_text(copy);
    std::string changes = difference(plain_file(file_text(path)), plain_file(first));

    design = VeldP21Parser::read(copy.c_str());
    sound &= design && VeldP21Writer::write(design, copy.c_str());
    VELD.closeDesign(design);
    bool same = file_text(copy) == first;
    std::remove(copy.c_str());

    std::printf("%s: %llu records, %llu errors, %llu warnings%s%s%s\n", path,
                static_cast<unsigned long long>(read.records), static_cast<unsigned long long>(read.errors),
                static_cast<unsigned long long>(read.warnings), read.lossy || written.lossy ? ", LOSSY" : "",
                changes.empty() ? "" : ", CHANGED", same ? "" : ", NOT THE SAME THE SECOND TIME");
    std::fputs(changes.c_str(), stdout);
    // Errors, warnings and losses are printed but don't fail a file by themselves.
    return sound && same && changes.empty();
}

int main(int count, char** arguments) {
    meklib_init();
    int failed = 0;
    // The random number keeps runs at the same time from sharing a copy.
    std::filesystem::path copy =
        std::filesystem::temp_directory_path() / ("part21_round_trip-" + std::to_string(std::random_device()()));
    for (int i = 1; i < count; ++i) failed += !check(arguments[i], copy.string());
    std::printf("%d of %d files failed\n", failed, count - 1);
    // Not the number itself: a status keeps only 8 bits on many systems, where 256 failures would
    // look like none.
    return failed != 0;
}
