#pragma once

#include "app/storage/Scan.h"
#include "platform/ar/simulated/SimulatedScene.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <vector>

/// Where a scan of a simulated scene lies in it, from the times and poses of its frames.
/// The recording must have begun within a second of the walk's start.
inline Eigen::Matrix4f placeFromScan(const std::vector<CameraFrame>& frames, const ar::SimulatedScene& scene, int path = 0) {
    Eigen::Matrix4f best = Eigen::Matrix4f::Identity();
    float least = INFINITY;
    for (int start = 0; start < 30; ++start) {
        auto pose = [&](const CameraFrame& frame) { return scene.handheldPose(start / 30.0 + frame.time - frames.front().time, path); };
        const Eigen::Matrix4f place = pose(frames.front()) * frames.front().cameraPoseARFrame.inverse();
        float off = 0;
        for (const CameraFrame& frame : frames) off = std::max(off, (place * frame.cameraPoseARFrame - pose(frame)).cwiseAbs().maxCoeff());
        if (off < least) least = off, best = place;
    }
    return least < 0.005f ? best : Eigen::Matrix4f::Constant(NAN);
}

/// The median distance of points to the true surface, metres.
inline float medianDistance(const std::vector<float>& positions, const Eigen::Matrix4f& placeFromScan, const ar::SimulatedScene& scene) {
    std::vector<float> distances;
    for (size_t i = 0; i + 2 < positions.size(); i += 3) {
        const float distance = std::abs(scene.distance((placeFromScan * Eigen::Vector3f(&positions[i]).homogeneous()).head<3>()));
        distances.push_back(std::isfinite(distance) ? distance : 1e9f);
    }
    if (distances.empty()) return INFINITY;
    std::nth_element(distances.begin(), distances.begin() + long(distances.size() / 2), distances.end());
    return distances[distances.size() / 2];
}
