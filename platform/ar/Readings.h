#pragma once

#include "core/base/Pixels.h"

namespace ar {

/// What a depth sensor reads too far.
enum class Offset {
    None,
    Constant,   ///< 35 mm; the setting "useWeirdDepthOffset" takes that off
    Fading,     ///< the same up to 0.6 m, fading out at 2 m: what `DepthOffsetCorrection` takes off in full
};

/// How the depth sensor is read. Engines differ in what they correct.
struct DepthReading {
    Offset offset = Offset::Fading;
    /// Depth pixel x looks through the middle of the colour pixels it covers, not through colour pixel x · width / depth's width.
    bool throughCentres = false;
};

struct Depth {
    PixelsF metres;       ///< along the viewing axis
    Pixels8 confidence;   ///< 0 low (edges, grazing angles, far away), 1, 2 high
    Pixels8 people;       ///< 255 where a person stands
};

/// A position on earth, as a satellite receiver reports it.
struct Location {
    double latitude = 0, longitude = 0;                     ///< degrees
    double altitude = 0;                                    ///< metres
    double horizontalAccuracy = 0, verticalAccuracy = 0;    ///< metres
    double time = 0;                                        ///< seconds since 1970
    double age = 0;                                         ///< seconds, when it was reported
};

}
