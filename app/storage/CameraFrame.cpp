#include "app/storage/CameraFrame.h"

#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/geometry/FrameRecord.h"
#include "core/geometry/MatrixCoding.h"

#include <cstdio>

namespace fs = std::filesystem;
using nlohmann::json;

CameraFrame cameraFrameFromJson(const json& object) {
    const FrameRecord record = FrameRecord::from(object);
    CameraFrame frame;
    auto take = [](const auto& stored, auto& field) { if (stored) field = *stored; };
    take(record.frame_index, frame.frame_index);
    take(record.time, frame.time);
    take(record.cameraPoseARFrame, frame.cameraPoseARFrame);
    take(record.intrinsics, frame.intrinsics);
    take(record.projectionMatrix, frame.projectionMatrix);
    take(record.motionQuality, frame.motionQuality);
    take(record.averageVelocity, frame.averageVelocity);
    take(record.averageAngularVelocity, frame.averageAngularVelocity);
    take(record.cameraGrain, frame.cameraGrain);
    take(record.exposureDuration, frame.exposureDuration);
    take(record.hasGPS, frame.hasGPS);
    if (!frame.hasGPS) return frame;
    take(record.latitude, frame.latitude);
    take(record.longitude, frame.longitude);
    take(record.altitude, frame.altitude);
    take(record.horizontalAccuracy, frame.horizontalAccuracy);
    take(record.verticalAccuracy, frame.verticalAccuracy);
    take(record.gpsTime, frame.gpsTime);
    return frame;
}

std::string frameFileName(const char* kind, int64_t index, const char* extension) {
    char number[32];
    std::snprintf(number, sizeof number, "_%05lld.", static_cast<long long>(index));
    return std::string(kind) + number + extension;
}

std::string CameraFrame::description() const {
    char head[128];
    std::snprintf(head, sizeof head, "=== Camera Frame %5lld ===\n  time: %.2f \n  pose:\n",
                  static_cast<long long>(frame_index), time);
    return head + matrixDescription(cameraPoseARFrame);
}

json toJson(const CameraFrame& frame) {
    json record{
        {"frame_index", frame.frame_index},
        {"time", frame.time},
        {"cameraPoseARFrame", toArray(frame.cameraPoseARFrame)},
        {"intrinsics", toArray(frame.intrinsics)},
        {"projectionMatrix", toArray(frame.projectionMatrix)},
        {"motionQuality", frame.motionQuality},
        {"averageVelocity", frame.averageVelocity},
        {"averageAngularVelocity", frame.averageAngularVelocity},
        {"cameraGrain", frame.cameraGrain},
        {"exposureDuration", frame.exposureDuration},
    };
    if (frame.hasGPS)
        record.update({
            {"hasGPS", true},
            {"latitude", frame.latitude},
            {"longitude", frame.longitude},
            {"altitude", frame.altitude},
            {"horizontalAccuracy", frame.horizontalAccuracy},
            {"verticalAccuracy", frame.verticalAccuracy},
            {"gpsTime", frame.gpsTime},
        });
    return record;
}

Result<void> CameraFrame::writeJSON(const fs::path& folder, int64_t index) const {
    json record = toJson(*this);
    record["frame_index"] = index;
    auto written = writeJson(folder / frameFileName("frame", index, "json"), record);
    if (!written) logLine("err saving " + written.reason());
    return written;
}

Result<void> saveCameraFrames(const fs::path& folder, const std::vector<CameraFrame>& frames, int64_t indexOffset) {
    Result<void> outcome;
    for (const CameraFrame& frame : frames) {
        auto written = frame.writeJSON(folder, frame.frame_index + indexOffset);
        if (!written && outcome) outcome = written;
    }
    return outcome;
}

std::vector<CameraFrame> transformCameraFrames(const std::vector<CameraFrame>& frames, const Eigen::Matrix4f& transform) {
    std::vector<CameraFrame> moved = frames;
    for (CameraFrame& frame : moved) {
        frame.cameraPoseARFrame = transform * frame.cameraPoseARFrame;
        frame.imageUrl.clear();
    }
    return moved;
}
