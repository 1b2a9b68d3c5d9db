#pragma once

#include "core/base/Pixels.h"

#include <functional>

namespace sfm {

/// Calls `found(x, y, isMaximum)` row by row for the pixels of the middle one of three images of equal size that are
/// above, or below, all 26 neighbours in place and scale.
void findExtrema(const PixelsF& finer, const PixelsF& middle, const PixelsF& coarser, const std::function<void(int x, int y, bool isMaximum)>& found);

}
