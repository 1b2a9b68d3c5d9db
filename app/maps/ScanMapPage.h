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

/// A picture of the ground, of the usual grid of 2^zoom tiles a side.
struct MapPageTile {
    int zoom = 0, x = 0, y = 0;
    std::string bytes;   ///< of a PNG or JPEG file
};

/// What lies under the model; a grid of metres without tiles.
struct MapPageGround {
    std::vector<MapPageTile> tiles;
    std::string credit;
};

/// Writes a page for any browser: the model on the ground where it was made, with the way that the camera took.
/// It is one file and needs no network.
Result<void> writeScanMapPage(const Scan& scan, const ScanOnEarth& found, const std::filesystem::path& page, const MapPageGround& ground = {}, const Job& job = {});

/// Where the page for the user's own browser goes. Pages of yesterday and before go.
Result<std::filesystem::path> newScanMapPage(const Scan& scan);
