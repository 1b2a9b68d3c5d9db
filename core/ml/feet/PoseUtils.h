#pragma once

#include "core/base/Job.h"
#include "core/ml/feet/FootDetector.h"

#include <Eigen/Core>
#include <functional>

/// A key point in the scan's world. The score is 0 for one that nobody saw.
struct ScoredPoint3d {
    Eigen::Vector3f position = Eigen::Vector3f::Zero();
    float score = 0;
    int sightings = 0;   ///< that agree on it
};

struct KeypointVote {
    Eigen::Vector3f position = Eigen::Vector3f::Zero();
    bool valid = false;
    float score = -1;
    int inliers = 0;
};

struct TransformResult {
    bool success = false;
    Eigen::Matrix4f transform = Eigen::Matrix4f::Identity();
};

/// From a network's heat maps to a template foot that lies on the scanned one.
namespace PoseUtils {

constexpr int POSE_NN_OUTSIZE = 128;   ///< width and height of a heat map

struct MaxPoint {
    int column = 0, row = 0;
    float value = 0;
};

/// The highest cell of each of the 14 heat maps, the first in reading order among equals.
Result<std::vector<MaxPoint>> getMaxPoints(const ml::Tensor& heatmaps);

/// All heat maps in one picture with transparency, each in the colour of `FootDetector::keypointColors`.
Result<Pixels8> getHeatmapImage(const ml::Tensor& heatmaps);

/// Where the 14 key points lie. `keypoints` are those of the frames, in their order; `depthOf` gives the depth behind a
/// photograph (`frameDepth`) and is asked on all cores.
std::vector<ScoredPoint3d> estimate3dPoints(const std::vector<FrameData>& frames, const std::vector<FootKeypoints>& keypoints,
                                            const std::function<PixelsF(const FrameData&)>& depthOf, const Job& job = {});

/// The place that most of the sightings of one key point agree on.
KeypointVote voteKeypointCandidates(const std::vector<ScoredPoint3d>& candidates);

/// The turn about the vertical axis, the shift and the scale that take `from` onto `to` best. The three lists are equally long, and not empty.
TransformResult estimateTransform(const std::vector<Eigen::Vector3f>& from, const std::vector<Eigen::Vector3f>& to, const std::vector<double>& weights);

/// The same with any turn and without weights.
Eigen::Matrix4f estimateTransform_OLD(const std::vector<Eigen::Vector3f>& from, const std::vector<Eigen::Vector3f>& to, bool withScale);

}
