#include "core/Fusion/RefineChunks.h"

#include "core/Fusion/DensePipeline.h"
#include "core/Fusion/MarchingCubes.h"
#include "core/Fusion/ThinThings.h"
#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/DepthFiles.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <set>
#include <utility>

using Eigen::Vector3f, Eigen::Vector3i;
using Box = Eigen::AlignedBox3f;
using Place = Outline::Place;

namespace {
constexpr int chunkEdge = 512;           // voxels
constexpr size_t chunksAtOnce = 6;       // they share the frames read; bounds the memory
constexpr size_t readAhead = 16;         // frames

constexpr float cellSize = Outline::cellSize;
constexpr int leastPoints = 15;          // of a cell that counts

Vector3f cornerOf(const Place& cell) { return Vector3f(float(cell[0]), float(cell[1]), float(cell[2])) * cellSize; }

/// The box of the cells that count; of all, when none does.
Box boundsOf(const Outline& outline) {
    const int least = outline.numFull() ? leastPoints : 1;
    Box box;
    for (const auto& [place, cell] : outline.cells)
        if (cell.points >= least) box.extend(cornerOf(place) + cell.sum / float(cell.points));
    return box;
}

/// Sorts every fourth point of every fourth row into cells and returns the box of all, with the camera.
Box survey(const Camera2& camera, const Pixels16& depth, float maxDepth, Outline::Cells& cells) {
    Box box;
    const float x = float(camera.imageWidth) / float(depth.width), y = float(camera.imageHeight) / float(depth.height);
    for (int row = 0; row < depth.height; row += 4)
        for (int column = 0; column < depth.width; column += 4) {
            const float d = float(depth.at(column, row)) / 1000;
            if (!(d < maxDepth && d > 0.01f)) continue;
            const Vector3f point = camera.unproject({x * float(column), y * float(row)}, d);
            const Vector3f at = (point / cellSize).array().floor();
            const Outline::Place place{int(at.x()), int(at.y()), int(at.z())};
            Outline::Cell& cell = cells[place];
            cell.sum += point - cornerOf(place);
            ++cell.points;
            box.extend(point);
        }
    if (!box.isEmpty()) box.extend(Vector3f(camera.imagePose.topRightCorner<3, 1>()));
    return box;
}

/// A frame ready to be fused. Its camera is in metres from the grid's origin.
std::unique_ptr<DepthView> viewOf(const FrameData& frame, const Vector3f& origin, float maxDepth, const RefineMeshArgs& args) {
    auto saved = readDepthFrame(frame, args.min_confidence, args.use_weird_depth_offset);
    if (!saved || saved->depth.empty()) return nullptr;
    const float width = 1.5f * args.voxel_size_mm / 1000;   // some voxels lie in it then
    widenThinThings(DepthFrame(*saved), width, *saved);
    // The sensor doubts most of what it reads of a thin thing. Where that goes on like a line it is true.
    const auto all = args.keeps_doubtful_lines ? readDepthFrame(frame, 0, args.use_weird_depth_offset) : Failure{};
    if (all) widenThinThings(*all, width, *saved);
    for (float& metres : saved->depth.data)
        if (!(metres < maxDepth)) metres = 0;
    Eigen::Matrix4f gridFromCamera = frame.camera.imagePose;
    gridFromCamera.topRightCorner<3, 1>() -= origin;
    return std::make_unique<DepthView>(saved->depth.data.data(), cameraOf(*saved), gridFromCamera,
                                       args.voxel_size_mm / 1000, args.truncation_dist_mm / 1000, saved->confidence);
}

/// Puts meshes one behind the other. What is copied goes at once, the places before the faces need room.
SimpleObjMesh joined(std::vector<SimpleObjMesh> parts) {
    SimpleObjMesh mesh;
    std::vector<size_t> firstFloat, firstCorner;
    size_t floats = 0, corners = 0;
    for (const SimpleObjMesh& part : parts) {
        firstFloat.push_back(std::exchange(floats, floats + part.positions.size()));
        firstCorner.push_back(std::exchange(corners, corners + part.indices.size()));
    }
    parallelResize(mesh.positions, floats);
    parallelFor(parts.size(), [&](size_t i) {
        std::copy(parts[i].positions.begin(), parts[i].positions.end(), mesh.positions.begin() + long(firstFloat[i]));
        parts[i].positions = std::vector<float>();
    });
    parallelResize(mesh.indices, corners);
    parallelFor(parts.size(), [&](size_t i) {
        std::transform(parts[i].indices.begin(), parts[i].indices.end(), mesh.indices.begin() + long(firstCorner[i]),
                       [&](uint32_t vertex) { return uint32_t(firstFloat[i] / 3) + vertex; });
        parts[i].indices = std::vector<uint32_t>();
    });
    return mesh;
}

/// Cuts the scene into cubes, each a part of one grid of voxels, and fuses a few of them at a time.
/// Neighbours share a layer of voxels with equal values and write equal vertices there, so that welding joins them.
class ChunkedFusion {
public:
    ChunkedFusion(const std::vector<FrameData>& frames, const Outline& outline, const RefineMeshArgs& args)
        : frames_(frames), outline_(outline), args_(args), voxel_(args.voxel_size_mm / 1000),
          reach_(std::max(args.truncation_dist_mm / 1000, 2 * depthNoise(outline.maxDepth)) + voxel_) {
        Box box = boundsOf(outline);
        const Vector3f margin = Vector3f::Constant(0.275f);
        origin_ = box.min() - margin;
        const float edge = voxel_ * chunkEdge;
        const Vector3f counts = ((box.sizes() + 2 * margin) / edge).array().ceil();
        std::set<Place> chunks;
        for (const auto& [place, cell] : outline.cells) {
            const Vector3f low = cornerOf(place) - origin_ - Vector3f::Constant(reach_);
            const Vector3f high = low + Vector3f::Constant(cellSize + 2 * reach_);
            const Vector3i from = (low / edge).array().floor().max(0).matrix().cast<int>();
            const Vector3i to = (high / edge).array().floor().min(counts.array() - 1).matrix().cast<int>();
            for (int x = from.x(); x <= to.x(); ++x)
                for (int y = from.y(); y <= to.y(); ++y)
                    for (int z = from.z(); z <= to.z(); ++z) chunks.insert({x, y, z});
        }
        chunks_.assign(chunks.begin(), chunks.end());
        logFormat("[Fusion/refine] %zu of %.0f x %.0f x %.0f chunks of %.1f m", chunks_.size(), double(counts.x()), double(counts.y()),
                  double(counts.z()), double(edge));
    }

