#include "core/geometry/PoseCorrections.h"

#include "core/geometry/PoseFiles.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

static constexpr float falsePose = 0.1f;   // metres, and radians, that no sensor loses between two photographs

/// The turn and move that bring the refined poses closest to the recorded ones, while up stays where the records have it.
static Eigen::Matrix4d recordedFromRefined(const RefinedPoses& refined, const std::vector<FrameData>& frames) {
    // Each camera counts with its place and three points a metre along its axes, so that even cameras on one line,
    // or all in one place, fix the turn.
    const auto count = std::count_if(refined.begin(), refined.end(), [](auto& pose) { return bool(pose); });
    Eigen::Matrix3Xd from(3, 4 * count), to(3, 4 * count);
    Eigen::Index column = 0;
    Eigen::Vector3d up(0, 0, 0);   // of the records, among the refined poses
    auto points = [](const Eigen::Matrix4f& pose) {
        Eigen::Matrix<double, 3, 4> points = pose.topRows<3>().cast<double>();
        points.leftCols<3>().colwise() += points.col(3).eval();
        return points;
    };
    for (size_t i = 0; i < refined.size(); ++i) {
        if (!refined[i]) continue;
        from.middleCols<4>(column) = points(*refined[i]);
        to.middleCols<4>(column) = points(frames[i].camera.imagePose);
        column += 4;
        up += (refined[i]->topLeftCorner<3, 3>() * frames[i].camera.imagePose.block<1, 3>(1, 0).transpose()).cast<double>();
    }
    const Eigen::Affine3d closest(Find3DAffineTransform(std::move(from), to, false));
    if (!(up.norm() > 0)) return closest.matrix();
    // The sensor knows where up is also when it has lost its place: places that a jump set apart must not tip the scan.
    const Eigen::Translation3d middle(Eigen::Vector3d(to.rowwise().mean()));
    const auto level = Eigen::Quaterniond::FromTwoVectors(closest.linear() * up, Eigen::Vector3d::UnitY());
    return (middle * level * middle.inverse() * closest).matrix();
}

static void transform(const Eigen::Matrix4d& fit, RefinedPoses& refined) {
    for (auto& pose : refined)
        if (pose) *pose = (fit * pose->cast<double>()).cast<float>();
}

void fitToRecorded(RefinedPoses& refined, const std::vector<FrameData>& frames) { transform(recordedFromRefined(refined, frames), refined); }

double relativeSize(const std::vector<Eigen::Vector3d>& from, const std::vector<Eigen::Vector3d>& to, std::vector<uint8_t>* agreeing) {
    const size_t count = from.size();
    if (count < 3) return 0;
    struct Fit {
        double size = 0, median = INFINITY;
        std::vector<double> distances;
    };
    auto fitTo = [&](const std::vector<size_t>& some) {
        Eigen::Matrix3Xd source(3, some.size()), target(3, some.size());
        for (size_t i = 0; i < some.size(); ++i) source.col(Eigen::Index(i)) = from[some[i]], target.col(Eigen::Index(i)) = to[some[i]];
        Fit fit;
        if (!((source.colwise() - source.col(0)).norm() > 0 && (target.colwise() - target.col(0)).norm() > 0)) return fit;
        const Eigen::Matrix4d similarity = Eigen::umeyama(source, target);
        if (!similarity.allFinite()) return fit;
        fit.size = similarity.col(0).norm();
        for (size_t i = 0; i < count; ++i) fit.distances.push_back(((similarity * from[i].homogeneous()).head<3>() - to[i]).norm());
        std::vector<double> sorted = fit.distances;
        std::nth_element(sorted.begin(), sorted.begin() + long((count - 1) / 2), sorted.end());
        fit.median = sorted[(count - 1) / 2];   // half of them suffice
        return fit;
    };
    // A single false point can spoil a fit to all, but not every fit to three.
    Fit best;
    // Some lie close together, for where the sensor jumped no wide ones lie on one side.
    for (const size_t step : {count / 3, count / 8})
        for (size_t i = 0; step && i < count; ++i)
            if (Fit fit = fitTo({i, (i + step) % count, (i + 2 * step) % count}); fit.median < best.median) best = std::move(fit);
    std::vector<size_t> close;
    for (int round = 0; round < 10 && std::isfinite(best.median); ++round) {
        std::vector<size_t> next;
        for (size_t i = 0; i < count; ++i)
            if (best.distances[i] <= 4 * best.median + 1e-5 * (to[0] - to[count / 2]).norm()) next.push_back(i);
        if (next == close) break;
        close = std::move(next);
        best = fitTo(close);
    }
    if (agreeing) {
        agreeing->assign(count, 0);
        for (const size_t i : close) (*agreeing)[i] = 1;
    }
    return std::isfinite(best.median) ? best.size : 0;
}

