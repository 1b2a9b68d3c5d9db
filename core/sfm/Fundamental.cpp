/*
 * Estimates fundamental matrices and takes camera poses from essential ones. Each correspondence
 * gives one linear equation in the nine entries, and the fits take the solution from an SVD.
 * RANSAC repeats the eight-point fit on random draws, gives each result rank 2 and keeps the one
 * with the most inliers. Matrices are copied to row-major order before their raw data goes to
 * matrix_svd or findInliers, because Eigen stores columns first by default.
 */
#include "core/sfm/Fundamental.h"

#include "core/base/Log.h"
#include "core/base/TargetClones.h"
#include "core/sfm/MatrixSvd.h"
#include "core/sfm/Sampling.h"

#include <Eigen/Geometry>
#include <random>
#include <stdexcept>

namespace sfm {
namespace {
using Row9 = Eigen::Matrix<double, 1, 9>;
using RowMajor3 = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;

// The factors of F's entries, row by row, when (p2, 1)ᵀ · F · (p1, 1) is multiplied out. Swapping
// the two points would give the transposed matrix.
Row9 equation(double x1, double y1, double x2, double y2) {
    return (Row9() << x2 * x1, x2 * y1, x2, y2 * x1, y2 * y1, y2, x1, y1, 1).finished();
}

/// The matrix whose entries solve the equations best.
Eigen::Matrix3d solved(const double* equations, int rows) {
    Eigen::Matrix<double, 9, 9, Eigen::RowMajor> V;
    matrix_svd(equations, rows, 9, nullptr, nullptr, V.data());
    // The last right singular vector is the unit vector that the equations bring closest to zero.
    // This relies on matrix_svd putting the smallest singular value last, and on a full 9 by 9 V
    // even for eight rows.
    const Eigen::Matrix<double, 9, 1> entries = V.col(8);
    return RowMajor3::Map(entries.data());
}

/// Correspondences one coordinate after the other, for loops over many at a time.
struct Columns {
    std::vector<double> x1, y1, x2, y2;
    explicit Columns(const std::vector<Correspondence2D2D>& all) {
        for (const auto& one : all) x1.push_back(one.p1.x()), y1.push_back(one.p1.y()), x2.push_back(one.p2.x()), y2.push_back(one.p2.y());
    }
};

/// Marks the correspondences that agree with F and returns how many do.
[[TARGET_CLONES("arch=x86-64-v3")]]
long findInliers(const Columns& columns, const double* F, double squaredThreshold, long* __restrict marks) {
    const double *x1 = columns.x1.data(), *y1 = columns.y1.data(), *x2 = columns.x2.data(), *y2 = columns.y2.data();
    const double f0 = F[0], f1 = F[1], f2 = F[2], f3 = F[3], f4 = F[4], f5 = F[5], f6 = F[6], f7 = F[7], f8 = F[8];
    const size_t count = columns.x1.size();
    long inliers = 0;
    for (size_t i = 0; i < count; ++i) {
        // a, b and c are F times the first point; d and e are the first two entries of Fᵀ times
        // the second. These are all that the Sampson distance needs.
        const double a = f0 * x1[i] + f1 * y1[i] + f2, b = f3 * x1[i] + f4 * y1[i] + f5, c = f6 * x1[i] + f7 * y1[i] + f8;
        const double d = f0 * x2[i] + f3 * y2[i] + f6, e = f1 * x2[i] + f4 * y2[i] + f7;
        const double off = x2[i] * a + y2[i] * b + c;
        // The test of sampson_distance with the divisor brought to the other side, which saves a
        // division. Where all four terms are zero it reads 0 < 0, so such a correspondence is no
        // inlier.
        marks[i] = off * off < squaredThreshold * (a * a + b * b + d * d + e * e);
        inliers += marks[i];
    }
    return inliers;
}
}

void fundamental_8_point(const Points8& points_1, const Points8& points_2, Eigen::Matrix3d* fundamental) {
    Eigen::Matrix<double, 8, 9, Eigen::RowMajor> equations;
    for (int i = 0; i < 8; ++i) equations.row(i) = equation(points_1(0, i), points_1(1, i), points_2(0, i), points_2(1, i));
    *fundamental = solved(equations.data(), 8);
}

void fundamental_least_squares(const std::vector<Correspondence2D2D>& correspondences, Eigen::Matrix3d* fundamental) {
    if (correspondences.size() < 8) throw std::invalid_argument("At least 8 points required");
    Eigen::Matrix<double, Eigen::Dynamic, 9, Eigen::RowMajor> equations(correspondences.size(), 9);
    for (size_t i = 0; i < correspondences.size(); ++i) {
        const auto& [p1, p2] = correspondences[i];
        equations.row(Eigen::Index(i)) = equation(p1.x(), p1.y(), p2.x(), p2.y());
    }
    *fundamental = solved(equations.data(), int(correspondences.size()));
}

// Taking away what F does along its last direction equals setting its smallest singular value to zero.
void enforce_fundamental_constraints(Eigen::Matrix3d* fundamental) {
    const RowMajor3 F = *fundamental;
    RowMajor3 V;
    matrix_svd(F.data(), 3, 3, nullptr, nullptr, V.data());
    const Eigen::Vector3d last = V.col(2);
    *fundamental -= *fundamental * last * last.transpose();
}

double sampson_distance(const Eigen::Matrix3d& fundamental, const Correspondence2D2D& correspondence) {
    const Eigen::Vector3d p1 = correspondence.p1.homogeneous(), p2 = correspondence.p2.homogeneous();
    const Eigen::Vector3d a = fundamental * p1, b = fundamental.transpose() * p2;
    // How far the correspondence misses the equation. Dividing its square by the squared gradient
    // gives a first-order estimate of the squared distance, so thresholds have to be squared
    // before they are compared with it.
    const double off = p2.dot(a);
    return off * off / (a.head<2>().squaredNorm() + b.head<2>().squaredNorm());
}

void pose_from_essential(const Eigen::Matrix3d& essential, std::vector<CameraPose>* poses) {
    const RowMajor3 E = essential;
    RowMajor3 U, V;
    matrix_svd(E.data(), 3, 3, U.data(), nullptr, V.data());
    // Both factors must be rotations for their products below to be rotations too. Flipping the
    // third column leaves the essential matrix as it is, because that column belongs to its zero
    // singular value.
    if (U.determinant() < 0) U.col(2) *= -1;
    if (V.determinant() < 0) V.col(2) *= -1;
    Eigen::Matrix3d W;
    W << 0, -1, 0, 1, 0, 0, 0, 0, 1;
    const Eigen::Matrix3d first = U * W * V.transpose(), second = U * W.transpose() * V.transpose();
    // Written with a negation so that NaN fails as well. One check does for both matrices, since W
    // and its transpose have the same determinant.
    if (!(std::abs(first.determinant() - 1) <= 0.001)) throw std::runtime_error("Invalid rotation matrix");
    poses->assign(4, {});
    // The order is first with +t, first with -t, second with +t, second with -t. Each t has length
    // 1, as an essential matrix doesn't tell how far apart the cameras are.
    for (size_t i = 0; i < 4; ++i) {
        (*poses)[i].R = i < 2 ? first : second;
        (*poses)[i].t = (i % 2 ? -1 : 1) * U.col(2);
    }
}

void RansacFundamental::estimate(const std::vector<Correspondence2D2D>& correspondences, uint32_t seed, Result* result) const {
    if (correspondences.size() < 8) throw std::invalid_argument("At least 8 matches required");
    if (options_.log_progress) logFormat("RANSAC-F: Running for %d iterations, threshold %g...", options_.iterations, options_.inlier_threshold);
    std::mt19937 random(seed);
    const Columns columns(correspondences);
    const size_t count = correspondences.size();
    std::vector<long> marks(count), best(count);
    long most = 0;
    *result = {};
    for (int i = 0; i < options_.iterations && most < long(count); ++i) {   // more than all can't agree
        Points8 points_1, points_2;
        const std::array<size_t, 8> drawn = sample<8>(random, count);
        for (int k = 0; k < 8; ++k) {
            points_1.col(k) = correspondences[drawn[size_t(k)]].p1.homogeneous();
            points_2.col(k) = correspondences[drawn[size_t(k)]].p2.homogeneous();
        }
        Eigen::Matrix3d fundamental;
        fundamental_8_point(points_1, points_2, &fundamental);
        enforce_fundamental_constraints(&fundamental);
        const RowMajor3 F = fundamental;
        const long inliers = findInliers(columns, F.data(), options_.inlier_threshold * options_.inlier_threshold, marks.data());
        // On a tie the earlier matrix stays. If no draw ever gets an inlier, the result keeps its
        // zero matrix and empty list.
        if (inliers <= most) continue;
        // The swap saves a copy. What lands in marks is stale, but findInliers rewrites every
        // entry in the next round.
        most = inliers, best.swap(marks);
        result->fundamental = fundamental;
        if (options_.log_progress) logFormat("RANSAC-F: Iteration %d, inliers %ld (%g%%)", i, inliers, 100. * double(inliers) / double(count));
    }
    for (size_t i = 0; i < count; ++i)
        if (best[i]) result->inliers.push_back(int(i));
}

}
