#include "core/mvicp/Jumps.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/base/PixelsMat.h"
#include "core/geometry/PoseFiles.h"
#include "core/mvicp/JointAlignment.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <opencv2/features2d.hpp>
#include <optional>
#include <random>

namespace {
constexpr double leastJump = 0.1, agreeing = 0.03;   // metres
constexpr size_t fewestAgreeing = 12, fewestVisible = 100;
constexpr int tries = 300;
constexpr double surelyFitting = 0.85;               // share of the points
constexpr size_t fewestAgainst = 20;                 // more points speak against a jump than against the step that closes it
constexpr float lying = 0.03f;                       // metres
constexpr float sameGrey = 20;                       // of 255

/// Keypoints of one photograph that have a place in space.
struct Spots {
    Eigen::Matrix3Xd points;
    cv::Mat descriptors;
};

Spots spotsOf(const FitView& view) {
    Spots spots;
    if (view.empty()) return spots;
    std::vector<cv::KeyPoint> found;
    cv::Mat all;
    Pixels8 photograph = view.photograph;
    cv::AKAZE::create(cv::AKAZE::DESCRIPTOR_MLDB, 0, 3, 0.0005f)->detectAndCompute(matOf(photograph), cv::noArray(), found, all);
    std::vector<Eigen::Vector3d> points;
    const Eigen::Matrix3f placeFromGrey = view.lens * view.greyLens.inverse();
    for (size_t i = 0; i < found.size(); ++i) {
        const Eigen::Vector3f place = placeFromGrey * Eigen::Vector3f(found[i].pt.x, found[i].pt.y, 1);
        const int x = int(place.x() + 0.5f), y = int(place.y() + 0.5f);
        if (x < 0 || y < 0 || x >= view.width || y >= view.height) continue;
        const FitView::Place& under = view.places[size_t(y) * size_t(view.width) + size_t(x)];
        if (under.normal.isZero(0)) continue;
        points.push_back(under.point.cast<double>());
        spots.descriptors.push_back(all.row(int(i)));
    }
    spots.points.resize(3, Eigen::Index(points.size()));
    for (size_t i = 0; i < points.size(); ++i) spots.points.col(Eigen::Index(i)) = points[i];
    return spots;
}

/// The motion that most of the spots agree on: second from first.
std::optional<Eigen::Matrix4d> stepBetween(const Spots& first, const Spots& second) {
    if (first.points.cols() < 2 || second.points.cols() < 2) return {};
    std::vector<std::vector<cv::DMatch>> nearest;
    cv::BFMatcher(cv::NORM_HAMMING).knnMatch(first.descriptors, second.descriptors, nearest, 2);
    std::erase_if(nearest, [](auto& two) { return two.size() < 2 || two[0].distance > 0.8f * two[1].distance; });
    const Eigen::Index count = Eigen::Index(nearest.size());
    if (nearest.size() < fewestAgreeing) return {};
    Eigen::Matrix3Xd from(3, count), to(3, count);
    for (Eigen::Index i = 0; i < count; ++i) {
        const cv::DMatch& match = nearest[size_t(i)][0];
        from.col(i) = first.points.col(match.queryIdx), to.col(i) = second.points.col(match.trainIdx);
    }

    std::mt19937 random;
    std::vector<Eigen::Index> best;
    auto agreeingWith = [&](const Eigen::Matrix4d& step) {
        const Eigen::RowVectorXd off = (Eigen::Affine3d(step) * from - to).colwise().norm();
        std::vector<Eigen::Index> close;
        for (Eigen::Index i = 0; i < count; ++i)
            if (off[i] < agreeing) close.push_back(i);
        return close;
    };
    auto fitTo = [&](const std::vector<Eigen::Index>& some) { return Find3DAffineTransform(from(Eigen::all, some), to(Eigen::all, some), false); };
    for (int round = 0; round < tries; ++round) {
        std::vector<Eigen::Index> three(3);
        for (Eigen::Index& one : three) one = Eigen::Index(random() % nearest.size());
        if (auto close = agreeingWith(fitTo(three)); close.size() > best.size()) best = std::move(close);
    }
    if (best.size() < fewestAgreeing) return {};
    return fitTo(best);
}

/// What both see that lies on each other and looks the same.
struct Agreement {
    size_t points = 0, visible = 0;   ///< the latter: what each could see of the other
    double share = 0;

