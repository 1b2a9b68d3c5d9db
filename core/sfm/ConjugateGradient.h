#pragma once

#include "core/sfm/SparseMatrix.h"

#include <algorithm>
#include <stdexcept>
#include <vector>

namespace sfm::ba {

/// Solves A · x = b for a symmetric A that need only be applied, never written out.
template <class T>
class ConjugateGradient {
public:
    using Vector = std::vector<T>;

    struct Options {
        int max_iterations = 100;
        T tolerance = T(1e-20);      ///< of the squared length of what is left of b
    };
    enum Info { Converged, MaxIterations, InvalidInput };
    struct Status {
        int num_iterations = 0;
        Info info = Converged;
    };

    class Functor {
    public:
        virtual Vector multiply(const Vector& vector) const = 0;
        virtual size_t input_size() const = 0;
        virtual size_t output_size() const = 0;

    protected:
        ~Functor() = default;
    };

    explicit ConjugateGradient(const Options& options) : options_(options) {}

    /// Begins at x = 0. `P`, an approximate inverse of A, may be null.
    Status solve(const Functor& A, const Vector& b, Vector* x, const Functor* P = nullptr) const {
        if (!x) throw std::invalid_argument("RHS must not be null");
        if (A.output_size() != b.size()) return {0, InvalidInput};
        x->assign(A.input_size(), T(0));
        if (dot(b, b) == 0) return {};
        Vector r = b, z = P ? P->multiply(r) : r, d = z;
        T e = dot(r, z);
        for (int iteration = 0; iteration < options_.max_iterations; ++iteration) {
            const Vector q = A.multiply(d);
            const T alpha = e / dot(d, q);
            for (size_t i = 0; i < d.size(); ++i) (*x)[i] += alpha * d[i], r[i] -= alpha * q[i];
            if (dot(r, r) < options_.tolerance) return {iteration, Converged};
            z = P ? P->multiply(r) : r;
            const T next = dot(r, z), beta = next / e;
            for (size_t i = 0; i < d.size(); ++i) d[i] = z[i] + beta * d[i];
            e = next;
        }
        return {std::max(options_.max_iterations, 0), MaxIterations};
    }

private:
    Options options_;
};

/// A matrix that someone else holds.
template <class T>
class CGBasicMatrixFunctor final : public ConjugateGradient<T>::Functor {
public:
    explicit CGBasicMatrixFunctor(const SparseMatrix& matrix) : matrix_(&matrix) {}
    std::vector<T> multiply(const std::vector<T>& vector) const override { return matrix_->multiply_vector(vector); }
    size_t input_size() const override { return matrix_->cols; }
    size_t output_size() const override { return matrix_->rows; }

private:
    const SparseMatrix* matrix_;
};

}
