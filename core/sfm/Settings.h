#pragma once

#include <string>

namespace sfm {

/// Everything that a reconstruction may be told.
struct ReconstructionSettings {
    std::string scene_path;                      ///< the scene folder
    std::string frames_path;                     ///< the scan with its records and photographs
    std::string image_name = "original";
    std::string prebundle_file = "prebundle.sfm";///< in the scene folder, unless absolute
    std::string survey_file;                     ///< empty: no surveyed points
    std::string log_file;                        ///< in the scene folder; empty: none
    int max_image_pixels = 6000000;              ///< larger photographs are halved for detection; 0: never
    bool lowres_matching = true;                 ///< look at the strongest features first, and leave out pairs that share none
    bool normalize_scene = false;
    bool skip_sfm = false;                       ///< end once the matches are kept
    bool always_full_ba = false;
    bool fixed_intrinsics = true;
    int matching_window = 0;                     ///< match only views at most that far apart in order; 0: all
    float track_error_factor = 10;
    float new_track_max_error = 0.01f;
    int initial_pair_1 = -1, initial_pair_2 = -1;///< views to begin with; negative: search them
    int min_views_per_track = 3;
    bool cascade_hashing = false;                ///< the faster matcher, which misses some matches
    bool verbose_ba = false;
    bool sensor_offset = false;                  ///< the saved depth reads too far up close
};

}
