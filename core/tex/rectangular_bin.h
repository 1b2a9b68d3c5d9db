#pragma once

#include "core/base/Job.h"
#include "core/base/Pixels.h"

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

namespace tex {

/// An integer rectangle; the upper bounds are exclusive.
struct Rect {
    int min_x, min_y, max_x, max_y;
    int width() const { return max_x - min_x; }
    int height() const { return max_y - min_y; }
    bool operator==(const Rect&) const = default;
};

/// Places rectangles in a larger one, side by side. Free space is kept as rectangles that don't overlap.
class RectangularBin {
public:
    RectangularBin(int width, int height) : free_{{int64_t(width) * height, {0, 0, width, height}}} {}

    /// Where the rectangle lies, or nothing when no free space is large enough.
    std::optional<Rect> insert(int width, int height);

private:
    std::multimap<int64_t, Rect> free_;  // by area
};

/// Where rectangles, given by falling area, lie in a square. Nothing when they don't fit, or once the job is cancelled.
std::optional<std::vector<Rect>> pack(const std::vector<ImageSize>& sizes, int side, const Job& job = {});

}
