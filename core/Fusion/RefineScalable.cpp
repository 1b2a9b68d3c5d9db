#include "core/Fusion/RefineFinish.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/DepthFiles.h"
#include "core/meshing/TriangleMeshObj.h"

#include <Eigen/LU>
#include <algorithm>
#include <chrono>
#include <cmath>
#include <omp.h>
#include <open3d/camera/PinholeCameraIntrinsic.h>
#include <open3d/geometry/RGBDImage.h>
#include <open3d/geometry/TriangleMesh.h>
#include <open3d/pipelines/integration/ScalableTSDFVolume.h>

using open3d::pipelines::integration::ScalableTSDFVolume;
using open3d::pipelines::integration::TSDFVolumeColorType;

namespace {
constexpr size_t readAhead = 32;  // frames

double secondsSince(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

open3d::geometry::RGBDImage depthInMetres(const Pixels16& millimetres, float maxDepth) {
    open3d::geometry::RGBDImage image;
    image.depth_.Prepare(millimetres.width, millimetres.height, 1, 4);
    auto* metres = reinterpret_cast<float*>(image.depth_.data_.data());
    for (size_t i = 0; i < millimetres.data.size(); ++i) {
        const float depth = float(millimetres.data[i]) / 1000;
        metres[i] = depth < maxDepth ? depth : 0;
    }
    return image;
}

void integrate(ScalableTSDFVolume& volume, const FrameData& frame, const Pixels16& depth, float maxDepth) {
    const Camera2& camera = frame.camera;
    const double x = double(depth.width) / camera.imageWidth, y = double(depth.height) / camera.imageHeight;
    const Eigen::Matrix3d k = camera.intrinsics.cast<double>();
    const open3d::camera::PinholeCameraIntrinsic intrinsic(depth.width, depth.height, k(0, 0) * x, k(1, 1) * y, k(0, 2) * x, k(1, 2) * y);
    volume.Integrate(depthInMetres(depth, maxDepth), intrinsic, camera.imagePose.cast<double>().inverse());
}

/// Integrates all frames whose depth can be read and returns their number.
size_t integrateAll(ScalableTSDFVolume& volume, const std::vector<FrameData>& frames, const RefineMeshArgs& args, const Job& job) {
    // The volume opens a small parallel region for each block, whose threads would wait longer than they work.
    // It names their number itself, so only the depth of regions stops it.
    struct OneThread {
        int before = omp_get_max_active_levels();
        OneThread() { omp_set_max_active_levels(0); }
        ~OneThread() { omp_set_max_active_levels(before); }
    } guard;
    size_t used = 0;
    std::vector<Pixels16> depths(readAhead);
    for (size_t i = 0; i < frames.size(); ++i) {
        if (!job.report(float(i) / float(frames.size()))) return 0;
        if (i % readAhead == 0)
            parallelFor(std::min(readAhead, frames.size() - i), [&](size_t k) {
                auto depth = readDepth(frames[i + k], args.min_confidence, args.use_weird_depth_offset);
                if (!depth) logLine("[Fusion/refine] Left out a frame: " + depth.reason());
                depths[k] = depth ? std::move(*depth) : Pixels16();
            });
        if (depths[i % readAhead].empty() || !frames[i].camera.imagePose.allFinite()) continue;
        integrate(volume, frames[i], depths[i % readAhead], args.max_depth);
        ++used;
    }
    return used;
}

/// Fuses all frames into one mesh and writes it to `path`.
SaveAnchorReturnInfo fuse(const std::string& path, const std::vector<FrameData>& frames, const RefineMeshArgs& args, const Job& job) {
    const double voxel = std::round(args.voxel_size_mm) / 1000;
    logFormat("Voxel length %.4f m, depth up to %.2f m", voxel, double(args.max_depth));
    const auto start = std::chrono::steady_clock::now();
    auto volume = std::make_unique<ScalableTSDFVolume>(voxel, args.truncation_dist_mm / 1000, TSDFVolumeColorType::NoColor, 16, 1);
    logLine("Integrating tsdf vol ... ");
    const size_t used = integrateAll(*volume, frames, args, job.part(0, 0.9f));
    const double integrated = secondsSince(start);
    SaveAnchorReturnInfo info;
    if (job.cancelled()) return info;
    if (!used) {
        job.fail("The scan has no depth images that can be read");
        return info;
    }
    auto mesh = volume->ExtractTriangleMesh();
    volume.reset();
    const double extracted = secondsSince(start);
    mesh->vertex_colors_.clear();
    mesh->vertex_normals_.clear();
    mesh->triangle_normals_.clear();
    if (!job.report(0.95f)) return info;
    if (mesh->triangles_.empty()) {
        job.fail("No surface came out of the scan's depth images");
        return info;
    }
    if (!write_triangle_mesh_obj(path, *mesh)) {
        job.fail("The refined mesh can't be written");
        return info;
    }
    info.numVerts = mesh->vertices_.size();
    info.numFaces = mesh->triangles_.size();
    info.success = 1;
    logFormat("  Done saving mesh:  integration: %5.2f s  extract:  %5.2f s  save:  %5.2f   -- %zu verts, %zu faces  ", integrated,
              extracted - integrated, secondsSince(start) - extracted, mesh->vertices_.size(), mesh->triangles_.size());
    return info;
}
}

SaveAnchorReturnInfo processFramesOpen3d(const std::string& framesFolder, const std::string& depthBase,
                                         const std::string& outPath, const RefineMeshArgs& args, const Job& job) {
    return refineFrames(framesFolder, depthBase, outPath, args,
                        {.smoothingIterations = args.smoothing_iterations - 1, .mediumQuality = args.use_medium_hq}, job,
                        [&](const std::string& path, const std::vector<FrameData>& frames, const Job& step) { return fuse(path, frames, args, step); });
}
