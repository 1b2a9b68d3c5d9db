/*
 * Tests how a template foot is bent onto a measured surface, from the bottom up: cleaning,
 * thinning and normals of point clouds, then single solver steps, then the whole alignment. The
 * solver steps are checked against Pull, which writes the same sum of squares plainly and
 * differentiates it numerically. The alignment is checked on a deformed copy of the template,
 * where the right place of each point is known.
 */
#include "core/ml/feet/Registration.h"

#include "core/geometry/PlyFile.h"
#include "core/ml/Network.h"
#include "core/ml/feet/NonRigidIcpSolver.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cfloat>
#include <gtest/gtest.h>
#include <random>

using Eigen::MatrixXd, Eigen::Vector3f, Eigen::VectorXd;

TEST(FloatCloud, HolesAreFilledFromTheEnd) {
    FloatCloud cloud;
    for (int i = 0; i < 6; ++i) cloud.points.emplace_back(float(i), 0, 0);
    // One bad coordinate is enough to lose a point. Point 5 moves from the end into hole 1, and
    // point 4, by then the last, just drops off. This gives 0, 5, 2, 3, so the order isn't kept.
    cloud.points[1].y() = NAN, cloud.points[4].z() = INFINITY;
    dropNonFinitePoints(cloud);
    std::vector<float> left;
    for (const Vector3f& point : cloud.points) left.push_back(point.x());
    EXPECT_EQ(left, (std::vector<float>{0, 5, 2, 3}));
    // With no good point left there is nothing to fill holes with, and the search from the end has
    // to stop at empty.
    cloud.points.assign(3, Vector3f::Constant(NAN));
    dropNonFinitePoints(cloud);
    EXPECT_TRUE(cloud.points.empty());
}

TEST(FloatCloud, ACubeKeepsOnePointWhoseNormalsAgree) {
    // With cubes of 4 mm, x = -0.001 falls into cube -1, 0.001 and 0.003 into cube 0, and 0.0041
    // into cube 1. The two in cube 0 average to 0.002. Their normals are opposite and would cancel
    // out, so one has to be turned round first.
    FloatCloud cloud{{{0.001f, 0, 0}, {0.003f, 0, 0}, {-0.001f, 0, 0}, {0.0041f, 0, 0}}, {{0, 1, 0}, {0, -1, 0}, {1, 0, 0}, Vector3f::Constant(NAN)}};
    downsampleToGrid(cloud, 0.004f, 1);
    ASSERT_EQ(cloud.points.size(), 3u);   // in the order of their cubes
    EXPECT_FLOAT_EQ(cloud.points[0].x(), -0.001f);
    EXPECT_FLOAT_EQ(cloud.points[1].x(), 0.002f);
    EXPECT_EQ(cloud.normals[1], Vector3f(0, 1, 0));
    // The point with the NaN normal outlives the thinning and goes only here, so normals are
    // checked as well as positions.
    dropNonFinitePoints(cloud);
    EXPECT_EQ(cloud.points.size(), 2u);
}

TEST(FloatCloud, NormalsStandOnTheirSurfaceAndLonePointsHaveNone) {
    FloatCloud cloud;
    for (int x = 0; x < 10; ++x)
        for (int z = 0; z < 10; ++z) cloud.points.emplace_back(0.01f * float(x), 1, 0.01f * float(z));
    // Far from all others, so there are no neighbours through which to lay a plane.
    cloud.points.emplace_back(3, 3, 3);
    computeNormals(cloud, 30, 0.035f);
    // Point 44 is x = 4, z = 4, inside the grid. A plane has two normals, and the one facing the
    // origin is -y here because the grid lies at y = 1.
    EXPECT_LT((cloud.normals[44] - Vector3f(0, -1, 0)).norm(), 1e-4f) << "towards the origin";
    EXPECT_TRUE(cloud.normals.back().hasNaN());
}

