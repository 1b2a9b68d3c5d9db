#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"
#include "core/geometry/PoseReport.h"

#include <string>

/// Corrects the poses of a scan by the depth and the photographs of all frames that see the same, from the poses in use.
/// `sensorOffset`: the saved depth has the sensor's offset. Writes the records of all frames, with their new poses,
/// into `outputFolder`; nothing after a failure.
Result<PoseReport> RefinePosesWithPoseGraph(const std::string& scanFolder, const std::string& outputFolder, bool sensorOffset, const Job& job = {});
