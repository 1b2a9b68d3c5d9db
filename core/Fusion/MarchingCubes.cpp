#include "core/Fusion/MarchingCubes.h"

#include "core/base/Parallel.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <numeric>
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
    Extraction(const VoxelVolume& volume, const CubeRules& rules, const std::vector<int>& blocks)
        : volume_(volume), rules_(rules), cut_(blocks), owners_(ownersFor(volume, blocks)), edges_(voxelsPerBlock, std::max(int(owners_.size()), 1)),
          firstVertex_(owners_.size() + 1), firstTriangle_(owners_.size() + 1) {}

    IsoMesh run() {
        const size_t owners = owners_.size();
        parallelFor(cut_.size(), [&](size_t i) { markEdges(cut_[i]); }, 16);
        parallelFor(owners, [&](size_t place) { numberVertices(place); }, 64);
        for (size_t place = 0; place < owners; ++place) {
            firstVertex_[place + 1] += firstVertex_[place];
            firstTriangle_[place + 1] += firstTriangle_[place];
        }
        IsoMesh mesh;
        parallelResize(mesh.vertices, firstVertex_[owners] * 3);
        parallelResize(mesh.indices, firstTriangle_[owners] * 3);
        parallelFor(owners, [&](size_t place) { fill(place, mesh); }, 16);
        return mesh;
    }

private:
    /// Cubes have corners in the blocks behind theirs, which hold the vertices there.
    static std::vector<int> ownersFor(const VoxelVolume& volume, const std::vector<int>& blocks) {
        std::vector<int> owners = blocks;
        if (blocks.size() == size_t(volume.numBlocks())) return owners;
        for (int block : blocks)
            for (int n = 1; n < 8; ++n)
                if (const int near = volume.find(volume.position(block) + step(n)); near >= 0) owners.push_back(near);
        std::sort(owners.begin(), owners.end());
        owners.erase(std::unique(owners.begin(), owners.end()), owners.end());
        return owners;
    }
    static Eigen::Vector3i step(int n) { return {n & 1, n >> 1 & 1, n >> 2}; }

    size_t placeOf(int block) const {
        if (owners_.size() == size_t(volume_.numBlocks())) return size_t(block);
        return size_t(std::lower_bound(owners_.begin(), owners_.end(), block) - owners_.begin());
    }

    struct Samples {
        std::array<int, 8> blocks;   ///< the numbers of the block and its neighbours, by x + 2y + 4z
        int16_t tsdf[side * zStep];
        bool usable[side * zStep];
        bool mixed;                  ///< a surface may pass; else the rest is not filled
    };

    void read(int block, Samples& samples) const {
        const Eigen::Vector3i at = volume_.position(block);
        for (int n = 0; n < 8; ++n)
            samples.blocks[size_t(n)] = n ? volume_.find(at + step(n)) : block;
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
                        samples.usable[to + x] = voxels[x].weight >= (voxels[x].tsdf < 0 ? rules_.leastWeight : 1);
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

    /// The owner of a sampled voxel and the voxel's place in all owners.
    std::pair<size_t, size_t> owner(const Samples& samples, int x, int y, int z) const {
        const size_t place = placeOf(samples.blocks[size_t((x / 8) + (y / 8) * 2 + (z / 8) * 4)]);
        return {place, place * voxelsPerBlock + size_t((x & 7) + (y & 7) * 8 + (z & 7) * 64)};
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
        firstTriangle_[placeOf(block) + 1] = triangles / 3;
        if (!triangles) return;
        for (int z = 0; z < side; ++z)
            for (int y = 0; y < side; ++y)
                for (int x = 0; x < side; ++x)
                    if (uint8_t mark = marks[x + y * yStep + z * zStep])  // neighbours mark the same voxels
                        std::atomic_ref(edges_[owner(samples, x, y, z).second]).fetch_or(mark, std::memory_order_relaxed);
    }

    void numberVertices(size_t place) {
        VoxelEdges* voxelEdges = edges_.data + place * voxelsPerBlock;
        int count = 0;
        for (int v = 0; v < voxelsPerBlock; ++v) {
            const int own = bits[voxelEdges[v]];
            voxelEdges[v] = VoxelEdges(voxelEdges[v] | count << 3);
            count += own;
        }
        firstVertex_[place + 1] = size_t(count);
    }

    void fill(size_t place, IsoMesh& mesh) {
        const bool hasTriangles = firstTriangle_[place] != firstTriangle_[place + 1];
        if (firstVertex_[place] == firstVertex_[place + 1] && !hasTriangles) return;
        const int block = owners_[place];
        Samples samples;
        read(block, samples);

        const Eigen::Vector3f corner = (volume_.position(block) * blockEdge).cast<float>();
        float* position = mesh.vertices.data() + firstVertex_[place] * 3;
        constexpr int steps[3] = {xStep, yStep, zStep};
        for (int v = 0; v < voxelsPerBlock; ++v) {
            const int x = v & 7, y = v >> 3 & 7, z = v >> 6, at = x + y * yStep + z * zStep;
            for (int axis = 0; axis < 3; ++axis) {
                if (!(edges_[place * voxelsPerBlock + size_t(v)] >> axis & 1)) continue;
                Eigen::Vector3f point = corner + Eigen::Vector3f(float(x), float(y), float(z));
                const float here = samples.tsdf[at], there = samples.tsdf[at + steps[axis]];
                point[axis] += rules_.interpolate ? here / (here - there) : 0.5f;
                position = std::copy_n(point.data(), 3, position);
            }
        }

        if (!hasTriangles) return;
        uint32_t* corner3 = mesh.indices.data() + firstTriangle_[place] * 3;
        forEachCube(samples, [&](int x, int y, int z, int index) {
            for (const int* edge = tri_table[index]; *edge >= 0; ++edge) {
                const Edge& e = edges[*edge];
                const auto [ownerPlace, voxel] = owner(samples, x + e.x, y + e.y, z + e.z);
                const unsigned own = edges_[voxel];
                *corner3++ = uint32_t(firstVertex_[ownerPlace]) + (own >> 3) + bits[own & ((1u << e.axis) - 1)];
            }
        });
    }

    const VoxelVolume& volume_;
    const CubeRules rules_;
    const std::vector<int>& cut_;      ///< the blocks whose cubes are wanted
    const std::vector<int> owners_;    ///< the blocks that hold vertices of theirs, in order
    GpuMat<VoxelEdges> edges_;
    std::vector<size_t> firstVertex_, firstTriangle_;  ///< by owner
};

}  // namespace

IsoMesh marching_cubes_tsdf(const VoxelVolume& volume, const CubeRules& rules, const std::vector<int>& blocks) {
    return Extraction(volume, rules, blocks).run();
}

IsoMesh marching_cubes_tsdf(const VoxelVolume& volume, const CubeRules& rules) {
    std::vector<int> all(size_t(volume.numBlocks()));
    std::iota(all.begin(), all.end(), 0);
    return marching_cubes_tsdf(volume, rules, all);
}

SimpleObjMesh inMetres(IsoMesh mesh, float scale, const Eigen::Vector3f& offset) {
    parallelFor(mesh.vertices.size(), [&](size_t i) { mesh.vertices[i] = offset[Eigen::Index(i % 3)] + scale * mesh.vertices[i]; }, 1 << 16);
    return {std::move(mesh.vertices), {}, std::move(mesh.indices)};
}
