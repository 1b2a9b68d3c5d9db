#pragma once

#include <Eigen/Core>
#include <nlohmann/json_fwd.hpp>

#include <array>
#include <optional>
#include <span>
#include <string>

/// The two stored forms of a matrix. Frame records hold it flat, row by row: a pose has its translation
/// at the 4th, 8th and 12th place. Keyed records ("info.json", "project.json") name the elements m11 to m44
/// for row vectors: there the translation is m41, m42, m43.
std::array<float, 16> toArray(const Eigen::Matrix4f& matrix);
std::array<float, 9> toArray(const Eigen::Matrix3f& matrix);

/// The way back. Numbers beyond the last element are ignored; too few give nothing.
std::optional<Eigen::Matrix4f> matrix4FromArray(std::span<const float> rows);
std::optional<Eigen::Matrix3f> matrix3FromArray(std::span<const float> rows);

nlohmann::json keyedMatrix(const Eigen::Matrix4f& matrix);
/// Nothing unless all sixteen keys hold numbers.
std::optional<Eigen::Matrix4f> matrixFromKeyed(const nlohmann::json& object);

/// The four rows with four decimals, for logs.
std::string matrixDescription(const Eigen::Matrix4f& matrix);

/// Between two transforms: elements mix linearly, then the three axes get unit length.
Eigen::Matrix4f interpolated(const Eigen::Matrix4f& from, const Eigen::Matrix4f& to, float fraction);

/// Radians from 0 to π; 0 when a vector has no length.
float angleBetweenVectors(const Eigen::Vector3f& a, const Eigen::Vector3f& b);
