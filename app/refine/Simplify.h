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

/// All ways to simplify but the automatic choice.
std::span<const Simplifier> simplifiers();

/// Simplifies an OBJ file to a share of its size. The automatic choice goes by the number of vertices.
SaveAnchorReturnInfo simplifyMesh(SimplifyMethod method, const std::string& input, const std::string& output, float fraction,
                                  const Job& job = {});
