#pragma once

#include <chrono>
#include <string>
#include <vector>

/// One group of measurements: it prepares its data, measures, and prints a table.
struct Benchmark {
    std::string name;
    std::string help;
    void (*run)();
};

/// All of them. Each is defined in a file of its own in this folder.
const std::vector<Benchmark>& benchmarks();

/// Seconds that `work` takes; of several `rounds` the fastest.
template <class Work>
double seconds(Work&& work, int rounds = 1) {
    double best = 1e30;
    for (int round = 0; round < rounds; ++round) {
        auto start = std::chrono::steady_clock::now();
        work();
        best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

/// The process's peak memory since the last call, in bytes.
size_t peakMemory();

/// What the command line gave as "--name=value"; else empty.
std::string option(const std::string& name);
