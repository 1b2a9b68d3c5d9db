#include "core/meshing/Chunks.h"

#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"
#include "core/meshing/Weld.h"

#include <Eigen/Core>
#include <Eigen/Geometry>
#include <algorithm>

namespace {
struct Face {
    Eigen::Vector3f corners;   ///< their sum
    uint32_t number;
};
using Part = std::pair<size_t, size_t>;   ///< of the list of faces

/// Cuts across the longest side, with as many faces before as behind.
size_t halve(std::vector<Face>& faces, const Part& part) {
    Eigen::AlignedBox3f box;
    for (size_t i = part.first; i < part.second; ++i) box.extend(faces[i].corners);
    Eigen::Index axis = 0;
    box.sizes().maxCoeff(&axis);
    const size_t middle = (part.first + part.second) / 2;
    std::nth_element(faces.begin() + long(part.first), faces.begin() + long(middle), faces.begin() + long(part.second),
                     [=](const Face& a, const Face& b) { return std::pair(a.corners[axis], a.number) < std::pair(b.corners[axis], b.number); });
    return middle;
}
}

std::vector<SimpleObjMesh> splitIntoChunks(SimpleObjMesh mesh, size_t mostFaces, std::vector<std::vector<uint8_t>>* atCuts) {
    if (mesh.indices.empty()) return {};
    std::vector<Face> faces(mesh.numFaces());
    parallelFor(faces.size(), [&](size_t face) {
        auto corner = [&](size_t k) { return Eigen::Vector3f::Map(&mesh.positions[3 * size_t(mesh.indices[3 * face + k])]); };
        faces[face] = {corner(0) + corner(1) + corner(2), uint32_t(face)};
    }, 1 << 14);
    std::vector<Part> parts{{0, faces.size()}};
    while (parts[0].second - parts[0].first > mostFaces) {   // all are of one size
        std::vector<Part> halves(2 * parts.size());
        parallelFor(parts.size(), [&](size_t i) {
            const size_t middle = halve(faces, parts[i]);
            halves[2 * i] = {parts[i].first, middle}, halves[2 * i + 1] = {middle, parts[i].second};
        });
        parts = std::move(halves);
    }

    ObjText sorted;
    sorted.mesh = {std::move(mesh.positions), {}, std::vector<uint32_t>(mesh.indices.size())};
    for (const Part& part : parts) sorted.shapes.push_back({{}, part.first});
    parallelFor(parts.size(), [&](size_t i) {
        std::sort(faces.begin() + long(parts[i].first), faces.begin() + long(parts[i].second), [](const Face& a, const Face& b) { return a.number < b.number; });
        for (size_t face = parts[i].first; face < parts[i].second; ++face) std::copy_n(&mesh.indices[3 * size_t(faces[face].number)], 3, &sorted.mesh.indices[3 * face]);
    });
    if (atCuts) {
        constexpr uint32_t nobody = ~0u;
        std::vector<uint32_t> last(sorted.mesh.numVertices(), nobody);
        std::vector<uint8_t> shared(last.size());
        auto forVertices = [&](auto&& visit) {   // in the order that they get in each part
            std::fill(last.begin(), last.end(), nobody);
            for (uint32_t part = 0; part < parts.size(); ++part)
                for (size_t corner = 3 * parts[part].first; corner < 3 * parts[part].second; ++corner)
                    if (const uint32_t vertex = sorted.mesh.indices[corner]; last[vertex] != part) visit(part, vertex), last[vertex] = part;
        };
        forVertices([&](uint32_t, uint32_t vertex) { shared[vertex] = last[vertex] != nobody; });
        atCuts->assign(parts.size(), {});
        forVertices([&](uint32_t part, uint32_t vertex) { (*atCuts)[part].push_back(shared[vertex]); });
    }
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