namespace {
/// A few points near a wavy surface, and what pulls them there.
struct Pull {
    FloatCloud target;
    std::vector<Vector3f> points;
    std::vector<Correspondence> pairs;
    RegularizationGraph graph;
    WarpIncrementSettings settings{.pointToPointWeight = 0.2f, .pointToPlaneWeight = 1, .stiffnessWeight = 3, .huberBoundary = 0.004f,
                                   .regularizationSigma = 0.3f, .gaussNewtonTolerance = 0, .conjugateGradientTolerance = 1e-7f};

    Pull() {
        // A fixed seed gives the same points on each run.
        std::mt19937 random(5);
        std::uniform_real_distribution<float> any(-0.5f, 0.5f);
        for (size_t i = 0; i < 7; ++i) {
            points.emplace_back(any(random), any(random), any(random));
            // Each target lies at most 2.5 cm from its point along each axis.
            target.points.push_back(points.back() + 0.05f * Vector3f(any(random), any(random), any(random)));
            target.normals.push_back(Vector3f(any(random), 1, any(random)).normalized());
            if (i != 3) pairs.push_back({i, i, 0});   // one only follows its neighbours
        }
        graph = buildRegularizationGraph(points, 4);
    }

    /// All that the search wants to make small, as plainly as it can be written.
    VectorXd residuals(const VectorXd& x) const {
        std::vector<double> all;
        for (const Correspondence& pair : pairs) {
            // Each point has six unknowns: the angles about x, y and z, then the shift. The turn
            // about x is applied first and the one about z last, an order the comparison of angles
            // in the test below relies on.
            const auto own = x.segment<6>(long(6 * pair.srcIndex));
            const Eigen::Matrix3d turn = (Eigen::AngleAxisd(own[2], Eigen::Vector3d::UnitZ()) * Eigen::AngleAxisd(own[1], Eigen::Vector3d::UnitY()) *
                                          Eigen::AngleAxisd(own[0], Eigen::Vector3d::UnitX())).toRotationMatrix();
            const Eigen::Vector3d off = turn * points[pair.srcIndex].cast<double>() + own.tail<3>() - target.points[pair.dstIndex].cast<double>();
            // Weights enter as roots because the residuals get squared later. The plane's residual
            // goes without a factor, as its weight is 1 in these settings.
            for (int k = 0; k < 3; ++k) all.push_back(std::sqrt(double(settings.pointToPointWeight)) * off[k]);
            all.push_back(target.normals[pair.dstIndex].cast<double>().dot(off));
        }
        // Neighbours count less with distance: at 0.3 m, equal to sigma, the factor is exp(-0.5),
        // about 0.61.
        const double kernel = -0.5 / std::pow(double(settings.regularizationSigma), 2), h = settings.huberBoundary;
        for (const auto& list : graph)
            for (size_t m = 1; m < list.size(); ++m)
                for (long k = 0; k < 6; ++k) {
                    const double off = x[6 * long(list[0].index) + k] - x[6 * long(list[m].index) + k], size = std::abs(off);
                    // The root of the Huber loss: its square is half the squared difference up to
                    // h and grows only linearly beyond. Both branches give h * h / 2 at h, so
                    // there is no jump. The sign is put back afterwards, as a residual without it
                    // would have a kink at zero.
                    const double root = size > h ? std::sqrt(h * (size - h / 2)) : size * std::sqrt(0.5);
                    all.push_back(std::sqrt(settings.stiffnessWeight * std::exp(kernel * list[m].squaredDistance)) * std::copysign(root, off));
                }
        return VectorXd::Map(all.data(), long(all.size()));
    }

    /// The same steps with a Jacobian from finite differences.
    VectorXd solve(size_t steps) const {
        // Zero means no turn and no shift, the state in which nothing has moved.
        VectorXd x = VectorXd::Zero(long(6 * points.size()));
        while (steps--) {
            const VectorXd here = residuals(x);
            MatrixXd jacobian(here.size(), x.size());
            for (long k = 0; k < x.size(); ++k) {
                VectorXd low = x, high = x;
                // Differences to both sides cancel the error of first order, which a one-sided
                // step would leave in the Jacobian.
                low[k] -= 1e-6, high[k] += 1e-6;
                jacobian.col(k) = (residuals(high) - residuals(low)) / 2e-6;
            }
            // A Gauss-Newton step, solved directly since 7 points have only 42 unknowns. Point 3
            // has no pair, and without the stiffness terms its columns would be zero and the
            // matrix singular.
            x -= (jacobian.transpose() * jacobian).ldlt().solve(jacobian.transpose() * here);
        }
        return x;
    }
};
}

