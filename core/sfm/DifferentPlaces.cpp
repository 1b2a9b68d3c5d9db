#include "core/sfm/DifferentPlaces.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/DepthFiles.h"
#include "core/geometry/PairsInView.h"

#include <Eigen/Geometry>
#include <algorithm>

namespace sfm {

void removeDifferentPlaces(const std::vector<FrameData>& frames, const ViewportList& viewports, bool sensor_offset, PairwiseMatching& matching) {
    constexpr float apart = 1, perMetre = 0.2f;   // metres
    struct Spot {
        Eigen::Vector3f position;
        float distance = 0;   ///< from the camera; 0 where there is no depth
    };
    std::vector<std::vector<Spot>> spots(frames.size());
    parallelFor(frames.size(), [&](size_t i) {
        if (frames[i].depthPath.empty()) return;
        const auto read = readDepthFrame(frames[i], 1, sensor_offset);
        if (!read) return;
        for (const Eigen::Vector2f& feature : viewports[i].features.positions) {
            const Eigen::Vector3f ray = (feature / viewports[i].focal_length).homogeneous(), pixel = read->intrinsics * ray;
            const int x = std::clamp(int(pixel.x() + 0.5f), 0, read->depth.width - 1);
            const int y = std::clamp(int(pixel.y() + 0.5f), 0, read->depth.height - 1);
            const float depth = read->depth.at(x, y);
            spots[i].push_back({(frames[i].camera.imagePose * (depth * ray).homogeneous()).head<3>(), depth});
        }
    });
    const std::vector<int> losses = lossesBefore(frames);
    const size_t before = matching.size();
    std::erase_if(matching, [&](const TwoViewMatching& pair) {
        const size_t first = size_t(pair.view_1_id), second = size_t(pair.view_2_id);
        if (losses[first] != losses[second] || spots[first].empty() || spots[second].empty()) return false;
        size_t known = 0, different = 0;
        for (const auto& [one, other] : pair.matches) {
            const Spot &a = spots[first][size_t(one)], &b = spots[second][size_t(other)];
            if (!(a.distance > 0 && b.distance > 0)) continue;
            ++known, different += (a.position - b.position).norm() > apart + perMetre * std::max(a.distance, b.distance);
        }
        return 2 * different > known;
    });
    logFormat("%zu of %zu pairs show different places that look alike.", before - matching.size(), before);
}

}
