#include "core/BundleAdjustment/OptimizePoses.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <ceres/ceres.h>
#include <ceres/rotation.h>

namespace {
constexpr double looseMatch = 0.01;   // metres at which a match begins to lose its say

/// A camera as the solver moves it: how far it is turned from its recorded pose (angle times axis, in the world's axes),
/// then its place.
using PoseVector = std::array<double, 6>;

/// Ends the solver with the job.
struct Listener final : ceres::IterationCallback {
    const Job& job;
    explicit Listener(const Job& job) : job(job) {}
    ceres::CallbackReturnType operator()(const ceres::IterationSummary&) override { return job.cancelled() ? ceres::SOLVER_ABORT : ceres::SOLVER_CONTINUE; }
};
}

namespace BundleAdjustment {
/// Two views of one spot: how far apart they put it. `ray0` and `ray1` lead from the cameras to it, as recorded.
struct UnprojectionError {
    Eigen::Vector3d ray0, ray1;

    template <class T>
    bool operator()(const T* pose0, const T* pose1, T* residual) const {
        T point0[3], point1[3];
        const T from0[] = {T(ray0.x()), T(ray0.y()), T(ray0.z())}, from1[] = {T(ray1.x()), T(ray1.y()), T(ray1.z())};
        ceres::AngleAxisRotatePoint(pose0, from0, point0);
        ceres::AngleAxisRotatePoint(pose1, from1, point1);
        for (int i = 0; i < 3; ++i) residual[i] = point0[i] + pose0[3 + i] - point1[i] - pose1[3 + i];
        return true;
    }
};

/// The step from one camera to the next, seen from the first, against the recorded one: metres and radians.
struct RelativePoseError {
    Eigen::Quaterniond turn0, turn1;   ///< recorded, world from camera
    Eigen::Vector3d step;              ///< recorded, in the first camera's axes

    template <class T>
    bool operator()(const T* pose0, const T* pose1, T* residual) const {
        using Quaternion = Eigen::Quaternion<T>;
        auto turned = [](const T* pose, const Eigen::Quaterniond& recorded) {
            T q[4];
            ceres::AngleAxisToQuaternion(pose, q);
            return Quaternion(Quaternion(q[0], q[1], q[2], q[3]) * recorded.cast<T>());
        };
        const Quaternion now0 = turned(pose0, turn0), now1 = turned(pose1, turn1);
        const Eigen::Matrix<T, 3, 1> moved(pose1[3] - pose0[3], pose1[4] - pose0[4], pose1[5] - pose0[5]);
        const Eigen::Matrix<T, 3, 1> difference = now0.conjugate() * moved - step.cast<T>();
        const Quaternion turn = (turn0.conjugate() * turn1).cast<T>().conjugate() * (now0.conjugate() * now1);
        const T q[] = {turn.w(), turn.x(), turn.y(), turn.z()};
        for (int i = 0; i < 3; ++i) residual[i] = difference[i];
        ceres::QuaternionToAngleAxis(q, residual + 3);
        return true;
    }
};
}

BAReturnInfo optimize_poses(const std::vector<FrameData>& frames, const std::vector<KeypointMatch>& matches,
                            const std::vector<KeypointData>& keypoints, Poses& refined, const Job& job) {
    using namespace BundleAdjustment;
    std::vector<Eigen::Quaterniond> turns;
    std::vector<PoseVector> poses;
    for (const FrameData& frame : frames) {
        const Eigen::Matrix4d pose = frame.camera.imagePose.cast<double>();
        turns.push_back(Eigen::Quaterniond(Eigen::Matrix3d(pose.topLeftCorner<3, 3>())).normalized());
        poses.push_back({0, 0, 0, pose(0, 3), pose(1, 3), pose(2, 3)});
    }

    ceres::Problem problem;
    for (size_t i = 0; i + 1 < frames.size(); ++i) {
        const Eigen::Vector3d moved(poses[i + 1][3] - poses[i][3], poses[i + 1][4] - poses[i][4], poses[i + 1][5] - poses[i][5]);
        auto* error = new RelativePoseError{turns[i], turns[i + 1], turns[i].conjugate() * moved};
        problem.AddResidualBlock(new ceres::AutoDiffCostFunction<RelativePoseError, 6, 6, 6>(error), nullptr, poses[i].data(), poses[i + 1].data());
    }
    logFormat("[BA] - Adding %4zu keypoints matches", matches.size());
    auto ray = [&](int frame, const KeypointInfo& info) {
        const Eigen::Matrix3d lens = frames[size_t(frame)].camera.intrinsics.cast<double>();
        const double depth = double(info.depth);
        return Eigen::Vector3d(turns[size_t(frame)] * Eigen::Vector3d((double(info.pt.x()) - lens(0, 2)) / lens(0, 0) * depth, (double(info.pt.y()) - lens(1, 2)) / lens(1, 1) * depth, depth));
    };
    auto weight = [](const KeypointInfo& info) { return (0.5 * double(info.confidence) + 0.1) / (double(std::max(info.depth, 0.3f)) + 0.3); };
    for (const KeypointMatch& match : matches) {
        const KeypointInfo& info0 = keypoints[size_t(match.image_index0)].keypoints[size_t(match.keypoint_index0)];
        const KeypointInfo& info1 = keypoints[size_t(match.image_index1)].keypoints[size_t(match.keypoint_index1)];
        auto* loss = new ceres::ScaledLoss(new ceres::CauchyLoss(looseMatch), weight(info0) * weight(info1), ceres::TAKE_OWNERSHIP);
        problem.AddResidualBlock(new ceres::AutoDiffCostFunction<UnprojectionError, 3, 6, 6>(new UnprojectionError{ray(match.image_index0, info0), ray(match.image_index1, info1)}), loss,
                                 poses[size_t(match.image_index0)].data(), poses[size_t(match.image_index1)].data());
    }

    BAReturnInfo info;
    ceres::Solver::Options options;
    options.linear_solver_type = ceres::SPARSE_NORMAL_CHOLESKY;
    options.max_num_iterations = 100;
    options.num_threads = int(parallelThreads());
    options.logging_type = ceres::SILENT;
    Listener listener(job);
    options.callbacks.push_back(&listener);
    ceres::Solver::Summary summary;
    ceres::Solve(options, &problem, &summary);
    logFormat("[BA] - %s, %.2f s", summary.BriefReport().c_str(), summary.total_time_in_seconds);

    refined.resize(frames.size());
    for (size_t i = 0; i < frames.size(); ++i) {
        const Eigen::Vector3d turned(poses[i][0], poses[i][1], poses[i][2]);
        const double angle = turned.norm();
        const Eigen::Quaterniond turn = angle > 0 ? Eigen::Quaterniond(Eigen::AngleAxisd(angle, turned / angle)) : Eigen::Quaterniond::Identity();
        Eigen::Matrix4d pose = Eigen::Matrix4d::Identity();
        pose.topLeftCorner<3, 3>() = (turn * turns[i]).toRotationMatrix();
        pose.topRightCorner<3, 1>() = Eigen::Vector3d(poses[i][3], poses[i][4], poses[i][5]);
        refined[i] = pose;
    }
    info.initial_cost = summary.initial_cost, info.final_cost = summary.final_cost;
    info.success = !matches.empty() && summary.IsSolutionUsable() && std::all_of(refined.begin(), refined.end(), [](auto& pose) { return pose.allFinite(); });
    return info;
}
