#pragma once

#include "core/base/Job.h"
#include "core/base/Pixels.h"

#include <Eigen/Core>
#include <cstdint>
#include <optional>
#include <vector>

namespace tex {

/// The parts of an image that are in use, by blocks of 16 × 16 pixels.
class BlockShape {
public:
    static constexpr int block = 16;

    /// For an image of that many pixels; no block is taken yet.
    BlockShape(int width, int height) : taken_((width + block - 1) / block, (height + block - 1) / block) {}

    /// Takes the blocks that lie within `margin` pixels of a triangle, as far as they lie in the image.
    void add(const Eigen::Vector2f& a, const Eigen::Vector2f& b, const Eigen::Vector2f& c, float margin);
    /// Takes the blocks of a rectangle of pixels; the upper bounds are exclusive.
    void add(int min_x, int min_y, int max_x, int max_y);

    bool takes(int x, int y) const { return taken_.at(x / block, y / block); }  ///< a pixel
    int columns() const { return taken_.width; }
    int rows() const { return taken_.height; }
    int count() const;
    const Pixels8& taken() const { return taken_; }

private:
    Pixels8 taken_;
};

/// Where shapes lie in a square, none on another: each in the first gap that takes it, the largest first. Positions are
/// pixels. Nothing when they don't fit, or once the job is cancelled.
std::optional<std::vector<Eigen::Vector2i>> pack(const std::vector<BlockShape>& shapes, int side, const Job& job = {});

}
