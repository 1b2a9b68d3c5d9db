#pragma once

#include "app/storage/Scan.h"

/// Keeps the text of a barcode in the scan's record, `meta_code`, and returns the other one that it takes the place of, if
/// there was one. After a failure the scan is as it was.
Result<std::optional<std::string>> storeCode(Scan& scan, const std::string& code);
