#pragma once

#include "core/sfm/FeatureSet.h"

#include <Eigen/Core>
#include <array>
#include <cmath>
#include <cstdint>
#include <limits>
#include <unordered_map>
#include <vector>

// What the stages of a reconstruction hand to one another. View ids are places in the ViewportList, feature ids places
// in a view's feature lists, track ids places in the TrackList; -1 means none. Positions in images are in units of the
// longer image side, counted from the principal point (until that is known, from the middle), y down.
namespace sfm {

struct CameraPose {
    Eigen::Matrix3d K = Eigen::Matrix3d::Zero();   ///< [f 0 0; 0 f 0; 0 0 1] in units of the longer image side
    Eigen::Matrix3d R = Eigen::Matrix3d::Zero();   ///< camera from world
    Eigen::Vector3d t = Eigen::Vector3d::Zero();

    bool is_valid() const { return K(0, 0) != 0; }
    double focal_length() const { return (K(0, 0) + K(1, 1)) / 2; }
    void set_focal_length(double f) { K = Eigen::Vector3d(f, f, 1).asDiagonal(); }
    Eigen::Vector3d center() const { return -R.transpose() * t; }
};

struct Viewport {
    float focal_length = 0;                        ///< in units of the longer image side; 0 until the lens is known
    std::array<float, 2> radial_distortion{0, 0};
    Eigen::Vector2f principal_point{0.5f, 0.5f};   ///< fractions of the image's width and height
    CameraPose pose;                               ///< invalid until the view has its place
    FeatureSet features;
    std::vector<int> track_ids;                    ///< of each feature, once there are tracks
    std::unordered_map<int, int> backup_tracks;    ///< feature to track: what was taken for an error when the view got its place
};
using ViewportList = std::vector<Viewport>;

struct FeatureReference {
    int view_id, feature_id;
    bool operator==(const FeatureReference&) const = default;
};

/// One point of the scene with the features that show it.
struct Track {
    Eigen::Vector3f pos = Eigen::Vector3f::Zero();
    std::array<uint8_t, 3> color{};
    std::vector<FeatureReference> features;

    bool is_valid() const { return !std::isnan(pos.x()); }
    void mark_invalid() { pos.setConstant(std::numeric_limits<float>::quiet_NaN()); }
    /// Takes the view's features out.
    void drop_view(int view_id) { std::erase_if(features, [&](auto& feature) { return feature.view_id == view_id; }); }
};
using TrackList = std::vector<Track>;

/// A feature of one view and the feature of another that shows the same point.
struct CorrespondenceIndex {
    int feature_1, feature_2;
    bool operator==(const CorrespondenceIndex&) const = default;
};

struct TwoViewMatching {
    int view_1_id, view_2_id;                      ///< the first is the larger
    std::vector<CorrespondenceIndex> matches;
    bool operator==(const TwoViewMatching&) const = default;
};
/// The pairs that show the same thing, by their views' ids.
using PairwiseMatching = std::vector<TwoViewMatching>;

struct Correspondence2D2D { Eigen::Vector2d p1, p2; };
struct Correspondence2D3D { Eigen::Vector3d p3d; Eigen::Vector2d p2d; };

struct SurveyObservation { int view_id; Eigen::Vector2f pos; };
/// A surveyed point, in the survey's own frame.
struct SurveyPoint { Eigen::Vector3f pos; std::vector<SurveyObservation> observations; };

}
