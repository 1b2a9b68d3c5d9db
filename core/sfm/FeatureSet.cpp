/*
 * Turns an image into positions, colours and descriptors that share one order. Each detector
 * appends to the same lists, so SIFT must run before SURF for a feature's index to lead to its
 * descriptor. Normalising needs the size stored at detection and works in place, so it may run
 * only once per detection.
 */
#include "core/sfm/FeatureSet.h"

#include "core/scene/Image.h"

#include <algorithm>

namespace sfm {
namespace {
/// Runs one detector and appends what it finds to the positions and colours.
template <class Detector, class Options>
std::vector<typename Detector::Descriptor> detect(const Pixels8& image, const Options& options, FeatureSet& features) {
    Detector detector(options);
    detector.set_image(image);
    detector.process();
    auto descriptors = detector.take_descriptors();
    // Sorting comes before the loop, so that positions and colours follow the descriptors' final
    // order.
    std::stable_sort(descriptors.begin(), descriptors.end(), [](auto& a, auto& b) { return a.scale > b.scale; });
    for (const auto& descriptor : descriptors) {
        features.positions.emplace_back(descriptor.x, descriptor.y);
        std::array<uint8_t, 4> color;
        image::linear_at(image, descriptor.x, descriptor.y, color.data());
        if (image.channels < 3) color[1] = color[2] = color[0];
        features.colors.push_back({color[0], color[1], color[2]});
    }
    return descriptors;
}
}

void FeatureSet::detect_features(const Pixels8& image) {
    positions.clear(), colors.clear();
    width = image.width, height = image.height;
    if (options.feature_types & FEATURE_SIFT) sift_descriptors = detect<Sift>(image, options.sift_options, *this);
    if (options.feature_types & FEATURE_SURF) surf_descriptors = detect<Surf>(image, options.surf_options, *this);
}

void FeatureSet::normalize_positions(float px, float py) {
    const float w = float(width), h = float(height);
    // With 4000 by 3000 pixels and a principal point of (0.5, 0.5), pixel (0, 0) becomes (-1999.5,
    // -1499.5) / 4000, about (-0.5, -0.375).
    for (Eigen::Vector2f& p : positions) p = (p + Eigen::Vector2f(0.5f - w * px, 0.5f - h * py)) / std::max(w, h);
}

void FeatureSet::clear_descriptors() {
    std::vector<Sift::Descriptor>().swap(sift_descriptors);
    // Swapping with an empty temporary frees the storage, whereas clear() would keep the capacity.
    std::vector<Surf::Descriptor>().swap(surf_descriptors);
}

}
