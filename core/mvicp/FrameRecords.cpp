#include "core/mvicp/FrameRecords.h"

#include "core/base/Json.h"
#include "core/base/Pixels.h"
#include "core/geometry/FrameRecord.h"
#include "core/geometry/MatrixCoding.h"
#include "core/mvicp/CaptureFolder.h"

#include <cmath>

namespace fs = std::filesystem;

namespace mvicp {
namespace {
/// Readers of the records ask for one, though none of them projects a front camera's photographs by it.
constexpr std::array projectionMatrix{1.5102115869522095, 0., 0.015301764011383057, 0., 0., 2.013615369796753, -0.003615260124206543, 0.,
                                      0., 0., -0.9999997615814209, -0.0009999998146668077, 0., 0., -1., 0.};
}

std::string recordName(const FrameData& frame) {
    std::string name = fs::path(frame.jsonPath).filename();
    return name.replace(0, std::string("calib_").size(), "frame_");
}

Result<void> write_frames_json(const std::vector<FrameData>& frames, const fs::path& folder) {
    if (frames.empty()) return {};
    const auto photograph = readImageSize(frames.front().sparePath), depth = readImageSize(frames.front().depthPath);
    if (!photograph) return photograph.failure();
    if (!depth) return depth.failure();
    const double scale = double(photograph->width) / depth->width;
    if (std::abs(scale - double(photograph->height) / depth->height) >= 1e-5) return Failure{"The photographs have another shape than the depth images"};
    std::error_code error;
    fs::create_directories(folder, error);
    if (error) return Failure{"Can't make \"" + folder.string() + "\": " + error.message()};
    for (const FrameData& frame : frames) {
        if (!frame.camera.imagePose.allFinite()) return Failure{"A frame's new pose is not finite"};
        const Eigen::Matrix3f intrinsics = frame.camera.intrinsics * float(scale);
        auto written = writeJson(folder / recordName(frame), {{"cameraPoseARFrame", toArray(flipCameraAxes(frame.camera.imagePose))},
                                                 {"intrinsics", toArray(intrinsics)},
                                                 {"projectionMatrix", projectionMatrix}});
        if (!written) return written;
    }
    return {};
}

std::map<std::string, Eigen::Matrix4f> writtenPoses(const fs::path& folder) {
    std::map<std::string, Eigen::Matrix4f> poses;
    for (const std::string& file : list_capture_files(folder, ".json", "frame_"))
        if (const auto record = FrameRecord::read(file); record && record->cameraPoseARFrame && isRigid(*record->cameraPoseARFrame))
            poses.emplace(fs::path(file).filename(), flipCameraAxes(*record->cameraPoseARFrame));
    return poses;
}

}
