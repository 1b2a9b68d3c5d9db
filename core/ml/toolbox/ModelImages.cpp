/*
 * Prepares pictures for a network and handles what comes back. On the way in, a picture gets the
 * channels, turn and size that the named input asks for and becomes a tensor of planes; other
 * functions convert between pictures, buffers and plain bytes. resize offers several ways of
 * scaling, some of them through the Lanczos filter here. On the way out, predictions are ranked,
 * or produced lazily by streams in which each pull runs the network on the next input.
 */
#include "core/ml/toolbox/ModelImages.h"

#include "core/base/Log.h"
#include "core/base/PixelTools.h"

#include <algorithm>
#include <cmath>

namespace ml {
namespace {

bool isPicture(const Pixels8& picture) {
    // The size of the data must match exactly, because the loops below index it by width, height
    // and channels without further checks.
    return picture.width > 0 && picture.height > 0 && picture.channels >= 1 && picture.channels <= 4 && picture.channels != 2 &&
           picture.data.size() == size_t(picture.width) * size_t(picture.height) * size_t(picture.channels);
}

/// What each place of a row or column of `size` takes from one of `sourceSize`, by Lanczos' kernel. It widens when the
/// picture shrinks, so that fine patterns vanish instead of turning into coarse ones.
struct Weights {
    // The source index that belongs to parts[0]; parts[i] goes with first + i.
    int first;
    std::vector<float> parts;
};
std::vector<Weights> lanczos(int sourceSize, int size) {
    constexpr double lobes = 3;
    const double scale = double(sourceSize) / size, spread = std::max(scale, 1.);
    std::vector<Weights> all(size_t(size), Weights{0, {}});
    for (int i = 0; i < size; ++i) {
        // Pixel centres lie at half steps. From 4 pixels to 2 the scale is 2, so place 0 has its
        // centre at 0.5 * 2 - 0.5 = 0.5, midway between source pixels 0 and 1.
        const double centre = (i + 0.5) * scale - 0.5;
        // The window is cut at the picture's edges. In that example the spread is 2, so -5.5 to
        // 6.5 becomes 0 to 3.
        const int first = std::max(int(std::ceil(centre - lobes * spread)), 0), last = std::min(int(std::floor(centre + lobes * spread)), sourceSize - 1);
        Weights& weights = all[size_t(i)];
        weights.first = first;
        float sum = 0;
        for (int j = first; j <= last; ++j) {
            const double x = M_PI * (j - centre) / spread;
            // At x = 0 the formula would be 0 / 0; its limit is 1.
            weights.parts.push_back(x == 0 ? 1.f : float(lobes * std::sin(x) * std::sin(x / lobes) / (x * x)));
            sum += weights.parts.back();
        }
        // Makes the parts add up to 1, also where the edge cut some off, so that an even area
        // keeps its brightness.
        for (float& part : weights.parts) part /= sum;
    }
    return all;
}

// Filters across first and then down, which takes far fewer products than one pass over a square
// window. The picture between the passes stays in floats, so nothing is rounded or cut off twice.
Pixels8 finelyResized(const Pixels8& picture, int width, int height) {
    const auto columns = lanczos(picture.width, width), rows = lanczos(picture.height, height);
    PixelsF narrow(width, picture.height, picture.channels);
    for (int y = 0; y < picture.height; ++y)
        for (int x = 0; x < width; ++x)
            for (int c = 0; c < picture.channels; ++c) {
                const Weights& weights = columns[size_t(x)];
                for (size_t i = 0; i < weights.parts.size(); ++i) narrow.at(x, y, c) += weights.parts[i] * picture.at(weights.first + int(i), y, c);
            }
    Pixels8 result(width, height, picture.channels);
    // One output row at a time, with the channels side by side, as the same row weight applies to
    // all of them.
    std::vector<float> sum(size_t(width) * size_t(picture.channels));
    for (int y = 0; y < height; ++y) {
        std::fill(sum.begin(), sum.end(), 0.f);
        const Weights& weights = rows[size_t(y)];
        for (size_t i = 0; i < weights.parts.size(); ++i) {
            const float* row = narrow.row(weights.first + int(i));
            for (size_t x = 0; x < sum.size(); ++x) sum[x] += weights.parts[i] * row[x];
        }
        // The kernel has negative parts, so sums can leave 0 to 255 next to sharp edges and must
        // be clamped before the conversion.
        for (size_t x = 0; x < sum.size(); ++x) result.row(y)[x] = uint8_t(std::clamp(sum[x], 0.f, 255.f) + 0.5f);
    }
    return result;
}

std::optional<Pixels8> turned(std::optional<Pixels8> picture, int quarterTurns) {
    // Any multiple of 4, also a negative one, leaves the picture as it is, and an empty optional
    // passes through.
    return picture && quarterTurns % 4 ? rotated(*picture, quarterTurns) : picture;
}
}

std::optional<ImageConstraint> imageConstraint(const ModelInputs& inputs, const std::string& name) {
    const auto found = inputs.find(name);
    return found == inputs.end() ? std::nullopt : std::optional(found->second);
}

std::optional<Tensor> fromImage(const Pixels8& picture, const ModelInputs& inputs, const std::string& name, int quarterTurns) {
    const auto constraint = imageConstraint(inputs, name);
    if (!constraint) {
        logLine("Error: could not get image constraint for input named '" + name + "'");
        return {};
    }
    const bool possible = isPicture(picture) && constraint->width > 0 && constraint->height > 0 && (constraint->channels == 1 || constraint->channels == 3);
    if (!possible) {
        logFormat("Error: could not get feature value for image %d x %d", picture.width, picture.height);
        return {};
    }
    // The turn comes before the resize, so that the input's width and height apply to the picture
    // as turned.
    const Pixels8 fitted = resized(rotated(withChannels(picture, constraint->channels), quarterTurns), constraint->width, constraint->height);
    const size_t plane = size_t(fitted.width) * size_t(fitted.height), channels = size_t(fitted.channels);
    Tensor input{{1, fitted.channels, fitted.height, fitted.width}, std::vector<float>(plane * channels)};
    // From interleaved pixels to planes, with values still 0 to 255. In a 2 by 2 picture of 3
    // channels, the green of pixel 3 goes from data[10] to values[1 * 4 + 3], that is 7.
    for (size_t i = 0; i < plane; ++i)
        for (size_t c = 0; c < channels; ++c) input.values[c * plane + i] = fitted.data[i * channels + c];
    return input;
}

std::optional<Tensor> fromImageURL(const std::filesystem::path& file, const ModelInputs& inputs, const std::string& name, int quarterTurns) {
    // Without such an input the file isn't read. The empty picture only leads into fromImage,
    // which finds the input missing before it looks at the picture and logs that.
    const auto picture = imageConstraint(inputs, name) ? readImage(file) : Result<Pixels8>(Pixels8());
    if (picture) return fromImage(*picture, inputs, name, quarterTurns);
    logLine("Error: could not get feature value for image at '" + file.string() + "'");
    return {};
}

std::optional<Pixels8> pixelBuffer(const Pixels8& picture, int width, int height) {
    const auto stretched = resize(picture, width, height, ResizeFramework::uikit);
    if (!stretched) return {};
    const Pixels8 colours = withChannels(*stretched, 3);
    Pixels8 buffer(width, height, 4);
    // Colours start at the second byte of each pixel; fromPixelBuffer reads them from the same
    // place. The first byte keeps what the constructor gave it.
    for (size_t i = 0; i < colours.data.size() / 3; ++i) std::copy_n(&colours.data[3 * i], 3, &buffer.data[4 * i + 1]);
    return buffer;
}

std::optional<Pixels8> pixelBufferGray(const Pixels8& picture, int width, int height) {
    const auto stretched = resize(picture, width, height, ResizeFramework::uikit);
    if (!stretched) return {};
    return withChannels(*stretched, 1);
}

std::optional<Pixels8> fromPixelBuffer(const Pixels8& buffer) {
    // Four channels are taken as a buffer from pixelBuffer, with the unused byte first. A picture
    // with alpha last has the same shape and can't be told apart here.
    if (!isPicture(buffer) || buffer.channels == 3) return {};
    if (buffer.channels == 1) return buffer;
    Pixels8 picture(buffer.width, buffer.height, 3);
    for (size_t i = 0; i < picture.data.size() / 3; ++i) std::copy_n(&buffer.data[4 * i + 1], 3, &picture.data[3 * i]);
    return picture;
}

std::optional<std::vector<uint8_t>> pixelData(const Pixels8& picture) {
    if (!isPicture(picture)) return {};
    return rgbaBytes(picture);
}

std::optional<Pixels8> fromByteArrayRGBA(std::span<const uint8_t> bytes, int width, int height, int quarterTurns) {
    return turned(fromRGBABytes(bytes, width, height), quarterTurns);
}

std::optional<Pixels8> fromByteArrayGray(std::span<const uint8_t> bytes, int width, int height, int quarterTurns) {
    return turned(fromGrayBytes(bytes, width, height), quarterTurns);
}

std::optional<Pixels8> resize(const Pixels8& picture, int width, int height, ResizeFramework framework) {
    if (!isPicture(picture)) return {};
    const bool isSize = width > 0 && height > 0;
    auto withoutAlpha = [&] { return picture.channels == 4 ? withChannels(picture, 3) : picture; };
    switch (framework) {
        case ResizeFramework::uikit:
            if (!isSize) return {};
            return resized(withoutAlpha(), width, height);
        case ResizeFramework::coreImage:
            if (width <= 0) return {};
            // The height asked for is ignored: 400 x 300 at width 100 becomes 100 x 75. At least
            // one row remains for very flat pictures.
            return finelyResized(picture, width, std::max(int(std::lround(double(picture.height) * width / picture.width)), 1));
        case ResizeFramework::coreGraphics:
            // Only the width is compared; the height may grow.
            if (!isSize || width > picture.width) return {};
            return finelyResized(picture, width, height);
        case ResizeFramework::imageIO: {
            // Never above 1, so pictures don't grow. 4000 x 3000 for 1000 x 500 has scale 0.25 and
            // becomes 1000 x 750: the longer sides are matched, and the other may exceed the size
            // asked for.
            const double scale = isSize ? std::min(double(std::max(width, height)) / std::max(picture.width, picture.height), 1.) : 1;
            auto side = [&](int length) { return std::max(int(std::lround(length * scale)), 1); };
            return scale == 1 ? picture : resized(withoutAlpha(), side(picture.width), side(picture.height));
        }
        case ResizeFramework::accelerate:
            return isSize ? finelyResized(picture, width, height) : picture;
    }
    return {};
}

std::vector<Prediction> top(size_t k, const std::vector<Prediction>& observations) {
    // The min keeps the end iterator inside the list when k is larger.
    return {observations.begin(), observations.begin() + long(std::min(k, observations.size()))};
}

std::vector<Prediction> topByValue(size_t k, const std::map<std::string, double>& values) {
    std::vector<Prediction> sorted(values.begin(), values.end());
    // The map hands over its entries by name, and the sort is stable, so equal values stay in the
    // order of their names.
    std::stable_sort(sorted.begin(), sorted.end(), [](auto& a, auto& b) { return a.second > b.second; });
    return top(k, sorted);
}

Stream<Result<Tensor>> predictionResult(Stream<Tensor> inputs, Predict predict) {
    return [inputs = std::move(inputs), predict = std::move(predict)]() -> std::optional<Result<Tensor>> {
        // Input is pulled only when a result is asked for, so nothing runs ahead of the reader.
        if (const auto input = inputs()) return predict(*input);
        return {};
    };
}

Stream<Tensor> compactPrediction(Stream<Tensor> inputs, Predict predict) {
    return [results = predictionResult(std::move(inputs), std::move(predict))]() -> std::optional<Tensor> {
        // One pull can run the network several times, until an input succeeds or the inputs end.
        while (auto result = results())
            if (*result) return std::move(**result);
        return {};
    };
}

Stream<Result<Tensor>> tryPrediction(Stream<Tensor> inputs, Predict predict) {
    return [results = predictionResult(std::move(inputs), std::move(predict)), ended = false]() mutable -> std::optional<Result<Tensor>> {
        if (ended) return {};
        auto result = results();
        // Set before the result is handed out: the failure itself still reaches the reader, and
        // later pulls return at once without touching the inputs.
        ended = !result || !*result;
        return result;
    };
}

}  // namespace ml
