#pragma once

#include "core/sfm/Viewport.h"

#include <string>
#include <vector>

namespace sfm {

/// Keeps the features' positions and colours and the matched pairs, so that a later run needn't find them again.
/// The whole file appears or nothing. Throws util::FileException.
void save_prebundle_to_file(const ViewportList& viewports, const PairwiseMatching& matching, const std::string& path);

/// Replaces both lists, unless the file can't be opened or isn't sound: then it throws util::Exception or
/// std::invalid_argument and leaves them as they were.
void load_prebundle_from_file(const std::string& path, ViewportList& viewports, PairwiseMatching& matching);

/// Reads surveyed points with the places where photographs show them. Throws the same.
void load_survey_from_file(const std::string& path, std::vector<SurveyPoint>& points);

}
