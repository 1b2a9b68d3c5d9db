/*
 * Fits homographies to correspondences, directly or by RANSAC. Both ways go through fit, which
 * stacks two linear equations per correspondence and reads the matrix from an SVD. RANSAC fits
 * four random correspondences at a time and inverts the result. It then counts the correspondences
 * that map well in both directions and keeps the best matrix as fitted to its four, without a
 * final fit to all inliers.
 */
#include "core/sfm/Homography.h"

#include "core/base/Log.h"
#include "core/base/TargetClones.h"
#include "core/sfm/MatrixSvd.h"
#include "core/sfm/Sampling.h"

#include <Eigen/LU>
#include <stdexcept>

namespace sfm {

namespace {
using RowMatrix3d = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;

/// `rows` has room for two rows of nine for each correspondence.
template <class MatchAt>
Eigen::Matrix3d fit(size_t count, const MatchAt& at, double* rows) {
    for (size_t i = 0; i < count; ++i) {
        const Correspondence2D2D& match = at(i);
        const double x1 = match.p1.x(), y1 = match.p1.y(), x2 = match.p2.x(), y2 = match.p2.y();
        // With h1, h2, h3 as the rows of H, this row says h2·p1 = y2 (h3·p1) and the next one
        // h1·p1 = x2 (h3·p1). Multiplying by the divisor keeps both linear in the entries of H.
        const double first[] = {0, 0, 0, x1, y1, 1, -y2 * x1, -y2 * y1, -y2};
        const double second[] = {-x1, -y1, -1, 0, 0, 0, x2 * x1, x2 * y1, x2};
        std::copy_n(first, 9, rows + i * 9);
        // All first equations come before all second ones. With four correspondences, number 1
        // fills the places from 9 and from 45 on.
        std::copy_n(second, 9, rows + (count + i) * 9);
    }
    double V[81];
    matrix_svd(rows, int(2 * count), 9, nullptr, nullptr, V);
    RowMatrix3d H;
    // The last column of the row-major V is the solution, so this relies on matrix_svd putting the
    // smallest singular value last.
    for (int i = 0; i < 9; ++i) H(i / 3, i % 3) = V[i * 9 + 8];
    return H;
}

/// The correspondences, coordinate by coordinate.
struct Coordinates {
    std::vector<double> x1, y1, x2, y2;
};

/// Marks the correspondences whose squared error, the mean of both directions, lies below `limit`. Returns their number.
[[TARGET_CLONES("arch=x86-64-v3")]]
int markInliers(const Coordinates& all, const double* H, const double* G, double limit, uint8_t* marks) {
    const double *x1 = all.x1.data(), *y1 = all.y1.data(), *x2 = all.x2.data(), *y2 = all.y2.data();
    const size_t size = all.x1.size();
    int count = 0;
    for (size_t i = 0; i < size; ++i) {
        // A point sent to infinity divides by zero here. Its error then becomes infinite or NaN,
        // which fails the comparison below and makes it an outlier.
        const double w = 1 / (H[6] * x1[i] + H[7] * y1[i] + H[8]), v = 1 / (G[6] * x2[i] + G[7] * y2[i] + G[8]);
        const double dx = (H[0] * x1[i] + H[1] * y1[i] + H[2]) * w - x2[i], dy = (H[3] * x1[i] + H[4] * y1[i] + H[5]) * w - y2[i];
        const double ex = (G[0] * x2[i] + G[1] * y2[i] + G[2]) * v - x1[i], ey = (G[3] * x2[i] + G[4] * y2[i] + G[5]) * v - y1[i];
        const bool in = (dx * dx + dy * dy + ex * ex + ey * ey) / 2 < limit;
        marks[i] = in;
        count += in;
    }
    return count;
}
}

Eigen::Matrix3d homography_dlt(const std::vector<Correspondence2D2D>& matches) {
    if (matches.size() < 4) throw std::invalid_argument("At least 4 matches required");
    std::vector<double> rows(matches.size() * 18);
    return fit(matches.size(), [&](size_t i) -> const Correspondence2D2D& { return matches[i]; }, rows.data());
}

RansacHomography::Result RansacHomography::estimate(const std::vector<Correspondence2D2D>& matches, uint32_t seed) const {
    if (options_.log_progress) logFormat("RANSAC-H: Running for %d iterations, threshold %g...", options_.iterations, options_.inlier_threshold);
    Result result;
    // Comes before the check of the number, so without iterations even an empty list gives an
    // empty result instead of an exception.
    if (options_.iterations <= 0) return result;
    if (matches.size() < 4) throw std::invalid_argument("At least 4 matches required");
    Coordinates all;
    for (const Correspondence2D2D& match : matches) {
        all.x1.push_back(match.p1.x()), all.y1.push_back(match.p1.y());
        all.x2.push_back(match.p2.x()), all.y2.push_back(match.p2.y());
    }
    std::mt19937 random(seed);
    std::vector<uint8_t> marks(matches.size()), best(matches.size());
    int most = 0;
    // Four correspondences with two rows of nine each, reused by every iteration.
    double rows[72];
    for (int iteration = 0; iteration < options_.iterations; ++iteration) {
        const auto drawn = sample<4>(random, matches.size());
        RowMatrix3d H = fit(4, [&](size_t i) -> const Correspondence2D2D& { return matches[drawn[i]]; }, rows);
        // Fixes the free scale so that the corner entry is 1. If that entry is zero it turns into
        // NaN, no correspondence passes, and the draw is dropped below.
        H /= double(H(2, 2));
        const RowMatrix3d back = H.inverse();
        const int count = markInliers(all, H.data(), back.data(), options_.inlier_threshold * options_.inlier_threshold, marks.data());
        if (count <= most) continue;
        if (options_.log_progress) logFormat("RANSAC-H: Iteration %d, inliers %d (%g%%)", iteration, count, count * 100.0 / double(matches.size()));
        most = count;
        result.homography = H;
        best.swap(marks);
        // With the default of SIZE_MAX this never holds, so all iterations run even once every
        // correspondence agrees.
        if (size_t(most) >= options_.enough) break;
    }
    for (size_t i = 0; i < best.size(); ++i)
        if (best[i]) result.inliers.push_back(int(i));
    return result;
}

}
