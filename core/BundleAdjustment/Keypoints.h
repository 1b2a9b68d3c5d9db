#pragma once

#include "core/base/Job.h"
#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"

#include <array>
#include <bit>
#include <filesystem>

/// A bit string; two of the same spot differ in few bits. The unused last ones are 0.
using Descriptor = std::array<uint64_t, 8>;

/// In how many bits two descriptors differ.
inline int hamming(const Descriptor& a, const Descriptor& b) {
    int bits = 0;
    for (size_t i = 0; i < a.size(); ++i) bits += std::popcount(a[i] ^ b[i]);
    return bits;
}

struct KeypointInfo {
    Eigen::Vector2f pt{0, 0};   ///< in pixels of the photograph
    float depth = 0;            ///< metres along the viewing axis
    float confidence = 0;       ///< 0 to 2; 0 without a confidence image
};

/// The spots of one photograph that can be found again in others: one descriptor for every keypoint.
struct KeypointData {
    std::vector<KeypointInfo> keypoints;
    std::vector<Descriptor> descriptors;
};

/// About 2000 keypoints, well spread, all with depth and none on depth of low confidence.
/// `sensorOffset`: the saved depth has the sensor's offset. In the folder `pictures`, unless it is empty, they are
/// drawn over the photograph.
KeypointData detect_keypoints(int frameIndex, const FrameData& frame, Pixels8& photograph, bool sensorOffset, const std::filesystem::path& pictures = {});

/// The depth at a place between the pixels' middles, in metres: linear in its inverse, as planes are.
/// 0 where one of the four neighbours is missing or they lie more than 5 % apart.
float depthBetween(const Pixels16& millimetres, float x, float y);
