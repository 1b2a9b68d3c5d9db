#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"
#include "core/geometry/PoseReport.h"

#include <string>

/// Finds the places of a scan where the camera came back to, lays their depth onto each other and corrects all poses by
/// it. `sensorOffset`: the saved depth has the sensor's offset. Writes the records of all frames, with their new poses,
/// into `outputFolder`; nothing after a failure.
Result<PoseReport> RefinePosesWithPoseGraph(const std::string& scanFolder, const std::string& outputFolder, bool sensorOffset, const Job& job = {});
