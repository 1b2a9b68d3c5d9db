/*
 * Checks how a camera path in local metres is laid onto GPS fixes. It starts with the conversion
 * between latitude, longitude, height and earth-centred coordinates, goes on to the bare fit of
 * points, and then fits simulated walks whose true place and north are known. Whole sample scans
 * finally go through the functions that take a folder, including the path files they leave there.
 * Bad fixes and missing ones must give no result rather than a wrong one.
 */
#include "core/geometry/GpsAlignment.h"

#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using Eigen::Vector3d;

TEST(GpsAlignment, PositionsGoRound) {
    // The second place lies near the pole and near the date line, where longitude is hardest to
    // recover.
    for (auto [latitude, longitude, height] : {std::tuple(37.7749, -122.4194, 30.0), {-89.9, 179.0, -50.0}, {0.0, 0.0, 8000.0}}) {
        GeodeticPosition position;
        ASSERT_TRUE(ecef_to_geodetic(geodetic_to_ecef(latitude, longitude, height), position));
        EXPECT_NEAR(position.latitude, latitude, 1e-12);
        EXPECT_NEAR(position.longitude, longitude, 1e-12);
        EXPECT_NEAR(position.height, height, 1e-5);
    }
    GeodeticPosition untouched{1, 2, 3};
    // A point about two metres from the centre of the earth has no sensible latitude. The call
    // fails and leaves its output alone.
    EXPECT_FALSE(ecef_to_geodetic({1, 1, 1}, untouched));
    EXPECT_EQ(untouched.height, 3);
}

TEST(GpsAlignment, FindsTurnAndPlaceInSpiteOfAStray) {
    const Eigen::AngleAxisd turn(0.7, Vector3d::UnitZ());
    std::vector<Vector3d> path, targets;
    for (int i = 0; i < 20; ++i) {
        // The path bends, so that its turn is well determined.
        path.emplace_back(i, i * i / 10.0, 0);
        targets.push_back(turn * path.back() + Vector3d(30, -4, 0));
    }
    // In a plain least squares fit one stray of 40 among 20 points would shift the result by about
    // 2. The tolerance of 0.1 holds only if the stray hardly counts.
    targets[7].x() += 40;
    const Eigen::Matrix4d found = fit_path_to_gps(path, targets, std::vector<double>(20, 0.25));
    const Vector3d place = (found * Eigen::Vector4d(3, 2, 0, 1)).head<3>();
    EXPECT_LT((place - (turn * Vector3d(3, 2, 0) + Vector3d(30, -4, 0))).norm(), 0.1);
}

TEST(GpsAlignment, AStraightWalkAnyWayRoundStaysUpright) {
    for (const double turn : {0.0, 2.0, 3.14159265}) {
        std::vector<Vector3d> path, targets;
        for (int i = 0; i < 12; ++i) {
            // Points on one line fit equally well however the path is rolled about that line. The
            // whole matrix is compared, so the fit has to pick the turn about z. The last angle is
            // a half turn, where the direction is exactly reversed.
            path.emplace_back(40 + i, 3, 0);
            targets.push_back(Eigen::AngleAxisd(turn, Vector3d::UnitZ()) * path.back() + Vector3d(-7, 2, 0));
        }
        Eigen::Matrix4d expected = Eigen::Matrix4d::Identity();
        expected.topLeftCorner<3, 3>() = Eigen::AngleAxisd(turn, Vector3d::UnitZ()).toRotationMatrix();
        expected.topRightCorner<3, 1>() = Vector3d(-7, 2, 0);
        EXPECT_LT((fit_path_to_gps(path, targets, {}) - expected).norm(), 1e-4) << turn;
    }
}

namespace {
double metresBetween(const GeodeticPosition& a, const ar::Location& b) {
    // Both heights are set to zero, so only the distance along the ground counts.
    return (geodetic_to_ecef(a.latitude, a.longitude, 0) - geodetic_to_ecef(b.latitude, b.longitude, 0)).norm();
}
}

TEST(GpsAlignment, DriftingFixesMislead5In100AtMost) {
    for (const std::string name : {"corridor", "room"}) {
        const auto scene = ar::SimulatedScene::named(name, ar::SimulatedScene::Light::Plain);
        int misses = 0, certain = 0;
        for (int i = 0; i < 100; ++i) {
            // The norths go round the circle in steps of 3.6 degrees from -180 to 176.4, each with
            // a seed of its own, so results repeat from run to run.
            const ar::Receiver receiver{.north = float(i) * 3.6f - 180, .seed = uint32_t(i + 1)};
            std::vector<FrameData> frames;
            for (int second = 0; second < int(scene->pathSeconds()); ++second) {
                Camera2 camera;
                camera.position = scene->handheldPose(second).block<3, 1>(0, 3);
                const ar::Location fix = receiver.fix(camera.position, second);
                // Checks the simulation itself: each fix must lie within the accuracy it claims,
                // or the count of misses below would mean nothing.
                EXPECT_LE(metresBetween({fix.latitude, fix.longitude, 0}, receiver.truth(camera.position)), fix.horizontalAccuracy);
                camera.hasGPS = true;
                camera.latitude = fix.latitude, camera.longitude = fix.longitude, camera.altitude = fix.altitude, camera.horizontalAccuracy = fix.horizontalAccuracy;
                frames.emplace_back().camera = camera;
            }
            const auto found = fitToFixes(frames);
            ASSERT_TRUE(found);
            const Eigen::Vector3f middle = scene->bounds().center();
            const bool near = metresBetween(found->locate(middle.cast<double>()), receiver.truth(middle)) <= found->meanAccuracy;
            // The transpose of a rotation is its inverse, so this is the direction of north as
            // seen in the path's own coordinates.
            const Vector3d north = found->localFromPath.topLeftCorner<3, 3>().transpose() * Vector3d::UnitY();
            // The remainder brings the difference into -180 to 180: 179 against -179 is 358, which
            // becomes -2.
            const double off = std::remainder(std::atan2(-north.y(), north.x()) * 180 / M_PI - double(receiver.north), 360);
            // A scan counts as missed once at most: for a middle farther off than the mean
            // accuracy, or for a direction that is called certain and is over 30 degrees wrong.
            misses += !near || (found->isDirectionCertain && std::abs(off) > 30);
            certain += found->isDirectionCertain;
        }
        EXPECT_LE(misses, 5) << name;
        // Without this the fit could pass by never calling a direction certain. The room asks for
        // far fewer certain scans than the corridor.
        EXPECT_GE(certain, name == "corridor" ? 70 : 5) << name;
    }
}

