#pragma once

#include "core/base/Pixels.h"

#include <Eigen/Core>
#include <array>
#include <optional>
#include <span>

// What can be done with a picture besides reading, writing, resizing and turning it, which Pixels.h has.

/// The picture with 1, 3 or 4 channels: colours become grey by their brightness, a missing alpha is 255.
Pixels8 withChannels(const Pixels8& image, int channels);

struct PixelRect {
    int x = 0, y = 0, width = 0, height = 0;
};
/// A part of the picture. Nothing when the picture doesn't have all of it.
std::optional<Pixels8> cropped(const Pixels8& image, const PixelRect& part);

/// The four-sided area between `corners` (top left, top right, bottom left, bottom right; in pixels, 0, 0 being the outer
/// corner of the first one) as an upright picture. It gets the length of the longer ones of opposite sides; what lies
/// outside of the picture is black. Nothing for corners without an area between them, or far outside, and for more than 32766 pixels a side.
std::optional<Pixels8> perspectiveCorrectedImage(const Pixels8& image, const std::array<Eigen::Vector2f, 4>& corners);

// --- raw bytes ---

/// Red, green, blue and alpha of every pixel, the colours multiplied by alpha.
std::vector<uint8_t> rgbaBytes(const Pixels8& image);
/// The picture in the first bytes. Nothing when they are too few.
std::optional<Pixels8> fromRGBABytes(std::span<const uint8_t> bytes, int width, int height);
std::optional<Pixels8> fromGrayBytes(std::span<const uint8_t> bytes, int width, int height);

// --- orientation ---

/// How a picture must be turned to stand upright, and whether it is mirrored.
enum class ImageOrientation { Up, Down, Left, Right, UpMirrored, DownMirrored, LeftMirrored, RightMirrored };
/// The number, 1 to 8, by which image files tell it.
int imagePropertyOrientation(ImageOrientation orientation);