TEST(WarpIncrement, StepsAreThoseOfFiniteDifferences) {
    Pull pull;
    // With a tolerance of 0 the solver doesn't stop early, so both sides take the same number of
    // steps, and the call returns false.
    for (size_t steps : {1, 2, 4}) {
        pull.settings.maxGaussNewtonIterations = steps;
        WarpField found;
        EXPECT_FALSE(estimateWarpIncrement(pull.target, pull.points, pull.pairs, pull.pairs, pull.graph, pull.settings, found));
        const VectorXd expected = pull.solve(steps);
        EXPECT_GT(expected.cwiseAbs().maxCoeff(), 0.01) << "something has to move";
        for (size_t i = 0; i < found.size(); ++i) {
            const auto own = expected.segment<6>(long(6 * i));
            EXPECT_LT((found[i].topRightCorner<3, 1>() - own.tail<3>().cast<float>()).norm(), 2e-4f) << i << " after " << steps;
            // In a turn about x, then y, then z, entry (2, 0) is minus the sine of the angle about
            // y. The other two entries of that column give the angle about z.
            EXPECT_NEAR(found[i](2, 0), -std::sin(own[1]), 2e-4f);
            EXPECT_NEAR(std::atan2(found[i](1, 0), found[i](0, 0)), own[2], 2e-4f);
            // A matrix times its transpose is the identity only without stretch or shear.
            EXPECT_LT((found[i].topLeftCorner<3, 3>() * found[i].topLeftCorner<3, 3>().transpose() - Eigen::Matrix3f::Identity()).norm(), 1e-5f);
        }
    }
}

TEST(WarpIncrement, NothingMovesWithoutAPull) {
    Pull pull;
    WarpField found;
    EXPECT_FALSE(estimateWarpIncrement(pull.target, pull.points, {}, {}, pull.graph, pull.settings, found));
    EXPECT_EQ(found, WarpField::identity(pull.points.size()));
    pull.target.points = pull.points;   // there already
    // Above zero, so that a step of no length counts as having arrived.
    pull.settings.gaussNewtonTolerance = 1e-5f;
    EXPECT_TRUE(estimateWarpIncrement(pull.target, pull.points, pull.pairs, pull.pairs, pull.graph, pull.settings, found));
    for (const auto& one : found) EXPECT_TRUE(one.isIdentity(1e-6f));
}

TEST(WarpIncrement, TheRotationOfAMirrorIsOneToo) {
    const Eigen::Matrix3f turn = Eigen::AngleAxisf(1, Vector3f(1, 2, 3).normalized()).toRotationMatrix();
    // Stretching by 1, 2 and 3 before the turn must not affect the turn that is recovered.
    EXPECT_TRUE(rotationFactor(turn * Vector3f(1, 2, 3).asDiagonal()).isApprox(turn, 1e-5f));
    // A mirror has determinant -1, and the closest orthogonal matrix would be a mirror too. The
    // result must have +1 all the same.
    EXPECT_NEAR(rotationFactor(Vector3f(-1, 1, 1).asDiagonal()).determinant(), 1, 1e-5f);
}

namespace {
struct TemplateFoot {
    std::vector<Eigen::Vector3d> points, normals;
};
TemplateFoot templateFoot() {
    TemplateFoot foot;
    const auto read = readPly(ml::modelFile("feet_20k_v2").parent_path() / "right_foot_transformed_small.ply");
    // If the file can't be read, the foot stays empty.
    for (size_t i = 0; read && i < read->points.size(); ++i) foot.points.push_back(read->point(i)), foot.normals.push_back(read->normals[i].cast<double>());
    return foot;
}
}

