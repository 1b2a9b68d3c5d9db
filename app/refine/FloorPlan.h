#pragma once

#include "app/storage/AppSettings.h"
#include "app/storage/Scan.h"
#include "core/base/Job.h"
#include "core/meshing/FloorPlanImages.h"

#include <array>
#include <functional>

/// The service that finds walls. Without an address nothing is sent.
inline UserDefaultsBacked<std::string> floorPlanAddress{"floorPlanAddress", std::string()};

/// The corners and walls of a scanned place, where the scan's best model lies: metres, all on the floor.
struct FloorPlan {
    std::vector<Eigen::Vector3f> corners;
    std::vector<std::array<size_t, 2>> walls;   ///< from corner to corner
};

/// Who finds the walls in pictures of a scan from above, and how long we wait for them.
struct FloorPlanService {
    std::string address;                   ///< without a slash at its end
    double pause = 4, patience = 300;      ///< seconds between two questions, and until we give up
};

/// Writes "density.png" and "normal.png", the scan's best model from above, into a folder. The scan stays as it is.
Result<FloorPlanFrame> drawFloorPlan(const Scan& scan, const std::filesystem::path& folder, const Job& job = {});

/// Sends these pictures to the service and waits for its answer. They also stay in the scan's folder, with the cloud
/// "fp_point_cloud.ply" that they show. `step` hears what begins, on the thread that works.
Result<FloorPlan> findFloorPlan(const Scan& scan, const FloorPlanService& service, const Job& job = {},
                                const std::function<void(const char* title)>& step = {});

/// The plan in a service's answer, or nothing when that is none. What doesn't fit in it is left out.
std::optional<FloorPlan> readFloorPlan(const std::string& answer, const FloorPlanFrame& frame);
