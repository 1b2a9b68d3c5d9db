#include "core/base/Fence.h"

#include <cerrno>
#include <climits>
#include <fcntl.h>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <string>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {
std::shared_mutex mutex;
std::set<std::string, std::less<>> fenced;

Failure leadsOut(const fs::path& name) { return {"\"" + name.string() + "\" leads out of its scan"}; }

std::string plain(const fs::path& path) {
    const std::string& text = path.native();
    if (text.starts_with('/') && !text.ends_with('/') && text.find("/.") == text.npos && text.find("//") == text.npos) return text;
    std::error_code error;
    const fs::path whole = fs::absolute(path, error).lexically_normal();
    return whole.has_filename() ? whole : whole.parent_path();
}

/// The nearest fenced folder that a plain path begins in; empty without one.
std::string fenceAround(std::string_view path) {
    std::shared_lock lock(mutex);
    while (!fenced.empty() && path.size() > 1) {
        path = path.substr(0, path.rfind('/'));
        if (fenced.contains(path)) return std::string(path);
    }
    return {};
}

/// Where an open file stands, without any link. Empty when the system doesn't tell.
std::string realPath(int file) {
    char text[PATH_MAX];
    const ssize_t length = readlink(("/proc/self/fd/" + std::to_string(file)).c_str(), text, sizeof text);
    return {text, size_t(length > 0 && length < ssize_t(sizeof text) ? length : 0)};
}

std::string realPath(const fs::path& path) {
    const int file = ::open(path.c_str(), O_PATH | O_CLOEXEC);   // opens nothing: neither a pipe nor a device notices
    if (file < 0) return {};
    std::string real = realPath(file);
    ::close(file);
    return real;
}

bool isWithin(const std::string& folder, const std::string& real) {
    return !folder.empty() && real.starts_with(folder) && (real.size() == folder.size() || real[folder.size()] == '/' || folder == "/");
}

bool endsWithin(const fs::path& folder, fs::path path, LastPart last) {
    if (last == LastPart::Itself) path = path.parent_path();
    for (; path.native().size() > folder.native().size(); path = path.parent_path()) {
        if (const std::string real = realPath(path); !real.empty()) return isWithin(realPath(folder), real);
        std::error_code error;
        if ((errno != ENOENT && errno != ENOTDIR) || fs::is_symlink(path, error)) return false;
    }
    return true;
}
}

Result<void> fence(const fs::path& folder) {
    const std::string whole = plain(folder);
    if (auto stays = staysInFence(whole); !stays) return stays;
    if (const fs::path link = whole; isWithin(realPath(link), realPath(link.parent_path())))
        return Failure{"\"" + link.filename().string() + "\" leads to a folder that holds it"};
    std::unique_lock lock(mutex);
    fenced.insert(whole);
    return {};
}

Result<void> staysInFence(const fs::path& path, LastPart last) {
    const std::string whole = plain(path), folder = fenceAround(whole);
    if (folder.empty() || endsWithin(folder, whole, last)) return {};
    return leadsOut(whole.substr(folder.size() + 1));
}

Result<void> staysInFence(const fs::path& path, int file) {
    const std::string whole = plain(path), folder = fenceAround(whole);
    if (folder.empty()) return {};
    const std::string real = realPath(file);
    if (real == whole || isWithin(realPath(folder), real)) return {};
    return leadsOut(whole.substr(folder.size() + 1));
}

Result<fs::path> inside(const fs::path& folder, const fs::path& name, LastPart last) {
    fs::path inner = name.lexically_normal();
    if (!inner.has_filename()) inner = inner.parent_path();
    const bool hasEnd = inner.native().find('\0') != std::string::npos;   // the system would read on to there only
    const bool isPlain = !hasEnd && !inner.empty() && inner.is_relative() && inner != "." && *inner.begin() != "..";
    const fs::path place = folder / inner;
    if (!isPlain || !endsWithin(folder, place, last)) return leadsOut(name);
    return place;
}
