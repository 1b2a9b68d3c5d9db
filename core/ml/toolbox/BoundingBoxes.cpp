/*
 * Picks the best boxes of a detector and drops those that overlap a better one too much. IOU
 * measures the overlap, nonMaxSuppression keeps boxes greedily by falling score, and the
 * multi-class form runs it class by class and merges the results. The selections are indices into
 * the caller's boxes, which stay unchanged.
 */
#include "core/ml/toolbox/BoundingBoxes.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace ml {
namespace {
/// How far two stretches run side by side.
double common(double a, double lengthA, double b, double lengthB) {
    // The inner minima and maxima order the ends when a length is negative: 10 with -4 covers 6 to
    // 10 and shares 2 with 8 to 13. Stretches that lie apart would come out negative, hence the 0.
    return std::max(std::min(std::max(a, a + lengthA), std::max(b, b + lengthB)) - std::max(std::min(a, a + lengthA), std::min(b, b + lengthB)), 0.);
}

void sortByScore(const std::vector<BoundingBox>& boxes, std::vector<int>& indices) {
    std::stable_sort(indices.begin(), indices.end(), [&](int a, int b) { return boxes[size_t(a)].score > boxes[size_t(b)].score; });
}
}

float IOU(const Rect& a, const Rect& b) {
    const double areaA = std::abs(a.width * a.height), areaB = std::abs(b.width * b.height);
    if (!(areaA > 0 && areaB > 0)) return 0;
    const double both = common(a.x, a.width, b.x, b.width) * common(a.y, a.height, b.y, b.height);
    // Two 2 by 2 squares, one shifted sideways by 1, share 2 and cover 4 + 4 - 2 = 6, which gives
    // 1/3.
    return float(both / (areaA + areaB - both));
}

std::vector<int> nonMaxSuppression(const std::vector<BoundingBox>& boxes, float iouThreshold, int maxCount) {
    std::vector<int> all(boxes.size());
    std::iota(all.begin(), all.end(), 0);
    return nonMaxSuppression(boxes, std::move(all), iouThreshold, maxCount);
}

std::vector<int> nonMaxSuppression(const std::vector<BoundingBox>& boxes, std::vector<int> candidates, float iouThreshold, int maxCount) {
    sortByScore(boxes, candidates);
    std::vector<int> selected;
    for (int candidate : candidates) {
        if (int(selected.size()) >= maxCount) break;
        // Only kept boxes suppress: if A overlaps B and B overlaps C, but A not C, then A and C
        // both stay. An overlap equal to the threshold is allowed.
        const bool suppressed = std::any_of(selected.begin(), selected.end(), [&](int better) {
            return IOU(boxes[size_t(candidate)].rect, boxes[size_t(better)].rect) > iouThreshold;
        });
        if (!suppressed) selected.push_back(candidate);
    }
    return selected;
}

std::vector<int> nonMaxSuppressionMultiClass(int numClasses, const std::vector<BoundingBox>& boxes, float scoreThreshold, float iouThreshold,
                                             int maxPerClass, int maxTotal) {
    std::vector<int> selected;
    for (int c = 0; c < numClasses; ++c) {
        std::vector<int> candidates;
        for (size_t i = 0; i < boxes.size(); ++i)
            if (boxes[i].classIndex == c && boxes[i].score > scoreThreshold) candidates.push_back(int(i));
        const auto best = nonMaxSuppression(boxes, std::move(candidates), iouThreshold, maxPerClass);
        selected.insert(selected.end(), best.begin(), best.end());
    }
    // Classes were appended in rising order, so on equal scores the lower class goes first.
    sortByScore(boxes, selected);
    // A negative maxTotal would turn into a huge size_t without the max.
    selected.resize(std::min(selected.size(), size_t(std::max(maxTotal, 0))));
    return selected;
}

}  // namespace ml
