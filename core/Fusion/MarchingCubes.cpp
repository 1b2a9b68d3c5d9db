#include "core/Fusion/MarchingCubes.h"

#include "core/base/Parallel.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <open3d/pipelines/integration/MarchingCubesConst.h>

namespace {

/// A block's voxels and the first layer of its neighbours in +x, +y and +z.
constexpr int side = blockEdge + 1;
constexpr int xStep = 1, yStep = side, zStep = side * side;

/// The corners of a cube in the order of the tables.
constexpr int corners[8] = {0,     yStep,         xStep + yStep,         xStep,
                            zStep, zStep + yStep, zStep + xStep + yStep, zStep + xStep};

/// Every edge of a cube belongs to the voxel at its lower end.
struct Edge {
    int x, y, z, axis;
};
constexpr Edge edges[12] = {{0, 0, 0, 1}, {0, 1, 0, 0}, {1, 0, 0, 1}, {0, 0, 0, 0}, {0, 0, 1, 1}, {0, 1, 1, 0},
                            {1, 0, 1, 1}, {0, 0, 1, 0}, {0, 0, 0, 2}, {0, 1, 0, 2}, {1, 1, 0, 2}, {1, 0, 0, 2}};

constexpr uint8_t bits[8] = {0, 1, 1, 2, 1, 2, 2, 3};  ///< how many are set

/// Low three bits: which edges of a voxel carry a vertex. The rest: how many vertices its block has before.
using VoxelEdges = uint16_t;

class Extraction {
public:
    Extraction(const VoxelVolume& volume, const CubeRules& rules)
        : volume_(volume), rules_(rules), edges_(voxelsPerBlock, std::max(volume.numBlocks(), 1)),
          firstVertex_(size_t(volume.numBlocks()) + 1), firstTriangle_(size_t(volume.numBlocks()) + 1) {}

    IsoMesh run() {
        const size_t blocks = size_t(volume_.numBlocks());
        parallelFor(blocks, [&](size_t b) { markEdges(int(b)); }, 16);
        parallelFor(blocks, [&](size_t b) { numberVertices(int(b)); }, 64);
        for (size_t b = 0; b < blocks; ++b) {
            firstVertex_[b + 1] += firstVertex_[b];
            firstTriangle_[b + 1] += firstTriangle_[b];
        }
        IsoMesh mesh;
        parallelResize(mesh.vertices, firstVertex_[blocks] * 3);
        parallelResize(mesh.indices, firstTriangle_[blocks] * 3);
        parallelFor(blocks, [&](size_t b) { fill(int(b), mesh); }, 16);
        return mesh;
    }

private:
    struct Samples {
        std::array<int, 8> blocks;   ///< the numbers of the block and its neighbours, by x + 2y + 4z
        int16_t tsdf[side * zStep];
        bool usable[side * zStep];
        bool mixed;                  ///< a surface may pass; else the rest is not filled
    };

    void read(int block, Samples& samples) const {
        const Eigen::Vector3i at = volume_.position(block);
        for (int n = 0; n < 8; ++n)
            samples.blocks[size_t(n)] = n ? volume_.find(at + Eigen::Vector3i(n & 1, n >> 1 & 1, n >> 2)) : block;
        samples.mixed = std::any_of(samples.blocks.begin(), samples.blocks.end(),
                                    [&](int near) { return near >= 0 && volume_.hasInside(near); });
        if (!samples.mixed) return;
        for (int z = 0; z < side; ++z)
            for (int y = 0; y < side; ++y)
                for (int farX = 0; farX < 2; ++farX) {
                    const int to = farX * blockEdge + y * yStep + z * zStep, count = farX ? 1 : blockEdge;
                    const int from = samples.blocks[size_t(farX + (y >> 3) * 2 + (z >> 3) * 4)];
                    if (from < 0) {
                        std::fill_n(samples.usable + to, count, false);
                        continue;
                    }
                    const Voxel* voxels = volume_.voxels(from) + (y & 7) * 8 + (z & 7) * 64;
                    for (int x = 0; x < count; ++x) {
                        samples.tsdf[to + x] = voxels[x].tsdf;
                        samples.usable[to + x] = voxels[x].weight >= rules_.leastWeight;
                    }
                }
    }

    /// Calls `visit(x, y, z, row of the triangle table)` for every cube that holds surface.
    template <class Visit>
    static void forEachCube(const Samples& samples, Visit&& visit) {
        for (int z = 0; z < blockEdge; ++z)
            for (int y = 0; y < blockEdge; ++y)
                for (int x = 0; x < blockEdge; ++x) {
                    const int at = x + y * yStep + z * zStep;
                    int index = 0;
                    bool usable = true;
                    for (int c = 0; c < 8; ++c) {
                        usable &= samples.usable[at + corners[c]];
                        index |= int(samples.tsdf[at + corners[c]] < 0) << c;
                    }
                    if (usable && index != 0 && index != 255) visit(x, y, z, index);
                }
    }

