#include "core/meshing/Chunks.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"
#include "core/meshing/Weld.h"

#include <Eigen/Core>
#include <algorithm>
#include <cmath>
#include <map>

namespace {
constexpr float margin = 0.06123f;  // metres around the mesh
constexpr double facesPerChunk = 7'500'000;
constexpr int axisBits = 20;        // far vertices make the grid no larger

/// The number of each face's cube.
std::vector<uint64_t> cubesOf(const SimpleObjMesh& mesh) {
    Eigen::Map<const Eigen::Matrix3Xf> points(mesh.positions.data(), 3, Eigen::Index(mesh.numVertices()));
    const Eigen::Vector3f origin = points.rowwise().minCoeff().array() - margin;
    const Eigen::Vector3f extent = points.rowwise().maxCoeff().array() + margin - origin.array();
    const float side = chunkSide(mesh.numFaces(), extent.data());
    logFormat(" Single chunk volume size:  %.1f  Total cloud volume size:   %.1f %.1f %.1f", double(side), double(extent.x()),
              double(extent.y()), double(extent.z()));
    std::vector<uint64_t> cubes(mesh.numFaces());
    parallelFor(cubes.size(), [&](size_t face) {
        const uint32_t* corners = &mesh.indices[3 * face];
        const Eigen::Vector3f centre = points.col(corners[0]) / 3 + points.col(corners[1]) / 3 + points.col(corners[2]) / 3;
        for (int axis = 0; axis < 3; ++axis)
            cubes[face] = cubes[face] << axisBits | uint64_t(std::clamp((centre[axis] - origin[axis]) / side, 0.f, float((1 << axisBits) - 1)));
    }, 1 << 14);
    return cubes;
}
}

float chunkSide(size_t faces, const float extent[3]) {
    const double density = double(faces) / (double(extent[0]) * double(extent[1]) * double(extent[2]));
    const double side = std::cbrt(facesPerChunk / density);
    return std::isnan(side) ? 2.f : float(std::floor(std::clamp(side, 2.0, 20.0)));
}

std::vector<SimpleObjMesh> splitIntoChunks(SimpleObjMesh mesh) {
    if (mesh.indices.empty()) return {};
    const std::vector<uint64_t> cubes = cubesOf(mesh);
    std::map<uint64_t, size_t> begins;
    for (uint64_t cube : cubes) ++begins[cube];
    ObjText sorted;
    size_t next = 0;
    for (auto& [cube, begin] : begins) {
        sorted.shapes.push_back({{}, next});
        next += std::exchange(begin, next);
    }
    sorted.mesh = {std::move(mesh.positions), {}, std::vector<uint32_t>(mesh.indices.size())};
    for (size_t face = 0; face < cubes.size(); ++face)
        std::copy_n(&mesh.indices[3 * face], 3, &sorted.mesh.indices[3 * begins[cubes[face]]++]);
    return meshesOfShapes(sorted);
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