    size_t against() const { return visible - points; }
    bool fits() const { return visible >= fewestVisible && share > surelyFitting; }
    /// Far less speaks against it. Before a bare wall most agrees anyway, also a step that is off.
    bool refutes(const Agreement& other) const { return fits() && 3 * against() + fewestAgainst < other.against(); }
    bool beats(const Agreement& other) const { return refutes(other) || (fits() && 2 * other.points < points); }
};

Agreement agreement(const FitView& first, const FitView& second, const Eigen::Matrix4d& secondFromFirst) {
    const SharedPoints points = sharedPoints(first, second, secondFromFirst.cast<float>(), {5, 0}, lying);
    Agreement found;
    for (const float difference : greyDifferences(first, second, points)) found.points += std::abs(difference) < sameGrey;
    found.visible = points.shown - points.hidden;
    if (found.visible) found.share = double(found.points) / double(found.visible);
    return found;
}

/// By the depth alone: from another place a real surface often looks different.
bool contradict(const FitView& first, const FitView& second, const Eigen::Matrix4d& secondFromFirst) {
    auto denies = [](const FitView& one, const FitView& other, const Eigen::Matrix4d& step) {
        const SharedPoints points = sharedPoints(one, other, step.cast<float>(), {5, 0}, lying);
        const size_t visible = points.shown - points.hidden;
        return visible >= fewestVisible && 2 * points.size() < visible;
    };
    return denies(first, second, secondFromFirst) || denies(second, first, secondFromFirst.inverse());
}

/// Where the camera leaps after photograph `i`: that step at the pace of the walk before and after it, second from first.
std::optional<Eigen::Matrix4d> stepAtWalkingPace(const Poses& poses, size_t i) {
    if (poses.size() < 3) return {};
    auto stride = [&](size_t from) -> Eigen::Vector4d { return (poses[from + 1] - poses[from]).col(3); };
    const size_t earlier = i > 0 ? i - 1 : i + 1, later = i + 2 < poses.size() ? i + 1 : i - 1;
    const Eigen::Vector4d leap = stride(i) - (stride(earlier) + stride(later)) / 2;
    if (leap.norm() < leastJump) return {};
    Eigen::Matrix4d second = poses[i + 1];
    second.col(3) -= leap;
    return second.inverse() * poses[i];
}

/// Where the surfaces and photographs of both lie on each other, a few centimetres from `secondFromFirst`.
Eigen::Matrix4d settled(const FitView& first, const FitView& second, const Eigen::Matrix4d& secondFromFirst) {
    std::vector<FitView> views{first, second};
    const Poses poses = alignJointly(views, {{0, 1}}, {secondFromFirst, Eigen::Matrix4d::Identity()}, {{.after = 1}}).poses;
    return poses[1].inverse() * poses[0];
}
}

std::optional<size_t> openJump(const std::vector<FitView>& views, const Poses& poses) {
    for (size_t i = 0; i + 1 < poses.size(); ++i) {
        const auto paced = stepAtWalkingPace(poses, i);
        if (!paced) continue;
        const FitView &first = views[i], &second = views[i + 1];
        const Eigen::Matrix4d recorded = poses[i + 1].inverse() * poses[i];
        if (contradict(first, second, recorded)) return i + 1;
        const Eigen::Matrix4d found = settled(first, second, *paced);
        if ((found - recorded).col(3).norm() < leastJump) continue;   // the camera did leap
        if (agreement(first, second, found).beats(agreement(first, second, recorded))) return i + 1;
    }
    return {};
}

Poses withoutJumps(const std::vector<FitView>& views, Poses poses, const Job& job) {
    if (poses.size() < 2) return poses;
    std::vector<Spots> spots(views.size());
    parallelFor(views.size(), [&](size_t i) { if (!job.cancelled()) spots[i] = spotsOf(views[i]); });
    struct Jump {
        bool differs = false, taken = false;
        Eigen::Matrix4d step;   ///< first from second
    };
    std::vector<Jump> jumps(views.size() - 1);
    parallelFor(jumps.size(), [&](size_t i) {
        if (job.cancelled()) return;
        const Eigen::Matrix4d recorded = poses[i + 1].inverse() * poses[i];
        const Eigen::Vector4d middle = spots[i].points.cols() ? Eigen::Vector4d(spots[i].points.rowwise().mean().homogeneous()) : Eigen::Vector4d::UnitW();
        auto differs = [&](const std::optional<Eigen::Matrix4d>& step) { return step && ((*step - recorded) * middle).norm() >= leastJump; };
        const auto matched = stepBetween(spots[i], spots[i + 1]);
        jumps[i].differs = differs(matched);
        if (matched && !jumps[i].differs) return;
        // Bare walls have too few spots, and repeated ones match at wrong places.
        for (const auto& step : {matched, stepAtWalkingPace(poses, i)}) {
            if (jumps[i].taken || !differs(step)) continue;
            const Eigen::Matrix4d found = settled(views[i], views[i + 1], *step);
            if (!differs(found)) continue;
            const Agreement before = agreement(views[i], views[i + 1], recorded), after = agreement(views[i], views[i + 1], found);
            logFormat("[poses] Photograph %zu shows a step that is off by %.2f m: %zu points agree (%.0f%%) instead of %zu (%.0f%%)", i + 1,
                      ((found - recorded) * middle).norm(), after.points, 100 * after.share, before.points, 100 * before.share);
            // A leap alone may be a pause in the recording.
            const bool isJump = step == matched || after.refutes(before) || contradict(views[i], views[i + 1], recorded);
            jumps[i].taken = isJump && after.beats(before), jumps[i].step = found.inverse();
        }
    });
    const auto differing = std::count_if(jumps.begin(), jumps.end(), [](const Jump& jump) { return jump.differs; });
    if (10 * size_t(differing) > jumps.size()) return poses;
    for (size_t i = 0; i < jumps.size(); ++i) {
        if (!jumps[i].taken) continue;
        const Eigen::Matrix4d correction = poses[i] * jumps[i].step * poses[i + 1].inverse();
        logFormat("[poses] The sensor lost its way after photograph %zu", i);
        for (size_t later = i + 1; later < poses.size(); ++later) poses[later] = correction * poses[later];
    }
    return poses;
}
