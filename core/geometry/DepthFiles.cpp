#include "core/geometry/DepthFiles.h"

#include "core/base/Log.h"
#include "core/geometry/PoseFiles.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

namespace {
constexpr float sensorOffset = -0.035f;  // metres

/// Metres without the offset for every possible value.
const std::array<float, 65536>& correctedDepths() {
    static const auto table = [] {
        auto corrected = std::make_unique<std::array<float, 65536>>();
        for (size_t v = 0; v < corrected->size(); ++v) {
            const float depth = float(double(v) / 1000);
            (*corrected)[v] = std::max(0.f, depth + DepthOffsetCorrection(depth, sensorOffset));
        }
        return corrected;
    }();
    return *table;
}

/// As it is stored, without what is uncertain.
Result<Pixels16> readStored(const FrameData& frame, int minConfidence, Pixels8& confidence) {
    if (frame.depthPath.empty()) return Failure{"\"" + frame.jsonPath + "\" has no depth image"};
    auto depth = readImage16(frame.depthPath);
    if (depth) confidence = dropUncertain(*depth, frame, minConfidence);
    return depth;
}
}

Result<DepthFrame> readDepthFrame(const FrameData& frame, int minConfidence, bool hasOffset) {
    DepthFrame read;
    const auto stored = readStored(frame, minConfidence, read.confidence);
    if (!stored) return stored.failure();
    read.depth = PixelsF(stored->width, stored->height);
    for (size_t i = 0; i < read.depth.data.size(); ++i)
        read.depth.data[i] = hasOffset ? correctedDepths()[stored->data[i]] : float(stored->data[i]) / 1000;
    // Depth pixel x looks through colour pixel x · width / depth width: no shift by half a pixel.
    const Eigen::Vector3f scale(float(stored->width) / float(frame.camera.imageWidth), float(stored->height) / float(frame.camera.imageHeight), 1);
    read.intrinsics = scale.asDiagonal() * frame.camera.intrinsics;
    read.worldFromCamera = flipCameraAxes(frame.camera.imagePose);
    return read;
}

Result<Pixels16> readDepth(const FrameData& frame, int minConfidence, bool hasOffset) {
    Pixels8 confidence;
    auto depth = readStored(frame, minConfidence, confidence);
    if (depth && hasOffset)
        for (uint16_t& value : depth->data) value = uint16_t(std::round(correctedDepths()[value] * 1000));
    return depth;
}

Pixels8 dropUncertain(Pixels16& depth, const FrameData& frame, int minConfidence) {
    if (minConfidence <= 0 || frame.confidencePath.empty()) return {};
    auto confidence = readImage(frame.confidencePath, 1, 1, limits::depthPixels);
    if (!confidence || confidence->width != depth.width || confidence->height != depth.height) {
        logLine("Left out the confidence image \"" + frame.confidencePath + "\", which doesn't fit the depth");
        return {};
    }
    for (size_t i = 0; i < depth.data.size(); ++i)
        if (confidence->data[i] < minConfidence) depth.data[i] = 0;
    return std::move(*confidence);
}
