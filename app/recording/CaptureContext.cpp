#include "app/recording/CaptureContext.h"

namespace capture {

void CaptureContext::handOver(AppCaptureMode purpose, const std::filesystem::path& project, const std::shared_ptr<Scan>& scan) {
    const auto composer = receiver.lock();
    if (!composer || composer->projectFolder() != project) return;
    if (purpose == AppCaptureMode::initialAlignmentToReference) composer->setInitialAlignmentScan(scan);
    if (purpose == AppCaptureMode::augmentReferenceScan) composer->addCapturedAlignedScan(scan);
    if (purpose == AppCaptureMode::captureNewProjectScan) composer->addCapturedScan(scan);
}

}
