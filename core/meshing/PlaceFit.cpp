#include "core/meshing/PlaceFit.h"

#include "core/base/Parallel.h"

#include <Eigen/Cholesky>
#include <algorithm>
#include <cmath>

using Eigen::Isometry3d, Eigen::Matrix3d, Eigen::Vector3d;
using Vector6d = Eigen::Matrix<double, 6, 1>;
using Matrix6d = Eigen::Matrix<double, 6, 6>;

namespace {
constexpr size_t grain = 2048;

/// Falls to nothing at 1.
double trust(double distance) { return distance < 1 ? (1 - distance * distance) * (1 - distance * distance) : 0; }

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
    if (source.colors.empty() || surface_.colors.empty()) return fit;

    Vector3d ours(0, 0, 0), theirs(0, 0, 0);
    for (size_t i = 0; i < kinds.size(); ++i) if (kinds[i] == Paired) ours += source.colors[i], theirs += surface_.colors[partner[i]];
    const double exposure = ours.sum() > 0 ? theirs.sum() / ours.sum() : 1;
    ours /= pairs, theirs /= pairs;
    double together = 0, ourContrast = 0, theirContrast = 0;
    size_t agreeing = 0;
    for (size_t i = 0; i < kinds.size(); ++i) {
        if (kinds[i] != Paired) continue;
        const Vector3d &our = source.colors[i], &their = surface_.colors[partner[i]];
        together += (our - ours).dot(their - theirs), ourContrast += (our - ours).squaredNorm(), theirContrast += (their - theirs).squaredNorm();
        agreeing += (exposure * our - their).cwiseAbs().maxCoeff() < 0.1;
    }
    fit.agreeing = double(agreeing) / pairs;
    fit.alike = together / std::sqrt(std::max(ourContrast * theirContrast, 1e-12));
    return fit;
}
