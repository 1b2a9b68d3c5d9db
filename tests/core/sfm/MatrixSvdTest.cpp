/*
 * Runs sfm::matrix_svd on random, rank-deficient and badly scaled matrices. Constructing a
 * Decomposed performs the checks that hold for every matrix, so a test often builds one and drops
 * it, and reads S or V only for facts known about that one matrix.
 */
#include "core/sfm/MatrixSvd.h"

#include <Eigen/Dense>
#include <gtest/gtest.h>
#include <random>

using Matrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

namespace {
/// Decomposes, and checks what holds for every matrix.
struct Decomposed {
    Matrix U, V;
    Eigen::VectorXd S;

    // U is as wide as A even when A has fewer rows than columns: a 2 x 5 matrix gets a 2 x 5 U and
    // five values in S.
    explicit Decomposed(const Matrix& A) : U(A.rows(), A.cols()), V(A.cols(), A.cols()), S(A.cols()) {
        sfm::matrix_svd(A.data(), int(A.rows()), int(A.cols()), U.data(), S.data(), V.data());
        EXPECT_LT((U * S.asDiagonal() * V.transpose() - A).norm(), 1e-10 * (1 + A.norm()));
        EXPECT_LT((V.transpose() * V - Matrix::Identity(A.cols(), A.cols())).norm(), 1e-12);
        for (Eigen::Index i = 1; i < S.size(); ++i) EXPECT_GE(S[i - 1], S[i] - 1e-11);
        // Eigen returns only min(rows, cols) values, 2 for a 2 x 5 matrix, hence head() below;
        // cwiseAbs() leaves the sign open.
        const Eigen::VectorXd expected = Eigen::JacobiSVD<Eigen::MatrixXd>(A).singularValues();
        EXPECT_LT((S.head(expected.size()).cwiseAbs() - expected).norm(), 1e-10 * (1 + A.norm()));
        // With null for U and S, V must come out the same to the last bit.
        Matrix alone(A.cols(), A.cols());
        sfm::matrix_svd(A.data(), int(A.rows()), int(A.cols()), nullptr, nullptr, alone.data());
        EXPECT_EQ(alone, V);
    }
};
}

TEST(MatrixSvd, RebuildsMatricesOfEveryShape) {
    std::mt19937 random(7);
    std::uniform_real_distribution<double> value(-1, 1);
    for (const auto& [rows, cols] : {std::pair{3, 3}, {4, 4}, {5, 4}, {6, 4}, {30, 4}, {8, 9}, {14, 9}, {15, 9}, {200, 9}, {2, 5}})
        for (int round = 0; round < 50; ++round) {
            SCOPED_TRACE(std::to_string(rows) + " x " + std::to_string(cols));
            Matrix A(rows, cols);
            for (double& entry : A.reshaped()) entry = value(random);
            if (round % 5 == 1) A.col(cols - 1) = A.col(0) * 0.5;               // rank-deficient
            if (round % 5 == 2) A.row(rows - 1).setZero(), A.col(0).setZero();
            if (round % 5 == 3) A *= 1e-4;
            if (round % 5 == 4) A.bottomRows(rows - 1) *= 1e-7;                 // small beside the first row, but there
            Decomposed{A};
        }
}

TEST(MatrixSvd, KnowsRotationsAndNullVectors) {
    const Matrix turn = Eigen::AngleAxisd(0.7, Eigen::Vector3d(1, 2, 3).normalized()).toRotationMatrix();
    EXPECT_LT((Decomposed(turn).S - Eigen::Vector3d::Ones()).norm(), 1e-12);

    std::srand(3);
    const Matrix A = Matrix::Random(8, 9);
    const Decomposed found(A);
    // Eight rows give a rank of at most 8, so the ninth value is zero and its column in V spans
    // the null space.
    EXPECT_NEAR(found.S[8], 0, 1e-12);
    EXPECT_LT((A * found.V.col(8)).norm(), 1e-12);

    Decomposed(Matrix::Zero(4, 4));
}
