#pragma once

#include "core/base/Job.h"
#include "core/geometry/Camera2.h"
#include "core/mvicp/MVICPArgs.h"
#include "core/mvicp/Observer.h"

#include <span>

namespace open3d::geometry { class PointCloud; }

namespace mvicp {

struct IcpInput {
    std::span<const int> neighbourOffsets;   ///< how far apart in the list the frames are that get compared
    float maxDepth;                          ///< metres
    float voxelSize;                         ///< metres
    /// Stays in its place, and all frames are laid onto it: in world coordinates, with a normal and a colour for every
    /// point. Without one the first frame stays in its place.
    const open3d::geometry::PointCloud* ref_cloud = nullptr;
    /// The frames may lie centimetres off. Then points that another frame never saw still pull, which turns round things a little.
    bool farOff = false;
};

/// Turns and moves all frames so that their depth fits together. Of `args` it reads how many points and rounds there are
/// and how close points must lie. Returns the frames with their new poses, as far as it came when the job is cancelled.
std::vector<FrameData> run_mvicp(const std::vector<FrameData>& frames, const MVICPArgs& args, const IcpInput& input, Observer* observer, const Job& job);

/// The frames that each frame is compared with: those at the given distances before and behind it, and for the first one
/// the last. With a reference, that is number 0 of `count`: all others are compared with it first, and it with none.
std::vector<std::vector<int>> linkNeighbours(int count, std::span<const int> offsets, bool withReference);

}
