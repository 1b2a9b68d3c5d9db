/*
 * Checks the registration of depth frames on an invented wavy surface, so the right poses are
 * known beforehand. `seenFrom` samples the surface into a camera's own coordinates, `disturb`
 * pushes the pose away, and the solvers must bring it back to what `poseAt` gives. Correspondences
 * belong to the poses they were found with, so `findAllNeighbours` runs before each solver call.
 * The last tests check the pose derivatives against automatic ones and the lists of linked frames.
 */
#include "core/mvicp/IcpSolver.h"
#include "core/mvicp/MultiViewIcp.h"
#include "core/mvicp/RigidMotion.h"

#include <ceres/autodiff_manifold.h>
#include <gtest/gtest.h>
#include <random>

using namespace mvicp;
using Eigen::Vector3d;

namespace {
/// The world: waves that hold points in all directions. `faces` lets only what looks that way be seen.
Frame seenFrom(const Eigen::Isometry3d& worldFromCamera, int id, double thickness = 0, double faces = 0) {
    // Each id has its own seed, so frames sample different points of the same surface and
    // registration can't lean on identical ones. The same id gives the same points again.
    std::mt19937 random{uint32_t(id + 1)};
    std::uniform_real_distribution<double> across(-0.1, 0.1);
    Frame frame;
    frame.id = id;
    frame.pose = worldFromCamera.matrix();
    const Eigen::Isometry3d cameraFromWorld = worldFromCamera.inverse();
    for (int i = 0; i < 4000; ++i) {
        const double x = across(random), y = across(random), side = faces == 0 ? 1 : faces;
        const double z = 0.02 * std::sin(60 * x) * std::cos(50 * y) + side * thickness / 2;
        // The slopes of the wave are 0.02 · 60 = 1.2 along x and 0.02 · 50 = 1 along y; the normal
        // is (-dz/dx, -dz/dy, 1). The factor `side` turns it over for the lower face.
        const Vector3d normal = side * Vector3d(-1.2 * std::cos(60 * x) * std::cos(50 * y), std::sin(60 * x) * std::sin(50 * y), 1).normalized();
        frame.points.push_back(cameraFromWorld * Vector3d(x, y, z));
        frame.normals.push_back(cameraFromWorld.linear() * normal);
        frame.colours.push_back(Vector3d::Constant(0.5));
    }
    frame.buildTree();
    return frame;
}

Eigen::Isometry3d poseAt(int i) {
    return Eigen::Translation3d(0.03 * i, 0.02 * i * i, 0.4) * Eigen::AngleAxisd(0.3 * i + 0.5, Vector3d(1, 0.5, -0.3).normalized()) * Eigen::Isometry3d::Identity();
}

void disturb(Frame& frame, int i, double metres, double radians) {
    // The shift is not exactly `metres` long: for i = 1 and 0.004 it is about 3.3 mm. Multiplied
    // from the right, it acts in the camera's own axes.
    const Eigen::Isometry3d aside = Eigen::Translation3d(metres * Vector3d(std::sin(3. * i), std::cos(2. * i), 0.7)) * Eigen::Isometry3d(Eigen::AngleAxisd(radians, Vector3d(i % 2, 1, 0.4).normalized()));
    frame.pose = frame.pose * aside.matrix();
}

std::vector<Frame> disturbedFrames(double metres, double radians) {
    std::vector<Frame> frames;
    for (int i = 0; i < 4; ++i) {
        frames.push_back(seenFrom(poseAt(i), i));
        // Frame 0 keeps its true pose and so anchors the others; without it the whole group could
        // settle somewhere else.
        if (i > 0) disturb(frames.back(), i, metres, radians);
        for (int other = 0; other < 4; ++other)
            if (other != i) frames.back().neighbours.push_back({other, {}});
    }
    return frames;
}

/// The farthest that a point 10 cm from a camera is from its place.
double farthest(const std::vector<Frame>& frames) {
    // Points away from the camera's origin make turns count as well as shifts: 0.02 rad moves a
    // point at 0.1 m by up to 2 mm.
    double most = 0;
    for (int i = 0; i < int(frames.size()); ++i)
        for (int axis = 0; axis < 3; ++axis)
            most = std::max(most, (frames[size_t(i)].pose * Vector3d(0.1 * Vector3d::Unit(axis)).homogeneous() - (poseAt(i) * Vector3d(0.1 * Vector3d::Unit(axis))).homogeneous()).norm());
    return most;
}
}

