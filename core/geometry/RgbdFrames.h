#pragma once

#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"

#include <memory>

namespace open3d {
namespace camera { class PinholeCameraIntrinsic; }
namespace geometry { class PointCloud; class RGBDImage; }
}

// The saved frames of a scan as Open3D's types. Depth is in millimetres in files and in metres in results.

/// Depth and colour at the size of the depth image; black where the frame has no photograph. Depth beyond `maxDepth`
/// metres is left out. `intensity` makes one grey channel of the colour. For the rest see `readDepth`.
Result<std::shared_ptr<open3d::geometry::RGBDImage>> load_rgbd(const FrameData& frame, int minConfidence, bool nearCorrection,
                                                               bool intensity, float maxDepth);

struct CloudOptions {
    bool normals = false;
    bool worldCoordinates = true;      ///< else the camera's: x right, y down, z forward
    int minConfidence = 0;
    bool sensorOffset = false;         ///< the saved depth has the sensor's offset: take it off
    bool colour = false;               ///< black without a photograph
    bool resizeDepthToImage = false;   ///< a point for every pixel of the photograph
    bool filterDepthEdges = false;
    bool smooth = false;               ///< takes most of the noise out of the depth, for clouds that are laid onto each other
    float maxDepth = 5;                ///< metres
    float normalRadius = 0.1f;         ///< metres
};
Result<std::shared_ptr<open3d::geometry::PointCloud>> load_cloud(const FrameData& frame, const CloudOptions& options);

/// The camera of the depth image, or of the photograph.
Result<open3d::camera::PinholeCameraIntrinsic> load_intrinsic(const FrameData& frame, bool resizeDepthToImage);

/// Takes out depth next to steps that rise to the right or downwards. A step of 1 m has a strength of up to 48.
Pixels16 run_filter_depth_edges(const Pixels16& millimetres, float threshold);
