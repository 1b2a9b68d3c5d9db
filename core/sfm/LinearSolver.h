#pragma once

#include "core/sfm/SparseMatrix.h"

namespace sfm::ba {

/// Finds the step of one round of the adjustment, and how far the errors should fall by it.
class LinearSolver {
public:
    struct Options {
        double trust_region_radius = 1;
        int max_cg_iterations = 1000;
        int camera_block_size = 9;     ///< parameters a camera
    };
    struct Status {
        double predicted_error_decrease = 0;
        int cg_iterations = 0;
        bool success = false;
    };

    explicit LinearSolver(const Options& options) : options_(options) {}

    /// `F` holds the errors, `Jc` and `Jp` their derivatives by the cameras and by the points. One of them may be
    /// missing (no rows): those parameters then stay. Throws std::invalid_argument when both are.
    Status solve(const SparseMatrix& Jc, const SparseMatrix& Jp, const DenseVector& F, DenseVector* delta) const;

private:
    Status solve_schur(const SparseMatrix& Jc, const SparseMatrix& Jp, const DenseVector& F, DenseVector* delta) const;
    Status solve_single(const SparseMatrix& J, const DenseVector& F, DenseVector* delta, int block_size) const;

    Options options_;
};

/// The blocks of `block_size` on the diagonal of Jᵀ · J, for a J in which the columns of a block have the same rows.
SparseMatrix block_normal_matrix(const SparseMatrix& J, int block_size);

/// Inverts a matrix of 3 × 3 blocks on its diagonal. A block without inverse stays as it is.
void invert_3x3_blocks(SparseMatrix& matrix);

/// Inverts a symmetric positive matrix of size × size in place. Where it has no inverse the result isn't finite.
void cholesky_invert(double* matrix, int size);
/// `inverse` must be another place than `L`.
void invert_lower_triangular(const double* L, int size, double* inverse);

}
