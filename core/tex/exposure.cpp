#include "core/tex/exposure.h"

#include "core/base/Parallel.h"

#include <algorithm>

namespace tex {
namespace {

float median(std::vector<float>& values) {
    auto middle = values.begin() + std::ptrdiff_t(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

}

std::vector<Eigen::Array3f> evenExposures(const std::vector<std::vector<Glimpse>>& glimpses, size_t faces) {
    struct Shown { uint32_t photo; Eigen::Array3f colour; };
    std::vector<std::vector<Shown>> shown(faces);
    for (size_t i = 0; i < glimpses.size(); ++i)
        for (const Glimpse& g : glimpses[i]) shown[g.face].push_back({uint32_t(i), g.colour});

    std::vector<Eigen::Array3f> gains(glimpses.size(), Eigen::Array3f(1, 1, 1)), agreed(faces);
    for (int round = 0; round < 12; ++round) {
        // Medians: what stands before a face in some photographs must not count.
        parallelFor(faces, [&](size_t f) {
            std::vector<float> values;
            for (int c = 0; c < 3 && shown[f].size() > 1; ++c) {
                values.clear();
                for (const Shown& s : shown[f]) values.push_back(gains[s.photo][c] * s.colour[c]);
                agreed[f][c] = median(values);
            }
        }, 256);
        parallelFor(glimpses.size(), [&](size_t i) {
            std::vector<float> ratios;
            for (int c = 0; c < 3; ++c) {
                ratios.clear();
                for (const Glimpse& g : glimpses[i])
                    if (shown[g.face].size() > 1 && g.colour[c] > 12 && g.colour[c] < 245) ratios.push_back(agreed[g.face][c] / g.colour[c]);
                if (ratios.size() >= 20) gains[i][c] = std::clamp(median(ratios), 0.3f, 3.f);
            }
        });
        Eigen::Array3f logs{0, 0, 0};
        for (const Eigen::Array3f& gain : gains) logs += gain.log();
        Eigen::Array3f back = (-logs / float(gains.size())).exp();  // the scan keeps its brightness
        for (Eigen::Array3f& gain : gains) gain *= back;
    }
    return gains;
}

}
