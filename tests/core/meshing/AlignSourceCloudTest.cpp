/*
 * Cuts two overlapping captures out of a simulated scene, each with its own noise, light and point
 * spacing, and aligns one to the other from starts near and far. Both stay in the scene's
 * coordinates, so the right answer is always the identity and the error is how far points end from
 * where they were. A table of cases changes the clouds and says whether the place must be found,
 * must be refused or may be either. A wrong place that is reported as found fails in each of them.
 */
#include "core/meshing/AlignSourceCloud.h"

#include "core/base/Parallel.h"
#include "platform/ar/simulated/SimulatedScene.h"

#include <gtest/gtest.h>

#include <functional>
#include <optional>
#include <random>

using Eigen::AngleAxisf, Eigen::Matrix4f, Eigen::Vector3f;

namespace {
using Points = std::vector<Vector3f>;
using Change = std::function<void(Points& points, Points& colors)>;   ///< colours from 0 to 1

/// A part of a scene as a capture would have it: noisy, in a light of its own, its points elsewhere than those of the next capture.
/// `contrast` of a tenth is a pale room, none a mesh without texture.
SimpleCloud cloudOf(const char* name, float from, float to, float contrast, uint32_t seed, const Change& change = {}) {
    const auto scene = ar::SimulatedScene::named(name);
    Eigen::AlignedBox3f region = scene->bounds();
    // `from` and `to` are fractions along the longer horizontal side.
    const int axis = region.sizes().x() >= region.sizes().z() ? 0 : 2;
    const float begin = region.min()[axis], length = region.sizes()[axis];
    // The 10 cm of margin keep the outer surfaces inside the region. `begin` and `length` were
    // taken before, so the fractions still refer to the scene itself.
    region = {region.min() - Vector3f::Constant(0.1f), region.max() + Vector3f::Constant(0.1f)};
    if (from > 0) region.min()[axis] = begin + from * length;
    if (to < 1) region.max()[axis] = begin + to * length;
    // The seed also sets the spacing, 29 mm for 1 and 32 mm for 2, so the two captures do not
    // share their points.
    const SimpleObjMesh mesh = scene->surface(0.026f + 0.003f * float(seed), region);
    std::mt19937 random(seed);
    std::normal_distribution<float> noise(0, 0.004f), grain(0, 0.012f);
    std::vector<Vector3f> points, colors(mesh.numVertices(), Vector3f::Zero());
    for (size_t i = 0; i < mesh.numVertices(); ++i) points.push_back(Vector3f::Map(&mesh.positions[3 * i]) + Vector3f(noise(random), noise(random), noise(random)));
    // Colours are squeezed towards a light grey: a contrast of 0.12 maps 0 to 1 onto 0.704 to
    // 0.824. The loop may run in parallel because it draws no random numbers and writes one slot
    // per index.
    if (contrast > 0) parallelFor(points.size(), [&](size_t i) { colors[i] = Vector3f::Constant(0.8f * (1 - contrast)) + contrast * scene->colour(points[i]); }, 64);
    // Comes after the noise but before exposure and grain, so added points get an exposure and
    // grain like the others.
    if (change) change(points, colors);
    // 1.0 for seed 1 and 0.9 for seed 2, so the same surface is a tenth darker in the target.
    const float exposure = 1.1f - 0.1f * float(seed);
    CloudPoints cloud{points, {}, {}};
    for (Vector3f color : colors) {
        if (contrast > 0) color = exposure * color + Vector3f(grain(random), grain(random), grain(random));
        // Clamped first, as converting a float outside the range of uint8_t is undefined.
        cloud.colors.push_back((color.cwiseMin(1).cwiseMax(0) * 255).cast<uint8_t>());
    }
    return SimpleCloud(std::move(cloud));
}

Change only(const Vector3f& min, const Vector3f& max) {
    return [box = Eigen::AlignedBox3f(min, max)](Points& points, Points& colors) {
        size_t kept = 0;
        // Packs the kept points to the front in place. `kept` never passes i, so nothing is
        // overwritten before it has been read, and points and colours stay paired.
        for (size_t i = 0; i < points.size(); ++i) if (box.contains(points[i])) points[kept] = points[i], colors[kept++] = colors[i];
        points.resize(kept), colors.resize(kept);
    };
}

Change between(float fromX, float toX) { return only({fromX, -9, -9}, {toX, 9, 9}); }

/// Points in a square, 10 cm apart.
Change strays(const Vector3f& at, int side = 1) {
    // Captures by value, since the function is called long after the arguments are gone.
    return [=](Points& points, Points& colors) {
        for (int i = 0; i < side * side; ++i) points.push_back(at + 0.1f * Vector3f(float(i % side), float(i / side), 0));
        // The new points take the colour of the first one, which needs a cloud that is not empty.
        colors.resize(points.size(), colors[0]);
    };
}

/// Adds the same again elsewhere, its walls repainted by so much.
Change again(const Vector3f& by, float repainted) {
    return [=](Points& points, Points& colors) {
        // The count is fixed before the loop, which would otherwise run on over its own copies.
        // Point and colour are copied too, because push_back may move the arrays.
        for (size_t i = 0, count = points.size(); i < count; ++i) {
            const Vector3f point = points[i], color = colors[i];
            points.push_back(point + by);
            // With 0.2 the copy is a fifth darker between 1.2 and 2.4 m of the original's height,
            // which is all that tells the two apart.
            colors.push_back(color * (1 - repainted * (point.y() > 1.2f && point.y() < 2.4f)));
        }
    };
}

Change storeyBelow(float repainted) { return again({0, -3, 0}, repainted); }

/// Adds its mirror image 3 m lower.
void otherStoreyBelow(Points& points, Points& colors) {
    const size_t count = points.size();
    storeyBelow(0)(points, colors);
    // Turns over only the copies, which begin at `count`.
    for (size_t i = count; i < points.size(); ++i) points[i].z() *= -1;
}

/// Adds most of it again 6 m away; then its rug is lifted by 10 cm.
void changedBesideItsLike(Points& points, Points& colors) {
    for (size_t i = 0, count = points.size(); i < count; ++i) {
        const Vector3f point = points[i];
        // The copy is made before the rug is lifted, so the room beside keeps its rug on the floor
        // and resembles the other capture more than the true place does there.
        if (point.x() < 1.4f) points.push_back(point + Vector3f(0, 0, 6));
        if (point.y() < 0.03f && point.norm() < 0.8f) points[i].y() += 0.1f;
    }
    colors.resize(points.size(), colors[0]);
}

/// As a real camera has it: bent by a centimetre every half metre; brightness wanders by 20 %, red against blue by 25 %.
void disturbed(Points& points, Points& colors) {
    for (size_t i = 0; i < points.size(); ++i) {
        // A copy, so the colours below follow the place before it was bent.
        const Vector3f at = points[i];
        // The three numbers are the direction and frequency of the wave, and the first is its
        // phase as well.
        const auto wave = [&](float x, float y, float z) { return std::sin(float(M_PI) * at.dot(Vector3f(x, y, z)) + x); };
        points[i] += 0.01f * Vector3f(wave(0.5f, 1.2f, 1.5f), wave(1.5f, 0.5f, -1.2f), wave(-1.2f, 1.5f, 0.5f));
        const float warmth = 0.25f * wave(0.9f, -0.6f, 0.7f);
        colors[i] = (1 + 0.2f * wave(-0.7f, 0.8f, 0.9f)) * colors[i].cwiseProduct(Vector3f(1 + warmth / 2, 1, 1 - warmth / 2));
    }
}

struct Start {
    // Turn about the vertical axis.
    float degrees;
    Vector3f by;
};
const Start inPlace{0, {0, 0, 0}}, nudged{1, {0.05f, 0, 0.02f}}, byHand{-15, {0.4f, 0, 0.3f}}, fresh{137, {2.3f, 0.6f, -1.7f}};
const Start downstairs{0, {0, -3, 0}}, nextDoor{0, {0, 0, 6}}, onTheNextWall{-90, {-1.65f, 0, -1.65f}};

/// How far the farthest point of the scene ends from its true place, metres; nothing when it is refused.
std::optional<float> miss(const SimpleCloud& source, const SimpleCloud& target, const Start& start) {
    const Vector3f middle = source.cloudCentroid();
    // Turns about the middle of the source, not the origin, so `by` is how far that middle moves
    // whatever the angle.
    const Eigen::Affine3f begin = Eigen::Translation3f(start.by + middle) * AngleAxisf(start.degrees * float(M_PI) / 180, Vector3f::UnitY()) * Eigen::Translation3f(-middle);
    const ICPResult found = alignSourceCloud(source, target, begin.matrix());
    // A reason is given exactly when the alignment is refused.
    EXPECT_EQ(found.success, found.reason.empty());
    if (!found.success) return {};
    float worst = 0;
    for (size_t i = 0; i < source.numPoints(); i += 97) {
        const Vector3f point = source.point(i).cast<float>();
        // Strays hundreds of metres away are not measured: a turn of 0.1 degrees, harmless in the
        // room, moves a point 283 m away by half a metre.
        if (point.norm() < 100) worst = std::max(worst, ((found.transform * point.homogeneous()).head<3>() - point).norm());
    }
    return worst;
}

// Either accepts a refusal too, but a place that is found must still be the right one.
enum Outcome { Found, Either, Refused };
struct Case {
    const char *what, *scene;
    float shared, contrast;   // of the whole scene's length: 0.06 is an eighth of each scan
    std::vector<Start> starts;
    Outcome outcome;
    Change source = {}, target = {};
};
// The cuts 10 cm apart share nothing, whatever `shared` says, because their changes keep x above
// 0.05 in one cloud and below -0.05 in the other; the rim leaves 30 cm in common. Where a storey
// or room occurs twice, the start matters: with identical copies a start close to one of them
// settles it, while from far away neither can be preferred and the answer must be a refusal. A
// start placed in the repainted copy must be refused as well, not accepted as a near match.
const Case cases[] = {
    {"a narrow strip", "room", 0.06f, 1, {inPlace, nudged, byHand, fresh}, Found},
    {"a strip", "room", 0.12f, 1, {fresh}, Found},
    {"most", "room", 0.6f, 1, {byHand, fresh}, Found},
    {"a pale strip", "room", 0.06f, 0.12f, {inPlace, fresh}, Either},
    {"most, pale", "room", 0.6f, 0.12f, {byHand}, Either},
    {"like doors", "corridor", 0.12f, 1, {byHand, fresh}, Either},
    {"like doors, pale", "corridor", 0.2f, 0.12f, {inPlace, fresh}, Either},
    {"a plain wall with its floor, and another", "table", 1, 1, {onTheNextWall, fresh}, Refused,
     only({-1.2f, -1, 1}, {1.2f, 2, 2}), only({-2, -1, -1.2f}, {-1, 2, 1.2f})},
    {"cuts 10 cm apart", "room", 0.3f, 1, {inPlace, fresh}, Refused, between(0.05f, 9), between(-9, -0.05f)},
    {"pale cuts 10 cm apart", "table", 0.3f, 0.3f, {inPlace, fresh}, Refused, between(0.05f, 9), between(-9, -0.05f)},
    {"a rim", "room", 0.3f, 1, {inPlace}, Either, between(0.05f, 9), between(-9, 0.35f)},
    {"an upper storey", "room", 0.3f, 1, {fresh}, Found, {}, otherStoreyBelow},
    {"put into a like storey", "room", 0.3f, 1, {downstairs}, Refused, {}, storeyBelow(0.2f)},
    {"put into a like room", "room", 0.3f, 1, {nextDoor}, Refused, {}, again({0, 0, 6}, 0.2f)},
    {"put into one of two same storeys", "room", 0.3f, 1, {nudged}, Found, {}, storeyBelow(0)},
    {"two same storeys", "room", 0.3f, 1, {fresh}, Refused, {}, storeyBelow(0)},
    {"two same storeys without colours", "room", 0.8f, 0, {inPlace}, Refused, {}, storeyBelow(0)},
    {"a changed room beside its like, without colours", "room", 1, 0, {fresh}, Either, {}, changedBesideItsLike},
    {"a stray point below the floor", "room", 0.3f, 1, {fresh}, Found, {}, strays({0, -4, 0})},
    {"things far away", "room", 0.3f, 1, {fresh}, Found, strays({-200, 0, 200}, 10), strays({300, -5, 300}, 25)},
    {"a real camera", "room", 0.3f, 1, {byHand, fresh}, Found, disturbed},
};
// GoogleTest finds this by the type's namespace and prints the name in place of raw bytes.
void PrintTo(const Case& one, std::ostream* out) { *out << one.what; }
using AlignSourceCloudPairs = testing::TestWithParam<Case>;
}

