#include "core/meshing/PlaceFit.h"

#include "core/base/Parallel.h"

#include <Eigen/Cholesky>
#include <Eigen/Eigenvalues>
#include <algorithm>
#include <array>
#include <cmath>
#include <map>

using Eigen::AlignedBox3d, Eigen::Isometry3d, Eigen::Matrix3d, Eigen::Vector3d;
using Vector6d = Eigen::Matrix<double, 6, 1>;
using Matrix6d = Eigen::Matrix<double, 6, 6>;

namespace {
constexpr size_t grain = 2048;

/// Falls to nothing at 1.
double trust(double distance) { return distance < 1 ? (1 - distance * distance) * (1 - distance * distance) : 0; }

using Cube = std::array<double, 3>;
Cube cubeOf(const Vector3d& point, double edge) {
    return {std::floor(point.x() / edge), std::floor(point.y() / edge), std::floor(point.z() / edge)};
}

/// Sums over pairs of colours.
struct ColorPairs {
    Vector3d ours{0, 0, 0}, theirs{0, 0, 0}, products{0, 0, 0};
    double count = 0;
    void add(const Vector3d& our, const Vector3d& their) { ours += our, theirs += their, products += productsOf(our, their), ++count; }
    /// The products' sums with the means removed.
    Vector3d spread() const { return products - productsOf(ours, theirs) / count; }
    static Vector3d productsOf(const Vector3d& our, const Vector3d& their) { return {our.dot(their), our.dot(our), their.dot(their)}; }
};
double correlation(const Vector3d& spread) { return spread[0] / std::sqrt(std::max(spread[1] * spread[2], 1e-12)); }

/// The normal equations of one step, and what tells the light.
struct Sums {
    Matrix6d squares = Matrix6d::Zero();
    Vector6d sides = Vector6d::Zero();
    double ours = 0, theirs = 0;
    void add(const Vector3d& arm, const Vector3d& direction, double miss, double weight) {
        Vector6d row;
        row << arm.cross(direction), direction;
        squares += weight * row * row.transpose();
        sides -= weight * miss * row;
    }
};
}

std::vector<AlignedBox3d> SurfacePoints::parts() const {
    struct Part {
        AlignedBox3d box;
        size_t points = 0;
        void add(const Part& other) { box.extend(other.box), points += other.points; }
    };
    std::map<Cube, Part> metres, blocks;
    for (const Vector3d& point : points) metres[cubeOf(point, 1)].add({AlignedBox3d(point), 1});
    for (const auto& [cube, part] : metres)
        if (part.points >= 10) blocks[cubeOf(part.box.center(), 4)].add(part);
    // Blocks that touch are one part.
    std::vector<Part> joined;
    while (!blocks.empty()) {
        Part& part = joined.emplace_back();
        for (std::vector<Cube> open{blocks.begin()->first}; !open.empty();) {
            const Cube at = open.back();
            open.pop_back();
            const auto block = blocks.extract(at);
            if (!block) continue;
            part.add(block.mapped());
            for (int i = 0; i < 27; ++i) open.push_back({at[0] + i % 3 - 1, at[1] + i / 3 % 3 - 1, at[2] + i / 9 - 1});
        }
    }
    std::stable_sort(joined.begin(), joined.end(), [](const Part& a, const Part& b) { return a.points > b.points; });
    std::vector<AlignedBox3d> boxes;
    for (const Part& part : joined) boxes.push_back(part.box);
    return boxes;
}

SurfacePoints SurfacePoints::within(const AlignedBox3d& box) const {
    SurfacePoints kept;
    for (size_t i = 0; i < points.size(); ++i) {
        if (!box.contains(points[i])) continue;
        kept.points.push_back(points[i]), kept.normals.push_back(normals[i]);
        if (!colors.empty()) kept.colors.push_back(colors[i]);
    }
    return kept;
}

