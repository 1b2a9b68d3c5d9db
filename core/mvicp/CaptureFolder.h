#pragma once

#include "core/base/Job.h"
#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"

#include <filesystem>
#include <memory>

namespace open3d::geometry { class PointCloud; }

namespace mvicp {

// What the front camera leaves in a scan's folder: "calib_00000.json" with the lens and the way that the camera looked,
// "depth_00000.png", the photograph "frame_00000.jpg", and the same at the size of the depth in "images_resized".
// A file "frames.mp4" may stand in for the photographs.

/// The files of a folder whose names begin and end like that, in order. None when there is no such folder.
std::vector<std::string> list_capture_files(const std::filesystem::path& folder, const std::string& extension, const std::string& prefix);

/// The frames of a scan. Each is complete: its photograph in `sparePath`, the small one in `imagePath`, its calibration
/// in `jsonPath`. The camera's lens is the one of the depth image, and it stands at the origin.
struct CaptureFrames : std::vector<FrameData> {
    std::filesystem::path pictures;   ///< the folder with all photographs, depth images and calibrations
    std::vector<int> places;          ///< of each frame in the capture, where those left out count as well
    double videoSeconds = 0;          ///< that its pictures took
};

/// Finds the frames, which belong together by the number in their names. One that lacks a file or can't be read is left
/// out: the log names it, the user hears how many. Photographs that only the video has are written into `folder` under
/// the names that they should have in the scan; nothing else in there is of use to the scan.
Result<CaptureFrames> load_frames(const std::filesystem::path& scan, const std::filesystem::path& folder, const Job& job);

/// What tells how far two frames lie apart: the thing in the middle, in a few thousand points however deep the view is. Cameras stand
/// at the origin; empty where no depth can be used.
struct MatchingCloud {
    std::vector<Eigen::Vector3d> points, normals, colours;   ///< 8 mm apart or more, in the world's axes
    std::vector<Eigen::Vector3d> sparse;                     ///< some finer ones, to judge by
};
MatchingCloud load_matching_cloud(const FrameData& frame, float maxDepth);

/// A frame's depth as points with normals and colours, in the camera's axes.
std::shared_ptr<open3d::geometry::PointCloud> loadCameraCloud(const FrameData& frame, float maxDepth, double voxel);

}
