#pragma once

#include "core/base/Job.h"
#include "core/sfm/Homography.h"
#include "core/sfm/Viewport.h"

#include <string>
#include <vector>

namespace sfm {

/// Finds the two views with which a reconstruction begins, and places them.
class InitialPair {
public:
    struct Options {
        RansacHomography::Options homography_opts;
        float max_homography_inliers = 0.98f;      ///< share of the matches that one plane may explain
        int min_num_matches = 50;
        double min_triangulation_angle = 4 * M_PI / 180;
        bool verbose_output = false;
    };
    struct Result {
        int view_1_id = -1, view_2_id = -1;        ///< the first is the smaller
        CameraPose view_1_pose, view_2_pose;       ///< the first view is the origin, one unit from the second
    };

    /// Views need their focal lengths; the tracks must stay as they are.
    InitialPair(const Options& options, const ViewportList& viewports, const TrackList& tracks) : options_(options), viewports_(viewports), tracks_(tracks) {}

    /// The pairs with many matches, at a good angle, and not on one plane: at most so many, the best first. Works on all cores.
    std::vector<Result> compute_pairs(size_t most, const Job& job = {}) const;
    /// The given pair, in either order. Throws std::runtime_error when it can't be placed.
    Result compute_pair_for_views(int view_a, int view_b) const;

private:
    struct PairCandidate {
        int view_1_id, view_2_id;
        std::vector<Correspondence2D2D> matches;
    };

    std::vector<PairCandidate> collect_candidates() const;
    bool estimate_pair_pose(const PairCandidate& candidate, CameraPose* pose_1, CameraPose* pose_2) const;
    static double median_pair_angle(const PairCandidate& candidate, const CameraPose& pose_1, const CameraPose& pose_2);
    /// The score of a candidate, 0 for one that won't do or can't reach `least`, and what the log says of it.
    float examine(const PairCandidate& candidate, float least, std::string* line) const;

    Options options_;
    const ViewportList& viewports_;
    const TrackList& tracks_;
};

}
