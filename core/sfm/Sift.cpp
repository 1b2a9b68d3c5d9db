#include "core/sfm/Sift.h"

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
constexpr float turn = 2 * std::numbers::pi_v<float>;

struct Gradients {
    PixelsF strength, direction;   ///< radians, 0 to 2π; both 0 along the border
};

[[TARGET_CLONES("arch=x86-64-v3")]]
void gradientRow(const float* above, const float* row, const float* below, int width, float* __restrict strength, float* __restrict direction) {
    constexpr float quarter = turn / 4, half = turn / 2;
    for (int x = 1; x < width - 1; ++x) {
        const float dx = (row[x + 1] - row[x - 1]) * 0.5f, dy = (below[x] - above[x]) * 0.5f;
        strength[x] = std::sqrt(dx * dx + dy * dy);
        // The arc tangent as a polynomial in the smaller of both ratios, true to 1e-7.
        const float ax = std::abs(dx), ay = std::abs(dy), larger = ax > ay ? ax : ay, smaller = ax > ay ? ay : ax;
        const float t = smaller / (larger > 0 ? larger : 1), s = t * t;
        float angle = t * (1 + s * (-0.3333314528f + s * (0.1999355085f + s * (-0.1420889944f + s * (0.1065626393f +
                      s * (-0.0752896400f + s * (0.0429096138f + s * (-0.0161657367f + s * 0.0028662257f))))))));
        angle = ay > ax ? quarter - angle : angle;
        angle = dx < 0 ? half - angle : angle;
        direction[x] = dy < 0 ? turn - angle : angle;
    }
}

Gradients gradientsOf(const PixelsF& image) {
    Gradients gradients{PixelsF(image.width, image.height), PixelsF(image.width, image.height)};
    for (int y = 1; y < image.height - 1; ++y)
        gradientRow(image.row(y - 1), image.row(y), image.row(y + 1), image.width, gradients.strength.row(y), gradients.direction.row(y));
    return gradients;
}

/// A keypoint within the image that shows it best.
struct Place {
    float x, y, sigma;
    int ix = int(x + 0.5f), iy = int(y + 0.5f);

    bool hasMargin(const PixelsF& image, int margin) const {
        return ix >= margin && ix + margin < image.width && iy >= margin && iy + margin < image.height;
    }
    /// exp(-distance² · falloff) for the columns or rows around the keypoint.
    static void bell(int centre, float exactly, int reach, float falloff, std::vector<float>& weights) {
        weights.resize(size_t(2 * reach + 1));
        for (int i = -reach; i <= reach; ++i) {
            const float distance = float(centre + i) - exactly;
            weights[size_t(i + reach)] = std::exp(-distance * distance * falloff);
        }
    }
};

/// The directions that most gradients around a keypoint have.
void findOrientations(const Gradients& gradients, const Place& at, std::vector<float>& orientations) {
    constexpr int bins = 36;
    const float sigma = 1.5f * at.sigma;
    const int reach = int(3 * sigma);
    orientations.clear();
    if (!at.hasMargin(gradients.strength, reach)) return;

    static thread_local std::vector<float> across, down;
    Place::bell(at.ix, at.x, reach, 1 / (2 * sigma * sigma), across);
    Place::bell(at.iy, at.y, reach, 1 / (2 * sigma * sigma), down);
    float histogram[bins] = {};
    const float most = float(reach * reach) + 0.5f;
    for (int dy = -reach; dy <= reach; ++dy) {
        const float *strength = gradients.strength.row(at.iy + dy) + at.ix, *direction = gradients.direction.row(at.iy + dy) + at.ix;
        const float v = float(at.iy + dy) - at.y;
        for (int dx = -reach; dx <= reach; ++dx) {
            const float u = float(at.ix + dx) - at.x;
            if (u * u + v * v > most) continue;
            const int bin = std::clamp(int(bins * direction[dx] / turn), 0, bins - 1);
            histogram[bin] += strength[dx] * across[size_t(dx + reach)] * down[size_t(dy + reach)];
        }
    }
    for (int pass = 0; pass < 6; ++pass) {
        const float first = histogram[0];
        float before = histogram[bins - 1];
        for (int i = 0; i < bins; ++i) {
            const float own = histogram[i], next = i + 1 < bins ? histogram[i + 1] : first;
            histogram[i] = (before + own + next) / 3;
            before = own;
        }
    }
    const float highest = *std::max_element(histogram, histogram + bins);
    for (int i = 0; i < bins; ++i) {
        const float before = histogram[(i + bins - 1) % bins], own = histogram[i], next = histogram[(i + 1) % bins];
        if (own > 0.8f * highest && own > before && own > next)
            orientations.push_back(turn * (float(i) - 0.5f * (next - before) / (before - 2 * own + next) + 0.5f) / bins);
    }
}

