/*
 * Finds a camera's pose from points of the world and where they were seen in the image.
 * RansacPoseP3P::estimate draws triples of matches, pose_p3p turns each triple into up to four
 * poses through the roots of a quartic, and markInliers counts the matches that each pose
 * explains. The draws are made in order before the work is shared out, each has a slot of its own
 * for its best pose, and the slots are compared in order afterwards, so the number of threads
 * doesn't change the result.
 */
#include "core/sfm/PoseP3P.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/base/TargetClones.h"
#include "core/sfm/Sampling.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <complex>
#include <stdexcept>

namespace sfm {

namespace {
/// The real parts of the roots of a[4]·x⁴ + … + a[0], after Ferrari.
std::array<double, 4> quarticRoots(const std::array<double, 5>& a) {
    using Complex = std::complex<double>;
    // Divided by a[4], so that must not be 0. The substitution x = u - b/4 then removes the cubic
    // term; alpha, beta and gamma are what is left: u⁴ + alpha·u² + beta·u + gamma.
    const double b = a[3] / a[4], c = a[2] / a[4], d = a[1] / a[4], e = a[0] / a[4];
    const double alpha = -3 * b * b / 8 + c;
    const double beta = b * b * b / 8 - b * c / 2 + d;
    const double gamma = -3 * b * b * b * b / 256 + b * b * c / 16 - b * d / 4 + e;
    const double P = -alpha * alpha / 12 - gamma, Q = -alpha * alpha * alpha / 108 + alpha * gamma / 3 - beta * beta / 8;
    // Complex numbers throughout, since the terms under the roots can be negative even when all
    // four roots are real. The test for 0 on the next line keeps P / (3U) from dividing by
    // nothing.
    const Complex U = std::pow(-Q / 2 + std::sqrt(Complex(Q * Q / 4 + P * P * P / 27)), 1.0 / 3);
    const Complex y = U.real() == 0 ? -5 * alpha / 6 - std::pow(Complex(Q), 1.0 / 3) : -5 * alpha / 6 - P / (3.0 * U) + U;
    const Complex w = std::sqrt(alpha + 2.0 * y);
    const Complex plus = std::sqrt(-(3 * alpha + 2.0 * y + 2 * beta / w)), minus = std::sqrt(-(3 * alpha + 2.0 * y - 2 * beta / w));
    return {-b / 4 + 0.5 * (w + plus).real(), -b / 4 + 0.5 * (w - plus).real(), -b / 4 + 0.5 * (-w + minus).real(), -b / 4 + 0.5 * (-w - minus).real()};
}

/// The correspondences, coordinate by coordinate.
struct Coordinates {
    // World position and image position of match i stand at index i of all five. Separate arrays
    // let the loop in markInliers treat several points with one instruction.
    std::vector<double> X, Y, Z, x, y;
};

/// Marks the points whose image by `P` lies nearer than the root of `limit` to where they were seen. Returns their number.
[[TARGET_CLONES("arch=x86-64-v3")]]
int markInliers(const Coordinates& all, const double* P, double limit, uint8_t* marks) {
    const double *X = all.X.data(), *Y = all.Y.data(), *Z = all.Z.data(), *x = all.x.data(), *y = all.y.data();
    const size_t size = all.X.size();
    int count = 0;
    for (size_t i = 0; i < size; ++i) {
        // P is read row by row: P[8] to P[11] are the third row, which gives the depth that the
        // other two rows are divided by.
        const double w = 1 / (P[8] * X[i] + P[9] * Y[i] + P[10] * Z[i] + P[11]);
        const double dx = (P[0] * X[i] + P[1] * Y[i] + P[2] * Z[i] + P[3]) * w - x[i];
        const double dy = (P[4] * X[i] + P[5] * Y[i] + P[6] * Z[i] + P[7]) * w - y[i];
        // Comparisons with NaN are false, so a pose that isn't finite explains nothing and needs
        // no check of its own.
        const bool in = dx * dx + dy * dy < limit;
        marks[i] = in;
        count += in;
    }
    return count;
}
}

void pose_p3p(const Eigen::Vector3d (&points)[3], const Eigen::Vector3d (&directions)[3], std::vector<Matrix34>* poses) {
    using Eigen::Matrix3d, Eigen::Vector3d;
    poses->clear();
    Vector3d P1 = points[0], P2 = points[1];
    const Vector3d P3 = points[2];
    // The cross product is twice the triangle's area, here squared. Two legs of 0.003 at a right
    // angle give 9e-6, squared 8.1e-11, and are refused; legs of 0.01 give 1e-8 and pass. The
    // frame N below needs a plane to stand on.
    if ((P2 - P1).cross(P3 - P1).squaredNorm() < 1e-10) return;
    Vector3d f1 = directions[0].normalized(), f2 = directions[1].normalized();
    const Vector3d f3 = directions[2].normalized();

    // A frame of the camera in which the third direction lies below the plane of the first two.
    Matrix3d T;
    // Takes f1 and f2 by reference, so that calling it again after the swap builds T anew from the
    // exchanged directions.
    auto frame = [&] {
        const Vector3d e3 = f1.cross(f2).normalized();
        T << f1.transpose(), e3.cross(f1).transpose(), e3.transpose();
        return Vector3d(T * f3);
    };
    Vector3d tau = frame();
    // Exchanging the directions reverses e3 and with it the sign of tau.z. The points must change
    // places too, to stay with their directions. The positive root taken for sinTheta below counts
    // on this side.
    if (tau.z() > 0) std::swap(P1, P2), std::swap(f1, f2), tau = frame();

    // A frame of the world in the plane of the three points.
    const Vector3d n1 = (P2 - P1).normalized(), n3 = n1.cross(P3 - P1).normalized();
    Matrix3d N;
    N << n1.transpose(), n3.cross(n1).transpose(), n3.transpose();
    // P1 is the origin of this frame and P2 lies on its first axis. P3 lies in the plane, so its z
    // is 0, and its y is above 0 because the points aren't on one line.
    const Vector3d third = N * (P3 - P1);

    const double d = (P2 - P1).norm(), g1 = tau.x() / tau.z(), g2 = tau.y() / tau.z(), p1 = third.x(), p2 = third.y();
    // The cotangent of the angle between the first two directions, with the sign of its cosine.
    // For 60° the cosine is 0.5, and the root of 1 / 0.75 - 1 is 0.577.
    const double cosBeta = f1.dot(f2), b = std::copysign(std::sqrt(1 / (1 - cosBeta * cosBeta) - 1), cosBeta);
    const double g1g1 = g1 * g1, g2g2 = g2 * g2, p1p1 = p1 * p1, p2p2 = p2 * p2, dd = d * d, bb = b * b;
    const double p2_3 = p2p2 * p2, p2_4 = p2p2 * p2p2;
    // The coefficients of the quartic in cosTheta, the constant first and that of the fourth power
    // last, as quarticRoots expects them.
    const std::array<double, 4> roots = quarticRoots({
        -2 * g2 * g1 * p2p2 * p1 * d * b + g2g2 * p2p2 * dd + 2 * p1p1 * p1 * d - p1p1 * dd + g2g2 * p2p2 * p1p1 - p1p1 * p1p1
            - 2 * g2g2 * p2p2 * p1 * d + g1g1 * p2p2 * p1p1 + g2g2 * p2p2 * dd * bb,
        2 * p1p1 * p2 * d * b + 2 * g2 * g1 * p2_3 * d - 2 * g2g2 * p2_3 * d * b - 2 * p1 * p2 * dd * b,
        -g2g2 * p2p2 * p1p1 - g2g2 * p2p2 * dd * bb - g2g2 * p2p2 * dd + g2g2 * p2_4 + g1g1 * p2_4 + 2 * p1 * p2p2 * d
            + 2 * g1 * g2 * p1 * p2p2 * d * b - g1g1 * p2p2 * p1p1 + 2 * p1 * p2p2 * g2g2 * d - p2p2 * dd * bb - 2 * p1p1 * p2p2,
        2 * p2_3 * d * b + 2 * g2g2 * p2_3 * d * b - 2 * g2 * g1 * p2_3 * d,
        -g2g2 * p2_4 - g1g1 * p2_4 - p2_4});

    for (const double cosTheta : roots) {
        const double cotAlpha = (d * b - p1 * g1 / g2 - p2 * cosTheta) / (p1 - p2 * cosTheta * g1 / g2 - d);
        // A root beyond ±1 makes sinTheta NaN, and with it the pose. sinAlpha is taken positive
        // and cosAlpha gets the sign of the cotangent: for -1 they are 0.707 and -0.707.
        const double sinTheta = std::sqrt(1 - cosTheta * cosTheta), sinAlpha = std::sqrt(1 / (cotAlpha * cotAlpha + 1));
        const double cosAlpha = std::copysign(std::sqrt(1 - sinAlpha * sinAlpha), cotAlpha);
        const Vector3d center = P1 + N.transpose() * (d * (sinAlpha * b + cosAlpha) * Vector3d(cosAlpha, sinAlpha * cosTheta, sinAlpha * sinTheta));
        Matrix3d M;
        M << -cosAlpha, -sinAlpha * cosTheta, -sinAlpha * sinTheta,
             sinAlpha, -cosAlpha * cosTheta, -cosAlpha * sinTheta,
             0, -sinTheta, cosTheta;
        // Read from the right: from the world into the frame of the three points, from there into
        // the frame of the directions, and by T's transpose back into the camera.
        const Matrix3d R = T.transpose() * M * N;
        Matrix34 pose;
        pose << R, -R * center;
        poses->push_back(pose);
    }
}

RansacPoseP3P::Result RansacPoseP3P::estimate(const std::vector<Correspondence2D3D>& matches, const Eigen::Matrix3d& K, uint32_t seed) const {
    if (options_.log_progress) logFormat("RANSAC-3: Running for %d iterations, threshold %g...", options_.iterations, options_.inlier_threshold);
    Result result;
    // Comes before the count of matches is checked, so without iterations even an empty list gives
    // an empty result instead of an exception.
    if (options_.iterations <= 0) return result;
    if (matches.size() < 3) throw std::invalid_argument("At least 3 correspondences required");
    Coordinates all;
    for (const Correspondence2D3D& match : matches) {
        all.X.push_back(match.p3d.x()), all.Y.push_back(match.p3d.y()), all.Z.push_back(match.p3d.z());
        all.x.push_back(match.p2d.x()), all.y.push_back(match.p2d.y());
    }
    // Squared once here, to spare a root for each point: 0.005 becomes 0.000025.
    const double limit = options_.inlier_threshold * options_.inlier_threshold;
    auto mark = [&](const Matrix34& pose, std::vector<uint8_t>& marks) {
        // Eigen stores matrices by columns unless told otherwise, while markInliers reads rows.
        const Eigen::Matrix<double, 3, 4, Eigen::RowMajor> P = K * pose;
        return markInliers(all, P.data(), limit, marks.data());
    };

    std::mt19937 random(seed);
    std::vector<std::array<size_t, 3>> draws(size_t(options_.iterations));
    for (auto& drawn : draws) drawn = sample<3>(random, matches.size());
    struct Candidate {
        int inliers = 0;
        // Holds a pose only once `inliers` is above 0; the choice at the end reads no other.
        Matrix34 pose;
    };
    std::vector<Candidate> best(draws.size());   // of each draw the first that explains most
    // Turns image positions into directions, so K has to be in the same units as the positions and
    // the threshold.
    const Eigen::Matrix3d back = K.inverse();
    parallelRanges(draws.size(), 50, [&](size_t begin, size_t end) {
        std::vector<Matrix34> poses;
        std::vector<uint8_t> marks(matches.size());
        for (size_t i = begin; i < end; ++i) {
            Eigen::Vector3d points[3], directions[3];
            for (int k = 0; k < 3; ++k) {
                const Correspondence2D3D& match = matches[draws[i][size_t(k)]];
                points[k] = match.p3d, directions[k] = back * match.p2d.homogeneous();
            }
            pose_p3p(points, directions, &poses);
            for (const Matrix34& pose : poses)
                if (const int count = mark(pose, marks); count > best[i].inliers) best[i] = {count, pose};
        }
    });

    int most = 0;
    for (size_t i = 0; i < best.size(); ++i) {
        // Of equal counts the earliest draw stays.
        if (best[i].inliers <= most) continue;
        most = best[i].inliers;
        result.pose = best[i].pose;
        if (options_.log_progress) logFormat("RANSAC-3: Iteration %zu, inliers %d (%g%%)", i, most, 100.0 * most / double(matches.size()));
    }
    // Nothing was explained, so the pose is still all zeros.
    if (!most) return result;
    std::vector<uint8_t> marks(matches.size());
    // The draws kept only their counts, so the winner's marks are made once more.
    mark(result.pose, marks);
    for (size_t i = 0; i < marks.size(); ++i)
        if (marks[i]) result.inliers.push_back(int(i));
    return result;
}

}
