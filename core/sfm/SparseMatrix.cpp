#include "core/sfm/SparseMatrix.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <stdexcept>

namespace sfm::ba {

namespace {
void requireEqual(size_t a, size_t b, const char* message) {
    if (a != b) throw std::invalid_argument(message);
}
constexpr const char* vectorsDiffer = "Incompatible vector dimensions";
constexpr const char* matricesDiffer = "Incompatible matrix dimensions";

/// Counts become the places where each begins.
void startsFromCounts(std::vector<uint64_t>& counts) { std::exclusive_scan(counts.begin(), counts.end(), counts.begin(), uint64_t(0)); }
}

DenseVector add(const DenseVector& a, const DenseVector& b) {
    requireEqual(a.size(), b.size(), vectorsDiffer);
    DenseVector sum(a.size());
    std::transform(a.begin(), a.end(), b.begin(), sum.begin(), std::plus<>());
    return sum;
}

DenseVector subtract(const DenseVector& a, const DenseVector& b) {
    requireEqual(a.size(), b.size(), vectorsDiffer);
    DenseVector difference(a.size());
    std::transform(a.begin(), a.end(), b.begin(), difference.begin(), std::minus<>());
    return difference;
}

double dot(const DenseVector& a, const DenseVector& b) {
    requireEqual(a.size(), b.size(), vectorsDiffer);
    return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
}

DenseVector scaled(const DenseVector& a, double factor) {
    DenseVector result = a;
    for (double& value : result) value *= factor;
    return result;
}

void negate(DenseVector& a) {
    for (double& value : a) value = -value;
}

void SparseMatrix::set_from_triplets(const std::vector<Triplet>& triplets) {
    SparseMatrix turned(cols, rows);
    for (const Triplet& triplet : triplets) ++turned.outer[triplet.row];
    startsFromCounts(turned.outer);
    turned.values.resize(triplets.size()), turned.inner.resize(triplets.size());
    std::vector<uint64_t> next = turned.outer;
    for (const Triplet& triplet : triplets) {
        const uint64_t at = next[triplet.row]++;
        turned.values[at] = triplet.value, turned.inner[at] = triplet.col;
    }
    *this = turned.transpose();   // which sorts the rows of each column
}

void SparseMatrix::reserve(size_t entries) {
    values.reserve(entries);
    inner.reserve(entries);
}

SparseMatrix SparseMatrix::transpose() const {
    SparseMatrix turned(cols, rows);
    for (const uint64_t row : inner) ++turned.outer[row];
    startsFromCounts(turned.outer);
    turned.values.resize(values.size()), turned.inner.resize(values.size());
    std::vector<uint64_t> next = turned.outer;
    for (uint64_t col = 0; col < cols; ++col)
        for (uint64_t i = outer[col]; i < outer[col + 1]; ++i) {
            const uint64_t at = next[inner[i]]++;
            turned.values[at] = values[i], turned.inner[at] = col;
        }
    return turned;
}

SparseMatrix SparseMatrix::multiply(const SparseMatrix& other) const {
    requireEqual(cols, other.rows, matricesDiffer);
    SparseMatrix product(rows, other.cols);
    product.reserve(values.size() + other.values.size());
    std::vector<double> sums(rows);
    std::vector<uint64_t> touched((rows + 63) / 64);
    for (uint64_t col = 0; col < other.cols; ++col) {
        for (uint64_t i = other.outer[col]; i < other.outer[col + 1]; ++i)
            for (uint64_t k = other.inner[i], j = outer[k]; j < outer[k + 1]; ++j) {
                sums[inner[j]] += values[j] * other.values[i];
                touched[inner[j] / 64] |= uint64_t(1) << inner[j] % 64;
            }
        for (size_t word = 0; word < touched.size(); ++word)
            for (; touched[word]; touched[word] &= touched[word] - 1) {
                const uint64_t row = word * 64 + uint64_t(std::countr_zero(touched[word]));
                product.inner.push_back(row), product.values.push_back(sums[row]);
                sums[row] = 0;
            }
        product.outer[col + 1] = product.values.size();
    }
    return product;
}

SparseMatrix SparseMatrix::subtract(const SparseMatrix& other) const {
    requireEqual(rows, other.rows, matricesDiffer);
    requireEqual(cols, other.cols, matricesDiffer);
    SparseMatrix difference(rows, cols);
    difference.reserve(values.size() + other.values.size());
    for (uint64_t col = 0; col < cols; ++col) {
        uint64_t i = outer[col], j = other.outer[col];
        const uint64_t iEnd = outer[col + 1], jEnd = other.outer[col + 1];
        while (i < iEnd || j < jEnd) {
            const uint64_t row = std::min(i < iEnd ? inner[i] : ~uint64_t(0), j < jEnd ? other.inner[j] : ~uint64_t(0));
            double value = 0;
            if (i < iEnd && inner[i] == row) value += values[i++];
            if (j < jEnd && other.inner[j] == row) value -= other.values[j++];
            difference.inner.push_back(row), difference.values.push_back(value);
        }
        difference.outer[col + 1] = difference.values.size();
    }
    return difference;
}

DenseVector SparseMatrix::multiply_vector(const DenseVector& vector) const {
    requireEqual(vector.size(), cols, "Incompatible dimensions");
    DenseVector result(rows);
    for (uint64_t col = 0; col < cols; ++col)
        for (uint64_t i = outer[col]; i < outer[col + 1]; ++i) result[inner[i]] += values[i] * vector[col];
    return result;
}

SparseMatrix SparseMatrix::diagonal_matrix() const {
    const uint64_t size = std::min(rows, cols);
    SparseMatrix diagonal(size, size);
    for (uint64_t col = 0; col < size; ++col) {
        for (uint64_t i = outer[col]; i < outer[col + 1] && inner[i] <= col; ++i)
            if (inner[i] == col) diagonal.inner.push_back(col), diagonal.values.push_back(values[i]);
        diagonal.outer[col + 1] = diagonal.values.size();
    }
    return diagonal;
}

void SparseMatrix::scale_diagonal(double factor) {
    for (uint64_t col = 0; col < cols; ++col) {
        const auto begin = inner.begin() + long(outer[col]), end = inner.begin() + long(outer[col + 1]);
        const auto at = std::lower_bound(begin, end, col);
        if (at != end && *at == col) values[size_t(at - inner.begin())] *= factor;
    }
}

}
