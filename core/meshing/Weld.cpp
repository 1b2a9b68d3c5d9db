#include "core/meshing/Weld.h"

#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <map>
#include <optional>
#include <utility>

namespace {
constexpr size_t blockSize = 1 << 16;  // vertices that one task handles
constexpr int partitionBits = 9;       // parts small enough for a core's cache
constexpr size_t partitions = 1 << partitionBits;

struct Entry {
    uint32_t hash, vertex;
};

uint32_t hashOf(const float* p) {
    uint32_t bits[3];
    for (int i = 0; i < 3; ++i) bits[i] = std::bit_cast<uint32_t>(p[i] + 0.0f);  // -0 is 0
    uint64_t hash = (bits[0] * 0x9E3779B97F4A7C15u) ^ (bits[1] * 0xC2B2AE3D27D4EB4Fu) ^ (bits[2] * 0x165667B19E3779F9u);
    return uint32_t((hash ^ hash >> 29) * 0xBF58476D1CE4E5B9u >> 32);
}

size_t partitionOf(uint32_t hash) { return hash >> (32 - partitionBits); }

/// All vertices sorted by partition; within one they keep their order. `ends` receives each partition's end.
std::vector<Entry> partitioned(const SimpleObjMesh& mesh, std::vector<size_t>& ends) {
    const size_t count = mesh.numVertices(), blocks = (count + blockSize - 1) / blockSize;
    std::vector<uint32_t> hashes;
    parallelResize(hashes, count);
    std::vector<std::array<uint32_t, partitions>> places(blocks);
    parallelFor(blocks, [&](size_t block) {
        places[block].fill(0);
        for (size_t i = block * blockSize; i < std::min(count, (block + 1) * blockSize); ++i) {
            hashes[i] = hashOf(&mesh.positions[3 * i]);
            ++places[block][partitionOf(hashes[i])];
        }
    });
    uint32_t next = 0;
    for (size_t partition = 0; partition < partitions; ++partition) {
        for (auto& place : places) next += std::exchange(place[partition], next);
        ends.push_back(next);
    }
    std::vector<Entry> entries;
    parallelResize(entries, count);
    parallelFor(blocks, [&](size_t block) {
        for (size_t i = block * blockSize; i < std::min(count, (block + 1) * blockSize); ++i)
            entries[places[block][partitionOf(hashes[i])]++] = {hashes[i], uint32_t(i)};
    });
    return entries;
}

/// For every vertex the first one with the same coordinates.
std::vector<uint32_t> firstEquals(const SimpleObjMesh& mesh) {
    std::vector<size_t> ends;
    const std::vector<Entry> entries = partitioned(mesh, ends);
    std::vector<uint32_t> first;
    parallelResize(first, entries.size());
    auto equal = [&](size_t a, size_t b) {
        const float *p = &mesh.positions[3 * a], *q = &mesh.positions[3 * b];
        return p[0] == q[0] && p[1] == q[1] && p[2] == q[2];
    };
    parallelFor(partitions, [&](size_t partition) {
        const size_t begin = partition ? ends[partition - 1] : 0, end = ends[partition];
        const size_t mask = std::bit_ceil(2 * (end - begin) + 1) - 1;
        constexpr uint32_t none = ~0u;
        std::vector<Entry> table(mask + 1, {0, none});
        for (size_t i = begin; i < end; ++i) {
            const Entry entry = entries[i];
            size_t slot = entry.hash & mask;
            while (table[slot].vertex != none && (table[slot].hash != entry.hash || !equal(table[slot].vertex, entry.vertex)))
                slot = (slot + 1) & mask;
            if (table[slot].vertex == none) table[slot] = entry;
            first[entry.vertex] = table[slot].vertex;
        }
    });
    return first;
}
}

static void mergeVertices(SimpleObjMesh& mesh) {
    const size_t count = mesh.numVertices(), blocks = (count + blockSize - 1) / blockSize;
    std::vector<uint32_t> first = firstEquals(mesh);
    auto forBlocks = [&](auto&& body) {
        parallelFor(blocks, [&](size_t block) { body(block, block * blockSize, std::min(count, (block + 1) * blockSize)); });
    };

    std::vector<size_t> keptBefore(blocks);
    forBlocks([&](size_t block, size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) keptBefore[block] += first[i] == i;
    });
    size_t kept = 0;
    for (size_t& before : keptBefore) kept += std::exchange(before, kept);
    if (kept == count) return;

    std::vector<float> positions;
    parallelResize(positions, 3 * kept);
    std::vector<uint32_t> newNumber;
    parallelResize(newNumber, count);
    forBlocks([&](size_t block, size_t begin, size_t end) {
        size_t next = keptBefore[block];
        for (size_t i = begin; i < end; ++i) {
            if (first[i] != i) continue;
            std::copy_n(&mesh.positions[3 * i], 3, &positions[3 * next]);
            newNumber[i] = uint32_t(next++);
        }
    });
    mesh.positions = std::move(positions);
    parallelFor(mesh.indices.size(), [&](size_t i) { mesh.indices[i] = newNumber[first[mesh.indices[i]]]; }, 1 << 16);
}

