#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <vector>

namespace sfm {

/// How like one another two descriptors are is told by the product of their whole numbers: of unit length they are 255
/// long for SIFT (unsigned) and 127 for SURF (signed). Distances are squares in these units.
template <class T>
class NearestNeighbor {
public:
    struct Result {
        int best_distance = 0, second_distance = 0, best_index = 0, second_index = 0;
    };

    int dimensions = 0, num_elements = 0;
    const T* elements = nullptr;                 ///< one after the other

    /// The two elements most like the query; of equal ones the later is the better. Those that nothing ties to the
    /// query stand at index 0.
    void find(const T* query, Result* result) const {
        *result = {};
        int &best = result->best_distance, &second = result->second_distance;   // products until the end
        for (int i = 0; i < num_elements; ++i) {
            const T* element = elements + size_t(i) * size_t(dimensions);
            int product = 0;
            for (int k = 0; k < dimensions; ++k) product += int(query[k]) * int(element[k]);
            if (product < second) continue;
            if (product < best) {
                second = product, result->second_index = i;
            } else {
                second = best, result->second_index = result->best_index;
                best = product, result->best_index = i;
            }
        }
        best = distance(best), second = distance(second);
    }

    static int distance(int product) {
        if constexpr (std::is_signed_v<T>) return 2 * (127 * 127 - std::clamp(product, 0, 127 * 127));
        else return 2 * std::min(255 * 255 - std::min(product, 255 * 255), 32767);
    }
};

/// What a descriptor finds among those of another view.
struct NearestTwo {
    int best_product = 0, second_product = 0, best_index = 0;
};

/// The nearest two for each descriptor of both views, as `NearestNeighbor` finds them, but many times as fast: each
/// product serves both views. At most 32768 descriptors each, of a length that 4 divides; 0 to 255, or -127 to 127.
/// `processor` chooses among the instructions that this machine has, the fastest first; all give the same.
template <class T>
void findNearestBothWays(const T* first, int count_1, const T* second, int count_2, int length,
                         std::vector<NearestTwo>* nearest_1, std::vector<NearestTwo>* nearest_2, size_t processor = 0);
size_t processorsToMatchWith();
constexpr int mostDescriptorsBothWays = 32768;

}
