#include "app/refine/TrueDepthScanProcess.h"

#include "core/geometry/FrameRecord.h"
#include "core/mvicp/Pipeline.h"

double TrueDepthScanProcess::estimatedDuration(const ScanSize& scan) const { return 10 + 0.3 * double(std::max(scan.frameImages, scan.depthImages)); }

bool TrueDepthScanProcess::canProcess(const ScanSize&) const { return true; }

Result<SaveAnchorReturnInfo> TrueDepthScanProcess::make(const Scan& scan, const std::filesystem::path& folder, const Job& job) const {
    if (scan.scanInfo && scan.scanInfo->captureMode != ScanMode::TrueDepth) return Failure{"This is not a scan of the front camera: its frames have their places"};
    MVICPRun run{scan.url, folder, args, observer};
    if (scan.scanInfo && isRigid(scan.scanInfo->transformToWorldMap)) run.firstPlace = scan.scanInfo->transformToWorldMap;
    const SaveAnchorReturnInfo made = runMultiViewIcp(run, job);
    if (job.cancelled()) return Failure::cancelled();
    if (made.success < 1) return Failure{job.reason().empty() ? "Processing failed" : job.reason()};
    return made;
}
