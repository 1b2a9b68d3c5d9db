#pragma once

#include "core/base/Job.h"
#include "core/geometry/Bundle.h"
#include "core/sfm/PoseP3P.h"
#include "core/sfm/Viewport.h"

#include <memory>
#include <vector>

namespace sfm {

/// Grows a reconstruction from two placed views: places tracks, then one view after another, and adjusts everything
/// in between. It changes the caller's lists in place.
class Incremental {
public:
    struct Options {
        RansacPoseP3P::Options pose_p3p_opts;
        double track_error_threshold_factor = 10;      ///< tracks whose squared error is that many medians are dropped
        double new_track_error_threshold = 0.01;       ///< farthest that a new track may lie from its features
        double min_triangulation_angle = M_PI / 180;
        bool ba_fixed_intrinsics = true;               ///< keep focal lengths and distortion
        bool verbose_output = false;
        bool verbose_ba = false;
    };

    explicit Incremental(const Options& options) : options_(options) {}

    /// The lists stay with the caller; `survey_points` may be empty. Throws std::invalid_argument for fewer than two
    /// placed views.
    void initialize(ViewportList* viewports, TrackList* tracks, std::vector<SurveyPoint>* survey_points);

    /// Views without a place that see enough tracks with one, best first.
    void find_next_views(std::vector<int>* next_views) const;
    /// Places a view by the tracks that it sees. False when they don't agree; then nothing changes.
    bool reconstruct_next_view(int view_id);
    /// Places tracks that at least `min_num_views` placed views see.
    void triangulate_new_tracks(int min_num_views);
    /// Gives views back what was taken for an error when they got their place, where it now fits.
    void restore_tracks_for_views();
    void bundle_adjustment_full(const Job& job = {});
    void bundle_adjustment_single_cam(int view_id);
    void invalidate_large_error_tracks();

    /// Moves the cameras' mean to the origin and makes their widest spread 10 units.
    void normalize_scene();
    /// Makes everything that many times larger.
    void scale_scene(double factor);
    /// Turns everything about the origin, then moves it.
    void move_scene(const Eigen::Matrix3d& turn, const Eigen::Vector3d& move);
    /// Whether surveyed points give the reconstruction its place and size.
    bool is_survey_aligned() const { return survey_aligned_; }

    std::shared_ptr<zol::Bundle> create_bundle() const;

private:
    void bundle_adjustment_intern(int single_camera, const Job& job);
    void align_to_survey();
    void reconstruct_survey_points() const;

    Options options_;
    ViewportList* viewports_ = nullptr;
    TrackList* tracks_ = nullptr;
    std::vector<SurveyPoint>* survey_points_ = nullptr;
    bool survey_aligned_ = false;
};

/// Takes a lens's radial distortion out of an image position.
Eigen::Vector2f undistort_position(const Eigen::Vector2f& position, const std::array<float, 2>& distortion, double focal_length);

/// The similarity that brings `from` closest to `to`: to = scale · rotation · from + translation. False when the
/// points don't fix one; the results then stay as they were. Throws std::invalid_argument for fewer than three.
bool similarity_from_points(const std::vector<Eigen::Vector3d>& from, const std::vector<Eigen::Vector3d>& to,
                            Eigen::Matrix3d* rotation, double* scale, Eigen::Vector3d* translation);

}
