#pragma once

#include "app/storage/Scan.h"
#include "core/base/OutputFile.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

/// One piece of work that gives a scan new models. A scan has one at a time, across threads and programs.
/// The work writes into `folder()`; `finish` brings its files into the scan. Without it the scan stays as it was.
class ScanRun {
public:
    /// Fails with a sentence for the user when another run is under way.
    static Result<ScanRun> begin(const Scan& scan);
    ScanRun(ScanRun&&) noexcept;
    ~ScanRun();

    /// Vanishes at the end of the run.
    const std::filesystem::path& folder() const { return folder_->path(); }

    /// Puts the files `made` in place of the scan's, takes the files `outdated` away, and saves the record
    /// as `change` leaves it: all of it or, after a failure, nothing.
    Result<void> finish(Scan& scan, const std::vector<std::string>& made, const std::vector<std::string>& outdated,
                        const std::function<void(ScanInfo&)>& change);

private:
    struct Lock;
    ScanRun(std::unique_ptr<Lock> lock, std::unique_ptr<TemporaryFolder> folder);

    std::unique_ptr<Lock> lock_;
    std::unique_ptr<TemporaryFolder> folder_;
};
