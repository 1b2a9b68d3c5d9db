#pragma once

#include "core/base/Pixels.h"
#include "core/ml/toolbox/MultiArray.h"

#include <array>
#include <optional>

namespace ml {

/// For looking at what a network gave: what of an array becomes a picture.
struct ArrayPicture {
    double min = 0, max = 255;        ///< these values become 0 and 255; what lies outside is cut off
    std::optional<int> channel{};     ///< one of them in grey; else all, of which there must be 1, 3 or 4
    /// The dimensions of channel, height and width. Else the first three, or of two dimensions height and width.
    std::optional<std::array<int, 3>> axes{};
};

/// The picture as bytes: grey, or red, green, blue and alpha.
struct RawBytes {
    std::vector<uint8_t> bytes;
    int width = 0, height = 0;
    int channels = 0;                 ///< how many the array had: the alpha of three is 255
};

// Nothing when the array makes no picture; the log tells why.
std::optional<RawBytes> toRawBytes(const MultiArray& array, const ArrayPicture& what);
/// Has 1 or 4 channels.
std::optional<Pixels8> image(const MultiArray& array, const ArrayPicture& what);
/// Three planes of floats as red, green and blue, with an alpha of 255. Values are rounded.
std::optional<Pixels8> imageFromPlanarFloat(const MultiArray& array, float min, float max);

}  // namespace ml