// Two captures of a scene: each place is right or refused, and where they share a strip in colours it is found.
TEST_P(AlignSourceCloudPairs, FindsTheTruePlaceOrNone) {
    const Case& one = GetParam();
    // The source reaches from the middle to the end and the target from the start to the middle,
    // each half of `shared` further. With 0.3 they cover 0.35 to 1 and 0 to 0.65; with 1 both are
    // the whole scene.
    const SimpleCloud source = cloudOf(one.scene, 0.5f - one.shared / 2, 1, one.contrast, 1, one.source);
    const SimpleCloud target = cloudOf(one.scene, 0, 0.5f + one.shared / 2, one.contrast, 2, one.target);
    for (const Start& start : one.starts) {
        const auto off = miss(source, target, start);
        // A found place contradicts Refused, a refusal contradicts Found, and Either differs from
        // both, so it passes.
        EXPECT_NE(one.outcome, off ? Refused : Found) << "from " << start.degrees;
        // A refusal counts as 0 here, since the line above has judged it.
        EXPECT_LT(off.value_or(0), 0.02f) << "from " << start.degrees;
    }
}
INSTANTIATE_TEST_SUITE_P(, AlignSourceCloudPairs, testing::ValuesIn(cases));

TEST(AlignSourceCloud, RefusesAnotherSceneAndWhatHasNoPointNear) {
    const SimpleCloud room = cloudOf("room", 0, 1, 1, 1), corridor = cloudOf("corridor", 0, 1, 1, 2);
    EXPECT_FALSE(miss(corridor, room, inPlace));
    EXPECT_FALSE(miss(room, corridor, fresh));
    Job cancelled;
    cancelled.cancel();
    // The clouds are the same and already in place, so nothing but the cancelled job can make this
    // fail.
    EXPECT_FALSE(alignSourceCloud(room, room, Matrix4f::Identity(), cancelled).success);
}

TEST(AlignSourceCloud, WithoutColoursMostMustBeShared) {
    // A contrast of 0 makes each point black, which leaves the shape alone to go by. `most` lies
    // wholly within the room, while `half` and `other` share just 0.5 to 0.6 of the length, a
    // fifth of `half`.
    const SimpleCloud room = cloudOf("room", 0, 1, 0, 1), most = cloudOf("room", 0, 0.8f, 0, 2), half = cloudOf("room", 0.5f, 1, 0, 2), other = cloudOf("room", 0, 0.6f, 0, 1);
    // A refusal becomes 1 m and fails, because here the place has to be found.
    EXPECT_LT(miss(most, room, byHand).value_or(1), 0.02f);
    EXPECT_FALSE(miss(half, other, byHand));
}