/// False too close to the border, or where nothing changes.
bool describe(const Gradients& gradients, const Place& at, Sift::Descriptor& descriptor) {
    const float field = 3 * at.sigma;
    const int reach = int(std::sqrt(2.0) * field * 5 * 0.5);
    if (!at.hasMargin(gradients.strength, reach)) return false;

    static thread_local std::vector<float> across, down;
    Place::bell(at.ix, at.x, reach, 1 / (8 * field * field), across);
    Place::bell(at.iy, at.y, reach, 1 / (8 * field * field), down);
    const float cosine = std::cos(descriptor.orientation) / field, sine = std::sin(descriptor.orientation) / field;
    float sums[6][6][10] = {};   // with one more field and direction on each side
    for (int dy = -reach; dy <= reach; ++dy) {
        const float *strength = gradients.strength.row(at.iy + dy) + at.ix, *direction = gradients.direction.row(at.iy + dy) + at.ix;
        const float v = float(at.iy + dy) - at.y;
        for (int dx = -reach; dx <= reach; ++dx) {
            const float u = float(at.ix + dx) - at.x;
            const float bx = cosine * u + sine * v + 2.5f, by = cosine * v - sine * u + 2.5f;
            if (!(bx > 0 && bx < 5 && by > 0 && by < 5)) continue;
            float angle = direction[dx] - descriptor.orientation;
            if (angle < 0) angle += turn;
            const float bt = 8 * angle / turn + 0.5f;
            const int x = int(bx), y = int(by), t = std::clamp(int(bt), 0, 8);
            const float fx = bx - float(x), fy = by - float(y), ft = bt - float(t);
            const float weight = strength[dx] * across[size_t(dx + reach)] * down[size_t(dy + reach)];
            const float lower = weight * fy, upper = weight - lower;
            const float upperRight = upper * fx, upperLeft = upper - upperRight, lowerRight = lower * fx, lowerLeft = lower - lowerRight;
            sums[y][x][t] += upperLeft * (1 - ft), sums[y][x][t + 1] += upperLeft * ft;
            sums[y][x + 1][t] += upperRight * (1 - ft), sums[y][x + 1][t + 1] += upperRight * ft;
            sums[y + 1][x][t] += lowerLeft * (1 - ft), sums[y + 1][x][t + 1] += lowerLeft * ft;
            sums[y + 1][x + 1][t] += lowerRight * (1 - ft), sums[y + 1][x + 1][t + 1] += lowerRight * ft;
        }
    }
    Eigen::Map<Eigen::Matrix<float, 128, 1>> data(descriptor.data.data());
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 4; ++x) {
            float* own = sums[y + 1][x + 1];
            own[8] += own[0], own[1] += own[9];   // the directions form a circle
            std::copy_n(own + 1, 8, descriptor.data.data() + (y * 4 + x) * 8);
        }
    const float length = data.norm();
    if (!(length > 0)) return false;
    data = (data / length).cwiseMin(0.2f);
    data /= data.norm();
    return true;
}
}

/// One size of the image, ever more blurred, and the differences of neighbouring blurs.
struct Sift::Octave {
    int number;
    std::vector<PixelsF> img, dog;
};

