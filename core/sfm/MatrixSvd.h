#pragma once

// Decompositions of small dense matrices, all row by row: the geometry of a reconstruction rests on them.
// Every caller passes the tolerance 1e-12. Up to 9 columns and 15 rows they take no memory from the heap.

namespace sfm {

/// A = U · diag(S) · Vᵀ with the singular values S in falling order. A and U are rows × cols, V is cols × cols.
/// Each of U, S and V may be null and then costs nothing. The null vector of A is the last column of V.
/// A value below `epsilon` comes back negative, with its column of U turned round.
void matrix_svd(const double* A, int rows, int cols, double* U, double* S, double* V, double epsilon = 1e-12);

/// The same for rows >= cols, in any order of the singular values.
void matrix_svd_golub_kahan(const double* A, int rows, int cols, double* U, double* S, double* V, double epsilon = 1e-12);

/// The same by way of the triangle of `matrix_qr_givens`, which is faster for tall matrices.
void matrix_svd_qr(const double* A, int rows, int cols, double* U, double* S, double* V, double epsilon = 1e-12);

/// A = Q · R with an upper triangle R (rows × cols) and a rotation Q (rows × rows), which may be null.
void matrix_qr_givens(const double* A, int rows, int cols, double* Q, double* R);

}
