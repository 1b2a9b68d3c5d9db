/*
 * Compares ways to read 6000 small files: through a stream, through readFile, and through readFile
 * once the folder is fenced. The fence comes last because it would otherwise affect the unfenced
 * measurements too.
 */
#include "bench/Benchmark.h"

#include "core/base/Fence.h"
#include "core/base/OutputFile.h"

#include <cstdio>
#include <fstream>
#include <sstream>

namespace {
void run() {
    constexpr int count = 6000;
    const TemporaryFolder scan;
    const auto nameOf = [&](int i) { return scan.path() / ("frame_" + std::to_string(i) + ".json"); };
    // The temporary stream closes its file at the end of the statement, so every file is complete
    // before the first is read.
    for (int i = 0; i < count; ++i) std::ofstream(nameOf(i)) << std::string(700, ' ');
    const double plain = seconds([&] {
        for (int i = 0; i < count; ++i) (std::ostringstream() << std::ifstream(nameOf(i)).rdbuf()).str();
    });
    const double free = seconds([&] { for (int i = 0; i < count; ++i) (void)readFile(nameOf(i)); });
    (void)fence(scan.path());
    const double fenced = seconds([&] { for (int i = 0; i < count; ++i) (void)readFile(nameOf(i)); });
    std::printf("%d small files: by a stream %.0f ms, readFile %.0f ms, in a fenced folder %.0f ms\n", count, 1000 * plain, 1000 * free, 1000 * fenced);
}
}

extern const Benchmark scanFiles{"files", "reading the many small files of a scan, with and without its fence", run};
