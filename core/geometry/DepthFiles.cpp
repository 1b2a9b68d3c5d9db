#include "core/geometry/DepthFiles.h"

#include "core/base/Log.h"
#include "core/geometry/PoseFiles.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

namespace {
constexpr float sensorOffset = -0.035f;  // metres

/// The corrected value of every possible one.
const std::array<uint16_t, 65536>& correctedDepths() {
    static const auto table = [] {
        auto corrected = std::make_unique<std::array<uint16_t, 65536>>();
        for (size_t v = 0; v < corrected->size(); ++v) {
            const float depth = float(double(v) / 1000);
            const float moved = depth + DepthOffsetCorrection(depth, sensorOffset);
            (*corrected)[v] = uint16_t(std::clamp(std::round(moved * 1000), 0.f, 65535.f));
        }
        return corrected;
    }();
    return *table;
}
}

Result<Pixels16> readDepth(const FrameData& frame, int minConfidence, bool nearCorrection) {
    if (frame.depthPath.empty()) return Failure{"\"" + frame.jsonPath + "\" has no depth image"};
    auto depth = readImage16(frame.depthPath);
    if (!depth) return depth;
    if (nearCorrection)
        for (uint16_t& value : depth->data) value = correctedDepths()[value];
    dropUncertain(*depth, frame, minConfidence);
    return depth;
}

void dropUncertain(Pixels16& depth, const FrameData& frame, int minConfidence) {
    if (minConfidence <= 0 || frame.confidencePath.empty()) return;
    auto confidence = readImage(frame.confidencePath, 1);
    if (!confidence || confidence->width != depth.width || confidence->height != depth.height)
        return logLine("Left out the confidence image \"" + frame.confidencePath + "\", which doesn't fit the depth");
    for (size_t i = 0; i < depth.data.size(); ++i)
        if (confidence->data[i] < minConfidence) depth.data[i] = 0;
}
