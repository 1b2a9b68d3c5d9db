#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"
#include "core/geometry/PoseCorrections.h"
#include "core/geometry/PoseReport.h"

/// The records of a scan whose poses are refined, with the poses in use. The photographs with depth lead the way, all others follow them.
class ScanRecords {
public:
    /// Tells the user how many frames were left out because they are damaged.
    ScanRecords(const std::string& scanFolder, const Job& job);

    std::vector<FrameData> photographed;   ///< the frames that have both a photograph and depth

    /// Fails with a sentence for the user when no run can refine such a scan.
    Result<void> check() const;

    /// Writes the records of all frames into `folder`: `refined` holds the new poses of `photographed`, which are
    /// first fitted to those in use. Tells in `report` how far the cameras moved.
    Result<void> write(RefinedPoses refined, const std::string& folder, PoseReport& report);

private:
    std::vector<FrameData> all_;
    std::vector<size_t> places_;   ///< of `photographed` in `all_`
};
