#pragma once

#include "core/Fusion/DepthView.h"
#include "core/Fusion/MarchingCubes.h"
#include "core/base/Job.h"
#include "core/base/Pixels.h"
#include "core/geometry/SaveAnchorReturnInfo.h"

namespace kinectfusion {

struct GlobalConfiguration {
    Eigen::Vector3i volume_size{512, 400, 512};  ///< voxels
    float voxel_scale = 0.009f;                  ///< metres
    float truncation_distance = 0.036f;          ///< metres
    Eigen::Vector3i first_block{0, 0, 0};        ///< where the volume begins in a larger grid
};

/// A box of voxels whose corner is the origin, or a part of a larger grid, which keeps the grid's coordinates.
/// It reserves its memory and touches only what frames reach.
class VolumeData : public VoxelVolume {
public:
    explicit VolumeData(const GlobalConfiguration& configuration);
    int find(const Eigen::Vector3i& block) const override;

    /// Fuses a frame into the voxels with `rows` first ≤ y < last.
    void integrate(const DepthView& view, int firstRow, int lastRow);

    const Eigen::Vector3i volume_size;  ///< voxels
    const Eigen::Vector3i blocks;       ///< along each axis
    const Eigen::Vector3i first_block;

private:
    /// Blocks that are looked at together.
    struct Region {
        Eigen::Vector3i from, to;        ///< places
        bool used = false;               ///< has blocks
        std::vector<int> seen = {};      ///< places that the frame at hand shows or changes
    };

    int placeOf(const Eigen::Vector3i& at) const { return at.x() + blocks.x() * (at.y() + blocks.y() * at.z()); }

    GpuMat<int> numbers_;               ///< by place, x fastest: the block's number + 1
    std::vector<Region> regions_;
    std::vector<int> seen_;             ///< blocks to fuse
};

/// The dense engine. It knows no tracking: every frame comes with its pose (camera in image axes to volume).
/// Engines are independent of each other; one engine is used by one thread at a time.
class Pipeline {
public:
    Pipeline(const CameraParameters& camera, const GlobalConfiguration& configuration);

    /// Fuses a depth image in metres, 0 where nothing was measured. Any size; the camera is scaled to it.
    void process_frame(const PixelsF& depth, const Eigen::Matrix4f& worldFromCamera);
    /// The same for the upper and the lower half of the volume in turns, which halves the work of a live frame.
    void process_live_frame(const PixelsF& depth, const Eigen::Matrix4f& worldFromCamera);

    /// The surface seen by at least two frames, positions in voxels.
    IsoMesh extract_mesh() const;
    /// Writes it as an OBJ file, smoothed twice and moved by `offset`.
    SaveAnchorReturnInfo save_mesh(const std::string& path, const Eigen::Vector3f& offset, const Job& job = {}) const;

    const VolumeData& volume() const { return volume_; }
    uint64_t frame_counter() const { return frameCounter_; }

private:
    CameraParameters camera_;
    VolumeData volume_;
    uint64_t frameCounter_ = 0;
};

}  // namespace kinectfusion
