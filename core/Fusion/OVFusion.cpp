#include "core/Fusion/OVFusion.h"

#include "core/Fusion/MarchingCubes.h"
#include "core/base/Log.h"
#include "core/geometry/ObjText.h"

#include <cmath>

namespace {
constexpr float leastDepth = 0.02f, leastFusedDepth = 0.06f;
constexpr int doubtedFrames = 6;   // of so many that leave a place out, one takes back a frame that had it in
}  // namespace

void OVFusion::setup(const FusionSetupArgs& args) {
    LiveEngine::setup(args);
    camera_ = {args.image_width, args.image_height, args.focal_x, args.focal_y, args.principal_x, args.principal_y};
    volume_ = std::make_unique<hashedfusion::HashedVolume>(args.voxel_scale, args.truncation_distance);
    image_ = Pixels8(args.render_width, args.render_height, 4);
    logLine("[OVFusion] - setup:");
}

void OVFusion::setSaliencyBuffer(PixelsF map) {
    std::lock_guard lock(masks_);
    saliency_ = std::move(map);
}

void OVFusion::setSegmentationBuffer(Pixels8 image) {
    std::lock_guard lock(masks_);
    segmentation_ = std::move(image);
}

PixelsF OVFusion::maskedDepth(const DepthFrame& frame, PixelsF* others) const {
    std::lock_guard lock(masks_);
    PixelsF depth = frame.depth;
    const int width = depth.width, height = depth.height, least = leastConfidence_;
    const float offset = setup_.use_weird_depth_offset ? depthOffset : 0, most = maxDepth_;
    const bool hasConfidence = frame.confidence.width == width && frame.confidence.height == height;
    const DepthMaskMode mode = maskMode_;
    const bool salient = mode == DepthMaskModeSaliency && !saliency_.empty();
    const bool segmented = mode == DepthMaskModeSegmentation && !segmentation_.empty();
    if (others && salient) *others = PixelsF(width, height);
    auto under = [&](const auto& mask, int x, int y) { return mask.at(x * mask.width / width, y * mask.height / height); };
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            float& d = depth.at(x, y);
            d -= offset;
            bool keep = d > leastDepth && d <= most;  // false for what is no number
            if (hasConfidence) keep &= frame.confidence.at(x, y) >= least;
            if (salient && keep && under(saliency_, x, y) < 0.5f) {
                if (others) others->at(x, y) = d;
                keep = false;
            }
            if (segmented) keep &= under(segmentation_, x, y) >= 50;
            if (mode == DepthMaskModeCenter)
                keep &= std::hypot(float(x) / float(width) - 0.5f, float(y) / float(height) - 0.5f) <= 0.2f;
            if (!keep) d = 0;
        }
    return depth;
}

bool OVFusion::integrate(const DepthFrame& frame) {
    if (frame.depth.empty()) {
        logLine(" -- depth was null, return");
        return false;
    }
    if (!beginFrame(frame.worldFromCamera)) return false;
    CameraParameters camera{setup_.image_width, setup_.image_height, frame.intrinsics(0, 0), frame.intrinsics(1, 1),
                            frame.intrinsics(0, 2), frame.intrinsics(1, 2)};
    PixelsF others;
    PixelsF masked = maskedDepth(frame, &others);
    runFrame([this, camera, depth = std::move(masked), others = std::move(others), pose = flipCameraAxes(frame.worldFromCamera)] {
        camera_ = camera;
        const DepthView view(depth.data.data(), camera.scaledTo(depth.width, depth.height), pose, volume_->voxelScale,
                             volume_->truncation);
        volume_->allocate(depth, view, leastFusedDepth, maxDepth_);
        volume_->integrate(view);
        if (maskMode_ != DepthMaskModeSaliency) wantsObjectOnly_ = false;   // the rest was wanted as well: it stays
        if (!others.empty()) {
            const DepthView rest(others.data.data(), camera.scaledTo(others.width, others.height), pose, volume_->voxelScale, volume_->truncation);
            volume_->leaveOut(rest, wantsObjectOnly_ && ++framesLeftOut_ % doubtedFrames == 0);
        }
        fillRatio_ = float(volume_->numBlocks()) / float(volume_->maxBlocks());
    });
    return true;
}

Eigen::Matrix4f OVFusion::volumeFromCamera(const Eigen::Matrix4f& worldFromCamera) const { return flipCameraAxes(worldFromCamera); }

void OVFusion::show(const std::vector<Eigen::Array4f>& colors) {
    const float* values = colors[0].data();
    uint8_t* bytes = image_.data.data();
    for (size_t i = 0, size = image_.data.size(); i < size; ++i) bytes[i] = uint8_t(int(values[i] * 255 + 0.5f));
}

ColorRenderBuffer OVFusion::getColorRenderBuffer() {
    return {std::unique_lock(picture_), image_.width, image_.height, image_.data.data(), nullptr};
}

PixelsF OVFusion::getRangeImage(const Eigen::Matrix4f& worldFromCamera) {
    PixelsF depths;
    runAndWait([&] {
        depths = searchedDepths(*volume_, camera_.scaledTo(setup_.render_width, setup_.render_height), volumeFromCamera(worldFromCamera));
    });
    return depths;
}

SaveAnchorReturnInfo OVFusion::saveMesh(const std::string& path, const Job& job) {
    SaveAnchorReturnInfo written;
    runAndWait([&] {
        const SimpleObjMesh mesh = inMetres(marching_cubes_tsdf(*volume_, {.leastWeight = leastWeight()}), volume_->voxelScale, Eigen::Vector3f::Zero());
        written.numVerts = mesh.numVertices(), written.numFaces = mesh.numFaces();
        if (auto saved = writeObj(path, mesh, {"# " + std::string(productAddress) + "\n"})) written.success = 1;
        else job.fail(saved.reason());

        Eigen::Vector3d sum = Eigen::Vector3d::Zero();
        for (size_t i = 0; i < mesh.indices.size(); i += 3) sum += Eigen::Vector3f::Map(&mesh.positions[mesh.indices[i] * size_t(3)]).cast<double>();
        if (mesh.numFaces()) written.offset = (sum / -double(mesh.numFaces())).cast<float>();
        if (written.success) logFormat("[OVFusion]  Saved raw mesh to %zu verts, %zu faces", mesh.numVertices(), mesh.numFaces());
    });
    return written;
}
