/*
 * Converts a scan into a folder of numbered depth images and poses with one text file of
 * intrinsics. Each loaded frame gives one image and one pose under the same number, and the
 * matrices are written as plain text.
 */
#pragma once

#include "core/Fusion/DepthView.h"
#include "core/base/NumberText.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"

#include <cstdio>

// Writes a row per line with tabs between the numbers and none at the end, whatever the matrix's
// size.
template <class Matrix>
std::string matrixText(const Matrix& matrix) {
    std::string text;
    for (int row = 0; row < matrix.rows(); ++row)
        for (int column = 0; column < matrix.cols(); ++column) appendNumber(text, matrix(row, column)), text += column + 1 < matrix.cols() ? "\t" : "\n";
    return text;
}

// The number is padded to six digits, so the first pose is "frame-000150.pose.txt".
inline std::string sequenceFile(const std::filesystem::path& folder, size_t frame, const char* kind) {
    char name[40];
    std::snprintf(name, sizeof name, "frame-%06zu.%s", frame, kind);
    return folder / "rgbd-frames" / name;
}

/// Writes the depth of a scan as a recorded sequence that begins with frame 150: sure depth only, without the sensor's offset.
inline void writeSequenceOf(const std::string& scan, bool hasOffset, int minConfidence, const std::filesystem::path& folder) {
    std::filesystem::create_directories(folder / "rgbd-frames");
    size_t number = 150;
    for (const FrameData& frame : LoadAll(scan)) {
        const CameraParameters camera = cameraOf(readDepthFrame(frame, 0, hasOffset).value()).scaledTo(640, 480);
        Eigen::Matrix3f intrinsics;
        intrinsics << camera.focal_x, 0, camera.principal_x, 0, camera.focal_y, camera.principal_y, 0, 0, 1;
        // Only the first frame's intrinsics are written; they stand for the whole sequence.
        if (number == 150) writeFile(folder / "camera-intrinsics.txt", matrixText(intrinsics));
        writeFile(sequenceFile(folder, number, "pose.txt"), matrixText(frame.camera.imagePose));
        writePng(sequenceFile(folder, number, "depth.png"), readDepth(frame, minConfidence, hasOffset).value());
        ++number;
    }
}