namespace {
/// A scan that was captured with a receiver, and where that found it.
struct Located {
    TemporaryFolder folder;
    SampleScan sample = SampleScan::small("corridor");
    explicit Located(float north) {
        sample.frames = 60, sample.photographEvery = 60, sample.gps = true;
        sample.receiver.north = north;
        // ASSERT_TRUE returns from its function and cannot be used in a constructor, hence the
        // EXPECT.
        EXPECT_TRUE(sample.write(folder.path()));
    }
    std::string file(const char* name) const { return readFile(folder.path() / name).value(); }
};
}

TEST(GpsAlignment, AScanLiesWhereAndAsHighAsItsFixes) {
    const Located scan(140);
    const auto reference = compute_las_geo_reference(scan.folder.path());
    ASSERT_TRUE(reference) << reference.reason();
    const Eigen::Vector3f point(1, 0.7f, -2);
    const GeodeticPosition place = reference->locate(point.cast<double>());
    const ar::Location truth = scan.sample.receiver.truth(point);
    EXPECT_LT(metresBetween(place, truth), 4.7);
    EXPECT_NEAR(place.height, truth.altitude, 3);

    const GeoAlignInfo info = get_arkit_to_gps_alignment(scan.folder.path().c_str());
    ASSERT_TRUE(info.success);
    EXPECT_LT(metresBetween({info.latitude, info.longitude, 0}, scan.sample.receiver.truth({0, 0, 0})), 4.7);
    // The heading is in radians, while the receiver's north was given in degrees.
    EXPECT_NEAR(info.heading * 180 / M_PI, 140, 30);
    EXPECT_NEAR(info.meanAccuracy, 4.7, 1e-6);
    for (const auto& [name, count] : {std::pair("scan_path.json", 10u), {"scan_path_arkit.json", 60u}}) {
        const auto line = nlohmann::json::parse(scan.file(name));
        EXPECT_EQ(line["geometry"]["type"], "LineString");
        EXPECT_EQ(line["geometry"]["coordinates"].size(), count);
        // GeoJSON puts longitude first, so index 1 is the latitude. The tolerance is about 110 m,
        // which is wide but would still show swapped numbers.
        EXPECT_NEAR(line["geometry"]["coordinates"][0][1].get<double>(), info.latitude, 0.001);
    }
}

TEST(GpsAlignment, WhatIsNoFixDoesNotCount) {
    std::vector<FrameData> frames;
    auto add = [&](double latitude, double longitude, double accuracy) {
        Camera2& camera = frames.emplace_back().camera;
        // The size already counts the new frame, so x runs 1, 2, 3 and so on, bad fixes included.
        camera.position = {float(frames.size()), 0, 0};
        camera.hasGPS = true, camera.latitude = latitude, camera.longitude = longitude, camera.horizontalAccuracy = accuracy;
    };
    // Each of these has one flaw: an accuracy that is negative, too coarse or NaN, or a latitude
    // or longitude that is out of range or NaN.
    for (const auto& [latitude, longitude, accuracy] : {std::tuple(10.0, 20.0, -1.0), {10.0, 20.0, 100.0}, {10.0, 20.0, std::nan("")}, {91.0, 20.0, 4.0}, {10.0, 200.0, 4.0}, {std::nan(""), 20.0, 4.0}})
        add(latitude, longitude, accuracy);
    add(10, 20, 4), frames.back().camera.altitude = 1e300;
    // Deeper than the centre of the earth, which lies about 6.4e6 m down.
    add(10, 20, 4), frames.back().camera.altitude = -7e6;
    // The first usable fix, at x = 9. One alone tells no direction, so there is no fit yet.
    add(0, 179.99999, 4);
    EXPECT_FALSE(fitToFixes(frames));
    add(0, -179.99999, 6);   // over the date line
    const auto found = fitToFixes(frames);
    ASSERT_TRUE(found);
    EXPECT_FALSE(found->isDirectionCertain);   // two fixes fit any path
    EXPECT_DOUBLE_EQ(found->meanAccuracy, 5);
    // x = 9.5 is midway between the two fixes, so it lies on the date line, where 180 and -180 are
    // the same. Averaging the longitudes as numbers would give 0.
    EXPECT_NEAR(std::abs(found->locate({9.5, 0, 0}).longitude), 180, 1e-5);
}

TEST(GpsAlignment, WithoutFixesNothingIsWritten) {
    TemporaryFolder folder;
    const GeoAlignInfo info = get_arkit_to_gps_alignment(folder.path().c_str());
    EXPECT_FALSE(info.success);
    // The accuracy stays at 100 when no fit was made, so callers have to look at `success` first.
    EXPECT_EQ(info.meanAccuracy, 100);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}
