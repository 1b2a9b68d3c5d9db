#include "core/mvicp/JointAlignment.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <Eigen/SparseCholesky>
#include <algorithm>
#include <cmath>

namespace {
using Vector6 = Eigen::Matrix<double, 6, 1>;   // a motion in the world: turn, then move
using Matrix6 = Eigen::Matrix<double, 6, 6>;

constexpr int rounds = 12;
constexpr float blurs[] = {8, 8, 4, 4, 2, 2, 0};    // pixels; else photographs a few centimetres apart don't catch each other
constexpr double firstReach = 0.15, lastReach = 0.03, firstScale = 0.03, lastScale = 0.004;   // metres
constexpr double pairWeight = 30 / (0.003 * 0.003);   // as 30 points of 3 mm, whatever a pair shows
constexpr double leastSlack = 0.0005, mostSlack = 0.01;   // metres that a step from frame to frame may be off, at the camera and 2 m ahead
constexpr double jumping = 8;   // times the slack: a step that is off by more is left to its pairs
constexpr size_t fewestPoints = 60, fewestShifts = 20;

/// What is known of the motion of one frame against another.
struct Constraint {
    Matrix6 information = Matrix6::Zero();
    Vector6 pull = Vector6::Zero();
    double weights = 0;   ///< their sum

    void add(const Eigen::Vector3d& point, const Eigen::Vector3d& direction, double residual, double weight) {
        Vector6 row;
        row << point.cross(direction), direction;
        information += weight * row * row.transpose();
        pull += weight * residual * row;
        weights += weight;
    }
};

Constraint measured(const FitView& first, const FitView& second, const Eigen::Matrix4d& worldFromFirst, const Eigen::Matrix4d& worldFromSecond,
                    int round) {
    const double reach = std::max(firstReach * std::pow(0.75, round), lastReach);
    const double scale = std::max(firstScale * std::pow(0.7, round), lastScale);
    const Eigen::Matrix4f secondFromFirst = (worldFromSecond.inverse() * worldFromFirst).cast<float>();
    const SharedPoints points = sharedPoints(first, second, secondFromFirst, {6, round % 3}, float(reach));
    Constraint constraint;
    if (points.size() < fewestPoints || 5 * points.size() < points.shown) return constraint;
    auto add = [&](const Eigen::Vector3f& point, const Eigen::Vector3f& direction, float metres, size_t count) {
        const double residual = double(metres), far = residual / scale;
        constraint.add((worldFromSecond * point.cast<double>().homogeneous()).head<3>(),
                       worldFromSecond.topLeftCorner<3, 3>() * direction.cast<double>(), residual, pairWeight / double(count) / (1 + far * far));
    };
    for (const SharedPoint& point : points) add(point.point, point.normal, (point.point - point.surface).dot(point.normal), points.size());
    std::vector<GreyShift> shifts = greyShifts(first, second, points);
    std::erase_if(shifts, [&](const GreyShift& shift) { return double(std::abs(shift.metres)) > reach; });
    if (shifts.size() > fewestShifts)
        for (const GreyShift& shift : shifts) add(shift.point, shift.direction, shift.metres, shifts.size());
    return constraint;
}

/// How the second of two consecutive frames has moved away from where the step told it to be.
Vector6 strayed(const Eigen::Matrix4d& step, const Eigen::Matrix4d& before, const Eigen::Matrix4d& now) {
    const Eigen::Matrix4d off = now * (before * step).inverse();
    const Eigen::AngleAxisd turn(Eigen::Matrix3d(off.topLeftCorner<3, 3>()));
    Vector6 motion;
    motion << turn.axis() * turn.angle(), off.topRightCorner<3, 1>();
    return motion;
}

/// How far a step is off as a rule: so far its mending has moved the surfaces and edges that both frames show, straight across them.
/// Along a bare wall, where nothing shows it, a step is off by no more than that.
double slackOf(const Poses& steps, const Poses& poses, const std::vector<ImagePair>& pairs, const std::vector<Constraint>& found) {
    std::vector<double> off;
    for (size_t k = 0; k < pairs.size(); ++k) {
        const size_t first = size_t(pairs[k].image_index0), second = size_t(pairs[k].image_index1);
        if (second != first + 1 || found[k].weights == 0) continue;
        const Vector6 motion = strayed(steps[first], poses[first], poses[second]);
        off.push_back(std::sqrt(motion.dot(found[k].information * motion) / found[k].weights));
    }
    if (off.empty()) return mostSlack;
    const auto middle = off.begin() + long(off.size() / 2);
    std::ranges::nth_element(off, middle);
    return std::clamp(1.5 * *middle, leastSlack, mostSlack);   // the standard deviation, by the median
}

/// Holds the second of two consecutive frames where the step told it to be.
Constraint held(const Eigen::Matrix4d& step, const Eigen::Matrix4d& before, const Eigen::Matrix4d& now, double slack) {
    const Eigen::Vector3d turned = strayed(step, before, now).head<3>(), moved = (now - before * step).topRightCorner<3, 1>();
    const double weight = 1 / (slack * slack + (moved.squaredNorm() + 4 * turned.squaredNorm()) / (jumping * jumping));
    Constraint constraint;
    for (int axis = 0; axis < 3; ++axis) {
        constraint.add(now.topRightCorner<3, 1>(), Eigen::Vector3d::Unit(axis), moved[axis], weight);
        constraint.information(axis, axis) += 4 * weight;
        constraint.pull[axis] += 4 * weight * turned[axis];
    }
    return constraint;
}

class System {
public:
    explicit System(size_t frames) : pulls_(Eigen::VectorXd::Zero(6 * Eigen::Index(frames))) {
        for (int x = 0; x < int(pulls_.size()); ++x) entries_.emplace_back(x, x, x < 6 ? 1e8 : 1e-3);   // the first frame stays
    }
    void add(size_t moving, size_t fixed, const Constraint& constraint) {
        const int i = 6 * int(moving), j = 6 * int(fixed);
        for (int x = 0; x < 6; ++x)
            for (int y = 0; y < 6; ++y) {
                const double value = constraint.information(x, y);
                entries_.emplace_back(i + x, i + y, value), entries_.emplace_back(j + x, j + y, value);
                entries_.emplace_back(i + x, j + y, -value), entries_.emplace_back(j + x, i + y, -value);
            }
        pulls_.segment<6>(i) -= constraint.pull, pulls_.segment<6>(j) += constraint.pull;
    }
    Eigen::VectorXd motions() const {
        Eigen::SparseMatrix<double> matrix(pulls_.size(), pulls_.size());
        matrix.setFromTriplets(entries_.begin(), entries_.end());
        return Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>>(matrix).solve(pulls_);
    }

private:
    std::vector<Eigen::Triplet<double>> entries_;
    Eigen::VectorXd pulls_;
};

void move(Eigen::Matrix4d& pose, const Vector6& motion) {
    const Eigen::Vector3d turn = motion.head<3>();
    Eigen::Affine3d moved(Eigen::Translation3d(Eigen::Vector3d(motion.tail<3>())));
    if (const double angle = turn.norm(); angle > 0) moved.rotate(Eigen::AngleAxisd(angle, turn / angle));
    pose = moved * pose;
}
}

