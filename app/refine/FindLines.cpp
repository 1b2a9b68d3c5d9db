/*
 * Hands a scan's folder to the line detector, and loads the captured mesh only when some frame
 * lacks depth.
 */
#include "app/refine/FindLines.h"

#include "app/refine/CapturedMesh.h"

Result<std::vector<ml::Line3d>> findLines(const Scan& scan, bool merge, const Job& job) {
    ml::LineSearch search;
    search.mergeLines = merge;
    search.hasDepthOffset = scan.hasDepthOffset();
    if (!scan.hasDepthForAllFrames()) search.mesh = capturedMesh(scan);
    return ml::detectLinesForProject(scan.url, search, job);
}
