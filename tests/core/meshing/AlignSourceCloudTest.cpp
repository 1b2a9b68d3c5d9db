#include "core/meshing/AlignSourceCloud.h"

#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/PlyText.h"
#include "platform/ar/SimulatedScene.h"

#include <gtest/gtest.h>

#include <random>

using Eigen::AngleAxisf, Eigen::Matrix4f, Eigen::Vector3f;

namespace {
/// The surface of a scene as a capture would have it: noisy, in another light, and only a part.
SimpleCloud cloudOf(const char* name, bool colored, float part, float exposure, uint32_t seed) {
    const auto scene = ar::SimulatedScene::named(name);
    Eigen::AlignedBox3f region = scene->bounds();
    region.max().x() = region.min().x() + part * region.sizes().x();
    region = {region.min() - Vector3f::Constant(0.1f), region.max() + Vector3f::Constant(0.1f)};
    const SimpleObjMesh mesh = scene->surface(0.035f, region);
    std::mt19937 random(seed);
    std::normal_distribution<float> noise(0, 0.004f);
    const TemporaryFolder folder;
    const auto file = folder.path() / "cloud.ply";
    std::vector<Vector3f> points, colors(mesh.numVertices());
    for (size_t i = 0; i < mesh.numVertices(); ++i) points.push_back(Vector3f::Map(&mesh.positions[3 * i]) + Vector3f(noise(random), noise(random), noise(random)));
    parallelFor(points.size(), [&](size_t i) { if (colored) colors[i] = (exposure * scene->colour(points[i])).cwiseMin(1) * 255; else colors[i].setZero(); }, 64);
    EXPECT_TRUE(writePlyText(file, points.size(), [&](std::string& text, size_t i) {
        char line[200];
        std::snprintf(line, sizeof line, "%f %f %f %d %d %d 0 1 0 0\n", double(points[i].x()), double(points[i].y()), double(points[i].z()), int(colors[i].x()), int(colors[i].y()), int(colors[i].z()));
        text += line;
    }));
    SimpleCloud cloud;
    EXPECT_TRUE(cloud.loadCloud(file));
    return cloud;
}

Matrix4f displaced(float degrees, const Vector3f& by, const Vector3f& around = {0, 0, 0}) {
    Eigen::Affine3f moved = Eigen::Translation3f(by + around) * AngleAxisf(degrees * float(M_PI) / 180, Vector3f::UnitY()) * Eigen::Translation3f(-around);
    return moved.matrix();
}
}

TEST(AlignSourceCloud, FindsTheTruePlaceAndRefusesOthers) {
    const SimpleCloud corridor = cloudOf("corridor", true, 0.6f, 1, 3);
    for (const bool colored : {true, false}) {
        const SimpleCloud room = cloudOf("room", colored, 1, 1, 1), half = cloudOf("room", colored, 0.6f, 0.8f, 2);
        const Vector3f middle = half.cloudCentroid();
        const ICPResult found = alignSourceCloud(half, room, displaced(colored ? 10 : -20, {0.3f, 0, colored ? 0 : 0.4f}, middle));
        EXPECT_TRUE(found.success) << found.fitness;
        EXPECT_LT(((found.transform * middle.homogeneous()).head<3>() - middle).norm(), 0.005f) << colored;

        const ICPResult turned = alignSourceCloud(half, room, displaced(90, {0, 0, 0}, middle)), foreign = alignSourceCloud(corridor, room, displaced(0, {0, 0, 0}));
        EXPECT_FALSE(turned.success) << turned.fitness;
        EXPECT_FALSE(foreign.success) << foreign.fitness;
        EXPECT_FALSE(alignSourceCloud(half, room, displaced(0, {0, 4, 0})).success);   // no point near any other
    }
}
