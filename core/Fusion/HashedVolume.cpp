#include "core/Fusion/HashedVolume.h"

#include "core/base/Parallel.h"
#include "core/base/TargetClones.h"

#include <Eigen/LU>
#include <algorithm>
#include <cstring>
#include <iterator>
#include <tuple>

namespace hashedfusion {

namespace {

/// The blocks around the points of an image row that lie `ahead` of its surface.
struct Reach {
    std::vector<int> from[3], to[3];
    std::vector<int> differs;      ///< from those of the pixel before; 0 without depth

    explicit Reach(int width) : differs(size_t(width)) {
        for (auto* side : {from, to})
            for (int axis = 0; axis < 3; ++axis) side[axis].resize(size_t(width));
    }
};

/// Rays and points count in blocks, depths in metres.
struct Row {
    const float* depth;
    int width;
    float least, most;  ///< depths to use
    Eigen::Vector3f origin, firstRay, nextRay;
    float leastMargin, marginPerDepth;
};

[[gnu::flatten, TARGET_CLONES("arch=x86-64-v3")]]
void reachAround(const Row& row, float ahead, Reach& reach) {
    int* differs = reach.differs.data();
    const float least = row.least, most = row.most, leastMargin = row.leastMargin, marginPerDepth = row.marginPerDepth;
    const float* depth = row.depth;
    const int width = row.width;
    for (int u = 0; u < width; ++u) differs[u] = u == 0 || !(depth[u - 1] >= least && depth[u - 1] <= most);
    for (int axis = 0; axis < 3; ++axis) {
        const float origin = row.origin[axis], first = row.firstRay[axis], next = row.nextRay[axis];
        int *from = reach.from[axis].data(), *to = reach.to[axis].data();
        for (int u = 0; u < width; ++u) {
            const float d = depth[u] >= least && depth[u] <= most ? depth[u] : 0;
            const float point = origin + (d + ahead) * (first + float(u) * next), aside = d * marginPerDepth;
            const float margin = aside > leastMargin ? aside : leastMargin, low = point - margin, high = point + margin;
            from[u] = int(low) - int(float(int(low)) > low);
            to[u] = int(high) - int(float(int(high)) > high);
        }
        for (int u = 1; u < width; ++u) differs[u] |= (from[u] != from[u - 1]) | (to[u] != to[u - 1]);
    }
    for (int u = 0; u < width; ++u) differs[u] &= (depth[u] >= least) & (depth[u] <= most);
}

}  // namespace

HashedVolume::HashedVolume(float voxelScale, float truncation)
    : VoxelVolume(blockCapacity, voxelScale, truncation), items_(buckets + excessEntries) {}

int HashedVolume::bucketOf(const Eigen::Vector3i& block) {
    const Eigen::Vector3<uint32_t> b = block.cast<uint32_t>();
    return int((b.x() * 73856093u ^ b.y() * 19349669u ^ b.z() * 83492791u) % buckets);
}

int HashedVolume::find(const Eigen::Vector3i& block) const {
    const HashItem* item = &items_[size_t(bucketOf(block))];
    while (item->number && item->pos != block) {
        if (!item->next) return -1;
        item = &items_[size_t(item->next)];
    }
    return item->number - 1;
}

bool HashedVolume::insert(const Eigen::Vector3i& block) {
    HashItem* item = &items_[size_t(bucketOf(block))];
    HashItem* last = nullptr;
    if (item->number) {
        if (excessUsed_ == excessEntries) return false;
        for (last = item; last->next;) last = &items_[size_t(last->next)];
        item = &items_[size_t(buckets + excessUsed_)];
    }
    const int number = create(block);
    if (number < 0) return false;
    *item = {block, 0, number + 1};
    if (last) last->next = buckets + excessUsed_++;

    std::array<int, 3> first;
    for (int axis = 0; axis < 3; ++axis) first[size_t(axis)] = block[axis] - (block[axis] % regionEdge + regionEdge) % regionEdge;
    const auto [region, isNew] = regionAt_.emplace(first, int(regions_.size()));
    if (isNew) regions_.push_back({Eigen::Vector3i(first.data()), {}});
    regions_[size_t(region->second)].blocks.push_back(number);
    regionOfBlock_.push_back(region->second);
    return true;
}

void HashedVolume::allocate(const PixelsF& depth, const DepthView& view, float minDepth, float maxDepth) {
    const CameraParameters& camera = view.camera();
    const Eigen::Matrix4f worldFromCamera = view.cameraFromWorld().inverse();
    const float perBlock = 1 / (float(blockEdge) * voxelScale), band = std::min(truncation, 3 * voxelScale);
    const Eigen::Matrix3f axes = worldFromCamera.topLeftCorner<3, 3>() * perBlock;
    constexpr size_t rowsPerTask = 16;
    std::vector<std::vector<Eigen::Vector3i>> missing((size_t(depth.height) + rowsPerTask - 1) / rowsPerTask);
    parallelFor(missing.size(), [&](size_t task) {
        Reach reach(depth.width);
        // Neighbouring rows mostly reach the same blocks.
        std::array<Eigen::Vector3i, 1024> known;
        known.fill(Eigen::Vector3i::Constant(INT32_MAX));
        const int end = std::min(depth.height, int((task + 1) * rowsPerTask));
        for (int v = int(task * rowsPerTask); v < end; ++v) {
            const Eigen::Vector3f first(-camera.principal_x / camera.focal_x, (float(v) - camera.principal_y) / camera.focal_y, 1);
            // Half a pixel aside, so that nothing between two rays is missed.
            const Row row{&depth.at(0, v), depth.width, minDepth, maxDepth, worldFromCamera.topRightCorner<3, 1>() * perBlock,
                          axes * first, axes.col(0) / camera.focal_x, voxelScale * perBlock, perBlock / camera.focal_x};
            for (float ahead : {-band, 0.f, band}) {
                reachAround(row, ahead, reach);
                for (size_t u = 0; u < size_t(depth.width); ++u) {
                    if (!reach.differs[u]) continue;
                    for (int z = reach.from[2][u]; z <= reach.to[2][u]; ++z)
                        for (int y = reach.from[1][u]; y <= reach.to[1][u]; ++y)
                            for (int x = reach.from[0][u]; x <= reach.to[0][u]; ++x) {
                                Eigen::Vector3i& last = known[size_t((x & 15) | (y & 7) << 4 | (z & 7) << 7)];
                                const Eigen::Vector3i block(x, y, z);
                                if (last == block) continue;
                                last = block;
                                if (find(block) < 0) missing[task].push_back(block);
                            }
                }
            }
        }
    });
    std::vector<Eigen::Vector3i> blocks;
    for (const auto& part : missing) blocks.insert(blocks.end(), part.begin(), part.end());
    std::sort(blocks.begin(), blocks.end(), [](const Eigen::Vector3i& a, const Eigen::Vector3i& b) {
        return std::tuple(a.z(), a.y(), a.x()) < std::tuple(b.z(), b.y(), b.x());
    });
    blocks.erase(std::unique(blocks.begin(), blocks.end()), blocks.end());
    for (const Eigen::Vector3i& block : blocks) insert(block);
}

template <class Change>
void HashedVolume::changeSeen(const DepthView& view, Change&& change) {
    reached_.resize(regions_.size());
    seen_.resize(size_t(numBlocks()));
    parallelFor(regions_.size(), [&](size_t r) {
        reached_[r] = view.look(regions_[r].firstBlock, regionEdge) != DepthView::Hidden;
        if (!reached_[r]) return;
        for (int block : regions_[r].blocks) seen_[size_t(block)] = view.changes(view.look(position(block)), hasInside(block));
    }, 64);
    changed_.clear();
    for (size_t r = 0; r < regions_.size(); ++r)
        if (reached_[r]) std::copy_if(regions_[r].blocks.begin(), regions_[r].blocks.end(), std::back_inserter(changed_), [&](int block) { return seen_[size_t(block)]; });
    parallelFor(changed_.size(), [&](size_t i) {
        const int block = changed_[i];
        char before[sizeof(Voxel) * voxelsPerBlock];
        std::memcpy(before, voxels(block), sizeof before);
        setInside(block, change(voxels(block), position(block)));
        if (!std::memcmp(before, voxels(block), sizeof before)) changed_[i] = -1;
    }, 32);
    std::erase(changed_, -1);
}

void HashedVolume::integrate(const DepthView& view) {
    changeSeen(view, [&](Voxel* voxels, const Eigen::Vector3i& block) { return view.fuse(voxels, block); });
}

void HashedVolume::leaveOut(const DepthView& view, bool doubts) {
    changeSeen(view, [&](Voxel* voxels, const Eigen::Vector3i& block) { return view.leaveOut(voxels, block, doubts); });
}

}  // namespace hashedfusion
