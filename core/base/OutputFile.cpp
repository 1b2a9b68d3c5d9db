#include "core/base/OutputFile.h"

#include "core/base/Fence.h"

#include <atomic>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <random>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {
constexpr size_t bufferSize = 1 << 20;

// Begins with a dot and doesn't hold the final name: listings look for "frame_" or ".json" anywhere in a name.
// The random part keeps clear of what a killed process of the same number left.
constexpr std::string_view hiddenStart = ".writing-";
std::string hiddenName() {
    static const std::string run = std::to_string(std::random_device()());
    static std::atomic<unsigned> counter{0};
    return std::string(hiddenStart) + std::to_string(getpid()) + "-" + run + "-" + std::to_string(counter++);
}

/// As the user knows it: a hidden folder stands for the one around it, where its files go.
std::string visible(const fs::path& path) {
    fs::path shown;
    for (const fs::path& part : path)
        if (!part.string().starts_with(hiddenStart)) shown /= part;
    return shown;
}

std::string because(const char* what, const fs::path& path) {
    const int error = errno;
    return std::string(what) + " \"" + visible(path) + "\": " + std::strerror(error);
}

/// An archive of a few bytes can hold a file of terabytes without content.
bool isMostlyEmpty(int file, off_t size) {
    off_t empty = 0;
    for (off_t at = 0; size > off_t(limits::emptyBytes) && at < size && at >= 0 && empty <= off_t(limits::emptyBytes);) {
        off_t content = lseek(file, at, SEEK_DATA);
        if (content < 0 && errno != ENXIO) break;   // a file system that doesn't tell
        if (content < 0) content = size;
        empty += content - at;
        at = lseek(file, content, SEEK_HOLE);
    }
    lseek(file, 0, SEEK_SET);
    return empty > off_t(limits::emptyBytes);
}

bool writeAll(int file, const char* bytes, size_t size, off_t position) {
    while (size) {
        ssize_t written = pwrite(file, bytes, size, position);
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return false;
        bytes += written, size -= size_t(written), position += written;
    }
    return true;
}
}

OutputFile::OutputFile(fs::path path) : path_(std::move(path)), temporary_(path_.parent_path() / hiddenName()) {
    if (auto stays = staysInFence(path_, LastPart::Itself); !stays) {
        reason_ = stays.reason();
        return;
    }
    file_ = ::open(temporary_.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0666);
    if (file_ < 0) fail("Can't write");
}

OutputFile::OutputFile(OutputFile&& other) noexcept
    : path_(std::move(other.path_)), temporary_(std::exchange(other.temporary_, {})), buffer_(std::move(other.buffer_)),
      reason_(std::move(other.reason_)), size_(other.size_), file_(std::exchange(other.file_, -1)) {}

OutputFile::~OutputFile() {
    if (file_ >= 0) ::close(file_);
    if (!temporary_.empty()) ::unlink(temporary_.c_str());
}

void OutputFile::fail(const char* what) {
    if (reason_.empty()) reason_ = because(what, path_);
}

bool OutputFile::flush() {
    if (!ok()) return false;
    if (!writeAll(file_, buffer_.data(), buffer_.size(), off_t(size_ - buffer_.size()))) fail("Can't write");
    buffer_.clear();
    return ok();
}

bool OutputFile::write(std::string_view bytes) {
    if (!ok()) return false;
    if (buffer_.size() + bytes.size() > bufferSize && !flush()) return false;
    if (bytes.size() >= bufferSize) {
        if (!writeAll(file_, bytes.data(), bytes.size(), off_t(size_))) fail("Can't write");
    } else {
        buffer_.append(bytes);
    }
    size_ += bytes.size();
    return ok();
}

bool OutputFile::writeAt(uint64_t position, std::string_view bytes) {
    if (flush() && !writeAll(file_, bytes.data(), bytes.size(), off_t(position))) fail("Can't write");
    return ok();
}

Result<void> OutputFile::close() {
    flush();
    if (file_ >= 0 && ::close(std::exchange(file_, -1)) != 0) fail("Can't write");
    if (!ok()) return Failure{reason_};
    return {};
}

Result<void> OutputFile::commit() {
    if (auto closed = close(); !closed) return closed;
    if (::rename(temporary_.c_str(), path_.c_str()) != 0) {
        fail("Can't write");
        return Failure{reason_};
    }
    temporary_.clear();
    return {};
}

Result<void> writeWhereNamed(const fs::path& named, const std::function<Result<void>(const fs::path& path)>& write) {
    if (auto stays = staysInFence(named); !stays) return stays;
    struct stat there {};
    if (::stat(named.c_str(), &there) != 0 || S_ISREG(there.st_mode) || S_ISDIR(there.st_mode)) {
        fs::path target = named;
        std::error_code error;
        for (int links = 0; links < 40 && fs::is_symlink(target, error); ++links) target = target.parent_path() / fs::read_symlink(target, error);
        auto written = write(target);
        if (written) return written;
        std::string reason = written.reason();
        if (size_t at = reason.find(target.string()); target != named && at != reason.npos) reason.replace(at, target.string().size(), named.string());
        return Failure{reason};
    }
    const TemporaryFolder folder;
    const fs::path whole = folder.path() / named.filename();
    if (auto written = write(whole); !written) return written;
    auto bytes = MappedFile::open(whole);
    if (!bytes) return bytes.failure();
    const int device = ::open(named.c_str(), O_WRONLY | O_CLOEXEC);
    bool done = device >= 0;
    for (std::string_view rest = bytes->text(); done && !rest.empty();) {
        const ssize_t count = ::write(device, rest.data(), rest.size());
        if (count > 0) rest.remove_prefix(size_t(count));
        else done = count < 0 && errno == EINTR;
    }
    Failure failure{because("Can't write", named)};
    if (device >= 0) ::close(device);
    if (!done) return failure;
    return {};
}

