#pragma once

#include <Eigen/Geometry>
#include <ceres/manifold.h>

namespace mvicp {

// A pose as the solver holds it: seven numbers, the rotation's quaternion x, y, z, w, then the translation.
// A small motion has six: the translation's part, then the rotation's, in the axes of the pose that it is added to.

template <class T>
Eigen::Matrix<T, 3, 3> crossMatrix(const Eigen::Matrix<T, 3, 1>& v) {
    Eigen::Matrix<T, 3, 3> matrix;
    matrix << T(0), -v.z(), v.y(), v.z(), T(0), -v.x(), -v.y(), v.x(), T(0);
    return matrix;
}

/// `moved` = `pose` followed by the motion.
template <class T>
bool addMotion(const T* pose, const T* motion, T* moved) {
    using std::sqrt, std::sin, std::cos;
    using Vector = Eigen::Matrix<T, 3, 1>;
    const Eigen::Quaternion<T> turn(pose[3], pose[0], pose[1], pose[2]);
    const Vector step(motion[0], motion[1], motion[2]), axis(motion[3], motion[4], motion[5]);
    const T squared = axis.squaredNorm();
    // Of the exponential: half the sine over the angle, the cosine of the half, and the two factors of the path's bend.
    T half, real, first, second;
    if (squared < T(1e-8)) {
        half = T(0.5) - squared / T(48), real = T(1) - squared / T(8), first = T(0.5) - squared / T(24), second = T(1. / 6) - squared / T(120);
    } else {
        const T angle = sqrt(squared);
        half = sin(angle / T(2)) / angle, real = cos(angle / T(2)), first = (T(1) - cos(angle)) / squared, second = (angle - sin(angle)) / (squared * angle);
    }
    const Vector across = axis.cross(step), way = step + first * across + second * axis.cross(across);
    const Eigen::Quaternion<T> turned = (turn * Eigen::Quaternion<T>(real, half * axis.x(), half * axis.y(), half * axis.z())).normalized();
    Eigen::Map<Eigen::Matrix<T, 4, 1>>(moved, 4) = turned.coeffs();
    Eigen::Map<Vector>(moved + 4, 3) = Vector(pose[4], pose[5], pose[6]) + turn * way;
    return true;
}

/// The motion that leads from `pose` to `moved`.
template <class T>
bool motionBetween(const T* moved, const T* pose, T* motion) {
    using std::sqrt, std::atan2, std::sin, std::cos;
    using Vector = Eigen::Matrix<T, 3, 1>;
    const Eigen::Quaternion<T> back = Eigen::Quaternion<T>(pose[3], pose[0], pose[1], pose[2]).conjugate();
    Eigen::Quaternion<T> turn = back * Eigen::Quaternion<T>(moved[3], moved[0], moved[1], moved[2]);
    if (turn.w() < T(0)) turn.coeffs() = -turn.coeffs();
    const Vector way = back * Vector(moved[4] - pose[4], moved[5] - pose[5], moved[6] - pose[6]);
    const T sine = turn.vec().squaredNorm();
    Vector axis;
    T factor;
    if (sine < T(1e-9)) {
        axis = T(2) * turn.vec(), factor = T(1. / 12);
    } else {
        const T angle = T(2) * atan2(sqrt(sine), turn.w());
        axis = turn.vec() * (angle / sqrt(sine));
        factor = T(1) / (angle * angle) - (T(1) + cos(angle)) / (T(2) * angle * sin(angle));
    }
    const Vector across = axis.cross(way), step = way - T(0.5) * across + factor * axis.cross(across);
    Eigen::Map<Vector>(motion, 3) = step;
    Eigen::Map<Vector>(motion + 3, 3) = axis;
    return true;
}

/// How the solver moves a pose.
class LocalParameterizationSE3 final : public ceres::Manifold {
public:
    int AmbientSize() const override { return 7; }
    int TangentSize() const override { return 6; }
    bool Plus(const double* pose, const double* motion, double* moved) const override { return addMotion(pose, motion, moved); }
    bool Minus(const double* moved, const double* pose, double* motion) const override { return motionBetween(moved, pose, motion); }

    bool PlusJacobian(const double* pose, double* jacobian) const override {
        Eigen::Map<Eigen::Matrix<double, 7, 6, Eigen::RowMajor>>{jacobian} << Eigen::Matrix<double, 4, 3>::Zero(), quaternionByTurn(pose), rotation(pose), Eigen::Matrix3d::Zero();
        return true;
    }
    /// Undoes the other one: a pose's quaternion changes at half the pace of its angle.
    bool MinusJacobian(const double* pose, double* jacobian) const override {
        Eigen::Map<Eigen::Matrix<double, 6, 7, Eigen::RowMajor>>{jacobian} << Eigen::Matrix<double, 3, 4>::Zero(), rotation(pose).transpose(),
            4 * quaternionByTurn(pose).transpose(), Eigen::Matrix3d::Zero();
        return true;
    }

private:
    static Eigen::Matrix3d rotation(const double* pose) { return Eigen::Quaterniond(pose[3], pose[0], pose[1], pose[2]).toRotationMatrix(); }
    static Eigen::Matrix<double, 4, 3> quaternionByTurn(const double* pose) {
        const double x = pose[0] / 2, y = pose[1] / 2, z = pose[2] / 2, w = pose[3] / 2;
        Eigen::Matrix<double, 4, 3> derivative;
        derivative << w, -z, y, z, w, -x, -y, x, w, -x, -y, -z;
        return derivative;
    }
};

}
