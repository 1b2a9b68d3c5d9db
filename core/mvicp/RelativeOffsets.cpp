/*
 * Turns measured offsets between frames into one place per camera. The list at index i holds
 * offsets from frame i to earlier frames, each meaning place of the earlier frame minus place of
 * frame i. A first guess follows the best offset of each frame and joins separate chains. The
 * solver then refines that guess against all offsets together, and the result replaces the
 * translation in each pose. Grouping works apart from this, on the same lists, and looks only at
 * which frames are linked.
 */
#include "core/mvicp/RelativeOffsets.h"

#include "core/base/Log.h"

#include <algorithm>
#include <ceres/ceres.h>
#include <cmath>
#include <numeric>

namespace mvicp {
namespace {
// The loss scale is a length in metres: an offset missed by much more than 2 mm pulls less and
// less, so a wrong match can't bend the whole path.
constexpr double similarityWeight = double(0.04f), lossScale = double(0.002f), leastWeight = 0.001;

/// The second place should lie `wanted` from the first.
struct RelativeTranslationError {
    Eigen::Vector3d wanted;

    template <class T>
    bool operator()(const T* first, const T* second, T* residual) const {
        for (int i = 0; i < 3; ++i) residual[i] = second[i] - first[i] - wanted[i];
        return true;
    }
    // The numbers are three residuals and two places of three coordinates. The cost function owns
    // the error object, and the problem it is added to owns the cost function.
    static ceres::CostFunction* cost(const Eigen::Vector3d& wanted) {
        return new ceres::AutoDiffCostFunction<RelativeTranslationError, 3, 3, 3>(new RelativeTranslationError{wanted});
    }
};
}

// Each offset must point to an earlier frame, because that frame's place and chain are read as
// already settled here.
std::vector<Eigen::Vector3d> chainOffsets(const RelativeOffsets& offsets) {
    std::vector<Eigen::Vector3d> places(offsets.size(), Eigen::Vector3d::Zero());
    std::vector<size_t> chain(offsets.size());   // each frame's, by its first frame
    std::iota(chain.begin(), chain.end(), 0);
    for (size_t i = 1; i < places.size(); ++i) {
        const auto best = std::max_element(offsets[i].begin(), offsets[i].end(), [](const auto& a, const auto& b) { return a.score < b.score; });
        // The offset leads from this frame back to the earlier one, hence the minus. A frame
        // without offsets keeps its own chain number and repeats the last step: after 0.2 and 0.3
        // it is put at 0.4. Frame 1 has no step to repeat and stays at zero.
        if (best != offsets[i].end()) places[i] = places[size_t(best->earlier)] - best->offset, chain[i] = chain[size_t(best->earlier)];
        else if (i > 1) places[i] = 2 * places[i - 1] - places[i - 2];
    }

    // A chain that began anew after a gap may meet an earlier one further on: it belongs where the best such offset puts it.
    std::vector<std::pair<size_t, const RelativeOffset*>> meetings;
    for (size_t i = 0; i < offsets.size(); ++i)
        for (const RelativeOffset& offset : offsets[i])
            if (chain[i] != chain[size_t(offset.earlier)]) meetings.push_back({i, &offset});
    // The best meeting decides first where a chain goes. Weaker ones between the same two chains
    // then find them already joined and are skipped.
    std::stable_sort(meetings.begin(), meetings.end(), [](const auto& a, const auto& b) { return a.second->score > b.second->score; });
    for (const auto& [later, offset] : meetings) {
        // The labels are read anew for each meeting, since earlier joins change them. The chain
        // with the lower number stays, so the one that holds frame 0 doesn't move.
        const size_t one = chain[later], other = chain[size_t(offset->earlier)], moved = std::max(one, other), kept = std::min(one, other);
        if (one == other) continue;
        // With the earlier frame at 1.0, an offset of -0.5 and the later frame at 1.2, the later
        // one belongs at 1.5. Its chain moves by 0.3, or the other chain by -0.3.
        const Eigen::Vector3d shift = (places[size_t(offset->earlier)] - offset->offset - places[later]) * (moved == one ? 1 : -1);
        for (size_t i = 0; i < places.size(); ++i)
            if (chain[i] == moved) places[i] += shift, chain[i] = kept;
    }
    return places;
}

std::vector<Eigen::Vector3d> solve_similarity_offsets(const RelativeOffsets& offsets, const std::vector<Eigen::Vector3d>& start) {
    std::vector<Eigen::Vector3d> places = start;
    if (places.size() < 2) return places;
    ceres::Problem problem;
    // The steps of the start tie each frame to its neighbour, so a frame without offsets still has
    // a place to go to. The problem keeps pointers into `places`, which must not be resized before
    // the solver is done.
    for (size_t i = 1; i < places.size(); ++i) {
        problem.AddResidualBlock(RelativeTranslationError::cost(start[i] - start[i - 1]), new ceres::ScaledLoss(nullptr, similarityWeight, ceres::TAKE_OWNERSHIP),
                                 places[i - 1].data(), places[i].data());
        for (const RelativeOffset& offset : offsets[i]) {
            // The fourth power favours sure matches: a score of 0.5 weighs 0.0625, while 0.1 would
            // give 0.0001 and is raised to 0.001.
            const double weight = std::max(std::pow(double(offset.score), 4), leastWeight);
            problem.AddResidualBlock(RelativeTranslationError::cost(offset.offset), new ceres::ScaledLoss(new ceres::CauchyLoss(lossScale), weight, ceres::TAKE_OWNERSHIP),
                                     places[i].data(), places[size_t(offset.earlier)].data());
        }
    }
    ceres::Solver::Options options;
    options.linear_solver_type = ceres::SPARSE_NORMAL_CHOLESKY;
    options.logging_type = ceres::SILENT;
    ceres::Solver::Summary summary;
    ceres::Solve(options, &problem, &summary);
    logLine("Final report: " + summary.BriefReport());
    for (size_t i = 0; i < places.size(); ++i)
        logFormat(" Image %3zu   old:  %5.2f %5.2f %5.2f   new:  %5.2f %5.2f %5.2f    diff:  %6.3f", i, start[i].x(), start[i].y(), start[i].z(), places[i].x(), places[i].y(),
                  places[i].z(), (places[i] - start[i]).norm());
    logFormat("  total translation:  %6.3f m", (places.back() - places.front()).norm());
    return places;
}

std::vector<uint8_t> largestGroup(const RelativeOffsets& offsets) {
    std::vector<size_t> group(offsets.size());   // each frame's group, by its earliest frame
    std::iota(group.begin(), group.end(), 0);
    for (size_t i = 0; i < offsets.size(); ++i)
        for (const RelativeOffset& offset : offsets[i]) {
            // Both labels are copied before the replacement, which overwrites the entries they
            // come from. The lower label wins, so a group keeps the number of its earliest frame.
            const size_t a = group[i], b = group[size_t(offset.earlier)];
            std::replace(group.begin(), group.end(), std::max(a, b), std::min(a, b));
        }
    std::vector<size_t> sizes(group.size());
    for (const size_t one : group) ++sizes[one];
    // Among groups of equal size the one with the earliest frame wins. Labels 0, 0, 2, 2, 2 give
    // sizes 2, 0, 3, 0, 0, and frames 2 to 4 are marked.
    const size_t largest = size_t(std::max_element(sizes.begin(), sizes.end()) - sizes.begin());
    std::vector<uint8_t> joined;
    for (const size_t one : group) joined.push_back(one == largest);
    return joined;
}

// Needs an entry in `offsets` for each frame, even if it is empty.
std::vector<FrameData> optimize_rel_offsets(const std::vector<FrameData>& frames, const RelativeOffsets& offsets) {
    const auto places = solve_similarity_offsets(offsets, chainOffsets(offsets));
    std::vector<FrameData> placed = frames;
    for (size_t i = 0; i < placed.size(); ++i) {
        Eigen::Matrix4f pose = placed[i].camera.imagePose;
        pose.topRightCorner<3, 1>() = places[i].cast<float>();
        placed[i].camera.setImagePose(pose);
    }
    return placed;
}

}
