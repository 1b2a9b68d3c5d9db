#pragma once

#include <cerrno>
#include <filesystem>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

/// Holds the lock of a folder, against other threads and processes, until the end of the scope.
/// The folder itself carries the lock, so no lock file remains. A file system without locks gives none.
/// Any number may hold it `Shared` while nobody holds it alone.
class FolderLock {
public:
    enum Use { Alone, Shared };
    explicit FolderLock(const std::filesystem::path& folder, Use use = Alone)
        : file_(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
        while (file_ >= 0 && flock(file_, use == Alone ? LOCK_EX : LOCK_SH) != 0 && errno == EINTR) {}
    }
    ~FolderLock() { if (file_ >= 0) ::close(file_); }
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;

private:
    int file_;
};
