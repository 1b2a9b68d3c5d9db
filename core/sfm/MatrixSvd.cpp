/*
 * Computes singular value and QR decompositions of small matrices stored row by row. matrix_svd
 * chooses the way: it pads a wide matrix with zero rows to a square, sends a tall one through
 * matrix_svd_qr and the rest straight to matrix_svd_golub_kahan, then sorts the values together
 * with their columns. The core reduces the matrix to two diagonals by Householder reflections and
 * repeats shifted steps until the upper one has vanished. Where U and V are wanted, they take part
 * in the turns. The work is done on copies of the input.
 */
#include "core/sfm/MatrixSvd.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <memory>
#include <tuple>
#include <utility>

namespace sfm {

namespace {
/// Working memory that small matrices find on the stack.
class Scratch {
public:
    explicit Scratch(int size) {
        // Up to 135 doubles, as in a 15 × 9 matrix, fit on the stack. The zero fill below is
        // relied on: matrix_svd pads wide matrices with it.
        if (size_t(size) > fixed_.size()) heap_ = std::make_unique<double[]>(size_t(size));
        data_ = heap_ ? heap_.get() : fixed_.data();
        std::fill_n(data_, size, 0.0);
    }
    // data_ may point into the object itself, so a plain copy would point into its source.
    Scratch(const Scratch&) = delete;
    operator double*() { return data_; }

private:
    std::array<double, 15 * 9> fixed_;
    std::unique_ptr<double[]> heap_;
    double* data_;
};

void setIdentity(double* matrix, int size) {
    std::fill_n(matrix, size * size, 0.0);
    for (int i = 0; i < size; ++i) matrix[i * size + i] = 1;
}

void transpose(const double* from, int rows, int cols, double* to) {
    for (int i = 0; i < rows; ++i)
        for (int j = 0; j < cols; ++j) to[j * rows + i] = from[i * cols + j];
}

/// Turns two rows, or two entries of one row.
struct Rotation {
    double c = 1, s = 0;

    /// The one that brings (y, z) to (length, 0). The smallest z counts: left alone it would keep the steps of a
    /// decomposition from ending.
    static Rotation towards(double y, double z) {
        if (z == 0) return {};
        // Dividing by the larger of the two keeps |t| at 1 or less. For (3, 4), t is -0.75, s 0.8
        // and c -0.6, which gives (-5, 0): the length may come out negative.
        if (std::abs(z) > std::abs(y)) {
            const double t = -y / z, s = 1 / std::sqrt(1 + t * t);
            return {s * t, s};
        }
        const double t = -z / y, c = 1 / std::sqrt(1 + t * t);
        return {c, c * t};
    }
    void turn(double& a, double& b) const { std::tie(a, b) = std::pair(c * a - s * b, s * a + c * b); }
    void turnRows(double* a, double* b, int length) const {
        for (int i = 0; i < length; ++i) turn(a[i], b[i]);
    }
};

/// The reflection that brings a vector onto its first axis: x - beta · v · (v · x).
/// Reads the vector with a stride and leaves v, whose first entry is 1, in `v`. Returns beta, 0 for nothing to do.
double householder(const double* x, int stride, int size, double* v, double epsilon) {
    double sigma = 0;
    for (int i = 1; i < size; ++i) v[i] = x[i * stride], sigma += v[i] * v[i];
    if (sigma <= epsilon * epsilon) return 0;
    const double first = x[0], length = std::sqrt(first * first + sigma);
    // Both forms equal first - length; the fraction avoids subtracting nearly equal numbers when
    // first is positive. For (3, 4), sigma is 16, length 5 and v0 = -16 / 8 = -2, so v is (1, -2),
    // beta is 0.4 and the vector becomes (5, 0).
    const double v0 = first >= epsilon ? -sigma / (first + length) : first - length;
    for (int i = 1; i < size; ++i) v[i] /= v0;
    v[0] = 1;
    return 2 * v0 * v0 / (sigma + v0 * v0);
}

/// Reflects the columns of a block of `size` rows.
void reflectRows(double* block, int stride, int size, int cols, const double* v, double beta) {
    for (int j = 0; j < cols; ++j) {
        double along = 0;
        for (int i = 0; i < size; ++i) along += v[i] * block[i * stride + j];
        along *= beta;
        for (int i = 0; i < size; ++i) block[i * stride + j] -= along * v[i];
    }
}

/// Reflects the rows of a block of `size` columns.
void reflectColumns(double* block, int stride, int rows, int size, const double* v, double beta) {
    for (int i = 0; i < rows; ++i) {
        double* row = block + i * stride;
        double along = 0;
        for (int j = 0; j < size; ++j) along += v[j] * row[j];
        along *= beta;
        for (int j = 0; j < size; ++j) row[j] -= along * v[j];
    }
}

/// A = U · B · Vᵀ with B zero but for its diagonal and the entries right of it. B replaces A (rows × cols).
/// U and V are kept transposed, so that every turn works on whole rows; U may be null.
void matrix_bidiagonalize(double* B, int rows, int cols, double* Ut, double* Vt, double epsilon) {
    Scratch v(rows);
    if (Ut) setIdentity(Ut, rows);
    if (Vt) setIdentity(Vt, cols);
    for (int k = 0; k < cols; ++k) {
        if (const double beta = householder(B + k * cols + k, cols, rows - k, v, epsilon); beta != 0) {
            // Columns before k are already zero from row k down, so the block starts at column k.
            // Ut has no such zeros and is turned over its full width.
            reflectRows(B + k * cols + k, cols, rows - k, cols - k, v, beta);
            if (Ut) reflectRows(Ut + k * rows, rows, rows - k, rows, v, beta);
        }
        if (k + 2 >= cols) continue;
        if (const double beta = householder(B + k * cols + k + 1, 1, cols - k - 1, v, epsilon); beta != 0) {
            reflectColumns(B + k * cols + k + 1, cols, rows - k, cols - k - 1, v, beta);
            if (Vt) reflectRows(Vt + (k + 1) * cols, cols, cols - k - 1, cols, v, beta);
        }
    }
}

/// The matrix on its way to a diagonal one.
struct Bidiagonal {
    int size, rows;
    double *d, *f;      ///< the diagonal, and the entries right of it
    double *Ut, *Vt;    ///< or null
    double epsilon;

