#pragma once

#include "core/geometry/PoseFit.h"

/// Finds where the sensor lost its way at once, by more than 10 cm from one photograph to the next, and moves all later
/// frames back. It finds none where the picture repeats itself.
Poses withoutJumps(const std::vector<FitView>& views, Poses poses, const Job& job = {});
