/*
 * Checks the layout of arrays with strides and gives them new dimensions. isWhole is the bounds
 * check that must pass before elements are read. reshapedSharingData only describes the same
 * memory anew, whereas permutedAxes copies the numbers into memory that its result owns.
 */
#include "core/ml/toolbox/MultiArray.h"

#include "core/base/Log.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <utility>

namespace ml {
namespace {

/// Those of numbers that lie one behind the other.
std::vector<int> closeStrides(const std::vector<int>& shape) {
    std::vector<int> strides(shape.size(), 1);
    // From the last dimension backwards: shape 2, 3, 4 gives strides 12, 4, 1. Callers pass the
    // shape through elements first, so the products fit an int.
    for (size_t i = shape.size(); i-- > 1;) strides[i - 1] = strides[i] * shape[i];
    return strides;
}

/// -1 when there are more than an array can have, or a dimension has none.
int64_t elements(const std::vector<int>& shape) {
    int64_t count = 1;
    for (int size : shape) {
        // Tested at each step, so count stays within 32 bits and the product can't overflow 64.
        if (size <= 0 || count * size > INT32_MAX) return -1;
        count *= size;
    }
    return count;
}

std::nullopt_t refuse(const char* why) {
    logLine(why);
    return std::nullopt;
}
}

size_t elementSize(int dataType) {
    return dataType == MultiArray::float64 ? 8 : dataType == MultiArray::float32 || dataType == MultiArray::int32 ? 4 : 0;
}

bool isWhole(const MultiArray& array) {
    if (array.strides.size() != array.shape.size() || !elementSize(array.dataType)) return false;
    const double room = double(array.data.size() / elementSize(array.dataType));
    double last = 0;
    for (size_t i = 0; i < array.shape.size(); ++i) {
        if (array.shape[i] <= 0 || array.strides[i] < 0) return false;
        // Adds up the index of the last element, in doubles so that huge shapes can't overflow.
        // Shape 2, 3 with strides 3, 1 gives 3 + 2 = 5, which needs room for 6.
        last += double(array.shape[i] - 1) * array.strides[i];
    }
    return last < room;
}

std::optional<MultiArray> reshapedSharingData(const MultiArray& array, const std::vector<int>& dimensions) {
    const int64_t count = elements(array.shape);
    if (count < 0 || elements(dimensions) != count) return refuse("An array can't be reshaped to another number of elements");
    if (!isWhole(array) || array.strides != closeStrides(array.shape)) return refuse("An array can't be reshaped while its elements lie apart");
    // Shares the owner as well. If there is none, the caller must keep the memory for the new
    // array too.
    return MultiArray{dimensions, closeStrides(dimensions), array.dataType, array.data, array.owner};
}

std::optional<MultiArray> permutedAxes(const MultiArray& array, const std::vector<int>& order) {
    std::vector<int> axes(array.shape.size());
    std::iota(axes.begin(), axes.end(), 0);
    // is_permutation also compares the lengths, so missing, repeated and unknown axes are all
    // refused.
    if (array.dataType != MultiArray::float64 || !isWhole(array) || elements(array.shape) < 0 || !std::is_permutation(axes.begin(), axes.end(), order.begin(), order.end()))
        return refuse("The axes of an array can't be exchanged: it needs 64-bit floats and an order with each of its axes");
    MultiArray result{{}, {}, array.dataType, {}, {}};
    std::vector<int> from;   // the source's strides in the new order
    for (int axis : order) result.shape.push_back(array.shape[size_t(axis)]), from.push_back(array.strides[size_t(axis)]);
    result.strides = closeStrides(result.shape);

    auto values = std::make_shared<std::vector<double>>(size_t(elements(array.shape)));
    std::vector<int> position(order.size());
    size_t source = 0;
    for (double& value : *values) {
        std::memcpy(&value, array.data.data() + source * sizeof value, sizeof value);
        // Counts like an odometer: a full axis takes back its steps, returns to 0 and carries to
        // the one before. Shape 2, 3 with order 1, 0 has steps 1 and 3 and reads elements 0, 3, 1,
        // 4, 2, 5.
        for (size_t axis = order.size(); axis-- > 0;) {   // the last one counts fastest
            source += size_t(from[axis]);
            if (++position[axis] < result.shape[axis]) break;
            source -= size_t(from[axis]) * size_t(std::exchange(position[axis], 0));
        }
    }
    // Must come before the move, which empties the pointer. The vector itself stays where it is,
    // so the span remains valid.
    result.data = std::as_bytes(std::span<const double>(*values));
    result.owner = std::move(values);
    return result;
}

}  // namespace ml