Sift::Sift(const Options& options) : options_(options) {
    if (options.min_octave < -1 || options.min_octave > options.max_octave || options.samples_per_octave < 1)
        throw std::invalid_argument("Invalid octave range");
    if (options_.contrast_threshold < 0) options_.contrast_threshold = 0.02f / float(options_.samples_per_octave);
    if (options_.debug_output) options_.verbose_output = true;
}

void Sift::set_image(const Pixels8& image) {
    if (image.channels != 1 && image.channels != 3) throw std::invalid_argument("Gray or color image expected");
    image_ = image::byte_to_float_image(image);
    if (image_.channels == 3) image_ = image::desaturate(image_, image::DESATURATE_AVERAGE);
}

// Each octave is finished before the next begins, so that only one lies in memory.
void Sift::process() {
    const auto start = std::chrono::steady_clock::now();
    descriptors_.clear();
    found_ = stable_ = singular_ = 0;
    if (options_.verbose_output)
        logFormat("SIFT: Creating %d octaves (%d to %d)...", options_.max_octave - options_.min_octave, options_.min_octave, options_.max_octave);
    constexpr float halving = 0.8660254f;
    if (options_.min_octave < 0) add_octave(-1, image::rescale_double_size_supersample(image_), 2 * options_.inherent_blur_sigma);
    for (int i = 0; i < options_.min_octave; ++i) image_ = image::rescale_half_size_gaussian(image_, halving);
    float blur = options_.inherent_blur_sigma;
    for (int octave = std::max(0, options_.min_octave); octave <= options_.max_octave; ++octave) {
        add_octave(octave, image_, blur);
        image_ = image::rescale_half_size_gaussian(image_, halving);
        blur = options_.base_blur_sigma;
    }
    image_ = {};
    if (options_.debug_output) {
        if (singular_) logFormat("SIFT: Warning: %zu singular matrices detected!", singular_);
        logFormat("SIFT: Detected %zu keypoints, retained %zu stable keypoints", found_, stable_);
    }
    if (options_.verbose_output)
        logFormat("SIFT: Generated %zu descriptors from %zu keypoints, took %lldms.", descriptors_.size(), stable_,
                  static_cast<long long>(std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count()));
}

void Sift::add_octave(int number, const PixelsF& image, float present_blur) {
    Octave octave{number, {}, {}};
    float sigma = options_.base_blur_sigma;
    octave.img.push_back(present_blur < sigma ? image::blur_gaussian(image, std::sqrt(sigma * sigma - present_blur * present_blur)) : image);
    const float step = std::exp2(1 / float(options_.samples_per_octave));
    for (int i = 1; i < options_.samples_per_octave + 3; ++i, sigma *= step) {
        octave.img.push_back(image::blur_gaussian(octave.img.back(), std::sqrt(step * sigma * step * sigma - sigma * sigma)));
        octave.dog.push_back(image::subtract(octave.img.back(), octave.img[size_t(i - 1)]));
    }
    keypoints_.clear();
    extrema_detection(octave);
    found_ += keypoints_.size();
    localise_keypoints(octave);
    stable_ += keypoints_.size();
    octave.dog = {};
    generate_descriptors(octave);
}

void Sift::extrema_detection(const Octave& octave) {
    for (size_t s = 0; s + 2 < octave.dog.size(); ++s)
        findExtrema(octave.dog[s], octave.dog[s + 1], octave.dog[s + 2],
                    [&](int x, int y, bool) { keypoints_.push_back({octave.number, float(s), float(x), float(y)}); });
}

