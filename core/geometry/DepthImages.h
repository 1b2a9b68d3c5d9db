#pragma once

#include "core/base/Pixels.h"

/// Metres as millimetres, the form in which depth is stored. What isn't a depth (negative, not finite,
/// beyond 65.535 m) becomes 0. Confidence levels, 0 to 2, are stored as they are.
Pixels16 convertDepthTo16(const PixelsF& metres);
