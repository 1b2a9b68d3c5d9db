#pragma once

#include "app/recording/Recording.h"

#include <filesystem>
#include <memory>

namespace capture {

class LiveSession;
class CaptureController;

/// Takes the scans that were captured for its project: the open composer. Called on the main thread, once the scan is
/// saved and the library is back.
class CaptureReceiver {
public:
    virtual ~CaptureReceiver() = default;
    virtual const std::filesystem::path& projectFolder() const = 0;
    /// It waits in the project's folder ".initial_align" until it has its cloud, and then takes the earlier one's place.
    virtual void setInitialAlignmentScan(const std::shared_ptr<Scan>& scan) = 0;
    virtual void addCapturedAlignedScan(const std::shared_ptr<Scan>& scan) = 0;
    virtual void addCapturedScan(const std::shared_ptr<Scan>& scan) = 0;
};

/// Where the screens of the library meet the capture. For the main thread.
///
/// To capture for a project, a composer makes itself the receiver, sets `appCaptureMode` and `currentProject` of the
/// controller, to extend by a saved map also `setMergeWithScan`, to extend the reference `startCaptureAlignedToReference`, and puts
/// the library away. When the scan is saved, `CaptureView::scanSaved` brings the library back, and the receiver gets the scan.
/// The project lists it from then on, with or without a receiver.
struct CaptureContext {
    static inline CaptureController* viewController = nullptr;   ///< of the capture screen, for the whole run
    static inline LiveSession* live = nullptr;                ///< likewise
    static inline std::weak_ptr<CaptureReceiver> receiver;

    /// Gives a saved scan to the receiver if it shows that project. The controller calls it.
    static void handOver(AppCaptureMode purpose, const std::filesystem::path& project, const std::shared_ptr<Scan>& scan);
};

}
