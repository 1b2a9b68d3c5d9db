/*
 * Finds the folders for documents, settings, downloads, caches, data, resources and sockets. Most
 * come from a desktop variable, with a default below the home folder; documents and downloads also
 * heed the desktop's user-dirs.dirs. The documents folder alone is remembered, behind a mutex, and
 * can be replaced while the program runs. Finding a folder doesn't create it, except for the
 * sockets folder, which is made and checked on each call.
 */
#include "platform/preferences/Folders.h"

#include "core/base/OutputFile.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <pwd.h>
#include <sstream>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {
// Guards `chosen`, which any thread may ask for or replace.
std::mutex mutex;
// Empty until the first question; documentsFolder then fills it with the default.
fs::path chosen;

fs::path homeFolder() {
    // An empty HOME counts as none. Next comes the system's entry for the user, and "/" if that
    // has no folder either.
    if (const char* home = std::getenv("HOME"); home && *home) return home;
    const passwd* user = getpwuid(getuid());
    return user && user->pw_dir ? user->pw_dir : "/";
}

/// The folder that a variable of the desktop names; relative ones don't count.
fs::path configured(const char* variable, const fs::path& otherwise) {
    const char* value = std::getenv(variable);
    // An empty value fails this test as well.
    return value && *value == '/' ? fs::path(value) : otherwise;
}

fs::path configFolder() { return configured("XDG_CONFIG_HOME", homeFolder() / ".config"); }

/// One of the desktop's folders. It writes a line such as XDG_DOCUMENTS_DIR="$HOME/Dokumente".
fs::path desktopFolder(const std::string& variable, const char* otherwise) {
    // A file that can't be read counts as an empty one and leads to the default.
    auto dirs = readFile(configFolder() / "user-dirs.dirs");
    std::istringstream lines(dirs ? *dirs : "");
    const std::string key = variable + "=\"", home = "$HOME";
    for (std::string line; std::getline(lines, line);) {
        if (!line.starts_with(key)) continue;
        // In the line above the key takes 19 characters and the last quote is at 34, which leaves
        // the 15 of "$HOME/Dokumente". Without a closing quote the difference wraps around to a
        // huge length, and the rest of the line is taken.
        std::string value = line.substr(key.size(), line.rfind('"') - key.size());
        // Joined as strings, because a path joined with the absolute "/Dokumente" would drop the
        // home folder.
        if (value.starts_with(home)) return homeFolder().string() + value.substr(home.size());
        if (value.starts_with("/")) return value;
    }
    return homeFolder() / otherwise;
}
}

fs::path documentsFolder() {
    std::lock_guard lock(mutex);
    // The variable goes before the desktop's file. The subfolder belongs to the default; a folder
    // that was set is used as it is.
    if (chosen.empty()) chosen = configured("XDG_DOCUMENTS_DIR", desktopFolder("XDG_DOCUMENTS_DIR", "Documents")) / "Orvalis";
    return chosen;
}

void setDocumentsFolder(fs::path folder) {
    std::lock_guard lock(mutex);
    // An empty folder brings the default back at the next question. A relative one is fixed now,
    // so a later change of the working directory doesn't move it.
    chosen = folder.empty() ? folder : fs::absolute(folder).lexically_normal();
}

fs::path settingsFolder() { return configFolder() / "orvalis"; }

fs::path downloadsFolder() { return configured("XDG_DOWNLOAD_DIR", desktopFolder("XDG_DOWNLOAD_DIR", "Downloads")); }

fs::path userPath(const std::string& typed) {
    const bool home = typed == "~" || typed.starts_with("~/");
    // "~/x" becomes "x" in the home folder, and so does a plain "x". An absolute path replaces the
    // home folder when joined, so "/tmp/x" stays. "~x" is an ordinary name.
    return (homeFolder() / (home ? fs::path(typed).lexically_relative("~") : fs::path(typed))).lexically_normal();
}

fs::path cacheFolder() { return configured("XDG_CACHE_HOME", homeFolder() / ".cache") / "orvalis"; }

static fs::path dataHome() { return configured("XDG_DATA_HOME", homeFolder() / ".local" / "share"); }
fs::path dataFolder() { return dataHome() / "orvalis"; }
fs::path applicationsFolder() { return dataHome() / "applications"; }

Result<fs::path> socketsFolder() {
    // Without a session's own folder there is a shared one, where others may have been first.
    const fs::path folder = configured("XDG_RUNTIME_DIR", fs::temp_directory_path() / ("runtime-" + std::to_string(getuid()))) / "orvalis";
    // The parent must be made and checked before the folder inside it.
    for (const fs::path& made : {folder.parent_path(), folder}) {
        struct stat found {};
        // An existing folder is no failure here; the check below decides whether it will do.
        if (mkdir(made.c_str(), 0700) != 0 && errno != EEXIST) return Failure{"Can't make \"" + made.string() + "\": " + std::strerror(errno)};
        // lstat doesn't follow links, so a link to a folder is refused too. Rights of 0755 leave
        // 055 under the mask and fail, while 0700 leaves 0.
        if (lstat(made.c_str(), &found) != 0 || !S_ISDIR(found.st_mode) || found.st_uid != getuid() || found.st_mode & 077)
            return Failure{"\"" + made.string() + "\" is open to others"};
    }
    return folder;
}

fs::path resourcesFolder() { return ORVALIS_RESOURCES; }

Result<int64_t> freeDiskSpaceInBytes() {
    // The folder may not exist yet; its nearest existing parent lies on the same disk.
    fs::path folder = documentsFolder();
    // The climb ends at "/" at the latest, which has no relative part. Errors met on the way don't
    // count, since fs::space sets `error` anew.
    std::error_code error;
    while (!fs::exists(folder, error) && folder.has_relative_path()) folder = folder.parent_path();
    auto space = fs::space(folder, error);
    if (error) return Failure{"Can't tell the free space of \"" + folder.string() + "\": " + error.message()};
    // What this user may fill, which can be less than all that is free.
    return int64_t(space.available);
}
