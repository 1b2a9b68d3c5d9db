/*
 * Wraps std::filesystem for callers that hold paths as strings. The checks answer false on an
 * error, and a failed removal passes silently.
 */
#include "core/scene/Files.h"

#include <algorithm>
#include <filesystem>

namespace zol::fs {
namespace {
namespace system = std::filesystem;
}

bool exists(const std::string& path) { std::error_code ignored; return system::exists(path, ignored); }
bool file_exists(const std::string& path) { std::error_code ignored; return system::is_regular_file(path, ignored); }
bool dir_exists(const std::string& path) { std::error_code ignored; return system::is_directory(path, ignored); }
std::string join_path(const std::string& base, const std::string& name) { return system::path(base) / name; }

std::string sanitize_path(const std::string& path) {
    std::string slashed = path;
    // Comes before the normalising, because outside Windows a backslash is an ordinary character
    // of a name.
    std::replace(slashed.begin(), slashed.end(), '\\', '/');
    // Works on the text alone and follows no links; a lone "/" survives the trimming.
    std::string tidy = system::path(slashed).lexically_normal();
    while (tidy.size() > 1 && tidy.ends_with('/')) tidy.pop_back();
    return tidy;
}

void unlink(const std::string& path) { std::error_code ignored; system::remove(path, ignored); }

}
