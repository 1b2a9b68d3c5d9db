/*
 * Converts, blurs, resizes and sums images, each function returning a new image and leaving its
 * input alone. Unsuitable input, such as an empty image, raises std::invalid_argument. Samples lie
 * row by row with the channels of a pixel side by side, so a step of `channels` leads to the same
 * channel of the next pixel. Where a filter reaches over the border, the outermost pixels are
 * repeated. The Gaussian blur runs one row mixer twice, first down the columns and then along the
 * row.
 */
#include "core/scene/ImageTools.h"

#include "core/base/TargetClones.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <stdexcept>
#include <type_traits>

namespace image {
namespace {
template <class T>
void require(const Pixels<T>& image, const char* message = "Null image given") {
    if (image.empty()) throw std::invalid_argument(message);
}

float grey(DesaturateType type, float r, float g, float b) {
    switch (type) {
    case DESATURATE_MAXIMUM: return std::max({r, g, b});
    case DESATURATE_LIGHTNESS: return 0.5f * std::max({r, g, b}) + 0.5f * std::min({r, g, b});
    case DESATURATE_LUMINOSITY: return 0.21f * r + 0.72f * g + 0.07f * b;
    case DESATURATE_LUMINANCE: return 0.30f * r + 0.59f * g + 0.11f * b;
    case DESATURATE_AVERAGE: break;
    }
    // Reached for the average. The caller has already refused values outside the known types.
    return r * 0.33333334f + g * 0.33333334f + b * 0.33333334f;
}

template <class T>
Pixels<T> desaturated(const Pixels<T>& image, DesaturateType type) {
    require(image);
    if (image.channels != 3 && image.channels != 4) throw std::invalid_argument("Image must be RGB or RGBA");
    if (type < DESATURATE_MAXIMUM || type > DESATURATE_AVERAGE) throw std::invalid_argument("Invalid desaturate type");
    // Three channels become one and four become two: the grey value and the fourth channel, which
    // is copied unchanged.
    const int channels = image.channels - 2;
    Pixels<T> result(image.width, image.height, channels);
    const T* from = image.data.data();
    for (T* to = result.data.data(); to != result.data.data() + result.data.size(); to += channels, from += image.channels) {
        const float value = grey(type, float(from[0]), float(from[1]), float(from[2]));
        // Conversion to a whole number cuts off the fraction, so adding a half rounds: 99.6
        // becomes 100.1 and then 100.
        to[0] = T(std::is_integral_v<T> ? value + 0.5f : value);
        if (channels == 2) to[1] = from[3];
    }
    return result;
}

/// sums[x] = centre[x] · weights[0] + Σ (above[i][x] + below[i][x]) · weights[i], for 1 ≤ i ≤ reach.
[[TARGET_CLONES("arch=x86-64-v3")]]
void mixRows(const float* const* above, const float* const* below, const float* weights, int reach, int count, float* __restrict sums) {
    const float* centre = above[0];
    // `sums` must not overlap any of the rows read, as `__restrict` promises the compiler. The
    // middle row counts once and is taken from `above[0]`; `below[0]` isn't read.
    for (int x = 0; x < count; ++x) sums[x] = centre[x] * weights[0];
    int i = 1;
    // Takes two distances per pass, so `sums` is loaded and stored half as often. With a reach of
    // 5 the pairs are 1, 2 and 3, 4, and the block below adds 5.
    for (; i + 1 <= reach; i += 2) {
        const float *a = above[i], *b = below[i], *c = above[i + 1], *d = below[i + 1];
        const float near = weights[i], far = weights[i + 1];
        for (int x = 0; x < count; ++x) sums[x] += (a[x] + b[x]) * near + (c[x] + d[x]) * far;
    }
    if (i <= reach) {
        const float *a = above[i], *b = below[i];
        const float weight = weights[i];
        for (int x = 0; x < count; ++x) sums[x] += (a[x] + b[x]) * weight;
    }
}
}

// Maps 0 to 255 onto 0 to 1.
PixelsF byte_to_float_image(const Pixels8& image) {
    require(image);
    PixelsF result(image.width, image.height, image.channels);
    std::transform(image.data.begin(), image.data.end(), result.data.begin(), [](uint8_t value) { return float(value) / 255; });
    return result;
}

PixelsF desaturate(const PixelsF& image, DesaturateType type) { return desaturated(image, type); }
Pixels8 desaturate(const Pixels8& image, DesaturateType type) { return desaturated(image, type); }

PixelsF blur_gaussian(const PixelsF& image, float sigma) {
    require(image);
    // So narrow a kernel would hardly change anything, and leaving early also keeps a sigma of 0
    // out of the divisions below.
    if (std::abs(sigma) <= 0.1f) return image;
    // The kernel ends where the bell curve has fallen to about 1/64 of its peak. A sigma of 1
    // gives a reach of 3 pixels.
    const int reach = int(std::ceil(2.884f * std::abs(sigma))), channels = image.channels, length = image.width * channels;
    std::vector<float> weights(size_t(reach) + 1);
    float sum = 0;
    // Each weight but the middle one is used on both sides and so counts twice. After the division
    // the whole kernel adds up to 1, and an even area keeps its value. For a sigma of 1 the sum is
    // about 2.506 and the middle weight 0.399.
    for (int i = 0; i <= reach; ++i) sum += (i ? 2 : 1) * (weights[size_t(i)] = std::exp(-float(i * i) / (2 * sigma * sigma)));
    for (float& weight : weights) weight /= sum;

    // Down the columns into one row with a margin, then along it.
    PixelsF result(image.width, image.height, channels);
    const int margin = reach * channels;
    std::vector<float> row(size_t(length + 2 * margin));
    float* middle = row.data() + margin;
    std::vector<const float*> before(size_t(reach) + 1), after(size_t(reach) + 1);
    for (int y = 0; y < image.height; ++y) {
        for (int i = 0; i <= reach; ++i) {
            // Beyond the top or bottom the outermost row stands in, so the image may be lower than
            // the kernel.
            before[size_t(i)] = image.row(std::max(y - i, 0));
            after[size_t(i)] = image.row(std::min(y + i, image.height - 1));
        }
        mixRows(before.data(), after.data(), weights.data(), reach, length, middle);
        // Fills both margins with the first and the last pixel, channel by channel. This has to
        // wait until the middle is mixed and must come before the pass along the row.
        for (int i = 0; i < margin; ++i) {
            row[size_t(i)] = middle[i % channels];
            middle[length + i] = middle[length - channels + i % channels];
        }
        // The same row shifted by i pixels plays the part of the rows above and below, so the
        // mixer now blurs sideways. The output goes to the result, since it must not overlap its
        // input.
        for (int i = 0; i <= reach; ++i) before[size_t(i)] = middle - i * channels, after[size_t(i)] = middle + i * channels;
        mixRows(before.data(), after.data(), weights.data(), reach, length, result.row(y));
    }
    return result;
}

Pixels8 rescale_half_size(const Pixels8& image) {
    if (image.width < 2 || image.height < 2) throw std::invalid_argument("Input image too small for half-sizing");
    // Odd sizes round up: a width of 5 gives 3, and the last new pixel takes column 4 twice.
    Pixels8 result((image.width + 1) / 2, (image.height + 1) / 2, image.channels);
    for (int y = 0; y < result.height; ++y) {
        const uint8_t *above = image.row(2 * y), *below = image.row(std::min(2 * y + 1, image.height - 1));
        uint8_t* to = result.row(y);
        for (int x = 0; x < result.width; ++x)
            for (int c = 0; c < image.channels; ++c) {
                // The added 2 rounds to the nearest: 10, 11, 11 and 11 make 43, and 45 / 4 gives
                // 11 rather than 10.
                const int left = 2 * x * image.channels + c, right = std::min(2 * x + 1, image.width - 1) * image.channels + c;
                *to++ = uint8_t((above[left] + above[right] + below[left] + below[right] + 2) / 4);
            }
    }
    return result;
}

PixelsF rescale_half_size_gaussian(const PixelsF& image, float sigma) {
    if (image.width < 2 || image.height < 2) throw std::invalid_argument("Invalid input image");
    const int channels = image.channels, length = image.width * channels;
    // A new pixel's centre lies midway between two old ones, so along each axis the four nearest
    // are 0.5 and 1.5 pixels away; 0.25 and 2.25 are the squares. `sigma` must not be 0.
    const float near = std::exp(-0.25f / (2 * sigma * sigma)), far = std::exp(-2.25f / (2 * sigma * sigma));
    // Two inner and two outer weights make 1, which keeps the brightness. A sigma of 1 gives about
    // 0.366 and 0.134.
    const float inner = near / (2 * near + 2 * far), outer = far / (2 * near + 2 * far);
    PixelsF result((image.width + 1) / 2, (image.height + 1) / 2, channels);
    std::vector<float> row(size_t(length + 4 * channels));   // one pixel before, up to two behind
    float* middle = row.data() + channels;
    for (int y = 0; y < result.height; ++y) {
        auto source = [&](int row) { return image.row(std::clamp(row, 0, image.height - 1)); };
        const float *a = source(2 * y - 1), *b = source(2 * y), *c = source(2 * y + 1), *d = source(2 * y + 2);
        for (int x = 0; x < length; ++x) middle[x] = (b[x] + c[x]) * inner + (a[x] + d[x]) * outer;
        // With a width of 5 the last new pixel reads columns 3 to 6, hence two repeated pixels
        // behind.
        for (int k = 0; k < channels; ++k) {
            row[size_t(k)] = middle[k];
            middle[length + k] = middle[length + channels + k] = middle[length - channels + k];
        }
        float* to = result.row(y);
        for (int x = 0; x < result.width; ++x)
            for (int k = 0; k < channels; ++k) {
                const float* p = middle + 2 * x * channels + k;
                *to++ = (p[0] + p[channels]) * inner + (p[-channels] + p[2 * channels]) * outer;
            }
    }
    return result;
}

PixelsF rescale_double_size_supersample(const PixelsF& image) {
    require(image);
    PixelsF result(2 * image.width, 2 * image.height, image.channels);
    for (int y = 0; y < result.height; ++y) {
        // Even rows and columns hit an old pixel, odd ones lie between two. Row 2 reads row 1
        // twice and copies it, row 3 averages rows 1 and 2, and the last row repeats the border.
        const float *above = image.row(y / 2), *below = image.row(std::min((y + 1) / 2, image.height - 1));
        float* to = result.row(y);
        for (int x = 0; x < result.width; ++x) {
            const int left = x / 2 * image.channels, right = std::min((x + 1) / 2, image.width - 1) * image.channels;
            for (int c = 0; c < image.channels; ++c)
                *to++ = 0.25f * above[left + c] + 0.25f * above[right + c] + 0.25f * below[left + c] + 0.25f * below[right + c];
        }
    }
    return result;
}

PixelsF subtract(const PixelsF& a, const PixelsF& b) {
    require(a), require(b);
    if (a.width != b.width || a.height != b.height || a.channels != b.channels) throw std::invalid_argument("Image dimensions do not match");
    PixelsF result(a.width, a.height, a.channels);
    // Differences keep their sign and aren't clamped.
    std::transform(a.data.begin(), a.data.end(), b.data.begin(), result.data.begin(), std::minus<float>());
    return result;
}

// Each sum includes its own pixel, and each channel is summed apart. The rows 1 2 and 3 4 give 1 3
// and 4 10.
Pixels<int64_t> integral_image(const Pixels8& image) {
    require(image);
    Pixels<int64_t> sums(image.width, image.height, image.channels);
    const int length = image.width * image.channels;
    std::vector<int64_t> along(size_t(image.channels));
    for (int y = 0; y < image.height; ++y) {
        // The running sums cover one row only; what lies higher comes from the finished row above.
        std::fill(along.begin(), along.end(), 0);
        const uint8_t* from = image.row(y);
        const int64_t* above = y ? sums.row(y - 1) : nullptr;
        int64_t* to = sums.row(y);
        for (int x = 0; x < length; ++x) to[x] = (along[size_t(x % image.channels)] += from[x]) + (above ? above[x] : 0);
    }
    return sums;
}

}
