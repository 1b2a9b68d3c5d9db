#include "core/geometry/PoseCorrections.h"

#include "core/geometry/PoseFiles.h"

#include <Eigen/Geometry>
#include <algorithm>

void fitToRecorded(RefinedPoses& refined, const std::vector<FrameData>& frames) {
    // Each camera counts with its place and three points a metre along its axes, so that even cameras on one line,
    // or all in one place, fix the turn.
    const auto count = std::count_if(refined.begin(), refined.end(), [](auto& pose) { return bool(pose); });
    Eigen::Matrix3Xd from(3, 4 * count), to(3, 4 * count);
    Eigen::Index column = 0;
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
    }
    const Eigen::Matrix4d fit = Find3DAffineTransform(std::move(from), std::move(to), false);
    for (auto& pose : refined)
        if (pose) *pose = (fit * pose->cast<double>()).cast<float>();
}

void applyRefinedPoses(const RefinedPoses& refined, std::vector<FrameData>& frames) {
    struct Correction {
        size_t frame;
        Eigen::Quaternionf turn;
        Eigen::Vector3f move;
    };
    std::vector<Correction> known;
    for (size_t i = 0; i < frames.size(); ++i) {
        if (!refined[i]) continue;
        const Eigen::Matrix4f& before = frames[i].camera.imagePose;
        const Eigen::Matrix3f turn = refined[i]->topLeftCorner<3, 3>() * before.topLeftCorner<3, 3>().transpose();
        known.push_back({i, Eigen::Quaternionf(turn).normalized(), (*refined[i] - before).topRightCorner<3, 1>()});
    }
    if (known.empty()) return;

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
        }
        Eigen::Matrix4f pose = frames[i].camera.imagePose;
        pose.topLeftCorner<3, 3>() = before.turn.slerp(part, after.turn).toRotationMatrix() * pose.topLeftCorner<3, 3>();
        pose.topRightCorner<3, 1>() += (1 - part) * before.move + part * after.move;
        frames[i].camera.setImagePose(pose);
    }
}
