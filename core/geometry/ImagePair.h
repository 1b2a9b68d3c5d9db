#pragma once

#include <compare>

/// Two frames of a list that show the same things, the earlier one first.
struct ImagePair {
    int image_index0 = 0, image_index1 = 0;
    auto operator<=>(const ImagePair&) const = default;
};
