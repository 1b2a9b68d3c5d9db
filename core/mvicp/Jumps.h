#pragma once

#include "core/geometry/PoseFit.h"

/// Finds where the sensor lost its way at once, by more than 10 cm from one photograph to the next, and moves all later
/// frames back. It finds none where the picture repeats itself.
Poses withoutJumps(const std::vector<FitView>& views, Poses poses, const Job& job = {});

/// After how many photographs the camera first makes a leap that the photographs speak against: a jump that is still there.
std::optional<size_t> openJump(const std::vector<FitView>& views, const Poses& poses);
