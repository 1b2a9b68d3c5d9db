#pragma once

#include "app/share/Service.h"
#include "app/storage/Scan.h"

/// Uploads whole scans to the scan server, under an identifier that the scan keeps in its record ("uuid").
struct OrvalisServerService {
    struct Options {
        bool withImages = false;  ///< every photograph too
        bool imagesOnly = false;  ///< the photographs of a scan that is there already
        bool asCopy = false;      ///< as a new scan, though it is there already
    };

    /// Returns the address under which the scan can be shared. `text` hears which image is on its way: "image:0/12".
    /// Changes the scan's record, so `scan` must not be one that a screen uses at the same time.
    static Result<std::string> uploadScan(Scan& scan, Options options, const Job& job, const std::function<void(const std::string&)>& text = {});

    /// The scan's identifier at the server; empty when it was never uploaded.
    static std::string identifier(const Scan& scan);
    static Result<std::string> shareAddress(const Scan& scan);
};
