#include "core/mvicp/MVICPArgs.h"

#include <cmath>

std::span<const MVICPPreset> mvicpPresets() {
    using Gaps = std::array<int32_t, 10>;
    static const MVICPPreset all[] = {
        {"Fast", "fast", {.voxel_size_mm = 2, .truncation_dist_mm = 8, .max_radius_factor = 0.025f, .max_offsets = 5000, .min_required_align_score = 0.85f,
                          .mv_random_drop = 0.9f, .translation_iters = 2, .rotation_iters = 1, .mv_max_frames = 120, .mv_voxel_size = 0.005f,
                          .detect_new_points_step = 2, .keypoint_detection_nms_radius = 40, .prev_image_idxs = Gaps{1, 4, -1, -1, -1, -1, -1, -1, -1, -1}}},
        {"Defaults", "defaults", {}},
        {"HQ", "hq", {.mv_max_frames = 200, .prev_image_idxs = Gaps{1, 2, 3, 4, 5, 10, 21, 30, -1, -1}}},
        {"Merging", "merging", {.mode = MVMode::Merging, .voxel_size_mm = 2, .truncation_dist_mm = 8, .mv_random_drop = 0.9f, .translation_iters = 6,
                                .rotation_iters = 2, .mv_max_frames = 150, .mv_icp_cutoff_dist = 0.2f, .mv_icp_cutoff_dampen = 0.84f, .mg_chunk_size = 50}},
        {"Odometry", "odometry", {.mode = MVMode::Odometry, .voxel_size_mm = 2, .truncation_dist_mm = 8, .mv_random_drop = 0.86f, .translation_iters = 5,
                                  .rotation_iters = 1, .mv_icp_cutoff_dist = 0.1f, .mv_icp_cutoff_dampen = 0.85f}},
        {"Odometry Big", "odometry-big", {.mode = MVMode::Odometry, .voxel_size_mm = 2, .truncation_dist_mm = 8, .mv_random_drop = 0, .translation_iters = 0,
                                          .rotation_iters = 5, .mv_max_frames = 200, .mv_icp_cutoff_dist = 0.12f, .mv_icp_cutoff_dampen = 0.8f,
                                          .mv_voxel_size = 0.014f}},
    };
    return all;
}

std::string MVICPArgs::flaw() const {
    auto positive = [](float value) { return std::isfinite(value) && value > 0; };
    if (!positive(max_depth)) return "The maximum depth must be more than 0";
    if (!positive(voxel_size_mm) || !positive(mv_voxel_size)) return "The voxel size must be more than 0";
    if (!positive(truncation_dist_mm)) return "The truncation distance must be more than 0";
    if (mv_max_frames < 1) return "At least one frame must take part";
    if (max_offsets < 1) return "At least one offset must be weighed";
    if (detect_new_points_step < 1) return "New points must be looked for at least in every photograph, which is step 1";
    if (translation_iters < 0 || rotation_iters < 0) return "The number of iterations can't be less than 0";
    if (!positive(mv_odo_max_depth_diff)) return "The depth difference must be more than 0";
    if (!positive(max_radius_factor) || !positive(mv_icp_cutoff_dist) || !positive(mv_icp_cutoff_dampen)) return "The distances for matching must be more than 0";
    return {};
}
