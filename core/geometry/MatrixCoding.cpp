/*
 * Converts matrices between Eigen's objects and the two stored forms, flat rows and keyed
 * elements, and offers small helpers for logging, blending and measuring angles. The flat form
 * goes through a row-major view of the array, the keyed form through `keyOf`, which writing and
 * reading share so that they can't disagree.
 */
#include "core/geometry/MatrixCoding.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace {
// Eigen stores matrices column by column by default. Assigning through this type reorders the
// numbers in memory, while each element keeps its row and column.
template <int n>
using RowMajor = Eigen::Matrix<float, n, n, Eigen::RowMajor>;

template <int n>
std::array<float, n * n> rowsOf(const Eigen::Matrix<float, n, n>& matrix) {
    std::array<float, n * n> rows;
    Eigen::Map<RowMajor<n>>(rows.data()) = matrix;
    return rows;
}

template <int n>
std::optional<Eigen::Matrix<float, n, n>> fromRows(std::span<const float> rows) {
    if (rows.size() < n * n) return {};
    // Copies out of the view, so the result doesn't depend on the caller's array.
    return Eigen::Matrix<float, n, n>(Eigen::Map<const RowMajor<n>>(rows.data()));
}

// The column comes first, which transposes the matrix for row vectors: row 0, column 3, the x
// translation, becomes "m41".
std::string keyOf(int row, int column) { return {'m', char('1' + column), char('1' + row)}; }
}

std::array<float, 16> toArray(const Eigen::Matrix4f& matrix) { return rowsOf<4>(matrix); }
std::array<float, 9> toArray(const Eigen::Matrix3f& matrix) { return rowsOf<3>(matrix); }
std::optional<Eigen::Matrix4f> matrix4FromArray(std::span<const float> rows) { return fromRows<4>(rows); }
std::optional<Eigen::Matrix3f> matrix3FromArray(std::span<const float> rows) { return fromRows<3>(rows); }

nlohmann::json keyedMatrix(const Eigen::Matrix4f& matrix) {
    nlohmann::json object = nlohmann::json::object();
    for (int column = 0; column < 4; ++column)
        for (int row = 0; row < 4; ++row) object[keyOf(row, column)] = matrix(row, column);
    return object;
}

std::optional<Eigen::Matrix4f> matrixFromKeyed(const nlohmann::json& object) {
    if (!object.is_object()) return {};
    Eigen::Matrix4f matrix;
    for (int column = 0; column < 4; ++column)
        for (int row = 0; row < 4; ++row) {
            auto element = object.find(keyOf(row, column));
            if (element == object.end() || !element->is_number()) return {};
            matrix(row, column) = element->get<float>();
        }
    if (!matrix.allFinite()) return {};  // a number too large for 32 bits
    return matrix;
}

std::string matrixDescription(const Eigen::Matrix4f& matrix) {
    std::string text = "\narray([\n  ";
    for (int row = 0; row < 4; ++row) {
        char line[256];
        std::snprintf(line, sizeof line, "%s[%.4f, %.4f, %.4f, %.4f]", row ? ",\n  " : "", double(matrix(row, 0)),
                      double(matrix(row, 1)), double(matrix(row, 2)), double(matrix(row, 3)));
        text += line;
    }
    return text + "\n])";
}

Eigen::Matrix4f interpolated(const Eigen::Matrix4f& from, const Eigen::Matrix4f& to, float fraction) {
    // Halfway through a quarter turn, the axes (1, 0, 0) and (0, 1, 0) mix to (0.5, 0.5, 0), which
    // is too short; normalizing gives (0.71, 0.71, 0). The translation keeps its linear mix. A
    // fraction outside 0 to 1 extrapolates.
    Eigen::Matrix4f between = from + (to - from) * fraction;
    for (int axis = 0; axis < 3; ++axis) between.col(axis).head<3>().normalize();  // leaves a zero axis as it is
    return between;
}

float angleBetweenVectors(const Eigen::Vector3f& a, const Eigen::Vector3f& b) {
    float lengths = a.norm() * b.norm();
    // Rounding can bring the cosine of parallel vectors slightly above 1, which would make the
    // angle NaN.
    return lengths == 0 ? 0 : std::acos(std::clamp(a.dot(b) / lengths, -1.0f, 1.0f));
}
