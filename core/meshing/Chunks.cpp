#include "core/meshing/Chunks.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/meshing/Weld.h"

#include <Eigen/Core>
#include <algorithm>
#include <array>
#include <cmath>
#include <map>

namespace {
constexpr float margin = 0.06123f;  // metres around the mesh, so that no vertex lies on the outermost planes
constexpr double facesPerChunk = 7'500'000;

using Point = Eigen::Vector3f;
using Polygon = std::vector<Point>;

struct Grid {
    Point origin;
    float side;
    int counts[3];

    float plane(int axis, int cell) const { return origin[axis] + float(cell) * side; }
    int cell(int axis, float value) const {
        int guess = std::clamp(int((value - origin[axis]) / side), 0, counts[axis] - 1);
        while (guess > 0 && value < plane(axis, guess)) --guess;  // the division may round across a plane
        while (guess + 1 < counts[axis] && value >= plane(axis, guess + 1)) ++guess;
        return guess;
    }
};

Grid gridAround(const SimpleObjMesh& mesh) {
    Eigen::Map<const Eigen::Matrix3Xf> points(mesh.positions.data(), 3, Eigen::Index(mesh.numVertices()));
    Grid grid;
    grid.origin = points.rowwise().minCoeff().array() - margin;
    const Point extent = points.rowwise().maxCoeff().array() + margin - grid.origin.array();
    grid.side = chunkSide(mesh.numFaces(), extent.data());
    for (int axis = 0; axis < 3; ++axis) grid.counts[axis] = std::max(1, int(std::ceil(extent[axis] / grid.side)));
    logFormat(" Single chunk volume size:  %.1f  Total cloud volume size:   %.1f %.1f %.1f  Num chunks:  %i %i %i", double(grid.side),
              double(extent.x()), double(extent.y()), double(extent.z()), grid.counts[0], grid.counts[1], grid.counts[2]);
    return grid;
}

/// Where an edge meets a plane. The ends are taken in a fixed order: both triangles at the edge, and both
/// sides of the cut, get the same point.
Point cut(const Point& a, const Point& b, int axis, float plane) {
    const bool swapped = std::lexicographical_compare(b.data(), b.data() + 3, a.data(), a.data() + 3);
    const Point &from = swapped ? b : a, &to = swapped ? a : b;
    const double t = (double(plane) - double(from[axis])) / (double(to[axis]) - double(from[axis]));
    Point point = (from.cast<double>() + t * (to - from).cast<double>()).cast<float>();
    point[axis] = plane;
    return point;
}

/// Splits a convex polygon at a plane; a corner on the plane belongs to both parts.
void split(const Polygon& polygon, int axis, float plane, Polygon& below, Polygon& above) {
    below.clear(), above.clear();
    for (size_t i = 0; i < polygon.size(); ++i) {
        const Point &p = polygon[i], &next = polygon[(i + 1) % polygon.size()];
        if (p[axis] <= plane) below.push_back(p);
        if (p[axis] >= plane) above.push_back(p);
        if ((p[axis] < plane && next[axis] > plane) || (p[axis] > plane && next[axis] < plane)) {
            below.push_back(cut(p, next, axis, plane));
            above.push_back(below.back());
        }
    }
}

/// Cuts a polygon by the planes of one axis after the other and hands out each piece with its cell.
template <class Give>
void cutToCells(const Grid& grid, Polygon polygon, int axis, int (&cell)[3], Give&& give) {
    if (polygon.size() < 3) return;
    if (axis == 3) return give(polygon, cell);
    float low = polygon[0][axis], high = low;
    for (const Point& p : polygon) low = std::min(low, p[axis]), high = std::max(high, p[axis]);
    const int first = grid.cell(axis, low), last = grid.cell(axis, high);
    Polygon below, above;
    for (int c = first; c <= last; ++c) {
        cell[axis] = c;
        if (c == last) return cutToCells(grid, std::move(polygon), axis + 1, cell, give);
        split(polygon, axis, grid.plane(axis, c + 1), below, above);
        cutToCells(grid, below, axis + 1, cell, give);
        std::swap(polygon, above);
    }
}

bool hasArea(const Point& a, const Point& b, const Point& c) { return a != b && b != c && c != a; }

void append(SimpleObjMesh& mesh, const Point& point) {
    mesh.indices.push_back(uint32_t(mesh.numVertices()));
    mesh.positions.insert(mesh.positions.end(), point.data(), point.data() + 3);
}
}

float chunkSide(size_t faces, const float extent[3]) {
    const double density = double(faces) / double(extent[0] * extent[1] * extent[2]);
    const double side = std::cbrt(facesPerChunk / density);
    return std::isnan(side) ? 2.f : float(std::floor(std::clamp(side, 2.0, 20.0)));
}

std::vector<SimpleObjMesh> splitIntoChunks(const SimpleObjMesh& mesh) {
    if (mesh.indices.empty()) return {};
    const Grid grid = gridAround(mesh);
    auto point = [&](uint32_t index) { return Point(&mesh.positions[3 * size_t(index)]); };

    // Blocks of faces are sorted into the occupied cubes side by side, then each cube joins its parts in order.
    constexpr size_t block = 1 << 17;
    using Key = std::array<int, 3>;
    std::vector<std::map<Key, SimpleObjMesh>> parts((mesh.numFaces() + block - 1) / block);
    parallelFor(parts.size(), [&](size_t b) {
        Polygon triangle(3);
        for (size_t f = b * block; f < std::min((b + 1) * block, mesh.numFaces()); ++f) {
            for (size_t k = 0; k < 3; ++k) triangle[k] = point(mesh.indices[3 * f + k]);
            int cell[3];
            cutToCells(grid, triangle, 0, cell, [&](const Polygon& piece, const int(&at)[3]) {
                SimpleObjMesh& part = parts[b][{at[0], at[1], at[2]}];
                for (size_t k = 2; k < piece.size(); ++k)
                    if (hasArea(piece[0], piece[k - 1], piece[k]))
                        for (const Point& corner : {piece[0], piece[k - 1], piece[k]}) append(part, corner);
            });
        }
    });
    std::map<Key, std::vector<SimpleObjMesh>> cubes;
    for (auto& part : parts)
        for (auto& [key, piece] : part) cubes[key].push_back(std::move(piece));
    std::vector<std::vector<SimpleObjMesh>*> order;
    for (auto& [key, pieces] : cubes) order.push_back(&pieces);
    std::vector<SimpleObjMesh> chunks(order.size());
    parallelFor(chunks.size(), [&](size_t i) { chunks[i] = joinChunks(*order[i]), *order[i] = {}; });
    return chunks;
}

SimpleObjMesh joinChunks(const std::vector<SimpleObjMesh>& chunks) {
    SimpleObjMesh joined;
    for (const SimpleObjMesh& chunk : chunks) {
        const uint32_t base = uint32_t(joined.numVertices());
        joined.positions.insert(joined.positions.end(), chunk.positions.begin(), chunk.positions.end());
        for (uint32_t index : chunk.indices) joined.indices.push_back(base + index);
    }
    weld(joined);
    return joined;
}
