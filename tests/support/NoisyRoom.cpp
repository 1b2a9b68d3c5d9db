/*
 * Builds the triangle mesh of a furnished room with noise on its vertices, and measures how far a
 * point lies from the same room without noise. Both sides read the same constants for boxes and
 * ball, so the measure stays the truth for the mesh. The boxes and the ball all go through one
 * cube builder, which gets a function that bends or stretches the cube into place. Its six sides
 * each bring their own vertices, which are joined at the end.
 */
#include "tests/support/NoisyRoom.h"

#include "core/meshing/Weld.h"

#include <algorithm>
#include <bit>
#include <cmath>

using Eigen::Vector3f;

namespace {
struct Block {
    Vector3f low, high;
    float side;  ///< 1 when seen from outside, -1 from inside
};
const Block blocks[] = {{{0, 0, 0}, {6, 2.5f, 5}, -1}, {{2, 0.4f, 1.5f}, {4, 0.8f, 2.5f}, 1}};
const Vector3f ballCentre(1.2f, 1.2f, 3.5f);
constexpr float ballRadius = 0.6f;

/// The same for the same point, so that neighbouring patches stay closed.
Vector3f strayed(const Vector3f& p, float noise) {
    Vector3f moved = p;
    uint64_t hash = 88172645463325252u;
    // Adding 0.0f turns -0 into +0: the two are equal but differ in their bits, and would stray
    // differently.
    for (int axis = 0; axis < 3; ++axis) hash = (hash ^ std::bit_cast<uint32_t>(p[axis] + 0.0f)) * 0x9E3779B97F4A7C15u, hash ^= hash >> 31;
    // Each axis takes 20 other bits of the hash: 0 gives -1, 524288 gives 0 and 1048575 nearly 1.
    for (int axis = 0; axis < 3; ++axis) moved[axis] += noise * (float(hash >> (20 * axis) & 0xFFFFF) / 524288.0f - 1);
    return moved;
}

/// Appends a cube's surface, cut into steps[axis] along each axis; `place` maps its lattice to the room.
template <class Place>
void appendCube(SimpleObjMesh& mesh, Eigen::Vector3i steps, bool inward, Place&& place) {
    for (int axis = 0; axis < 3; ++axis)
        for (int end : {0, 1}) {
            const int u = (axis + 1) % 3, v = (axis + 2) % 3;
            const auto first = uint32_t(mesh.numVertices());
            for (int j = 0; j <= steps[v]; ++j)
                for (int i = 0; i <= steps[u]; ++i) {
                    Eigen::Vector3i lattice;
                    lattice[axis] = end * steps[axis], lattice[u] = i, lattice[v] = j;
                    Vector3f p = place(lattice.cast<float>().cwiseQuotient(steps.cast<float>()).eval());
                    mesh.positions.insert(mesh.positions.end(), p.data(), p.data() + 3);
                }
            const auto row = uint32_t(steps[u] + 1);
            for (uint32_t j = 0; j < uint32_t(steps[v]); ++j)
                for (uint32_t i = 0; i < uint32_t(steps[u]); ++i) {
                    uint32_t a = first + j * row + i, b = a + 1, c = a + row, d = c + 1;
                    // Unswapped, the triangles face along the positive axis, which is outward only
                    // at the far end.
                    if ((end == 0) != inward) std::swap(b, c);
                    for (uint32_t corner : {a, b, d, a, d, c}) mesh.indices.push_back(corner);
                }
        }
}
}

SimpleObjMesh noisyRoom(size_t faces, float noise) {
    double area = 4 * std::numbers::pi * ballRadius * ballRadius;
    for (const Block& block : blocks) {
        Vector3f size = block.high - block.low;
        area += 2 * (size.x() * size.y() + size.y() * size.z() + size.z() * size.x());
    }
    // A square of step² holds two triangles: about 125.9 m² in 10000 faces give a step of 0.159 m.
    const float step = float(std::sqrt(2 * area / double(faces)));
    SimpleObjMesh mesh;
    for (const Block& block : blocks) {
        Vector3f size = block.high - block.low;
        appendCube(mesh, (size / step).array().ceil().matrix().cast<int>(), block.side < 0,
                   [&](const Vector3f& at) { return strayed(block.low + at.cwiseProduct(size), noise); });
    }
    // A cube with sides of 1.45 radii has about the ball's area, 12.6 r², so its triangles match
    // the others in size.
    const int around = std::max(2, int(ballRadius * 1.45f / step));
    appendCube(mesh, Eigen::Vector3i::Constant(around), false, [&](const Vector3f& at) {
        return strayed(ballCentre + ballRadius * (at - Vector3f::Constant(0.5f)).normalized(), noise);
    });
    weld(mesh);
    return mesh;
}

float distanceToRoom(const Vector3f& point) {
    float nearest = std::abs((point - ballCentre).norm() - ballRadius);
    for (const Block& block : blocks) {
        // Positive on an axis where the point lies outside the box; if none is, the largest is
        // minus the distance to the nearest side.
        Vector3f beyond = (block.low - point).cwiseMax(point - block.high);
        float outside = beyond.cwiseMax(0).norm();
        nearest = std::min(nearest, outside > 0 ? outside : -beyond.maxCoeff());
    }
    return nearest;
}
