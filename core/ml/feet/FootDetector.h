#pragma once

#include "core/base/Job.h"
#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"
#include "core/ml/Network.h"

#include <array>

/// One of the 14 points by which a foot is known: 0 to 6 of a left one, 7 to 13 of a right one.
struct FootKeypoint {
    double x = 0, y = 0;   ///< pixels of the photograph, from the top left
    double score = 0;      ///< 0 to 1
};
constexpr size_t numFootKeypoints = 14;
using FootKeypoints = std::array<FootKeypoint, numFootKeypoints>;

/// A key point on the template foot, in metres.
struct Keypoint3d {
    double x = 0, y = 0, z = 0, score = 0;
};

/// Finds the key points of feet in photographs. One detector is for one thread.
class FootDetector {
public:
    static Result<FootDetector> load();

    /// Those of one photograph; all zeros when the network fails.
    FootKeypoints predict(const Pixels8& photograph);

    /// Those of every frame, in the order of the frames and on all cores. A photograph that can't be read gives zeros.
    /// Fails without a network, or when cancelled.
    static Result<std::vector<FootKeypoints>> detectKeypoints(const std::vector<FrameData>& frames, const Job& job = {});

    /// The picture in the middle of a black square, as wide as it; what is higher than the square is cut off.
    static Pixels8 makePixelBuffer(const Pixels8& image, int side);

    /// Red, green, blue to draw the key points with.
    static const std::vector<std::array<uint8_t, 3>>& keypointColors();

    /// The template's key points, in the network's order. `flipX` mirrors them.
    static Result<std::vector<Keypoint3d>> loadKeypointNames(const std::filesystem::path& file, bool flipX);

private:
    explicit FootDetector(ml::Network network) : network_(std::move(network)) {}
    ml::Network network_;
};
