#include "bench/Benchmark.h"

#include "core/base/Log.h"

#include <algorithm>
#include <cstdio>
#include <fstream>

extern const Benchmark alignment;
extern const Benchmark barcodes;
extern const Benchmark editing;
extern const Benchmark exportFiles;
extern const Benchmark growth;
extern const Benchmark liveFusion;
extern const Benchmark livePicture;
extern const Benchmark placing;
extern const Benchmark captureAtPace;
extern const Benchmark matchingFeatures;
extern const Benchmark meshFiles;
extern const Benchmark multiViewIcp;
extern const Benchmark objectMask;
extern const Benchmark photoPoses;
extern const Benchmark pointsToMesh;
extern const Benchmark poses;
extern const Benchmark projectScreens;
extern const Benchmark refusion;
extern const Benchmark sceneDrawing;
extern const Benchmark screensBenchmark;
extern const Benchmark viewSelection;
extern const Benchmark texturing;
extern const Benchmark processing;
extern const Benchmark simplifying;
extern const Benchmark sceneCoverage;
extern const Benchmark scanFiles;

const std::vector<Benchmark>& benchmarks() {
    static const std::vector<Benchmark> all{
        alignment,
        barcodes,
        exportFiles,
        liveFusion,
        livePicture,
        placing,
        captureAtPace,
        matchingFeatures,
        meshFiles,
        objectMask,
        pointsToMesh,
        poses,
        projectScreens,
        photoPoses,
        multiViewIcp,
        refusion,
        sceneDrawing,
        screensBenchmark,
        editing,
        viewSelection,
        texturing,
        processing,
        simplifying,
        sceneCoverage,
        scanFiles,
        growth,
    };
    return all;
}

size_t peakMemory() {
    size_t peak = 0;
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM:")) peak = std::stoull(line.substr(6)) * 1024;
    std::ofstream("/proc/self/clear_refs") << "5";  // starts a new peak
    return peak;
}

static std::vector<std::string> wanted;

std::string option(const std::string& name) {
    const std::string start = "--" + name + "=";
    for (const std::string& word : wanted) if (word.starts_with(start)) return word.substr(start.size());
    return {};
}

int main(int count, char** arguments) {
    setLogSink([](std::string_view) {});
    std::setvbuf(stdout, nullptr, _IOLBF, 0);   // each row as soon as it is there, also into a file
    wanted.assign(arguments + 1, arguments + count);
    if (wanted.empty()) {
        std::puts("orvalis_bench NAME…, or all:");
        for (const Benchmark& benchmark : benchmarks()) std::printf("  %-12s %s\n", benchmark.name.c_str(), benchmark.help.c_str());
        return 0;
    }
    for (const Benchmark& benchmark : benchmarks()) {
        if (wanted[0] != "all" && std::find(wanted.begin(), wanted.end(), benchmark.name) == wanted.end()) continue;
        std::printf("== %s: %s\n", benchmark.name.c_str(), benchmark.help.c_str());
        benchmark.run();
    }
}
