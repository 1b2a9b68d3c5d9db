#include "core/meshing/PlaceSearch.h"

#include "core/base/Parallel.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <opencv2/core.hpp>

using Eigen::Isometry3d, Eigen::Vector3d;

namespace {
constexpr double level = 0.9;        // a normal's upright part, from which a surface counts as level
constexpr double cell = 0.1;         // metres, of a plan
constexpr double storey = 2.7;       // metres, the usual height
constexpr int bands = 6, turns = 72;

// ---- heights

/// How many points lie on level surfaces, by height.
std::vector<double> profile(const SurfacePoints& cloud, double low, double step, size_t steps) {
    std::vector<double> count(steps);
    for (size_t i = 0; i < cloud.points.size(); ++i)
        if (std::abs(cloud.normals[i].y()) > level) count[std::min(size_t((cloud.points[i].y() - low) / step), steps - 1)] += 1;
    return count;
}

/// By how much the source may have to rise so that floors, tables and ceilings meet: the likeliest heights, two for each storey.
std::vector<double> likelyRises(const SurfacePoints& source, const Eigen::AlignedBox3d& sourceBox, const SurfacePoints& target, const Eigen::AlignedBox3d& targetBox) {
    constexpr double step = 0.05;
    const int ours = int(sourceBox.sizes().y() / step) + 1, theirs = int(targetBox.sizes().y() / step) + 1;
    const auto from = profile(source, sourceBox.min().y(), step, size_t(ours)), to = profile(target, targetBox.min().y(), step, size_t(theirs));
    std::vector<std::pair<double, int>> offsets;
    for (int offset = -ours; offset <= theirs; ++offset) {
        double shared = 0;
        for (int i = 0; i < ours; ++i)
            for (int near = -1; near <= 1; ++near)
                if (const int j = i + offset + near; j >= 0 && j < theirs) shared += std::sqrt(from[size_t(i)] * to[size_t(j)]) * (near ? 0.5 : 1);
        offsets.emplace_back(shared, offset);
    }
    std::sort(offsets.rbegin(), offsets.rend());
    const size_t most = 2 * size_t(std::ceil(std::max(ours, theirs) * step / storey));   // a floor meets floors and ceilings alike
    std::vector<double> rises;
    for (const auto& [shared, offset] : offsets) {
        const double rise = targetBox.min().y() + step * offset - sourceBox.min().y();
        if (std::none_of(rises.begin(), rises.end(), [&](double other) { return std::abs(other - rise) < 0.12; })) rises.push_back(rise);
        if (rises.size() == most) break;
    }
    return rises;
}

// ---- plans

/// What stands upright in one band of height: which cells, and how their colours depart from the mean.
struct Plan {
    cv::Mat taken;
    std::array<cv::Mat, 3> color;
    cv::Mat contrast() const { return color[0].mul(color[0]) + color[1].mul(color[1]) + color[2].mul(color[2]); }
};

struct Grid {
    Vector3d corner;
    int width, height;
    double band;   ///< metres of height that share a plan
    cv::Mat empty() const { return cv::Mat::zeros(height, width, CV_32F); }
};

std::array<Plan, bands> plansOf(const SurfacePoints& cloud, const Isometry3d& place, const Vector3d& mean, double gain, const Grid& grid) {
    std::array<Plan, bands> plans;
    const bool colored = !cloud.colors.empty();
    for (Plan& plan : plans) {
        plan.taken = grid.empty();
        if (colored) for (cv::Mat& channel : plan.color) channel = grid.empty();
    }
    for (size_t i = 0; i < cloud.points.size(); ++i) {
        if (std::abs(cloud.normals[i].y()) > level) continue;
        const Vector3d at = place * cloud.points[i] - grid.corner;
        const int band = int(at.y() / grid.band), x = int(std::floor(at.x() / cell)), z = int(std::floor(at.z() / cell));
        if (at.y() < 0.08 || band >= bands || x < 0 || z < 0 || x >= grid.width || z >= grid.height) continue;
        Plan& plan = plans[size_t(band)];
        plan.taken.at<float>(z, x) += 1;
        for (int k = 0; colored && k < 3; ++k) plan.color[size_t(k)].at<float>(z, x) += float(gain * cloud.colors[i][k] - mean[k]);
    }
    for (Plan& plan : plans)
        for (int i = 0; i < grid.width * grid.height; ++i) {
            float& points = plan.taken.ptr<float>()[i];
            const float share = points < 3 ? 0 : 1 / points;
            for (int k = 0; colored && k < 3; ++k) plan.color[size_t(k)].ptr<float>()[i] *= share;
            points = share > 0;
        }
    return plans;
}

cv::Mat spectrum(const cv::Mat& plan) {
    cv::Mat transformed;
    cv::dft(plan, transformed);
    return transformed;
}

/// Adds the correlation of two plans over all shifts at once.
void correlate(const cv::Mat& target, const cv::Mat& source, cv::Mat& sum) {
    cv::Mat product;
    cv::mulSpectrums(target, source, product, 0, true);
    if (sum.empty()) sum = product;
    else sum += product;
}

cv::Mat overShifts(const cv::Mat& sum) {
    cv::Mat values;
    cv::dft(sum, values, cv::DFT_INVERSE | cv::DFT_SCALE | cv::DFT_REAL_OUTPUT);
    return values;
}

struct Spectra {
    cv::Mat taken, contrast;
    std::array<cv::Mat, 3> color;
    explicit Spectra(const Plan& plan) : taken(spectrum(plan.taken)) {
        if (plan.color[0].empty()) return;
        contrast = spectrum(plan.contrast());
        for (size_t k = 0; k < 3; ++k) color[k] = spectrum(plan.color[k]);
    }
};

/// For each shift of the source: how many cells meet, weighed by how well their colours go together.
cv::Mat scores(const std::vector<Spectra>& target, const std::array<Plan, bands>& source) {
    const bool colored = !target[0].contrast.empty();
    cv::Mat met, alike, ours, theirs;
    for (size_t i = 0; i < bands; ++i) {
        const Spectra plan(source[i]);
        correlate(target[i].taken, plan.taken, met);
        if (!colored) continue;
        for (size_t k = 0; k < 3; ++k) correlate(target[i].color[k], plan.color[k], alike);
        correlate(target[i].taken, plan.contrast, ours);
        correlate(target[i].contrast, plan.taken, theirs);
    }
    cv::Mat score = overShifts(met);
    if (!colored) return score;
    alike = overShifts(alike), ours = overShifts(ours), theirs = overShifts(theirs);
    for (int i = 0; i < int(score.total()); ++i) {
        float& cells = score.ptr<float>()[i];
        const float correlation = alike.ptr<float>()[i] / std::sqrt(std::max(ours.ptr<float>()[i] * theirs.ptr<float>()[i], 1e-6f));
        cells = cells < 12 ? 0 : std::sqrt(cells) * (std::atanh(std::clamp(correlation, 0.f, 0.97f)) + 0.1f);
    }
    return score;
}

Vector3d meanOf(const std::vector<Vector3d>& colors) {
    Vector3d sum(0, 0, 0);
    for (const Vector3d& color : colors) sum += color;
    return sum / double(std::max<size_t>(colors.size(), 1));
}

Eigen::AlignedBox3d boxOf(const std::vector<Vector3d>& points) {
    Eigen::AlignedBox3d box;
    for (const Vector3d& point : points) box.extend(point);
    return box;
}

struct Found {
    double score;
    int turn;
    Isometry3d place;
};

/// Adds the best shifts of the source for each turn and each likely height.
void searchPart(const SurfacePoints& source, const SurfacePoints& target, std::vector<Found>& all, const Job& job) {
    const Eigen::AlignedBox3d sourceBox = boxOf(source.points), targetBox = boxOf(target.points);
    // Room on all sides for the source, however it is turned.
    const double reach = Vector3d(sourceBox.sizes().x(), 0, sourceBox.sizes().z()).norm() + 2 * cell;
    const auto cells = [&](double size) { return cv::getOptimalDFTSize(int((size + 2 * reach) / cell) + 1); };
    const Vector3d mean = meanOf(target.colors), middle = sourceBox.center();
    const double gain = mean.sum() / std::max(meanOf(source.colors).sum(), 1e-9);

    for (const double rise : likelyRises(source, sourceBox, target, targetBox)) {
        if (job.cancelled()) return;
        // The bands span the heights that both have at this rise.
        const double low = std::max(sourceBox.min().y() + rise, targetBox.min().y());
        const double high = std::min(sourceBox.max().y() + rise, targetBox.max().y());
        const Grid grid{{targetBox.min().x() - reach, low, targetBox.min().z() - reach},
                        cells(targetBox.sizes().x()), cells(targetBox.sizes().z()), std::max(high - low, storey) / bands};
        std::vector<Spectra> plans;
        for (const Plan& plan : plansOf(target, Isometry3d::Identity(), mean, 1, grid)) plans.emplace_back(plan);

        std::array<std::vector<Found>, turns> found;
        parallelFor(found.size(), [&](size_t turn) {
            if (job.cancelled()) return;
            const Eigen::AngleAxisd yaw(double(turn) * 2 * std::numbers::pi / turns, Vector3d::UnitY());
            // In the grid's first corner: from there all shifts are forward.
            const Vector3d begin(grid.corner.x() + reach / 2, middle.y() + rise, grid.corner.z() + reach / 2);
            const Isometry3d place = Eigen::Translation3d(begin) * yaw * Eigen::Translation3d(-middle);
            cv::Mat score = scores(plans, plansOf(source, place, mean, gain, grid));
            for (int peak = 0; peak < 4; ++peak) {
                constexpr int around = 4;   // cells that belong to the same peak
                double best = 0;
                cv::Point at;
                cv::minMaxLoc(score, nullptr, &best, nullptr, &at);
                if (best <= 0) break;
                found[turn].push_back({best, int(turn), Eigen::Translation3d(at.x * cell, 0, at.y * cell) * place});
                const cv::Rect same = cv::Rect(at.x - around, at.y - around, 2 * around + 1, 2 * around + 1) & cv::Rect(0, 0, grid.width, grid.height);
                score(same).setTo(0);
            }
        });
        for (const auto& some : found) all.insert(all.end(), some.begin(), some.end());
    }
}
}

