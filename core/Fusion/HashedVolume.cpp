#include "core/Fusion/HashedVolume.h"

#include "core/base/Parallel.h"

#include <Eigen/LU>
#include <algorithm>
#include <tuple>

namespace hashedfusion {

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
    return true;
}

void HashedVolume::allocate(const PixelsF& depth, const DepthView& view, float minDepth, float maxDepth) {
    const CameraParameters& camera = view.camera();
    const Eigen::Matrix4f worldFromCamera = view.cameraFromWorld().inverse();
    const float blockSize = float(blockEdge) * voxelScale, band = std::min(truncation, 3 * voxelScale);
    constexpr size_t rowsPerTask = 8;
    std::vector<std::vector<Eigen::Vector3i>> missing((size_t(depth.height) + rowsPerTask - 1) / rowsPerTask);
    parallelFor(missing.size(), [&](size_t task) {
        Eigen::Vector3i lastFrom[3], lastTo[3];  // neighbouring pixels mostly reach the same blocks
        for (auto& last : lastFrom) last.setConstant(INT32_MAX);
        const int end = std::min(depth.height, int((task + 1) * rowsPerTask));
        for (int v = int(task * rowsPerTask); v < end; ++v)
            for (int u = 0; u < depth.width; ++u) {
                const float d = depth.at(u, v);
                if (!(d >= minDepth && d <= maxDepth)) continue;
                const Eigen::Vector3f ray((float(u) - camera.principal_x) / camera.focal_x,
                                          (float(v) - camera.principal_y) / camera.focal_y, 1);
                // Half a pixel aside, so that nothing between two rays is missed.
                const float margin = std::max(voxelScale, d / camera.focal_x);
                for (int step = 0; step < 3; ++step) {
                    const Eigen::Vector3f point = worldFromCamera.topLeftCorner<3, 3>() * (ray * (d + band * float(step - 1))) +
                                                  worldFromCamera.topRightCorner<3, 1>();
                    const Eigen::Vector3i from = ((point.array() - margin) / blockSize).floor().cast<int>();
                    const Eigen::Vector3i to = ((point.array() + margin) / blockSize).floor().cast<int>();
                    if (from == lastFrom[step] && to == lastTo[step]) continue;
                    lastFrom[step] = from;
                    lastTo[step] = to;
                    for (int z = from.z(); z <= to.z(); ++z)
                        for (int y = from.y(); y <= to.y(); ++y)
                            for (int x = from.x(); x <= to.x(); ++x)
                                if (find({x, y, z}) < 0) missing[task].emplace_back(x, y, z);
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

void HashedVolume::integrate(const DepthView& view) {
    seen_.resize(size_t(numBlocks()));
    parallelFor(seen_.size(), [&](size_t i) { seen_[i] = view.changes(view.look(position(int(i))), hasInside(int(i))); }, 1024);
    visible_.clear();
    for (size_t i = 0; i < seen_.size(); ++i)
        if (seen_[i]) visible_.push_back(int(i));
    parallelFor(visible_.size(), [&](size_t i) {
        const int block = visible_[i];
        setInside(block, view.fuse(voxels(block), position(block)));
    }, 32);
}

}  // namespace hashedfusion
