#include "app/storage/JournalState.h"

#include "core/base/OutputFile.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

std::filesystem::path journalFile(const std::filesystem::path& scanFolder) { return scanFolder / journalFolder / "journal"; }

bool hasJournal(const std::filesystem::path& scanFolder) {
    std::error_code error;
    return std::filesystem::exists(journalFile(scanFolder), error) && !std::filesystem::is_symlink(scanFolder / journalFolder, error) &&
           !std::filesystem::exists(scanFolder / "project.json", error);
}

JournalState journalState(const std::filesystem::path& scanFolder) {
    if (!hasJournal(scanFolder)) return JournalState::None;
    const int file = ::open(journalFile(scanFolder).c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (file < 0) return JournalState::None;
    const bool free = lockJournal(file);
    ::close(file);
    return free ? JournalState::Left : JournalState::InUse;
}

void removeJournal(const std::filesystem::path& scanFolder) {
    std::error_code ignored;
    try {   // in one step; what a kill leaves goes with the next look at the scan
        const TemporaryFolder bin(scanFolder);
        return std::filesystem::rename(scanFolder / journalFolder, bin.path() / "done");
    } catch (const std::exception&) {   // perhaps a full disk
    }
    std::filesystem::remove(journalFile(scanFolder), ignored);
    std::filesystem::remove_all(scanFolder / journalFolder, ignored);
}

bool lockJournal(int file) {
    // Somebody may hold it for the moment of a look.
    for (int attempt = 0; flock(file, LOCK_EX | LOCK_NB) != 0; ++attempt) {
        if (errno != EWOULDBLOCK && errno != EINTR) return true;   // a file system without locks
        if (attempt == 20) return false;
        ::usleep(1000);
    }
    return true;
}
