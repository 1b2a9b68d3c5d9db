#pragma once

#include "core/base/Job.h"
#include "core/geometry/Camera2.h"

#include <string>
#include <vector>

/// The usable frames of a folder.
struct LoadedFrames : std::vector<FrameData> {
    size_t leftOut = 0;   ///< records, or photographs where those are required, that can't be used
    bool posesDamaged = false;   ///< those found from the photographs; the recorded ones stand in

    /// Tells the user when frames were left out, `more` of them by the caller, and that photographs' poses couldn't be read.
    void tell(const Job& job, size_t more = 0) const;
};

struct FramesAndImages {
    std::vector<Camera2> cameras;
    std::vector<std::string> imagePaths;
};

// All three judge every frame: its record must be readable, its pose rigid, its lens one for the photograph. Whatever
// fails is left out, and a log line names file and reason. The size that most photographs have holds for all frames;
// a photograph of another size, or a damaged one, counts as missing.
// They throw std::runtime_error with a fixed text when there is no photograph at all.

/// The frames of a scan folder in order. An empty `depthDir` means `jsonDir`, an empty `imageDir` means `depthDir`.
LoadedFrames LoadAll(const std::string& jsonDir, const std::string& depthDir = {}, const std::string& imageDir = {},
                     bool requireImage = false, bool useBundlePoses = false);
/// Gives the frames of a scan the poses of a reconstruction, which has a camera for each photograph. Frames between those
/// follow them. They keep theirs when too few are placed. Throws util::Exception when the file can't be read.
void takeBundlePoses(const std::string& path, std::vector<FrameData>& frames);

enum class PoseSource { Recorded, Photographs, Optimized };
/// Which poses of a scan count, for all that makes, measures or shows something by its frames: optimized ones, else those found
/// from the photographs, else the recorded ones.
PoseSource posesInUse(const std::string& scanFolder);
/// The frames of a scan with those poses. One whose optimized pose is damaged follows its neighbours. Depth and photographs lie in
/// `imageDir`, or with the scan when that is empty.
LoadedFrames LoadWithPosesInUse(const std::string& scanFolder, const std::string& imageDir = {}, bool requireImage = false);
LoadedFrames LoadAllResized(const std::string& jsonDir, const std::string& resizedDir);
FramesAndImages LoadFramesAndImages(const std::string& folder);

/// Both throw std::runtime_error when the record can't be used.
void ReadFrameJson(Camera2& camera, const std::string& path);
void ReadCalibrationJson(Camera2& camera, const std::string& path, int width, int height);

std::string ImagePathForJson(const std::string& jsonPath, const std::string& folder);
std::string DepthPathForImage(const std::string& imagePath, const std::string& folder);
std::string ConfidencePathForImage(const std::string& imagePath, const std::string& folder);
