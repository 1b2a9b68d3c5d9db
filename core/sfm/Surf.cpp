#include "core/sfm/Surf.h"

#include "core/base/Log.h"
#include "core/base/TargetClones.h"
#include "core/scene/ImageTools.h"
#include "core/sfm/Extrema.h"

#include <Eigen/Core>
#include <Eigen/LU>
#include <algorithm>
#include <chrono>
#include <cmath>
#include <numbers>
#include <stdexcept>

namespace sfm {
namespace {
constexpr double pi = std::numbers::pi;

/// A third of the box filters' widths, by octave and sample.
constexpr int lobes[4][4] = {{3, 5, 7, 9}, {5, 9, 13, 17}, {9, 17, 25, 33}, {17, 33, 49, 65}};

/// The sum of the pixels in the columns c0 to c1 and the rows r0 to r1, both included. Every box here is far smaller
/// than the two thousand million that 32 bits hold.
inline int32_t box(const Pixels<int64_t>& sums, int c0, int c1, int r0, int r1) {
    const int64_t *above = sums.row(r0 - 1), *below = sums.row(r1);
    return int32_t(below[c1] - below[c0 - 1] - above[c1] + above[c0 - 1]);
}

/// Two rows of the table of sums: the difference of two of their columns is a box.
struct Band {
    const int64_t *above, *below;
    Band(const Pixels<int64_t>& sums, int r0, int r1) : above(sums.row(r0 - 1)), below(sums.row(r1)) {}
    int32_t box(int c0, int c1) const { return int32_t(below[c1] - below[c0 - 1] - above[c1] + above[c0 - 1]); }
};

/// The determinants of the second derivatives along one row, for the columns `begin` to `end` in steps.
[[gnu::flatten, TARGET_CLONES("arch=x86-64-v3")]]
void respond(const Pixels<int64_t>& sums, int lobe, int y, int begin, int end, int step, float* __restrict response) {
    const int half = lobe / 2;
    const float scale = float(1.0 / (lobe * (2 * lobe - 1)));
    const Band wide(sums, y - lobe + 1, y + lobe - 1), high(sums, y - lobe - half, y - half - 1 + 2 * lobe), middle(sums, y - half, y - half - 1 + lobe),
        upper(sums, y - lobe, y - 1), lower(sums, y + 1, y + lobe);
    for (int i = begin; i < end; ++i) {
        const int x = i * step;
        const int32_t xx = wide.box(x - lobe - half, x - half - 1 + 2 * lobe) - 3 * wide.box(x - half, x - half - 1 + lobe);
        const int32_t yy = high.box(x - lobe + 1, x + lobe - 1) - 3 * middle.box(x - lobe + 1, x + lobe - 1);
        const int32_t xy = upper.box(x - lobe, x - 1) + lower.box(x + 1, x + lobe) - upper.box(x + 1, x + lobe) - lower.box(x - lobe, x - 1);
        const float dxx = float(xx) * scale, dyy = float(yy) * scale, dxy = float(xy) * scale;
        response[i] = dxx * dyy - 0.912f * (dxy * dxy);
    }
}

/// Steps of brightness from left to right and from top to bottom of a square of 2 · reach + 1 pixels, whose middle
/// column and row don't count.
inline Eigen::Vector2f haar(const Pixels<int64_t>& sums, int x, int y, int reach) {
    return {float(box(sums, x + 1, x + reach, y - reach, y + reach) - box(sums, x - reach, x - 1, y - reach, y + reach)),
            float(box(sums, x - reach, x + reach, y + 1, y + reach) - box(sums, x - reach, x + reach, y - reach, y - 1))};
}

struct GridPoint { int column, row; float weight; };

/// A disc of 109 places with a bell over them.
const std::vector<GridPoint>& disc() {
    static const std::vector<GridPoint> points = [] {
        std::vector<GridPoint> points;
        for (int i = -5; i <= 5; ++i)
            for (int k = -5; k <= 5; ++k)
                if (i * i + k * k <= 35) points.push_back({k, i, std::exp(-float(i * i + k * k) / 12.5f)});
        return points;
    }();
    return points;
}

/// The direction in which the image grows brighter; false too close to the border.
bool findOrientation(const Pixels<int64_t>& sums, Surf::Descriptor& descriptor) {
    const int step = int(descriptor.scale), margin = 8 * step + 1;
    const int ix = int(descriptor.x + 0.5f), iy = int(descriptor.y + 0.5f);
    if (ix < margin || iy < margin || ix + margin >= sums.width || iy + margin >= sums.height) return false;

    struct Response { Eigen::Vector2f step; double angle; };
    static thread_local std::vector<Response> responses;
    responses.clear();
    const float area = float(2 * step * (2 * step + 1) * (4 * step + 1));
    for (const GridPoint& point : disc()) {
        const Eigen::Vector2f d = haar(sums, ix + point.column * step, iy + point.row * step, 2 * step) / area * point.weight;
        responses.push_back({d, double(std::atan2(d.y(), d.x()))});
    }
    Eigen::Vector2d best(0, 0);
    for (int window = 0; window < 16; ++window) {
        const double centre = -pi + window * pi / 8;
        Eigen::Vector2d sum(0, 0);
        for (const Response& response : responses) {
            const double apart = std::abs(response.angle - centre);
            if (apart < pi / 6 || apart > 2 * pi - pi / 6) sum += response.step.cast<double>();
        }
        if (sum.squaredNorm() > best.squaredNorm()) best = sum;
    }
    descriptor.orientation = float(std::atan2(best.y(), best.x()));
    return true;
}

/// False too close to the border, or where nothing changes.
bool describe(const Pixels<int64_t>& sums, bool upright, Surf::Descriptor& descriptor) {
    static const std::array<float, 400> weights = [] {
        std::array<float, 400> weights;
        for (int i = 0; i < 400; ++i) {
            const int row = i / 20 - 10, column = i % 20 - 10;
            weights[size_t(i)] = std::exp(float(row * row + column * column) / -43.56f);
        }
        return weights;
    }();
    const int step = int(descriptor.scale);
    const float x = descriptor.x, y = descriptor.y, margin = float(15 * step + 1);
    if (x < margin || y < margin || x + margin >= float(sums.width) || y + margin > float(sums.height)) return false;

    const float sine = upright ? 0 : std::sin(descriptor.orientation), cosine = upright ? 1 : std::cos(descriptor.orientation);
    const float area = float(step * (step + 1) * (2 * step + 1)), size = float(step);
    descriptor.data.fill(0);
    for (int i = -10; i < 10; ++i)
        for (int j = 0; j < 20; ++j) {
            const float u = float(j - 10) + 0.5f, v = float(i) + 0.5f;
            const float column = (cosine * u - sine * v) * size + x, row = (cosine * v + sine * u) * size + y;
            const Eigen::Vector2f d = haar(sums, int(column + 0.5f), int(row + 0.5f), step) / area;
            const float weight = weights[size_t((i + 10) * 20 + j)];
            const float dx = (cosine * d.x() + sine * d.y()) * weight, dy = (cosine * d.y() - sine * d.x()) * weight;
            float* field = descriptor.data.data() + ((i + 10) / 5 * 4 + j / 5) * 4;
            field[0] += dx, field[1] += dy, field[2] += std::abs(dx), field[3] += std::abs(dy);
        }
    float length = 0;
    for (float value : descriptor.data) length += value * value;
    if (std::abs(length) <= 1e-8f) return false;
    length = std::sqrt(length);
    for (float& value : descriptor.data) value /= length;
    return true;
}
}

Surf::Surf(const Options& options) : options_(options) {
    if (options_.debug_output) options_.verbose_output = true;
}

void Surf::set_image(const Pixels8& image) {
    if (image.channels != 1 && image.channels != 3) throw std::invalid_argument("Gray or color image expected");
    sums_ = image::integral_image(image.channels == 3 ? image::desaturate(image, image::DESATURATE_LIGHTNESS) : image);
}

void Surf::process() {
    const auto start = std::chrono::steady_clock::now();
    auto since = [](auto time) {
        return static_cast<long long>(std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - time).count());
    };
    auto timed = [&](const char* before, const char* after, auto step) {
        if (options_.debug_output && *before) logLine(before);
        const auto start = std::chrono::steady_clock::now();
        (this->*step)();
        if (options_.debug_output) logFormat("SURF: %s took %lld ms.", after, since(start));
    };
    keypoints_.clear(), descriptors_.clear(), octaves_.clear();
    if (options_.verbose_output) logLine("SURF: Creating 4 octaves (0 to 4)...");
    timed("", "Creating octaves", &Surf::create_octaves);
    timed("SURF: Detecting local extrema...", "Extrema detection", &Surf::extrema_detection);
    timed("SURF: Localizing and filtering keypoints...", "Localization and filtering", &Surf::localise_keypoints);
    octaves_ = {};
    if (options_.verbose_output) logLine("SURF: Generating keypoint descriptors...");
    generate_descriptors();
    sums_ = {};
    if (options_.verbose_output)
        logFormat("SURF: Generated %zu descriptors from %zu keypoints, took %lldms.", descriptors_.size(), keypoints_.size(), since(start));
}

