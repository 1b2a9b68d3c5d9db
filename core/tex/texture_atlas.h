#pragma once

#include "core/base/Pixels.h"
#include "core/tex/block_bin.h"
#include "core/tex/settings.h"
#include "core/tex/texture_patch.h"

#include <Eigen/Core>
#include <vector>

namespace tex {

/// All patches side by side in one square image.
struct TextureAtlas {
    std::vector<uint32_t> faces;             ///< of the mesh
    std::vector<Eigen::Vector2f> texcoords;  ///< three per face, from 0 to 1, beginning at the top left
    Pixels8 image;
};

/// Free pixels around what a patch shows, in an atlas.
constexpr int padding = 4;

/// Packs and consumes the patches. Colours continue beyond their edges, so that no sample meets a black pixel.
/// Throws std::runtime_error when there is no patch, or too much of them for one image, or the job is cancelled.
TextureAtlas generate_texture_atlas(std::vector<TexturePatch> patches, const Settings& settings, const Job& job = {});

}
