#include "core/Fusion/DensePipeline.h"

#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"

#include <algorithm>

namespace kinectfusion {

namespace {
constexpr int regionEdge = 4;   // blocks

Eigen::Vector3i blocksFor(const Eigen::Vector3i& voxels) {
    return (voxels + Eigen::Vector3i::Constant(blockEdge - 1)) / blockEdge;
}
}  // namespace

VolumeData::VolumeData(const GlobalConfiguration& configuration)
    : VoxelVolume(blocksFor(configuration.volume_size).prod(), configuration.voxel_scale, configuration.truncation_distance),
      volume_size(configuration.volume_size), blocks(blocksFor(volume_size)), first_block(configuration.first_block), numbers_(blocks.prod()) {
    for (int z = 0; z < blocks.z(); z += regionEdge)
        for (int y = 0; y < blocks.y(); y += regionEdge)
            for (int x = 0; x < blocks.x(); x += regionEdge)
                regions_.push_back({{x, y, z}, (Eigen::Array3i(x, y, z) + regionEdge).min(blocks.array())});
}

int VolumeData::find(const Eigen::Vector3i& inGrid) const {
    const Eigen::Vector3i block = inGrid - first_block;
    if ((block.array() < 0).any() || (block.array() >= blocks.array()).any()) return -1;
    return numbers_[size_t(placeOf(block))] - 1;
}

void VolumeData::integrate(const DepthView& view, int firstRow, int lastRow) {
    parallelFor(regions_.size(), [&](size_t r) {
        Region& region = regions_[r];
        region.seen.clear();
        if (!DepthView::changes(view.look(first_block + region.from, regionEdge), region.used)) return;
        for (int z = region.from.z(); z < region.to.z(); ++z)
            for (int y = region.from.y(); y < region.to.y(); ++y)
                for (int x = region.from.x(); x < region.to.x() && y * blockEdge < lastRow && (y + 1) * blockEdge > firstRow; ++x) {
                    const int place = placeOf({x, y, z}), number = numbers_[size_t(place)] - 1;
                    if (DepthView::changes(view.look(first_block + Eigen::Vector3i(x, y, z)), number >= 0 && hasInside(number))) region.seen.push_back(place);
                }
    }, 8);
    seen_.clear();
    for (Region& region : regions_)
        for (int place : region.seen) {
            int& number = numbers_[size_t(place)];
            if (!number) number = create(first_block + Eigen::Vector3i(place % blocks.x(), place / blocks.x() % blocks.y(), place / (blocks.x() * blocks.y()))) + 1;
            region.used = true;
            seen_.push_back(number - 1);
        }
    parallelFor(seen_.size(), [&](size_t i) {
        const int number = seen_[i];
        const Eigen::Vector3i corner = (position(number) - first_block) * blockEdge;
        DepthView::Part part;
        part.from.y() = std::max(firstRow - corner.y(), 0);
        part.to = part.to.cwiseMin(volume_size - corner);
        part.to.y() = std::min(part.to.y(), lastRow - corner.y());
        const bool inside = view.fuse(voxels(number), position(number), part);
        // The other rows keep what they have.
        setInside(number, inside || (hasInside(number) && part.to.y() - part.from.y() < blockEdge));
    }, 32);
}

Pipeline::Pipeline(const CameraParameters& camera, const GlobalConfiguration& configuration)
    : camera_(camera), volume_(configuration) {}

void Pipeline::process_frame(const PixelsF& depth, const Eigen::Matrix4f& worldFromCamera) {
    const DepthView view(depth.data.data(), camera_.scaledTo(depth.width, depth.height), worldFromCamera,
                         volume_.voxelScale, volume_.truncation);
    volume_.integrate(view, 0, volume_.volume_size.y());
}

void Pipeline::process_live_frame(const PixelsF& depth, const Eigen::Matrix4f& worldFromCamera) {
    const DepthView view(depth.data.data(), camera_.scaledTo(depth.width, depth.height), worldFromCamera,
                         volume_.voxelScale, volume_.truncation);
    const int half = volume_.volume_size.y() / 2;
    const bool upper = frameCounter_++ % 2 == 0;
    volume_.integrate(view, upper ? half : 0, upper ? volume_.volume_size.y() : half);
}

IsoMesh Pipeline::extract_mesh() const {
    return marching_cubes_tsdf(volume_, {.leastWeight = 2 * sureWeight, .interpolate = false});
}

SaveAnchorReturnInfo Pipeline::save_mesh(const std::string& path, const Eigen::Vector3f& offset, const Job& job) const {
    IsoMesh mesh = extract_mesh();
    laplacian_smooth(mesh, 2);
    SaveAnchorReturnInfo written;
    written.numVerts = mesh.num_vertices(), written.numFaces = mesh.num_triangles();
    if (auto saved = writeObj(path, inMetres(std::move(mesh), volume_.voxelScale, offset), {"# " + std::string(productAddress) + "\n"})) written.success = 1;
    else job.fail(saved.reason());
    return written;
}

}  // namespace kinectfusion