void Surf::create_octaves() {
    octaves_.resize(4);
    int width = sums_.width, height = sums_.height;
    for (size_t octave = 0; octave < 4; ++octave) {
        const int step = 1 << octave;
        for (size_t sample = 0; sample < 4; ++sample) {
            const int lobe = lobes[octave][sample], margin = lobe + lobe / 2;
            PixelsF& map = octaves_[octave][sample] = PixelsF(width, height);
            // Places whose filter lies within the image.
            auto first = [&] { return margin / step + 1; };
            auto last = [&](int size) { return std::max(first(), (size - margin - 2 + step) / step); };
            for (int row = first(); row < std::min(last(sums_.height), height); ++row)
                respond(sums_, lobe, row * step, first(), std::min(last(sums_.width), width), step, map.row(row));
        }
        width = (width + 1) / 2, height = (height + 1) / 2;
    }
}

void Surf::extrema_detection() {
    for (int octave = 0; octave < 4; ++octave) {
        const Octave& maps = octaves_[size_t(octave)];
        for (size_t sample : {1, 2})
            findExtrema(maps[sample - 1], maps[sample], maps[sample + 1], [&](int x, int y, bool isMaximum) {
                if (isMaximum) keypoints_.push_back({octave, float(sample), float(x), float(y)});
            });
    }
}

