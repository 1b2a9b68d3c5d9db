#include "core/Fusion/Fusion.h"

#include <algorithm>

void Fusion::setup(const FusionSetupArgs& args) {
    LiveEngine::setup(args);
    pipeline_ = std::make_unique<kinectfusion::Pipeline>(
        camera(), kinectfusion::GlobalConfiguration{args.volume_size, args.voxel_scale, args.truncation_distance});
    // The first camera stands in the middle, half a metre up: a user looks down more than up.
    volumeFromWorld_ = (args.volume_size / 2).cast<float>() * args.voxel_scale + Eigen::Vector3f(0, 0.5f, 0) -
                       args.initial_pose.topRightCorner<3, 1>();
    image_ = PixelsF(args.render_width, args.render_height, 4);
}

CameraParameters Fusion::camera() const {
    return {setup_.image_width, setup_.image_height, setup_.focal_x, setup_.focal_y, setup_.principal_x, setup_.principal_y};
}

Eigen::Matrix4f Fusion::arkitToInternal(const Eigen::Matrix4f& worldFromCamera) const {
    Eigen::Matrix4f pose = flipCameraAxes(worldFromCamera);
    pose.topRightCorner<3, 1>() += volumeFromWorld_;
    return pose;
}

bool Fusion::integrate(const DepthFrame& frame) {
    if (frame.depth.empty() || !beginFrame(frame.worldFromCamera)) return false;
    runFrame([this, depth = frame.depth, pose = arkitToInternal(frame.worldFromCamera)]() mutable {
        if (setup_.use_weird_depth_offset)
            for (float& d : depth.data) d -= depthOffset;
        pipeline_->process_live_frame(depth, pose);
    });
    return true;
}

void Fusion::show(const std::vector<Eigen::Array4f>& colors) {
    std::copy_n(colors[0].data(), image_.data.size(), image_.data.data());
}

ColorRenderBuffer Fusion::getColorRenderBuffer() {
    return {std::unique_lock(picture_), image_.width, image_.height, nullptr, image_.data.data()};
}

SaveAnchorReturnInfo Fusion::saveMesh(const std::string& path, const Job& job) {
    SaveAnchorReturnInfo written;
    runAndWait([&] { written = pipeline_->save_mesh(path, -volumeFromWorld_, job); });
    return written;
}
