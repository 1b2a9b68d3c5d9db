#include "core/tex/texture_view.h"

#include "core/base/Log.h"
#include "core/scene/Image.h"
#include "core/tex/projection.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>

namespace tex {
namespace {

float cross(const Eigen::Vector2f& a, const Eigen::Vector2f& b) { return a.x() * b.y() - a.y() * b.x(); }

}

TextureView::TextureView(const FrameData& frame, float scale)
    : frame_(frame), camera_pos_(frame.camera.imagePose.topRightCorner<3, 1>()) {
    auto size = readImageSize(frame_.imagePath);
    if (!size) {
        logLine(size.reason());
        damaged_ = true;
        return;
    }
    full_ = *size;
    resize(int(std::lround(scale * float(size->width))), int(std::lround(scale * float(size->height))));
}

void TextureView::resize(int width, int height) {
    width_ = width, height_ = height;
    const Camera2& camera = frame_.camera;
    pixel_from_world_ = pixelFromWorld(camera, float(width) / float(camera.imageWidth), float(height) / float(camera.imageHeight));
}

void TextureView::scale(float factor) {
    if (!width_) return;
    resize(std::clamp(int(std::lround(factor * float(width_))), 1, full_.width),
           std::clamp(int(std::lround(factor * float(height_))), 1, full_.height));
}

bool TextureView::load_image() {
    if (!image_.empty()) return true;
    if (!width_) return false;
    int reduce = 1;  // decoding at a fraction of the size saves most of the time
    while (reduce < 8 && full_.width >= 2 * reduce * width_ && full_.height >= 2 * reduce * height_) reduce *= 2;
    auto image = readImage(frame_.imagePath, 0, reduce);
    if (!image) {
        logLine(image.reason());
        damaged_ = true;
        return false;
    }
    has_colour_ = image->channels > 1;
    if (image->channels != 3) {
        Pixels8 colours(image->width, image->height, 3);
        for (size_t i = 0; i < size_t(image->width) * size_t(image->height); ++i)
            for (size_t c = 0; c < 3; ++c) colours.data[3 * i + c] = image->data[image->channels * i + (has_colour_ ? c : 0)];
        *image = std::move(colours);
    }
    image_ = image->width == width_ && image->height == height_ ? std::move(*image) : resized(*image, width_, height_);
    return true;
}

Eigen::Vector2f TextureView::pixel_coords(const Eigen::Vector3f& world) const {
    Eigen::Vector3f p = pixel_from_world_.leftCols<3>() * world + pixel_from_world_.col(3);
    if (!(p.z() > 0)) return Eigen::Vector2f::Constant(std::numeric_limits<float>::quiet_NaN());
    return {p.x() / p.z(), p.y() / p.z()};
}

void TextureView::get_face_info(const Eigen::Vector2f& a, const Eigen::Vector2f& b, const Eigen::Vector2f& c, FaceViewInfo& info) const {
    assert(valid_pixel(a) && valid_pixel(b) && valid_pixel(c));
    float twiceArea = cross(b - a, c - a);
    info.quality = std::abs(twiceArea) / 2;
    if (info.quality < std::numeric_limits<float>::epsilon()) {
        info.quality = 0;
        return;
    }

    Eigen::Array3i sum(0, 0, 0);
    int count = 0;
    if (info.quality > 0.5f) {
        Eigen::Vector2f low = a.cwiseMin(b).cwiseMin(c), high = a.cwiseMax(b).cwiseMax(c);
        // Weights of b and c at a pixel's centre are linear in x and y.
        Eigen::Vector2f towardsB = Eigen::Vector2f(c.y() - a.y(), a.x() - c.x()) / twiceArea;
        Eigen::Vector2f towardsC = Eigen::Vector2f(a.y() - b.y(), b.x() - a.x()) / twiceArea;
        for (int y = int(std::ceil(low.y())); float(y) <= high.y(); ++y)
            for (int x = int(std::ceil(low.x())); float(x) <= high.x(); ++x) {
                Eigen::Vector2f p = Eigen::Vector2f(float(x), float(y)) - a;
                float wb = towardsB.dot(p), wc = towardsC.dot(p);
                if (wb < 0 || wc < 0 || wb + wc > 1) continue;
                const uint8_t* pixel = &image_.at(x, y);
                sum += Eigen::Array3i(pixel[0], pixel[1], pixel[2]);
                ++count;
            }
    }
    if (count) info.mean_colour = sum.cast<float>() / (255.f * float(count));
    else info.mean_colour = (image::colour_at(image_, a) + image::colour_at(image_, b) + image::colour_at(image_, c)) / (3 * 255.f);
}

}