void Surf::localise_keypoints() {
    std::erase_if(keypoints_, [&](Keypoint& keypoint) {
        const PixelsF* maps = &octaves_[size_t(keypoint.octave)][size_t(keypoint.sample) - 1];
        const int x = int(keypoint.x), y = int(keypoint.y);
        auto at = [&](int scale, int dx, int dy) { return double(maps[scale].at(x + dx, y + dy)); };
        const double centre = at(1, 0, 0);
        const Eigen::Vector3d slope((at(1, 1, 0) - at(1, -1, 0)) / 2, (at(1, 0, 1) - at(1, 0, -1)) / 2, (at(2, 0, 0) - at(0, 0, 0)) / 2);
        const double dxx = at(1, -1, 0) - 2 * centre + at(1, 1, 0), dyy = at(1, 0, -1) - 2 * centre + at(1, 0, 1), dss = at(0, 0, 0) - 2 * centre + at(2, 0, 0);
        const double dxy = (at(1, -1, -1) + at(1, 1, 1) - at(1, -1, 1) - at(1, 1, -1)) * 0.25;
        const double dxs = (at(0, -1, 0) + at(2, 1, 0) - at(2, -1, 0) - at(0, 1, 0)) * 0.25;
        const double dys = (at(0, 0, -1) + at(2, 0, 1) - at(2, 0, -1) - at(0, 0, 1)) * 0.25;
        Eigen::Matrix3d bend;
        bend << dxx, dxy, dxs, dxy, dyy, dys, dxs, dys, dss;
        if (std::abs(bend.determinant()) <= double(1e-5f)) return true;
        const Eigen::Vector3d offset = -(bend.inverse() * slope);
        if (!(offset.cwiseAbs().maxCoeff() <= 0.5) || float(centre + 0.5 * slope.dot(offset)) < options_.contrast_threshold) return true;
        const float size = float(1 << keypoint.octave);
        keypoint.x = float(x + offset.x()) * size, keypoint.y = float(y + offset.y()) * size, keypoint.sample += float(offset.z());
        return keypoint.x < 0 || keypoint.y < 0 || keypoint.x + 1 > float(sums_.width) || keypoint.y + 1 > float(sums_.height);
    });
}

void Surf::generate_descriptors() {
    descriptors_.reserve(keypoints_.size());
    for (const Keypoint& keypoint : keypoints_) {
        const int lobe = lobes[keypoint.octave][int(keypoint.sample + 0.5f)];
        Descriptor descriptor{keypoint.x, keypoint.y, float(3 * lobe) * 1.2f / 9, 0, {}};
        if (findOrientation(sums_, descriptor) && describe(sums_, options_.use_upright_descriptor, descriptor)) descriptors_.push_back(descriptor);
    }
}

}