TEST(Registration, TheTemplateBendsOntoAnotherFoot) {
    TemplateFoot foot = templateFoot();
    // Points 870 and 1165 are compared below, so both have to exist.
    ASSERT_GT(foot.points.size(), 1165u);
    std::vector<Vector3f> surface;
    for (const auto& point : foot.points) surface.push_back(point.cast<float>());
    for (const auto& list : buildRegularizationGraph(surface, 7))   // a finer surface than the template's
        for (size_t m = 1; m < list.size(); ++m)
            if (list[m].index > list[0].index) surface.push_back((surface[list[0].index] + surface[list[m].index]) / 2);
    std::vector<float> target;
    for (Vector3f& p : surface) {   // longer and wider, with a bent sole and toes that point up and aside
        // The whole right side is computed from the old point before it is assigned. Beyond z =
        // 0.07 the points rise by 0.15 for each unit of z.
        p = {1.1f * p.x() + 0.05f * p.z() + 0.3f * p.z() * p.z(), 0.95f * p.y() + 0.15f * std::max(p.z() - 0.07f, 0.f), 1.05f * p.z()};
        target.insert(target.end(), p.data(), p.data() + 3);
    }
    // Spoils the x of point 1000 in the target only, which the alignment has to cope with.
    target[3000] = NAN;
    const auto before = foot.normals;
    nricp_align(foot.points, foot.normals, target);
    EXPECT_EQ(foot.normals, before);
    // Lying somewhere on the surface isn't enough: two particular points must end up as far apart
    // as their deformed counterparts, which shows that the template hasn't slid along.
    EXPECT_NEAR((foot.points[870] - foot.points[1165]).norm(), (surface[870] - surface[1165]).norm(), 0.003);

    const PointTree tree(surface);
    std::vector<float> away;
    std::vector<NeighborEntry> near;
    for (const auto& point : foot.points) tree.nearest(point.cast<float>(), 1, FLT_MAX, near), away.push_back(std::sqrt(near.at(0).squaredDistance));
    // Sorts only as far as the median needs. Unlike a mean, it isn't spoiled by a few points that
    // lie far off.
    std::nth_element(away.begin(), away.begin() + long(away.size() / 2), away.end());
    EXPECT_LT(away[away.size() / 2], 0.0015f);
}

TEST(Registration, ResidualsTellHowFarTheTemplateLiesOff) {
    const FloatCloud target{{{0, 0, 0}, {1, 0, 0}}, {{0, 1, 0}, {0, 1, 0}}};
    // The first point is 0.1 off along the normal: 0.5 * 0.01 for the point plus 0.01 for the
    // plane make 0.015. The second is 0.1 off within the plane, so only the 0.005 for the point
    // remains.
    const std::vector<Vector3f> source{{0, 0.1f, 0}, {1, 0, 0.1f}};
    const RegularizationGraph graph = buildRegularizationGraph(source, 2);
    CorrespondenceSearch search(target.points, source);
    NonRigidIcpSolver solver(target, source, graph, search);
    solver.settings.pointToPointWeight = 0.5f;
    const auto off = solver.computeResiduals();
    EXPECT_NEAR(off[0], 0.015f, 1e-6f);   // by the point, and by its plane
    EXPECT_NEAR(off[1], 0.005f, 1e-6f);
    EXPECT_FALSE(solver.hasConverged()) << "it hasn't begun";
}

TEST(Registration, WithoutASurfaceTheTemplateStays) {
    TemplateFoot foot = templateFoot();
    const auto before = foot.points;
    // Run one after the other on the same foot, so neither an empty target nor two lone points may
    // move it.
    nricp_align(foot.points, foot.normals, {});
    nricp_align(foot.points, foot.normals, {0, 0, 0, 0.3f, 0, 0});   // lone points have no surface
    for (size_t i = 0; i < before.size(); ++i) EXPECT_LT((foot.points[i] - before[i]).norm(), 1e-7);
}