PlaceTarget::PlaceTarget(SurfacePoints surface, double spacing) : surface_(std::move(surface)), spacing_(spacing), tree_(surface_.points) {
    if (surface_.colors.empty()) return;
    slopes_.resize(surface_.points.size());
    parallelRanges(slopes_.size(), grain, [&](size_t begin, size_t end) {
        decltype(tree_)::Found near;
        for (size_t i = begin; i < end; ++i) {
            tree_.within(surface_.points[i], 4 * spacing * spacing, near);
            Matrix3d squares = 1e-3 * spacing * spacing * Matrix3d::Identity(), sides = Matrix3d::Zero();
            squares += 100 * spacing * spacing * surface_.normals[i] * surface_.normals[i].transpose();   // none across
            for (const auto& [place, distance] : near) {
                const Vector3d way = surface_.points[place] - surface_.points[i];
                squares += way * way.transpose();
                sides += way * (surface_.colors[place] - surface_.colors[i]).transpose();
            }
            slopes_[i] = squares.ldlt().solve(sides).transpose();
        }
    });
}

Isometry3d PlaceTarget::settle(const SurfacePoints& source, Isometry3d place, const std::vector<double>& reaches) const {
    const bool colored = !slopes_.empty() && !source.colors.empty();
    double gain = 1;
    std::vector<Sums> parts((source.points.size() + grain - 1) / grain);
    Vector3d middle(0, 0, 0);
    for (const Vector3d& point : source.points) middle += point / double(source.points.size());
    constexpr int mostSteps = 30;
    for (const double reach : reaches)
        for (int step = 0; step < mostSteps; ++step) {
            const Vector3d center = place * middle;
            const double depth = std::max(reach / 8, 0.005), edge = 1.2 * spacing_;   // metres
            parallelFor(parts.size(), [&](size_t part) {
                Sums sums;
                for (size_t i = part * grain; i < std::min((part + 1) * grain, source.points.size()); ++i) {
                    const Vector3d at = place * source.points[i];
                    const auto found = tree_.nearest(at, reach * reach + edge * edge);
                    if (!found) continue;
                    const Vector3d way = at - surface_.points[found->place], normal = surface_.normals[found->place];
                    const double before = way.dot(normal);
                    const Vector3d along = way - before * normal;
                    // Beyond an edge there is nothing to lie on; such pairs would draw the source over the target.
                    if (along.norm() > edge || std::abs((place.linear() * source.normals[i]).dot(normal)) < 0.8) continue;
                    const double weight = trust(before / reach);
                    if (weight == 0) continue;
                    sums.add(at - center, normal, before, weight / (depth * depth));
                    if (!colored) continue;
                    constexpr double tolerance = 0.1;
                    const Vector3d& their = surface_.colors[found->place];
                    sums.ours += source.colors[i].sum(), sums.theirs += their.sum();
                    const Vector3d miss = their + slopes_[found->place] * along - gain * source.colors[i];
                    const double alike = weight * trust(miss.norm() / (5 * tolerance)) / (tolerance * tolerance);
                    for (int k = 0; k < 3; ++k) sums.add(at - center, slopes_[found->place].row(k).transpose(), miss[k], alike);
                }
                parts[part] = sums;
            });
            Sums all;
            for (const Sums& part : parts) all.squares += part.squares, all.sides += part.sides, all.ours += part.ours, all.theirs += part.theirs;
            if (all.squares.trace() == 0) return place;
            all.squares.diagonal().array() += 1e-9 * all.squares.trace();   // what nothing holds stays
            const Vector6d by = all.squares.ldlt().solve(all.sides);
            if (!by.allFinite()) return place;
            if (all.ours > 0) gain = all.theirs / all.ours;
            const Vector3d turn = by.head<3>(), shift = by.tail<3>();
            const Eigen::AngleAxisd rotation(turn.norm(), turn.norm() > 0 ? Vector3d(turn.normalized()) : Vector3d::UnitY());
            place = Eigen::Translation3d(center + shift) * rotation * Eigen::Translation3d(-center) * place;
            if (turn.norm() < 1e-4 && shift.norm() < 2e-4) break;
        }
    return place;
}

