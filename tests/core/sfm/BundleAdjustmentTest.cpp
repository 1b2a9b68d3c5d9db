/*
 * Tests the bundle adjustment from its matrices up to whole scenes. Sparse products are compared
 * with dense ones, then the conjugate gradient solver, then two ways to the same step:
 * `BlockSystem` and the general `LinearSolver`. At the end, `Disturbed` shifts and turns a scene
 * with known cameras and points, and the adjustment must find it again from the observations.
 * Fixed points, restricted modes and invalid input have tests of their own.
 */
#include "core/sfm/BundleAdjustment.h"
#include "core/sfm/ConjugateGradient.h"
#include "tests/core/sfm/KnownScene.h"

#include <Eigen/Dense>
#include <gtest/gtest.h>

using namespace sfm::ba;

namespace {
// Entries of a column lie between `outer[col]` and `outer[col + 1]`, with their rows in `inner`.
// Adding instead of assigning means that an entry stored twice would count twice.
Eigen::MatrixXd dense(const SparseMatrix& matrix) {
    Eigen::MatrixXd result = Eigen::MatrixXd::Zero(Eigen::Index(matrix.rows), Eigen::Index(matrix.cols));
    for (size_t col = 0; col < matrix.cols; ++col)
        for (size_t i = matrix.outer[col]; i < matrix.outer[col + 1]; ++i) result(Eigen::Index(matrix.inner[i]), Eigen::Index(col)) += matrix.values[i];
    return result;
}

SparseMatrix scattered(size_t rows, size_t cols, size_t count, unsigned seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> value(-1, 1);
    std::vector<SparseMatrix::Triplet> triplets;
    // Places are drawn independently, so some come up more than once and `set_from_triplets` has
    // to cope with repeated ones.
    for (size_t i = 0; i < count; ++i) triplets.push_back({random() % rows, random() % cols, value(random)});
    SparseMatrix matrix(rows, cols);
    matrix.set_from_triplets(triplets);
    return matrix;
}

/// The scene with everything a little out of place.
struct Disturbed {
    std::vector<Camera> cameras;
    std::vector<Point> points;
    std::vector<Observation> observations;

    // The scene is taken by value: drawing errors advances its random generator, and the caller's
    // copy stays as it was.
    explicit Disturbed(KnownScene scene, double by) {
        std::normal_distribution<double> error(0, by);
        auto vector = [&] { return Eigen::Vector3d(error(scene.random), error(scene.random), error(scene.random)); };
        for (size_t c = 0; c < scene.poses.size(); ++c) {
            for (size_t p = 0; p < scene.points.size(); ++p)
                if ((c + p) % 3) observations.push_back({scene.seen(c, p), int(c), int(p)});
            const Eigen::Vector3d turn = vector();
            cameras.push_back({scene.poses[c].focal_length(), {0, 0}, scene.poses[c].t + vector(),
                               Eigen::AngleAxisd(turn.norm() / 5, turn.normalized()) * scene.poses[c].R});
        }
        for (const Eigen::Vector3d& point : scene.points) points.push_back({point + vector()});
    }
    BundleAdjustment::Status adjust(BundleAdjustment::Options options) {
        BundleAdjustment adjustment(options);
        // The adjustment gets pointers and changes these vectors in place, so the tests read the
        // result from `cameras` and `points` afterwards.
        adjustment.set_cameras(&cameras), adjustment.set_points(&points), adjustment.set_observations(&observations);
        return adjustment.optimize();
    }
};
}

TEST(SparseMatrix, CalculatesAsADenseOne) {
    const SparseMatrix A = scattered(30, 20, 150, 1), B = scattered(20, 25, 120, 2), C = scattered(30, 20, 90, 3);
    // Rows must ascend within each column, which equal values alone wouldn't show.
    for (size_t col = 0; col < A.cols; ++col) EXPECT_TRUE(std::is_sorted(A.inner.begin() + long(A.outer[col]), A.inner.begin() + long(A.outer[col + 1])));
    EXPECT_EQ(dense(A.transpose()), dense(A).transpose());
    EXPECT_LT((dense(A.multiply(B)) - dense(A) * dense(B)).norm(), 1e-12);
    EXPECT_LT((dense(A.subtract(C)) - (dense(A) - dense(C))).norm(), 1e-12);
    EXPECT_EQ(A.transpose().transpose().inner, A.inner);
    const DenseVector x(20, 0.5);
    const DenseVector Ax = A.multiply_vector(x);
    EXPECT_LT((Eigen::Map<const Eigen::VectorXd>(Ax.data(), 30) - dense(A) * Eigen::VectorXd::Constant(20, 0.5)).norm(), 1e-12);
    EXPECT_EQ(dense(A.diagonal_matrix()).diagonal(), dense(A).diagonal());
    // A is 30 × 20: it can't be multiplied by the 30 × 20 C, nor can the 20 × 25 B be subtracted
    // from it.
    EXPECT_THROW(A.multiply(C), std::invalid_argument);
    EXPECT_THROW(A.subtract(B), std::invalid_argument);
}

