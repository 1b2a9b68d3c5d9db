/*
 * Checks findFloor on meshes that are built in code. A room of uneven plates goes into one mesh,
 * is tipped by several angles and has to give back the normal and the height of its floor plate. A
 * ball, an empty mesh and a face with a NaN corner have to give no floor.
 */
#include "core/geometry/FloorPlane.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>
#include <random>

using Eigen::Vector3f;

namespace {
struct Builder {
    SimpleObjMesh mesh;
    std::mt19937 random{1};

    /// A level rectangle of cells around `middle`, which looks up or down; its corners lie up to `noise` off.
    void plate(const Vector3f& middle, float width, float length, int cells, bool up = true, float noise = 0.004f) {
        // Half of `noise` is the standard deviation, so about one corner in twenty still lies
        // farther off than `noise`.
        std::normal_distribution<float> off(0, noise / 2);
        // Taken before the corners go in, so that the faces of a later plate point at its own
        // corners.
        const auto first = uint32_t(mesh.numVertices());
        for (int z = 0; z <= cells; ++z)
            for (int x = 0; x <= cells; ++x)
                mesh.positions.insert(mesh.positions.end(), {middle.x() + width * (float(x) / float(cells) - 0.5f), middle.y() + off(random),
                                                             middle.z() + length * (float(z) / float(cells) - 0.5f)});
        for (int z = 0; z < cells; ++z)
            for (int x = 0; x < cells; ++x) {
                // From a to c runs along +z and from a to b along +x. As z cross x is +y, the
                // order a, c, b looks up and a, b, c looks down.
                const uint32_t a = first + uint32_t(z * (cells + 1) + x), b = a + 1, c = a + uint32_t(cells) + 1, d = c + 1;
                if (up) mesh.indices.insert(mesh.indices.end(), {a, c, b, b, c, d});
                else mesh.indices.insert(mesh.indices.end(), {a, b, c, b, d, c});
            }
    }
};
}

TEST(FloorPlane, IsTheLowestLargeSurfaceThatLooksUp) {
    Builder room;
    room.plate({0, 2.4f, 0}, 5, 4, 60, false);     // a bare ceiling has most faces
    room.plate({0, 0.75f, 0}, 1.6f, 1.2f, 60);     // so has the table
    room.plate({0, 0.05f, 1.9f}, 0.5f, 0.3f, 20);  // a step, and dirt below the floor
    room.plate({1, -0.3f, 1}, 0.3f, 0.3f, 20);
    // An area of 4 in 32 faces, while the table has 1.92 in 7200: area has to count, not the
    // number of faces.
    room.plate({0, -0.1f, 0}, 4, 1, 4);            // the floor is simplified
    for (const float degrees : {0.f, 7.f, 15.f}) {
        const Eigen::AngleAxisf tip(degrees * float(M_PI) / 180, Vector3f(1, 0, 0.5f).normalized());
        SimpleObjMesh tipped = room.mesh;
        for (size_t i = 0; i < tipped.numVertices(); ++i) {
            Eigen::Map<Vector3f> p(&tipped.positions[3 * i]);
            p = (tip * p).eval();
        }
        const auto floor = findFloor(tipped);
        ASSERT_TRUE(floor) << degrees;
        const Vector3f up = tip * Vector3f::UnitY();
        // Rounding can lift the dot product above 1, where acos gives NaN.
        EXPECT_LT(std::acos(std::min(1.f, floor->normal.dot(up))) * 180 / float(M_PI), 0.3f) << degrees;
        // A turn about the origin keeps the distance along the turned normal, so -0.1 holds at
        // each angle.
        EXPECT_NEAR(floor->middle.dot(up), -0.1f, 0.005f) << degrees;
    }
}

TEST(FloorPlane, MissesWhereNothingIsFlat) {
    SimpleObjMesh ball;
    const int rings = 60;
    for (int r = 0; r <= rings; ++r)
        for (int a = 0; a <= 2 * rings; ++a) {
            const float polar = float(M_PI) * float(r) / rings, turn = float(M_PI) * float(a) / rings;
            ball.positions.insert(ball.positions.end(), {std::sin(polar) * std::cos(turn), std::cos(polar), std::sin(polar) * std::sin(turn)});
            // The last column repeats the place of the first, and the last ring has none below it,
            // so no faces start there.
            if (r == rings || a == 2 * rings) continue;
            const uint32_t i = uint32_t(r * (2 * rings + 1) + a), below = i + 2 * rings + 1;
            ball.indices.insert(ball.indices.end(), {i, i + 1, below, i + 1, below + 1, below});
        }
    EXPECT_FALSE(findFloor(ball));
    EXPECT_FALSE(findFloor({}));
    EXPECT_FALSE(findFloor({{0, 0, 0, 1, 0, 0, NAN, 0, 1}, {}, {0, 1, 2}}));
}
