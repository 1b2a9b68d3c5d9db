#pragma once

#include "core/base/Pixels.h"

#include <cstdint>

/// Each returns a new image and leaves the given one as it is. An empty image is refused by std::invalid_argument.
namespace image {

enum DesaturateType { DESATURATE_MAXIMUM, DESATURATE_LIGHTNESS, DESATURATE_LUMINOSITY, DESATURATE_LUMINANCE, DESATURATE_AVERAGE };

/// 0 to 255 becomes 0 to 1.
PixelsF byte_to_float_image(const Pixels8& image);
/// The grey of a coloured image; a fourth channel stays beside it.
PixelsF desaturate(const PixelsF& image, DesaturateType type);
Pixels8 desaturate(const Pixels8& image, DesaturateType type);
/// Sigma in pixels.
PixelsF blur_gaussian(const PixelsF& image, float sigma);
/// The mean of 2 × 2 pixels each; an odd last row or column stands for itself.
Pixels8 rescale_half_size(const Pixels8& image);
PixelsF rescale_half_size_gaussian(const PixelsF& image, float sigma);
PixelsF rescale_double_size_supersample(const PixelsF& image);
/// a - b.
PixelsF subtract(const PixelsF& a, const PixelsF& b);
/// The sums of everything to the left and above, each pixel included.
Pixels<int64_t> integral_image(const Pixels8& image);

}
