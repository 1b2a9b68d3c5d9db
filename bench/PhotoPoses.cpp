/*
 * Tests camera poses found from photographs alone. For four simulated walks it writes a scan whose
 * recorded poses drift, makes a scene from it, and runs the reconstruction twice, first with
 * skip_sfm set and then in full, timing both. The recorded and the found positions are then
 * compared with the simulated path. A scan or scene that can't be made ends the run, while a
 * failed reconstruction puts its reason in the row and the next walk follows.
 */
#include "app/recording/SampleScan.h"
#include "bench/Benchmark.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PoseFiles.h"
#include "core/scene/Scene.h"
#include "core/sfm/Reconstruction.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cstdio>

namespace {
/// The median distance of the cameras with photographs from where they were, after a rigid fit, in millimetres.
double positionError(const std::string& scan, const SampleScan& sample, bool newPoses) {
    const auto scene = ar::SimulatedScene::named(sample.scene, sample.light);
    const auto frames = LoadAll(scan, scan, scan, true, newPoses);
    Eigen::Matrix3Xd told(3, frames.size()), truth(3, frames.size());
    for (size_t i = 0; i < frames.size(); ++i) {
        // Photograph i is frame i * photographEvery of the walk: with 300 frames over 60 s and a
        // photograph every 3 frames, photograph 10 was taken at 60 / 300 * 30 = 6 s.
        const double moment = scene->pathSeconds() / sample.frames * double(i * size_t(sample.photographEvery));
        told.col(Eigen::Index(i)) = frames[i].camera.position.cast<double>();
        truth.col(Eigen::Index(i)) = scene->handheldPose(moment, sample.path).topRightCorner<3, 1>().cast<double>();
    }
    // The fit lays the told positions over the true ones first, so a shift or turn of the whole
    // path isn't counted, just its distortion.
    const Eigen::RowVectorXd distances = (Eigen::Affine3d(Find3DAffineTransform(told, truth, false)) * told - truth).colwise().norm();
    std::vector<double> errors(distances.begin(), distances.end());
    // Puts the middle element in place without a full sort; of four errors it is the third
    // smallest. There must be at least one frame.
    std::nth_element(errors.begin(), errors.begin() + long(errors.size() / 2), errors.end());
    return errors[errors.size() / 2] * 1000;
}

void run() {
    std::puts("Photographs of 1920 x 1440, recorded with a drift; median error of the camera positions\n"
              "scene         drift   photographs  placed   pairs compared   matching   reconstruction   memory    recorded   found");
    struct Walk {
        const char* scene;
        int photographs;
        float drift, angle;   // metres, degrees
    };
    constexpr Walk walks[] = {{"table", 110, 0.02f, 1}, {"room", 170, 0.02f, 1}, {"room", 170, 0.3f, 4}, {"corridor", 110, 0.02f, 1}};
    for (const auto& [scene, photographs, drift, angle] : walks) {
        SampleScan sample;
        sample.scene = scene;
        // Chosen so that the walk yields the wanted number of photographs: 110 of them at every
        // third frame take 330 frames.
        sample.frames = photographs * sample.photographEvery;
        sample.sensor.depthNoise = sample.sensor.imageNoise = 1;
        sample.drift = drift, sample.driftAngle = angle;
        const TemporaryFolder folder;
        const std::string scan = folder.path(), place = folder.path() / "zol";
        if (auto written = sample.write(scan); !written) return void(std::puts(written.reason().c_str()));
        if (auto views = make_scene(scan, place); !views) return void(std::puts(views.reason().c_str()));

        // The value is dropped here; the reading that is printed comes after both runs and so
        // covers matching and reconstruction together.
        peakMemory();
        sfm::ReconstructionSettings settings;
        settings.scene_path = place, settings.frames_path = scan, settings.sensor_offset = true;
        settings.skip_sfm = true;
        Result<sfm::Report> matched = Failure{}, report = Failure{};
        const double matching = seconds([&] { matched = sfm::sfm_reconstruct(settings); });
        settings.skip_sfm = false;
        const double reconstruction = seconds([&] { report = sfm::sfm_reconstruct(settings); });
        const size_t memory = peakMemory();
        // A failed step shows as 0 placed or 0 compared; the shift by 20 turns bytes into
        // megabytes.
        std::printf("%-10s %5.0f cm %13d %7zu %16zu %8.1f s %14.1f s %5zu MB ", scene, double(drift) * 100, photographs,
                    report ? report->placed : 0, matched ? matched->compared : 0, matching, reconstruction, memory >> 20);
        // The first figure uses the recorded poses, the second the new ones, which exist only once
        // the full reconstruction has succeeded.
        if (report) std::printf("%8.2f mm %4.2f mm\n", positionError(scan, sample, false), positionError(scan, sample, true));
        else std::printf("  %s\n", report.reason().c_str());
        std::fflush(stdout);
    }
}
}

extern const Benchmark photoPoses;
const Benchmark photoPoses{"sfm", "poses from the photographs alone: matching, reconstruction", run};
