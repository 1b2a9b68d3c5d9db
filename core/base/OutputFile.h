#pragma once

#include "core/base/Limits.h"
#include "core/base/Result.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

/// A file that appears whole or not at all: written under a hidden name in the same folder,
/// every write and the close checked, then renamed over the final name by `commit`.
/// Without `commit` nothing remains and the earlier file stays as it was.
class OutputFile {
public:
    explicit OutputFile(std::filesystem::path path);
    ~OutputFile();
    OutputFile(OutputFile&& other) noexcept;
    OutputFile(const OutputFile&) = delete;
    OutputFile& operator=(const OutputFile&) = delete;

    /// False after any failure; later writes then do nothing and `commit` tells the reason.
    bool write(std::string_view bytes);
    bool write(const void* bytes, size_t size) { return write({static_cast<const char*>(bytes), size}); }
    /// Overwrites bytes written before, for headers that need later sizes.
    bool writeAt(uint64_t position, std::string_view bytes);
    uint64_t size() const { return size_; }
    bool ok() const { return reason_.empty(); }

    /// The hidden file, for libraries that write by name. They write it instead of `write`.
    const std::filesystem::path& temporaryPath() const { return temporary_; }

    /// Closes and puts the file in place.
    Result<void> commit();

    /// Closes the file without putting it in place yet, so that several files can be
    /// checked first and then renamed together by their `commit`.
    Result<void> close();

private:
    void fail(const char* what);

    std::filesystem::path path_, temporary_;
    std::string buffer_, reason_;
    uint64_t size_ = 0;
    int file_ = -1;
    bool flush();
};

/// Brings a result to the place that the user named. `write` gets the path to write to and may write by any way.
/// Links are followed, and a device or a pipe gets the bytes. (An `OutputFile` replaces both, which is right in a
/// scan's folder: the links of a foreign scan could lead anywhere.) The reason of a failure names the user's path.
Result<void> writeWhereNamed(const std::filesystem::path& named, const std::function<Result<void>(const std::filesystem::path& path)>& write);

/// Writes a whole file in one step.
Result<void> writeFile(const std::filesystem::path& path, std::string_view bytes);

/// Whether a file or folder is only part of running or interrupted work, by its name: half-written files, locks,
/// what an exchange replaced. Copies, archives and listings leave these out. A new kind gets its name in here.
bool isWorkingFile(const std::filesystem::path& path);

/// Whether a failure to write means that there is no room left.
bool tellsOfFullDisk(std::string_view reason);

/// Deletes what killed programs left half-written in `folder` more than a day ago.
void removeAbandoned(const std::filesystem::path& folder);

/// Waits until everything written so far on `folder`'s disk would survive a power cut.
/// Once after a capture is saved, not after each of its files.
void syncToDisk(const std::filesystem::path& folder);
/// The same for one file alone, which takes milliseconds.
bool syncFile(const std::filesystem::path& path);

/// Reads a whole file. Like all that reads here it takes plain files only, and from a scan's folder nothing that leads out.
Result<std::string> readFile(const std::filesystem::path& path, uint64_t most = limits::wholeFileBytes);

/// A file read in pieces, from any thread. For large files that are read once or twice from end to end
/// this is several times faster than a mapping, which pays for every page that it touches.
class InputFile {
public:
    static Result<InputFile> open(const std::filesystem::path& path);
    ~InputFile();
    InputFile(InputFile&& other) noexcept : file_(std::exchange(other.file_, -1)), size_(other.size_) {}
    InputFile(const InputFile&) = delete;
    uint64_t size() const { return size_; }
    /// Returns how many bytes it read: fewer than asked for at the end of the file or after an error.
    size_t readAt(uint64_t position, char* to, size_t size) const;

private:
    friend class MappedFile;
    friend Result<std::string> readFile(const std::filesystem::path&, uint64_t);
    friend void copyFile(const std::filesystem::path&, const std::filesystem::path&, bool);
    InputFile(int file, uint64_t size) : file_(file), size_(size) {}
    /// Only holds the file: nobody notices, and nobody can put another in its place before it is opened by `name`.
    static Result<InputFile> hold(const std::filesystem::path& path);
    std::string name() const;
    int file_;
    uint64_t size_;
};

/// Copies a file to where none is. With `byLink` it gets a second name where the disk allows that, which takes neither time
/// nor space. Throws std::filesystem::filesystem_error, and std::runtime_error with a sentence for what isn't to be read.
void copyFile(const std::filesystem::path& from, const std::filesystem::path& to, bool byLink = false);

/// A folder of its own that vanishes with its owner: beside `neighbour` when given (to rename
/// its files into place), else in the system's temporary folder.
class TemporaryFolder {
public:
    explicit TemporaryFolder(const std::filesystem::path& neighbour = {});
    ~TemporaryFolder();
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;
    const std::filesystem::path& path() const { return path_; }

private:
    std::filesystem::path path_;
};

/// A file mapped into memory for reading. Empty for an empty file.
class MappedFile {
public:
    static Result<MappedFile> open(const std::filesystem::path& path);
    ~MappedFile();
    MappedFile(MappedFile&& other) noexcept;
    MappedFile(const MappedFile&) = delete;
    MappedFile& operator=(const MappedFile&) = delete;
    std::string_view text() const { return {data_, size_}; }

private:
    MappedFile(const char* data, size_t size) : data_(data), size_(size) {}
    const char* data_;
    size_t size_;
};