    /// The block of a sampled voxel and the voxel's place in all blocks.
    static std::pair<size_t, size_t> owner(const Samples& samples, int x, int y, int z) {
        const size_t block = size_t(samples.blocks[size_t((x / 8) + (y / 8) * 2 + (z / 8) * 4)]);
        return {block, block * voxelsPerBlock + size_t((x & 7) + (y & 7) * 8 + (z & 7) * 64)};
    }

    void markEdges(int block) {
        Samples samples;
        read(block, samples);
        if (!samples.mixed) return;
        uint8_t marks[side * zStep] = {};
        size_t triangles = 0;
        forEachCube(samples, [&](int x, int y, int z, int index) {
            for (const int* edge = tri_table[index]; *edge >= 0; ++edge) {
                const Edge& e = edges[*edge];
                marks[x + e.x + (y + e.y) * yStep + (z + e.z) * zStep] |= uint8_t(1 << e.axis);
                ++triangles;
            }
        });
        firstTriangle_[size_t(block) + 1] = triangles / 3;
        if (!triangles) return;
        for (int z = 0; z < side; ++z)
            for (int y = 0; y < side; ++y)
                for (int x = 0; x < side; ++x)
                    if (uint8_t mark = marks[x + y * yStep + z * zStep])  // neighbours mark the same voxels
                        std::atomic_ref(edges_[owner(samples, x, y, z).second]).fetch_or(mark, std::memory_order_relaxed);
    }

    void numberVertices(int block) {
        VoxelEdges* voxelEdges = edges_.data + size_t(block) * voxelsPerBlock;
        int count = 0;
        for (int v = 0; v < voxelsPerBlock; ++v) {
            const int own = bits[voxelEdges[v]];
            voxelEdges[v] = VoxelEdges(voxelEdges[v] | count << 3);
            count += own;
        }
        firstVertex_[size_t(block) + 1] = size_t(count);
    }

    void fill(int block, IsoMesh& mesh) {
        const size_t number = size_t(block);
        if (firstVertex_[number] == firstVertex_[number + 1] && firstTriangle_[number] == firstTriangle_[number + 1]) return;
        Samples samples;
        read(block, samples);

        const Eigen::Vector3f corner = (volume_.position(block) * blockEdge).cast<float>();
        float* position = mesh.vertices.data() + firstVertex_[number] * 3;
        constexpr int steps[3] = {xStep, yStep, zStep};
        for (int v = 0; v < voxelsPerBlock; ++v) {
            const int x = v & 7, y = v >> 3 & 7, z = v >> 6, at = x + y * yStep + z * zStep;
            for (int axis = 0; axis < 3; ++axis) {
                if (!(edges_[number * voxelsPerBlock + size_t(v)] >> axis & 1)) continue;
                Eigen::Vector3f point = corner + Eigen::Vector3f(float(x), float(y), float(z));
                const float here = samples.tsdf[at], there = samples.tsdf[at + steps[axis]];
                point[axis] += rules_.interpolate ? here / (here - there) : 0.5f;
                position = std::copy_n(point.data(), 3, position);
            }
        }

        uint32_t* corner3 = mesh.indices.data() + firstTriangle_[number] * 3;
        forEachCube(samples, [&](int x, int y, int z, int index) {
            for (const int* edge = tri_table[index]; *edge >= 0; ++edge) {
                const Edge& e = edges[*edge];
                const auto [ownerBlock, voxel] = owner(samples, x + e.x, y + e.y, z + e.z);
                const unsigned own = edges_[voxel];
                *corner3++ = uint32_t(firstVertex_[ownerBlock]) + (own >> 3) + bits[own & ((1u << e.axis) - 1)];
            }
        });
    }

    const VoxelVolume& volume_;
    const CubeRules rules_;
    GpuMat<VoxelEdges> edges_;
    std::vector<size_t> firstVertex_, firstTriangle_;  ///< by block
};

}  // namespace

IsoMesh marching_cubes_tsdf(const VoxelVolume& volume, const CubeRules& rules) {
    return Extraction(volume, rules).run();
}

SimpleObjMesh inMetres(IsoMesh mesh, float scale, const Eigen::Vector3f& offset) {
    parallelFor(mesh.vertices.size(), [&](size_t i) { mesh.vertices[i] = offset[Eigen::Index(i % 3)] + scale * mesh.vertices[i]; }, 1 << 16);
    return {std::move(mesh.vertices), {}, std::move(mesh.indices)};
}
