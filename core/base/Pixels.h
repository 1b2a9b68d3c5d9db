#pragma once

#include "core/base/Limits.h"
#include "core/base/Result.h"

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <vector>

/// An image in memory: rows from the top, channels interleaved (RGB order), no padding.
template <class T>
struct Pixels {
    int width = 0, height = 0, channels = 1;
    std::vector<T> data;

    Pixels() = default;
    Pixels(int width, int height, int channels = 1, T value = T())
        : width(width), height(height), channels(channels), data(size_t(width) * height * channels, value) {}

    bool empty() const { return data.empty(); }
    T* row(int y) { return data.data() + size_t(y) * width * channels; }
    const T* row(int y) const { return data.data() + size_t(y) * width * channels; }
    T& at(int x, int y, int channel = 0) { return row(y)[size_t(x) * channels + channel]; }
    const T& at(int x, int y, int channel = 0) const { return row(y)[size_t(x) * channels + channel]; }
    bool operator==(const Pixels&) const = default;
};

using Pixels8 = Pixels<uint8_t>;
using Pixels16 = Pixels<uint16_t>;
using PixelsF = Pixels<float>;

struct ImageSize {
    int width = 0, height = 0;
    bool operator==(const ImageSize&) const = default;
};

/// The size of a JPEG or PNG file, from its header.
Result<ImageSize> readImageSize(const std::filesystem::path& path);

/// Reads a JPEG or PNG file as it is stored (EXIF orientation is not applied) into 8 bits a channel.
/// `channels` 1, 3 or 4 converts; 0 keeps what the file has. For a JPEG, `reduce` 2, 4 or 8 decodes
/// at that fraction of the size, which is much faster. One of more than `mostPixels` is a failure.
Result<Pixels8> readImage(const std::filesystem::path& path, int channels = 3, int reduce = 1, uint64_t mostPixels = limits::photographPixels);

/// Reads a grey PNG of 16 bits, for instance a depth image. An 8-bit file is a failure.
Result<Pixels16> readImage16(const std::filesystem::path& path);

/// The encoded files as bytes. JPEG takes 1 or 3 channels; PNG 1, 3 or 4.
/// JPEG quality 100 keeps the colours at full resolution, for textures whose neighbouring pixels are unrelated.
std::string encodeJpeg(const Pixels8& image, int quality = 90);
std::string encodePng(const Pixels8& image);
std::string encodePng(const Pixels16& image);

/// Write in one step: the whole file or nothing.
Result<void> writeJpeg(const std::filesystem::path& path, const Pixels8& image, int quality = 90);
Result<void> writePng(const std::filesystem::path& path, const Pixels8& image);
Result<void> writePng(const std::filesystem::path& path, const Pixels16& image);

/// Area average when shrinking, bilinear when growing.
Pixels8 resized(const Pixels8& image, int width, int height);

/// Turned clockwise by quarter turns.
Pixels8 rotated(const Pixels8& image, int quarterTurns);
