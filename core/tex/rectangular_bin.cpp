#include "core/tex/rectangular_bin.h"

#include <cmath>
#include <cstdint>

namespace tex {

std::optional<Rect> RectangularBin::insert(int width, int height) {
    auto area = [](int64_t w, int64_t h) { return w * h; };
    auto best = free_.lower_bound(area(width, height));  // the first that holds it wastes least
    while (best != free_.end() && (best->second.width() < width || best->second.height() < height)) ++best;
    if (best == free_.end()) return {};
    const Rect whole = best->second;
    free_.erase(best);
    const Rect placed{whole.min_x, whole.min_y, whole.min_x + width, whole.min_y + height};

    // The rest is cut in two so that the pieces differ most, which keeps one of them large.
    auto imbalance = [&](const Rect& lower, const Rect& right) {
        auto a = float(area(lower.width(), lower.height())), b = float(area(right.width(), right.height()));
        return a > 0 && b > 0 ? std::abs(1 - a / b) : 0;
    };
    Rect lower{whole.min_x, placed.max_y, whole.max_x, whole.max_y}, right{placed.max_x, whole.min_y, whole.max_x, placed.max_y};
    Rect lowerShort = lower, rightTall = right;
    lowerShort.max_x = placed.max_x, rightTall.max_y = whole.max_y;
    if (imbalance(lower, right) < imbalance(lowerShort, rightTall)) lower = lowerShort, right = rightTall;
    for (const Rect& piece : {lower, right})
        if (piece.width() > 0 && piece.height() > 0) free_.emplace(area(piece.width(), piece.height()), piece);
    return placed;
}

std::optional<std::vector<Rect>> pack(const std::vector<ImageSize>& sizes, int side, const Job& job) {
    RectangularBin bin(side, side);
    std::vector<Rect> places;
    for (const ImageSize& size : sizes) {
        auto place = bin.insert(size.width, size.height);
        if (!place || (places.size() % 1024 == 0 && job.cancelled())) return {};
        places.push_back(*place);
    }
    return places;
}

}
