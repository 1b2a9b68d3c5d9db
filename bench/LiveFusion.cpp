/*
 * Compares two fusion engines on the same 150 simulated depth frames. The frames are computed
 * beforehand, so the clocks cover only the engines. Each engine takes in a frame, predicts the
 * surface from that frame's camera, and at the end saves a mesh, whose vertices are measured
 * against the exact surface of the scene.
 */
#include "bench/Benchmark.h"
#include "core/Fusion/Fusion.h"
#include "core/Fusion/OVFusion.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"
#include "platform/ar/simulated/SimulatedSensor.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace {

// The median, on a copy because nth_element() reorders its input. For an even count it is the
// upper of the two in the middle: 1, 2, 3, 4 gives 3. The list mustn't be empty.
float middle(std::vector<float> values) {
    std::nth_element(values.begin(), values.begin() + long(values.size() / 2), values.end());
    return values[values.size() / 2];
}

void run() {
    const auto scene = ar::SimulatedScene::named("room", ar::SimulatedScene::Light::Plain);
    ar::SimulatedSensor::Options options;
    options.offset = ar::Offset::None;
    options.depthThroughCentres = true;
    options.depthNoise = 1;
    const ar::SimulatedSensor sensor(scene, options);
    std::vector<DepthFrame> frames(150);
    parallelFor(frames.size(), [&](size_t i) {
        DepthFrame& frame = frames[i];
        // The frames are spread evenly in time over the path: frame 75 of 150 sits at its half,
        // and the last one just short of its end. Each task writes its own frame only, so the
        // threads need no lock.
        frame.worldFromCamera = scene->handheldPose(scene->pathSeconds() * double(i) / double(frames.size()));
        auto depth = sensor.depth(frame.worldFromCamera, uint32_t(i));
        frame.depth = std::move(depth.metres);
        frame.confidence = std::move(depth.confidence);
        frame.intrinsics = sensor.intrinsics();
    });

    TemporaryFolder folder;
    const std::string path = folder.path() / "mesh.obj";
    std::printf("Room, %zu frames of 256 x 192, voxels of 9 mm; middle times\n", frames.size());
    std::puts("engine    set-up   frame   picture    save     faces   error   memory");
    for (const char* name : {"hashed", "dense"}) {
        // Starts a new peak, so that this engine isn't charged with the highest use of the one
        // before. Memory still held, such as the frames, does count for both.
        peakMemory();
        std::unique_ptr<IFusion> engine;
        const bool dense = *name == 'd';
        if (dense) engine = std::make_unique<Fusion>();
        else engine = std::make_unique<OVFusion>();
        const double setup = seconds([&] { engine->setup(fusionSetup(frames[0], {options.width, options.height}, 0.009f, dense)); });
        std::vector<float> integrate, predict;
        for (const DepthFrame& frame : frames) {
            // finish() is timed too, so that work an engine has begun but not completed by the end
            // of the call counts for the frame that caused it.
            integrate.push_back(float(seconds([&] {
                engine->integrate(frame);
                engine->finish();
            })));
            predict.push_back(float(seconds([&] {
                engine->surfacePrediction(frame.worldFromCamera);
                engine->finish();
            })));
        }
        SaveAnchorReturnInfo saved;
        const double save = seconds([&] { saved = engine->saveMesh(path); });
        // Read before the mesh is loaded again for checking, since that would raise the peak.
        const size_t memory = peakMemory();
        const SimpleObjMesh mesh = readObj(path)->mesh;
        std::vector<float> errors(mesh.numVertices());
        // The engines were given the scene's own poses, so the mesh lies in the same coordinates
        // and is compared without fitting it first.
        parallelFor(errors.size(), [&](size_t v) { errors[v] = std::abs(scene->distance(Eigen::Vector3f::Map(&mesh.positions[v * 3]))); }, 1024);
        std::printf("%-8s %5.1f ms %4.1f ms  %5.1f ms %4.0f ms %9llu %4.1f mm %5zu MB\n", name, setup * 1e3, middle(integrate) * 1e3,
                    middle(predict) * 1e3, save * 1e3, static_cast<unsigned long long>(saved.numFaces), middle(errors) * 1e3, memory >> 20);
    }
}

}  // namespace

extern const Benchmark liveFusion{"livefusion", "the two live engines on a simulated room", run};