    void turnU(const Rotation& r, int i, int j) const { if (Ut) r.turnRows(Ut + i * rows, Ut + j * rows, rows); }
    void turnV(const Rotation& r, int i, int j) const { if (Vt) r.turnRows(Vt + i * size, Vt + j * size, size); }
};

/// Empties row k, whose diagonal entry is zero.
void svd_zero_diagonal_chase(const Bidiagonal& b, int k) {
    // Turns row k against the rows below it, which moves the stray entry one column to the right
    // at a time until it fades or leaves the matrix. With rest 3, d[i] 4 and f[i] 10, r is 5, the
    // turn is (0.8, 0.6), f[i] becomes 8 and rest -6.
    double rest = std::exchange(b.f[k], 0);
    for (int i = k + 1; i < b.size && std::abs(rest) > b.epsilon; ++i) {
        const double r = std::copysign(std::hypot(rest, b.d[i]), b.d[i]);
        const Rotation turn{b.d[i] / r, rest / r};
        b.d[i] = r;
        b.turnU(turn, k, i);
        if (i + 1 == b.size) return;
        rest = -turn.s * b.f[i];
        b.f[i] *= turn.c;
    }
}

/// One step with a shift on the rows `first` to `last`, after which the last entry right of the diagonal is smaller.
void svd_golub_kahan_step(const Bidiagonal& b, int first, int last) {
    double *d = b.d, *f = b.f;
    // The t values form the last 2 × 2 corner of BᵀB for these rows, and the shift is its
    // eigenvalue nearer to t22. Two rows with d = (2, 1) and f = 1 give 4, 2 and 2, eigenvalues
    // 0.76 and 5.24, and the shift 0.76.
    const double above = last - 1 > first ? f[last - 2] : 0;
    const double t11 = d[last - 1] * d[last - 1] + above * above, t12 = d[last - 1] * f[last - 1];
    const double t22 = d[last] * d[last] + f[last - 1] * f[last - 1];
    const double half = (t11 + t22) / 2, root = std::hypot(t12, (t11 - t22) / 2);
    const double shift = std::abs(t22 - (half - root)) < std::abs(t22 - (half + root)) ? half - root : half + root;
    // The first turn comes from the first column of BᵀB less the shift. It puts an entry below the
    // diagonal, which the loop chases down: the left turn clears it but fills z two columns to the
    // right of the diagonal, and the next right turn clears that.
    double y = d[first] * d[first] - shift, z = d[first] * f[first];
    for (int k = first; k < last; ++k) {
        const Rotation right = Rotation::towards(y, z);
        if (k > first) right.turn(f[k - 1], z);
        right.turn(d[k], f[k]);
        double below = 0;
        right.turn(below, d[k + 1]);
        b.turnV(right, k, k + 1);

        const Rotation left = Rotation::towards(d[k], below);
        left.turn(d[k], below);
        left.turn(f[k], d[k + 1]);
        b.turnU(left, k, k + 1);
        // f[last] is zero by the choice of the block, so no new entry arises there.
        if (k + 1 == last) break;
        z = 0;
        left.turn(z, f[k + 1]);
        y = f[k];
    }
}
}

void matrix_svd_golub_kahan(const double* A, int rows, int cols, double* U, double* S, double* V, double epsilon) {
    Scratch B(rows * cols), diagonal(2 * cols), Ut(U ? rows * rows : 0), Vt(V ? cols * cols : 0);
    std::copy_n(A, rows * cols, static_cast<double*>(B));
    const Bidiagonal b{cols, rows, diagonal, diagonal + cols, U ? static_cast<double*>(Ut) : nullptr, V ? static_cast<double*>(Vt) : nullptr, epsilon};
    matrix_bidiagonalize(B, rows, cols, b.Ut, b.Vt, epsilon);
    for (int k = 0; k < cols; ++k) b.d[k] = B[k * cols + k], b.f[k] = k + 1 < cols ? B[k * cols + k + 1] : 0;

    // The number of steps is capped, so the loop ends even if some entry doesn't vanish.
    for (int step = 0; step < rows * cols; ++step) {
        for (int k = 0; k < cols; ++k) {
            if (std::abs(b.d[k]) <= epsilon) b.d[k] = 0;
            if (std::abs(b.f[k]) <= epsilon) b.f[k] = 0;
        }
        for (int k = 0; k + 1 < cols; ++k)
            if (std::abs(b.f[k]) <= epsilon * std::abs(b.d[k] + b.d[k + 1])) b.f[k] = 0;
        // Picks the lowest block still joined by entries of f. With f = (0, 3, 2, 0, 0), last
        // becomes 3 and first 1; the rows below last are finished.
        int last = cols - 1;
        while (last > 0 && b.f[last - 1] == 0) --last;
        if (last == 0) break;
        int first = last;
        while (first > 0 && b.f[first - 1] != 0) --first;
        // Looking for exactly 0 works because tiny entries were set to 0 above.
        const double* zero = std::find(b.d + first, b.d + last, 0.0);
        if (zero != b.d + last) svd_zero_diagonal_chase(b, int(zero - b.d));
        else svd_golub_kahan_step(b, first, last);
    }

    for (int k = 0; k < cols; ++k) {
        if (b.d[k] >= epsilon) continue;
        // Turning the row of Ut along with the value keeps the product the same: -3 comes out as
        // 3.
        b.d[k] = -b.d[k];
        if (U) std::transform(b.Ut + k * rows, b.Ut + (k + 1) * rows, b.Ut + k * rows, std::negate<>());
    }
    // The first cols rows of Ut are enough: a 5 × 3 matrix gets a 5 × 3 U out of the 5 × 5 one.
    if (U) transpose(b.Ut, cols, rows, U);
    if (S) std::copy_n(b.d, cols, S);
    if (V) transpose(b.Vt, cols, cols, V);
}

void matrix_qr_givens(const double* A, int rows, int cols, double* Q, double* R) {
    std::copy_n(A, rows * cols, R);
    if (Q) setIdentity(Q, rows);
    for (int j = 0; j < cols; ++j)
        for (int i = rows - 1; i > j; --i) {
            // Going up from the bottom row, a turn touches rows i - 1 and i, so entries cleared
            // further down stay zero. Q takes the turn on its columns, which undoes the one on R
            // and keeps Q · R equal to A.
            const Rotation turn = Rotation::towards(R[(i - 1) * cols + j], R[i * cols + j]);
            turn.turnRows(R + (i - 1) * cols + j, R + i * cols + j, cols - j);
            for (int k = 0; Q && k < rows; ++k) turn.turn(Q[k * rows + i - 1], Q[k * rows + i]);
        }
}

void matrix_svd_qr(const double* A, int rows, int cols, double* U, double* S, double* V, double epsilon) {
    Scratch Q(U ? rows * rows : 0), R(rows * cols), UofR(U ? cols * cols : 0);
    matrix_qr_givens(A, rows, cols, U ? static_cast<double*>(Q) : nullptr, R);
    // Below the triangle R is zero, so its first cols rows stand for the whole, and the product
    // below needs just the first cols columns of Q.
    matrix_svd_golub_kahan(R, cols, cols, U ? static_cast<double*>(UofR) : nullptr, S, V, epsilon);
    for (int i = 0; U && i < rows; ++i)
        for (int j = 0; j < cols; ++j) {
            double sum = 0;
            for (int k = 0; k < cols; ++k) sum += Q[i * rows + k] * UofR[k * cols + j];
            U[i * cols + j] = sum;
        }
}

void matrix_svd(const double* A, int rows, int cols, double* U, double* S, double* V, double epsilon) {
    Scratch values(cols);
    if (rows < cols) {
        Scratch padded(cols * cols), all(U ? cols * cols : 0);
        std::copy_n(A, rows * cols, static_cast<double*>(padded));
        matrix_svd_golub_kahan(padded, cols, cols, U ? static_cast<double*>(all) : nullptr, values, V, epsilon);
        if (U) std::copy_n(static_cast<double*>(all), rows * cols, U);
    } else if (cols * 5 / 3 <= rows) {
        // The division is in whole numbers: 4 columns come here from 6 rows on, 9 columns from 15.
        matrix_svd_qr(A, rows, cols, U, values, V, epsilon);
    } else {
        matrix_svd_golub_kahan(A, rows, cols, U, values, V, epsilon);
    }
    for (int j = 0; j < cols; ++j) {
        const int largest = int(std::max_element(values + j, values + cols) - values);
        // Zeros stay at the end, so the last column of V belongs to a value of 0 when there is
        // one.
        if (!(values[largest] > 0)) break;
        if (largest == j) continue;
        std::swap(values[j], values[largest]);
        for (int i = 0; V && i < cols; ++i) std::swap(V[i * cols + j], V[i * cols + largest]);
        for (int i = 0; U && i < rows; ++i) std::swap(U[i * cols + j], U[i * cols + largest]);
    }
    if (S) std::copy_n(static_cast<double*>(values), cols, S);
}

}
