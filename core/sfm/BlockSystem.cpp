/*
 * Solves the damped normal equations of an adjustment by taking the points out first, which leaves
 * a much smaller system of the cameras alone. The constructor works out once which observations
 * belong to each camera and point and which cameras share points. Each solve then uses the
 * derivatives that the caller has filled in: it inverts the points' blocks, forms the cameras'
 * rows, finds the cameras' steps by conjugate gradients and derives the points' steps from them.
 * Parallel loops run over points or cameras, and each task writes only its own entries, so no
 * locks are needed. A solve overwrites mixed_ and rows_, so one object can't run two at a time.
 */
#include "core/sfm/BlockSystem.h"

#include "core/base/Parallel.h"
#include "core/base/TargetClones.h"
#include "core/sfm/ConjugateGradient.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numeric>

namespace sfm::ba {

namespace {
/// The observations of each camera or point, one behind the other.
void group(const std::vector<BlockSystem::Tie>& ties, int BlockSystem::Tie::*by, int count, std::vector<uint32_t>& starts, std::vector<uint32_t>& grouped) {
    // Counts go one place further on, so that their running sums become the starts. For
    // observations of cameras 0, 2, 0 out of 3, the counts 0 2 0 1 become the starts 0 2 2 3, and
    // `grouped` becomes 0 2 1. Camera 1 has an empty range.
    starts.assign(size_t(count) + 1, 0);
    for (const auto& tie : ties) ++starts[size_t(tie.*by) + 1];
    std::partial_sum(starts.begin(), starts.end(), starts.begin());
    grouped.resize(ties.size());
    // A copy moves on as the places fill, while `starts` must stay as it is for the readers.
    std::vector<uint32_t> next = starts;
    for (size_t i = 0; i < ties.size(); ++i) grouped[next[size_t(ties[i].*by)]++] = uint32_t(i);
}

/// What the points around one camera add to its row of the reduced system.
struct Neighbour {
    const double* mixed;   ///< 3 × size
    double* block;         ///< size × size, column by column
};

/// block -= Y · mixed for each neighbour, with Y of size × 3, column by column.
template <int size>
[[gnu::always_inline]] inline void subtractProducts(const double* Y, const Neighbour* neighbours, size_t count) {
    for (size_t n = 0; n < count; ++n) {
        const double* mixed = neighbours[n].mixed;
        double* block = neighbours[n].block;
        for (int col = 0; col < size; ++col) {
            // The three rows of `mixed` lie one behind the other, so these are one column's
            // entries for the point's x, y and z. The inner loop then runs along neighbouring
            // memory.
            const double a = mixed[col], b = mixed[size + col], c = mixed[2 * size + col];
            for (int row = 0; row < size; ++row) block[col * size + row] -= Y[row] * a + Y[size + row] * b + Y[2 * size + row] * c;
        }
    }
}

// The template is inlined here so that its loops are compiled for each target of this function,
// with the block size known.
[[TARGET_CLONES("arch=x86-64-v3")]]
void subtractProducts6(const double* Y, const Neighbour* neighbours, size_t count) { subtractProducts<6>(Y, neighbours, count); }
[[TARGET_CLONES("arch=x86-64-v3")]]
void subtractProducts9(const double* Y, const Neighbour* neighbours, size_t count) { subtractProducts<9>(Y, neighbours, count); }

template <int size>
[[gnu::always_inline]] inline void multiplyRow(const double* blocks, const int* neighbours, size_t count, const double* x, double* out) {
    // Summing in a local array spares the compiler the doubt whether a write to `out` changes
    // `blocks` or `x`.
    double sums[size] = {};
    for (size_t n = 0; n < count; ++n) {
        const double *block = blocks + n * size * size, *part = x + neighbours[n] * size;
        for (int col = 0; col < size; ++col)
            for (int row = 0; row < size; ++row) sums[row] += block[col * size + row] * part[col];
    }
    std::copy_n(sums, size, out);
}

[[TARGET_CLONES("arch=x86-64-v3")]]
void multiplyRow6(const double* blocks, const int* neighbours, size_t count, const double* x, double* out) { multiplyRow<6>(blocks, neighbours, count, x, out); }
[[TARGET_CLONES("arch=x86-64-v3")]]
void multiplyRow9(const double* blocks, const int* neighbours, size_t count, const double* x, double* out) { multiplyRow<9>(blocks, neighbours, count, x, out); }
}

/// The cameras' system once the points are out of it.
class BlockSystem::Reduced final : public ConjugateGradient<double>::Functor {
public:
    // Holds a reference only, so the system must outlive it and its rows must not change during
    // the iterations.
    explicit Reduced(const BlockSystem& system) : system_(system) {}
    size_t input_size() const override { return system_.rows_.size() * size_t(system_.block_); }
    size_t output_size() const override { return input_size(); }
    DenseVector multiply(const DenseVector& x) const override {
        DenseVector result(input_size());
        const auto multiplyOne = system_.block_ == 6 ? multiplyRow6 : multiplyRow9;
        // Each row holds its blocks on both sides of the diagonal, so one task yields a camera's
        // whole result and none adds to another's.
        parallelFor(system_.rows_.size(), [&](size_t c) {
            multiplyOne(system_.rows_[c].data(), system_.neighbours_[c].data(), system_.neighbours_[c].size(), x.data(), &result[c * size_t(system_.block_)]);
        }, 16);
        return result;
    }

private:
    const BlockSystem& system_;
};

namespace {
/// A matrix of blocks on its diagonal.
class Blocks final : public ConjugateGradient<double>::Functor {
public:
    Blocks(const std::vector<double>& blocks, size_t size) : blocks_(blocks), size_(size) {}
    size_t input_size() const override { return blocks_.size() / size_; }
    size_t output_size() const override { return input_size(); }
    DenseVector multiply(const DenseVector& x) const override {
        DenseVector result(x.size());
        // Entry i belongs to the block that starts at `first`. With size 6, entry 8 is row 2 of
        // block 1: its matrix values start at 48 and meet x from 6 on.
        for (size_t i = 0; i < x.size(); ++i)
            for (size_t s = 0, first = i - i % size_; s < size_; ++s) result[i] += blocks_[i * size_ + s] * x[first + s];
        return result;
    }

private:
    const std::vector<double>& blocks_;
    size_t size_;
};
}

BlockSystem::BlockSystem(int num_cameras, int num_points, std::vector<Tie> observations, int camera_block_size)
    : block_(camera_block_size), ties_(std::move(observations)), neighbours_(size_t(num_cameras)), rows_(size_t(num_cameras)) {
    // Only these two sizes have compiled kernels; elsewhere, whatever isn't 6 is treated as 9. The
    // indices in the observations must lie below the two counts, as they are used unchecked.
    assert(block_ == 6 || block_ == 9);
    group(ties_, &Tie::point, num_points, point_starts_, point_ties_);
    group(ties_, &Tie::camera, num_cameras, camera_starts_, camera_ties_);
    // solve walks each point's observations back from the highest camera and stops at the first
    // one below its own, which needs this order.
    for (size_t p = 0; p < size_t(num_points); ++p)
        std::stable_sort(point_ties_.begin() + point_starts_[p], point_ties_.begin() + point_starts_[p + 1],
                         [&](uint32_t a, uint32_t b) { return ties_[a].camera < ties_[b].camera; });
    parallelFor(neighbours_.size(), [&](size_t c) {
        std::vector<uint8_t> near(neighbours_.size());
        // A camera without observations still gets its own block, which solve looks up for each
        // camera.
        near[c] = 1;
        for (uint32_t i = camera_starts_[c]; i < camera_starts_[c + 1]; ++i) {
            const size_t point = size_t(ties_[camera_ties_[i]].point);
            for (uint32_t k = point_starts_[point]; k < point_starts_[point + 1]; ++k) near[size_t(ties_[point_ties_[k]].camera)] = 1;
        }
        // Going through the flags in order leaves the neighbours sorted, which the mirroring and
        // its binary search in solve rely on. If cameras 0 and 2 share a point and camera 1 shares
        // none, the lists are 0 2, then 1, then 0 2.
        for (size_t k = 0; k < near.size(); ++k)
            if (near[k]) neighbours_[c].push_back(int(k));
        rows_[c].resize(neighbours_[c].size() * size_t(block_ * block_));
    });
    by_camera_.resize(ties_.size() * 2 * size_t(block_));
    by_point_.resize(ties_.size() * 6);
    mixed_.resize(ties_.size() * 3 * size_t(block_));
}

LinearSolver::Status BlockSystem::solve(const LinearSolver::Options& options, const DenseVector& F, DenseVector* delta) {
    const size_t size = size_t(block_), cameras = rows_.size(), points = point_starts_.size() - 1;
    // Scales each diagonal entry: a radius of 100 gives 1.01. A smaller radius damps more and
    // shortens the step.
    const double damping = 1 + 1 / options.trust_region_radius;

    // The points' own blocks, inverted at once; what ties each to its cameras.
    SparseMatrix inverses(points * 3, points * 3);
    inverses.values.resize(points * 9);
    DenseVector pointDiagonal(points * 3), w(points * 3);
    parallelFor(points, [&](size_t p) {
        double* C = &inverses.values[p * 9];
        for (uint32_t k = point_starts_[p]; k < point_starts_[p + 1]; ++k) {
            const size_t i = point_ties_[k];
            const double *Jp = by_point(i), *Jc = by_camera(i), *f = &F[i * 2];
            for (int a = 0; a < 3; ++a) {
                // Adds up the point's block of JᵀJ; w below is its part of -Jᵀf, so the resulting
                // steps are to be added to the parameters.
                for (int b = 0; b < 3; ++b) C[a * 3 + b] += Jp[a] * Jp[b] + Jp[3 + a] * Jp[3 + b];
                w[p * 3 + size_t(a)] -= Jp[a] * f[0] + Jp[3 + a] * f[1];
                for (size_t c = 0; c < size; ++c) mixed_[(i * 3 + size_t(a)) * size + c] = Jp[a] * Jc[c] + Jp[3 + a] * Jc[size + c];
            }
        }
        // The diagonal is kept as it was before damping, because the predicted decrease at the end
        // needs it. Entries 0, 4 and 8 are the diagonal of a 3 × 3 block.
        for (size_t a = 0; a < 3; ++a) pointDiagonal[p * 3 + a] = C[a * 4], C[a * 4] *= damping;
    }, 256);
    invert_3x3_blocks(inverses);

    // Each camera forms its own row: its block, less what its points take away.
    DenseVector cameraDiagonal(cameras * size), v(cameras * size), b(cameras * size);
    std::vector<double> preconditioner(cameras * size * size);
    parallelFor(cameras, [&](size_t c) {
        std::vector<double>& row = rows_[c];
        // The rows keep their memory between solves, and the sums below would otherwise add to the
        // last result.
        std::fill(row.begin(), row.end(), 0);
        // Finds a camera's block in this row without a search. Cameras that aren't neighbours stay
        // null, but none of them shares a point with this one, so they are never asked for.
        std::vector<double*> blockOf(cameras);
        for (size_t n = 0; n < neighbours_[c].size(); ++n) blockOf[size_t(neighbours_[c][n])] = &row[n * size * size];
        double* own = blockOf[c];
        std::vector<double> B(size * size), Y(size * 3);
        std::vector<Neighbour> others;
        for (uint32_t k = camera_starts_[c]; k < camera_starts_[c + 1]; ++k) {
            const size_t i = camera_ties_[k], p = size_t(ties_[i].point);
            const double *Jc = by_camera(i), *f = &F[i * 2], *inverse = &inverses.values[p * 9], *E = &mixed_[i * 3 * size];
            for (size_t r = 0; r < size; ++r) {
                for (size_t s = 0; s < size; ++s) B[r * size + s] += Jc[r] * Jc[s] + Jc[size + r] * Jc[size + s];
                v[c * size + r] -= Jc[r] * f[0] + Jc[size + r] * f[1];
                for (size_t a = 0; a < 3; ++a) {
                    // Y is the transposed mixed block times the point's inverse. It takes the
                    // point out of both sides: out of b here, and out of the blocks by
                    // subtractProducts.
                    Y[a * size + r] = E[r] * inverse[a] + E[size + r] * inverse[3 + a] + E[2 * size + r] * inverse[6 + a];
                    b[c * size + r] -= Y[a * size + r] * w[p * 3 + a];
                }
            }
            others.clear();
            // Forms only the blocks from the diagonal on. For a point seen by cameras 1, 4 and 7,
            // camera 4 takes 7 and 4 and stops at 1; that block is mirrored later.
            for (uint32_t n = point_starts_[p + 1]; n > point_starts_[p] && ties_[point_ties_[n - 1]].camera >= int(c); --n) {
                const size_t other = point_ties_[n - 1];
                others.push_back({&mixed_[other * 3 * size], blockOf[size_t(ties_[other].camera)]});
            }
            (size == 6 ? subtractProducts6 : subtractProducts9)(Y.data(), others.data(), others.size());
        }
        for (size_t r = 0; r < size; ++r) {
            cameraDiagonal[c * size + r] = B[r * size + r];
            B[r * size + r] *= damping;
            b[c * size + r] += v[c * size + r];
        }
        // The damped block must be added before the next line turns B into its inverse. That
        // inverse, of the camera's block without the points' share, serves as the preconditioner.
        for (size_t i = 0; i < size * size; ++i) own[i] += B[i];
        cholesky_invert(B.data(), int(size));
        // An inversion that fails with NaN or infinity would spread through every iteration, so
        // such values become zero.
        for (size_t i = 0; i < size * size; ++i) preconditioner[c * size * size + i] = std::isfinite(B[i]) ? B[i] : 0;
    });
    // The other half mirrors the first.
    parallelFor(cameras, [&](size_t c) {
        for (size_t n = 0; n < neighbours_[c].size() && neighbours_[c][n] < int(c); ++n) {
            const size_t k = size_t(neighbours_[c][n]);
            const size_t place = size_t(std::lower_bound(neighbours_[k].begin(), neighbours_[k].end(), int(c)) - neighbours_[k].begin());
            for (size_t r = 0; r < size; ++r)
                for (size_t s = 0; s < size; ++s) rows_[c][(n * size + r) * size + s] = rows_[k][(place * size + s) * size + r];
        }
    });

    const Reduced reduced(*this);
    const Blocks approximateInverse(preconditioner, size);
    DenseVector x;
    const auto solved = ConjugateGradient<double>({options.max_cg_iterations, 1e-20}).solve(reduced, b, &x, &approximateInverse);

    delta->resize((cameras * size) + points * 3);
    std::copy(x.begin(), x.end(), delta->begin());
    DenseVector decrease(points);
    parallelFor(points, [&](size_t p) {
        // With the cameras' steps known, each point stands alone: its step is its inverse times
        // what remains of w after its cameras' share.
        double rest[3] = {w[p * 3], w[p * 3 + 1], w[p * 3 + 2]};
        for (uint32_t k = point_starts_[p]; k < point_starts_[p + 1]; ++k) {
            const size_t i = point_ties_[k];
            const double *E = &mixed_[i * 3 * size], *step = &x[size_t(ties_[i].camera) * size];
            for (size_t a = 0; a < 3; ++a)
                for (size_t c = 0; c < size; ++c) rest[a] -= E[a * size + c] * step[c];
        }
        for (size_t a = 0; a < 3; ++a) {
            const double* inverse = &inverses.values[p * 9 + a * 3];
            const double y = (*delta)[cameras * size + p * 3 + a] = inverse[0] * rest[0] + inverse[1] * rest[1] + inverse[2] * rest[2];
            // Adds the point's share of the drop in the sum of squared errors that the linear
            // model predicts: step · (diagonal · step / radius + w). Each point has its own entry,
            // and adding them in order afterwards makes the total independent of the threads.
            decrease[p] += y * (pointDiagonal[p * 3 + a] * y / options.trust_region_radius + w[p * 3 + a]);
        }
    }, 256);
    double predicted = std::accumulate(decrease.begin(), decrease.end(), 0.0);
    // The cameras' share takes v, not b, since b has already lost the points' part, which is
    // counted above.
    for (size_t i = 0; i < x.size(); ++i) predicted += x[i] * (cameraDiagonal[i] * x[i] / options.trust_region_radius + v[i]);
    return {predicted, solved.num_iterations, true};
}

}
