// Times are noisy and machines differ, so everything is measured against something plain in the same run.
#pragma once

#include <chrono>
#include <cstddef>
#include <functional>
#include <string>

void bench_start_up(const std::string& folder);  // where the benchmark's programs are
void bench_objects();
void bench_part21(const char* path);  // a file whose data to use, or null

template <class F> double seconds(F&& run) {
    auto start = std::chrono::steady_clock::now();
    run();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Memory of the process that is in use, in bytes, and the most that ever was.
double resident();
double peak();

// What a run in a process of its own, which leaves this one as it was, finds out.
struct Cost {
    double seconds = 0;
    double bytes = 0;
    double most_bytes = 0;  // meanwhile
};
Cost in_child(const std::function<Cost()>& run);

// The best of several runs, each in a process of its own.
Cost best(int runs, const std::function<Cost()>& run);
