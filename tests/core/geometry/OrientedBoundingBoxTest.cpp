/*
 * Checks a box that is stored as eight corner points, together with the fixed tables that name its
 * faces, edges and handles. Each test starts from a fresh box with three different side lengths,
 * so that swapped axes show up as wrong sizes. Moving, turning and growing the box must leave it a
 * box, and the tables must agree with each other on which corners belong together.
 */
#include "core/geometry/OrientedBoundingBox.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {
using V = Eigen::Vector3f;

/// Width 1 along x, height 2 along y, length 3 along z.
OrientedBoundingBox box() {
    V w(1, 0, 0), h(0, 2, 0), l(0, 0, 3), o(0, 0, 0);
    // Corners 0 to 3 go round the side at y = 0, and 4 to 7 lie above them in the same order. The
    // tables rely on this order.
    return OrientedBoundingBox({o, w, w + l, l, h, w + h, w + l + h, l + h});
}
}

TEST(OrientedBoundingBox, FacesHaveAnOutwardFrame) {
    OrientedBoundingBox b = box();
    for (int face = 0; face < 6; ++face) {
        Eigen::Matrix4f frame = b.faceTransform(face);
        V origin = frame.col(3).head<3>(), normal = frame.col(2).head<3>();
        EXPECT_GT(normal.dot(origin - b.center()), 0) << face;
        EXPECT_EQ(normal, b.faceNormal(face));
        // The face's size and frame lead from its centre to its first corner.
        Eigen::Vector2d size = b.faceSize(face);
        // The first corner lies half a width forward along the frame's x and half a height back
        // along its y.
        V corner = origin + frame.col(0).head<3>() * float(size.x()) / 2 - frame.col(1).head<3>() * float(size.y()) / 2;
        // isApprox compares relative to the vectors' lengths and so fails beside a corner at zero,
        // which needs the absolute test.
        EXPECT_TRUE(corner.isApprox(b.points[size_t(OrientedBoundingBox::faceCorners[size_t(face)][0])], 1e-5f) ||
                    corner.norm() < 1e-5f) << face;
    }
    // A number past the last face gives the identity instead of reading beyond the tables.
    EXPECT_EQ(b.faceTransform(6), Eigen::Matrix4f::Identity());
    // Handle 19 is the middle of the edge between corners 3 and 7.
    EXPECT_EQ(b.handlePosition(19), V(0, 1, 3));
}

TEST(OrientedBoundingBox, AMovedFaceNeverLeavesAFlatBox) {
    // Starting from width 1, a move by -1 would leave 0 and stops at 0.001 instead. A move by -3
    // stops there too, unless the face may pass through the opposite one, which gives 1 - 3 = -2.
    struct { float metres; bool mayPass; float width; } cases[] = {
        {0.5f, false, 1.5f}, {-0.4f, false, 0.6f}, {-1, false, 0.001f}, {-1, true, 0.001f}, {-3, false, 0.001f}, {-3, true, -2}};
    for (auto [metres, mayPass, width] : cases) {
        OrientedBoundingBox b = box();
        b.moveFace(1, metres, mayPass);
        EXPECT_NEAR((b.points[1] - b.points[0]).x(), width, 1e-5f) << metres << mayPass;
        EXPECT_EQ(b.points[0], V(0, 0, 0));
        EXPECT_EQ(b.heightAxis().second, 2);
    }
}

TEST(OrientedBoundingBox, TablesAgree) {
    using B = OrientedBoundingBox;
    auto holds = [](const auto& list, int item) { return std::find(list.begin(), list.end(), item) != list.end(); };
    for (int face = 0; face < 6; ++face) {
        const auto& corners = B::faceCorners[size_t(face)];
        for (int handle = 0; handle < 20; ++handle) {
            // Handles 0 to 7 are the corners and 8 to 19 the edges. An edge lies on a face if both
            // its ends do.
            bool on = handle < 8 ? holds(corners, handle)
                                 : holds(corners, B::edgeCorners[size_t(handle - 8)][0]) && holds(corners, B::edgeCorners[size_t(handle - 8)][1]);
            EXPECT_EQ(holds(B::handleFaces[size_t(handle)], face), on) << face << " " << handle;
            EXPECT_EQ(holds(B::faceEdges[size_t(face)], handle), on && handle >= 8) << face << " " << handle;
        }
    }
    for (auto [a, b] : B::edgeCorners) EXPECT_TRUE(holds(B::cornerNeighbours[size_t(a)], b) && holds(B::cornerNeighbours[size_t(b)], a));
}

TEST(OrientedBoundingBox, EditsKeepABox) {
    OrientedBoundingBox b = box();
    int drawn = 0;
    b.changed = [&] { ++drawn; };
    b.rotate(V(1, 1, 1), V(0, 3, 0), 0.7f);
    EXPECT_EQ(drawn, 3);
    V middle = b.center();
    // Each face moves out by 0.07, so each side grows by 0.14 around the same centre, and changed
    // is not called.
    b.offsetFace(0.07f);
    EXPECT_EQ(drawn, 3);
    EXPECT_TRUE(b.center().isApprox(middle, 1e-5f));
    EXPECT_NEAR(b.widthAxis().second, 1.14f, 1e-5f);
    EXPECT_NEAR(b.heightAxis().second, 2.14f, 1e-5f);
    EXPECT_NEAR(b.lengthAxis().second, 3.14f, 1e-5f);

    auto before = b.points;
    V width = b.widthAxis().first;
    // A zero vector has no direction, so nothing may change.
    b.alignLengthAxis(V::Zero());
    EXPECT_EQ(b.points, before);
    // The length axis takes the nearest direction the box already has, not the slightly skewed one
    // asked for. The sides swap names, and the old length of 3.14 is now the width.
    b.alignLengthAxis(width + V(0.1f, 0, 0));
    EXPECT_TRUE(b.lengthAxis().first.isApprox(width, 1e-5f));
    EXPECT_NEAR(b.widthAxis().second, 3.14f, 1e-5f);
}