TEST(ConjugateGradient, SolvesAndRefuses) {
    using Solver = ConjugateGradient<double>;
    SparseMatrix A = scattered(12, 12, 60, 4);
    // The product with its own transpose is symmetric with no negative eigenvalue. Subtracting -1
    // on the diagonal below lifts them all to at least 1, so the matrix is positive definite, as
    // conjugate gradients require.
    A = A.transpose().multiply(A);
    for (uint64_t i = 0; i < 12; ++i) A = A.subtract([&] { SparseMatrix one(12, 12); one.set_from_triplets({{i, i, -1}}); return one; }());
    const CGBasicMatrixFunctor<double> functor(A);
    const DenseVector b{1, 2, 3, 4, 5, 6, 5, 4, 3, 2, 1, 0};
    DenseVector x;
    // In exact arithmetic 12 unknowns take at most 12 steps, so 100 are plenty, while the 2
    // allowed further down run out.
    EXPECT_EQ(Solver({100, 1e-20}).solve(functor, b, &x).info, Solver::Converged);
    EXPECT_LT((dense(A) * Eigen::Map<Eigen::VectorXd>(x.data(), 12) - Eigen::Map<const Eigen::VectorXd>(b.data(), 12)).norm(), 1e-9);
    EXPECT_EQ(Solver({2, 1e-20}).solve(functor, b, &x).info, Solver::MaxIterations);
    EXPECT_EQ(Solver({100, 1e-20}).solve(functor, {1, 2}, &x).info, Solver::InvalidInput);
    // With a right side of zeros the answer is zero. `x` still holds earlier values, so the solver
    // must overwrite them, and without dividing by a residual of zero.
    EXPECT_EQ(Solver({100, 1e-20}).solve(functor, DenseVector(12), &x).info, Solver::Converged);
    EXPECT_EQ(x, DenseVector(12));
}

// Formed block by block or by products of sparse matrices, the step is the same.
TEST(BlockSystem, AgreesWithTheSparseSolver) {
    std::mt19937 random(3);
    std::uniform_real_distribution<double> value(-1, 1);
    for (const int size : {6, 9}) {
        const int cameras = 5, points = 40;
        std::vector<BlockSystem::Tie> ties;
        for (int p = 0; p < points; ++p)
            for (int c = 0; c < cameras; ++c)
                if ((p + c) % 4) ties.push_back({(c * 3 + p) % cameras, p});
        BlockSystem blocks(cameras, points, ties, size);
        std::vector<SparseMatrix::Triplet> byCamera, byPoint;
        DenseVector F;
        for (size_t i = 0; i < ties.size(); ++i) {
            // Point 7 gets only zeros, like a point that may not move. Its block of the normal
            // equations is zero too and has no inverse, yet the solvers must succeed.
            const bool constant = ties[i].point == 7;
            for (size_t k = 0; k < size_t(2 * size); ++k)
                byCamera.push_back({2 * i + k / size_t(size), size_t(ties[i].camera * size) + k % size_t(size), blocks.by_camera(i)[k] = value(random)});
            for (size_t k = 0; k < 6; ++k) byPoint.push_back({2 * i + k / 3, size_t(ties[i].point) * 3 + k % 3, blocks.by_point(i)[k] = constant ? 0 : value(random)});
            F.push_back(value(random)), F.push_back(value(random));
        }
        SparseMatrix Jc(F.size(), size_t(cameras * size)), Jp(F.size(), size_t(points) * 3);
        Jc.set_from_triplets(byCamera), Jp.set_from_triplets(byPoint);

        const LinearSolver::Options options{100, 1000, size};
        DenseVector step, expected;
        const auto status = blocks.solve(options, F, &step), general = LinearSolver(options).solve(Jc, Jp, F, &expected);
        ASSERT_TRUE(status.success && general.success);
        EXPECT_NEAR(status.predicted_error_decrease, general.predicted_error_decrease, 1e-9 * general.predicted_error_decrease);
        ASSERT_EQ(step.size(), expected.size());
        for (size_t i = 0; i < step.size(); ++i) EXPECT_NEAR(step[i], expected[i], 1e-8) << i;
        // The points' steps follow those of all cameras, and point 7 begins at 7 · 3 = 21 among
        // them.
        for (size_t k = 0; k < 3; ++k) EXPECT_EQ(step[size_t(cameras * size) + 21 + k], 0);   // the point that may not move

        // It solves the damped normal equations.
        Eigen::MatrixXd J(F.size(), step.size());
        J << dense(Jc), dense(Jp);
        Eigen::MatrixXd H = J.transpose() * J;
        // The damping scales the diagonal by 1 + 1/100, matching the 100 at the start of
        // `options`.
        H.diagonal() *= 1.01;
        // The step lowers the error, so H · step equals minus JᵀF and the sum of both must vanish.
        const Eigen::VectorXd rest = H * Eigen::Map<Eigen::VectorXd>(step.data(), Eigen::Index(step.size())) + J.transpose() * Eigen::Map<Eigen::VectorXd>(F.data(), Eigen::Index(F.size()));
        EXPECT_LT(rest.norm(), 1e-8);
    }
}

