#include "app/storage/ScanRun.h"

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
            file = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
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

ScanRun::ScanRun(std::unique_ptr<Lock> lock, std::unique_ptr<TemporaryFolder> folder)
    : lock_(std::move(lock)), folder_(std::move(folder)) {}
ScanRun::ScanRun(ScanRun&&) noexcept = default;
ScanRun::~ScanRun() = default;

Result<ScanRun> ScanRun::begin(const Scan& scan) {
    auto lock = std::make_unique<Lock>(scan.url);
    if (lock->busy) return Failure{"This scan is being processed already"};
    if (lock->file < 0) return Failure{"Can't write into \"" + scan.url.string() + "\": " + std::strerror(errno)};
    try {
        return ScanRun(std::move(lock), std::make_unique<TemporaryFolder>(scan.url));
    } catch (const fs::filesystem_error& error) {
        return Failure{"Can't write into \"" + scan.url.string() + "\": " + error.code().message()};
    }
}

namespace {
/// Renames that can be taken back.
class Moves {
public:
    explicit Moves(fs::path replaced) : replaced_(std::move(replaced)) { fs::create_directory(replaced_); }
    ~Moves() {
        std::error_code ignored;
        for (auto undo = undos_.rbegin(); undo != undos_.rend(); ++undo)
            if (undo->from.empty()) fs::remove(undo->to, ignored); else fs::rename(undo->from, undo->to, ignored);
    }
    void keep() { undos_.clear(); }

    void remove(const fs::path& file) {
        if (!fs::exists(fs::symlink_status(file))) return;
        const fs::path aside = replaced_ / file.filename();
        fs::rename(file, aside);
        undos_.push_back({aside, file});
    }
    void put(const fs::path& made, const fs::path& file) {
        // A second name keeps the earlier file, so that readers always find one or the other.
        const fs::path aside = replaced_ / file.filename();
        std::error_code error;
        if (!fs::exists(fs::symlink_status(file))) undos_.push_back({{}, file});
        else if (fs::create_hard_link(file, aside, error); !error) undos_.push_back({aside, file});
        else remove(file);
        fs::rename(made, file);
    }

private:
    struct Undo { fs::path from, to; };
    fs::path replaced_;
    std::vector<Undo> undos_;
};
}

Result<void> ScanRun::finish(Scan& scan, const std::vector<std::string>& made, const std::vector<std::string>& outdated,
                             const std::function<void(ScanInfo&)>& change) {
    const std::optional<ScanInfo> before = scan.scanInfo;
    try {
        Moves moves(folder() / "replaced");
        for (const std::string& name : outdated) moves.remove(scan.url / name);
        for (const std::string& name : made) moves.put(folder() / name, scan.url / name);
        if (scan.scanInfo) {
            change(*scan.scanInfo);
            if (auto saved = scan.saveScanInfo(); !saved) {
                scan.scanInfo = before;
                return saved.failure();
            }
        }
        moves.keep();
        return {};
    } catch (const fs::filesystem_error& error) {
        return Failure{"The result can't be put in place: " + error.code().message()};
    }
}
