#pragma once

#include "app/refine/ScanProcess.h"
#include "core/mvicp/MVICPArgs.h"

namespace mvicp { class Observer; }

/// Finds the places of a front-camera scan's frames, of which only the directions were recorded, and makes its model.
struct TrueDepthScanProcess final : ScanProcess {
    MVICPArgs args;
    mvicp::Observer* observer = nullptr;   ///< hears of the run; see `show_debug_3d`

    explicit TrueDepthScanProcess(const MVICPArgs& args = {}) : args(args) { title = "Process Scan"; }
    double estimatedDuration(const ScanSize& scan) const override;
    bool canProcess(const ScanSize& scan) const override;
    Result<SaveAnchorReturnInfo> make(const Scan& scan, const std::filesystem::path& folder, const Job& job) const override;
};
