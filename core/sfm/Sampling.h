#pragma once

#include <algorithm>
#include <array>
#include <random>

namespace sfm {

/// `count` different numbers below `size`, ascending.
template <size_t count>
std::array<size_t, count> sample(std::mt19937& random, size_t size) {
    std::array<size_t, count> drawn;
    for (size_t i = 0; i < count;) {
        drawn[i] = random() % size;
        if (std::find(drawn.begin(), drawn.begin() + i, drawn[i]) == drawn.begin() + i) ++i;
    }
    std::sort(drawn.begin(), drawn.end());
    return drawn;
}

}