PlaceFit PlaceTarget::fit(const SurfacePoints& source, const Isometry3d& place, double reach) const {
    enum Kind : uint8_t { Apart, Paired, Contradicting };
    std::vector<uint32_t> partner(source.points.size());
    std::vector<Kind> kinds(partner.size(), Apart);
    parallelFor(partner.size(), [&](size_t i) {
        constexpr double farthest = 0.3;
        const Vector3d at = place * source.points[i];
        const auto found = tree_.nearest(at, farthest * farthest);
        if (!found) return;
        partner[i] = found->place;
        const Vector3d way = at - surface_.points[found->place], normal = surface_.normals[found->place];
        const double before = way.dot(normal);
        if (found->squaredDistance <= reach * reach) kinds[i] = Paired;
        else if (std::abs(before) > reach + 0.01 && (way - before * normal).norm() < reach && std::abs((place.linear() * source.normals[i]).dot(normal)) > 0.8) kinds[i] = Contradicting;
    }, grain);
    PlaceFit fit;
    fit.pairs = size_t(std::count(kinds.begin(), kinds.end(), Paired));
    if (!fit.pairs) return fit;
    const double pairs = double(fit.pairs), against = double(std::count(kinds.begin(), kinds.end(), Contradicting));
    fit.paired = pairs / double(kinds.size());
    fit.contradicting = against / (against + pairs);
    // What a small move does to the pairs' distances, and to all points but strays far away.
    Sums parting, moving;
    const Vector3d pivot = source.points[size_t(std::find(kinds.begin(), kinds.end(), Paired) - kinds.begin())];
    for (size_t i = 0; i < kinds.size(); ++i) {
        const Vector3d arm = place.linear() * (source.points[i] - pivot), &normal = surface_.normals[partner[i]];
        for (int k = 0; k < 3 && arm.norm() < 30; ++k) moving.add(arm, Vector3d::Unit(k), 0, 1 / double(kinds.size()));
        if (kinds[i] == Paired && std::abs((place.linear() * source.normals[i]).dot(normal)) > 0.8) parting.add(arm, normal, 0, 1 / pairs);
    }
    fit.firm = Eigen::SelfAdjointEigenSolver<Matrix3d>(parting.squares.bottomRightCorner<3, 3>()).eigenvalues()[0];
    const double least = Eigen::GeneralizedSelfAdjointEigenSolver<Matrix6d>(parting.squares, moving.squares).eigenvalues()[0];
    fit.lever = 1 / std::sqrt(std::max(1e-12, least));
    if (source.colors.empty() || surface_.colors.empty()) return fit;

    ColorPairs all;
    std::map<Cube, ColorPairs> patches;
    for (size_t i = 0; i < kinds.size(); ++i) {
        if (kinds[i] != Paired) continue;
        all.add(source.colors[i], surface_.colors[partner[i]]);
        patches[cubeOf(source.points[i], 0.25)].add(source.colors[i], surface_.colors[partner[i]]);
    }
    const double exposure = all.ours.sum() > 0 ? all.theirs.sum() / all.ours.sum() : 1;
    size_t agreeing = 0;
    for (size_t i = 0; i < kinds.size(); ++i)
        agreeing += kinds[i] == Paired && (exposure * source.colors[i] - surface_.colors[partner[i]]).cwiseAbs().maxCoeff() < 0.1;
    Vector3d withinPatches(0, 0, 0);
    for (const auto& [cube, patch] : patches) withinPatches += patch.spread();
    fit.agreeing = double(agreeing) / pairs;
    fit.alike = correlation(all.spread());
    fit.detail = correlation(withinPatches);
    return fit;
}
