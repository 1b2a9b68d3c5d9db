#pragma once

#include "core/geometry/Camera2.h"

#include <string>
#include <vector>

struct FramesAndImages {
    std::vector<Camera2> cameras;
    std::vector<std::string> imagePaths;
};

/// The frames of a scan folder in order, all with the size of the first colour image that can be decoded.
/// Throws std::runtime_error with a fixed text when there is none, and the parser's error for a bad record.
/// An empty `depthDir` means `jsonDir`, an empty `imageDir` means `depthDir`.
std::vector<FrameData> LoadAll(const std::string& jsonDir, const std::string& depthDir = {},
                               const std::string& imageDir = {}, bool requireImage = false,
                               bool useBundlePoses = false);
std::vector<FrameData> LoadAllResized(const std::string& jsonDir, const std::string& resizedDir);
FramesAndImages LoadFramesAndImages(const std::string& folder);

void ReadFrameJson(Camera2& camera, const std::string& path);
void ReadCalibrationJson(Camera2& camera, const std::string& path, int width, int height);

std::string ImagePathForJson(const std::string& jsonPath, const std::string& folder);
std::string DepthPathForImage(const std::string& imagePath, const std::string& folder);
std::string ConfidencePathForImage(const std::string& imagePath, const std::string& folder);
