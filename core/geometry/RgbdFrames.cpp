#include "core/geometry/RgbdFrames.h"

#include "core/geometry/DepthFiles.h"

#include <Eigen/LU>
#include <algorithm>
#include <cstring>
#include <open3d/camera/PinholeCameraIntrinsic.h>
#include <open3d/geometry/PointCloud.h>
#include <open3d/geometry/RGBDImage.h>

using open3d::camera::PinholeCameraIntrinsic;
using open3d::geometry::Image, open3d::geometry::PointCloud, open3d::geometry::RGBDImage;

namespace {
constexpr double unitsPerMetre = 1000;

template <class T>
Image image_from(const Pixels<T>& pixels) {
    Image image;
    image.Prepare(pixels.width, pixels.height, pixels.channels, sizeof(T));
    std::memcpy(image.data_.data(), pixels.data.data(), image.data_.size());
    return image;
}

Result<Pixels8> colourOf(const FrameData& frame, int width, int height) {
    if (frame.imagePath.empty()) return Pixels8(width, height, 3);
    auto size = readImageSize(frame.imagePath);
    if (!size) return size.failure();
    int reduce = 1;
    while (reduce < 8 && size->width >= width * reduce * 2 && size->height >= height * reduce * 2) reduce *= 2;
    auto colour = readImage(frame.imagePath, 3, reduce);
    if (!colour || (colour->width == width && colour->height == height)) return colour;
    return resized(*colour, width, height);
}

/// Each depth becomes the mean of those around it that lie on the same surface. Still in millimetres.
PixelsF withoutNoise(const Pixels16& depth) {
    constexpr int sameSurface = 8;   // millimetres
    PixelsF smooth(depth.width, depth.height);
    for (int y = 0; y < depth.height; ++y)
        for (int x = 0; x < depth.width; ++x) {
            const int own = depth.at(x, y);
            if (!own) continue;
            int sum = 0, count = 0;
            for (int v = std::max(y - 1, 0); v <= std::min(y + 1, depth.height - 1); ++v)
                for (int u = std::max(x - 1, 0); u <= std::min(x + 1, depth.width - 1); ++u)
                    if (const int other = depth.at(u, v); std::abs(other - own) <= sameSurface) sum += other, ++count;
            smooth.at(x, y) = float(sum) / float(count);
        }
    return smooth;
}

template <class Depth>
Result<std::shared_ptr<RGBDImage>> rgbdOf(const FrameData& frame, const Depth& depth, bool intensity, float maxDepth) {
    auto colour = colourOf(frame, depth.width, depth.height);
    if (!colour) return colour.failure();
    return RGBDImage::CreateFromColorAndDepth(image_from(*colour), image_from(depth), unitsPerMetre, maxDepth, intensity);
}

PinholeCameraIntrinsic scaledTo(const Camera2& camera, int width, int height) {
    const double x = double(width) / camera.imageWidth, y = double(height) / camera.imageHeight;
    const Eigen::Matrix3d k = camera.intrinsics.cast<double>();
    return {width, height, k(0, 0) * x, k(1, 1) * y, k(0, 2) * x, k(1, 2) * y};
}

Pixels16 nearest(const Pixels16& from, int width, int height) {
    Pixels16 to(width, height);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) to.at(x, y) = from.at(int(int64_t(x) * from.width / width), int(int64_t(y) * from.height / height));
    return to;
}
}

Result<std::shared_ptr<RGBDImage>> load_rgbd(const FrameData& frame, int minConfidence, bool nearCorrection, bool intensity, float maxDepth) {
    auto depth = readDepth(frame, minConfidence, nearCorrection);
    if (!depth) return depth.failure();
    return rgbdOf(frame, *depth, intensity, maxDepth);
}

Result<std::shared_ptr<PointCloud>> load_cloud(const FrameData& frame, const CloudOptions& options) {
    auto depth = readDepth(frame, 0, options.sensorOffset);
    if (!depth) return depth.failure();
    if (options.filterDepthEdges) *depth = run_filter_depth_edges(*depth, 2.77f);
    dropUncertain(*depth, frame, options.minConfidence);
    if (options.resizeDepthToImage) *depth = nearest(*depth, int(frame.camera.imageWidth), int(frame.camera.imageHeight));

    const PinholeCameraIntrinsic intrinsic = scaledTo(frame.camera, depth->width, depth->height);
    Eigen::Matrix4d cameraFromTarget = Eigen::Matrix4d::Identity();
    if (options.worldCoordinates) cameraFromTarget = frame.camera.imagePose.cast<double>().inverse();
    std::shared_ptr<PointCloud> cloud;
    if (options.colour) {
        auto rgbd = options.smooth ? rgbdOf(frame, withoutNoise(*depth), false, options.maxDepth) : rgbdOf(frame, *depth, false, options.maxDepth);
        if (!rgbd) return rgbd.failure();
        cloud = PointCloud::CreateFromRGBDImage(**rgbd, intrinsic, cameraFromTarget);
    } else {
        const Image image = options.smooth ? image_from(withoutNoise(*depth)) : image_from(*depth);
        cloud = PointCloud::CreateFromDepthImage(*image.ConvertDepthToFloatImage(unitsPerMetre, options.maxDepth), intrinsic, cameraFromTarget);
    }
    if (options.normals) cloud->EstimateNormals(open3d::geometry::KDTreeSearchParamHybrid(options.normalRadius, 30));
    return cloud;
}

Result<PinholeCameraIntrinsic> load_intrinsic(const FrameData& frame, bool resizeDepthToImage) {
    const Camera2& camera = frame.camera;
    if (resizeDepthToImage) return scaledTo(camera, int(camera.imageWidth), int(camera.imageHeight));
    auto size = readImageSize(frame.depthPath);
    if (!size) return size.failure();
    return scaledTo(camera, size->width, size->height);
}

Pixels16 run_filter_depth_edges(const Pixels16& millimetres, float threshold) {
    const int width = millimetres.width, height = millimetres.height;
    if (width < 3 || height < 3) return millimetres;
    auto mirrored = [](int i, int size) { return i < 0 ? -i : i >= size ? 2 * size - 2 - i : i; };
    // The derivative along one axis and the smoothing across it.
    constexpr double rise[5] = {-1, -2, 0, 2, 1}, smooth[5] = {1, 4, 6, 4, 1};
    Pixels<double> risenX(width, height), smoothedX(width, height), strength(width, height);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int k = 0; k < 5; ++k) {
                const double metres = millimetres.at(mirrored(x + k - 2, width), y) / unitsPerMetre;
                risenX.at(x, y) += rise[k] * metres;
                smoothedX.at(x, y) += smooth[k] * metres;
            }
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            double alongX = 0, alongY = 0;
            for (int k = 0; k < 5; ++k) {
                const int row = mirrored(y + k - 2, height);
                alongX += smooth[k] * risenX.at(x, row);
                alongY += rise[k] * smoothedX.at(x, row);
            }
            strength.at(x, y) = std::max(alongX, alongY);
        }
    Pixels16 kept = millimetres;
    auto steep = [&](int x, int y) { return x >= 0 && y >= 0 && x < width && y < height && strength.at(x, y) > threshold; };
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            if (steep(x, y) || steep(x - 1, y) || steep(x + 1, y) || steep(x, y - 1) || steep(x, y + 1)) kept.at(x, y) = 0;
    return kept;
}
