#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

/// The way from a front-camera scan to its poses.
enum class MVMode : int32_t { Normal, Fragments, Merging, Odometry };

/// The same for a form's choice, which knows all its cases.
enum class MVMode2 { normal, fragments, merging, odometry };
constexpr std::array allMVModes{MVMode2::normal, MVMode2::fragments, MVMode2::merging, MVMode2::odometry};
/// Nothing for a number that is no case.
constexpr std::optional<MVMode2> mvMode2(int rawValue) {
    if (rawValue < 0 || rawValue >= int(allMVModes.size())) return {};
    return allMVModes[size_t(rawValue)];
}
constexpr MVMode mvMode(MVMode2 choice) { return MVMode(choice); }

/// All that multi-view ICP can be tuned by.
struct MVICPArgs {
    MVMode mode = MVMode::Normal;
    float max_depth = 0.5f;                   ///< metres; depth beyond it is left out
    float voxel_size_mm = 1.5f;               ///< of the fused mesh
    float truncation_dist_mm = 6;             ///< of the fused mesh
    float simplification_fraction = 0.4f;     ///< share of the mesh's faces to keep
    int32_t smoothing_iterations = 5;         ///< of the mesh
    bool should_run_mv_icp = true;            ///< else the poses stay as tracks or odometry left them; the mode fragments always runs it
    float max_radius_factor = 0.05f;          ///< metres that the camera may go from one photograph to the next
    int64_t max_offsets = 50000;              ///< that are weighed for two frames; of more, some are drawn at random
    float min_required_align_score = 0.8f;    ///< 0 to 1: how well two frames must lie on each other to count
    float mv_random_drop = 0.87f;             ///< share of each frame's points that ICP leaves out
    int32_t translation_iters = 3;            ///< rounds in which ICP only moves the cameras
    int32_t rotation_iters = 3;               ///< rounds after them in which it turns them as well
    int32_t mv_max_frames = 160;              ///< that ICP works on, at most
    bool render_tracks_video = false;         ///< draws the tracked points into "tracks.mp4"
    float mv_icp_cutoff_dist = 0.05f;         ///< metres between points that may belong together, in the first round
    float mv_icp_cutoff_dampen = 0.6f;        ///< by which that distance shrinks from round to round
    float mv_voxel_size = 0.002f;             ///< metres; of the clouds that ICP works on
    float max_kp_depth = 1.5f;                ///< metres
    int32_t detect_new_points_step = 1;       ///< new points to track are looked for in every such photograph
    int32_t keypoint_detection_nms_radius = 25;   ///< pixels between them
    int32_t max_track_len = 7;                ///< photographs that a point is followed through
    std::array<int32_t, 10> prev_image_idxs{1, 2, 3, 5, -1, -1, -1, -1, -1, -1};   ///< how far apart the frames are that get compared; 0 or less: none
    bool show_debug_3d = true;                ///< shows the run in the scene that it was given
    int32_t mg_chunk_size = 10;
    float mv_odo_max_depth_diff = 0.035f;     ///< metres between depths that odometry takes for the same surface

    bool operator==(const MVICPArgs&) const = default;

    /// What makes no sense in these values, in a sentence; empty when all do.
    std::string flaw() const;
};

struct MVICPPreset {
    const char* title;
    const char* name;   ///< on the command line
    MVICPArgs args;
};

/// All presets in the order of the form. The second one is where a run starts from.
std::span<const MVICPPreset> mvicpPresets();
