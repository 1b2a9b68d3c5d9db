/*
 * Computes one damped least-squares step, as in Levenberg-Marquardt, from the errors and their
 * derivatives. With both cameras and points present, the points are eliminated, the smaller camera
 * system is solved by conjugate gradients, and the points follow from its result. With only one
 * kind, its normal equations are solved directly: by conjugate gradients for cameras, by inverting
 * blocks for points. Each way also predicts the fall of the squared errors, for which the diagonal
 * must be saved before it is damped.
 */
#include "core/sfm/LinearSolver.h"

#include "core/base/Log.h"
#include "core/sfm/ConjugateGradient.h"

#include <algorithm>
#include <cmath>

namespace sfm::ba {

namespace {
// The inversions address the values as consecutive runs of block_size², so zeros inside a block
// must be stored too. Two cameras of 9 parameters make 18 rows and need 162 values.
void requireBlocks(const SparseMatrix& matrix, size_t block_size) {
    if (matrix.rows != matrix.cols) throw std::invalid_argument("Block matrix must be square");
    if (matrix.values.size() != block_size * matrix.rows) throw std::invalid_argument("Invalid number of non-zeros");
}

/// An approximate inverse of the cameras' system.
SparseMatrix invertedBlocks(SparseMatrix blocks, int block_size) {
    requireBlocks(blocks, size_t(block_size));
    for (size_t i = 0; i < blocks.values.size(); i += size_t(block_size * block_size)) cholesky_invert(&blocks.values[i], block_size);
    // A block without inverse comes back with infinities or NaN, which would spread through the
    // whole iteration.
    for (double& value : blocks.values)
        if (!std::isfinite(value)) value = 0;
    return blocks;
}

LinearSolver::Status failed(int iterations) {
    logLine("BA: CG failed (invalid input)");
    return {0, iterations, false};
}

/// How far the squared errors fall by a step, of which `diagonal` and `gradient` tell the linear model.
double predictedDecrease(const DenseVector& step, const SparseMatrix& diagonal, const DenseVector& gradient, double radius) {
    // Follows from (H + D / radius) · step = gradient, so H itself isn't needed. For one parameter
    // with derivative 2, error 3 and radius 1, D is 4, the gradient -6 and the step -0.75. The
    // result is 6.75, which is 9 - 1.5².
    return dot(step, add(scaled(diagonal.multiply_vector(step), 1 / radius), gradient));
}
}

LinearSolver::Status LinearSolver::solve(const SparseMatrix& Jc, const SparseMatrix& Jp, const DenseVector& F, DenseVector* delta) const {
    if (Jc.rows && Jp.rows) return solve_schur(Jc, Jp, F, delta);
    if (Jc.rows) return solve_single(Jc, F, delta, 0);
    if (Jp.rows) return solve_single(Jp, F, delta, 3);
    throw std::invalid_argument("No Jacobian given");
}

LinearSolver::Status LinearSolver::solve_schur(const SparseMatrix& Jc, const SparseMatrix& Jp, const DenseVector& F, DenseVector* delta) const {
    // A radius of 1 doubles the diagonal; a larger one damps less and allows longer steps.
    const double damping = 1 + 1 / options_.trust_region_radius;
    const SparseMatrix JcT = Jc.transpose(), JpT = Jp.transpose();
    SparseMatrix B = block_normal_matrix(Jc, options_.camera_block_size), C = block_normal_matrix(Jp, 3);
    const SparseMatrix E = JcT.multiply(Jp), ET = E.transpose();
    DenseVector v = JcT.multiply_vector(F), w = JpT.multiply_vector(F);
    negate(v), negate(w);
    // Copies of the undamped diagonals for predictedDecrease, so they must be taken before the
    // scaling.
    const SparseMatrix Db = B.diagonal_matrix(), Dc = C.diagonal_matrix();
    B.scale_diagonal(damping), C.scale_diagonal(damping);
    // From here on C holds its own inverse, which the elimination and the points' solution below
    // both use.
    invert_3x3_blocks(C);

    // The points depend on the cameras alone, so the cameras' system is solved first.
    const SparseMatrix S = B.subtract(E.multiply(C).multiply(ET));
    const DenseVector b = subtract(v, E.multiply_vector(C.multiply_vector(w)));
    // The damped camera blocks stand in for S as preconditioner: they leave out the coupling
    // through the points but are cheap to invert.
    const SparseMatrix P = invertedBlocks(B, options_.camera_block_size);
    using Solver = ConjugateGradient<double>;
    const CGBasicMatrixFunctor<double> applyS(S), applyP(P);
    DenseVector x;
    const auto solved = Solver({options_.max_cg_iterations, 1e-20}).solve(applyS, b, &x, &applyP);
    // Only invalid input counts as failure, and `delta` is then untouched. After any other outcome
    // x is used as far as the iteration got.
    if (solved.info == Solver::InvalidInput) return failed(solved.num_iterations);
    // Puts the cameras' step back into the points' equations: y = C⁻¹ · (w - Eᵀ · x). `delta` then
    // holds cameras first, points after them.
    const DenseVector y = C.multiply_vector(subtract(w, ET.multiply_vector(x)));

    *delta = x;
    delta->insert(delta->end(), y.begin(), y.end());
    return {predictedDecrease(x, Db, v, options_.trust_region_radius) + predictedDecrease(y, Dc, w, options_.trust_region_radius), solved.num_iterations, true};
}

// `block_size` 3 means points, whose blocks are independent and can be inverted exactly without
// iterating; 0 means cameras, solved iteratively with the inverse diagonal as preconditioner.
LinearSolver::Status LinearSolver::solve_single(const SparseMatrix& J, const DenseVector& F, DenseVector* delta, int block_size) const {
    if (block_size != 0 && block_size != 3) throw std::invalid_argument("Unsupported block_size in linear solver");
    const SparseMatrix JT = J.transpose();
    SparseMatrix H = JT.multiply(J);
    const SparseMatrix D = H.diagonal_matrix();
    DenseVector g = JT.multiply_vector(F);
    negate(g);
    H.scale_diagonal(1 + 1 / options_.trust_region_radius);
    Status status{0, 0, true};
    if (block_size == 3) {
        invert_3x3_blocks(H);
        *delta = H.multiply_vector(g);
    } else {
        SparseMatrix P = H.diagonal_matrix();
        for (double& value : P.values) value = 1 / value;
        using Solver = ConjugateGradient<double>;
        const CGBasicMatrixFunctor<double> applyH(H), applyP(P);
        const auto solved = Solver({options_.max_cg_iterations, 1e-20}).solve(applyH, g, delta, &applyP);
        if (solved.info == Solver::InvalidInput) return failed(solved.num_iterations);
        status.cg_iterations = solved.num_iterations;
    }
    status.predicted_error_decrease = predictedDecrease(*delta, D, g, options_.trust_region_radius);
    return status;
}

SparseMatrix block_normal_matrix(const SparseMatrix& J, int block_size) {
    const size_t size = size_t(block_size);
    std::vector<SparseMatrix::Triplet> triplets;
    triplets.reserve(J.cols * size);
    // The stored values of a column without their row numbers. Products of two columns are
    // therefore right only where both have entries in the same rows.
    auto column = [&](size_t col) { return DenseVector(J.values.begin() + long(J.outer[col]), J.values.begin() + long(J.outer[col + 1])); };
    for (size_t first = 0; first + size <= J.cols; first += size)
        for (size_t a = first; a < first + size; ++a) {
            const DenseVector values = column(a);
            triplets.push_back({a, a, dot(values, values)});
            // The blocks are symmetric, so each product is computed once and stored twice: 9
            // columns need 36 products for 72 entries. Zeros are added as well, to give full
            // blocks.
            for (size_t b = a + 1; b < first + size; ++b) {
                const double product = dot(values, column(b));
                triplets.push_back({b, a, product});
                triplets.push_back({a, b, product});
            }
        }
    SparseMatrix blocks(J.cols, J.cols);
    blocks.set_from_triplets(triplets);
    return blocks;
}

void invert_3x3_blocks(SparseMatrix& matrix) {
    requireBlocks(matrix, 3);
    for (size_t i = 0; i < matrix.values.size(); i += 9) {
        double* m = &matrix.values[i];
        const double det = m[0] * m[4] * m[8] + m[1] * m[5] * m[6] + m[2] * m[3] * m[7] - m[4] * m[2] * m[6] - m[1] * m[3] * m[8] - m[0] * m[5] * m[7];
        if (std::abs(det) <= 2.2250738585072013e-250) continue;
        // Computed apart because each entry needs the old values of m. Storage by rows or by
        // columns makes no difference, as the inverse of a transpose is the transpose of the
        // inverse.
        const double adjugate[] = {m[4] * m[8] - m[5] * m[7], m[2] * m[7] - m[1] * m[8], m[1] * m[5] - m[2] * m[4],
                                   m[5] * m[6] - m[3] * m[8], m[0] * m[8] - m[2] * m[6], m[2] * m[3] - m[0] * m[5],
                                   m[3] * m[7] - m[4] * m[6], m[1] * m[6] - m[0] * m[7], m[0] * m[4] - m[1] * m[3]};
        for (int k = 0; k < 9; ++k) m[k] = adjugate[k] / det;
    }
}

// Factors the matrix into L · Lᵀ, reading only its lower half, then inverts L to M and forms Mᵀ ·
// M. A single value of 4 gives L = 2, M = 0.5 and 0.25.
void cholesky_invert(double* matrix, int size) {
    std::vector<double> L(size_t(size * size)), M(size_t(size * size));
    for (int i = 0; i < size; ++i)
        for (int j = 0; j <= i; ++j) {
            double rest = matrix[i * size + j];
            for (int k = 0; k < j; ++k) rest -= L[size_t(i * size + k)] * L[size_t(j * size + k)];
            // A pivot that isn't positive becomes 0, and dividing by it later makes the result
            // non-finite, which invertedBlocks looks for.
            L[size_t(i * size + j)] = i == j ? std::sqrt(std::max(rest, 0.0)) : rest / L[size_t(j * size + j)];
        }
    invert_lower_triangular(L.data(), size, M.data());
    for (int i = 0; i < size; ++i)
        for (int j = 0; j < size; ++j) {
            double sum = 0;
            // M is zero above its diagonal, so terms before the larger of i and j add nothing.
            for (int k = std::max(i, j); k < size; ++k) sum += M[size_t(k * size + i)] * M[size_t(k * size + j)];
            matrix[i * size + j] = sum;
        }
}

void invert_lower_triangular(const double* L, int size, double* inverse) {
    if (inverse == L) throw std::invalid_argument("In-place inversion not possible");
    std::fill_n(inverse, size * size, 0.0);
    for (int i = 0; i < size; ++i) {
        for (int j = 0; j < i; ++j) {
            double sum = 0;
            // Uses the rows of the inverse already finished, so rows must go from top to bottom.
            // For rows (2, 0) and (1, 4) the sum is 1 · 0.5, and the entry becomes -0.5 / 4 =
            // -0.125.
            for (int k = j; k < i; ++k) sum += L[i * size + k] * inverse[k * size + j];
            inverse[i * size + j] = -sum / L[i * size + i];
        }
        inverse[i * size + i] = 1 / L[i * size + i];
    }
}

}
