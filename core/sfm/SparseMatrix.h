#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace sfm::ba {

using DenseVector = std::vector<double>;

// All throw std::invalid_argument for vectors of different lengths.
DenseVector add(const DenseVector& a, const DenseVector& b);
DenseVector subtract(const DenseVector& a, const DenseVector& b);
double dot(const DenseVector& a, const DenseVector& b);
DenseVector scaled(const DenseVector& a, double factor);
void negate(DenseVector& a);

/// A matrix that keeps only the entries it was given, column by column, rows ascending. For small systems:
/// large ones are formed block by block (BlockSystem.h).
class SparseMatrix {
public:
    struct Triplet {
        uint64_t row, col;
        double value;
    };

    uint64_t rows = 0, cols = 0;        ///< no rows: there is no such matrix
    std::vector<double> values;
    std::vector<uint64_t> outer{0};     ///< where each column begins in `values`, and the end of the last
    std::vector<uint64_t> inner;        ///< the row of each value

    SparseMatrix() = default;
    SparseMatrix(uint64_t rows, uint64_t cols) : rows(rows), cols(cols), outer(cols + 1) {}

    /// Replaces all entries; `rows` and `cols` stay. Two triplets for one place become two entries.
    void set_from_triplets(const std::vector<Triplet>& triplets);
    void reserve(size_t entries);

    // These throw std::invalid_argument when the sizes don't fit.
    SparseMatrix transpose() const;
    SparseMatrix multiply(const SparseMatrix& other) const;
    SparseMatrix subtract(const SparseMatrix& other) const;
    DenseVector multiply_vector(const DenseVector& vector) const;

    /// The entries on the diagonal alone.
    SparseMatrix diagonal_matrix() const;
    void scale_diagonal(double factor);
};

}
