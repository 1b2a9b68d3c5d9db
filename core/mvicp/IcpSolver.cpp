#include "core/mvicp/IcpSolver.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/mvicp/RigidMotion.h"

#include <Eigen/Eigenvalues>
#include <ceres/ceres.h>
#include <random>

// What a pair of frames asks for depends only on how the two lie to each other: on six numbers. So its many points are
// summed up into a quadratic of those six, which is all that the solver sees: as many residuals as it has dimensions,
// and one more for the rest of the cost.

namespace mvicp {
namespace {
constexpr size_t mostCorrespondences = 2'000'000;
constexpr double lossScale = double(0.004f);   // metres

using Vector6 = Eigen::Matrix<double, 6, 1>;
using Matrix6 = Eigen::Matrix<double, 6, 6>;

struct Matched {
    int32_t own, neighbours;
    float weight;   ///< by how alike the colours are
};

struct Pair {
    int own, neighbour;
    std::vector<Matched> points;
    double cost = 0;                      ///< half the sum of the squares, after the loss
    Vector6 residuals = Vector6::Zero();
    Matrix6 jacobian = Matrix6::Zero();   ///< by a small motion of the neighbour, in its axes
};

std::vector<Pair> pairsOf(const std::vector<Frame>& frames) {
    size_t count = 0;
    for (const Frame& frame : frames)
        for (const NeighbourRecord& record : frame.neighbours) count += record.correspondences.size();
    const double drop = count > mostCorrespondences ? 1 - double(mostCorrespondences) / double(count) : 0;
    if (drop > 0) logFormat(" Limiting via random drop: %5.2f --  num: %zu   max:  %zu", drop, count, mostCorrespondences);

    std::vector<Pair> pairs;
    std::mt19937 random(1);
    std::uniform_real_distribution<double> share;
    for (size_t i = 0; i < frames.size(); ++i)
        for (const NeighbourRecord& record : frames[i].neighbours) {
            Pair pair{int(i), record.index, {}};
            const Frame& other = frames.at(size_t(record.index));
            for (const Correspondence& match : record.correspondences) {
                if (drop > 0 && share(random) < drop) continue;
                const double apart = (frames[i].colours[size_t(match.own)] - other.colours[size_t(match.neighbours)]).norm();
                pair.points.push_back({match.own, match.neighbours, float(1 - 0.95 * apart)});
            }
            if (!pair.points.empty()) pairs.push_back(std::move(pair));
        }
    return pairs;
}

struct Loss {
    bool used;
    double of(double squared) const { return used ? lossScale * lossScale * std::log1p(squared / (lossScale * lossScale)) : squared; }
    double slope(double squared) const { return used ? 1 / (1 + squared / (lossScale * lossScale)) : 1; }
};

/// Sums up a pair. `ownPose` and `otherPose` are world from camera.
void sumUp(Pair& pair, const Frame& own, const Frame& other, const Eigen::Isometry3d& ownPose, const Eigen::Isometry3d& otherPose,
           bool pointToPlane, Loss loss, bool withJacobian) {
    const Eigen::Isometry3d otherFromOwn = otherPose.inverse() * ownPose;
    Matrix6 square = Matrix6::Zero();
    Vector6 gradient = Vector6::Zero();
    double cost = 0;
    for (const Matched& match : pair.points) {
        const Eigen::Vector3d point = otherFromOwn * own.points[size_t(match.own)];
        const Eigen::Vector3d gap = point - other.points[size_t(match.neighbours)];
        const Eigen::Vector3d& normal = other.normals[size_t(match.neighbours)];
        const double along = gap.dot(normal), squared = pointToPlane ? along * along : gap.squaredNorm();
        cost += double(match.weight) * loss.of(squared);
        if (!withJacobian) continue;
        const double weight = double(match.weight) * loss.slope(squared);
        auto add = [&](const Eigen::Vector3d& direction, double distance) {
            Vector6 row;
            row << -direction, direction.cross(point);
            square.selfadjointView<Eigen::Lower>().rankUpdate(row, weight);
            gradient += weight * distance * row;
        };
        if (pointToPlane) add(normal, along);
        else for (int axis = 0; axis < 3; ++axis) add(Eigen::Vector3d::Unit(axis), gap[axis]);
    }
    pair.cost = cost / 2;
    if (!withJacobian) return;
    // Rows whose squares and whose products with the residuals add up to the same.
    const Eigen::SelfAdjointEigenSolver<Matrix6> axes(square);
    const double least = 1e-12 * axes.eigenvalues().maxCoeff();
    for (int i = 0; i < 6; ++i) {
        const double strength = axes.eigenvalues()[i] > least ? std::sqrt(axes.eigenvalues()[i]) : 0;
        pair.jacobian.row(i) = strength * axes.eigenvectors().col(i).transpose();
        pair.residuals[i] = strength > 0 ? axes.eigenvectors().col(i).dot(gradient) / strength : 0;
    }
}

Eigen::Isometry3d poseFrom(const double* numbers) {
    Eigen::Isometry3d pose = Eigen::Isometry3d::Identity();
    pose.linear() = Eigen::Quaterniond(numbers[3], numbers[0], numbers[1], numbers[2]).toRotationMatrix();
    pose.translation() = Eigen::Map<const Eigen::Vector3d>(numbers + 4);
    return pose;
}

/// The motion of the neighbour that has the same effect as minus a motion of the frame itself.
Matrix6 motionCarried(const Eigen::Isometry3d& otherFromOwn) {
    Matrix6 carried = Matrix6::Zero();
    const Eigen::Matrix3d turn = otherFromOwn.linear();
    carried.topLeftCorner<3, 3>() = carried.bottomRightCorner<3, 3>() = turn;
    carried.topRightCorner<3, 3>() = crossMatrix<double>(otherFromOwn.translation()) * turn;
    return carried;
}

/// All pairs at the poses that the solver tries, on all cores.
class Sums final : public ceres::EvaluationCallback {
public:
    std::vector<Frame>& frames;
    std::vector<Pair> pairs;
    std::vector<std::array<double, 7>> poses;
    bool pointToPlane;
    Loss loss;

