#pragma once

#include "app/storage/Scan.h"
#include "core/base/OutputFile.h"

/// A scan as it stood at one moment, whatever edits and texturing runs make of it afterwards.
/// Its files are further names of the scan's own, so that even a large scan takes no time and no space;
/// they are for reading only.
class ScanSnapshot {
public:
    enum What {
        Models,  ///< meshes with their texture, the record and the thumbnail
        All,     ///< all that the scan's folder holds
    };
    /// `spare` is where copies go when the scan's own disk takes no further names, as in a read-only library;
    /// the system's temporary folder unless given.
    static Result<ScanSnapshot> take(const Scan& scan, What what, const std::filesystem::path& spare = {});

    const Scan& scan() const { return *scan_; }

private:
    ScanSnapshot(std::unique_ptr<TemporaryFolder> folder, std::shared_ptr<Scan> scan) : folder_(std::move(folder)), scan_(std::move(scan)) {}

    std::unique_ptr<TemporaryFolder> folder_;
    std::shared_ptr<Scan> scan_;
};
