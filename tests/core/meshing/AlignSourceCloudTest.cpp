#include "core/meshing/AlignSourceCloud.h"

#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/PlyText.h"
#include "platform/ar/simulated/SimulatedScene.h"

#include <gtest/gtest.h>

#include <optional>
#include <random>

using Eigen::AngleAxisf, Eigen::Matrix4f, Eigen::Vector3f;

namespace {
/// A part of a scene as a capture would have it: noisy, in a light of its own, its points elsewhere than those of the next capture.
/// `contrast` of a tenth is a pale room, none a mesh without texture.
SimpleCloud cloudOf(const char* name, float from, float to, float contrast, uint32_t seed) {
    const auto scene = ar::SimulatedScene::named(name);
    Eigen::AlignedBox3f region = scene->bounds();
    const int axis = region.sizes().x() >= region.sizes().z() ? 0 : 2;
    const float begin = region.min()[axis], length = region.sizes()[axis];
    region = {region.min() - Vector3f::Constant(0.1f), region.max() + Vector3f::Constant(0.1f)};
    if (from > 0) region.min()[axis] = begin + from * length;
    if (to < 1) region.max()[axis] = begin + to * length;
    const SimpleObjMesh mesh = scene->surface(0.026f + 0.003f * float(seed), region);
    std::mt19937 random(seed);
    std::normal_distribution<float> noise(0, 0.004f), grain(0, 0.012f);
    std::vector<Vector3f> points, colors(mesh.numVertices(), Vector3f::Zero());
    for (size_t i = 0; i < mesh.numVertices(); ++i) points.push_back(Vector3f::Map(&mesh.positions[3 * i]) + Vector3f(noise(random), noise(random), noise(random)));
    if (contrast > 0) parallelFor(points.size(), [&](size_t i) { colors[i] = Vector3f::Constant(0.8f * (1 - contrast)) + contrast * scene->colour(points[i]); }, 64);
    const float exposure = 1.1f - 0.1f * float(seed);
    for (Vector3f& color : colors) if (contrast > 0) color = ((exposure * color + Vector3f(grain(random), grain(random), grain(random))).cwiseMin(1).cwiseMax(0) * 255).eval();
    const TemporaryFolder folder;
    const auto file = folder.path() / "cloud.ply";
    EXPECT_TRUE(writePlyText(file, points.size(), [&](std::string& text, size_t i) {
        char line[200];
        std::snprintf(line, sizeof line, "%f %f %f %d %d %d 0 1 0 0\n", double(points[i].x()), double(points[i].y()), double(points[i].z()), int(colors[i].x()), int(colors[i].y()), int(colors[i].z()));
        text += line;
    }));
    SimpleCloud cloud;
    EXPECT_TRUE(cloud.loadCloud(file));
    return cloud;
}

struct Start {
    float degrees;
    Vector3f by;
};
const Start inPlace{0, {0, 0, 0}}, nudged{1, {0.05f, 0, 0.02f}}, byHand{-15, {0.4f, 0, 0.3f}}, fresh{137, {2.3f, 0.6f, -1.7f}};

/// How far the farthest point ends from its true place, metres; nothing when it is refused.
std::optional<float> miss(const SimpleCloud& source, const SimpleCloud& target, const Start& start) {
    const Vector3f middle = source.cloudCentroid();
    const Eigen::Affine3f begin = Eigen::Translation3f(start.by + middle) * AngleAxisf(start.degrees * float(M_PI) / 180, Vector3f::UnitY()) * Eigen::Translation3f(-middle);
    const ICPResult found = alignSourceCloud(source, target, begin.matrix());
    EXPECT_EQ(found.success, found.reason.empty());
    if (!found.success) return {};
    float worst = 0;
    for (size_t i = 0; i < source.numPoints(); i += 97) {
        const Vector3f point = source.point(i).cast<float>();
        worst = std::max(worst, ((found.transform * point.homogeneous()).head<3>() - point).norm());
    }
    return worst;
}
}

// Two captures that share a strip of a scene: each place is right or refused, and where there are colours it is found.
TEST(AlignSourceCloud, FindsTheTruePlaceOrNone) {
    struct Case {
        const char* scene;
        float shared, contrast;   // of the whole scene's length: 0.06 is an eighth of each scan
        std::vector<Start> starts;
        bool mustBeFound;
    };
    const Case cases[] = {
        {"room", 0.06f, 1, {inPlace, nudged, byHand, fresh}, true}, {"room", 0.12f, 1, {fresh}, true}, {"room", 0.6f, 1, {byHand, fresh}, true},
        {"room", 0.06f, 0.12f, {inPlace, fresh}, false},            {"room", 0.6f, 0.12f, {byHand}, false},
        {"corridor", 0.12f, 1, {byHand, fresh}, false},             {"corridor", 0.2f, 0.12f, {inPlace, fresh}, false},
    };
    for (const Case& one : cases) {
        const SimpleCloud source = cloudOf(one.scene, 0.5f - one.shared / 2, 1, one.contrast, 1), target = cloudOf(one.scene, 0, 0.5f + one.shared / 2, one.contrast, 2);
        for (const Start& start : one.starts) {
            const auto off = miss(source, target, start);
            EXPECT_TRUE(off || !one.mustBeFound) << one.scene << " " << one.shared << " from " << start.degrees;
            EXPECT_LT(off.value_or(0), 0.02f) << one.scene << " " << one.shared << " contrast " << one.contrast << " from " << start.degrees;
        }
    }
}

TEST(AlignSourceCloud, RefusesAnotherSceneAndWhatHasNoPointNear) {
    const SimpleCloud room = cloudOf("room", 0, 1, 1, 1), corridor = cloudOf("corridor", 0, 1, 1, 2);
    EXPECT_FALSE(miss(corridor, room, inPlace));
    EXPECT_FALSE(miss(room, corridor, fresh));
    Job cancelled;
    cancelled.cancel();
    EXPECT_FALSE(alignSourceCloud(room, room, Matrix4f::Identity(), cancelled).success);
}

TEST(AlignSourceCloud, WithoutColoursMostMustBeShared) {
    const SimpleCloud room = cloudOf("room", 0, 1, 0, 1), most = cloudOf("room", 0, 0.8f, 0, 2), half = cloudOf("room", 0.5f, 1, 0, 2), other = cloudOf("room", 0, 0.6f, 0, 1);
    EXPECT_LT(miss(most, room, byHand).value_or(1), 0.02f);
    EXPECT_FALSE(miss(half, other, byHand));
}
