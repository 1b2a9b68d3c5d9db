#pragma once

// Pictures as OpenCV's matrices, for source files that call it. No other header includes this one.

#include "core/base/Pixels.h"

#include <algorithm>
#include <opencv2/core/mat.hpp>

/// The same memory as a matrix, which must not outlive the picture. Channels keep their order: red, green, blue.
template <class T>
cv::Mat matOf(Pixels<T>& pixels) {
    return {pixels.height, pixels.width, CV_MAKETYPE(cv::DataType<T>::depth, pixels.channels), pixels.data.data()};
}

/// A copy of a matrix whose elements are of type T.
template <class T>
Pixels<T> imageWithCVMat(const cv::Mat& mat) {
    CV_Assert(mat.depth() == cv::DataType<T>::depth);
    Pixels<T> pixels(mat.cols, mat.rows, mat.channels());
    for (int y = 0; y < mat.rows; ++y) std::copy_n(mat.ptr<T>(y), size_t(mat.cols) * size_t(mat.channels()), pixels.row(y));
    return pixels;
}

/// New matrices of a picture: with red, green, blue and a byte without meaning; in grey; and in grey as it is stored, bytes or floats.
cv::Mat cvMat(const Pixels8& image);
cv::Mat cvMatGray(const Pixels8& image);
cv::Mat cvMatFloatGray(const Pixels8& image);
cv::Mat cvMatFloatGray(const PixelsF& grey);