    /// Empty after a cancel.
    SimpleObjMesh run(const Job& job) const {
        std::vector<SimpleObjMesh> parts;
        for (size_t first = 0; first < chunks_.size(); first += chunksAtOnce) {
            const size_t last = std::min(first + chunksAtOnce, chunks_.size());
            auto volumes = fuse(first, last, job.part(float(first) / float(chunks_.size()), float(last) / float(chunks_.size())));
            if (job.cancelled()) return {};
            for (auto& volume : volumes) {
                // Some floors and sides are only seen aslant, and by few frames: two unsure readings or a sure one must do.
                parts.push_back(inMetres(marching_cubes_tsdf(*volume, {.leastWeight = 2}), voxel_, origin_));
                volume.reset();
            }
        }
        return joined(std::move(parts));
    }

private:
    using Volumes = std::vector<std::unique_ptr<kinectfusion::VolumeData>>;

    /// Whether a frame says anything about a chunk. Also what it saw to be empty counts.
    bool sees(const Box& view, const Place& chunk) const {
        const Vector3f low = origin_ + Vector3f(float(chunk[0]), float(chunk[1]), float(chunk[2])) * voxel_ * chunkEdge;
        const Vector3f reach = Vector3f::Constant(reach_);
        return !view.isEmpty() && Box(view.min() - reach, view.max() + reach).intersects(Box(low, low + Vector3f::Constant(voxel_ * chunkEdge)));
    }

