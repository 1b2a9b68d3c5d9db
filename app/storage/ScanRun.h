#pragma once

#include "app/storage/Scan.h"
#include "core/base/OutputFile.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

// How to change a scan's files
// ----------------------------
//   auto run = ScanRun::begin(scan);                        // one at a time for each scan, in all programs
//   if (!run) return run.failure();
//   makePoses(scan.url, run->folder() / "optimized_poses");  // takes its time; the scan stays as it is
//   return run->finish(scan, {"optimized_poses"}, {"textured_output.obj"},
//                      [](ScanInfo& record) { record.numFaces = 7; });
//
// Whatever happens, the scan has all of the earlier files with the earlier record, or all of the new ones:
// a failure takes everything back at once, and what a killed program left is taken back by whoever opens the scan next.
//
// To read several files that belong together while others may change the scan: `takeSnapshot` (FileExchange.h).
// To copy, pack or list a scan's folder: leave out what `isWorkingFile` (OutputFile.h) names.

/// One piece of work that gives a scan new files. A scan has one at a time, across threads and programs.
/// The work writes into `folder()`; `finish` brings its files into the scan. Without it the scan stays as it was.
class ScanRun {
public:
    /// Fails with a sentence for the user when another run is under way.
    static Result<ScanRun> begin(const Scan& scan);
    ScanRun(ScanRun&&) noexcept;
    ~ScanRun();

    /// Takes what other programs wrote into the scan's record until now, such as a crop. What wasn't saved here yet stays.
    void catchUp(Scan& scan) const;

    /// Vanishes at the end of the run.
    const std::filesystem::path& folder() const { return folder_->path(); }

    /// Puts the files and whole folders `made` in place of the scan's, takes `outdated` away, and saves the record
    /// as `change` leaves it. Names are relative to both folders ("optimized_poses/frame_00000.json"); outdated ones
    /// may be missing. After a failure the scan and `scan.scanInfo` are as they were.
    Result<void> finish(Scan& scan, const std::vector<std::string>& made, const std::vector<std::string>& outdated,
                        const std::function<void(ScanInfo&)>& change);
    /// The same for files that the record doesn't tell of.
    Result<void> finish(const std::vector<std::string>& made, const std::vector<std::string>& outdated = {});

private:
    struct Lock;
    ScanRun(std::filesystem::path scan, std::unique_ptr<Lock> lock, std::unique_ptr<TemporaryFolder> folder);

    std::filesystem::path scan_;
    std::unique_ptr<Lock> lock_;
    std::unique_ptr<TemporaryFolder> folder_;
};
