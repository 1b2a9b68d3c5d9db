#include "app/storage/ScanRun.h"

#include "app/storage/FileExchange.h"
#include "app/storage/JournalState.h"
#include "app/storage/RecordMerge.h"

#include <nlohmann/json.hpp>

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

/// A locked file in the scan's folder. The system opens the lock when the program dies.
struct ScanRun::Lock {
    fs::path path;
    int file = -1;
    bool busy = false;

    explicit Lock(const fs::path& folder) : path(folder / ".processing") {
        for (;;) {
            file = ::open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0644);
            if (file < 0 && errno == ELOOP && ::unlink(path.c_str()) == 0) continue;   // a link is nobody's lock
            if (file < 0) return;
            if (flock(file, LOCK_EX | LOCK_NB) != 0) {
                busy = errno == EWOULDBLOCK;
                if (!busy) return;  // a file system without locks
                ::close(std::exchange(file, -1));
                return;
            }
            // The run before may have removed the file between our two calls.
            struct stat ours {}, there {};
            if (fstat(file, &ours) == 0 && stat(path.c_str(), &there) == 0 && ours.st_ino == there.st_ino) return;
            ::close(file);
        }
    }
    ~Lock() {
        if (file < 0) return;
        ::unlink(path.c_str());
        ::close(file);
    }
};

ScanRun::ScanRun(fs::path scan, std::unique_ptr<Lock> lock, std::unique_ptr<TemporaryFolder> folder)
    : scan_(std::move(scan)), lock_(std::move(lock)), folder_(std::move(folder)) {}
ScanRun::ScanRun(ScanRun&&) noexcept = default;
ScanRun::~ScanRun() = default;

Result<ScanRun> ScanRun::begin(const Scan& scan) {
    if (journalState(scan.url) != JournalState::None) return Failure{"The recording isn't finished yet"};
    settleExchange(scan.url);
    auto lock = std::make_unique<Lock>(scan.url);
    if (lock->busy) return Failure{"This scan is being processed already"};
    if (lock->file < 0) return Failure{"Can't write into \"" + scan.url.string() + "\": " + std::strerror(errno)};
    try {
        return ScanRun(scan.url, std::move(lock), std::make_unique<TemporaryFolder>(scan.url));
    } catch (const fs::filesystem_error& error) {
        return Failure{"Can't write into \"" + scan.url.string() + "\": " + error.code().message()};
    }
}

void ScanRun::catchUp(Scan& scan) const {
    if (!scan.scanInfo) return scan.loadScanInfo();
    if (scan.lastRecord_.empty()) return;   // a new one, which replaces what is there
    const nlohmann::json before = nlohmann::json::parse(scan.lastRecord_), mine = toJson(*scan.scanInfo);
    scan.loadScanInfo();
    scan.scanInfo = scanInfoFromJson(mergedRecord(before, mine, nlohmann::json::parse(scan.lastRecord_)));
}

static Failure notInPlace(const std::exception& error) {
    const auto* fromSystem = dynamic_cast<const fs::filesystem_error*>(&error);
    return {"The result can't be put in place: " + (fromSystem ? fromSystem->code().message() : error.what())};
}

Result<void> ScanRun::finish(Scan& scan, const std::vector<std::string>& made, const std::vector<std::string>& outdated,
                             const std::function<void(ScanInfo&)>& change) {
    if (!scan.scanInfo) return finish(made, outdated);
    const std::optional<ScanInfo> before = scan.scanInfo;
    try {
        change(*scan.scanInfo);
        syncToDisk(folder());   // a power cut must not leave new names without their contents
        const ScanLock lock(scan_);
        auto record = scan.writeRecord(folder() / "info.json");
        if (record && !syncFile(folder() / "info.json")) record = Failure{"The scan's record can't be written"};
        if (!record) {
            scan.scanInfo = before;
            return record.failure();
        }
        std::vector<std::string> withRecord = made;
        withRecord.push_back("info.json");
        exchangeFiles(scan_, folder(), withRecord, outdated);
        scan.lastRecord_ = std::move(*record);
        return {};
    } catch (const std::runtime_error& error) {
        scan.scanInfo = before;
        return notInPlace(error);
    }
}

Result<void> ScanRun::finish(const std::vector<std::string>& made, const std::vector<std::string>& outdated) try {
    syncToDisk(folder());
    const ScanLock lock(scan_);
    exchangeFiles(scan_, folder(), made, outdated);
    return {};
} catch (const std::runtime_error& error) {
    return notInPlace(error);
}
