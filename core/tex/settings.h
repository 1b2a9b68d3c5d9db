#pragma once

#include <cstdint>

namespace tex {

/// Bits of the option word of `texture_mesh`. Others are ignored.
enum Option : uint32_t {
    TEXTURING_PHONE_BUDGET = 0x1,           ///< keeps to the memory and texture size of a phone
    TEXTURING_LOCAL_SEAM_LEVELING = 0x100,  ///< blends the colours along the seams as well
    TEXTURING_GAMMA_CORRECTION = 0x10000,   ///< evens out and blends linear light
    TEXTURING_DIAGNOSE = 0x10,              ///< also draws how the texture came about, see `Diagnosis`
    TEXTURING_TRUE_DEPTH = 0x1000000,       ///< photographs at full size, occluders from 5 mm on instead of 4 cm
};

/// What the stages of one run read.
struct Settings {
    bool gamma_correction, local_leveling, true_depth;

    explicit Settings(uint32_t options)
        : gamma_correction(options & TEXTURING_GAMMA_CORRECTION),
          local_leveling(options & TEXTURING_LOCAL_SEAM_LEVELING),
          true_depth(options & TEXTURING_TRUE_DEPTH) {}
};

}
