#pragma once

#include "core/BundleAdjustment/Keypoints.h"
#include "core/mvicp/OverlapEdges.h"

/// The same spot in two photographs.
struct KeypointMatch {
    int image_index0 = 0, image_index1 = 0;         ///< frames
    int keypoint_index0 = 0, keypoint_index1 = 0;   ///< in each one's list
    float distance = 0;                             ///< smaller is better
};

/// The spots that both photographs of a pair show, at most 600: alike, near each other in the world as recorded, and
/// true to one motion of the camera. None when fewer than 7 remain.
std::vector<KeypointMatch> match_keypoints(const ImagePair& pair, const std::vector<FrameData>& frames, const std::vector<KeypointData>& keypoints);

/// For each keypoint of the first frame the one most like it among those within 0.2 m, when no other comes close.
std::vector<KeypointMatch> match_keypoints_reprojection_ratio(const ImagePair& pair, const std::vector<FrameData>& frames, const std::vector<KeypointData>& keypoints);
/// Those that fit one fundamental matrix.
std::vector<KeypointMatch> filter_matches_pose(const std::vector<KeypointMatch>& matches, const std::vector<KeypointData>& keypoints);
/// Those whose points in space fit one rigid motion.
std::vector<KeypointMatch> filter_matches_cloudalign(const std::vector<KeypointMatch>& matches, const std::vector<FrameData>& frames, const std::vector<KeypointData>& keypoints);

/// Draws the matches into the folder `pictures`, over both photographs side by side and over the first one.
void drawMatches(const ImagePair& pair, const std::vector<FrameData>& frames, const std::vector<KeypointData>& keypoints,
                 const std::vector<KeypointMatch>& matches, const std::filesystem::path& pictures);
