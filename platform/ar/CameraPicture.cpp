#include "platform/ar/CameraPicture.h"

#include "platform/ar/Scenery.h"

#include <Eigen/LU>
#include <algorithm>

namespace ar {
namespace {
constexpr float near = 0.02f;      // metres
constexpr int smallWidth = 640;    // of photographs that stand in until there is scenery
}

Eigen::Matrix4f clipFromCamera(const Frame& frame, float w, float h) {
    // Whole numbers of the intrinsics are the middles of pixels.
    const Eigen::Matrix3f& k = frame.intrinsics;
    const float scale = std::max(w / float(frame.imageWidth), h / float(frame.imageHeight));
    Eigen::Matrix4f clip = Eigen::Matrix4f::Zero();
    clip(0, 0) = 2 * scale * k(0, 0) / w, clip(0, 2) = -2 * scale * (k(0, 2) + 0.5f - float(frame.imageWidth) / 2) / w;
    clip(1, 1) = 2 * scale * k(1, 1) / h, clip(1, 2) = 2 * scale * (k(1, 2) + 0.5f - float(frame.imageHeight) / 2) / h;
    clip(2, 3) = near, clip(3, 2) = -1;
    return clip;
}

view3d::Frame cameraPicture(const Frame& frame, int width, int height) {
    view3d::Frame picture;
    picture.width = width, picture.height = height;
    picture.resting = false;
    picture.top = picture.bottom = {0, 0, 0};
    picture.viewFromWorld = frame.worldFromCamera.inverse();
    picture.clipFromView = clipFromCamera(frame, float(width), float(height));

    if (const SceneryPtr scenery = frame.content->scenery()) {
        picture.backdrop = scenery->items;
        for (view3d::DrawItem& item : picture.backdrop) item.worldFromModel = frame.worldFromPlace * item.worldFromModel;
    } else if (const auto photograph = frame.colour(std::min(smallWidth, std::max(width, 1)))) {
        picture.backdrop.push_back(overCamera(frame, std::make_shared<view3d::Texture>(*photograph, 1)));
    }
    return picture;
}

view3d::DrawItem overCamera(const Frame& frame, view3d::TexturePtr picture) {
    static const auto square = std::make_shared<const view3d::Geometry>(
        view3d::GeometryData{.positions = {0, 0, 0, 1, 0, 0, 0, 1, 0, 1, 1, 0}, .normals = {}, .colors = {}, .texcoords = {0, 0, 1, 0, 0, 1, 1, 1}, .indices = {0, 2, 1, 1, 2, 3}});
    view3d::DrawItem item;
    item.geometry = square;
    item.material.texture = std::move(picture);
    item.material.lit = item.material.readsDepth = item.material.writesDepth = false;
    item.material.doubleSided = true;
    const Eigen::Matrix3f& k = frame.intrinsics;
    Eigen::Matrix4f cameraFromSquare = Eigen::Matrix4f::Identity();   // a metre in front of the camera
    cameraFromSquare(0, 0) = float(frame.imageWidth) / k(0, 0), cameraFromSquare(0, 3) = (-0.5f - k(0, 2)) / k(0, 0);
    cameraFromSquare(1, 1) = -float(frame.imageHeight) / k(1, 1), cameraFromSquare(1, 3) = (0.5f + k(1, 2)) / k(1, 1);
    cameraFromSquare(2, 3) = -1;
    item.worldFromModel = frame.worldFromCamera * cameraFromSquare;
    return item;
}

}
