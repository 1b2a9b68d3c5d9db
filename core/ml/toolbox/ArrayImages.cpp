/*
 * Turns arrays of numbers into 8-bit pictures for viewing. toRawBytes checks type, memory, axes
 * and channel, puts the result into a Layout of offsets and strides, and hands it to bytesOf for
 * the element type, which relies on those checks. image repacks the bytes as Pixels8, while
 * imageFromPlanarFloat is a path of its own for float planes. A refusal logs its reason and gives
 * an empty optional.
 */
#include "core/ml/toolbox/ArrayImages.h"

#include "core/base/Log.h"
#include "core/ml/toolbox/VectorMath.h"

#include <cmath>
#include <cstring>
#include <limits>

namespace ml {
namespace {

std::string text(std::span<const int> numbers) {
    std::string list;
    for (int number : numbers) list += (list.empty() ? "" : ", ") + std::to_string(number);
    return "[" + list + "]";
}

std::nullopt_t refuse(const std::string& why) {
    logLine(why);
    return std::nullopt;
}

template <class T>
T element(const MultiArray& array, size_t index) {
    // Copied rather than read through a cast pointer, because a span of bytes promises no
    // alignment for T. The index counts elements, not bytes.
    T value;
    std::memcpy(&value, array.data.data() + index * sizeof(T), sizeof(T));
    return value;
}

/// The value's place between `min` and `max` as a byte, worked out in the element's own type.
template <class T>
uint8_t byteOf(T value, T min, T max) {
    // The difference of two 32-bit integers can exceed 32 bits, hence int64_t. The division drops
    // the fraction: with bounds 0 and 10, a 5 gives 1275 / 10 = 127.
    if constexpr (std::is_integral_v<T>) {
        if (min == max) return 0;
        return uint8_t(clamp<int64_t>((int64_t(value) - min) * 255 / (int64_t(max) - min), 0, 255));
    } else {
        // Equal bounds need no test here: the bound itself gives 0 / 0, a NaN that becomes 0, and
        // a larger value gives infinity, which is cut to 255.
        const T scaled = (value - min) * 255 / (max - min);
        return std::isnan(scaled) ? 0 : uint8_t(clamp<T>(scaled, 0, 255));
    }
}

// Converting a double that T can't hold is undefined, so bytesOf asks this before its casts. NaN
// and infinite bounds fail too.
template <class T>
bool fits(double bound) {
    return std::isfinite(bound) && bound >= double(std::numeric_limits<T>::lowest()) && bound <= double(std::numeric_limits<T>::max());
}

/// Where the picture lies in the array.
struct Layout {
    int width, height, copied;
    size_t first, channelStride, rowStride, columnStride;
};

template <class T>
std::optional<RawBytes> bytesOf(const MultiArray& array, const Layout& layout, const ArrayPicture& what) {
    if (!fits<T>(what.min) || !fits<T>(what.max)) return refuse("The bounds don't fit the array's elements");
    const size_t pixelSize = layout.copied >= 3 ? 4 : 1;
    // Filled with 255, so three channels get their alpha without another write.
    RawBytes raw{std::vector<uint8_t>(size_t(layout.width) * size_t(layout.height) * pixelSize, 255), layout.width, layout.height, layout.copied};
    for (size_t c = 0; c < size_t(layout.copied); ++c)
        for (size_t y = 0; y < size_t(layout.height); ++y)
            for (size_t x = 0; x < size_t(layout.width); ++x) {
                // With strides 20, 5 and 1, channel 1, row 2, column 3 is element 20 + 10 + 3 =
                // 33.
                const T value = element<T>(array, layout.first + c * layout.channelStride + y * layout.rowStride + x * layout.columnStride);
                raw.bytes[(y * size_t(layout.width) + x) * pixelSize + c] = byteOf<T>(value, T(what.min), T(what.max));
            }
    return raw;
}
}

std::optional<RawBytes> toRawBytes(const MultiArray& array, const ArrayPicture& what) {
    const int rank = int(array.shape.size());
    if (rank <= 1) return refuse("Cannot convert MLMultiArray of shape " + text(array.shape) + " to image");
    if (!elementSize(array.dataType)) return refuse("Unsupported data type " + std::to_string(array.dataType));
    // This also ensures positive sizes and no negative strides, so the conversions to size_t below
    // keep their values.
    if (!isWhole(array)) return refuse("The memory of an array of shape " + text(array.shape) + " is too small");

    // The -1 never becomes an index, since the channel axis is looked at only above rank 2.
    std::array<int, 3> axes = rank == 2 ? std::array{-1, 0, 1} : std::array{0, 1, 2};
    if (what.axes) {
        axes = *what.axes;
        for (int axis : axes)
            if (axis < 0 || axis >= rank) return refuse("Invalid axes " + text(axes) + " for shape " + text(array.shape));
    }
    const auto row = size_t(axes[1]), column = size_t(axes[2]);
    // Dimensions that no axis names stay at index 0, because nothing is added for them.
    Layout layout{array.shape[column], array.shape[row], 1, 0, 0, size_t(array.strides[row]), size_t(array.strides[column])};
    if (rank > 2) {
        const auto channelAxis = size_t(axes[0]);
        const int channels = array.shape[channelAxis];
        layout.channelStride = size_t(array.strides[channelAxis]);
        if (what.channel) {
            if (*what.channel < 0 || *what.channel >= channels) return refuse("Channel must be -1, or between 0 and " + std::to_string(channels - 1));
            layout.first = size_t(*what.channel) * layout.channelStride;
        } else {
            if (channels != 1 && channels != 3 && channels != 4) return refuse("Expected channel dimension to have 1, 3, or 4 channels, got " + std::to_string(channels));
            layout.copied = channels;
        }
    }
    switch (array.dataType) {
        case MultiArray::float64: return bytesOf<double>(array, layout, what);
        case MultiArray::int32: return bytesOf<int32_t>(array, layout, what);
        default: return bytesOf<float>(array, layout, what);
    }
}

std::optional<Pixels8> image(const MultiArray& array, const ArrayPicture& what) {
    auto raw = toRawBytes(array, what);
    if (!raw) return {};
    Pixels8 picture;
    picture.width = raw->width, picture.height = raw->height, picture.channels = raw->channels >= 3 ? 4 : 1;
    picture.data = std::move(raw->bytes);
    return picture;
}

std::optional<Pixels8> imageFromPlanarFloat(const MultiArray& array, float min, float max) {
    // Written as !(min < max) so that a NaN bound is refused too. Planes after the third are
    // accepted and ignored.
    if (array.dataType != MultiArray::float32 || array.shape.size() != 3 || array.shape[0] < 3 || !isWhole(array) || !(min < max))
        return refuse("Cannot convert MLMultiArray of shape " + text(array.shape) + " to image");
    Pixels8 picture(array.shape[2], array.shape[1], 4, 255);
    for (int c = 0; c < 3; ++c)
        for (int y = 0; y < picture.height; ++y)
            for (int x = 0; x < picture.width; ++x) {
                const float value = element<float>(array, size_t(c) * size_t(array.strides[0]) + size_t(y) * size_t(array.strides[1]) + size_t(x) * size_t(array.strides[2]));
                const float scaled = (value - min) / (max - min) * 255;
                // Adding 0.5 rounds where byteOf cuts: 0.5 between 0 and 1 gives 128 here but 127
                // there. It follows the clamp, so the largest sum is 255.5, which still fits a
                // byte.
                picture.at(x, y, c) = std::isnan(scaled) ? 0 : uint8_t(clamp(scaled, 0.f, 255.f) + 0.5f);
            }
    return picture;
}

}  // namespace ml
