#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace ml {

/// Numbers that a network takes or gave. This folder is for trying out new networks; those that the program ships do without it.
struct MultiArray {
    static constexpr int float32 = 65568, float64 = 65600, int32 = 131104;

    std::vector<int> shape;
    std::vector<int> strides;         ///< in elements, one for each dimension
    int dataType = float32;
    std::span<const std::byte> data;  ///< of whole elements, in caller's memory
    std::shared_ptr<const void> owner{};   ///< keeps the memory, unless the caller does
};

/// 0 for an unknown type.
size_t elementSize(int dataType);
/// Whether every element that shape and strides name lies in the array's memory.
bool isWhole(const MultiArray& array);

// Nothing when it can't be done; the log tells why.
/// The same numbers in other dimensions, which must hold as many. They must lie one behind the other, the last dimension fastest.
std::optional<MultiArray> reshapedSharingData(const MultiArray& array, const std::vector<int>& dimensions);
/// A copy of 64-bit floats whose dimension i is dimension `order[i]` of the array.
std::optional<MultiArray> permutedAxes(const MultiArray& array, const std::vector<int>& order);

}  // namespace ml
