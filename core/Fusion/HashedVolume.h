#pragma once

#include "core/Fusion/DepthView.h"
#include "core/base/Pixels.h"

#include <array>
#include <map>
#include <vector>

namespace hashedfusion {

/// An endless volume: blocks are found through a hash table and created where a frame sees a surface.
/// It keeps what it has; once it is full, new regions are ignored.
class HashedVolume : public VoxelVolume {
public:
    static constexpr int blockCapacity = 524'288;
    static constexpr int buckets = 1 << 20;
    static constexpr int excessEntries = 131'072;  ///< for blocks whose bucket is taken

    HashedVolume(float voxelScale, float truncation);

    int find(const Eigen::Vector3i& block) const override;
    /// Creates a block that isn't there yet. False when there is no room for it.
    bool insert(const Eigen::Vector3i& block);

    /// Creates the blocks around the frame's surface. Depth outside the limits is left out.
    void allocate(const PixelsF& depth, const DepthView& view, float minDepth, float maxDepth);
    /// Fuses a frame into all blocks that it sees.
    void integrate(const DepthView& view);

    /// The same for depth that a mask has taken out: see `DepthView::leaveOut`.
    void leaveOut(const DepthView& view, bool doubts);

    /// The blocks of a cube that is as wide as `regionEdge` of them. A frame looks at whole regions first, so that its cost
    /// depends on what it sees and not on how much there is. Numbered as they were created.
    struct Region {
        Eigen::Vector3i firstBlock;
        std::vector<int> blocks;
    };
    static constexpr int regionEdge = 3;
    const std::vector<Region>& regions() const { return regions_; }
    int regionOf(int block) const { return regionOfBlock_[size_t(block)]; }
    /// The blocks that the last frame has changed.
    const std::vector<int>& changedBlocks() const { return changed_; }

    static int bucketOf(const Eigen::Vector3i& block);

private:
    struct HashItem {
        Eigen::Vector3i pos;
        int next;    ///< place of the next item in the chain, or 0
        int number;  ///< of the block, plus 1; 0 when the item is free
    };

    /// Calls `change` for every block that the view may change; it tells whether the block then has an inside.
    template <class Change>
    void changeSeen(const DepthView& view, Change&& change);

    GpuMat<HashItem> items_;  ///< the buckets, then the excess entries
    int excessUsed_ = 0;
    std::vector<Region> regions_;
    std::vector<int> regionOfBlock_;
    std::map<std::array<int, 3>, int> regionAt_;   ///< by the place of the first block
    std::vector<uint8_t> reached_, seen_;          ///< by region, by block
    std::vector<int> changed_;
};

}  // namespace hashedfusion
