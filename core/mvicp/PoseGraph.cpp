#include "core/mvicp/PoseGraph.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/RefinedRecords.h"
#include "core/geometry/RgbdFrames.h"
#include "core/meshing/AlignClouds.h"
#include "core/mvicp/OverlapEdges.h"

#include <Eigen/LU>
#include <algorithm>
#include <atomic>
#include <open3d/geometry/PointCloud.h>
#include <open3d/pipelines/registration/GlobalOptimization.h>
#include <open3d/pipelines/registration/GlobalOptimizationConvergenceCriteria.h>
#include <open3d/pipelines/registration/GlobalOptimizationMethod.h>
#include <open3d/pipelines/registration/PoseGraph.h>

using namespace open3d::pipelines::registration;

namespace {
constexpr double fewestFitting = double(0.4f);   // the share of points that must find a partner
constexpr Eigen::Index sampled = 200;            // matched points of a pair that tell how well it fits

/// Two frames whose depth lies on each other.
struct Loop {
    ImagePair pair;
    Eigen::Matrix4d secondFromFirst;
    Eigen::Matrix6d information;
    Eigen::Matrix3Xd first, second;   ///< some of the matched points, each in its own camera's axes
};

/// How strongly matched points hold the second camera, turns first.
Eigen::Matrix6d informationOf(const Eigen::Matrix3Xd& points) {
    Eigen::Matrix6d sum = Eigen::Matrix6d::Zero();
    for (const auto& p : points.colwise()) {
        Eigen::Matrix<double, 3, 6> rows;
        rows << 0, p.z(), -p.y(), 1, 0, 0,
                -p.z(), 0, p.x(), 0, 1, 0,
                p.y(), -p.x(), 0, 0, 0, 1;
        sum += rows.transpose() * rows;
    }
    return sum;
}

Result<Loop> closeLoop(const ImagePair& pair, const std::vector<FrameData>& frames, bool sensorOffset, const Job& job) {
    const FrameData &first = frames[size_t(pair.image_index0)], &second = frames[size_t(pair.image_index1)];
    const CloudOptions options{.worldCoordinates = false, .minConfidence = 2, .sensorOffset = sensorOffset, .colour = true, .maxDepth = 3.5f};
    auto source = load_cloud(first, options), target = load_cloud(second, options);
    if (!source) return source.failure();
    if (!target) return target.failure();
    const Eigen::Matrix4d recorded = second.camera.imagePose.cast<double>().inverse() * first.camera.imagePose.cast<double>();
    (*source)->Transform(recorded);

    std::vector<float> voxels{0.04f, 0.02f, 0.01f}, distances;
    const PairwiseICPResult found = icp_align_clouds(**source, **target, voxels, distances, job);
    const double fitness = found.registration.fitness;
    logFormat(" Edge: (%5i %5i)   fitness  %5.2f   inliers  s: %5.2f   t:  %5.2f", pair.image_index0, pair.image_index1, fitness,
              100. * double(found.sourcePoints.cols()) / std::max(found.sourceCount, 1u), 100. * double(found.targetPoints.cols()) / std::max(found.targetCount, 1u));
    if (fitness < fewestFitting) return Failure{" - skipping edge low fitness"};

    Loop loop{pair, found.transformation * recorded, informationOf(found.targetPoints), {}, {}};
    const Eigen::Index count = std::min(sampled, found.sourcePoints.cols());
    loop.first.resize(3, count), loop.second.resize(3, count);
    const Eigen::Affine3d firstFromSource(Eigen::Matrix4d(recorded.inverse()));
    for (Eigen::Index i = 0; i < count; ++i) {
        const Eigen::Index matched = i * found.sourcePoints.cols() / count;
        loop.first.col(i) = firstFromSource * found.sourcePoints.col(matched);
        loop.second.col(i) = found.targetPoints.col(matched);
    }
    return loop;
}

double medianGap(const std::vector<Loop>& loops, const PoseGraph& graph) {
    std::vector<double> gaps;
    for (const Loop& loop : loops) {
        const Eigen::Affine3d first(graph.nodes_[size_t(loop.pair.image_index0)].pose_), second(graph.nodes_[size_t(loop.pair.image_index1)].pose_);
        const Eigen::RowVectorXd distances = (first * loop.first - second * loop.second).colwise().norm();
        gaps.insert(gaps.end(), distances.begin(), distances.end());
    }
    const auto middle = gaps.begin() + long(gaps.size() / 2);
    std::nth_element(gaps.begin(), middle, gaps.end());
    return *middle;
}

Result<PoseReport> refine_poses_pose_graph(const std::string& scanFolder, const std::string& outputFolder, bool sensorOffset, const Job& job) {
    ScanRecords records(scanFolder, job);
    const std::vector<FrameData>& frames = records.photographed;
    if (auto usable = records.check(); !usable) return usable.failure();

    const auto pairs = find_overlapping_edges(frames, std::vector<uint8_t>(frames.size(), 1), sensorOffset, job.part(0.02f, 0.15f));
    std::vector<Result<Loop>> found(pairs.size(), Failure{});
    std::atomic<int> done = 0;
    const Job aligning = job.part(0.15f, 0.95f);
    parallelFor(pairs.size(), [&](size_t i) {
        if (job.cancelled()) return;
        found[i] = closeLoop(pairs[i], frames, sensorOffset, job);
        if (!found[i]) logLine(found[i].reason());
        aligning.report(float(++done) / float(pairs.size()));
    });
    if (job.cancelled()) return Failure{"Cancelled"};
    std::vector<Loop> loops;
    Eigen::Matrix6d linked = Eigen::Matrix6d::Zero();
    for (auto& loop : found)
        if (loop) linked += loop->information, loops.push_back(std::move(*loop));
    if (loops.empty()) return Failure{"The scan comes back to no place that it saw before"};
    linked /= double(loops.size());

    PoseGraph graph;
    for (const FrameData& frame : frames) graph.nodes_.emplace_back(frame.camera.imagePose.cast<double>());
    for (int i = 0; i + 1 < int(frames.size()); ++i)
        graph.edges_.emplace_back(i, i + 1, graph.nodes_[size_t(i) + 1].pose_.inverse() * graph.nodes_[size_t(i)].pose_, linked);
    // Uncertain: the optimiser drops a loop that contradicts the others, such as one that slid along a wall.
    for (const Loop& loop : loops) graph.edges_.emplace_back(loop.pair.image_index0, loop.pair.image_index1, loop.secondFromFirst, loop.information, true);

    PoseReport report{.photographs = frames.size(), .pairs = pairs.size(), .placesSeenAgain = loops.size(), .gapBefore = medianGap(loops, graph)};
    logLine("Optimizing PoseGraph ...");
    GlobalOptimization(graph, GlobalOptimizationLevenbergMarquardt(), GlobalOptimizationConvergenceCriteria(), GlobalOptimizationOption(double(0.015f), 0.25, 1, 0));
    report.gapAfter = medianGap(loops, graph);
    // Only the places that agree with the rest are still in the graph.
    report.placesSeenAgain = size_t(std::count_if(graph.edges_.begin(), graph.edges_.end(), [](const auto& edge) { return edge.uncertain_; }));
    if (!report.placesSeenAgain || !(report.gapAfter <= report.gapBefore)) return Failure{"The scan's places seen again don't agree on better poses"};

    RefinedPoses refined;
    for (const PoseGraphNode& node : graph.nodes_) refined.push_back(node.pose_.cast<float>());
    if (auto written = records.write(std::move(refined), outputFolder, report); !written) return written.failure();
    job.report(1);
    return report;
}
}

Result<PoseReport> RefinePosesWithPoseGraph(const std::string& scanFolder, const std::string& outputFolder, bool sensorOffset, const Job& job) {
    try {
        return refine_poses_pose_graph(scanFolder, outputFolder, sensorOffset, job);
    } catch (const std::exception& error) {
        return Failure{std::string("The poses can't be optimized: ") + error.what()};
    }
}
