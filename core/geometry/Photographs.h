#pragma once

#include "core/base/Job.h"
#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"

#include <functional>

/// Hands the photograph of every frame that has one to `use`, with the frame's place in the list: on all cores,
/// each of which holds one picture. A photograph that can't be read is left out, and the log names it.
/// Returns how many were used. Ends early when the job is cancelled.
size_t forEachPhotograph(const std::vector<FrameData>& frames, const std::function<void(size_t frame, Pixels8& picture)>& use, const Job& job = {});