std::vector<Isometry3d> likelyPlaces(const SurfacePoints& source, const SurfacePoints& target, size_t most, const Job& job) {
    const auto sourceParts = source.parts();
    if (sourceParts.empty()) return {};
    const SurfacePoints main = source.within(sourceParts[0]);
    const Vector3d middle = sourceParts[0].center();
    // Part by part: a plan of the emptiness between them would take gigabytes.
    std::vector<Found> all;
    for (const Eigen::AlignedBox3d& box : target.parts())
        if (const SurfacePoints part = target.within(box); 50 * part.points.size() >= main.points.size()) searchPart(main, part, all, job);
    std::stable_sort(all.begin(), all.end(), [](const Found& a, const Found& b) { return a.score > b.score; });
    std::vector<Found> kept;
    for (const Found& one : all) {
        const auto isNear = [&](const Found& other) {
            const int apart = std::abs(one.turn - other.turn);
            return std::min(apart, turns - apart) <= 2 && (one.place * middle - other.place * middle).norm() < 0.45;
        };
        if (kept.size() < most && std::none_of(kept.begin(), kept.end(), isNear)) kept.push_back(one);
    }
    std::vector<Isometry3d> places;
    if (!job.cancelled()) for (const Found& one : kept) places.push_back(one.place);
    return places;
}
