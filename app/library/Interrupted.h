#pragma once

#include "app/storage/Scan.h"

#include <memory>

/// Finishes the recordings that killed programs have left, in the background, and says so.
void finishInterruptedRecordings();

/// Shows the scan in the viewer. A recording that isn't finished is finished first.
void openScan(const std::shared_ptr<Scan>& scan);
/// Tells when it is gone.
void openScanFolder(const std::filesystem::path& folder);
