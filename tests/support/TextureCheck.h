#pragma once

#include <Eigen/Core>
#include <filesystem>
#include <functional>

/// How well "textured_output" in a scan folder shows the true colours. Colours go from 0 to 255.
struct TextureCheck {
    size_t faces = 0;
    float area = 0;        ///< square metres
    float error = 0;       ///< mean distance from the truth, per channel, over the surface
    float unevenness = 0;  ///< the same after one gain for each channel: how bright the whole is, drifting light can't tell
    float seamStep = 0;    ///< mean step between both sides of edges where the texture is cut
    float black = 0;       ///< share of the surface that is black though it shouldn't be
    float wrong = 0;       ///< share of the surface that is more than 40 levels off
    float detail = 0;      ///< how much of the true difference in colour between points 4 mm apart is left

    /// `colourAt` is the truth at a surface point.
    static TextureCheck of(const std::filesystem::path& folder, const std::function<Eigen::Vector3f(const Eigen::Vector3f&)>& colourAt);
};
