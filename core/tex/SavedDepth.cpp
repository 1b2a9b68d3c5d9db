#include "core/tex/SavedDepth.h"

#include "core/geometry/DepthFiles.h"

#include <algorithm>
#include <cmath>

namespace tex {

SavedDepth::SavedDepth(const FrameData& frame) {
    if (frame.depthPath.empty()) return;
    auto depth = readDepth(frame, 0, false);
    if (!depth) return;
    any_ = sure_ = std::move(*depth);
    dropUncertain(sure_, frame, 1);
    scaleX_ = float(any_.width) / float(frame.camera.imageWidth), scaleY_ = float(any_.height) / float(frame.camera.imageHeight);
}

Sight SavedDepth::at(int column, int row, float surface) const {
    const float depth = float(any_.at(column, row)) / 1000, slack = 0.05f + 0.03f * surface;
    if (depth <= nearestDepth) return Sight::unmeasured;
    if (depth < surface - slack) return Sight::hidden;
    constexpr float offset = 0.035f;   // up close a sensor may read too far by as much
    return !sure_.at(column, row) ? Sight::unmeasured : depth < surface + slack + offset ? Sight::confirmed : Sight::beyond;
}

bool SavedDepth::elsewhere(const ProjectedVertex& point) const {
    const int column = std::clamp(int(point.x * scaleX_), 0, any_.width - 1), row = std::clamp(int(point.y * scaleY_), 0, any_.height - 1);
    for (int y = std::max(row - 1, 0); y <= std::min(row + 1, any_.height - 1); ++y)
        for (int x = std::max(column - 1, 0); x <= std::min(column + 1, any_.width - 1); ++x)
            if (at(x, y, 1 / point.inverse) >= Sight::beyond) return true;
    return false;
}

Sight SavedDepth::operator()(const ProjectedVertex& a, const ProjectedVertex& b, const ProjectedVertex& c) const {
    if (any_.empty()) return Sight::confirmed;
    // The pixels around the face, and on each its depth; beyond its corners it is as far as they are.
    const float ax = a.x * scaleX_, ay = a.y * scaleY_;
    const float bx = b.x * scaleX_ - ax, by = b.y * scaleY_ - ay, cx = c.x * scaleX_ - ax, cy = c.y * scaleY_ - ay;
    const int x0 = int(ax + std::min({0.f, bx, cx})), x1 = std::min(int(ax + std::max({0.f, bx, cx})) + 1, any_.width - 1);
    const int y0 = int(ay + std::min({0.f, by, cy})), y1 = std::min(int(ay + std::max({0.f, by, cy})) + 1, any_.height - 1);
    const float area = bx * cy - by * cx, db = b.inverse - a.inverse, dc = c.inverse - a.inverse;
    const float perColumn = area != 0 ? (db * cy - dc * by) / area : 0, perRow = area != 0 ? (dc * bx - db * cx) / area : 0;
    const float low = std::min({a.inverse, b.inverse, c.inverse}), high = std::max({a.inverse, b.inverse, c.inverse});
    bool confirmed = false, behind = false;
    for (int y = y0; y <= y1; ++y)
        for (int x = x0; x <= x1; ++x) {
            const Sight sight = at(x, y, 1 / std::clamp(a.inverse + perColumn * (float(x) - ax) + perRow * (float(y) - ay), low, high));
            if (sight == Sight::hidden) return sight;
            confirmed |= sight == Sight::confirmed, behind |= sight == Sight::beyond;
        }
    return confirmed ? Sight::confirmed : behind ? Sight::beyond : Sight::unmeasured;
}

}
