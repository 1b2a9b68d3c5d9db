#pragma once

#include "core/base/Pixels.h"
#include "core/ml/Network.h"

#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

// For trying out networks: pictures on their way into one, and what comes back.

namespace ml {

// --- a network's inputs ---

/// What an input takes: planes of 0 to 255 in the order red, green, blue, or one of grey.
struct ImageConstraint {
    int width = 0, height = 0, channels = 3;
};
/// The picture inputs of a network by their names, as its description has them.
using ModelInputs = std::map<std::string, ImageConstraint>;

std::optional<ImageConstraint> imageConstraint(const ModelInputs& inputs, const std::string& name);
/// The picture, turned clockwise by quarter turns and then stretched to the input's size. The log tells when there is no such input.
std::optional<Tensor> fromImage(const Pixels8& picture, const ModelInputs& inputs, const std::string& name, int quarterTurns = 0);
std::optional<Tensor> fromImageURL(const std::filesystem::path& file, const ModelInputs& inputs, const std::string& name, int quarterTurns = 0);

// --- buffers and bytes ---

/// Stretched to the size, four bytes a pixel: one unused, red, green, blue. Nothing for an empty picture or size.
std::optional<Pixels8> pixelBuffer(const Pixels8& picture, int width, int height);
/// The same in grey, one byte a pixel.
std::optional<Pixels8> pixelBufferGray(const Pixels8& picture, int width, int height);
/// The picture of such a buffer: red, green, blue, or grey.
std::optional<Pixels8> fromPixelBuffer(const Pixels8& buffer);
/// As `rgbaBytes`. Nothing for an empty picture.
std::optional<std::vector<uint8_t>> pixelData(const Pixels8& picture);
/// The picture in the first bytes, as `fromRGBABytes`, turned clockwise by quarter turns. Nothing when they are too few.
std::optional<Pixels8> fromByteArrayRGBA(std::span<const uint8_t> bytes, int width, int height, int quarterTurns = 0);
std::optional<Pixels8> fromByteArrayGray(std::span<const uint8_t> bytes, int width, int height, int quarterTurns = 0);

// --- resizing ---

enum class ResizeFramework {
    uikit,          ///< stretched, without alpha
    coreImage,      ///< to the width, with the picture's own proportions
    coreGraphics,   ///< stretched; nothing when the picture would grow wider
    imageIO,        ///< with its own proportions and no alpha; the longer side becomes the size's longer one at most
    accelerate,     ///< stretched; the picture itself when the size is none
};
/// Nothing for an empty picture. `imageIO` gives the picture itself for a size that is none, the others but `accelerate` nothing.
std::optional<Pixels8> resize(const Pixels8& picture, int width, int height, ResizeFramework framework);

// --- predictions ---

using Prediction = std::pair<std::string, double>;   ///< a class and its confidence

/// The first `k`, in the order that the network gave.
std::vector<Prediction> top(size_t k, const std::vector<Prediction>& observations);
/// The `k` with the highest values, highest first.
std::vector<Prediction> topByValue(size_t k, const std::map<std::string, double>& values);

/// Gives one element after the other, and nothing at its end.
template <class T>
using Stream = std::function<std::optional<T>()>;
using Predict = std::function<Result<Tensor>(const Tensor& input)>;

/// What the network says to each input; a failure is one of the elements.
Stream<Result<Tensor>> predictionResult(Stream<Tensor> inputs, Predict predict);
/// The same without the failures.
Stream<Tensor> compactPrediction(Stream<Tensor> inputs, Predict predict);
/// The same, but the first failure is the last element.
Stream<Result<Tensor>> tryPrediction(Stream<Tensor> inputs, Predict predict);

}  // namespace ml
