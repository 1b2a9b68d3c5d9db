#pragma once

#include "core/sfm/Sift.h"
#include "core/sfm/Surf.h"

#include <Eigen/Core>
#include <array>
#include <cstdint>
#include <vector>

namespace sfm {

/// The features of one view. Those of the SIFT descriptors come first, in their order, then those of the SURF ones.
struct FeatureSet {
    enum Types { FEATURE_SIFT = 1, FEATURE_SURF = 2, FEATURE_ALL = 255 };

    struct Options {
        int feature_types = FEATURE_SIFT;
        Sift::Options sift_options;
        Surf::Options surf_options;
    };

    int width = 0, height = 0;                       ///< of the image that they were found in; not kept in a prebundle
    std::vector<Eigen::Vector2f> positions;          ///< pixels, then in units of the image's longer side
    std::vector<std::array<uint8_t, 3>> colors;      ///< red, green, blue
    std::vector<Sift::Descriptor> sift_descriptors;  ///< largest scale first; empty once the matcher has its own
    std::vector<Surf::Descriptor> surf_descriptors;
    Options options;

    /// Replaces positions and colours, and the descriptors of each kind that `options` asks for.
    void detect_features(const Pixels8& image);
    /// From pixels to units of the longer side, counted from the principal point (a fraction of width and height).
    void normalize_positions(float px, float py);
    /// Releases their memory too.
    void clear_descriptors();
};

}
