#pragma once

#include "app/storage/Scan.h"
#include "core/base/Job.h"
#include "core/geometry/GpsAlignment.h"

/// Where a scan was made, with what a map shows of it.
struct ScanOnEarth {
    GeoAlignInfo place;
    GeoTracks tracks;

    /// Fails with a sentence for the user when the scan's GPS fixes don't tell. Takes up to a second.
    static Result<ScanOnEarth> find(const Scan& scan);

    /// "GPS Accuracy:  <   5 meters", and whether the direction is uncertain.
    std::string accuracyText() const;
};

/// Writes a page for any browser: the model on the ground where it was made, with the way that the camera took.
/// It is one file, with the tiles around the scan if there is a server of them, and needs no network.
Result<void> writeScanMapPage(const Scan& scan, const ScanOnEarth& found, const std::filesystem::path& page, const Job& job = {});

/// Where the page for the user's own browser goes.
Result<std::filesystem::path> newScanMapPage(const Scan& scan);
/// Deletes those that are older than a day.
void removeOldScanMapPages();
