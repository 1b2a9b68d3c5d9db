#include "core/base/PixelsMat.h"

#include "core/base/PixelTools.h"

static cv::Mat withOwnMemory(Pixels8 image) { return matOf(image).clone(); }

cv::Mat cvMat(const Pixels8& image) { return withOwnMemory(withChannels(image, 4)); }
cv::Mat cvMatGray(const Pixels8& image) { return withOwnMemory(withChannels(image, 1)); }
cv::Mat cvMatFloatGray(const Pixels8& image) { return cvMatGray(image); }
cv::Mat cvMatFloatGray(const PixelsF& grey) { return matOf(const_cast<PixelsF&>(grey)).clone(); }
