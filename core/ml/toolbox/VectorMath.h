#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <numeric>
#include <utility>
#include <vector>

// For trying out networks: small functions over the scores that they give.

namespace ml {

/// The largest element and its index, the first of equal ones. The index is -1 without elements.
template <class T>
std::pair<int, T> argmax(const std::vector<T>& values) {
    const auto largest = std::max_element(values.begin(), values.end());
    return largest == values.end() ? std::pair<int, T>{-1, T()} : std::pair<int, T>{int(largest - values.begin()), *largest};
}

/// The same among `count` numbers that lie `stride` apart. The index counts them, not what lies between.
template <class T>
std::pair<int, T> argmax(const T* values, size_t count, size_t stride = 1) {
    std::pair<int, T> largest{-1, T()};
    for (size_t i = 0; i < count; ++i)
        if (largest.first < 0 || values[i * stride] > largest.second) largest = {int(i), values[i * stride]};
    return largest;
}

/// Positive parts of 1, the greater the larger an element is.
inline std::vector<float> softmax(std::vector<float> values) {
    const float largest = argmax(values).second;
    float sum = 0;
    for (float& value : values) sum += value = std::exp(value - largest);
    for (float& value : values) value /= sum;
    return values;
}

/// From 0 to 1, 0.5 at 0.
inline float sigmoid(float x) { return 1 / (1 + std::exp(-x)); }
inline double sigmoid(double x) { return 1 / (1 + std::exp(-x)); }
template <class T>
void sigmoid(T* values, size_t count) {
    for (size_t i = 0; i < count; ++i) values[i] = sigmoid(values[i]);
}

/// The value, or the bound that it passes. Bounds in the wrong order do no harm.
template <class T>
T clamp(const T& value, const T& lower, const T& upper) {
    return value < lower ? lower : value > upper ? upper : value;
}

/// The indices of `values` in the order that `before` gives their elements.
template <class T, class Before>
std::vector<size_t> argsort(const std::vector<T>& values, Before before) {
    std::vector<size_t> indices(values.size());
    std::iota(indices.begin(), indices.end(), size_t(0));
    std::stable_sort(indices.begin(), indices.end(), [&](size_t a, size_t b) { return before(values[a], values[b]); });
    return indices;
}

/// The elements at `indices`, in their order.
template <class T>
std::vector<T> gather(const std::vector<T>& values, const std::vector<size_t>& indices) {
    std::vector<T> chosen;
    for (size_t i : indices) chosen.push_back(values.at(i));
    return chosen;
}

}  // namespace ml
