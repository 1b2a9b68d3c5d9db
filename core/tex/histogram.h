#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace tex {

/// Counts values between `min` and `max` in equal steps.
class Histogram {
public:
    Histogram(size_t bins, float min, float max) : bins_(bins), min_(min), max_(max) {}

    /// Values outside count at the nearer end.
    void add_value(float value);
    /// The value below which at least `fraction` of all lies, at the resolution of a bin.
    float get_approx_percentile(float fraction) const;

private:
    std::vector<uint32_t> bins_;
    float min_, max_;
    uint64_t values_ = 0;
};

}
