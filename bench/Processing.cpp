/*
 * Runs the processing presets on two simulated scans, a room with depth images and a table
 * without, and prints the faces, the time, and the errors of shape and colour against the true
 * scene. The presets share one scan folder, so the scan is put back to its original mesh before a
 * preset starts. While a preset runs, a temporary log sink turns its timing lines into rows of the
 * table.
 */
#include "app/recording/SampleScan.h"
#include "app/refine/ScanProcess.h"
#include "bench/Benchmark.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/SimpleObjMesh.h"
#include "tests/support/TextureCheck.h"

#include <cmath>
#include <cstdio>

namespace fs = std::filesystem;

namespace {
/// Mean distance of the vertices from the true surface, in millimetres.
double distanceToTruth(const fs::path& file, const ar::SimulatedScene& truth) {
    SimpleObjMesh mesh;
    // -1 marks a mesh that couldn't be read, as a true mean can't be negative.
    if (!simple_obj_load(file.c_str(), mesh)) return -1;
    std::vector<double> distances(mesh.numVertices());
    parallelFor(distances.size(), [&](size_t i) {
        // Threads fill separate elements and the sum is made afterwards, so they share no total.
        distances[i] = std::abs(truth.distance(Eigen::Map<const Eigen::Vector3f>(&mesh.positions[3 * i])));
    });
    double sum = 0;
    for (double distance : distances) sum += distance;
    return 1000 * sum / double(std::max<size_t>(1, distances.size()));
}

void measure(const char* title, SampleScan sample, bool depth) {
    const TemporaryFolder folder;
    if (auto written = sample.write(folder.path()); !written) {
        std::printf("  %s\n", written.reason().c_str());
        return;
    }
    const auto scan = Scan::init(folder.path());
    // Makes a scan without depth out of the same sample: the mode is changed on the loaded scan
    // and the PNG files go. This comes before the size is taken, which the presets and their
    // estimates depend on.
    if (!depth) {
        scan->scanInfo->captureMode = ScanMode::HighRes;
        for (const auto& entry : fs::directory_iterator(folder.path()))
            if (entry.path().extension() == ".png") fs::remove(entry.path());
    }
    const auto truth = ar::SimulatedScene::named(sample.scene, sample.light);
    const ScanSize size = ScanSize::of(*scan);
    std::printf("  %s\n", title);
    for (const auto& tab : ScanProcessing::tabs) {
        if (tab.type == ProcessScanPresetType::MediumQuality && !depth) continue;
        scan->revertToOriginalMesh();
        const auto preset = ScanProcessing::preset(tab.type, size);
        peakMemory();
        // The steps log what they did.
        auto sink = setLogSink([](std::string_view line) {
            constexpr std::string_view tag = "[ScanProcess] ";
            // A line such as "[ScanProcess] Texture 2.1 s" loses its tag of 14 characters and is
            // printed with the memory peak read at that moment. The length is passed along because
            // a string_view needn't end in a zero. Other lines are dropped.
            if (line.starts_with(tag) && line.ends_with(" s"))
                std::printf("            %-40.*s %6zu MB\n", int(line.size() - tag.size()), line.data() + tag.size(), peakMemory() >> 20);
        });
        Result<SaveAnchorReturnInfo> made = Failure{""};
        const double time = seconds([&] { made = preset->run(*scan); });
        // The earlier sink returns before the result is looked at, so a failed preset restores it
        // too.
        setLogSink(std::move(sink));
        if (!made) {
            std::printf("    %-8s failed: %s\n", tab.title, made.reason().c_str());
            continue;
        }
        // The scene's colours are scaled by 255 to the range of the texture's bytes.
        const TextureCheck texture = TextureCheck::of(folder.path(), [&](const Eigen::Vector3f& point) -> Eigen::Vector3f { return 255 * truth->colour(point); });
        std::printf("    %-8s %9zu faces %6.1f s (estimated %4.0f)  shape %5.1f mm  colour %5.1f of 255\n", tab.title, size_t(made->numFaces), time,
                    preset->estimatedDuration(size), distanceToTruth(*scan->meshURL(), *truth), double(texture.error));
    }
}

void run() {
    measure("a room with depth images", SampleScan(), true);
    SampleScan object;
    object.scene = "table";
    object.meshSpacing = 0.009f;
    measure("an object without", object, false);
}
}

extern const Benchmark processing{"processing", "every preset, from a captured scan to its textured model", run};
