// What linking to the library adds to an empty program, and what meklib_init() takes.

#include "bench.h"

#include <meklib/meklib.h>

#include <cstdio>
#include <cstdlib>

void bench_start_up(const std::string& folder) {
    // std::system() goes through a shell, whose cost is in both times; their difference is what
    // linking adds.
    auto start = [&](const char* program) {
        return best(20,
                    [path = folder + "/" + program] {
                        return Cost{seconds([&] {
                            // The abort ends the child with a status other than 0, which
                            // in_child() reports as a failed measurement.
                            if (std::system(path.c_str()) != 0) std::abort();
                        })};
                    })
            .seconds;
    };
    double without = start("bench_empty"), with = start("bench_empty_linked");
    std::printf("start-up\n  an empty program: %.1f ms; linked to the library: %.1f ms\n", 1e3 * without, 1e3 * with);

    // What runs before is done in the same child but outside the clock. This way a step is timed
    // on its own although it needs the earlier ones, as the dictionary is timed with the types
    // already loaded.
    auto part = [](void (*before)(), void (*run)()) {
        return 1e3 * best(5, [=] {
                         before();
                         return Cost{seconds(run)};
                     }).seconds;
    };
    auto nothing = [] {};
    auto types = [] { mek_schema_force_load(); };
    auto dictionary = [] { meklib_schema(); };
    auto types_and_dictionary = [] { mek_schema_force_load(), meklib_schema(); };
    // The last value times meklib_init() after both steps have been done.
    std::printf("  meklib_init(): %.1f ms, of which types %.1f ms, dictionary %.1f ms, the rest %.1f ms\n",
                part(nothing, meklib_init), part(nothing, types), part(types, dictionary),
                part(types_and_dictionary, meklib_init));
}