Result<void> writeFile(const fs::path& path, std::string_view bytes) {
    OutputFile file(path);
    file.write(bytes);
    return file.commit();
}

void copyFile(const fs::path& from, const fs::path& to, bool byLink) {
    const auto held = InputFile::hold(from);
    if (!held) throw std::runtime_error(held.reason());
    if (auto stays = staysInFence(to, LastPart::Itself); !stays) throw std::runtime_error(stays.reason());
    if (byLink && ::linkat(AT_FDCWD, held->name().c_str(), AT_FDCWD, to.c_str(), AT_SYMLINK_FOLLOW) == 0) return;
    const auto file = InputFile::open(from);
    if (!file) throw std::runtime_error(file.reason());
    fs::copy_file(file->name(), to);
}

bool tellsOfFullDisk(std::string_view reason) {
    return reason.ends_with(std::strerror(ENOSPC)) || reason.ends_with(std::strerror(EDQUOT));
}

void syncToDisk(const fs::path& folder) {
    int file = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (file < 0) return;
    syncfs(file);
    ::close(file);
}

bool syncFile(const fs::path& path) {
    int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return false;
    bool safe = fdatasync(file) == 0;
    return ::close(file) == 0 && safe;
}

Result<std::string> readFile(const fs::path& path, uint64_t most) {
    const auto file = InputFile::open(path);
    if (!file) return file.failure();
    if (file->size() > most) return Failure{"\"" + visible(path) + "\" is too large"};
    std::string bytes;
    bytes.reserve(size_t(file->size()) + 1);
    for (;;) {
        size_t before = bytes.size();
        bytes.resize(std::max(bytes.capacity(), before + 65536));
        ssize_t count = ::read(file->file_, bytes.data() + before, bytes.size() - before);
        bytes.resize(before + size_t(std::max<ssize_t>(count, 0)));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return Failure{because("Can't read", path)};
        if (count == 0) return bytes;
        if (bytes.size() > most) return Failure{"\"" + visible(path) + "\" is too large"};   // it grows
    }
}

bool isWorkingFile(const fs::path& path) {
    const std::string name = path.filename();
    if (name == "views" && path.parent_path().filename() == "zol") return true;   // the photographs a second time, for one reconstruction
    return name.starts_with(hiddenStart) || name == ".processing" || name == ".replaced" || name == ".recording";
}

void removeAbandoned(const fs::path& folder) {
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        std::string name = entry->path().filename();
        if (!name.starts_with(hiddenStart)) continue;
        auto process = pid_t(std::atoi(name.c_str() + hiddenStart.size()));
        if (process <= 0 || ::kill(process, 0) == 0 || errno != ESRCH) continue;
        // The writer may run on another machine or in a container of its own.
        std::error_code ignored;
        auto age = fs::file_time_type::clock::now() - entry->last_write_time(ignored);
        if (!ignored && age > std::chrono::hours(24)) fs::remove_all(entry->path(), ignored);
    }
}

TemporaryFolder::TemporaryFolder(const fs::path& neighbour) {
    path_ = neighbour.empty() ? fs::temp_directory_path() / ("orvalis" + hiddenName()) : neighbour / hiddenName();
    if (auto stays = staysInFence(path_, LastPart::Itself); !stays) throw std::runtime_error(stays.reason());
    fs::create_directory(path_);
}

TemporaryFolder::~TemporaryFolder() {
    std::error_code ignored;
    fs::remove_all(path_, ignored);
}

Result<InputFile> InputFile::hold(const fs::path& path) {
    InputFile held(::open(path.c_str(), O_PATH | O_CLOEXEC), 0);
    if (held.file_ < 0) return Failure{because("Can't read", path)};
    if (auto stays = staysInFence(path, held.file_); !stays) return stays.failure();
    struct stat info {};
    if (fstat(held.file_, &info) != 0 || !S_ISREG(info.st_mode)) return Failure{"\"" + visible(path) + "\" is not a file"};
    held.size_ = uint64_t(info.st_size);
    return held;
}

Result<InputFile> InputFile::open(const fs::path& path) {
    const auto held = hold(path);
    if (!held) return held.failure();
    InputFile file(::open(held->name().c_str(), O_RDONLY | O_CLOEXEC), held->size());
    if (file.file_ < 0) return Failure{because("Can't read", path)};
    if (isMostlyEmpty(file.file_, off_t(file.size()))) return Failure{"\"" + visible(path) + "\" has hardly any content for its size"};
    return file;
}

std::string InputFile::name() const { return "/proc/self/fd/" + std::to_string(file_); }

InputFile::~InputFile() {
    if (file_ >= 0) ::close(file_);
}

size_t InputFile::readAt(uint64_t position, char* to, size_t size) const {
    size_t done = 0;
    while (done < size) {
        ssize_t count = pread(file_, to + done, size - done, off_t(position + done));
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        done += size_t(count);
    }
    return done;
}

Result<MappedFile> MappedFile::open(const fs::path& path) {
    auto file = InputFile::open(path);
    if (!file) return file.failure();
    void* data = nullptr;
    size_t size = size_t(file->size());
    if (size) data = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file->file_, 0);
    if (data == MAP_FAILED) return Failure{because("Can't read", path)};
    if (size) madvise(data, size, MADV_WILLNEED);
    return MappedFile(static_cast<const char*>(data), size);
}

MappedFile::MappedFile(MappedFile&& other) noexcept
    : data_(std::exchange(other.data_, nullptr)), size_(std::exchange(other.size_, 0)) {}

MappedFile::~MappedFile() {
    if (data_) munmap(const_cast<char*>(data_), size_);
}