void weld(SimpleObjMesh& mesh, std::vector<int32_t>* faceMaterials) {
    mesh.texcoords.clear();
    mergeVertices(mesh);
    auto& corners = mesh.indices;
    const size_t faces = mesh.numFaces();
    std::vector<size_t> keptBefore((faces + blockSize - 1) / blockSize);
    auto isFace = [&](size_t face) {
        const uint32_t* c = &corners[3 * face];
        return c[0] != c[1] && c[1] != c[2] && c[2] != c[0];
    };
    parallelFor(keptBefore.size(), [&](size_t block) {
        for (size_t face = block * blockSize; face < std::min(faces, (block + 1) * blockSize); ++face) keptBefore[block] += isFace(face);
    });
    size_t kept = 0;
    for (size_t& before : keptBefore) kept += std::exchange(before, kept);
    if (kept == faces) return;

    std::vector<uint32_t> remaining;
    parallelResize(remaining, 3 * kept);
    const bool hasMaterials = faceMaterials && !faceMaterials->empty();
    std::vector<int32_t> materials(hasMaterials ? kept : 0);
    parallelFor(keptBefore.size(), [&](size_t block) {
        size_t next = keptBefore[block];
        for (size_t face = block * blockSize; face < std::min(faces, (block + 1) * blockSize); ++face) {
            if (!isFace(face)) continue;
            std::copy_n(&corners[3 * face], 3, &remaining[3 * next]);
            if (hasMaterials) materials[next] = (*faceMaterials)[face];
            ++next;
        }
    });
    corners = std::move(remaining);
    if (hasMaterials) *faceMaterials = std::move(materials);
}

namespace {
/// The side across from the corner that lies on it; none for faces with area.
std::optional<size_t> flatAlong(const SimpleObjMesh& mesh, size_t face) {
    constexpr double thinnest = 1e-3;   // height by length: thinner ones have no sound normal
    Eigen::Vector3d corners[3];
    for (size_t k = 0; k < 3; ++k) corners[k] = Eigen::Vector3f::Map(&mesh.positions[3 * size_t(mesh.indices[3 * face + k])]).cast<double>();
    size_t longest = 0;
    double squares[3];
    for (size_t k = 0; k < 3; ++k) if (squares[k] = (corners[(k + 1) % 3] - corners[k]).squaredNorm(); squares[k] > squares[longest]) longest = k;
    if ((corners[1] - corners[0]).cross(corners[2] - corners[0]).norm() > thinnest * squares[longest]) return {};
    return longest;
}
}

void removeFlatFaces(SimpleObjMesh& mesh) {
    weld(mesh);
    auto& corners = mesh.indices;
    for (int round = 0; round < 4; ++round) {   // a cut face may be flat itself
        std::vector<uint8_t> sides(mesh.numFaces());   // 1 to 3 for flat faces
        parallelFor(sides.size(), [&](size_t face) { if (const auto side = flatAlong(mesh, face)) sides[face] = uint8_t(*side + 1); }, 1 << 14);
        std::map<std::pair<uint32_t, uint32_t>, size_t> flat;   // by the longest side, as the face beside it runs
        std::vector<uint8_t> touched(mesh.numVertices());   // so that few faces are looked up
        for (size_t face = 0; face < sides.size(); ++face)
            if (sides[face]) touched[corners[3 * face + sides[face] % 3]] = touched[corners[3 * face + sides[face] - 1u]] = 1, flat.emplace(std::pair(corners[3 * face + sides[face] % 3], corners[3 * face + sides[face] - 1u]), face);
        if (flat.empty()) return;
        for (size_t face = 0; face < sides.size() && !flat.empty(); ++face)
            for (size_t k = 0; k < 3 && !sides[face]; ++k) {
                const uint32_t from = corners[3 * face + k], to = corners[3 * face + (k + 1) % 3], across = corners[3 * face + (k + 2) % 3];
                if (!touched[from] || !touched[to]) continue;
                const auto found = flat.find({from, to});
                if (found == flat.end()) continue;
                const size_t other = found->second;
                const uint32_t between = corners[3 * other + (sides[other] + 1u) % 3];
                flat.erase(found);
                if (between == across) continue;   // back to back
                const uint32_t both[] = {from, between, across, between, to, across};
                std::copy_n(both, 3, &corners[3 * face]);
                std::copy_n(both + 3, 3, &corners[3 * other]);
                sides[face] = 1, sides[other] = 0;
            }
    }
    // What has no face beside it goes.
    size_t kept = 0;
    for (size_t face = 0; face < mesh.numFaces(); ++face)
        if (!flatAlong(mesh, face)) std::copy_n(&corners[3 * face], 3, &corners[3 * kept++]);
    corners.resize(3 * kept);
}

void roundPositions(SimpleObjMesh& mesh) {
    const double steps = std::pow(10, positionDecimals(mesh));
    parallelFor(mesh.positions.size(), [&](size_t i) { mesh.positions[i] = float(std::nearbyint(double(mesh.positions[i]) * steps) / steps); }, 1 << 16);
}
