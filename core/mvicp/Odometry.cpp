#include "core/mvicp/Odometry.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/RgbdFrames.h"
#include "core/mvicp/CaptureFolder.h"
#include "core/mvicp/ShownCloud.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <atomic>
#include <open3d/camera/PinholeCameraIntrinsic.h>
#include <open3d/geometry/PointCloud.h>
#include <open3d/geometry/RGBDImage.h>
#include <open3d/pipelines/odometry/Odometry.h>
#include <optional>

namespace mvicp {
namespace {
constexpr float middleAhead = 0.3f;   // metres

/// The frame's pose in the axes of the one before it.
Result<Eigen::Matrix4f> stepBetween(const FrameData& before, const FrameData& frame, const MVICPArgs& args, const Job& job) {
    using namespace open3d::pipelines::odometry;
    const auto source = load_rgbd(before, -1, false, true, 1.75f), target = load_rgbd(frame, -1, false, true, 1.75f);
    if (!source) return source.failure();
    if (!target) return target.failure();
    const auto lens = load_intrinsic(frame, false);
    if (!lens) return lens.failure();
    // From no motion at all it often stops half-way: begin as if the camera had gone round the thing by the turn that was recorded.
    Eigen::Isometry3d turn = Eigen::Isometry3d::Identity();
    turn.linear() = (frame.camera.imagePose.topLeftCorner<3, 3>().transpose() * before.camera.imagePose.topLeftCorner<3, 3>()).cast<double>();
    const Eigen::Vector3d middle = open3d::geometry::PointCloud::CreateFromRGBDImage(**source, *lens)->GetCenter();
    const auto follow = [&](const Eigen::Matrix4d& start, float depthDiff) {
        const OdometryOption option({20, 10, 5}, double(depthDiff), 0, 4);
        const RGBDOdometryJacobianFromHybridTerm term;
        const auto [found, step, information] = ComputeRGBDOdometry(**source, **target, *lens, start, term, option);
        return found && step.allFinite() ? std::optional(step) : std::nullopt;   // without pixels in common it "finds" no numbers
    };
    // A strict limit holds only once the frames lie that close: the usual one brings them there.
    const float wide = std::max(args.mv_odo_max_depth_diff, MVICPArgs().mv_odo_max_depth_diff);
    auto step = follow((Eigen::Translation3d(middle) * turn * Eigen::Translation3d(-middle)).matrix(), wide);
    if (!step) step = follow(Eigen::Matrix4d::Identity(), wide);
    if (!step) return Failure{"it shows too little of what the one before shows"};
    if (args.mv_odo_max_depth_diff < wide) step = follow(*step, args.mv_odo_max_depth_diff).value_or(*step);

    std::vector<FrameData> pair{before, frame};
    pair[0].camera.setImagePose(Eigen::Matrix4f::Identity());
    pair[1].camera.setImagePose(step->inverse().cast<float>());
    MVICPArgs pairwise = args;
    pairwise.mv_random_drop = 0.5f, pairwise.translation_iters = 1, pairwise.rotation_iters = 0, pairwise.mv_icp_cutoff_dist = 0.01f;
    constexpr int next[] = {1};
    return run_mvicp(pair, pairwise, {.neighbourOffsets = next, .maxDepth = args.max_depth, .voxelSize = 0.0015f}, nullptr, job.part(0, 0)).back().camera.imagePose;
}
}

Result<std::vector<FrameData>> followByOdometry(const std::vector<FrameData>& frames, const MVICPArgs& args, Observer* observer, const Job& job) {
    std::vector<Result<Eigen::Matrix4f>> steps(frames.size(), Result<Eigen::Matrix4f>(Eigen::Matrix4f::Identity().eval()));
    std::atomic<size_t> done = 0;
    parallelFor(frames.size() - 1, [&](size_t i) {
        if (job.cancelled()) return;
        steps[i + 1] = stepBetween(frames[i], frames[i + 1], args, job);
        job.report(float(++done) / float(frames.size()));
    });
    if (job.cancelled()) return Failure::cancelled();

    std::vector<FrameData> placed = frames;
    for (size_t i = 1; i < placed.size(); ++i) {
        if (!steps[i]) {
            logLine(" ======= Failed RGBD odo ======");
            return Failure{"\"" + frames[i].jsonPath + "\" can't be joined to the frame before: " + steps[i].reason()};
        }
        // The turns of all steps would add up their errors, while the camera recorded its directions. So a step only tells how far
        // it went: what lies in the middle of the frame before stays where the step puts it.
        const Eigen::Vector4f middle(0, 0, middleAhead, 1);
        Eigen::Matrix4f pose = frames[i].camera.imagePose;
        pose.topRightCorner<3, 1>().setZero();
        const Eigen::Vector4f place = placed[i - 1].camera.imagePose * middle - pose * (steps[i]->inverse() * middle);
        pose.topRightCorner<3, 1>() = place.head<3>();
        placed[i].camera.setImagePose(pose);
    }
    if (observer) {
        std::vector<ShownFrame> shown(placed.size());
        parallelFor(placed.size(), [&](size_t i) { shown[i] = shownFrame(int(i), placed[i].camera.imagePose, *loadCameraCloud(placed[i], args.max_depth, 0.015)); });
        observer->show(std::move(shown));
    }
    return placed;
}

}