JointAlignment alignJointly(std::vector<FitView>& views, const std::vector<ImagePair>& pairs, const Poses& start,
                            const std::vector<ClosedJump>& jumps, const Job& job) {
    Poses poses = start, steps;
    for (size_t i = 0; i + 1 < start.size(); ++i) steps.push_back(start[i].inverse() * start[i + 1]);
    std::vector<ImagePair> met;
    for (int round = 0; round < rounds && job.report(float(round) / rounds); ++round) {
        if (round < int(std::size(blurs))) parallelFor(views.size(), [&](size_t i) { if (!views[i].empty()) views[i].blur(blurs[round]); });
        std::vector<Constraint> found(pairs.size());
        parallelFor(pairs.size(), [&](size_t k) {
            const size_t first = size_t(pairs[k].image_index0), second = size_t(pairs[k].image_index1);
            found[k] = measured(views[first], views[second], poses[first], poses[second], round);
        }, 4);
        System system(poses.size());
        met.clear();
        for (size_t k = 0; k < pairs.size(); ++k) {
            if (found[k].weights == 0) continue;
            met.push_back(pairs[k]);
            system.add(size_t(pairs[k].image_index0), size_t(pairs[k].image_index1), found[k]);
        }
        const double slack = round ? slackOf(steps, poses, pairs, found) : mostSlack;
        std::vector<double> slacks(steps.size(), slack);
        for (const ClosedJump& jump : jumps) slacks[jump.after - 1] = mostSlack;   // what closed it is no measurement of the sensor
        for (size_t i = 0; i < steps.size(); ++i) system.add(i + 1, i, held(steps[i], poses[i], poses[i + 1], slacks[i]));
        const Eigen::VectorXd motions = system.motions();
        if (!motions.allFinite()) return logLine("[poses] The pairs can't be solved"), JointAlignment{start, {}};
        for (size_t i = 0; i < poses.size(); ++i) move(poses[i], motions.segment<6>(6 * Eigen::Index(i)));
    }
    parallelFor(views.size(), [&](size_t i) { if (!views[i].empty()) views[i].blur(0); });
    return {std::move(poses), std::move(met)};
}