void Sift::localise_keypoints(const Octave& octave) {
    const int width = octave.dog[0].width, height = octave.dog[0].height;
    const float ratio = options_.edge_ratio_threshold, limit = (ratio + 1) * (ratio + 1) / ratio;
    std::erase_if(keypoints_, [&](Keypoint& keypoint) {
        const PixelsF* dog = &octave.dog[size_t(keypoint.sample)];
        int x = int(keypoint.x), y = int(keypoint.y);
        Eigen::Vector3f slope, offset;
        Eigen::Matrix3f bend;
        for (int move = 0; move < 5; ++move) {
            auto at = [&](int scale, int dx, int dy) { return dog[scale].at(x + dx, y + dy); };
            const float centre = at(1, 0, 0);
            slope = {(at(1, 1, 0) - at(1, -1, 0)) * 0.5f, (at(1, 0, 1) - at(1, 0, -1)) * 0.5f, (at(2, 0, 0) - at(0, 0, 0)) * 0.5f};
            const float dxx = at(1, 1, 0) + at(1, -1, 0) - 2 * centre, dyy = at(1, 0, 1) + at(1, 0, -1) - 2 * centre;
            const float dss = at(2, 0, 0) + at(0, 0, 0) - 2 * centre;
            const float dxy = (at(1, 1, 1) + at(1, -1, -1) - at(1, -1, 1) - at(1, 1, -1)) * 0.25f;
            const float dxs = (at(2, 1, 0) + at(0, -1, 0) - at(2, -1, 0) - at(0, 1, 0)) * 0.25f;
            const float dys = (at(2, 0, 1) + at(0, 0, -1) - at(2, 0, -1) - at(0, 0, 1)) * 0.25f;
            bend << dxx, dxy, dxs, dxy, dyy, dys, dxs, dys, dss;
            if (std::abs(bend.determinant()) <= 1e-15f) {
                ++singular_;
                offset.setZero();
                break;
            }
            offset = -(bend.inverse() * slope);
            const int dx = offset.x() > 0.6f && x < width - 2 ? 1 : offset.x() < -0.6f && x > 1 ? -1 : 0;
            const int dy = offset.y() > 0.6f && y < height - 2 ? 1 : offset.y() < -0.6f && y > 1 ? -1 : 0;
            if (!dx && !dy) break;
            x += dx, y += dy;
        }
        const float value = dog[1].at(x, y) + 0.5f * slope.dot(offset);
        const float trace = bend(0, 0) + bend(1, 1), score = trace * trace / (bend(0, 0) * bend(1, 1) - bend(0, 1) * bend(0, 1));
        keypoint.x = float(x) + offset.x(), keypoint.y = float(y) + offset.y(), keypoint.sample += offset.z();
        return score < 0 || score > limit || std::abs(value) < options_.contrast_threshold ||
               std::abs(offset.x()) > 1.5f || std::abs(offset.y()) > 1.5f || std::abs(offset.z()) > 1 ||
               keypoint.sample < -1 || keypoint.sample > float(options_.samples_per_octave) ||
               keypoint.x < 0 || keypoint.x > float(width - 1) || keypoint.y < 0 || keypoint.y > float(height - 1);
    });
}

void Sift::generate_descriptors(const Octave& octave) {
    // One image after the other, then in the order of the keypoints.
    struct Found { size_t keypoint; Descriptor descriptor; };
    std::vector<Found> found;
    found.reserve(keypoints_.size() + keypoints_.size() / 2);
    std::vector<float> orientations;
    // A halved pixel lies between two; a doubled image begins on the first pixel.
    const float size = std::exp2(float(octave.number)), shift = octave.number < 0 ? 0 : (size - 1) / 2;
    for (size_t image = 0; image < octave.img.size(); ++image) {
        Gradients gradients;
        for (size_t i = 0; i < keypoints_.size(); ++i) {
            const Keypoint& keypoint = keypoints_[i];
            if (size_t(std::lround(keypoint.sample) + 1) != image) continue;
            if (gradients.strength.empty()) gradients = gradientsOf(octave.img[image]);
            const float sigma = options_.base_blur_sigma * std::exp2((keypoint.sample + 1) / float(options_.samples_per_octave));
            const Place place{keypoint.x, keypoint.y, sigma};
            findOrientations(gradients, place, orientations);
            for (float orientation : orientations) {
                Descriptor descriptor{size * keypoint.x + shift, size * keypoint.y + shift, size * sigma, orientation, {}};
                if (describe(gradients, place, descriptor)) found.push_back({i, descriptor});
            }
        }
    }
    std::stable_sort(found.begin(), found.end(), [](auto& a, auto& b) { return a.keypoint < b.keypoint; });
    for (const Found& one : found) descriptors_.push_back(one.descriptor);
}

}
