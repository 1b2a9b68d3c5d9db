#pragma once

#include "core/base/Job.h"
#include "core/geometry/SaveAnchorReturnInfo.h"

#include <span>
#include <string>

enum class SimplifyMethod { Automatic, Quality, Quadric, Shape, Fast, Combo, Chunks };

struct Simplifier {
    SimplifyMethod method;
    const char* name;  ///< on the command line
    SaveAnchorReturnInfo (*run)(const std::string& input, const std::string& output, float fraction, const Job& job);
};

/// All ways to simplify; the first is the automatic choice, for the window as for the command line.
std::span<const Simplifier> simplifiers();

/// Simplifies an OBJ file to a share of its size. The automatic choice refuses what is too large for the device.
SaveAnchorReturnInfo simplifyMesh(SimplifyMethod method, const std::string& input, const std::string& output, float fraction,
                                  const Job& job = {});
