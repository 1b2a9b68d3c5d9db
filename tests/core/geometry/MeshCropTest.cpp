/*
 * Crops meshes with boxes, planes and spheres and checks the cut by what must hold for any right
 * one. Each crop is made twice, once for either side, and the two parts together must have the
 * area of the whole. The closed surface from lump() has no open edges, so those found afterwards
 * must lie on the cut. Its texture coordinates repeat x and y, which shows whether new corners got
 * matching ones. Random boxes with a fixed seed and both coarse and fine meshes run through the
 * same checks.
 */
#include "core/geometry/SimpleMesh.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>
#include <map>
#include <random>

using Eigen::Vector3f;

namespace {
using Corners = std::array<Vector3f, 8>;

Corners boxCorners(const Vector3f& middle, const Vector3f& size, float degrees) {
    const Eigen::AngleAxisf turn(degrees * float(M_PI) / 180, Vector3f::UnitY());
    Corners corners;
    for (size_t i = 0; i < 8; ++i) {
        // Goes round the rectangle: corners 0 to 3 at the bottom and 4 to 7 above them. The
        // neighbours of corner 0 are thus 1, 3 and 4, which offBox() relies on.
        const size_t around = i % 4;
        corners[i] = middle + turn * size.cwiseProduct(Vector3f(around == 1 || around == 2 ? 0.5f : -0.5f, i > 3 ? 0.5f : -0.5f, around > 1 ? 0.5f : -0.5f));
    }
    return corners;
}

/// A closed surface with a lopsided shape; texture coordinates are its x and y.
SimpleMesh lump(int rings) {
    SimpleMesh mesh;
    const int around = 2 * rings;
    for (int r = 0; r <= rings; ++r)
        for (int a = 0; a < around; ++a) {
            const float polar = float(M_PI) * float(r) / float(rings), turn = 2 * float(M_PI) * float(a) / float(around);
            const float radius = 1 + 0.2f * std::sin(3 * turn) * std::sin(polar) + 0.1f * std::cos(5 * polar);
            const Vector3f p = radius * Vector3f(std::sin(polar) * std::cos(turn), std::cos(polar), std::sin(polar) * std::sin(turn));
            // Each pole is a single corner, so only the first of its ring is kept. Several at one
            // place would leave open edges there.
            if ((r == 0 || r == rings) && a) continue;
            mesh.mesh.positions.insert(mesh.mesh.positions.end(), p.begin(), p.end());
            mesh.mesh.texcoords.insert(mesh.mesh.texcoords.end(), {p.x(), p.y()});
        }
    // With 3 rings there are 6 corners around: the top is 0, ring 1 has 1 to 6, ring 2 has 7 to 12
    // and the bottom is 13. The remainder closes a ring, so corner 6 is followed by corner 1.
    auto number = [&](int r, int a) { return r == 0 ? 0u : r == rings ? uint32_t((rings - 1) * around + 1) : uint32_t((r - 1) * around + a % around + 1); };
    for (int r = 0; r < rings; ++r)
        for (int a = 0; a < around; ++a) {
            // Beside a pole one of the two triangles would have two equal corners, so it is left
            // out.
            if (r) mesh.mesh.indices.insert(mesh.mesh.indices.end(), {number(r, a), number(r, a + 1), number(r + 1, a)});
            if (r + 1 < rings) mesh.mesh.indices.insert(mesh.mesh.indices.end(), {number(r, a + 1), number(r + 1, a + 1), number(r + 1, a)});
        }
    return mesh;
}

Vector3f point(const SimpleMesh& mesh, size_t corner) { return Vector3f::Map(&mesh.mesh.positions[3 * mesh.mesh.indices[corner]]); }

// Length is the area and direction the side the face looks to, so sums of these vectors show faces
// that were turned round.
Eigen::Vector3d areaVector(const SimpleMesh& mesh, size_t face) {
    const Vector3f a = point(mesh, 3 * face);
    return ((point(mesh, 3 * face + 1) - a).cross(point(mesh, 3 * face + 2) - a) / 2).cast<double>();
}

double area(const SimpleMesh& mesh) {
    double sum = 0;
    for (size_t face = 0; face < mesh.numFaces(); ++face) sum += areaVector(mesh, face).norm();
    return sum;
}

/// How far the farthest open edge lies off the surface that cut: cracks lie elsewhere.
template <class Distance>
float farthestOpenEdge(const SimpleMesh& mesh, Distance distance) {
    std::map<std::pair<uint32_t, uint32_t>, int> edges;
    for (size_t i = 0; i < mesh.mesh.indices.size(); ++i) {
        const uint32_t from = mesh.mesh.indices[i], to = mesh.mesh.indices[i % 3 == 2 ? i - 2 : i + 1];
        // Two neighbours that look to the same side run along their common edge in opposite
        // directions and cancel to 0. What is left is open. Edges go by corner number, so a corner
        // doubled at the same place shows up as a crack.
        ++edges[{from, to}], --edges[{to, from}];
    }
    float farthest = 0;
    for (const auto& [edge, count] : edges) {
        if (count == 0) continue;
        for (uint32_t vertex : {edge.first, edge.second})
            farthest = std::max(farthest, std::abs(distance(Vector3f::Map(&mesh.mesh.positions[3 * vertex]))));
    }
    return farthest;
}

float offBox(const Corners& box, const Vector3f& point) {
    float nearest = 1e9f;
    // Each axis gives two planes, through corner 0 and through its neighbour. The distance is to
    // the nearest of the six whole planes, not to the box's own faces.
    for (size_t end : {1u, 3u, 4u}) {
        const Vector3f axis = box[end] - box[0];
        const float along = (point - box[0]).dot(axis.normalized());
        nearest = std::min({nearest, std::abs(along), std::abs(along - axis.norm())});
    }
    return nearest;
}
}