bool fitToRecordedPath(RefinedPoses& refined, const std::vector<FrameData>& frames) {
    std::vector<Eigen::Vector3d> from, to;
    std::vector<size_t> places;
    for (size_t i = 0; i < refined.size(); ++i) {
        if (!refined[i]) continue;
        from.push_back(refined[i]->topRightCorner<3, 1>().cast<double>()), to.push_back(frames[i].camera.position.cast<double>());
        places.push_back(i);
    }
    std::vector<uint8_t> agreeing;
    double size = relativeSize(from, to, &agreeing);
    if (!(size > 0)) return false;
    if (std::abs(size - 1) <= 0.02) size = 1;
    for (const size_t i : places) refined[i]->topRightCorner<3, 1>() *= float(size);
    RefinedPoses trusted = refined;
    for (size_t i = 0; i < places.size(); ++i)
        if (!agreeing[i]) trusted[places[i]].reset();
    transform(recordedFromRefined(trusted, frames), refined);
    return true;
}

namespace {
struct Correction {
    size_t frame;
    Eigen::Quaternionf turn;
    Eigen::Vector3f move;
};

std::vector<Correction> correctionsOf(const RefinedPoses& refined, const std::vector<FrameData>& frames) {
    std::vector<Correction> known;
    for (size_t i = 0; i < frames.size(); ++i) {
        if (!refined[i]) continue;
        const Eigen::Matrix4f& before = frames[i].camera.imagePose;
        const Eigen::Matrix3f turn = refined[i]->topLeftCorner<3, 3>() * before.topLeftCorner<3, 3>().transpose();
        known.push_back({i, Eigen::Quaternionf(turn).normalized(), (*refined[i] - before).topRightCorner<3, 1>()});
    }
    return known;
}
}

std::vector<size_t> contradictedPoses(const RefinedPoses& refined, const std::vector<FrameData>& frames) {
    const std::vector<Correction> known = correctionsOf(refined, frames);
    auto apart = [&](size_t a, size_t b) { return (known[a].move - known[b].move).norm() + known[a].turn.angularDistance(known[b].turn); };
    std::vector<size_t> alone;
    for (size_t k = 1; k + 1 < known.size(); ++k)
        if (std::min(apart(k - 1, k), apart(k, k + 1)) > falsePose + 3 * apart(k - 1, k + 1)) alone.push_back(known[k].frame);
    return alone;
}

void applyRefinedPoses(const RefinedPoses& refined, std::vector<FrameData>& frames) {
    std::vector<Correction> known = correctionsOf(refined, frames);
    for (const size_t frame : contradictedPoses(refined, frames)) std::erase_if(known, [&](const Correction& correction) { return correction.frame == frame; });
    if (known.empty()) return;

    std::vector<Eigen::Vector3f> recorded;
    for (const FrameData& frame : frames) recorded.push_back(frame.camera.position);
    /// The frame from which on the sensor was off, when it lost its way at once: the corrections take that step back.
    auto jumpBetween = [&](const Correction& before, const Correction& after) -> std::optional<size_t> {
        const Eigen::Vector3f jump = after.move - before.move;
        if (jump.norm() < falsePose) return {};
        auto step = [&](size_t i) -> Eigen::Vector3f { return recorded[i] - recorded[i - 1]; };
        for (size_t i = before.frame + 1; i <= after.frame; ++i) {
            const Eigen::Vector3f earlier = step(i > 1 ? i - 1 : i + 1), later = step(i + 1 < recorded.size() ? i + 1 : i - 1);
            const Eigen::Vector3f leap = step(i) - (earlier + later) / 2;   // beside the camera's own way, however fast it walks
            if ((leap + jump).norm() < leap.norm() / 2) return i;
        }
        return {};
    };
    auto next = known.begin();   // the first correction at or behind the frame
    for (size_t i = 0; i < frames.size(); ++i) {
        if (next != known.end() && next->frame < i) ++next;
        if (refined[i]) {
            frames[i].camera.setImagePose(*refined[i]);
            continue;
        }
        const Correction& after = next == known.end() ? known.back() : *next;
        const Correction& before = next == known.begin() ? after : *std::prev(next);
        float part = 0;
        if (before.frame != after.frame) {
            const double start = frames[before.frame].time, end = frames[after.frame].time, now = frames[i].time;
            const bool inOrder = start < end && start <= now && now <= end;   // not where a scan was extended, on another clock
            part = inOrder ? float((now - start) / (end - start)) : float(i - before.frame) / float(after.frame - before.frame);
            if (const auto jump = jumpBetween(before, after)) part = i < *jump ? 0 : 1;
        }
        Eigen::Matrix4f pose = frames[i].camera.imagePose;
        pose.topLeftCorner<3, 3>() = before.turn.slerp(part, after.turn).toRotationMatrix() * pose.topLeftCorner<3, 3>();
        pose.topRightCorner<3, 1>() += (1 - part) * before.move + part * after.move;
        frames[i].camera.setImagePose(pose);
    }
}
