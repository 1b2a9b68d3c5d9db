// Shapes other than rooms: whatever was there is still there after simplifying.
#include "core/meshing/Chunks.h"
#include "core/meshing/DecimateOpenMesh.h"
#include "core/meshing/EdgeCollapse.h"
#include "core/meshing/FastSimplify.h"
#include "core/meshing/Weld.h"

#include "core/base/Parallel.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <gtest/gtest.h>
#include <numbers>
#include <numeric>
#include <random>
#include <set>

using Eigen::Vector3f;

namespace {
struct Grid {
    int columns, rows;
    std::function<Vector3f(float u, float v)> place;   ///< both from 0 to 1
    float noise = 0;                                   ///< metres, in every direction
    std::function<bool(int column, int row)> isHole = [](int, int) { return false; };
};

SimpleObjMesh meshOf(const std::vector<Grid>& grids) {
    std::mt19937 random(3);
    SimpleObjMesh mesh;
    for (const Grid& grid : grids) {
        const uint32_t first = uint32_t(mesh.numVertices()), width = uint32_t(grid.columns + 1);
        for (int row = 0; row <= grid.rows; ++row)
            for (int column = 0; column <= grid.columns; ++column) {
                for (float value : grid.place(float(column) / float(grid.columns), float(row) / float(grid.rows)))
                    mesh.positions.push_back(value + grid.noise * (2 * float(random()) / float(random.max()) - 1));
                if (column == grid.columns || row == grid.rows || grid.isHole(column, row)) continue;
                const uint32_t a = first + uint32_t(row) * width + uint32_t(column), b = a + 1, c = a + width, d = c + 1;
                mesh.indices.insert(mesh.indices.end(), {a, c, b, b, c, d});
            }
    }
    weld(mesh);
    return mesh;
}

/// The coordinates in turn, so that the first lies along `axis`.
Vector3f along(int axis, float height, float u, float v) {
    Vector3f place;
    place[axis] = height, place[(axis + 1) % 3] = u, place[(axis + 2) % 3] = v;
    return place;
}

/// A square metre across `axis`, around the origin.
Grid plane(int axis, int squares) { return {squares, squares, [=](float u, float v) { return along(axis, 0, u - 0.5f, v - 0.5f); }, 0.0003f}; }

/// It stands on that plane, a quarter of a metre from two of its borders.
Grid vase(int axis, float height, int rings) {
    return {120, rings, [=](float u, float v) {
        const float radius = 0.1f + 0.05f * std::sin(9 * v), angle = u < 1 ? 2 * std::numbers::pi_v<float> * u : 0;
        return along(axis, height * v, 0.25f + radius * std::cos(angle), 0.25f + radius * std::sin(angle));
    }};
}

Vector3f cornerOf(const SimpleObjMesh& mesh, size_t corner) { return Vector3f(&mesh.positions[3 * size_t(mesh.indices[corner])]); }

double areaOf(const SimpleObjMesh& mesh) {
    double area = 0;
    for (size_t i = 0; i < mesh.indices.size(); i += 3)
        area += (cornerOf(mesh, i + 1) - cornerOf(mesh, i)).cross(cornerOf(mesh, i + 2) - cornerOf(mesh, i)).norm() / 2;
    return area;
}

size_t piecesOf(const SimpleObjMesh& mesh) {
    std::vector<uint32_t> parents(mesh.numVertices());
    std::iota(parents.begin(), parents.end(), 0u);
    auto rootOf = [&](uint32_t v) {
        while (parents[v] != v) v = parents[v] = parents[parents[v]];
        return v;
    };
    for (size_t i = 0; i < mesh.indices.size(); ++i) parents[rootOf(mesh.indices[i])] = rootOf(mesh.indices[i - i % 3]);
    std::set<uint32_t> roots;
    for (uint32_t v : mesh.indices) roots.insert(rootOf(v));
    return roots.size();
}

bool isWithin(float reach, const Vector3f& p, const std::array<Vector3f, 3>& corners) {
    const Vector3f normal = (corners[1] - corners[0]).cross(corners[2] - corners[0]).normalized();
    bool above = true;
    for (size_t k = 0; k < 3; ++k) {
        const Vector3f edge = corners[(k + 1) % 3] - corners[k], way = p - corners[k];
        if ((way - std::clamp(way.dot(edge) / edge.squaredNorm(), 0.f, 1.f) * edge).norm() <= reach) return true;
        above &= edge.cross(way).dot(normal) > 0;
    }
    return above && std::abs((p - corners[0]).dot(normal)) <= reach;
}

/// The corners of the input's faces that have no face of the result within `reach`. Measured the other way, nothing is ever missed.
size_t cornersLost(const SimpleObjMesh& input, const SimpleObjMesh& result, float reach) {
    std::vector<uint32_t> vertices = input.indices;
    std::ranges::sort(vertices);
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    std::vector<uint8_t> lost(vertices.size(), 1);
    parallelRanges(vertices.size(), 64, [&](size_t begin, size_t end) {   // neighbours, which few faces come near
        auto at = [&](size_t i) { return Vector3f(&input.positions[3 * size_t(vertices[i])]); };
        Eigen::AlignedBox3f box;
        for (size_t i = begin; i < end; ++i) box.extend(at(i));
        for (size_t c = 0; c < result.indices.size(); c += 3) {
            const std::array corners{cornerOf(result, c), cornerOf(result, c + 1), cornerOf(result, c + 2)};
            const Eigen::AlignedBox3f face = Eigen::AlignedBox3f(corners[0]).extend(corners[1]).extend(corners[2]);
            if (box.exteriorDistance(face) > reach) continue;
            for (size_t i = begin; i < end; ++i)
                if (lost[i] && face.exteriorDistance(at(i)) <= reach && isWithin(reach, at(i), corners)) lost[i] = 0;
        }
    });
    return size_t(std::ranges::count(lost, 1));
}
}

