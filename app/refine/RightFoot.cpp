#include "app/refine/RightFoot.h"

#include "core/base/Log.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PlyFile.h"
#include "core/geometry/SimpleMesh.h"
#include "core/ml/FrameDepth.h"
#include "core/ml/feet/PoseUtils.h"
#include "core/ml/feet/Registration.h"

#include <Eigen/Geometry>
#include <algorithm>

namespace fs = std::filesystem;

namespace {
const Failure notFound{"No right foot found"}, cancelled{"Cancelled"};

struct Template {
    std::vector<Keypoint3d> keypoints;
    PlyContent cloud;
};

Result<Template> loadTemplate() {
    const fs::path folder = ml::modelFile("feet_20k_v2").parent_path(), file = folder / "right_foot_transformed_small.ply";
    auto keypoints = FootDetector::loadKeypointNames(folder / "feet_points.json", true);
    if (!keypoints) return keypoints.failure();
    auto cloud = readPly(file);
    if (!cloud) return cloud.failure();
    auto finite = [](const std::vector<Eigen::Vector3d>& list) { return std::all_of(list.begin(), list.end(), [](auto& one) { return one.allFinite(); }); };
    if (keypoints->size() != numFootKeypoints || cloud->points.size() <= 1165 || cloud->normals.size() != cloud->points.size() || !finite(cloud->points) || !finite(cloud->normals))
        return Failure{"The template foot is damaged"};
    return Template{std::move(*keypoints), std::move(*cloud)};
}

/// The frames with a photograph, with their best poses.
Result<LoadedFrames> photographedFrames(const fs::path& scan) {
    try {
        std::error_code error;
        const fs::path refined = scan / "optimized_poses";
        LoadedFrames frames = LoadAll(fs::exists(refined, error) ? refined : scan, scan, scan, true);
        if (!frames.empty()) return frames;
    } catch (const std::exception& error) {
        logFormat("[foot] %s", error.what());
    }
    return Failure{"The scan has no photographs"};
}

/// The scan's best mesh where it was captured; empty when it has none that can be read.
SimpleObjMesh capturedMesh(const Scan& scan, const Eigen::Matrix4f& modelFromCaptured) {
    SimpleMesh mesh;
    const auto file = scan.hasTexturedModel() ? scan.meshURL() : scan.untexturedMeshURL();
    if (!file || mesh.loadObj(*file) != 0) return {};
    if (!modelFromCaptured.isIdentity()) mesh.applyTransform(modelFromCaptured.inverse());
    return std::move(mesh.mesh);
}

/// Places the template's key points on those that were seen.
TransformResult place(const std::vector<Keypoint3d>& keypoints, const std::vector<ScoredPoint3d>& seen) {
    constexpr size_t firstRight = 7;
    constexpr double weightOf[] = {1, 1, 1, 0.3, 0.3, 0.3, 0.3};
    std::vector<Eigen::Vector3f> from, to;
    std::vector<double> weights;
    for (size_t k = 0; k < seen.size(); ++k) {
        const auto& [position, score] = seen[k];
        logFormat(" Keypoint %3zu  --  pos: %.2f %.2f %.2f    score:  %5.2f ", k, position.x(), position.y(), position.z(), score);
        if (k < firstRight || !(score > 0.5f)) continue;
        from.emplace_back(Eigen::Vector3d(keypoints[k].x, keypoints[k].y, keypoints[k].z).cast<float>());
        to.push_back(position);
        weights.push_back(weightOf[k - firstRight] * score);
    }
    return from.size() < 4 ? TransformResult() : PoseUtils::estimateTransform(from, to, weights);
}
}

Result<RightFoot> findRightFoot(const Scan& scan, const Job& job) {
    const auto model = loadTemplate();
    if (!model) return model.failure();
    const auto frames = photographedFrames(scan.url);
    if (!frames) return frames.failure();
    const auto keypoints = FootDetector::detectKeypoints(*frames, job.part(0, 0.5f));
    if (!keypoints) return keypoints.failure();

    const Eigen::Matrix4f modelFromCaptured = scan.hasTexturedModel() && scan.scanInfo ? scan.scanInfo->editedFromCaptured() : Eigen::Matrix4f::Identity();
    const SimpleObjMesh mesh = capturedMesh(scan, modelFromCaptured);
    const bool hasDepth = !mesh.indices.empty() || std::any_of(frames->begin(), frames->end(), [](const FrameData& frame) { return !frame.depthPath.empty(); });
    if (!hasDepth) return Failure{"The scan has neither depth nor a mesh"};
    const auto seen = PoseUtils::estimate3dPoints(*frames, *keypoints, [&, offset = scan.hasDepthOffset()](const FrameData& frame) {
        return frameDepth(frame, mesh, offset);
    }, job.part(0.5f, 0.6f));
    if (job.cancelled()) return cancelled;
    const TransformResult placed = place(model->keypoints, seen);
    if (!placed.success) return notFound;

    RightFoot foot{modelFromCaptured * placed.transform, model->cloud.points, model->cloud.normals};
    const Eigen::Matrix4d transform = placed.transform.cast<double>(), edited = modelFromCaptured.cast<double>();
    const Eigen::Matrix3d turn = transform.topLeftCorner<3, 3>() / transform.col(0).head<3>().norm();
    for (auto& point : foot.points) point = (transform * point.homogeneous()).head<3>().eval();
    for (auto& normal : foot.normals) normal = (turn * normal).eval();
    nricp_align(foot.points, foot.normals, mesh.positions, job.part(0.6f, 1));
    if (job.cancelled()) return cancelled;
    for (auto& point : foot.points) point = (edited * point.homogeneous()).head<3>().eval();
    return foot;
}