TEST(BundleAdjustment, FindsTheSceneAgain) {
    for (const bool fixed : {true, false}) {
        KnownScene scene(6, 80, 0.0002);
        Disturbed disturbed(scene, 0.03);
        // Two cameras' places fix size and place of the scene: points that don't move.
        for (size_t p = 0; p < 20; ++p) disturbed.points[p] = {scene.points[p], true};
        const double focal = disturbed.cameras[0].focal_length;
        const auto status = disturbed.adjust({.fixed_intrinsics = fixed});
        EXPECT_GT(status.initial_mse, 1e-6);
        // The limit is 1.2e-7 and the start lies above 1e-6, so the error must fall more than
        // eightfold, down to the order of 0.0002 squared.
        EXPECT_LT(status.final_mse, 3 * 0.0002 * 0.0002);
        for (size_t c = 0; c < scene.poses.size(); ++c) {
            // This norm is about 1.41 times the angle between the rotations, so the limit is near
            // 0.007 rad.
            EXPECT_LT((disturbed.cameras[c].rotation - scene.poses[c].R).norm(), 0.01) << c;
            // With a free focal length, a camera can make up for a change of it by moving nearer
            // or farther. Its place is then less certain, and only the rotation is checked.
            if (!fixed) continue;
            EXPECT_EQ(disturbed.cameras[c].focal_length, focal);
            EXPECT_LT((disturbed.cameras[c].translation - scene.poses[c].t).norm(), 0.01) << c;
        }
        // Points marked as constant must keep their exact values; the others only have to come
        // close.
        for (size_t p = 0; p < 20; ++p) EXPECT_EQ(disturbed.points[p].pos, scene.points[p]);
        for (size_t p = 20; p < scene.points.size(); ++p) EXPECT_LT((disturbed.points[p].pos - scene.points[p]).norm(), 0.02) << p;
    }
}

TEST(BundleAdjustment, MovesOnlyWhatItMay) {
    const KnownScene scene(4, 60, 0.0002);
    for (const BundleMode mode : {BundleMode::Cameras, BundleMode::Points}) {
        Disturbed disturbed(scene, 0.02);
        // What the mode holds still is put in its true place first. Otherwise the error couldn't
        // sink below the limit, however well the rest is adjusted.
        if (mode == BundleMode::Cameras) for (size_t p = 0; p < scene.points.size(); ++p) disturbed.points[p].pos = scene.points[p];
        else for (size_t c = 0; c < scene.poses.size(); ++c) disturbed.cameras[c].rotation = scene.poses[c].R, disturbed.cameras[c].translation = scene.poses[c].t;
        const Disturbed before = disturbed;
        const auto status = disturbed.adjust({.mode = mode, .fixed_intrinsics = true});
        EXPECT_LT(status.final_mse, 3 * 0.0002 * 0.0002);
        // Works in both directions: points must be untouched when only cameras move, and must have
        // changed when points do. The next line asks the same of the cameras.
        EXPECT_EQ(disturbed.points[1].pos == before.points[1].pos, mode == BundleMode::Cameras);
        EXPECT_EQ(disturbed.cameras[1].translation == before.cameras[1].translation, mode == BundleMode::Points);
    }
}

TEST(BundleAdjustment, RefusesWhatMakesNoSense) {
    const Disturbed good(KnownScene(2, 10), 0.01);
    // Spoils a fresh copy each time, so no case affects the next. It returns the message of the
    // refusal, or an empty text if the scene was accepted; other exceptions pass through and fail
    // the test.
    auto reason = [&](auto&& spoil) {
        Disturbed scene = good;
        spoil(scene);
        try {
            scene.adjust({});
        } catch (const std::invalid_argument& error) {
            return std::string(error.what());
        }
        return std::string();
    };
    // The unspoiled scene is accepted, so the refusals below come from the one changed value.
    EXPECT_EQ(reason([](Disturbed&) {}), "");
    EXPECT_EQ(reason([](Disturbed& scene) { scene.cameras[1].focal_length = 0; }), "Camera with invalid focal length");
    // Comparisons with NaN are false, so a test for `<= 0` alone would let it through.
    EXPECT_EQ(reason([](Disturbed& scene) { scene.cameras[1].focal_length = std::nan(""); }), "Camera with invalid focal length");
    // With two cameras the ids are 0 and 1, and 2 is the first one past the end. The -1 below
    // tries the other end of the range.
    EXPECT_EQ(reason([](Disturbed& scene) { scene.observations[3].camera_id = 2; }), "Observation with invalid camera ID");
    EXPECT_EQ(reason([](Disturbed& scene) { scene.observations[3].point_id = -1; }), "Observation with invalid track ID");
}
