#pragma once

#include <Eigen/Core>
#include <Eigen/Geometry>

/// The sum of squared distances to planes, as the upper triangle of a symmetric 4 × 4 matrix.
struct Quadric {
    double m[10] = {};

    /// The plane n · p + d = 0 with a unit normal.
    void addPlane(const Eigen::Vector3d& n, double d, double weight = 1) {
        const double plane[4] = {n.x(), n.y(), n.z(), d};
        for (int i = 0, k = 0; i < 4; ++i)
            for (int j = i; j < 4; ++j) m[k++] += weight * plane[i] * plane[j];
    }
    /// Weighted squared distance to a point.
    void addPoint(const Eigen::Vector3d& p, double weight) {
        m[0] += weight, m[4] += weight, m[7] += weight;
        m[3] -= weight * p.x(), m[6] -= weight * p.y(), m[8] -= weight * p.z();
        m[9] += weight * p.squaredNorm();
    }
    Quadric operator+(const Quadric& other) const {
        Quadric sum;
        for (int i = 0; i < 10; ++i) sum.m[i] = m[i] + other.m[i];
        return sum;
    }
    double error(const Eigen::Vector3d& p) const {
        return m[0] * p.x() * p.x() + 2 * m[1] * p.x() * p.y() + 2 * m[2] * p.x() * p.z() + 2 * m[3] * p.x() +
               m[4] * p.y() * p.y() + 2 * m[5] * p.y() * p.z() + 2 * m[6] * p.y() + m[7] * p.z() * p.z() +
               2 * m[8] * p.z() + m[9];
    }
    /// The point of least error; false when the planes leave it undetermined.
    bool best(Eigen::Vector3d& p) const {
        const double a = m[4] * m[7] - m[5] * m[5], b = m[2] * m[5] - m[1] * m[7], c = m[1] * m[5] - m[2] * m[4];
        const double determinant = m[0] * a + m[1] * b + m[2] * c;
        if (determinant == 0) return false;
        const double d = m[0] * m[7] - m[2] * m[2], e = m[1] * m[2] - m[0] * m[5], f = m[0] * m[4] - m[1] * m[1];
        p = -Eigen::Vector3d(a * m[3] + b * m[6] + c * m[8], b * m[3] + d * m[6] + e * m[8],
                             c * m[3] + e * m[6] + f * m[8]) / determinant;
        return p.allFinite();
    }
};
