/*
 * Renders depth and colour from poses along a scene's handheld path and compares them with the
 * scene itself, whose distance and colour functions serve as the truth. Pixels travel back into
 * the world through the intrinsics and the pose, and a correct one lands where the scene's
 * distance is zero. Other tests here check the paths and the extracted mesh against the same
 * distance function, without a sensor.
 */
#include "platform/ar/simulated/SimulatedSensor.h"

#include "core/geometry/PoseFiles.h"

#include <gtest/gtest.h>

using namespace ar;
using Eigen::Vector3f;

namespace {
std::shared_ptr<const SimulatedScene> scene(const std::string& name) { return SimulatedScene::named(name, SimulatedScene::Light::Plain); }

// Depth is measured along the viewing axis, not along the ray. The camera looks down -z with y up
// while pixel rows count downwards, so y and z change sign: the pixel at the principal point with
// depth 2 becomes (0, 0, -2) before the pose is applied.
Vector3f worldPoint(const SimulatedSensor& sensor, const Eigen::Matrix4f& pose, Eigen::Vector2f pixel, float depth) {
    const Eigen::Matrix3f k = sensor.intrinsics();
    Vector3f camera((pixel.x() - k(0, 2)) / k(0, 0) * depth, -(pixel.y() - k(1, 2)) / k(1, 1) * depth, -depth);
    return pose.topLeftCorner<3, 3>() * camera + pose.block<3, 1>(0, 3);
}
}

TEST(SimulatedSensor, DepthLiesOnTheTrueSurface) {
    for (const std::string& name : SimulatedScene::names()) {
        for (bool centres : {false, true}) {
            SimulatedSensor sensor(scene(name), {.offset = Offset::None, .depthThroughCentres = centres});
            // One worst value covers four poses, so a single stray pixel in any of the four depth
            // images fails the scene.
            float worst = 0;
            for (double seconds : {1., 17., 33., 51.}) {
                const Eigen::Matrix4f pose = sensor.scene().handheldPose(seconds);
                auto depth = sensor.depth(pose);
                for (int y = 0; y < 192; ++y)
                    for (int x = 0; x < 256; ++x)
                        worst = std::max(worst, std::abs(sensor.scene().distance(worldPoint(sensor, pose, sensor.colourPixel(x, y), depth.metres.at(x, y)))));
            }
            EXPECT_LT(worst, 0.001f) << name;
        }
    }
}

TEST(SimulatedScene, WalksAreThoseOfACarefulHand) {
    for (const std::string& name : SimulatedScene::names())
        for (int path : {0, 1}) {
            // The extremes start at values that the first sample must replace or can't undercut.
            float nearest = 1e9f, fastest = 0, turn = 0;
            for (double seconds = 0; seconds < scene(name)->pathSeconds(); seconds += 0.1) {
                // Two poses a tenth of a second apart, so that dividing their difference by 0.1
                // gives a speed. The last pair may reach slightly past the end of the path.
                const Eigen::Matrix4f pose = scene(name)->handheldPose(seconds, path), later = scene(name)->handheldPose(seconds + 0.1, path);
                nearest = std::min(nearest, scene(name)->distance(pose.block<3, 1>(0, 3)));
                fastest = std::max(fastest, (later - pose).block<3, 1>(0, 3).norm() / 0.1f);
                // The angle is taken between the two z axes, so rolling about the viewing axis
                // doesn't count. Rounding can lift the dot product just above 1, where acos would
                // give NaN, hence the min.
                turn = std::max(turn, std::acos(std::min(1.f, pose.col(2).dot(later.col(2)))) / 0.1f);
            }
            SCOPED_TRACE(name + " " + std::to_string(path));
            EXPECT_GT(nearest, 0.15f);
            EXPECT_LT(fastest, 0.8f);   // metres a second
            EXPECT_LT(turn, 1.3f);      // radians a second
        }
}

TEST(SimulatedSensor, OffsetsAreThoseThatTheLoadersTakeOff) {
    const Eigen::Matrix4f pose = scene("table")->handheldPose(9);
    // A new sensor each time, with the same scene and pose, so the offset is all that differs
    // between the three images.
    auto depth = [&](Offset offset) { return SimulatedSensor(scene("table"), {.offset = offset}).depth(pose).metres.data; };
    const auto truth = depth(Offset::None), constant = depth(Offset::Constant), fading = depth(Offset::Fading);
    // A stride of 7 doesn't divide the row length of 256, so the samples wander over the columns
    // instead of staying in a few.
    for (size_t i = 0; i < truth.size(); i += 7) {
        EXPECT_NEAR(constant[i] - 0.035f, truth[i], 1e-5f);
        // The correction is looked up with the reading that already carries the offset, as a
        // loader has nothing else to go by. A measured 35 mm too much is passed as -0.035 and the
        // result is added.
        EXPECT_NEAR(fading[i] + DepthOffsetCorrection(fading[i], -0.035f), truth[i], 1e-4f);
    }
}