    Sums(std::vector<Frame>& frames, bool pointToPlane, bool useLoss)
        : frames(frames), pairs(pairsOf(frames)), poses(frames.size()), pointToPlane(pointToPlane), loss{useLoss} {
        for (size_t i = 0; i < frames.size(); ++i) {
            const Eigen::Quaterniond turn(frames[i].pose.topLeftCorner<3, 3>());
            Eigen::Map<Eigen::Vector4d>(poses[i].data()) = turn.normalized().coeffs();
            Eigen::Map<Eigen::Vector3d>(poses[i].data() + 4) = frames[i].pose.topRightCorner<3, 1>();
        }
        frames.front().fixed = true;
    }

    void PrepareForEvaluation(bool withJacobians, bool newPoint) override {
        if (!newPoint && (summedJacobians_ || !withJacobians)) return;
        parallelFor(pairs.size(), [&](size_t i) {
            Pair& pair = pairs[i];
            const size_t own = size_t(pair.own), other = size_t(pair.neighbour);
            sumUp(pair, frames[own], frames[other], poseFrom(poses[own].data()), poseFrom(poses[other].data()), pointToPlane, loss, withJacobians);
        });
        summedJacobians_ = withJacobians;
    }

private:
    bool summedJacobians_ = false;
};

/// Hands a pair's sums to the solver. `size` 7: the frames' whole poses; 3: only their places.
template <int size>
class PairCost final : public ceres::SizedCostFunction<7, size, size> {
public:
    PairCost(const Sums& sums, size_t pair) : sums_(sums), pair_(pair) {}

