#include "app/refine/RightFoot.h"

#include "app/refine/CapturedMesh.h"
#include "core/Fusion/DensePipeline.h"
#include "core/base/Log.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PlyFile.h"
#include "core/ml/FrameDepth.h"
#include "core/ml/feet/PoseUtils.h"
#include "core/ml/feet/Registration.h"

#include <Eigen/Geometry>
#include <algorithm>

namespace fs = std::filesystem;

namespace {
const Failure notFound{"No right foot found"}, cancelled = Failure::cancelled();

struct Template {
    std::vector<Keypoint3d> keypoints;
    std::vector<Eigen::Vector3d> points, normals;
};

Result<Template> loadTemplate() {
    const fs::path folder = ml::modelFile("feet_20k_v2").parent_path(), file = folder / "right_foot_transformed_small.ply";
    auto keypoints = FootDetector::loadKeypointNames(folder / "feet_points.json", true);
    if (!keypoints) return keypoints.failure();
    auto cloud = readPly(file);
    if (!cloud) return cloud.failure();
    auto finite = [](const std::vector<Eigen::Vector3f>& list) { return std::all_of(list.begin(), list.end(), [](auto& one) { return one.allFinite(); }); };
    if (keypoints->size() != numFootKeypoints || cloud->points.size() <= 1165 || cloud->normals.size() != cloud->points.size() || !finite(cloud->points) || !finite(cloud->normals))
        return Failure{"The template foot is damaged"};
    Template foot{std::move(*keypoints), {}, {}};
    for (size_t i = 0; i < cloud->points.size(); ++i) foot.points.push_back(cloud->point(i)), foot.normals.push_back(cloud->normals[i].cast<double>());
    return foot;
}

/// The frames with a photograph, with their best poses.
Result<LoadedFrames> photographedFrames(const fs::path& scan) {
    try {
        LoadedFrames frames = LoadWithPosesInUse(scan, {}, true);
        if (!frames.empty()) return frames;
    } catch (const std::exception& error) {
        logFormat("[foot] %s", error.what());
    }
    return Failure{"The scan has no photographs"};
}

/// On one foot the network finds the points of both, but those of its own side more often. `seen` begins with the left foot's.
bool isLeftFoot(const std::vector<ScoredPoint3d>& seen) {
    constexpr size_t half = numFootKeypoints / 2;
    constexpr float sameToe = 0.05f;   // metres; a right foot may stand beside a left one
    if (!(seen[0].score > 0 && seen[half].score > 0 && (seen[0].position - seen[half].position).norm() < sameToe)) return false;
    int left = 0, right = 0;
    for (size_t k = 0; k < half; ++k) left += seen[k].sightings, right += seen[half + k].sightings;
    return left > right;
}

/// Places the template's key points on those that were seen. In any room a few places look like parts of a foot. So one that
/// doesn't fit the others goes, and there is a foot only when enough remain.
Result<Eigen::Matrix4f> place(const std::vector<Keypoint3d>& keypoints, const std::vector<ScoredPoint3d>& seen) {
    enum { bigToe = 7, heel = 8 };                                                   // the first of a right foot
    constexpr size_t leastPairs = 4;
    constexpr double weightOf[] = {1, 1, 1, 0.3, 0.3, 0.3, 0.3};
    constexpr float farthestOff = 0.04f, leastScale = 0.4f, greatestScale = 1.5f;   // metres; from a small child's to any
    std::vector<size_t> used;
    for (size_t k = 0; k < seen.size(); ++k) {
        const auto& [position, score, sightings] = seen[k];
        logFormat(" Keypoint %3zu  --  pos: %.2f %.2f %.2f    score:  %5.2f  sightings: %i", k, position.x(), position.y(), position.z(), score, sightings);
        if (k >= bigToe && score > 0.5f) used.push_back(k);
    }
    while (used.size() >= leastPairs) {
        std::vector<Eigen::Vector3f> from, to;
        std::vector<double> weights;
        for (size_t k : used) {
            from.emplace_back(Eigen::Vector3d(keypoints[k].x, keypoints[k].y, keypoints[k].z).cast<float>());
            to.push_back(seen[k].position);
            weights.push_back(weightOf[k - bigToe] * seen[k].score);
        }
        const TransformResult placed = PoseUtils::estimateTransform(from, to, weights);
        if (!placed.success) break;
        size_t worst = 0;
        float off = 0;
        for (size_t i = 0; i < from.size(); ++i)
            if (const float one = ((placed.transform * from[i].homogeneous()).head<3>() - to[i]).norm(); one > off) worst = i, off = one;
        const float scale = placed.transform.col(0).head<3>().norm();
        if (off < farthestOff && scale > leastScale && scale < greatestScale) {
            if (isLeftFoot(seen)) return Failure{"This is a left foot. Only right ones can be measured"};
            // Where nothing was scanned, the template would shrink to what was, and so would the length.
            for (auto [end, name] : {std::pair<size_t, const char*>{heel, "heel"}, {bigToe, "big toe"}})
                if (std::find(used.begin(), used.end(), end) == used.end())
                    return Failure{std::string("The right foot's ") + name + " wasn't seen. Scan the foot from all sides"};
            return placed.transform;
        }
        used.erase(used.begin() + long(worst));
    }
    return notFound;
}

/// The surface around the placed template. Live meshes of places are far too coarse for a foot, so the saved depth is
/// fused here once more, finely; the mesh serves where there is none.
std::vector<float> surfaceAround(const std::vector<Eigen::Vector3d>& points, const LoadedFrames& frames, bool hasDepthOffset, const SimpleObjMesh& mesh, const Job& job) {
    constexpr float voxel = 0.004f, reach = 0.05f;   // metres
    Eigen::AlignedBox3f box;
    for (const auto& point : points) box.extend(point.cast<float>());
    const Eigen::Vector3f corner = box.min() - Eigen::Vector3f::Constant(reach);
    const Eigen::Vector3i size = ((box.sizes() + Eigen::Vector3f::Constant(2 * reach)) / (voxel * blockEdge)).array().ceil().cast<int>() * blockEdge;
    std::unique_ptr<kinectfusion::Pipeline> fusion;
    for (size_t i = 0; i < frames.size() && job.report(float(i) / float(frames.size())); ++i) {
        if (frames[i].depthPath.empty()) continue;
        const auto saved = readDepthFrame(frames[i], 1, hasDepthOffset);
        if (!saved) continue;
        if (!fusion) fusion = std::make_unique<kinectfusion::Pipeline>(cameraOf(*saved), kinectfusion::GlobalConfiguration{.volume_size = size, .voxel_scale = voxel, .truncation_distance = 4 * voxel});
        Eigen::Matrix4f pose = frames[i].camera.imagePose;
        pose.topRightCorner<3, 1>() -= corner;
        fusion->process_frame(saved->depth, pose);
    }
    if (!fusion) return mesh.positions;
    std::vector<float> surface = marching_cubes_tsdf(fusion->volume(), {.leastWeight = 2 * sureWeight}).vertices;
    for (size_t i = 0; i < surface.size(); ++i) surface[i] = surface[i] * voxel + corner[long(i % 3)];
    return surface.empty() ? mesh.positions : surface;
}
}

