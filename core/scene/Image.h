#pragma once

#include "core/base/Pixels.h"

#include <Eigen/Core>
#include <algorithm>
#include <cmath>
#include <type_traits>

/// What texturing and reconstruction do with pixels. Integer coordinates are pixel centres.
namespace image {

/// Bilinear sample of one channel at a position that is clamped to the image.
template <class T>
float linear_at(const Pixels<T>& image, float x, float y, int channel) {
    x = std::clamp(x, 0.f, float(image.width - 1)), y = std::clamp(y, 0.f, float(image.height - 1));
    int x0 = int(x), y0 = int(y), x1 = std::min(x0 + 1, image.width - 1), y1 = std::min(y0 + 1, image.height - 1);
    float right = x - float(x0), below = y - float(y0);
    return (1 - below) * ((1 - right) * float(image.at(x0, y0, channel)) + right * float(image.at(x1, y0, channel))) +
           below * ((1 - right) * float(image.at(x0, y1, channel)) + right * float(image.at(x1, y1, channel)));
}

/// The same for every channel, into `pixel`; whole-number samples are rounded.
template <class T>
void linear_at(const Pixels<T>& image, float x, float y, T* pixel) {
    for (int c = 0; c < image.channels; ++c) {
        float value = linear_at(image, x, y, c);
        pixel[c] = T(std::is_integral_v<T> ? std::floor(value + 0.5f) : value);
    }
}

/// The first three channels as a colour.
template <class T>
Eigen::Vector3f colour_at(const Pixels<T>& image, const Eigen::Vector2f& p) {
    return {linear_at(image, p.x(), p.y(), 0), linear_at(image, p.x(), p.y(), 1), linear_at(image, p.x(), p.y(), 2)};
}

}
