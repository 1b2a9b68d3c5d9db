/*
 * Checks that registration leaves correct poses where they are when a ring of cameras looks at a
 * round object. `eggFrom` gives each camera only the points that face it, so neighbouring frames
 * overlap in part. The frames start at their true poses, and any drift after three rounds of
 * matching and solving is an error.
 */
#include "core/mvicp/IcpSolver.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>
#include <random>

using Eigen::Vector3d;

namespace {
constexpr int frameCount = 18;
constexpr double spacing = 0.002;   // metres between a frame's points

Vector3d onEgg(const Vector3d& direction) {
    const Vector3d d = direction.normalized();
    // The direction is normalized first, so the argument may have any length. The normals below
    // rely on this when they step a little aside.
    return (0.08 + 0.02 * d.y() + 0.002 * std::sin(9 * d.x() + 1) * std::sin(8 * d.y()) * std::cos(7 * d.z())) * d;
}

Eigen::Isometry3d cameraAt(int frame) {
    const double angle = 2 * M_PI * frame / frameCount;
    const Vector3d place = 0.4 * Vector3d(std::cos(angle), 0.3 * std::sin(2 * angle), std::sin(angle)), ahead = -place.normalized(), right = Vector3d::UnitY().cross(ahead).normalized();
    Eigen::Isometry3d pose = Eigen::Isometry3d::Identity();
    // The columns are the camera's axes in the world, with z looking at the egg's centre. They
    // form a right-handed system, as a rotation must.
    pose.linear() << right, ahead.cross(right), ahead;
    pose.translation() = place;
    return pose;
}

/// The side of a bumpy egg that the camera sees, its points at random places.
mvicp::Frame eggFrom(int number) {
    mvicp::Frame frame;
    frame.id = number, frame.spacing = spacing;
    const Eigen::Isometry3d pose = cameraAt(number), cameraFromWorld = pose.inverse();
    frame.pose = pose.matrix();
    std::mt19937 random{uint32_t(number + 1)};
    std::normal_distribution<double> draw;
    // This leaves about 1.8 mm between points, close to the declared `spacing`.
    for (int i = 0; i < 24000; ++i) {   // on 0.08 m² of surface
        // Normalized Gaussian draws favour no direction, unlike points drawn in a cube.
        const Vector3d direction = Vector3d(draw(random), draw(random), draw(random)).normalized(), across = direction.unitOrthogonal(), up = direction.cross(across);
        const Vector3d point = onEgg(direction);
        // Central differences give two tangents, and their cross product points outwards because
        // across × up is `direction`.
        const Vector3d normal = (onEgg(direction + 0.001 * across) - onEgg(direction - 0.001 * across)).cross(onEgg(direction + 0.001 * up) - onEgg(direction - 0.001 * up)).normalized();
        // Drops surface whose normal is more than about 72° away from the line to the camera,
        // which includes the whole far side.
        if (normal.dot((pose.translation() - point).normalized()) < 0.3) continue;
        frame.points.push_back(cameraFromWorld * point), frame.normals.push_back(cameraFromWorld.linear() * normal);
        frame.colours.push_back(Vector3d::Constant(0.5));
    }
    frame.buildTree();
    for (const int gap : {1, 2, 4})
        for (const int side : {-gap, gap}) frame.neighbours.push_back({(number + side + frameCount) % frameCount, {}});
    return frame;
}
}

TEST(RoundThings, KeepTruePosesThoughEachFrameSeesAPart) {
    std::vector<mvicp::Frame> frames;
    for (int i = 0; i < frameCount; ++i) frames.push_back(eggFrom(i));
    for (int round = 0; round < 3; ++round) {
        findAllNeighbours(frames, 0.02f);
        ceresOptimizer_sophusSE3(frames, true, true);
    }
    for (int i = 0; i < frameCount; ++i) {
        // Compared with the true pose itself, not with another frame, so a common drift of the
        // whole ring shows too.
        const Eigen::Isometry3d off = cameraAt(i).inverse() * Eigen::Isometry3d(frames[size_t(i)].pose);
        EXPECT_LT(off.translation().norm(), 0.0003) << i;
        EXPECT_LT(Eigen::AngleAxisd(off.linear()).angle() * 180 / M_PI, 0.1) << i;
    }
}
