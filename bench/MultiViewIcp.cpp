/*
 * Checks how well cameras and mesh are recovered from simulated front-camera scans, and at what
 * cost. Each case writes a scan, runs the pipeline on it with several presets, and compares the
 * result with the true poses and the true surface after a rigid fit. While the pipeline runs, its
 * log is caught to pick out the times of its stages.
 */
#include "app/recording/SampleScan.h"
#include "bench/Benchmark.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PoseFiles.h"
#include "core/geometry/SimpleObjMesh.h"
#include "core/mvicp/Pipeline.h"
#include "tests/support/TrueDistance.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>

namespace {
// An empty list gives 0, which happens when no camera was placed. An even count gives the upper of
// the two middle values.
double median(std::vector<double> values) {
    if (values.empty()) return 0;
    const auto middle = values.begin() + long(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

struct Errors {
    size_t frames = 0;
    double place = 0, placeMost = 0, angle = 0, mesh = 0;   ///< medians but for the one; millimetres and degrees
};

/// How far cameras and mesh lie from the truth, after a rigid fit of the cameras.
Errors errorsOf(const std::filesystem::path& output, const std::filesystem::path& scan, const SampleScan& sample) {
    const auto frames = LoadAll(output / "optimized_poses", scan, scan);
    Errors errors{.frames = frames.size()};
    std::vector<Eigen::Matrix4d> truth;
    Eigen::Matrix3Xd told(3, frames.size()), wanted(3, frames.size());
    for (size_t i = 0; i < frames.size(); ++i) {
        // The number comes from the file name, since a frame's position in the list needn't be its
        // number in the scan. The 6 skips "frame_", so "frame_00042" gives 42.
        const std::string name = std::filesystem::path(frames[i].jsonPath).stem();
        truth.push_back(sample.truePose(std::atoi(name.c_str() + 6)).cast<double>());
        told.col(Eigen::Index(i)) = frames[i].camera.position.cast<double>();
        wanted.col(Eigen::Index(i)) = truth.back().topRightCorner<3, 1>();
    }
    // The result has its own origin and direction, which say nothing about its quality, so the
    // cameras are first laid over the true ones. The fit only turns and shifts: an error in size
    // remains visible in the numbers.
    const Eigen::Isometry3d fit(Find3DAffineTransform(told, wanted, false));
    std::vector<double> places, angles;
    for (size_t i = 0; i < frames.size(); ++i) {
        places.push_back((fit * told.col(Eigen::Index(i)) - wanted.col(Eigen::Index(i))).norm() * 1000);
        // The axes are flipped to match those of the true poses. The inverse of the true rotation
        // times the fitted one leaves the turn between them, whose angle is 0 if they agree.
        const Eigen::Matrix3d turned = fit.linear() * flipCameraAxes(frames[i].camera.imagePose).cast<double>().topLeftCorner<3, 3>();
        angles.push_back(Eigen::AngleAxisd(Eigen::Matrix3d(truth[i].topLeftCorner<3, 3>().transpose() * turned)).angle() * 180 / M_PI);
    }
    SimpleObjMesh mesh;
    // The mesh is moved by the fit of the cameras and not fitted itself, so it also shows a shift
    // between mesh and cameras. If it can't be loaded, its error stays 0.
    if (simple_obj_load((output / "export_refined.obj").c_str(), mesh))
        errors.mesh = double(medianDistance(mesh.positions, fit.matrix().cast<float>(), *ar::SimulatedScene::named(sample.scene, sample.light))) * 1000;
    errors.place = median(places), errors.angle = median(angles);
    errors.placeMost = places.empty() ? 0 : *std::max_element(places.begin(), places.end());
    return errors;
}

void run() {
    std::puts("Front-camera scans round small things: errors of the cameras after a rigid fit, and of the mesh (medians)\n"
              "scene  frames   off  preset      placed   places (most)       turns      mesh     time  processor   memory   stages");
    struct Case {
        const char* scene;
        int frames;
        float directionsOff;      ///< degrees
        bool everyPreset = false; ///< else "Defaults" and odometry
    };
    // The first two cases go through all presets. The others thin out the frames round the foot,
    // from 70 to 35, and then repeat both ends with directions off by 8 degrees instead of half a
    // degree.
    for (const Case& one : {Case{"table", 160, 0.5f, true}, {"foot", 160, 0.5f, true}, {"foot", 70, 0.5f}, {"foot", 45, 0.5f}, {"foot", 35, 0.5f}, {"foot", 70, 8}, {"foot", 35, 8}}) {
        SampleScan sample = SampleScan::frontCamera(one.scene);
        sample.frames = one.frames, sample.driftAngle = one.directionsOff;
        const TemporaryFolder folder;
        const auto scan = folder.path() / "scan";
        if (auto written = sample.write(scan); !written) return void(std::puts(written.reason().c_str()));
        for (const MVICPPreset& preset : mvicpPresets()) {
            if (!one.everyPreset && preset.args != MVICPArgs() && preset.args.mode != MVMode::Odometry) continue;
            MVICPArgs args = preset.args;
            std::string name = preset.name;
            // Merging is replaced by the fragments mode. Everything else in the preset is reset
            // first, so this run has default settings apart from its mode.
            if (args.mode == MVMode::Merging) args = {}, args.mode = MVMode::Fragments, name = "(fragments)";
            const auto output = folder.path() / name;
            std::filesystem::create_directories(output);
            std::string stages;   // the report of times at the end of the log
            // The sink writes to a local variable, so the previous one must be back in place
            // before this round of the loop ends.
            const LogSink before = setLogSink([&](std::string_view line) {
                char stage[80];
                double took = 0;
                // Matches lines such as "  Align - 3.42 s", which adds "Align 3.4". A name with a
                // space in it doesn't match, and the limit of 79 leaves room for the final zero.
                // Stages under 0.05 s would round to 0.0 and are dropped, as is the total, which
                // has its own column. The copy is needed because a string_view needn't end with a
                // zero.
                if (std::sscanf(std::string(line).c_str(), " %79s - %lf s", stage, &took) == 2 && took >= 0.05 && std::string_view(stage) != "Total") {
                    char text[100];
                    std::snprintf(text, sizeof text, "%s %.1f  ", stage, took);
                    stages += text;
                }
            });
            peakMemory();
            const Job job;
            SaveAnchorReturnInfo made;
            // clock() counts the processor time of all threads together: 80 s here within 10 s of
            // real time means eight busy cores.
            const clock_t processor = clock();
            const double time = seconds([&] { made = runMultiViewIcp({scan, output, args}, job); });
            const double busy = double(clock() - processor) / CLOCKS_PER_SEC;
            // Taken before the errors are worked out, since loading frames and mesh for that would
            // raise the peak.
            const size_t memory = peakMemory();
            setLogSink(before);
            std::printf("%-6s %6d %4.1f°  %-12s", one.scene, one.frames, double(one.directionsOff), name.c_str());
            if (made.success) {
                const Errors errors = errorsOf(output, scan, sample);
                std::printf("%5zu %6.2f (%.1f) mm %6.2f° %6.2f mm %6.1f s %7.0f s %5zu MB   %s\n", errors.frames, errors.place, errors.placeMost, errors.angle, errors.mesh, time,
                            busy, memory >> 20, stages.c_str());
            } else {
                // A run that fails gives its reason in place of numbers, and the next preset goes
                // ahead.
                std::printf(" %s\n", job.reason().c_str());
            }
            std::fflush(stdout);
        }
    }
}
}

extern const Benchmark multiViewIcp;
const Benchmark multiViewIcp{"mvicp", "front-camera scans, whose places nobody recorded", run};
