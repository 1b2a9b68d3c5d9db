/*
 * Compares two ways to improve recorded camera poses: a pose graph with the depth images, and
 * bundle adjustment with the photographs. In eight cases a simulated scan is written with a given
 * error in its poses, or with none, and both ways start from that same scan. A row shows the
 * position error before and after, the time, the memory and the misfit that the method itself
 * reports. The cases with true poses show whether a refinement makes good poses worse.
 */
#include "app/recording/SampleScan.h"
#include "bench/Benchmark.h"
#include "core/BundleAdjustment/BundleAdjustment.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PoseFiles.h"
#include "core/mvicp/PoseGraph.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cstdio>
#include <ctime>

namespace {
/// How far the cameras lie from where they were, after a rigid fit, in millimetres.
struct Errors { double median = 0, greatest = 0; };

Errors positionErrors(const std::string& records, const std::string& scan, const SampleScan& sample) {
    // The first folder is the one that differs between the calls: the scan for the poses before,
    // the refined folder for those after.
    const auto frames = LoadAll(records, scan, scan);
    Eigen::Matrix3Xd told(3, frames.size()), truth(3, frames.size());
    for (size_t i = 0; i < frames.size(); ++i) {
        told.col(Eigen::Index(i)) = frames[i].camera.position.cast<double>();
        // Frame i is compared with the true pose of the same number, so the frames must come
        // complete and in the order of the walk.
        truth.col(Eigen::Index(i)) = sample.truePose(double(i)).topRightCorner<3, 1>().cast<double>();
    }
    // A common shift or turn of the path is fitted away; what remains is its distortion.
    const Eigen::Affine3d fit(Find3DAffineTransform(told, truth, false));
    const Eigen::RowVectorXd distances = (fit * told - truth).colwise().norm();
    std::vector<double> errors(distances.begin(), distances.end());
    std::sort(errors.begin(), errors.end());
    // After sorting, the middle gives the median (the third of four) and the last the greatest. It
    // needs at least one frame.
    return {errors[errors.size() / 2] * 1000, errors.back() * 1000};
}

// What a case leaves out is zero, so one that gives just its two names has no error in its poses.
struct Case {
    const char *scene, *records;
    float drift = 0, angle = 0;
    int turns = 0;
    float jump = 0;
};

void run() {
    std::puts("Scans of 300 frames with 100 photographs of 1920 x 1440; median error of the camera positions (greatest)\n"
              "scene     records        by               before            after              time  processor   memory   misfit");
    for (const Case& one : {Case{"room", "wandering", 0.03f, 1, 20}, {"room", "slow drift", 0.06f, 5}, {"room", "a jump", 0, 0, 0, 0.25f},
                            {"room", "true"}, {"table", "wandering", 0.03f, 1, 20}, {"table", "true"}, {"corridor", "wandering", 0.03f, 1, 20}, {"corridor", "true"}}) {
        SampleScan sample;
        sample.scene = one.scene;
        sample.sensor.depthNoise = sample.sensor.imageNoise = 1;
        sample.drift = one.drift, sample.driftAngle = one.angle, sample.driftTurns = one.turns, sample.jump = one.jump;
        const TemporaryFolder folder;
        const std::string scan = folder.path() / "scan", refined = folder.path() / "refined";
        if (auto written = sample.write(scan); !written) return void(std::puts(written.reason().c_str()));
        // Measured once per case, since neither refinement writes into the scan's folder as its
        // output.
        const Errors before = positionErrors(scan, scan, sample);
        for (bool depth : {true, false}) {
            Result<PoseReport> report = Failure{};
            peakMemory();
            const clock_t processor = clock();
            const double time = seconds([&] { report = depth ? RefinePosesWithPoseGraph(scan, refined, true) : run_bundle_adjustment(scan, refined); });
            // On POSIX systems clock() adds up the processor time of all threads, so this can
            // exceed the time passed: eight threads busy for 10 s give about 80 s.
            const double busy = double(clock() - processor) / CLOCKS_PER_SEC;
            const size_t memory = peakMemory();
            std::printf("%-9s %-14s %-10s %6.1f (%.1f) mm ", one.scene, one.records, depth ? "depth" : "photographs", before.median, before.greatest);
            if (report) {
                const Errors after = positionErrors(refined, scan, sample);
                std::printf("%8.1f (%.1f) mm %7.1f s %7.1f s %6zu MB   %.1f -> %.1f mm\n", after.median, after.greatest, time, busy, memory >> 20, report->gapBefore * 1000, report->gapAfter * 1000);
            } else {
                std::printf(" %s %.1f s %.1f s\n", report.reason().c_str(), time, busy);
            }
            // Shows a row as soon as it is ready, even when the output goes to a file.
            std::fflush(stdout);
            // Also done after a failure, so that the second way doesn't find files of the first.
            std::filesystem::remove_all(refined);
        }
    }
}
}

extern const Benchmark poses;
const Benchmark poses{"poses", "better poses after the capture, in both ways", run};