    Volumes fuse(size_t firstChunk, size_t lastChunk, const Job& job) const {
        Volumes volumes;
        for (size_t c = firstChunk; c < lastChunk; ++c)
            volumes.push_back(std::make_unique<kinectfusion::VolumeData>(kinectfusion::GlobalConfiguration{
                .volume_size = Vector3i::Constant(chunkEdge + 1), .voxel_scale = voxel_, .truncation_distance = args_.truncation_dist_mm / 1000,
                .first_block = Vector3i(chunks_[c][0], chunks_[c][1], chunks_[c][2]) * (chunkEdge / blockEdge)}));

        std::vector<size_t> used;
        for (size_t f = 0; f < frames_.size(); ++f)
            if (std::any_of(chunks_.begin() + long(firstChunk), chunks_.begin() + long(lastChunk), [&](auto& chunk) { return sees(outline_.views[f], chunk); }))
                used.push_back(f);
        // The next frames are read while the last ones are fused.
        std::vector<std::unique_ptr<DepthView>> views, next;
        for (size_t first = 0; first < used.size() + readAhead; first += readAhead) {
            if (!job.report(float(first) / float(used.size() + readAhead))) break;
            next.resize(std::min(readAhead, used.size() - std::min(used.size(), first)));
            parallelFor(next.size() + volumes.size(), [&](size_t i) {
                if (i < next.size()) {
                    next[i] = viewOf(frames_[used[first + i]], origin_, outline_.maxDepth, args_);
                    return;
                }
                const size_t v = i - next.size();
                for (size_t k = 0; k < views.size(); ++k)
                    if (views[k] && sees(outline_.views[used[first - readAhead + k]], chunks_[firstChunk + v])) volumes[v]->integrate(*views[k], 0, chunkEdge + 1);
            });
            views = std::exchange(next, {});
        }
        return volumes;
    }

    const std::vector<FrameData>& frames_;
    const Outline& outline_;
    const RefineMeshArgs& args_;
    const float voxel_, reach_;          ///< metres
    Vector3f origin_;                    ///< of the grid in the world
    std::vector<Place> chunks_;
};
}

size_t Outline::numFull() const {
    return size_t(std::count_if(cells.begin(), cells.end(), [](auto& cell) { return cell.second.points >= leastPoints; }));
}

Outline Outline::of(const std::vector<FrameData>& frames, const RefineMeshArgs& args, float maxDepth, const Job& job) {
    Outline outline;
    outline.maxDepth = maxDepth;
    outline.views.resize(frames.size());
    std::vector<Cells> seen(readAhead);
    for (size_t first = 0; first < frames.size(); first += readAhead) {
        if (!job.report(float(first) / float(frames.size()))) break;
        const size_t count = std::min(readAhead, frames.size() - first);
        std::array<bool, readAhead> readable{};
        parallelFor(count, [&](size_t k) {
            seen[k].clear();
            const FrameData& frame = frames[first + k];
            if (frame.depthPath.empty()) return;
            const auto depth = readDepth(frame, args.min_confidence, args.use_weird_depth_offset);
            readable[k] = bool(depth);
            if (depth) outline.views[first + k] = survey(frame.camera, *depth, maxDepth, seen[k]);
            else logLine("[Fusion/refine] Left out a frame: " + depth.reason());
        });
        for (size_t k = 0; k < count; ++k) {
            outline.numFrames += readable[k];
            outline.damaged += !readable[k] && !frames[first + k].depthPath.empty();
            for (const auto& [place, cell] : seen[k]) {
                Cell& sum = outline.cells[place];
                sum.sum += cell.sum;
                sum.points += cell.points;
            }
        }
    }
    return outline;
}

SimpleObjMesh fuseChunks(const std::vector<FrameData>& frames, const Outline& outline, const RefineMeshArgs& args, const Job& job) {
    if (job.cancelled()) return {};
    if (!outline.numFrames) {
        job.fail("The scan has no depth images that can be read");
        return {};
    }
    SimpleObjMesh mesh = ChunkedFusion(frames, outline, args).run(job);
    if (!mesh.numFaces() && !job.cancelled()) job.fail("No surface came out of the scan's depth images");
    return mesh;
}
