#include "core/Fusion/ThinThings.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr int mostPixels = 6;   ///< to either side

/// The pixels of an image as lines across the things, whichever way these run.
struct Lines {
    int count, length;   ///< how many, and their pixels
    int next, step;      ///< from a line to the next, from a pixel to the next
};

void widen(const DepthFrame& frame, const Lines& lines, float metresPerDepth, float width, DepthFrame& wide) {
    for (int l = 2; l < lines.count - 2; ++l) {
        const float* line = &frame.depth.data[size_t(l * lines.next)];
        auto at = [&](int pixel, int away = 0) { return line[pixel * lines.step + away * lines.next]; };
        for (int first = 0, last; first < lines.length; first = last + 1) {
            const float depth = at(last = first);
            if (!(depth > 0)) continue;
            while (last + 1 < lines.length && std::abs(at(last + 1) - depth) < 0.03f * depth) ++last;
            const float pixel = depth * metresPerDepth;
            const int more = int(std::ceil((width / pixel - float(last - first + 1)) / 2));
            if (more < 1 || more > mostPixels || first < more + 2 || last + more + 2 >= lines.length) continue;

            // Nothing near beside it, but something behind.
            bool alone = true, before = false;
            for (int k = 1; k <= more + 2; ++k)
                for (float beside : {at(first - k), at(last + k)})
                    if (beside > 0) alone &= beside > depth + 4 * width, before = true;
            if (!alone || !before) continue;
            int goesOn = 0;
            for (int away : {-2, -1, 1, 2}) {
                bool found = false;
                for (int p = first - 1; p <= last + 1; ++p) found |= std::abs(at(p, away) - depth) < 0.04f * depth;
                goesOn += found;
            }
            if (goesOn < 3) continue;

            for (int p = first - more; p <= last + more; ++p) {
                const size_t to = size_t(l * lines.next + p * lines.step);
                if (wide.depth.data[to] > 0 && wide.depth.data[to] <= depth) continue;
                wide.depth.data[to] = depth;
                if (!wide.confidence.empty()) wide.confidence.data[to] = frame.confidence.empty() ? 1 : frame.confidence.data[size_t(l * lines.next + first * lines.step)];
            }
        }
    }
}
}

void widenThinThings(const DepthFrame& measured, float width, DepthFrame& frame) {
    const int columns = frame.depth.width, rows = frame.depth.height;
    widen(measured, {rows, columns, columns, 1}, 1 / frame.intrinsics(0, 0), width, frame);
    widen(measured, {columns, rows, 1, columns}, 1 / frame.intrinsics(1, 1), width, frame);
}
