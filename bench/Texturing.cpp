/*
 * Textures meshes in three ways and compares the pictures with the colours that the surface should
 * have. The first mesh comes from a sample scan with known colours; the others come from complete
 * simulated captures, driven through the capture controller as in the program. For each mesh the
 * same table is printed, with time, memory and the errors found. The three ways write to the same
 * folder, so each result has to be checked before the next way runs.
 */
#include "app/recording/SampleScan.h"
#include "app/recording/SessionDriver.h"
#include "app/storage/AppSettings.h"
#include "bench/Benchmark.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/tex/QuickTexture.h"
#include "core/tex/texture_mesh.h"
#include "platform/ar/simulated/SimulatedWalk.h"
#include "platform/preferences/Folders.h"
#include "tests/support/CapturedColours.h"
#include "tests/support/TextureCheck.h"

#include <cstdio>

namespace {
using Truth = std::function<Eigen::Vector3f(const Eigen::Vector3f&)>;

template <class Texture>
void measure(const char* name, const std::string& folder, const Truth& truth, Texture&& texture) {
    peakMemory();
    SaveAnchorReturnInfo result;
    const double time = seconds([&] { result = texture(); });
    const size_t memory = peakMemory() >> 20;
    // Leaves before the check, which would otherwise read the picture of an earlier way and report
    // it under this name.
    if (!result.success) return void(std::printf("  %-20s failed\n", name));
    const auto check = TextureCheck::of(folder, truth);
    // An unreadable picture shows as width 0 in the table.
    const auto size = readImageSize(folder + "/textured_output.jpg");
    std::printf("  %-20s %8zu %8.2f %6zu %6d %6.2f %7.2f %6.2f %% %6.2f %6.3f %% %6.1f %%\n", name, size_t(result.numFaces), time, memory,
                size ? size->width : 0, check.error, check.unevenness, 100 * check.wrong, check.seamStep, 100 * check.black, 100 * check.detail);
}

void measureAll(const std::string& title, const std::string& folder, const Truth& truth) {
    // The widths of this header follow those of the row printed in measure; both have to be
    // changed together.
    std::printf("  %-20s %8s %8s %6s %6s %6s %7s %8s %6s %8s %8s\n", title.c_str(), "faces", "seconds", "MB", "pixels", "error", "uneven",
                "wrong", "step", "black", "detail");
    const std::string mesh = folder + "/export.obj";
    measure("preview", folder, truth, [&] { return quick_texture_mesh(mesh, folder, folder); });
    measure("quick", folder, truth, [&] { return quick_texture_mesh_full(mesh, folder, folder); });
    measure("full", folder, truth, [&] { return texture_mesh(mesh, folder, folder, folder, 0); });
}

// Stands in for the capture screen: it prints alerts instead of showing them, and keeps the saved
// scan, which stays null if none is ever reported.
struct Silent final : capture::CaptureView {
    std::shared_ptr<Scan> saved;
    void showAlert(const std::string&, const std::string& message, const std::vector<capture::AlertAction>&) override { std::printf("  %s\n", message.c_str()); }
    void scanSaved(const std::shared_ptr<Scan>& scan) override { saved = scan; }
};

/// A live mesh lacks thin things and rounds all edges. In drifting light the exposure swings three times.
std::shared_ptr<Scan> captured(const std::string& scene, bool drifting) {
    AppSettings::autoFastTextureModels.set(false);
    ar::SimulatedWalk walk{.scene = ar::SimulatedScene::named(scene)};
    if (drifting) {
        walk.sensor.exposureDrift = 0.26f, walk.sensor.falloff = 0.3f;
        // A third of the walk at 30 frames a second. A path of 60 s has 1800 frames, which makes
        // 600 for one swing.
        walk.sensor.driftFrames = int(walk.scene->pathSeconds() * 30 / 3);
    }
    // Declared before the controller, which is given this view and so must be destroyed first.
    Silent view;
    capture::CaptureController controller(std::make_unique<ar::Session>(ar::simulatedSource(walk), 1), view);
    controller.scanModeSelected(ScanMode::LowRes);
    controller.viewWillAppear();
    capture::SessionDriver(controller, {.checksDisk = false}).run([] { return true; });
    return view.saved;
}

void run() {
    TemporaryFolder temporary;
    const std::string folder = temporary.path() / "sample";
    SampleScan sample;
    sample.light = ar::SimulatedScene::Light::Plain;
    sample.sensor.exposureSwing = 0.3f;
    sample.photographEvery = 1;
    sample.meshSpacing = 0.0215f;
    if (auto written = sample.write(folder); !written) return void(std::printf("  %s\n", written.reason().c_str()));
    const auto scene = ar::SimulatedScene::named(sample.scene, sample.light);
    // The colours of the scene are scaled by 255 to the range of the bytes in a picture.
    measureAll("true surface", folder, [&](const Eigen::Vector3f& p) { return Eigen::Vector3f(255 * scene->colour(p)); });

    // The captures save into the documents folder; this keeps them in the temporary one, away from
    // real scans.
    setDocumentsFolder(temporary.path() / "documents");
    // Two places in two kinds of light make four captures. One that saved no scan returns null and
    // is left out of the tables.
    for (const char* place : {"room", "corridor"})
        for (bool drifting : {false, true})
            if (const auto scan = captured(place, drifting)) measureAll(std::string(place) + (drifting ? ", drifting" : ", steady"), scan->url, capturedColours(*scan));
    setDocumentsFolder({});
}
}

extern const Benchmark texturing{"texturing", "a room on 300,000 true faces, and captures in steady and in drifting light", run};
