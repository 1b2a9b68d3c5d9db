#include "core/tex/texture_patch.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <numbers>

namespace tex {
namespace {

// Changes the solved pixels of `dest` so that neighbours differ by as much as in `src`, and meet the others of the mask.
// What is added then varies as evenly as possible between those. Relaxation finds it, in rounds that grow with the
// breadth of the solved areas.
void poisson_blend(const PixelsF& src, const Pixels8& mask, int breadth, PixelsF& dest) {
    assert(src.data.size() == dest.data.size() && 3 * mask.data.size() == dest.data.size());
    using Colour = Eigen::Array4f;
    struct Pixel {
        size_t place;
        uint32_t own;
        std::array<uint32_t, 4> neighbours;
        float weight;
    };
    std::vector<uint32_t> number(mask.data.size());
    std::vector<Colour> added(1, Colour::Zero());  // the first stands for neighbours that don't count
    for (size_t i = 0; i < number.size(); ++i) {
        if (mask.data[i] == TexturePatch::unchanged) continue;
        number[i] = uint32_t(added.size());
        Colour& difference = added.emplace_back(Colour::Zero());
        for (size_t c = 0; mask.data[i] != TexturePatch::solved && c < 3; ++c)
            difference[Eigen::Index(c)] = dest.data[3 * i + c] - src.data[3 * i + c];
    }

    const float overshoot = 2 / (1 + std::sin(std::numbers::pi_v<float> / float(std::max(breadth, 2))));
    const size_t width = size_t(mask.width);
    std::vector<Pixel> pixels;
    for (size_t i = 0; i < number.size(); ++i) {
        if (mask.data[i] != TexturePatch::solved) continue;
        std::array<uint32_t, 4> around{i >= width ? number[i - width] : 0, i % width ? number[i - 1] : 0,
                                       (i + 1) % width ? number[i + 1] : 0, i + width < number.size() ? number[i + width] : 0};
        auto count = 4 - std::count(around.begin(), around.end(), 0u);
        if (count) pixels.push_back({i, number[i], around, overshoot / float(count)});
    }
    for (int round = 0; round < 2 * breadth; ++round)
        for (const Pixel& p : pixels)
            added[p.own] = (1 - overshoot) * added[p.own] + p.weight * ((added[p.neighbours[0]] + added[p.neighbours[1]]) +
                                                                        (added[p.neighbours[2]] + added[p.neighbours[3]]));
    for (const Pixel& p : pixels)
        for (size_t c = 0; c < 3; ++c)
            dest.data[3 * p.place + c] = TexturePatch::adjusted(src.data[3 * p.place + c], added[p.own][Eigen::Index(c)]);
}

}

void TexturePatch::blend(const PixelsF& orig, int breadth) {
    poisson_blend(orig, blending_mask, breadth, image);
    for (size_t i = 0; i < blending_mask.data.size(); ++i)
        if (blending_mask.data[i] == fringe) validity_mask.data[i] = 0;
}

}