    bool Evaluate(const double* const*, double* residuals, double** jacobians) const override {
        const Pair& pair = sums_.pairs[pair_];
        Eigen::Map<Eigen::Matrix<double, 7, 1>> values(residuals);
        values.setZero();
        if (!jacobians) {
            values[6] = std::sqrt(2 * pair.cost);
            return true;
        }
        values.head<6>() = pair.residuals;
        values[6] = std::sqrt(std::max(0., 2 * pair.cost - pair.residuals.squaredNorm()));
        const double *own = sums_.poses[size_t(pair.own)].data(), *other = sums_.poses[size_t(pair.neighbour)].data();
        const Eigen::Isometry3d ownPose = poseFrom(own), otherPose = poseFrom(other);
        if (jacobians[0]) fill(jacobians[0], -pair.jacobian * motionCarried(otherPose.inverse() * ownPose), own);
        if (jacobians[1]) fill(jacobians[1], pair.jacobian, other);
        return true;
    }

private:
    static void fill(double* to, const Matrix6& byMotion, const double* pose) {
        Eigen::Map<Eigen::Matrix<double, 7, size, Eigen::RowMajor>> jacobian(to);
        jacobian.setZero();
        if constexpr (size == 7) {
            Eigen::Matrix<double, 6, 7, Eigen::RowMajor> motionByPose;
            LocalParameterizationSE3().MinusJacobian(pose, motionByPose.data());
            jacobian.template topRows<6>() = byMotion * motionByPose;
        } else {
            jacobian.template topRows<6>() = byMotion.leftCols<3>() * poseFrom(pose).linear().transpose();
        }
    }

    const Sums& sums_;
    size_t pair_;
};

struct EndWithJob final : ceres::IterationCallback {
    const Job& job;
    explicit EndWithJob(const Job& job) : job(job) {}
    ceres::CallbackReturnType operator()(const ceres::IterationSummary&) override { return job.cancelled() ? ceres::SOLVER_ABORT : ceres::SOLVER_CONTINUE; }
};

template <int size>
void solve(std::vector<Frame>& frames, bool pointToPlane, bool useLoss, const Job& job) {
    if (frames.empty()) return;
    Sums sums(frames, pointToPlane, useLoss);
    ceres::Problem::Options withSums;
    withSums.evaluation_callback = &sums;
    ceres::Problem problem(withSums);
    const auto block = [&](int frame) { return sums.poses[size_t(frame)].data() + (size == 7 ? 0 : 4); };
    for (size_t i = 0; i < sums.pairs.size(); ++i)
        problem.AddResidualBlock(new PairCost<size>(sums, i), nullptr, block(sums.pairs[i].own), block(sums.pairs[i].neighbour));
    logFormat(" Num blocks: %5zu", sums.pairs.size());
    for (size_t i = 0; i < frames.size(); ++i) {
        if (!problem.HasParameterBlock(block(int(i)))) {
            logFormat("  Camera %5zu was not used", i);
            continue;
        }
        if (size == 7) problem.SetManifold(block(int(i)), new LocalParameterizationSE3);
        if (frames[i].fixed) problem.SetParameterBlockConstant(block(int(i)));
    }

    EndWithJob endWithJob(job);
    ceres::Solver::Options options;
    options.linear_solver_type = ceres::SPARSE_NORMAL_CHOLESKY;
    options.function_tolerance = 1e-5;
    options.logging_type = ceres::SILENT;
    options.callbacks = {&endWithJob};
    ceres::Solver::Summary summary;
    ceres::Solve(options, &problem, &summary);
    logFormat(" ICP: cost %.6f -> %.6f in %zu steps", summary.initial_cost, summary.final_cost, summary.iterations.size());
    for (size_t i = 0; i < frames.size(); ++i) {
        if (frames[i].fixed || !problem.HasParameterBlock(block(int(i)))) continue;
        if (size == 7) frames[i].pose = poseFrom(sums.poses[i].data()).matrix();
        else frames[i].pose.topRightCorner<3, 1>() = Eigen::Map<const Eigen::Vector3d>(sums.poses[i].data() + 4);
    }
}
}

void ceresOptimizer_ceresTranslationOnly(std::vector<Frame>& frames, bool pointToPlane, bool useLoss, const Job& job) { solve<3>(frames, pointToPlane, useLoss, job); }
void ceresOptimizer_sophusSE3(std::vector<Frame>& frames, bool pointToPlane, bool useLoss, const Job& job) { solve<7>(frames, pointToPlane, useLoss, job); }
}
