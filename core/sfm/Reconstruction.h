#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"
#include "core/sfm/Settings.h"

#include <cstddef>
#include <string>

namespace sfm {

/// What a reconstruction found.
struct Report {
    size_t photographs = 0, placed = 0;    ///< views, and those among them that found their place
    size_t points = 0;
    double seconds = 0;
    size_t compared = 0;                   ///< pairs of photographs; 0 when the matches are those of an earlier run
    size_t groups = 0;                     ///< of photographs that matches join; the recorded path tells how they lie
};

/// Finds the poses of a scene's photographs and points of what they show, and writes both to "synth_0.out" in the
/// scene folder. Sizes are metres, by the scan's saved depth or, without, by its recorded path. Only photographs that can
/// show the same by their records are compared. What was matched stays in the scene's prebundle, from where a second run
/// takes it. After a failure there is no new "synth_0.out".
Result<Report> sfm_reconstruct(const ReconstructionSettings& settings, const Job& job = {});

}

/// The same with the usual settings.
Result<sfm::Report> run_sfm(const std::string& scene_folder, const std::string& scan_folder, bool sensor_offset = false, const Job& job = {});
