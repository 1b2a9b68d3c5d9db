#include "core/mvicp/FitCheck.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/DepthFiles.h"
#include "core/geometry/PoseFit.h"
#include "core/mvicp/FrameRecords.h"

#include <Eigen/LU>

namespace mvicp {
namespace {
constexpr int grid = 12;                                // pixels between the places that are looked up
constexpr float lying = 0.01f, lookedThrough = 0.025f;  // metres
}

double contradiction(const std::vector<FrameData>& frames, float maxDepth) {
    std::vector<Pixels16> depths(frames.size());
    parallelFor(frames.size(), [&](size_t i) {
        if (auto depth = readDepth(frames[i], 0, false)) depths[i] = std::move(*depth);
    });
    struct Counts { size_t fits = 0, contradicts = 0; };
    std::vector<Counts> counts(frames.size());
    parallelFor(frames.size(), [&](size_t i) {
        const Pixels16& own = depths[i];
        for (size_t gap = 1; gap < frames.size(); gap *= 2) {
            const size_t other = (i + gap) % frames.size();
            const Pixels16& depth = depths[other];
            const Camera2& camera = frames[other].camera;
            const Eigen::Matrix4f cameraFromWorld = camera.imagePose.inverse();
            for (int y = grid / 2; y < own.height; y += grid)
                for (int x = grid / 2; x < own.width; x += grid) {
                    const float metres = float(own.at(x, y)) / 1000;
                    if (metres <= 0 || metres > maxDepth) continue;
                    const Eigen::Vector3f world = frames[i].camera.unproject({float(x), float(y)}, metres);
                    const Eigen::Vector3f point = cameraFromWorld.topLeftCorner<3, 3>() * world + cameraFromWorld.topRightCorner<3, 1>();
                    if (point.z() <= 0) continue;
                    const Eigen::Vector3f pixel = camera.intrinsics * point / point.z();
                    if (!(pixel.x() >= 0 && pixel.y() >= 0 && pixel.x() < float(depth.width - 1) && pixel.y() < float(depth.height - 1))) continue;
                    const float seen = float(depth.at(int(pixel.x() + 0.5f), int(pixel.y() + 0.5f))) / 1000;
                    if (seen <= 0) continue;
                    if (std::abs(seen - point.z()) < lying) ++counts[i].fits;
                    else if (seen - point.z() > lookedThrough) ++counts[i].contradicts;   // what lies behind may be hidden
                }
        }
    });
    Counts sum;
    for (const Counts& one : counts) sum.fits += one.fits, sum.contradicts += one.contradicts;
    return sum.fits + sum.contradicts ? double(sum.contradicts) / double(sum.fits + sum.contradicts) : 0;
}

bool earlierFitsBetter(const std::filesystem::path& earlier, const std::vector<FrameData>& frames, float maxDepth, const Job& job) {
    const auto poses = writtenPoses(earlier);
    std::vector<FrameData> before, now;
    for (const FrameData& frame : frames) {
        const auto pose = poses.find(recordName(frame));
        if (pose == poses.end()) continue;
        now.push_back(frame), before.push_back(frame);
        before.back().camera.setImagePose(pose->second);
    }
    if (now.size() < 3) return false;
    const FitScale scale = FitScale::frontCamera(maxDepth);
    const std::vector<FitView> views = fitViews(now, scale, job);
    const std::vector<ImagePair> pairs = pairsThatMeet(posesOf(now));
    const FitChange change(misfits(views, pairs, posesOf(now), scale), misfits(views, pairs, posesOf(before), scale), scale);
    logFormat(" [mvicp] - Of %zu pairs %zu fit better in the earlier model, and %zu worse", change.pairs, change.better, change.worse);
    return change.isBetter() && change.gainsWidely();
}

}
