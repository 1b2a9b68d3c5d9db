#include "core/mvicp/MultiViewIcp.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/mvicp/CaptureFolder.h"
#include "core/mvicp/IcpSolver.h"
#include "core/mvicp/ShownCloud.h"

#include <algorithm>
#include <chrono>
#include <open3d/geometry/KDTreeSearchParam.h>
#include <open3d/geometry/PointCloud.h>
#include <random>
#include <stdexcept>

namespace mvicp {
namespace {
constexpr size_t fewestPoints = 1000;   // of a frame: with fewer, hardly any finds a partner and the frames drift apart

/// Takes the cloud's points but for a share `drop` of them, drawn by the frame's own generator. A sparse cloud loses fewer, or none.
void fill(Frame& frame, const open3d::geometry::PointCloud& cloud, float drop) {
    drop = std::min(drop, 1 - float(fewestPoints) / float(std::max(cloud.points_.size(), fewestPoints)));
    std::mt19937 random{uint32_t(frame.id)};
    std::uniform_real_distribution<double> draw;
    for (size_t i = 0; i < cloud.points_.size(); ++i) {
        if (drop > 1e-6f && draw(random) <= double(drop)) continue;
        frame.points.push_back(cloud.points_[i]);
        frame.normals.push_back(cloud.normals_[i]);
        frame.colours.push_back(cloud.colors_[i]);
    }
    frame.buildTree();
    logFormat(" [mvicp]  Loaded cloud %5i  -  %zu points --> %zu points", frame.id, cloud.points_.size(), frame.points.size());
}

Frame load_icp_frame(const FrameData& input, int index, const IcpInput& settings, float drop, ShownFrame* shown) {
    Frame frame;
    frame.id = index;
    if (!settings.farOff) frame.spacing = double(settings.voxelSize);
    frame.pose = input.camera.imagePose.cast<double>();
    const auto cloud = loadCameraCloud(input, settings.maxDepth, double(settings.voxelSize));
    if (!cloud->points_.empty()) {
        cloud->EstimateNormals(open3d::geometry::KDTreeSearchParamHybrid(4 * double(settings.voxelSize), 30));
        cloud->OrientNormalsTowardsCameraLocation();
    }
    fill(frame, *cloud, drop);
    if (shown) *shown = shownFrame(index, input.camera.imagePose, *cloud->VoxelDownSample(4 * double(settings.voxelSize)));
    return frame;
}
}

std::vector<std::vector<int>> linkNeighbours(int count, std::span<const int> offsets, bool withReference) {
    std::vector<std::vector<int>> links(size_t(std::max(count, 0)));
    const int first = withReference ? 1 : 0;
    for (int i = first; i < count; ++i) {
        if (withReference) links[size_t(i)].push_back(0);
        for (const int offset : offsets) {
            if (withReference && offset == i) continue;
            if (i - offset >= first) links[size_t(i)].push_back(i - offset);
            if (i + offset < count) links[size_t(i)].push_back(i + offset);
        }
    }
    if (!withReference && count >= 2) links[0].push_back(count - 1);
    return links;
}

std::vector<FrameData> run_mvicp(const std::vector<FrameData>& input, const MVICPArgs& args, const IcpInput& settings, Observer* observer, const Job& job) {
    const size_t reference = settings.ref_cloud ? 1 : 0;
    std::vector<Frame> frames(input.size() + reference);
    std::vector<ShownFrame> shown(observer ? input.size() : 0);
    parallelFor(input.size(), [&](size_t i) {
        if (job.cancelled()) return;
        frames[i + reference] = load_icp_frame(input[i], int(i + reference), settings, args.mv_random_drop, observer ? &shown[i] : nullptr);
    });
    if (settings.ref_cloud) {
        if (!settings.ref_cloud->HasNormals() || !settings.ref_cloud->HasColors()) throw std::invalid_argument("the reference lacks normals or colours");
        fill(frames[0], *settings.ref_cloud, args.mv_random_drop);
        frames[0].fixed = true;
    }
    if (observer) observer->clear(), observer->show(std::move(shown));
    const auto links = linkNeighbours(int(frames.size()), settings.neighbourOffsets, settings.ref_cloud);
    for (size_t i = 0; i < frames.size(); ++i)
        for (const int neighbour : links[i]) frames[i].neighbours.push_back({neighbour, {}});

    float cutoff = args.mv_icp_cutoff_dist;
    const int rounds = args.translation_iters + args.rotation_iters;
    auto start = std::chrono::steady_clock::now();
    for (int round = 0; round < rounds && !job.cancelled(); ++round) {
        const bool turns = round >= args.translation_iters;
        logFormat(" ========== %s %4i - cutoff:  %5.3f ===============", turns ? "rotation iter" : "Iteration", turns ? round - args.translation_iters : round, double(cutoff));
        findAllNeighbours(frames, cutoff);
        if (turns) ceresOptimizer_sophusSE3(frames, true, true, job);
        else ceresOptimizer_ceresTranslationOnly(frames, true, true, job);
        for (size_t i = 0; observer && i < input.size(); ++i) observer->move(int(i), frames[i + reference].pose.cast<float>());
        cutoff *= args.mv_icp_cutoff_dampen;
        job.report(float(round + 1) / float(rounds));
    }
    logFormat("[mvicp] ICP took: %.1fs", std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());

    std::vector<FrameData> refined = input;
    for (size_t i = 0; i < refined.size(); ++i) refined[i].camera.setImagePose(frames[i + reference].pose.cast<float>());
    return refined;
}

}
