#pragma once

#include "core/base/Job.h"
#include "core/geometry/SimpleObjMesh.h"
#include "core/ml/LineDetector.h"


namespace ml {

/// A straight edge of what was scanned, nearly upright or nearly level, in the scan's world: metres.
struct Line3d {
    Eigen::Vector3f start, end;
    float score = 0;   ///< 0 to 1
    float length() const { return (end - start).norm(); }
};

struct LineSearch {
    float scoreThreshold = 0.5f;
    float minLineLengthPixels = 80;   ///< in the photograph
    bool mergeLines = false;          ///< makes one line of those that show the same edge
    bool hasDepthOffset = false;      ///< see `readDepthFrame`
    SimpleObjMesh mesh{};             ///< gives the depth where a photograph has no depth image; may be empty
    std::filesystem::path network = modelFile("lines_512");
};

/// The edges that a scan's photographs show, photograph by photograph. Takes the frames and the poses in use from `folder`,
/// which stays as it is.
Result<std::vector<Line3d>> detectLinesForProject(const std::string& folder, const LineSearch& search, const Job& job = {});

}  // namespace ml
