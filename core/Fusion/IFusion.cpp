#include "core/Fusion/IFusion.h"

#include "core/Fusion/DepthView.h"

#include <algorithm>

FusionSetupArgs fusionSetup(const DepthFrame& first, ImageSize image, float voxelScale, bool dense) {
    const int shrink = dense ? 6 : 5;
    FusionSetupArgs args;
    args.voxel_scale = voxelScale;
    args.truncation_distance = voxelScale * (dense ? 4 : 6);
    args.image_width = image.width;
    args.image_height = image.height;
    args.focal_x = first.intrinsics(0, 0);
    args.focal_y = first.intrinsics(1, 1);
    args.principal_x = first.intrinsics(0, 2);
    args.principal_y = first.intrinsics(1, 2);
    args.depth_width = first.depth.width;
    args.depth_height = first.depth.height;
    args.render_width = std::max(image.width / shrink, first.depth.width);
    args.render_height = std::max(image.height / shrink, first.depth.height);
    args.initial_pose = first.worldFromCamera;
    return args;
}

Result<DepthFrame> load_depth_image(const FrameData& frame, int minConfidence, bool hasOffset) {
    constexpr float farthest = 6;  // metres
    auto read = readDepthFrame(frame, minConfidence, hasOffset);
    if (read)
        for (float& depth : read->depth.data)
            if (depth > farthest) depth = 0;
    return read;
}

void fitToSetup(DepthFrame& saved, const FusionSetupArgs& args) {
    const CameraParameters camera = cameraOf(saved).scaledTo(args.image_width, args.image_height);
    saved.intrinsics << camera.focal_x, 0, camera.principal_x, 0, camera.focal_y, camera.principal_y, 0, 0, 1;
}

Pixels8 predictedPicture(IFusion& engine) {
    const ColorRenderBuffer buffer = engine.getColorRenderBuffer();
    Pixels8 picture(buffer.width, buffer.height, 4);
    if (buffer.bytes) std::copy_n(buffer.bytes, picture.data.size(), picture.data.data());
    else std::transform(buffer.floats, buffer.floats + picture.data.size(), picture.data.data(), [](float value) { return uint8_t(value * 255 + 0.5f); });
    return picture;
}
