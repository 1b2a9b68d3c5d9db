#include "core/Fusion/IFusion.h"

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

Pixels8 predictedPicture(IFusion& engine) {
    const ColorRenderBuffer buffer = engine.getColorRenderBuffer();
    Pixels8 picture(buffer.width, buffer.height, 4);
    if (buffer.bytes) std::copy_n(buffer.bytes, picture.data.size(), picture.data.data());
    else std::transform(buffer.floats, buffer.floats + picture.data.size(), picture.data.data(), [](float value) { return uint8_t(value * 255 + 0.5f); });
    return picture;
}
