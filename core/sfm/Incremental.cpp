/*
 * Grows a reconstruction one camera at a time from viewports and tracks that the caller owns.
 * After initialize, tracks seen by placed cameras are triangulated, the views that see the most
 * placed tracks are proposed, and each is posed from its 2D-3D matches. Bundle adjustment refines
 * the whole, and tracks with large errors are invalidated. Tracks and viewports point at each
 * other, through a track's features and a viewport's track_ids, so each change to one side must be
 * made on the other. Validity of poses and tracks decides what takes part in each step.
 */
#include "core/sfm/Incremental.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/sfm/BundleAdjustment.h"
#include "core/sfm/Triangulate.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <chrono>
#include <cmath>
#include <iterator>
#include <stdexcept>

namespace sfm {

namespace {
// leastTracks decides which views are proposed at all; leastInliers is asked of the matches before
// RANSAC and of the inliers after it.
constexpr size_t leastTracks = 7, leastInliers = 10;   // fewer place a camera anywhere

/// Where the view sees a point, with the lens's distortion.
Eigen::Vector2f projected(const Viewport& viewport, const Eigen::Vector3f& point) {
    const Eigen::Vector2d u = (viewport.pose.R * point.cast<double>() + viewport.pose.t).hnormalized();
    const double rr = u.squaredNorm();
    // With focal length 1, distortion (-0.1, 0) and u = (0.5, 0), rr is 0.25, the factor 0.975 and
    // the result (0.4875, 0). It compares directly with the stored positions, which still contain
    // the distortion.
    return (viewport.pose.focal_length() * (1 + rr * (double(viewport.radial_distortion[0]) + double(viewport.radial_distortion[1]) * rr)) * u).cast<float>();
}
}

// Keeps the bare pointers, so all three objects must outlive their use here. At least two views
// must already have a pose, since triangulation needs two. Invalidating every track discards
// earlier positions, and triangulate_new_tracks then starts from nothing.
void Incremental::initialize(ViewportList* viewports, TrackList* tracks, std::vector<SurveyPoint>* survey_points) {
    viewports_ = viewports, tracks_ = tracks, survey_points_ = survey_points;
    if (viewports->empty()) throw std::invalid_argument("No viewports given");
    if (std::count_if(viewports->begin(), viewports->end(), [](const Viewport& viewport) { return viewport.pose.is_valid(); }) < 2)
        throw std::invalid_argument("Two or more valid cameras required");
    for (Track& track : *tracks) track.mark_invalid();
}

// Counts, for each view without a pose, how many placed tracks it sees. Views that have a pose
// stay at 0 and drop out at the final threshold.
void Incremental::find_next_views(std::vector<int>* next_views) const {
    std::vector<std::pair<size_t, int>> seen;
    for (size_t i = 0; i < viewports_->size(); ++i) seen.emplace_back(0, int(i));
    for (const Track& track : *tracks_) {
        if (!track.is_valid()) continue;
        for (const FeatureReference& feature : track.features)
            if (!(*viewports_)[size_t(feature.view_id)].pose.is_valid()) ++seen[size_t(feature.view_id)].first;
    }
    // Sorting through reverse iterators puts the highest count first; among equal counts the
    // higher view number leads.
    std::sort(seen.rbegin(), seen.rend());
    next_views->clear();
    for (const auto& [count, view] : seen)
        if (count >= leastTracks) next_views->push_back(view);
}

// Poses the view from the placed tracks it sees, using its given focal length. On false nothing
// has changed, so the view can be tried again when more tracks are placed. On success the outliers
// are taken off their tracks before the pose is stored.
bool Incremental::reconstruct_next_view(int view_id) {
    Viewport& viewport = viewports_->at(size_t(view_id));
    std::vector<Correspondence2D3D> matches;
    std::vector<int> features;
    for (size_t i = 0; i < viewport.track_ids.size(); ++i) {
        const int id = viewport.track_ids[i];
        if (id < 0 || !(*tracks_)[size_t(id)].is_valid()) continue;
        matches.push_back({(*tracks_)[size_t(id)].pos.cast<double>(), viewport.features.positions[i].cast<double>()});
        // Remembers which feature each match came from, because features without a placed track
        // are skipped and the two indices drift apart.
        features.push_back(int(i));
    }
    if (options_.verbose_output) logFormat("Collected %zu 2D-3D correspondences.", matches.size());
    if (matches.size() < leastInliers) return false;

    CameraPose pose;
    pose.set_focal_length(double(viewport.focal_length));
    const auto start = std::chrono::steady_clock::now();
    const RansacPoseP3P::Result found = RansacPoseP3P(options_.pose_p3p_opts).estimate(matches, pose.K, uint32_t(view_id));
    const size_t inliers = found.inliers.size(), percent = 100 * inliers / matches.size();
    // At least a third must agree, and no fewer than leastInliers. Of 40 matches, 13 inliers fail,
    // as 39 < 40, and 14 pass.
    if (3 * inliers < matches.size() || inliers < leastInliers) {
        if (options_.verbose_output) logFormat("Only %zu 2D-3D correspondences inliers (%zu%%). Skipping view.", inliers, percent);
        return false;
    }
    if (options_.verbose_output)
        logFormat("Selected %zu 2D-3D correspondences inliers (%zu%%), took %lldms.", inliers, percent,
                  static_cast<long long>(std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count()));

    // Walks matches and inliers side by side, which only works while the inliers are ascending.
    auto inlier = found.inliers.begin();
    for (size_t i = 0; i < matches.size(); ++i) {
        if (inlier != found.inliers.end() && *inlier == int(i)) {
            ++inlier;
            continue;
        }
        // A reference into track_ids, so the track and the backup must be served before -1
        // overwrites it. The backup lets restore_tracks_for_views join the two again once the
        // poses are better.
        int& id = viewport.track_ids[size_t(features[i])];
        (*tracks_)[size_t(id)].drop_view(view_id);
        viewport.backup_tracks.emplace(features[i], id);
        id = -1;
    }
    pose.R = found.pose.leftCols<3>(), pose.t = found.pose.col(3);
    viewport.pose = pose;
    if (options_.verbose_output) logFormat("Reconstructed camera %d with focal length %g", view_id, pose.focal_length());
    // Tried after each new camera until survey_aligned_ is set.
    if (survey_points_ && !survey_points_->empty() && !survey_aligned_) align_to_survey();
    return true;
}

// Places every track that has no position yet and is seen by enough posed views; valid tracks are
// left alone. Each pass covers only the tracks that the one before it appended: if 100 tracks
// yield 3 splits, the second pass looks at 100 to 102. It ends when a pass adds none.
void Incremental::triangulate_new_tracks(int min_num_views) {
    const Triangulate triangulator({options_.new_track_error_threshold, options_.min_triangulation_angle, min_num_views});
    struct Placed {
        bool succeeded = false;
        Eigen::Vector3f position;
        std::vector<FeatureReference> outliers;
        Triangulate::Statistics statistics;
    };
    Triangulate::Statistics statistics;
    const size_t before = tracks_->size();
    // What is split off a track becomes a track of its own, which the next pass places.
    for (size_t first = 0, last = before; first < last; first = last, last = tracks_->size()) {
        // The parallel part only reads tracks and viewports and writes to its own entry here.
        // Changes follow afterwards in one thread and in index order, so new tracks get the same
        // numbers however the threads ran, and no reader sees the vector grow.
        std::vector<Placed> placed(last - first);
        parallelFor(placed.size(), [&](size_t i) {
            const Track& track = (*tracks_)[first + i];
            if (track.is_valid()) return;
            std::vector<const CameraPose*> poses;
            std::vector<Eigen::Vector2f> positions;
            std::vector<FeatureReference> seen;
            for (const FeatureReference& feature : track.features) {
                const Viewport& viewport = (*viewports_)[size_t(feature.view_id)];
                if (!viewport.pose.is_valid()) continue;
                poses.push_back(&viewport.pose);
                // The lens's distortion is taken out first, because the triangulator gets only the
                // poses and not the distortion.
                positions.push_back(undistort_position(viewport.features.positions[size_t(feature.feature_id)], viewport.radial_distortion, double(viewport.focal_length)));
                seen.push_back(feature);
            }
            // Two views are the least that fix a point, even if the caller asks for fewer.
            if (int(poses.size()) < std::max(min_num_views, 2)) return;
            std::vector<size_t> outliers;
            placed[i].succeeded = triangulator.triangulate(poses, positions, &placed[i].position, &placed[i].statistics, &outliers);
            // Outliers are counted among the views with a pose, so `seen` is needed to get back to
            // the track's features.
            for (const size_t outlier : outliers) placed[i].outliers.push_back(seen[outlier]);
        }, 64);
        for (size_t i = 0; i < placed.size(); ++i) {
            statistics += placed[i].statistics;
            if (!placed[i].succeeded) continue;
            Track& track = (*tracks_)[first + i];
            track.pos = placed[i].position;
            if (placed[i].outliers.empty()) continue;
            Track rest;
            // Being invalid is what makes the next pass pick this track up.
            rest.mark_invalid();
            rest.color = track.color;
            rest.features = std::move(placed[i].outliers);
            // The features move to the index that the new track is about to get, which is the
            // current size, so this has to happen before the push_back. That call may move all
            // tracks, after which `track` must not be used.
            for (const FeatureReference& feature : rest.features) {
                track.drop_view(feature.view_id);
                (*viewports_)[size_t(feature.view_id)].track_ids[size_t(feature.feature_id)] = int(tracks_->size());
            }
            tracks_->push_back(std::move(rest));
        }
    }
    if (!options_.verbose_output) return;
    Triangulate::print_statistics(statistics);
    logFormat("  Splitted %zu new tracks.", tracks_->size() - before);
}

// Gives back features that reconstruct_next_view took away, where the track's present position now
// fits the view. Backup entries stay in place; once restored, a feature has a track again and is
// passed over the next time.
void Incremental::restore_tracks_for_views() {
    for (size_t view = 0; view < viewports_->size(); ++view) {
        Viewport& viewport = (*viewports_)[view];
        if (!viewport.pose.is_valid()) continue;
        for (const auto& [feature, id] : viewport.backup_tracks) {
            // A feature that has meanwhile joined a track keeps it, and a track without a position
            // can't be tested.
            if (id < 0 || viewport.track_ids[size_t(feature)] >= 0 || !(*tracks_)[size_t(id)].is_valid()) continue;
            Track& track = (*tracks_)[size_t(id)];
            const Eigen::Vector3d x = viewport.pose.R * track.pos.cast<double>() + viewport.pose.t;
            // A point behind the camera would still project to some place in the picture, so it
            // has to be ruled out before the division by depth.
            if (x.z() <= 0) continue;
            const Eigen::Vector2f seen = undistort_position(viewport.features.positions[size_t(feature)], viewport.radial_distortion, double(viewport.focal_length));
            if (((viewport.pose.K * x).hnormalized().cast<float>() - seen).norm() >= float(options_.new_track_error_threshold)) continue;
            viewport.track_ids[size_t(feature)] = id;
            track.features.push_back({int(view), feature});
        }
    }
}

void Incremental::bundle_adjustment_full(const Job& job) { bundle_adjustment_intern(-1, job); }

void Incremental::bundle_adjustment_single_cam(int view_id) {
    if (view_id < 0 || size_t(view_id) >= viewports_->size() || !(*viewports_)[size_t(view_id)].pose.is_valid()) throw std::invalid_argument("Invalid view ID");
    bundle_adjustment_intern(view_id, {});
}

// Copies the posed cameras, placed tracks and survey points into flat arrays, optimises those and
// writes the results back. A negative single_camera takes in all posed views. Otherwise only that
// view is refined and the tracks keep their positions.
void Incremental::bundle_adjustment_intern(int single_camera, const Job& job) {
    ba::BundleAdjustment::Options options;
    options.verbose = options_.verbose_ba;
    options.mode = single_camera >= 0 ? ba::BundleMode::Cameras : ba::BundleMode::CamerasAndPoints;
    options.fixed_intrinsics = options_.ba_fixed_intrinsics;

    std::vector<ba::Camera> cameras;
    // From view number to index in `cameras`, or -1 for views that take no part. observe drops the
    // sightings of those.
    std::vector<int> cameraOf(viewports_->size(), -1);
    for (size_t i = 0; i < viewports_->size(); ++i) {
        const Viewport& viewport = (*viewports_)[i];
        if (!viewport.pose.is_valid() || (single_camera >= 0 && single_camera != int(i))) continue;
        cameraOf[i] = int(cameras.size());
        cameras.push_back({viewport.pose.focal_length(), {double(viewport.radial_distortion[0]), double(viewport.radial_distortion[1])}, viewport.pose.t, viewport.pose.R});
    }
    std::vector<ba::Point> points;
    std::vector<ba::Observation> observations;
    auto observe = [&](int view, const Eigen::Vector2f& position) {
        // The observation belongs to the point pushed last, so each point must be pushed before
        // its observations.
        if (const int camera = cameraOf.at(size_t(view)); camera >= 0) observations.push_back({position.cast<double>(), camera, int(points.size()) - 1});
    };
    std::vector<int> seen;   // by the one camera: the others tell it nothing
    if (single_camera >= 0) {
        std::ranges::copy_if((*viewports_)[size_t(single_camera)].track_ids, std::back_inserter(seen), [](int id) { return id >= 0; });
        // Two features of the view can carry the same track, which would enter its point and all
        // its observations twice. Track numbers 5, 2, 5 become 2, 5.
        std::sort(seen.begin(), seen.end());
        seen.erase(std::unique(seen.begin(), seen.end()), seen.end());
    }
    for (size_t i = 0, count = single_camera >= 0 ? seen.size() : tracks_->size(); i < count; ++i) {
        const Track& track = (*tracks_)[single_camera >= 0 ? size_t(seen[i]) : i];
        if (!track.is_valid()) continue;
        points.push_back({track.pos.cast<double>(), false});
        for (const FeatureReference& feature : track.features) observe(feature.view_id, (*viewports_)[size_t(feature.view_id)].features.positions[size_t(feature.feature_id)]);
    }
    // Survey points go behind all tracks, so that the tracks' points at the front can be read back
    // in order.
    if (survey_aligned_)
        for (const SurveyPoint& point : *survey_points_) {
            points.push_back({point.pos.cast<double>(), true});
            for (const SurveyObservation& observation : point.observations) observe(observation.view_id, observation.pos);
        }

    ba::BundleAdjustment adjustment(options);
    // The arrays are handed over by address and read again after optimize, so they must stay alive
    // and in place until then.
    adjustment.set_cameras(&cameras);
    adjustment.set_points(&points);
    adjustment.set_observations(&observations);
    adjustment.optimize(job);
    adjustment.print_status();

    for (size_t i = 0; i < viewports_->size(); ++i) {
        if (cameraOf[i] < 0) continue;
        const ba::Camera& camera = cameras[size_t(cameraOf[i])];
        Viewport& viewport = (*viewports_)[i];
        if (options_.verbose_output && !options_.ba_fixed_intrinsics)
            logFormat("Camera %3zu, focal length: %.5f -> %.5f, distortion: %.5f %.5f", i, viewport.pose.focal_length(), camera.focal_length, camera.distortion[0], camera.distortion[1]);
        viewport.pose.t = camera.translation, viewport.pose.R = camera.rotation;
        viewport.pose.set_focal_length(camera.focal_length);
        viewport.radial_distortion = {float(camera.distortion[0]), float(camera.distortion[1])};
    }
    // In this mode `points` holds only the tracks of one view, so the walk over all tracks below
    // would give them the wrong positions.
    if (single_camera >= 0) return;
    // No index from track to point is kept. This walk matches because it visits the tracks in the
    // order in which they were pushed and skips the same invalid ones, so validity must not change
    // in between.
    auto point = points.begin();
    for (Track& track : *tracks_)
        if (track.is_valid()) track.pos = (point++)->pos.cast<float>();
}

// Drops tracks whose mean squared reprojection error is far above the median, so the limit adapts
// to the overall quality. For errors 1, 2, 3, 40 and a factor of 10, the middle one is 3, the
// limit 30, and only the last track goes.
void Incremental::invalidate_large_error_tracks() {
    std::vector<std::pair<double, size_t>> errors;
    for (size_t i = 0; i < tracks_->size(); ++i) {
        const Track& track = (*tracks_)[i];
        if (!track.is_valid()) continue;
        double sum = 0;
        int count = 0;
        for (const FeatureReference& feature : track.features) {
            const Viewport& viewport = (*viewports_)[size_t(feature.view_id)];
            if (!viewport.pose.is_valid()) continue;
            sum += double((projected(viewport, track.pos) - viewport.features.positions[size_t(feature.feature_id)]).squaredNorm());
            ++count;
        }
        errors.emplace_back(count ? sum / count : 0, i);
    }
    if (errors.size() < 2) return;
    const auto middle = errors.begin() + long(errors.size() / 2);
    // Puts the median in its place with nothing smaller behind it, which is cheaper than a full
    // sort. The loop looks only from there on, which is enough for factors of 1 or more.
    std::nth_element(errors.begin(), middle, errors.end());
    const double limit = middle->first * options_.track_error_threshold_factor;
    size_t deleted = 0;
    for (auto worse = middle; worse != errors.end(); ++worse)
        if (worse->first > limit) (*tracks_)[worse->second].mark_invalid(), ++deleted;
    // The errors are squares, hence the root, which shows the limit in the units of the positions.
    if (options_.verbose_output)
        logFormat("Deleted %zu of %zu tracks (%.2f%%) above a threshold of %g.", deleted, errors.size(), 100 * double(deleted) / double(errors.size()), std::sqrt(limit));
}

// Moves the mean of the camera centres to the origin and scales the longest side of their bounding
// box to 10. Centres that span 4 by 2 by 1 are scaled by 2.5. This leaves the survey's
// coordinates, so the alignment no longer holds.
void Incremental::normalize_scene() {
    survey_aligned_ = false;
    Eigen::AlignedBox3d spread;
    Eigen::Vector3d mean = Eigen::Vector3d::Zero();
    int count = 0;
    for (const Viewport& viewport : *viewports_)
        if (viewport.pose.is_valid()) spread.extend(viewport.pose.center()), mean += viewport.pose.center(), ++count;
    mean /= std::max(count, 1);
    move_scene(Eigen::Matrix3d::Identity(), -mean);
    // With one camera, or all in one place, the spread is zero and there is nothing to scale by.
    if (count && spread.sizes().maxCoeff() > 0) scale_scene(10 / spread.sizes().maxCoeff());
}

// Points and translations grow by the same factor, so each point's coordinates in a camera do too,
// and its projection stays where it was.
void Incremental::scale_scene(double factor) {
    for (Track& track : *tracks_)
        if (track.is_valid()) track.pos *= float(factor);
    for (Viewport& viewport : *viewports_)
        if (viewport.pose.is_valid()) viewport.pose.t *= factor;
}

void Incremental::move_scene(const Eigen::Matrix3d& turn, const Eigen::Vector3d& move) {
    for (Track& track : *tracks_)
        if (track.is_valid()) track.pos = (turn * track.pos.cast<double>() + move).cast<float>();
    for (Viewport& viewport : *viewports_) {
        if (!viewport.pose.is_valid()) continue;
        // The rotation changes first, because the translation below needs the new one. A point x
        // becomes turn · x + move, and the new pose takes that to the same camera coordinates as
        // before. This holds only if `turn` is a rotation, whose transpose is its inverse.
        viewport.pose.R = (viewport.pose.R * turn.transpose()).eval();
        viewport.pose.t -= viewport.pose.R * move;
    }
}

std::shared_ptr<zol::Bundle> Incremental::create_bundle() const {
    if (options_.verbose_output && survey_aligned_) reconstruct_survey_points();
    auto bundle = std::make_shared<zol::Bundle>();
    for (const Viewport& viewport : *viewports_) {
        // Views without a pose get a default entry too, so that the view numbers in the features'
        // refs still index the bundle's cameras. Invalid tracks are left out, so feature numbers
        // differ from track numbers.
        zol::CameraInfo& camera = bundle->cameras.emplace_back();
        if (!viewport.pose.is_valid()) {
            logLine(" ---- invalid pose!!!! ");
            continue;
        }
        camera.focal_length = float(viewport.pose.focal_length());
        camera.radial_distortion = {viewport.radial_distortion[0], viewport.radial_distortion[1]};
        camera.translation = viewport.pose.t.cast<float>();
        camera.rotation = viewport.pose.R.cast<float>();
    }
    for (const Track& track : *tracks_) {
        if (!track.is_valid()) continue;
        zol::Bundle::Feature3D& feature = bundle->features.emplace_back();
        feature.pos = track.pos;
        feature.color = Eigen::Vector3f(track.color[0], track.color[1], track.color[2]) / 255;
        feature.refs.reserve(track.features.size());
        for (const FeatureReference& seen : track.features)
            feature.refs.push_back({seen.view_id, seen.feature_id, (*viewports_)[size_t(seen.view_id)].features.positions[size_t(seen.feature_id)]});
    }
    return bundle;
}

// Inverts the distortion that `projected` applies. The polynomial has no handy inverse, so the
// undistorted squared radius is searched for by bisection, and the position is then scaled along
// its direction from the centre.
Eigen::Vector2f undistort_position(const Eigen::Vector2f& position, const std::array<float, 2>& distortion, double focal_length) {
    const double k1 = double(distortion[0]), k2 = double(distortion[1]);
    const double wanted = double(position.squaredNorm() / float(focal_length * focal_length));
    // Also returns for the centre itself, where the final division would be 0 / 0, and for NaN.
    if ((k1 == 0 && k2 == 0) || !(wanted > 0)) return position;
    auto distorted = [&](double rr) {   // squared radius
        const double factor = 1 + k1 * rr + k2 * rr * rr;
        return rr * factor * factor;
    };
    // Both bounds start at the distorted radius and move apart in steps of 5% until the answer
    // lies between them. If the first loop moves, high already maps above the target and the
    // second one does nothing. The limit of 200 steps lets high grow about 17000-fold.
    double low = wanted, high = wanted;
    while (distorted(low) > wanted) high = low, low /= 1.05;
    for (int step = 0; distorted(high) < wanted && step < 200; ++step) low = high, high *= 1.05;   // a lens that folds the picture has no answer
    double middle = (low + high) / 2;
    // Ends when no double lies between low and high, as the middle then rounds to one of them.
    while (middle != low && middle != high) {
        (distorted(middle) > wanted ? high : low) = middle;
        middle = (low + high) / 2;
    }
    // The root turns a ratio of squared radii into one of lengths. With focal length 1 and
    // distortion (0.1, 0), the position (1.1, 0) has a squared radius of 1.21; the search finds 1,
    // since 1 · 1.1² = 1.21, and the result is (1, 0).
    return position * float(std::sqrt(middle / wanted));
}

}