TEST(SimulatedSensor, PhotographProjectionAndIntrinsicsNameTheSamePixel) {
    SimulatedSensor sensor(scene("foot"), {.width = 320, .height = 240});
    const Eigen::Matrix4f pose = sensor.scene().handheldPose(20);
    const Pixels8 image = sensor.colour(pose);
    // Depth is taken at the picture's own size, so that one x and y index both images, and without
    // an offset, so that the points lie on the surface.
    const auto depth = SimulatedSensor(scene("foot"), {.width = 320, .height = 240, .depthWidth = 320, .depthHeight = 240, .offset = Offset::None}).depth(pose);
    int agreeing = 0, all = 0;
    for (int y = 5; y < 240; y += 9)
        for (int x = 5; x < 320; x += 9) {
            Vector3f point = worldPoint(sensor, pose, Eigen::Vector2f(float(x), float(y)), depth.metres.at(x, y));
            Eigen::Vector4f clip = sensor.projection() * pose.inverse() * point.homogeneous();
            // Clip coordinates from -1 to 1 become 0 to 320, and half a pixel goes off because
            // whole numbers name pixel centres: the middle of the picture is 160 - 0.5 = 159.5.
            // The next check turns y round, since rows count downwards.
            EXPECT_NEAR((clip.x() / clip.w() + 1) * 160 - 0.5f, x, 0.01f);
            EXPECT_NEAR((1 - clip.y() / clip.w()) * 120 - 0.5f, y, 0.01f);
            // The picture leaves out detail finer than its pixels, the scene's colour has it: most places still agree.
            Vector3f colour = sensor.scene().colour(point) * 255;
            // Red alone is compared, and 30 of 255 levels are allowed.
            ++all, agreeing += std::abs(colour.x() - float(image.at(x, y, 0))) < 30;
        }
    EXPECT_GT(agreeing, all * 3 / 4);
}

TEST(SimulatedSensor, RepeatsFromItsSeed) {
    SimulatedSensor::Options options{.width = 160, .height = 120, .depthNoise = 1, .imageNoise = 1, .exposureSwing = 0.3f, .motionBlur = 0.02f};
    // Each call builds its own sensor, so no state of an earlier picture can make two runs agree
    // or differ.
    auto take = [&](uint32_t seed) {
        options.seed = seed;
        SimulatedSensor sensor(scene("room"), options);
        // The second pose is 0.02 s later, the same span as motionBlur, and tells colour how the
        // camera moves meanwhile.
        Eigen::Matrix4f pose = sensor.scene().handheldPose(3), later = sensor.scene().handheldPose(3.02);
        return std::pair{sensor.colour(pose, 4, &later), sensor.depth(pose, 4).metres};
    };
    EXPECT_EQ(take(1), take(1));
    // The pairs differ as soon as either the picture or the depth does.
    EXPECT_NE(take(1), take(2));
}

TEST(SimulatedScene, SurfaceIsClosedAndTrue) {
    auto room = scene("table");
    const SimpleObjMesh mesh = room->surface(0.02f);
    std::map<std::pair<uint32_t, uint32_t>, int> edges;
    for (size_t i = 0; i < mesh.indices.size(); i += 3)
        for (int k = 0; k < 3; ++k) {
            uint32_t a = mesh.indices[i + size_t(k)], b = mesh.indices[i + size_t(k + 1) % 3];
            // An edge counts +1 when walked from its lower to its higher index and -1 the other
            // way. Triangle 5, 9, 7 gives +1 to {5, 9} and -1 to {7, 9} and {5, 7}. A neighbour
            // with the same winding walks the shared edge backwards, so in a closed mesh every sum
            // is 0. A hole or a flipped triangle leaves a remainder.
            edges[{std::min(a, b), std::max(a, b)}] += a < b ? 1 : -1;
        }
    size_t open = 0;
    for (const auto& [edge, sum] : edges) open += sum != 0;
    EXPECT_EQ(open, 0u);
    size_t far = 0, wrongWay = 0;
    for (size_t v = 0; v < mesh.numVertices(); ++v) far += std::abs(room->distance(Vector3f(&mesh.positions[v * 3]))) > 0.001f;
    EXPECT_LT(far, mesh.numVertices() / 50);   // thin parts may slip through a coarse grid
    for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        Vector3f p[3];
        for (int k = 0; k < 3; ++k) p[k] = Vector3f(&mesh.positions[size_t(mesh.indices[i + size_t(k)]) * 3]);
        Vector3f normal = (p[1] - p[0]).cross(p[2] - p[0]).normalized(), middle = (p[0] + p[1] + p[2]) / 3;
        // Distance grows into the open air, so one centimetre along the normal must be farther out
        // than one centimetre against it. A triangle without area has a zero normal, compares
        // equal and isn't counted.
        wrongWay += room->distance(middle + normal * 0.01f) < room->distance(middle - normal * 0.01f);
    }
    EXPECT_LT(wrongWay, mesh.numFaces() / 50);
}