TEST(MeshCrop, ABoxSplitsTheSurfaceInTwoWithoutCracks) {
    std::mt19937 random(3);
    std::uniform_real_distribution<float> unit(0, 1);
    for (int rings : {3, 40})   // faces larger than the box, and smaller ones
        for (int i = 0; i < 40; ++i) {
            const SimpleMesh whole = lump(rings);
            const auto box = boxCorners({unit(random) - 0.5f, unit(random) - 0.5f, unit(random)}, Vector3f(unit(random), unit(random), 2 * unit(random)) + Vector3f::Constant(0.1f), 360 * unit(random));
            SimpleMesh inside = whole, outside = whole;
            inside.deleteVertsForOBB(box, false);
            outside.deleteVertsForOBB(box, true);
            // A gap between the parts would make the sum too small, and an overlap too large.
            EXPECT_NEAR(area(inside) + area(outside), area(whole), 2e-5 * area(whole)) << rings << " " << i;
            for (const SimpleMesh* part : {&inside, &outside}) {
                EXPECT_LT(farthestOpenEdge(*part, [&](const Vector3f& p) { return offBox(box, p); }), 1e-5f) << rings << " " << i;
                ASSERT_TRUE(part->mesh.isTextured());
                // Interpolating x and u alike keeps them equal, also at corners that the cut has
                // made.
                for (size_t v = 0; v < part->numVertices(); ++v)   // colours stay where they were
                    ASSERT_LT(std::abs(part->mesh.texcoords[2 * v] - part->mesh.positions[3 * v]), 1e-5f);
            }
            // No face turned round: the remaining part of a closed surface has the same sum as the hole, reversed.
            Eigen::Vector3d sum = Eigen::Vector3d::Zero();
            for (const SimpleMesh* part : {&inside, &outside})
                for (size_t face = 0; face < part->numFaces(); ++face) sum += areaVector(*part, face);
            // The area vectors of a closed surface add up to zero. One face turned round would
            // shift the sum by twice its own vector.
            EXPECT_LT(sum.norm(), 1e-4) << rings << " " << i;
        }
}

