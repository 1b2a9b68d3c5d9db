#pragma once

#include "core/base/Pixels.h"

#include <array>
#include <cstdint>
#include <utility>
#include <vector>

namespace sfm {

/// Finds blobs by box filters on a table of sums, and describes each by the steps of brightness around it.
/// One object serves one image: set_image, process, get_descriptors.
class Surf {
public:
    struct Options {
        float contrast_threshold = 500;       ///< least response of a blob
        bool use_upright_descriptor = false;  ///< describe without turning to the point's orientation
        bool verbose_output = false, debug_output = false;
    };

    struct Keypoint {
        int octave;
        float sample;                         ///< scale within the octave
        float x, y;                           ///< pixels of the response map, then of the image
    };

    struct Descriptor {
        float x, y;                           ///< pixels of the image
        float scale;
        float orientation;                    ///< radians, -π to π
        std::array<float, 64> data;           ///< 4 × 4 fields of 4 sums, of unit length
    };

    explicit Surf(const Options& options);

    /// Takes 1 or 3 channels, else throws std::invalid_argument.
    void set_image(const Pixels8& image);
    void process();
    const std::vector<Descriptor>& get_descriptors() const { return descriptors_; }
    std::vector<Descriptor> take_descriptors() { return std::move(descriptors_); }

private:
    using Octave = std::array<PixelsF, 4>;

    void create_octaves();
    void extrema_detection();
    void localise_keypoints();
    void generate_descriptors();

    Options options_;
    Pixels<int64_t> sums_;                    ///< of everything to the left and above, each pixel included
    std::vector<Octave> octaves_;
    std::vector<Keypoint> keypoints_;
    std::vector<Descriptor> descriptors_;
};

}
