#pragma once

#include <cstdint>
#include <vector>

// For trying out networks that find things in pictures.

namespace ml {

/// Negative sizes reach to the left and upwards.
struct Rect {
    double x = 0, y = 0, width = 0, height = 0;
};

/// One thing that a detector found.
struct BoundingBox {
    int64_t classIndex = 0;
    float score = 0;
    Rect rect;
};

/// The common area of two rectangles as a part of all that they cover, 0 to 1. 0 when one has no area.
float IOU(const Rect& a, const Rect& b);

/// The best boxes, best first, as indices into `boxes`: each leaves out those that it overlaps by more than `iouThreshold`.
/// At most `maxCount`; of equal scores the earlier one goes first.
std::vector<int> nonMaxSuppression(const std::vector<BoundingBox>& boxes, float iouThreshold, int maxCount);
/// The same among `candidates` only.
std::vector<int> nonMaxSuppression(const std::vector<BoundingBox>& boxes, std::vector<int> candidates, float iouThreshold, int maxCount);
/// The same for each class from 0 to `numClasses` - 1 on its own, among the boxes that score higher than `scoreThreshold`.
/// Returns the best of all classes.
std::vector<int> nonMaxSuppressionMultiClass(int numClasses, const std::vector<BoundingBox>& boxes, float scoreThreshold, float iouThreshold,
                                             int maxPerClass, int maxTotal);

}  // namespace ml