TEST(MeshCrop, ALargeFaceIsCutWhereOnlyItsMiddleLiesInTheBox) {
    SimpleMesh floor;
    // The triangle has legs of 30 and so an area of 450. The fourth corner belongs to no face.
    floor.mesh = {{-10, 0, -10, -10, 0, 20, 20, 0, -10, 5, 9, 5}, {}, {0, 1, 2}};
    const auto box = boxCorners({0, 0, 0}, {1, 1, 2}, 30);
    SimpleMesh inside = floor, outside = floor;
    inside.deleteVertsForOBB(box, false);
    outside.deleteVertsForOBB(box, true);
    // The box cuts a rectangle of 1 by 2 out of the middle, though no corner of the triangle lies
    // in it. That leaves 450 - 2 = 448 outside.
    EXPECT_NEAR(area(inside), 2, 1e-5);
    EXPECT_NEAR(area(outside), 448, 1e-3);
    // Inside remain the four corners of the rectangle; outside has these and the three of the
    // triangle. The unused corner is gone from both.
    EXPECT_EQ(inside.numVertices(), 4u);    // nothing remains that no face uses
    EXPECT_EQ(outside.numVertices(), 7u);
}

TEST(MeshCrop, SenselessBoxesAndAxesCropNothing) {
    const SimpleMesh whole = lump(4);
    Corners flat = boxCorners({0, 0, 0}, {1, 0, 1}, 0), broken = boxCorners({0, 0, 0}, {1, 1, 1}, 0);
    broken[4].y() = NAN;
    Corners point;
    point.fill({1, 1, 1});
    // A box without height, one with a NaN corner, one shrunk to a point, and a sound one that
    // lies far from the mesh. Even the order of corners and faces has to stay.
    for (const auto& box : {flat, broken, point, boxCorners({9, 9, 9}, {1, 1, 1}, 5)}) {
        SimpleMesh mesh = whole;
        mesh.deleteVertsForOBB(box, true);
        EXPECT_EQ(mesh.mesh, whole.mesh);
    }
    SimpleMesh mesh = whole;
    // Axes are numbered 0 to 2, so 3 names none.
    mesh.deleteVertsBelowAxisPlane(0, 3, false);
    EXPECT_EQ(mesh.mesh, whole.mesh);
}

TEST(MeshCrop, PlanesAndSpheresCutThroughFaces) {
    const Vector3f middle(0.5f, 0.3f, 0.2f);
    const auto offSphere = [&](const Vector3f& p) { return (p - middle).norm() - 0.7f; };
    const auto offPlane = [](const Vector3f& p) { return p.y() - 0.1f; };
    for (int rings : {3, 40}) {   // faces larger than the sphere, and smaller ones
        const SimpleMesh whole = lump(rings);
        auto check = [&](const char* name, auto crop, auto distance) {
            SimpleMesh below = whole, above = whole;
            crop(below, true), crop(above, false);
            EXPECT_NEAR(area(below) + area(above), area(whole), 1e-4 * area(whole)) << name << rings;
            for (const SimpleMesh* part : {&below, &above}) {
                // Turns the sign for the second part, so that a positive value means the wrong
                // side of the cut for both.
                const float side = part == &below ? 1 : -1;
                EXPECT_LT(farthestOpenEdge(*part, distance), 1e-5f) << name << rings;
                float beyond = 0;
                for (size_t i = 0; i < part->mesh.indices.size(); ++i) {
                    const Vector3f here = point(*part, i), next = point(*part, i % 3 == 2 ? i - 2 : i + 1);
                    // Middles of edges are looked at too: in a coarse mesh both ends of an edge
                    // can lie outside the sphere while the edge runs through it.
                    beyond = std::max({beyond, side * distance(here), side * distance((here + next) / 2)});
                }
                // Looser than the check of open edges, since the cut follows the sphere in
                // straight pieces whose middles lie slightly inside it.
                EXPECT_LT(beyond, 1e-3f) << name << rings;
            }
        };
        check("plane ", [](SimpleMesh& mesh, bool above) { mesh.deleteVertsBelowAxisPlane(0.1f, 1, above); }, offPlane);
        check("sphere ", [&](SimpleMesh& mesh, bool outside) { mesh.deleteVertsInSphere(middle, 0.7f, !outside); }, offSphere);
    }

    SimpleMesh mesh = lump(4);
    const SimpleObjMesh before = mesh.mesh;
    mesh.deleteVertsInSphere({9, 9, 9}, 1, true);
    EXPECT_EQ(mesh.mesh, before);   // nothing lies there
    // False removes what lies outside the sphere, which is the whole mesh here, and no corners may
    // stay behind.
    mesh.deleteVertsInSphere({9, 9, 9}, 1, false);
    EXPECT_EQ(mesh.numVertices(), 0u);
}
