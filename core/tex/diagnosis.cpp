#include "core/tex/diagnosis.h"

#include "core/base/Parallel.h"
#include "core/base/PixelsMat.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <opencv2/imgproc.hpp>

namespace tex {
namespace {
constexpr int largest = 4096;

/// Hue from 0 to 1 round the circle, from red over green to blue.
cv::Scalar coloured(double hue, double saturation, double value) {
    auto part = [&](double offset) {
        const double k = std::fmod(offset + hue * 6, 6.0);
        return 255 * (value - value * saturation * std::clamp(std::min(k, 4 - k), 0.0, 1.0));
    };
    return {part(5), part(3), part(1)};
}

/// Numbers that follow on each other look different.
cv::Scalar distinct(uint32_t number) {
    const double turn = number * 0.618033988749895;
    return coloured(turn - std::floor(turn), number % 3 ? 0.75 : 0.5, number % 2 ? 0.95 : 0.7);
}
}

void Diagnosis::remember(const SparseTable& costs) {
    count_.resize(costs.faces());
    for (size_t face = 0; face < count_.size(); ++face) count_[face] = uint32_t(costs.column(face).size());
}

void Diagnosis::remember(const std::vector<TexturePatch>& patches) {
    patch_.assign(count_.size(), 0);
    view_.assign(count_.size(), 0);
    for (size_t p = 0; p < patches.size(); ++p)
        for (uint32_t face : patches[p].faces) patch_[face] = uint32_t(p), view_[face] = patches[p].label;
}

Result<void> Diagnosis::write(const TextureAtlas& atlas, const std::string& folder) const {
    const uint32_t most = std::max(1u, count_.empty() ? 0 : *std::max_element(count_.begin(), count_.end()));
    struct Picture {
        const char* name;
        std::function<cv::Scalar(uint32_t face)> colour;
    };
    const std::array pictures{
        Picture{"chart_idx_texture.jpg", [&](uint32_t face) { return distinct(patch_[face]); }},
        Picture{"cam_idx_texture.jpg", [&](uint32_t face) { return view_[face] ? distinct(view_[face]) : cv::Scalar(128, 128, 128); }},
        Picture{"cam_counts_texture.jpg", [&](uint32_t face) { return coloured(0.667 * (1 - double(count_[face]) / most), 0.85, 0.95); }},
    };
    const int size = std::min(atlas.image.width, largest);
    std::array<Result<void>, pictures.size()> written;
    parallelFor(pictures.size(), [&](size_t i) {
        Pixels8 picture(size, size, 3, 40);
        cv::Mat canvas = matOf(picture);
        constexpr int fine = 4;   // binary digits behind the point
        for (size_t f = 0; f < atlas.faces.size(); ++f) {
            cv::Point corners[3];
            for (size_t k = 0; k < 3; ++k) {
                const Eigen::Vector2f at = (atlas.texcoords[3 * f + k] * float(size)).array() - 0.5f;
                corners[k] = {cvRound(at.x() * (1 << fine)), cvRound(at.y() * (1 << fine))};
            }
            cv::fillConvexPoly(canvas, corners, 3, pictures[i].colour(atlas.faces[f]), cv::LINE_8, fine);   // with its edges
        }
        written[i] = writeJpeg(folder + "/" + pictures[i].name, picture, 90);
    });
    for (const auto& one : written)
        if (!one) return one;
    return {};
}

}
