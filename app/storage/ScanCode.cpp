#include "app/storage/ScanCode.h"

#include <utility>

Result<std::optional<std::string>> storeCode(Scan& scan, const std::string& code) {
    const std::optional<ScanInfo> record = scan.scanInfo;
    if (auto ready = scan.prepareRecord(); !ready) return ready.failure();
    std::optional<std::string> before = std::exchange(scan.scanInfo->meta_code, code);
    if (auto saved = scan.saveScanInfo(); !saved) {
        scan.scanInfo = record;
        return saved.failure();
    }
    if (before == code) before.reset();
    return before;
}
