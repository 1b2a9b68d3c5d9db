/*
 * Fuses simulated scans again from their files and tells how long it takes, how much memory it
 * needs and how far the mesh lies from the truth. Each case writes its own scan to a temporary
 * folder, runs one fusion function on it and reads back the mesh that was saved. Since the scene
 * is simulated, its distance function gives the error directly, without a reference mesh.
 */
#include "app/recording/SampleScan.h"
#include "bench/Benchmark.h"
#include "bench/SurfacePoints.h"
#include "core/Fusion/Refine.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace {
struct Case {
    const char *title, *scene;
    int frames;
    float voxel;       ///< millimetres
    bool simplified;   ///< as the program does it by itself
    // Both ways of fusing share this signature, so a case can name either and be measured by the
    // same code.
    SaveAnchorReturnInfo (*way)(const std::string&, const std::string&, const std::string&, const RefineMeshArgs&, const Job&);
};

void measure(const Case& one) {
    SampleScan sample;
    sample.scene = one.scene, sample.frames = one.frames;
    sample.sensor = {.width = 960, .height = 720, .offset = ar::Offset::Fading, .depthNoise = 1};
    const TemporaryFolder folder;
    const std::string scan = folder.path() / "scan";
    if (auto written = sample.write(scan); !written) return void(std::puts(written.reason().c_str()));
    RefineMeshArgs args;
    // The truncation band grows with the voxel and stays six voxels wide: 84 mm for 14 mm, 36 mm
    // for 6 mm.
    args.voxel_size_mm = one.voxel, args.truncation_dist_mm = 6 * one.voxel;
    // Without smoothing and with the fraction at 1, faces and error tell of the fusion itself,
    // unless the case asks for automatic simplification.
    args.smoothing_iterations = 0;
    args.simplification_fraction = 1, args.auto_set_simplification = one.simplified;
    std::string parts;
    // The times of the parts are known only from the log, so the sink picks out that line from
    // "Fused" on. It writes to a local variable and must be replaced by the former sink before
    // this function returns.
    const LogSink before = setLogSink([&](std::string_view line) { if (line.find("] Fused in") != line.npos) parts = line.substr(line.find("Fused")); });
    peakMemory();
    const double time = seconds([&] { one.way(scan, scan, scan, args, {}); });
    const size_t memory = peakMemory();
    setLogSink(before);
    const SimpleObjMesh mesh = readObj(scan + "/export_refined.obj")->mesh;
    const auto scene = ar::SimulatedScene::named(sample.scene, sample.light);
    const auto points = surfacePoints(mesh);
    std::vector<float> errors(points.size());
    parallelFor(errors.size(), [&](size_t i) { errors[i] = std::abs(scene->distance(points[i])); }, 1024);
    // The median needs only the middle element in its place, not a full sort, and a few stray
    // surfaces hardly move it.
    const auto middle = errors.begin() + long(errors.size() / 2);
    std::nth_element(errors.begin(), middle, errors.end());
    std::printf("%-24s %4.1f s %9zu %5.2f mm %5zu MB   %s\n", one.title, time, mesh.numFaces(), double(*middle) * 1e3, memory >> 20, parts.c_str());
}

void run() {
    std::puts("Frames of 256 x 192, from the files to the finished mesh");
    std::puts("                          time     faces    error   memory");
    for (const Case& one : {Case{"room, 14 mm, chunks", "room", 300, 14, false, processFramesChunks},
                            Case{"room, 14 mm, one volume", "room", 300, 14, false, processFramesOpen3d},
                            Case{"room, 6 mm, simplified", "room", 300, 6, true, processFramesChunks},
                            Case{"table, 4 mm", "table", 200, 4, false, processFramesChunks}}) measure(one);
}
}

extern const Benchmark refusion{"refusion", "fusing saved scans again, with the times of its parts", run};
