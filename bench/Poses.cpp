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

namespace {
/// The median distance of the cameras from where they were, after a rigid fit, in millimetres.
double positionError(const std::string& records, const std::string& scan, const SampleScan& sample) {
    const auto frames = LoadAll(records, scan, scan);
    Eigen::Matrix3Xd told(3, frames.size()), truth(3, frames.size());
    for (size_t i = 0; i < frames.size(); ++i) {
        told.col(Eigen::Index(i)) = frames[i].camera.position.cast<double>();
        truth.col(Eigen::Index(i)) = sample.truePose(double(i)).topRightCorner<3, 1>().cast<double>();
    }
    const Eigen::Affine3d fit(Find3DAffineTransform(told, truth, false));
    const Eigen::RowVectorXd distances = (fit * told - truth).colwise().norm();
    std::vector<double> errors(distances.begin(), distances.end());
    std::nth_element(errors.begin(), errors.begin() + long(errors.size() / 2), errors.end());
    return errors[errors.size() / 2] * 1000;
}

void run() {
    std::puts("Scans of 300 frames with 100 photographs of 1920 x 1440; median error of the camera positions\n"
              "scene      recorded poses     by                  before      after     time   memory   pairs   seen again");
    for (const auto& [scene, drift, angle] : {std::tuple{"room", 0.06f, 5.f}, {"table", 0.03f, 3.f}, {"corridor", 0.06f, 1.f}})
        for (bool drifted : {true, false}) {
            SampleScan sample;
            sample.scene = scene;
            sample.sensor.depthNoise = sample.sensor.imageNoise = 1;
            if (drifted) sample.drift = drift, sample.driftAngle = angle;
            const TemporaryFolder folder;
            const std::string scan = folder.path() / "scan", refined = folder.path() / "refined";
            if (auto written = sample.write(scan); !written) return void(std::puts(written.reason().c_str()));
            const double before = positionError(scan, scan, sample);
            for (bool depth : {false, true}) {
                Result<PoseReport> report = Failure{};
                peakMemory();
                const double time = seconds([&] { report = depth ? RefinePosesWithPoseGraph(scan, refined, true) : run_bundle_adjustment(scan, refined); });
                const size_t memory = peakMemory();
                std::printf("%-10s %-18s %-17s %5.1f mm ", scene, drifted ? "drifted" : "true", depth ? "pose graph" : "bundle adjustment", before);
                if (report) std::printf("%7.1f mm %6.1f s %5zu MB %7zu %12zu\n", positionError(refined, scan, sample), time, memory >> 20, report->pairs, report->placesSeenAgain);
                else std::printf("  %s\n", report.reason().c_str());
                std::fflush(stdout);
                std::filesystem::remove_all(refined);
            }
        }
}
}

extern const Benchmark poses;
const Benchmark poses{"poses", "better poses after the capture, in both ways", run};