TEST(SimplifyShapes, NothingVanishesOrTears) {
    struct Case {
        const char* name;
        std::vector<Grid> grids;
        double keep;
        float reach;   ///< metres
    };
    const Grid strip{4000, 4, [](float u, float v) { return Vector3f(std::cos(8 * u), 0.5f * u + 0.008f * v, std::sin(8 * u)); }, 0.0001f};
    const Grid sieve{283, 283, [](float u, float v) { return Vector3f(u, 0.05f * std::sin(5 * u), v); }, 0.0001f,
                     [](int column, int row) { return column % 20 >= 3 && row % 20 >= 3; }};
    const Case cases[] = {
        {"on a floor", {plane(1, 250), vase(1, 1.2f, 200)}, 0.05, 0.003f},
        {"on a wall", {plane(0, 250), vase(0, 1.2f, 200)}, 0.05, 0.003f},
        {"among planes that every cut lies in", {plane(0, 200), plane(1, 200), plane(2, 200), vase(1, 0.45f, 150)}, 0.02, 0.005f},
        {"narrow strip", {strip}, 0.03, 0.002f},
        {"many holes", {sieve}, 0.05, 0.003f},
    };
    for (const Case& shape : cases) {
        SCOPED_TRACE(shape.name);
        const SimpleObjMesh input = meshOf(shape.grids);
        SimpleObjMesh result = input;
        const size_t target = size_t(shape.keep * double(input.numFaces()));
        simplifyFast(result, target);
        EXPECT_LE(result.numFaces(), target);
        EXPECT_EQ(piecesOf(result), piecesOf(input));
        EXPECT_NEAR(areaOf(result) / areaOf(input), 1, 0.1);
        EXPECT_EQ(cornersLost(input, result, shape.reach), 0u);
    }
}

TEST(SimplifyShapes, HillsDontPayForHolesTubesAndRings) {
    const Grid hills{250, 250, [](float u, float v) { return Vector3f(u, 0.05f * std::sin(9 * u) * std::cos(7 * v), v); }};
    Grid holes = hills;
    holes.isHole = [](int column, int row) { return column % 5 == 2 && row % 5 == 2; };
    std::vector<Grid> tubes{hills}, rings{hills};
    auto around = [](float turn, float radius, float height) {
        const float angle = turn < 1 ? 2 * std::numbers::pi_v<float> * turn : 0;
        return Vector3f(radius * std::cos(angle), height, radius * std::sin(angle));
    };
    for (int i = 0; i < 1000; ++i) {
        const Vector3f place(float(i % 50) / 50, 0.2f, float(i / 50) / 20);
        tubes.push_back({4, 1, [=](float u, float v) -> Vector3f { return place + around(u, 0.005f, 0.01f * v); }});
        rings.push_back({6, 4, [=](float u, float v) -> Vector3f {
            const Vector3f section = around(v, 0.002f, 0);
            return place + around(u, 0.005f + section.x(), section.z());
        }});
    }
    struct Case {
        const char* name;
        std::vector<Grid> grids;
        bool canShrink;
    };
    const Case cases[] = {{"holes", {holes}, true}, {"tubes", tubes, true}, {"rings", rings, false}};
    for (auto* simplify : {simplifyFast, collapseEdges})
        for (const auto& shape : cases) {
            SCOPED_TRACE(shape.name);
            SimpleObjMesh result = meshOf(shape.grids);
            const size_t target = result.numFaces() / 30;
            simplify(result, target, {});
            EXPECT_EQ(result.numFaces() <= target, shape.canShrink);
            EXPECT_LT(cornersLost(meshOf({hills}), result, 0.03f), 100u);   // of 63,001
        }
    SimpleObjMesh result = meshOf(tubes);
    ASSERT_TRUE(decimateQuadric(result, 1 / 30.f));
    EXPECT_LT(cornersLost(meshOf({hills}), result, 0.03f), 100u);
}

TEST(SimplifyShapes, NoCutLiesInAFloor) {
    const SimpleObjMesh mesh = meshOf({plane(1, 250), vase(1, 1.2f, 200)});
    for (bool elsewhere : {false, true})
        EXPECT_LT(size_t(std::ranges::count(partsOf(mesh, 30'000, elsewhere).shared, 1)), mesh.numVertices() / 20);
}

TEST(SimplifyShapes, FlatSurfacesFirstFoldsNothingOver) {
    std::vector<Grid> sides;
    for (int axis = 0; axis < 3; ++axis) {
        sides.push_back({30, 30, [=](float u, float v) { return along(axis, 0, u, v); }});
        sides.push_back({30, 30, [=](float u, float v) { return along(axis, 1, v, u); }});
    }
    SimpleObjMesh cube = meshOf(sides);
    ASSERT_TRUE(decimateQuadric(cube, 0.05f));
    EXPECT_LT(cube.numFaces(), 550u);
    EXPECT_NEAR(areaOf(cube), 6, 0.001);
}
