#include "app/recording/SampleScan.h"
#include "bench/Benchmark.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/tex/QuickTexture.h"
#include "core/tex/texture_mesh.h"
#include "tests/support/TextureCheck.h"

#include <cstdio>

namespace {
void run() {
    SampleScan sample;
    sample.light = ar::SimulatedScene::Light::Plain;
    sample.sensor.exposureSwing = 0.3f;
    sample.photographEvery = 1;
    sample.meshSpacing = 0.0215f;
    TemporaryFolder temporary;
    const std::string folder = temporary.path(), mesh = folder + "/export.obj";
    if (auto written = sample.write(folder); !written) {
        std::printf("  %s\n", written.reason().c_str());
        return;
    }
    auto scene = ar::SimulatedScene::named(sample.scene, sample.light);
    auto truth = [&](const Eigen::Vector3f& p) { return Eigen::Vector3f(255 * scene->colour(p)); };
    std::printf("  %-20s %8s %8s %6s %7s %6s %8s %8s\n", "", "faces", "seconds", "MB", "error", "step", "black", "detail");
    auto measure = [&](const char* name, auto&& texture) {
        peakMemory();
        SaveAnchorReturnInfo result;
        double time = seconds([&] { result = texture(); });
        const size_t memory = peakMemory() >> 20;
        if (!result.success) return void(std::printf("  %-20s failed\n", name));
        const auto check = TextureCheck::of(folder, truth);
        std::printf("  %-20s %8zu %8.2f %6zu %7.2f %6.2f %6.3f %% %6.1f %%\n", name, size_t(result.numFaces), time, memory,
                    check.error, check.seamStep, 100 * check.black, 100 * check.detail);
    };
    measure("preview", [&] { return quick_texture_mesh(mesh, folder, folder); });
    measure("quick", [&] { return quick_texture_mesh_full(mesh, folder, folder); });
    // The full run logs how long its stages took.
    auto sink = setLogSink([](std::string_view line) {
        if (line.find(" seconds") != line.npos) std::printf("%.*s\n", int(line.size()), line.data());
    });
    measure("full", [&] { return texture_mesh(mesh, folder, folder, folder, 0); });
    measure("full, seams blended", [&] { return texture_mesh(mesh, folder, folder, folder, tex::TEXTURING_LOCAL_SEAM_LEVELING); });
    setLogSink(std::move(sink));
}
}

extern const Benchmark texturing{"texturing", "300 photographs of a room on 300,000 faces", run};