Result<RightFoot> findRightFoot(const Scan& scan, const Job& job) {
    const auto model = loadTemplate();
    if (!model) return model.failure();
    const auto frames = photographedFrames(scan.url);
    if (!frames) return frames.failure();
    const auto keypoints = FootDetector::detectKeypoints(*frames, job.part(0, 0.5f));
    if (!keypoints) return keypoints.failure();

    const SimpleObjMesh mesh = capturedMesh(scan);
    const bool hasDepth = !mesh.indices.empty() || std::any_of(frames->begin(), frames->end(), [](const FrameData& frame) { return !frame.depthPath.empty(); });
    if (!hasDepth) return Failure{"The scan has neither depth nor a mesh"};
    const auto seen = PoseUtils::estimate3dPoints(*frames, *keypoints, [&, offset = scan.hasDepthOffset()](const FrameData& frame) {
        return frameDepth(frame, mesh, offset);
    }, job.part(0.5f, 0.6f));
    if (job.cancelled()) return cancelled;
    const auto placed = place(model->keypoints, seen);
    if (!placed) return placed.failure();

    RightFoot foot{Eigen::Matrix4f::Identity(), model->points};
    foot.applyTransform(*placed);
    std::vector<Eigen::Vector3d> normals = model->normals;
    for (auto& normal : normals) normal = (placed->topLeftCorner<3, 3>().cast<double>() * normal).normalized().eval();
    const std::vector<float> surface = surfaceAround(foot.points, *frames, scan.hasDepthOffset(), mesh, job.part(0.6f, 0.8f));
    nricp_align(foot.points, normals, surface, job.part(0.8f, 1));
    if (job.cancelled()) return cancelled;
    return foot;
}

void RightFoot::applyTransform(const Eigen::Matrix4f& transform) {
    worldFromTemplate = transform * worldFromTemplate;
    for (auto& point : points) point = (transform.cast<double>() * point.homogeneous()).head<3>().eval();
}
