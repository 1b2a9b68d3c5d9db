#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"

#include <string>

/// Makes "points.ply" in `outFolder` from the depth images of a scan, without any mesh: all sure depths below 6 m,
/// coloured by the photographs, one point for every cubic millimetre. `hasOffset`: see `readDepthFrame`.
/// Returns the number of points.
Result<size_t> export_project_ply(const std::string& framesFolder, const std::string& imageFolder, const std::string& outFolder, bool hasOffset,
                                  const Job& job = {});
