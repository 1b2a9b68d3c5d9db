#pragma once

#include "core/base/Pixels.h"
#include "core/tex/uni_graph.h"

#include <Eigen/Core>
#include <algorithm>
#include <cstdint>
#include <vector>

namespace tex {

/// One piece of texture: an image cut from a view and the faces that it covers.
struct TexturePatch {
    /// What blending does with a pixel.
    enum Blending : uint8_t {
        unchanged = 0,
        fringe = 64,   ///< just outside a face: fixed, and no colour of the surface
        fixed = 128,   ///< holds the colour that its surroundings must meet
        solved = 255,
    };

    /// `image` has three channels; 1 is full light.
    TexturePatch(UniGraph::Label label, std::vector<uint32_t> faces, std::vector<Eigen::Vector2f> texcoords, PixelsF image);

    UniGraph::Label label;                   ///< of the view it was cut from, 0 for a filled hole
    std::vector<uint32_t> faces;
    std::vector<Eigen::Vector2f> texcoords;  ///< three per face, in pixels of `image` with whole numbers at pixel centres
    PixelsF image;
    Pixels8 validity_mask;                   ///< 255 where the image holds a usable colour, else 0
    Pixels8 blending_mask;                   ///< of `Blending`

    bool valid_pixel(int x, int y) const {
        return x >= 0 && y >= 0 && x < image.width && y < image.height && validity_mask.at(x, y) == 255;
    }
    /// Whether every pixel that a sample at `p` would take from is valid.
    bool valid_pixel(const Eigen::Vector2f& p) const;

    /// Bilinear sample; `p` must be valid.
    Eigen::Vector3f get_pixel_value(const Eigen::Vector2f& p) const;
    /// Paints a pixel and fixes it for blending. Does nothing where the patch isn't valid.
    void set_pixel_value(int x, int y, const Eigen::Vector3f& colour);

    /// Adds colours, given for each of `texcoords` and interpolated between them. Afterwards only the pixels
    /// of the faces and a fringe around them are valid.
    void adjust_colors(const std::vector<Eigen::Vector3f>& adjust_values);

    /// Restricts blending to a strip along the edge of the valid area.
    void prepare_blending_mask(int strip_width);

    /// Lets the pixels to be solved keep the detail of `orig` while they meet the fixed pixels around them.
    /// `breadth` tells how many pixels those areas measure across.
    void blend(const PixelsF& orig, int breadth);

    /// A sample with an offset. What the photograph shows dark may become darker, but not black.
    static float adjusted(float light, float offset) { return std::max(light + offset, light / 4); }
};

/// Lets colours spread from the pixels that are 255 in `valid` to those that are 0, as many pixels far as `rounds` tells.
void spreadPixels(PixelsF& image, Pixels8& valid, int rounds);

/// Where a vertex lies in one of the patches that show it.
struct VertexProjection {
    uint32_t patch_id;               ///< place in the list of patches
    Eigen::Vector2f projection;      ///< like the patch's `texcoords`
    std::vector<uint32_t> faces;     ///< of that patch, around the vertex
};

/// For each vertex its places, one for each patch, in the order of the patches.
using VertexProjections = std::vector<std::vector<VertexProjection>>;

}
