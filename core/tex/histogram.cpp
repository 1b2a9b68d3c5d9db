/*
 * Sorts values into equal bins and reads percentiles from the running count.
 */
#include "core/tex/histogram.h"

#include <algorithm>

namespace tex {

void Histogram::add_value(float value) {
    float place = max_ > min_ ? (std::clamp(value, min_, max_) - min_) / (max_ - min_) : 0;
    ++bins_[size_t(place * float(bins_.size() - 1))];
    ++values_;
}

float Histogram::get_approx_percentile(float fraction) const {
    uint64_t sum = 0;
    for (size_t i = 0; i + 1 < bins_.size(); ++i) {
        sum += bins_[i];
        // Without values this is 0 / 0, which compares false, so the result is max_.
        if (float(sum) / float(values_) > fraction) return min_ + float(i) / float(bins_.size() - 1) * (max_ - min_);
    }
    return max_;
}

}
