#include "core/mvicp/OverlapEdges.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/RgbdFrames.h"

#include <algorithm>
#include <atomic>
#include <open3d/geometry/PointCloud.h>
#include <open3d/geometry/VoxelGrid.h>

using open3d::geometry::PointCloud, open3d::geometry::VoxelGrid;

namespace {
constexpr double overlapVoxel = 0.25;   // metres
constexpr float farthestPair = 2;       // metres between the cameras

struct View {
    std::shared_ptr<VoxelGrid> occupied;
    std::shared_ptr<PointCloud> points;
};

float averageStep(const std::vector<FrameData>& frames) {
    float sum = 0;
    for (size_t i = 1; i < frames.size(); ++i) sum += (frames[i].camera.position - frames[i - 1].camera.position).norm();
    return sum / float(frames.size() - 1);
}
}

std::vector<ImagePair> find_overlapping_edges(const std::vector<FrameData>& frames, const std::vector<uint8_t>& usable, bool sensorOffset, const Job& job) {
    const int count = int(frames.size());
    if (count < 2) return {};
    const float step = averageStep(frames);
    logFormat("Average inter-pose dist: %5.3f", double(step));
    const float neighbours = (count < 25 ? 0.15f : count < 35 ? 0.2f : 0.45f) / step;   // frames

    PixelsF overlap(count, count);
    std::vector<ImagePair> candidates;
    for (int i = 0; i < count; ++i)
        for (int j = i + 1; j < count; ++j) {
            if (!usable[size_t(i)] || !usable[size_t(j)]) continue;
            if (!(float(j - i) > neighbours)) overlap.at(i, j) = overlap.at(j, i) = 1;
            else if ((frames[size_t(i)].camera.position - frames[size_t(j)].camera.position).norm() < farthestPair) candidates.push_back({i, j});
        }
    logFormat(" Got %5zu candidate edges", candidates.size());

    std::vector<int> required;
    std::vector<uint8_t> taken(frames.size());
    for (const ImagePair& pair : candidates)
        for (int frame : {pair.image_index0, pair.image_index1})
            if (!std::exchange(taken[size_t(frame)], 1)) required.push_back(frame);
    logFormat(" %5zu clouds required out of %5d frames", required.size(), count);
    std::vector<View> views(frames.size());
    std::atomic<int> done = 0;
    std::atomic<size_t> unreadable = 0;
    parallelFor(required.size(), [&](size_t i) {
        if (job.cancelled()) return;
        const size_t frame = size_t(required[i]);
        auto cloud = load_cloud(frames[frame], {.minConfidence = 1, .sensorOffset = sensorOffset, .maxDepth = 3.5f});
        if (!cloud) return ++unreadable, logLine("Left out a frame: " + cloud.reason());
        if ((*cloud)->IsEmpty()) return;
        views[frame] = {VoxelGrid::CreateFromPointCloud(**cloud, overlapVoxel), (*cloud)->VoxelDownSample(overlapVoxel)};
        job.report(float(++done) / float(required.size()));
    });
    if (job.cancelled()) return {};
    if (unreadable) job.note(std::to_string(unreadable) + " of " + std::to_string(required.size()) + " depth images can't be read");

    std::vector<float> shares(candidates.size());
    parallelFor(candidates.size(), [&](size_t i) {
        const View& first = views[size_t(candidates[i].image_index0)], &second = views[size_t(candidates[i].image_index1)];
        if (!first.points || !second.points) return;
        const auto inside = first.occupied->CheckIfIncluded(second.points->points_);
        shares[i] = float(std::count(inside.begin(), inside.end(), true)) / float(std::max(first.points->points_.size(), second.points->points_.size()));
    }, 64);
    std::vector<WeightedEdge> edges;
    for (size_t i = 0; i < candidates.size(); ++i) {
        const auto [first, second] = candidates[i];
        overlap.at(first, second) = overlap.at(second, first) = shares[i];
        if (shares[i] > 0.38f) edges.push_back({candidates[i], float((1 + double(10 * step * float(second - first))) * double(shares[i]))});
    }
    logFormat(" Got %zu overlapping edges", edges.size());
    auto kept = prune_edges_v2(std::move(edges), overlap, step);
    logFormat(" Got %zu valid edges", kept.size());
    for (const auto& [first, second] : kept) logFormat(" edge: %4i %4i   overlap: %5.2f", first, second, double(overlap.at(first, second)));
    return kept;
}

std::vector<ImagePair> prune_edges_v2(std::vector<WeightedEdge> edges, const PixelsF& overlap, float step) {
    const int frames = overlap.height;
    const float limit = frames <= 24 ? 0.9f : frames < 35 ? 0.8f : 0.4f;
    const float window = (frames <= 24 ? 0.15f : frames < 35 ? 0.2f : 0.75f) / step;   // frames
    std::sort(edges.begin(), edges.end(), [](const WeightedEdge& a, const WeightedEdge& b) { return a.weight != b.weight ? a.weight > b.weight : a.pair < b.pair; });

    std::vector<ImagePair> kept;
    std::vector<uint8_t> covered(edges.size());
    for (size_t best = 0; best < edges.size(); ++best) {
        if (covered[best]) continue;
        const auto [p, q] = edges[best].pair;
        kept.push_back(edges[best].pair);
        auto near = [&, p = p, q = q](int frame) {
            return float(std::min(std::abs(frame - p), std::abs(frame - q))) <= window && std::max(overlap.at(frame, p), overlap.at(frame, q)) > limit;
        };
        for (size_t other = best + 1; other < edges.size(); ++other)
            if (!covered[other]) covered[other] = near(edges[other].pair.image_index0) && near(edges[other].pair.image_index1);
    }
    std::sort(kept.begin(), kept.end());
    return kept;
}
