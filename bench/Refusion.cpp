#include "app/recording/SampleScan.h"
#include "bench/Benchmark.h"
#include "core/Fusion/Refine.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace {
void run() {
    SampleScan sample;
    sample.photographEvery = sample.frames;
    sample.sensor = {.width = 960, .height = 720, .offset = ar::SimulatedSensor::Offset::Fading, .depthNoise = 1};
    const TemporaryFolder folder;
    const std::string scan = folder.path() / "scan";
    if (auto written = sample.write(scan); !written) {
        std::puts(written.reason().c_str());
        return;
    }
    RefineMeshArgs args;
    args.smoothing_iterations = 1;
    args.auto_set_simplification = false;
    const auto scene = ar::SimulatedScene::named(sample.scene, sample.light);
    std::printf("Room, %d frames of 256 x 192, voxels of %.0f mm, from the files to the mesh, not simplified\n", sample.frames, double(args.voxel_size_mm));
    std::puts("way          time     faces   error   memory");
    for (bool chunks : {true, false}) {
        peakMemory();
        const double time = seconds([&] { (chunks ? processFramesChunks : processFramesOpen3d)(scan, scan, scan, args, {}); });
        const size_t memory = peakMemory();
        const SimpleObjMesh mesh = readObj(scan + "/export_refined.obj")->mesh;
        std::vector<float> errors(mesh.numVertices());
        parallelFor(errors.size(), [&](size_t v) { errors[v] = std::abs(scene->distance(Eigen::Vector3f::Map(&mesh.positions[v * 3]))); }, 1024);
        const auto middle = errors.begin() + long(errors.size() / 2);
        std::nth_element(errors.begin(), middle, errors.end());
        std::printf("%-10s %4.1f s %9zu %4.1f mm %5zu MB\n", chunks ? "chunks" : "one volume", time, mesh.numFaces(), double(*middle) * 1e3, memory >> 20);
    }
}
}

extern const Benchmark refusion{"refusion", "the two ways to fuse a saved scan again", run};
