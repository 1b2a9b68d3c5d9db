#include "core/geometry/FloorEstimate.h"

#include "core/base/Log.h"

#include <algorithm>
#include <cmath>
#include <vector>

FloorEstimate EstimateFloorHeight(const float* vertices, size_t count) {
    constexpr int reach = 500;  // centimetres up and down
    constexpr double kernel[] = {1.0, 0.81, 0.62, 0.43, 0.24, 0.05};
    std::vector<float> histogram(2 * reach + 1);
    int best = 0;
    float bestWeight = -10000, lowest = 1e7f;
    double sumX = 0, sumY = 0, sumZ = 0;
    for (const float* v = vertices; v != vertices + 3 * count; v += 3) {
        // Clamping loses nothing: heights beyond the kernel's reach add to no bin.
        int centre = int(std::round(std::clamp(double(v[1]) * 100, -1000.0, 1000.0)));
        for (int bin = std::max(centre - 5, -reach); bin <= std::min(centre + 5, reach); ++bin) {
            float& weight = histogram[size_t(bin + reach)];
            double sum = weight + kernel[std::abs(bin - centre)];
            weight = float(sum);
            if (sum > bestWeight) best = bin, bestWeight = weight;
        }
        lowest = std::min(lowest, v[1]);
        sumX += v[0], sumY += v[1], sumZ += v[2];
    }
    logFormat("Min Y:  %4.2f   estY:  %4.2f    weight:  %4.2f", lowest, best / 100.0, bestWeight);
    FloorEstimate estimate{lowest, 0, float(sumX / double(count)), float(sumY / double(count)), float(sumZ / double(count))};
    if (bestWeight > 1) estimate.floorY = float(best) / 100, estimate.weight = bestWeight;
    return estimate;
}
