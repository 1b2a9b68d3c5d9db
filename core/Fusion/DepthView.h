#pragma once

#include "core/Fusion/VoxelVolume.h"
#include "core/geometry/DepthFiles.h"

#include <Eigen/Core>
#include <algorithm>
#include <optional>
#include <vector>

/// Intrinsics and the image that they belong to, in pixels whose centres are whole numbers.
struct CameraParameters {
    int image_width = 0, image_height = 0;
    float focal_x = 0, focal_y = 0;
    float principal_x = 0, principal_y = 0;

    /// The same camera with an image of another size.
    CameraParameters scaledTo(int width, int height) const;
};

/// The standard deviation of measured depth, both in metres.
constexpr float depthNoise(float depth) { return 0.0012f * (1 + depth * depth); }

/// The camera of saved depth.
CameraParameters cameraOf(const DepthFrame& saved);

/// A depth image with its pose, prepared to be fused into any number of blocks. Poses are in image axes.
class DepthView {
public:
    /// `depth` in metres, row by row, of the size in `camera`; what isn't positive is no measurement. `confidence` as in
    /// `DepthFrame`: what it gives less than 2 weighs less.
    DepthView(const float* depth, const CameraParameters& camera, const Eigen::Matrix4f& worldFromCamera,
              float voxelScale, float truncation, const Pixels8& confidence = {});

    enum Sight {
        Hidden,   ///< outside the picture or behind the surface: nothing to learn
        Free,     ///< in front of every surface seen there
        Surface,  ///< a measured surface is in it or close to it
    };
    Sight look(const Eigen::Vector3i& block) const;
    /// The most that any block of a cube of `edge` blocks a side may answer: a quick look at many.
    Sight look(const Eigen::Vector3i& firstBlock, int edge) const;
    /// Whether fusing can change a block: free space only takes away what lies behind a surface.
    static bool changes(Sight sight, bool hasInside) { return sight == Surface || (sight == Free && hasInside); }

    /// The part of a block that may change.
    struct Part {
        Eigen::Vector3i from{0, 0, 0}, to{blockEdge, blockEdge, blockEdge};
    };
    /// Blends the distances of the frame into a block. Tells whether the block has voxels behind a surface.
    bool fuse(Voxel* voxels, const Eigen::Vector3i& block) const { return fuse(voxels, block, Part()); }
    bool fuse(Voxel* voxels, const Eigen::Vector3i& block, const Part& part) const;

    /// For depth that isn't wanted in the volume, as a mask took it out. It makes no surface, but the air in front of it is
    /// as free as any. With `doubts`, what few frames have put into the volume there counts one less: a mask errs now and then.
    bool leaveOut(Voxel* voxels, const Eigen::Vector3i& block, bool doubts) const;

    const CameraParameters& camera() const { return camera_; }
    const Eigen::Matrix4f& cameraFromWorld() const { return cameraFromWorld_; }

private:
    /// The plane that a pixel's surface lies in: normal · point = distance, in the camera's frame.
    struct Plane {
        float x = 0, y = 0, z = 0, distance = -1e9f;   ///< the distance's last bit is set when the reading isn't sure
    };
    struct Range {
        float nearest = 1e9f, farthest = 0;
    };
    struct Slice;
    /// Pixels, and which of `ranges_` has squares about as large as all of them.
    struct Window {
        int left, top, right, bottom;
        size_t level;
    };

    /// Of blocks in a cube, from the corner of the first.
    Eigen::Vector3f centreOf(const Eigen::Vector3i& firstBlock, float half) const;
    /// What a ball around `centre`, in the camera's frame, may cover. Nothing when it lies beside the picture or behind the camera.
    std::optional<Window> windowOf(const Eigen::Vector3f& centre, float radius, float margin = 0) const;
    /// Whether something that begins at that depth is in front of all that was measured in a square, or not far behind it.
    bool isOpen(const Range& range, float depth) const { return depth <= range.farthest + behind(range.farthest); }
    /// So far in front of a surface blocks belong to it.
    float ahead() const { return std::min(truncation_, 3 * voxelScale_); }
    void measurePlanes(const float* depth, const Pixels8& confidence);
    void measureRanges(const float* depth);
    /// How far behind a surface at that depth a voxel learns from it. Thin things keep their back, since what lies deeper says
    /// nothing about this side. But where the noise is larger, readings in front of the surface must count as those behind it do.
    float behind(float depth) const { return std::max(2.5f * voxelScale_, 2 * depthNoise(depth)); }
    enum class Use { Fuse, LeaveOut, Doubt };
    template <Use use>
    static bool fuseSlice(Voxel* voxels, const DepthView& view, const Slice& slice);
    template <Use use>
    bool useIn(Voxel* voxels, const Eigen::Vector3i& block, const Part& part) const;

    CameraParameters camera_;
    Eigen::Matrix4f cameraFromWorld_;
    float voxelScale_, truncation_;
    std::vector<Plane> planes_;                ///< by pixel, then one without surface
    std::vector<std::vector<Range>> ranges_;   ///< of squares of 1, 2, 4 … pixels
};
