#include "core/Fusion/RefineFinish.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/DepthFiles.h"
#include "core/meshing/TriangleMeshObj.h"

#include <Eigen/LU>
#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <map>
#include <omp.h>
#include <open3d/camera/PinholeCameraIntrinsic.h>
#include <open3d/geometry/RGBDImage.h>
#include <open3d/geometry/TriangleMesh.h>
#include <open3d/pipelines/integration/ScalableTSDFVolume.h>
#include <open3d/pipelines/integration/UniformTSDFVolume.h>
#include <optional>

using open3d::pipelines::integration::ScalableTSDFVolume;
using open3d::pipelines::integration::TSDFVolumeColorType;
using open3d::pipelines::integration::UniformTSDFVolume;

namespace {
constexpr size_t readAhead = 32;  // frames

double secondsSince(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

/// A frame in the volume's terms.
struct View {
    open3d::geometry::RGBDImage image;                 ///< depth in metres, 0 where there is none
    open3d::camera::PinholeCameraIntrinsic intrinsic;
    Eigen::Matrix4d cameraFromWorld;
    std::vector<Eigen::Vector3i> units;                ///< the blocks of the volume within the truncation distance of its points
};

bool before(const Eigen::Vector3i& a, const Eigen::Vector3i& b) {
    return std::lexicographical_compare(a.data(), a.data() + 3, b.data(), b.data() + 3);
}

std::optional<View> viewOf(const FrameData& frame, const ScalableTSDFVolume& volume, const RefineMeshArgs& args) {
    const Camera2& camera = frame.camera;
    auto millimetres = readDepth(frame, args.min_confidence, args.use_weird_depth_offset);
    if (!millimetres) logLine("[Fusion/refine] Left out a frame: " + millimetres.reason());
    if (!millimetres || millimetres->empty() || !camera.imagePose.allFinite()) return {};

    const int width = millimetres->width, height = millimetres->height;
    const double x = double(width) / camera.imageWidth, y = double(height) / camera.imageHeight;
    const Eigen::Matrix3d k = camera.intrinsics.cast<double>();
    const double focalX = k(0, 0) * x, focalY = k(1, 1) * y, centreX = k(0, 2) * x, centreY = k(1, 2) * y;
    const Eigen::Matrix4d worldFromCamera = camera.imagePose.cast<double>();
    View view{{}, {width, height, focalX, focalY, centreX, centreY}, worldFromCamera.inverse(), {}};
    view.image.depth_.Prepare(width, height, 1, 4);
    auto* metres = reinterpret_cast<float*>(view.image.depth_.data_.data());

    std::array<Eigen::Vector3i, 2> last{Eigen::Vector3i::Constant(INT32_MAX), Eigen::Vector3i::Zero()};
    const Eigen::Vector3d reach = Eigen::Vector3d::Constant(volume.sdf_trunc_);
    for (int v = 0; v < height; ++v)
        for (int u = 0; u < width; ++u, ++metres) {
            const float depth = float(millimetres->at(u, v)) / 1000;
            *metres = depth < args.max_depth ? depth : 0;
            if (*metres <= 0) continue;
            const Eigen::Vector3d ray((u - centreX) / focalX, (v - centreY) / focalY, 1);
            const Eigen::Vector3d point = worldFromCamera.topLeftCorner<3, 3>() * ray * *metres + worldFromCamera.topRightCorner<3, 1>();
            if (!(point.cwiseAbs().maxCoeff() < 1e5)) continue;  // a broken camera
            auto unitAt = [&](const Eigen::Vector3d& p) -> Eigen::Vector3i { return (p / volume.volume_unit_length_).array().floor().matrix().cast<int>(); };
            const std::array range{unitAt(point - reach), unitAt(point + reach)};
            if (range == last) continue;
            last = range;
            for (int ux = range[0].x(); ux <= range[1].x(); ++ux)
                for (int uy = range[0].y(); uy <= range[1].y(); ++uy)
                    for (int uz = range[0].z(); uz <= range[1].z(); ++uz) view.units.emplace_back(ux, uy, uz);
        }
    std::sort(view.units.begin(), view.units.end(), before);
    view.units.erase(std::unique(view.units.begin(), view.units.end()), view.units.end());
    return view;
}

/// The volume's blocks again: its own table is slow, since its keys collide.
using Units = std::map<Eigen::Vector3i, ScalableTSDFVolume::VolumeUnit*, decltype(&before)>;

/// What the volume's own `Integrate` does, but with its blocks on all cores.
void integrate(ScalableTSDFVolume& volume, Units& known, const View& view) {
    std::vector<ScalableTSDFVolume::VolumeUnit*> units;
    for (const Eigen::Vector3i& index : view.units) {
        auto& unit = known[index];
        if (!unit) unit = &volume.volume_units_[index];
        unit->index_ = index;
        units.push_back(unit);
    }
    const auto distances = open3d::geometry::Image::CreateDepthToCameraDistanceMultiplierFloatImage(view.intrinsic);
    parallelRanges(units.size(), 8, [&](size_t begin, size_t end) {
        // A block would open a parallel region of its own and name the number of threads, so only the depth of regions stops it.
        struct OneThread {
            int before = omp_get_max_active_levels();
            OneThread() { omp_set_max_active_levels(0); }
            ~OneThread() { omp_set_max_active_levels(before); }
        } guard;
        for (size_t i = begin; i < end; ++i) {
            auto& block = units[i]->volume_;
            if (!block)
                block = std::make_shared<UniformTSDFVolume>(volume.volume_unit_length_, volume.volume_unit_resolution_, volume.sdf_trunc_,
                                                            volume.color_type_, units[i]->index_.cast<double>() * volume.volume_unit_length_);
            block->IntegrateWithDepthToCameraDistanceMultiplier(view.image, view.intrinsic, view.cameraFromWorld, *distances);
        }
    });
}

/// Integrates all frames whose depth can be read and returns their number.
size_t integrateAll(ScalableTSDFVolume& volume, const std::vector<FrameData>& frames, const RefineMeshArgs& args, const Job& job) {
    size_t used = 0;
    Units units(before);
    std::vector<std::optional<View>> views(readAhead);
    for (size_t i = 0; i < frames.size(); ++i) {
        if (!job.report(float(i) / float(frames.size()))) return 0;
        if (i % readAhead == 0)
            parallelFor(std::min(readAhead, frames.size() - i), [&](size_t k) { views[k] = viewOf(frames[i + k], volume, args); });
        if (!views[i % readAhead]) continue;
        integrate(volume, units, *views[i % readAhead]);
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
