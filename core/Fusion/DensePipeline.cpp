#include "core/Fusion/DensePipeline.h"

#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"

#include <algorithm>

namespace kinectfusion {

namespace {
Eigen::Vector3i blocksFor(const Eigen::Vector3i& voxels) {
    return (voxels + Eigen::Vector3i::Constant(blockEdge - 1)) / blockEdge;
}
}  // namespace

VolumeData::VolumeData(const GlobalConfiguration& configuration)
    : VoxelVolume(blocksFor(configuration.volume_size).prod(), configuration.voxel_scale, configuration.truncation_distance),
      volume_size(configuration.volume_size), blocks(blocksFor(volume_size)), first_block(configuration.first_block), numbers_(blocks.prod()),
      sights_(numbers_.num_elems) {}

int VolumeData::find(const Eigen::Vector3i& inGrid) const {
    const Eigen::Vector3i block = inGrid - first_block;
    if ((block.array() < 0).any() || (block.array() >= blocks.array()).any()) return -1;
    return numbers_[size_t(block.x() + blocks.x() * (block.y() + blocks.y() * block.z()))] - 1;
}

void VolumeData::integrate(const DepthView& view, int firstRow, int lastRow) {
    auto place = [&](size_t i) {
        const int x = int(i) % blocks.x(), rest = int(i) / blocks.x();
        return Eigen::Vector3i(x, rest % blocks.y(), rest / blocks.y());
    };
    parallelFor(numbers_.num_elems, [&](size_t i) {
        const Eigen::Vector3i block = place(i);
        const bool open = block.y() * blockEdge < lastRow && (block.y() + 1) * blockEdge > firstRow;
        sights_[i] = open ? view.look(first_block + block) : DepthView::Hidden;
    }, 4096);
    seen_.clear();
    for (size_t i = 0; i < numbers_.num_elems; ++i) {
        if (!numbers_[i] && sights_[i] == DepthView::Surface) numbers_[i] = create(first_block + place(i)) + 1;
        if (numbers_[i] && DepthView::changes(DepthView::Sight(sights_[i]), hasInside(numbers_[i] - 1))) seen_.push_back(int(i));
    }
    parallelFor(seen_.size(), [&](size_t i) {
        const Eigen::Vector3i block = place(size_t(seen_[i])), corner = block * blockEdge;
        DepthView::Part part;
        part.from.y() = std::max(firstRow - corner.y(), 0);
        part.to = part.to.cwiseMin(volume_size - corner);
        part.to.y() = std::min(part.to.y(), lastRow - corner.y());
        const int number = numbers_[size_t(seen_[i])] - 1;
        const bool inside = view.fuse(voxels(number), first_block + block, part);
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
    return marching_cubes_tsdf(volume_, {.leastWeight = 2, .interpolate = false});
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
