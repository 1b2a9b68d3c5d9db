#pragma once

#include "core/base/Pixels.h"

#include <array>
#include <utility>
#include <vector>

namespace sfm {

/// Finds points that stay recognisable under changes of scale and rotation, and describes each by the gradients
/// around it. One object serves one image: set_image, process, get_descriptors.
class Sift {
public:
    struct Options {
        int samples_per_octave = 3;
        int min_octave = 0;               ///< -1 begins on the image doubled in size: more and finer points
        int max_octave = 4;               ///< inclusive
        float contrast_threshold = -1;    ///< least difference between two blurs; negative: 0.02 / samples_per_octave
        float edge_ratio_threshold = 10;  ///< most a point may resemble an edge, as the ratio of its curvatures
        float base_blur_sigma = 1.6f;     ///< pixels of the octave
        float inherent_blur_sigma = 0.5f; ///< blur that the image is taken to have
        bool verbose_output = false, debug_output = false;
    };

    struct Keypoint {
        int octave;
        float sample;                     ///< scale within the octave
        float x, y;                       ///< pixels of the octave
    };

    struct Descriptor {
        float x, y;                       ///< pixels of the image
        float scale;                      ///< sigma in pixels of the image
        float orientation;                ///< radians, 0 to 2π
        std::array<float, 128> data;      ///< 4 × 4 fields of 8 directions, of unit length
    };

    /// Throws std::invalid_argument for octaves that make no sense.
    explicit Sift(const Options& options);

    /// Takes 1 or 3 channels, else throws std::invalid_argument.
    void set_image(const Pixels8& image);
    /// Throws std::invalid_argument when the image is too small for its octaves (17 × 17 does for the defaults).
    void process();
    /// In the order of their octaves.
    const std::vector<Descriptor>& get_descriptors() const { return descriptors_; }
    std::vector<Descriptor> take_descriptors() { return std::move(descriptors_); }

private:
    struct Octave;

    void add_octave(int number, const PixelsF& image, float present_blur);
    void extrema_detection(const Octave& octave);
    void localise_keypoints(const Octave& octave);
    void generate_descriptors(const Octave& octave);

    Options options_;
    PixelsF image_;
    std::vector<Keypoint> keypoints_;        ///< of one octave after the other
    std::vector<Descriptor> descriptors_;
    size_t found_ = 0, stable_ = 0, singular_ = 0;
};

}
