#include "core/meshing/Weld.h"

#include "core/base/Parallel.h"

#include <algorithm>
#include <array>
#include <bit>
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

void weld(SimpleObjMesh& mesh) {
    mesh.texcoords.clear();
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