TEST(IcpSolver, DisturbedPosesComeBack) {
    for (const bool pointToPlane : {true, false}) {
        // `moved` is shifted but not turned, because its solver has to reach the goal by
        // translation alone.
        auto turned = disturbedFrames(0.004, 0.02), moved = disturbedFrames(0.004, 0);
        EXPECT_GT(farthest(turned), 0.004);
        // Point-to-point pairs hinder sliding along the surface, so they need more rounds than
        // point-to-plane ones.
        for (int round = 0; round < (pointToPlane ? 6 : 25); ++round) {
            findAllNeighbours(turned, 0.01f), findAllNeighbours(moved, 0.01f);
            ceresOptimizer_sophusSE3(turned, pointToPlane, true);
            ceresOptimizer_ceresTranslationOnly(moved, pointToPlane, true);
        }
        EXPECT_LT(farthest(turned), 0.0004) << pointToPlane;
        EXPECT_LT(farthest(moved), 0.0004) << pointToPlane;
        // Exact equality: the solver must leave the first frame alone, not merely bring it back
        // closely.
        EXPECT_EQ(turned[0].pose, poseAt(0).matrix());
    }
}

TEST(IcpSolver, AThinPlateKeepsItsThickness) {
    // Its two sides are seen from one place each; all points of the one lie near the other.
    std::vector<Frame> frames;
    // The two faces lie 4 mm apart, well inside the 0.02 search distance, so distance alone would
    // pair them. Only their opposite normals tell them apart.
    frames.push_back(seenFrom(poseAt(0), 0, 0.004, 1)), frames.push_back(seenFrom(poseAt(1), 1, 0.004, -1));
    frames[0].neighbours = {{1, {}}}, frames[1].neighbours = {{0, {}}};
    findAllNeighbours(frames, 0.02f);
    EXPECT_TRUE(frames[0].neighbours[0].correspondences.empty());
    ceresOptimizer_sophusSE3(frames, true, true);
    EXPECT_EQ(frames[1].pose, poseAt(1).matrix());

    frames[1].neighbours = {{7, {}}};
    EXPECT_THROW(findAllNeighbours(frames, 0.02f), std::out_of_range);
}

namespace {
struct RigidMotions {
    template <class T>
    bool Plus(const T* pose, const T* motion, T* moved) const { return addMotion(pose, motion, moved); }
    template <class T>
    bool Minus(const T* moved, const T* pose, T* motion) const { return motionBetween(moved, pose, motion); }
};
}

TEST(IcpSolver, PosesMoveAsTheirDerivativesSay) {
    const Eigen::Quaterniond turn(Eigen::AngleAxisd(1.1, Vector3d(1, -2, 0.5).normalized()));
    // The quaternion comes first, as x, y, z, w, followed by the translation.
    const double pose[] = {turn.x(), turn.y(), turn.z(), turn.w(), 0.3, -0.2, 0.9};
    const LocalParameterizationSE3 byHand;
    const ceres::AutoDiffManifold<RigidMotions, 7, 6> automatic;
    Eigen::Matrix<double, 7, 6, Eigen::RowMajor> plus, wanted;
    Eigen::Matrix<double, 6, 7, Eigen::RowMajor> minus;
    ASSERT_TRUE(byHand.PlusJacobian(pose, plus.data()) && automatic.PlusJacobian(pose, wanted.data()) && byHand.MinusJacobian(pose, minus.data()));
    EXPECT_LT((plus - wanted).norm(), 1e-12);
    // A motion added and taken off again must be the same motion, so this product is the 6 × 6
    // identity. The reverse product is 7 × 7 with rank 6 at most and can't be.
    EXPECT_LT((minus * plus - Eigen::Matrix<double, 6, 6>::Identity()).norm(), 1e-12);

    // The tiny size reaches the region where dividing by the angle loses precision. At size 2 the
    // two halves of the motion are about 1.02 and 1.61 long, both below pi.
    for (const double size : {1e-6, 0.5, 2.}) {
        const Eigen::Matrix<double, 6, 1> motion = size * Eigen::Matrix<double, 6, 1>(0.1, 0.4, -0.3, 0.5, -0.6, 0.2);
        Eigen::Matrix<double, 6, 1> back;
        double moved[7];
        byHand.Plus(pose, motion.data(), moved), byHand.Minus(moved, pose, back.data());
        EXPECT_LT((back - motion).norm(), 1e-10 + 1e-9 * size) << size;
    }
}

TEST(MultiViewIcp, LinksNeighboursAndClosesTheLoop) {
    using Links = std::vector<std::vector<int>>;
    constexpr int one[] = {1}, two[] = {1, 2};
    EXPECT_EQ(linkNeighbours(1, one, false), Links{{}});
    EXPECT_EQ(linkNeighbours(2, one, false), (Links{{1, 1}, {0}}));
    // For each gap the earlier frame comes before the later: frame 2 gets 1, 3 and then 0, 4.
    // Frame 0 also gets the last frame, 4, which closes the loop from one side only.
    EXPECT_EQ(linkNeighbours(5, two, false), (Links{{1, 2, 4}, {0, 2, 3}, {1, 3, 0, 4}, {2, 4, 1}, {3, 2}}));
    EXPECT_EQ(linkNeighbours(4, one, true), (Links{{}, {0}, {0, 1, 3}, {0, 2}}));
}
