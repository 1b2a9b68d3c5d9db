#include "core/base/PixelTools.h"

#include "core/base/Parallel.h"
#include "core/base/PixelsMat.h"

#include <opencv2/imgproc.hpp>

using Eigen::Vector2f;

Pixels8 withChannels(const Pixels8& image, int channels) {
    if (image.channels == channels) return image;
    Pixels8 converted(image.width, image.height, channels, 255);
    parallelFor(size_t(image.height), [&](size_t y) {
        const uint8_t* from = image.row(int(y));
        uint8_t* to = converted.row(int(y));
        for (int x = 0; x < image.width; ++x, from += image.channels, to += channels) {
            if (image.channels < 3) std::fill_n(to, std::min(channels, 3), *from);
            else if (channels < 3) *to = uint8_t((299 * from[0] + 587 * from[1] + 114 * from[2] + 500) / 1000);
            else std::copy_n(from, 3, to);
        }
    }, 64);
    return converted;
}

std::optional<Pixels8> cropped(const Pixels8& image, const PixelRect& part) {
    if (part.x < 0 || part.y < 0 || part.width <= 0 || part.height <= 0 || part.width > image.width - part.x || part.height > image.height - part.y) return {};
    Pixels8 result(part.width, part.height, image.channels);
    for (int y = 0; y < part.height; ++y) std::copy_n(&image.at(part.x, part.y + y), size_t(part.width) * size_t(image.channels), result.row(y));
    return result;
}

std::optional<Pixels8> perspectiveCorrectedImage(const Pixels8& image, const std::array<Vector2f, 4>& corners) {
    const auto& [topLeft, topRight, bottomLeft, bottomRight] = corners;
    // Each corner must turn the same way round.
    const std::array around{topLeft, topRight, bottomRight, bottomLeft};
    int right = 0, left = 0;
    for (size_t i = 0; i < 4; ++i) {
        const Vector2f before = around[(i + 1) % 4] - around[i], after = around[(i + 2) % 4] - around[(i + 1) % 4];
        const float turn = before.x() * after.y() - before.y() * after.x();
        right += turn > 0, left += turn < 0;
    }
    if (image.empty() || (right != 4 && left != 4)) return {};
    const float width = std::max((topRight - topLeft).norm(), (bottomRight - bottomLeft).norm());
    const float height = std::max((bottomLeft - topLeft).norm(), (bottomRight - topRight).norm());
    if (!(std::max(width, height) < 2 * float(image.width + image.height))) return {};
    if (std::max({float(image.width), float(image.height), width, height}) > 32766) return {};   // the library's limit

    Pixels8 result(std::max(1, int(std::lround(width))), std::max(1, int(std::lround(height))), image.channels);
    const float w = float(result.width), h = float(result.height);
    const std::array<Vector2f, 4> upright{Vector2f(0, 0), {w, 0}, {0, h}, {w, h}};
    cv::Point2f from[4], to[4];
    for (size_t i = 0; i < 4; ++i)   // there, whole numbers are the middles of pixels
        from[i] = {corners[i].x() - 0.5f, corners[i].y() - 0.5f}, to[i] = {upright[i].x() - 0.5f, upright[i].y() - 0.5f};
    cv::Mat drawn = matOf(result);
    cv::warpPerspective(matOf(const_cast<Pixels8&>(image)), drawn, cv::getPerspectiveTransform(to, from), drawn.size(), cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
    return result;
}

std::vector<uint8_t> rgbaBytes(const Pixels8& image) {
    Pixels8 rgba = withChannels(image, 4);
    if (image.channels == 4)
        for (size_t i = 0; i < rgba.data.size(); i += 4)
            for (size_t c = 0; c < 3; ++c) rgba.data[i + c] = uint8_t((rgba.data[i + c] * rgba.data[i + 3] + 127) / 255);
    return std::move(rgba.data);
}

static std::optional<Pixels8> fromBytes(std::span<const uint8_t> bytes, int width, int height, int channels) {
    if (width <= 0 || height <= 0 || bytes.size() / size_t(channels) / size_t(width) < size_t(height)) return {};
    Pixels8 image(width, height, channels);
    std::copy_n(bytes.begin(), image.data.size(), image.data.begin());
    return image;
}

std::optional<Pixels8> fromRGBABytes(std::span<const uint8_t> bytes, int width, int height) {
    auto image = fromBytes(bytes, width, height, 4);
    if (image)
        for (size_t i = 0; i < image->data.size(); i += 4)
            if (const int alpha = image->data[i + 3]; alpha && alpha < 255)
                for (size_t c = 0; c < 3; ++c) image->data[i + c] = uint8_t(std::min((image->data[i + c] * 255 + alpha / 2) / alpha, 255));
    return image;
}

std::optional<Pixels8> fromGrayBytes(std::span<const uint8_t> bytes, int width, int height) { return fromBytes(bytes, width, height, 1); }

int imagePropertyOrientation(ImageOrientation orientation) {
    switch (orientation) {
        case ImageOrientation::Up: return 1;
        case ImageOrientation::UpMirrored: return 2;
        case ImageOrientation::Down: return 3;
        case ImageOrientation::DownMirrored: return 4;
        case ImageOrientation::LeftMirrored: return 5;
        case ImageOrientation::Right: return 6;
        case ImageOrientation::RightMirrored: return 7;
        case ImageOrientation::Left: return 8;
    }
    return 1;
}
