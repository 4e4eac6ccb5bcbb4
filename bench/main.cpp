// bench [FILE]: prints what the library's main jobs cost, as ratios.

#include "bench.h"

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

double resident() {
    // The file counts in pages: first the whole address space, then what is in memory. With pages
    // of 4096 bytes, 1000 of them become 4,096,000.
    std::ifstream statistics("/proc/self/statm");
    double all = 0, used = 0;
    statistics >> all >> used;
    return used * static_cast<double>(sysconf(_SC_PAGESIZE));
}

double peak() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    // Linux gives ru_maxrss in kilobytes.
    return 1024. * static_cast<double>(usage.ru_maxrss);
}

Cost in_child(const std::function<Cost()>& run) {
    int ends[2];
    if (pipe(ends) != 0) std::abort();
    // Otherwise the child would inherit unwritten output and print it again if it flushed or
    // called exit().
    std::fflush(stdout);
    pid_t child = fork();
    if (child == 0) {
        Cost cost = run();
        _exit(write(ends[1], &cost, sizeof cost) == sizeof cost ? 0 : 1);
    }
    // While this end stayed open, read() would wait forever for a child that died without an
    // answer.
    close(ends[1]);
    Cost cost;
    bool answered = read(ends[0], &cost, sizeof cost) == sizeof cost;
    close(ends[0]);
    int status = 0;
    waitpid(child, &status, 0);
    if (!answered || status != 0) {
        std::fprintf(stderr, "A measurement failed.\n");
        std::exit(1);
    }
    return cost;
}

Cost best(int runs, const std::function<Cost()>& run) {
    Cost least = in_child(run);
    while (--runs > 0) {
        Cost cost = in_child(run);
        // The minima are taken one by one, so the result may combine different runs.
        least = {std::min(least.seconds, cost.seconds), std::min(least.bytes, cost.bytes),
                 std::min(least.most_bytes, cost.most_bytes)};
    }
    return least;
}

int main(int argc, char** argv) {
    // Comes first because it times meklib_init() in children of a process that has not called it
    // yet; bench_objects() then calls it in this one.
    bench_start_up(std::filesystem::canonical("/proc/self/exe").parent_path());
    bench_objects();
    bench_part21(argc > 1 ? argv[1] : nullptr);
}
