#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"
#include "core/geometry/PoseReport.h"

#include <filesystem>

struct BundleAdjustmentOptions {
    bool sensorOffset = true;          ///< the saved depth has the sensor's offset
    std::filesystem::path pictures;    ///< a folder for pictures of keypoints and matches; none when empty
};

/// Finds the same spots again in the photographs of a scan and corrects all its poses at once.
/// Writes the records of all frames, with their new poses, into `outputFolder`; nothing after a failure.
Result<PoseReport> run_bundle_adjustment(const std::string& scanFolder, const std::string& outputFolder,
                                         const BundleAdjustmentOptions& options = {}, const Job& job = {});
