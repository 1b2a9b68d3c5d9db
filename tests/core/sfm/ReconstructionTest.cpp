/*
 * Reconstructs camera poses from a simulated table scan and compares them with the path the
 * simulated camera really took. The fixture writes the scan and turns it into a scene folder;
 * error() then runs the reconstruction with the current settings and measures the result. Settings
 * and scene folder last for a whole test, so each run finds the matches and bundle that earlier
 * ones left, and the order of the steps matters.
 */
#include "core/sfm/Reconstruction.h"

#include "app/recording/SampleScan.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/geometry/Bundle.h"
#include "core/geometry/Camera2.h"
#include "core/scene/Scene.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cstdio>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {
/// A scan of a table in which every other frame has a photograph.
struct ReconstructionTest : testing::Test {
    TemporaryFolder folder;
    std::vector<std::string> logged;
    // Keeps the sink that was set before. The lambda holds this, so the destructor puts the old
    // sink back before the members are destroyed.
    LogSink sink = setLogSink([this](std::string_view line) { logged.emplace_back(line); });
    SampleScan sample = SampleScan::small("table");
    sfm::ReconstructionSettings settings;

    ReconstructionTest() {
        // 40 frames with a photograph in every second one make 20 views, of which error() wants at
        // least 18 placed.
        sample.frames = 40, sample.photographEvery = 2;
        sample.sensor.width = 960, sample.sensor.height = 720;
        settings.frames_path = folder.path() / "scan", settings.scene_path = folder.path() / "scene";
        settings.sensor_offset = true;
        EXPECT_TRUE(sample.write(settings.frames_path));
        EXPECT_TRUE(make_scene(settings.frames_path, settings.scene_path));
    }
    ~ReconstructionTest() override { setLogSink(sink); }

    bool told(const std::string& words) const {
        return std::any_of(logged.begin(), logged.end(), [&](auto& line) { return line.find(words) != std::string::npos; });
    }
    fs::path bundle() const { return fs::path(settings.scene_path) / "synth_0.out"; }
    // View n is frame 2n, so view 5 is frame 10 of 40 and lies a quarter of the way along the
    // path.
    Eigen::Matrix4f truth(size_t view) const {
        const auto world = ar::SimulatedScene::named(sample.scene, sample.light);
        return world->handheldPose(world->pathSeconds() / sample.frames * double(2 * view));
    }
    /// Runs, and returns the median distance of the cameras from the truth after the best similarity, in metres.
    double error() {
        logged.clear();
        const auto report = sfm::sfm_reconstruct(settings);
        EXPECT_TRUE(report) << report.reason();
        // Infinity also fails the caller's bound, so a failed run can't pass for an exact one.
        if (!report) return INFINITY;
        EXPECT_GE(report->placed, 18u);
        const auto cameras = bundle::load_cameras(bundle());
        // One column for each placed camera; the loop below relies on the report counting the same
        // cameras as is_placed().
        Eigen::Matrix3Xd found(3, report->placed), real(3, report->placed);
        for (size_t i = 0, column = 0; i < cameras.size(); ++i) {
            if (!cameras[i].is_placed()) continue;
            // A camera maps x to R x + t, so its centre, the point that maps to zero, is -R^T t.
            found.col(Eigen::Index(column)) = (-cameras[i].rotation.transpose() * cameras[i].translation).cast<double>();
            real.col(Eigen::Index(column++)) = truth(i).topRightCorner<3, 1>().cast<double>();
        }
        // Photographs alone fix neither scale, place nor direction, so umeyama first finds the
        // similarity that lays the found centres on the real ones.
        const Eigen::Matrix4d fit = Eigen::umeyama(found, real);
        const Eigen::RowVectorXd distances = (Eigen::Affine3d(fit) * found - real).colwise().norm();
        std::vector<double> errors(distances.begin(), distances.end());
        // Only the middle element has to be in its place: of 20 errors, that at index 10. A few
        // badly placed cameras don't move it.
        std::nth_element(errors.begin(), errors.begin() + long(errors.size() / 2), errors.end());
        return errors[errors.size() / 2];
    }
};
}

TEST_F(ReconstructionTest, EverySettingLeadsToTheSameScene) {
    // This run stops after the matching: it leaves prebundle.sfm, which the later runs load, and
    // no bundle.
    settings.skip_sfm = true;
    const auto skipped = sfm::sfm_reconstruct(settings);
    ASSERT_TRUE(skipped) << skipped.reason();
    EXPECT_FALSE(fs::exists(bundle()));
    const fs::path prebundle = fs::path(settings.scene_path) / "prebundle.sfm";
    const std::string matches = readFile(prebundle).value();

    settings.skip_sfm = false;
    EXPECT_LT(error(), 0.002);
    EXPECT_TRUE(told("Loading pairwise matching from file"));
    EXPECT_FALSE(told("Computing image features"));
    const std::string first = readFile(bundle()).value();
    EXPECT_LT(error(), 0.002);
    // A repeated run must write the same bytes, not just similar cameras.
    EXPECT_EQ(readFile(bundle()).value(), first);

    int one = -1, other = -1;
    // error() clears the log, so these are the lines of the latest run. A line that doesn't match
    // leaves both numbers as they are.
    for (const std::string& line : logged) std::sscanf(line.c_str(), "Using views %d and %d", &one, &other);
    // The pair is given the other way round: its order mustn't matter, and naming it makes the
    // search unnecessary.
    settings.initial_pair_1 = other, settings.initial_pair_2 = one;
    settings.always_full_ba = true;
    // A relative name ends up inside the scene folder, where the file is read below.
    settings.log_file = "log.txt";
    EXPECT_LT(error(), 0.002);
    EXPECT_FALSE(told("Searching for initial pair"));
    EXPECT_NE(readFile(fs::path(settings.scene_path) / "log.txt").value().find("  Starting incremental SfM.\n"), std::string::npos);

    // With the intrinsics free as well, twice the error is allowed.
    settings.fixed_intrinsics = false;
    settings.normalize_scene = true;
    EXPECT_LT(error(), 0.004);
    const auto cameras = bundle::load_cameras(bundle());
    Eigen::AlignedBox3f spread;
    for (const auto& camera : cameras)
        if (camera.is_placed()) spread.extend(Eigen::Vector3f(-camera.rotation.transpose() * camera.translation));
    // The largest side of the box round the camera centres becomes 10. error() doesn't notice, as
    // its similarity takes the scale out again.
    EXPECT_NEAR(spread.sizes().maxCoeff(), 10, 1e-3);

    // A file cut off by a crash is made anew, and holds the same again.
    fs::resize_file(prebundle, matches.size() / 2);
    EXPECT_LT(error(), 0.004);
    EXPECT_EQ(readFile(prebundle).value(), matches);

    settings.initial_pair_1 = 900;
    // Without this, the bundle of the previous run would still be there and the last check would
    // say nothing about this one.
    fs::remove(bundle());
    EXPECT_EQ(sfm::sfm_reconstruct(settings).reason(), "No matches for initial pair");
    EXPECT_FALSE(fs::exists(bundle()));
}

TEST_F(ReconstructionTest, SurveyedPointsGiveItTheirWorld) {
    // Targets on the table as a surveyor would have them, in a world of his own, with their places in every photograph.
    const ar::SimulatedSensor sensor(ar::SimulatedScene::named(sample.scene, sample.light), sample.sensor);
    // Converts directions in front of the camera to pixels, for working out where each target
    // appears.
    const Eigen::Matrix3f lens = sensor.intrinsics();
    const Eigen::Vector3f middle = ar::SimulatedScene::named(sample.scene, sample.light)->bounds().center();
    const Eigen::Affine3f survey = Eigen::Translation3f(100, 200, 5) * Eigen::AngleAxisf(0.6f, Eigen::Vector3f::UnitY());
    std::string points, observations;
    int count = 0;
    for (int p = 0; p < 4; ++p) {
        // The bits of p choose the corner of a 40 cm square: p = 2 gives -0.2 in x and +0.2 in z.
        const Eigen::Vector3f target = middle + 0.2f * Eigen::Vector3f(p & 1 ? 1 : -1, 0, p & 2 ? 1 : -1), there = survey * target;
        points += std::to_string(there.x()) + " " + std::to_string(there.y()) + " " + std::to_string(there.z()) + "\n";
        for (size_t view = 0; view < 20; ++view) {
            // Takes the target from the world into the camera, whose flipped axes make z positive
            // in front; what lies behind is left out.
            const Eigen::Vector3f x = flipCameraAxes(truth(view)).inverse().topRows<3>() * target.homogeneous();
            if (x.z() <= 0) continue;
            const Eigen::Vector2f pixel = (lens * x).hnormalized();   // counted from the picture's middle, in its widths
            // Half a pixel is added because whole numbers mean pixel centres. Both axes are
            // divided by the width, so pixel (479.5, 359.5) becomes (0, 0), and y reaches only
            // 0.375 at the edge.
            observations += std::to_string(p) + " " + std::to_string(view) + " " + std::to_string((pixel.x() + 0.5f - 480) / 960) + " " + std::to_string((pixel.y() + 0.5f - 360) / 960) + "\n";
            ++count;
        }
    }
    settings.survey_file = folder.path() / "survey.txt";
    // The header needs the number of observations before the first of them, so the lines are
    // gathered first.
    ASSERT_TRUE(writeFile(settings.survey_file, "ZOL_SURVEY\n4 " + std::to_string(count) + "\n" + points + observations));
    EXPECT_LT(error(), 0.003);
    const auto cameras = bundle::load_cameras(bundle());
    // Unlike error(), this fits nothing: the cameras themselves must stand in the surveyor's
    // world, within 2 cm.
    for (size_t i = 0; i < cameras.size(); ++i)
        if (cameras[i].is_placed()) { EXPECT_LT((-cameras[i].rotation.transpose() * cameras[i].translation - survey * truth(i).topRightCorner<3, 1>()).norm(), 0.02f) << i; }

    // One point, seen in view 20, while the views run from 0 to 19.
    ASSERT_TRUE(writeFile(settings.survey_file, "ZOL_SURVEY\n1 1\n0 0 0\n0 20 0 0\n"));
    EXPECT_EQ(sfm::sfm_reconstruct(settings).reason(), "The survey file names a view that doesn't exist");
}
