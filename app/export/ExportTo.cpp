#include "app/export/ExportTo.h"

#include "app/export/ScanSnapshot.h"
#include "app/storage/AppSettings.h"
#include "app/storage/FolderCopy.h"
#include "app/storage/OwnNames.h"
#include "app/storage/ScanRun.h"
#include "core/base/CharacterText.h"
#include "core/base/OutputFile.h"
#include "core/exporters/ZipArchive.h"

#include <algorithm>
#include <cerrno>
#include <new>

namespace fs = std::filesystem;

namespace {
const Failure cancelled = Failure::cancelled();

/// What an export's files are called without their ending, or the archive that holds them.
std::string baseName(const Scan& scan, const ExportFormat& format, const ExportOptions& options, bool archive) {
    const std::string otherwise = options.modelName.value_or(scan.url.filename());
    const bool withTime = options.appendDateToName && (archive || format.type != ExportType::USDZ);  // a package is known by its title
    std::string name = scan.exportFileName({}, otherwise, withTime, options.forceDefaultTitle);
    if (!options.appendDateToName) {
        std::string kind = format.name();
        if (!archive) kind.erase(0, std::string_view(format.extension).size());  // "las-geo" and "xyzrgb" begin with their endings
        if (!kind.empty() && kind[0] != '-') kind.insert(0, "-");
        std::replace(kind.begin(), kind.end(), '-', '_');
        constexpr size_t longest = 240;  // leaves room for a number and the ending
        name = std::string(withinBytes(name, longest - kind.size())) + kind;
    }
    return whitespaceToUnderscores(name);  // OBJ files name their neighbours, and many readers stop at a blank
}

/// "Chair 2". Names that stand within a file have no blank.
std::string numbered(const std::string& name, int number, char separator) {
    return number == 1 ? name : name + separator + std::to_string(number);
}

bool sameFile(const fs::path& a, const fs::path& b) {
    std::error_code error;
    if (fs::file_size(a, error) != fs::file_size(b, error) || error) return false;
    auto first = MappedFile::open(a), second = MappedFile::open(b);
    return first && second && first->text() == second->text();
}

std::vector<fs::path> contents(const fs::path& folder) {
    std::vector<fs::path> names;
    for (fs::recursive_directory_iterator entry(folder), end; entry != end; ++entry) {
        if (isWorkingFile(entry->path())) entry.disable_recursion_pending();
        else names.push_back(entry->path().lexically_relative(folder));
    }
    std::sort(names.begin(), names.end());
    return names;
}

/// Whether two files, or two folders with all they hold, are the same.
bool same(const fs::path& a, const fs::path& b) {
    if (!fs::is_directory(a)) return fs::is_regular_file(b) && sameFile(a, b);
    if (!fs::is_directory(b)) return false;
    const auto names = contents(a);
    return names == contents(b) && std::all_of(names.begin(), names.end(), [&](const fs::path& name) {
        return fs::is_directory(a / name) ? fs::is_directory(b / name) : sameFile(a / name, b / name);
    });
}

/// Moves files to where no other file is or an equal one. False when a name is taken; then nothing has moved.
bool place(const ExportedFiles& made, const ExportedFiles& targets) {
    std::vector<size_t> moved;
    auto takeBack = [&] {
        std::error_code ignored;
        for (size_t i : moved) fs::rename(targets[i], made[i], ignored);
    };
    for (size_t i = 0; i < made.size(); ++i) {
        const int error = renameToFree(made[i], targets[i]);
        if (!error) {
            moved.push_back(i);
            continue;
        }
        const bool taken = error == EEXIST || error == ENOTEMPTY || error == ENOTDIR || error == EISDIR;
        if (taken && same(made[i], targets[i])) continue;
        takeBack();
        if (!taken) throw fs::filesystem_error("rename", targets[i], {error, std::generic_category()});
        return false;
    }
    return true;
}

/// The work's folders are hidden ones: the user knows where the files would have been.
std::string withoutHidden(std::string text, const fs::path& work, const fs::path& folder) {
    const std::string hidden = work.string(), known = folder.string();
    for (size_t at = 0; (at = text.find(hidden, at)) != text.npos; at += known.size()) {
        text.replace(at, hidden.size(), known);
        const size_t inner = at + known.size();  // a writer's own
        if (text.compare(inner, 10, "/.writing-") == 0) text.erase(inner, text.find_first_of("/\"", inner + 1) - inner);
    }
    return text;
}

Result<ExportedFiles> exportInto(const fs::path& work, const Scan& scan, const std::string& name, const std::string& archiveName,
                                 const ExportFormat& format, const ExportOptions& options, const fs::path& folder, const Job& job) {
    ExportTarget target{work, name, options.zipFilesEnabled};
    auto made = format.write(scan, options, target, job.part(0, 0.7f));
    if (!made) return made;
    if (made->empty()) return Failure{"There is nothing to export"};
    if (job.cancelled()) return cancelled;

    if (options.zipFilesEnabled) {
        const fs::path archive = work / (archiveName + ".zip");
        if (const auto mesh = scan.meshURL())  // archives hold the files' times, and the same model makes the same archive
            for (const fs::path& file : *made) if (file.parent_path() == work) fs::last_write_time(file, fs::last_write_time(*mesh));
        if (auto packed = writeZipArchive(*made, archive, job.part(0.7f, 1)); !packed) return packed.failure();
        made = ExportedFiles{archive};
    } else if (format.type == ExportType::FOLDER) {
        const fs::path copy = work / scan.url.filename();
        fs::create_directory(copy);
        copyFolder(scan.url, copy, false, job.part(0.7f, 1));
        made = ExportedFiles{copy};
    }

    const bool together = made->size() > 1;
    for (int number = 1;; ++number) {
        if (job.cancelled()) return cancelled;
        ExportedFiles targets;
        for (const fs::path& file : *made) {
            const std::string ending = fs::is_directory(file) ? "" : file.extension().string();
            const std::string base = together ? name : ending.empty() ? file.filename().string() : file.stem().string();
            targets.push_back(folder / (numbered(base, number, together ? '_' : ' ') + ending));
        }
        if (together && number > 1) {  // they name each other
            target.name = numbered(name, number, '_');
            for (const fs::path& file : *made) fs::remove(file);
            made = format.write(scan, options, target, job.part(0.7f, 1));
            if (!made) return made;
        }
        if (place(*made, targets)) return targets;
    }
}

Failure unwritable(const fs::path& folder, const std::error_code& error) {
    return Failure{"Can't write into \"" + folder.string() + "\": " + error.message()};
}

Result<ExportedFiles> exportIntoExisting(const Scan& scan, const ExportFormat& format, const ExportOptions& options, const fs::path& folder, const Job& job) {
    removeAbandoned(folder);
    std::optional<TemporaryFolder> work;
    try {
        work.emplace(fs::absolute(folder));
        const bool all = format.type == ExportType::FOLDER || format.type == ExportType::POINTCLOUD_LAS_GEO;  // that reads every frame's place
        auto snapshot = ScanSnapshot::take(scan, all ? ScanSnapshot::All : ScanSnapshot::Models, work->path());
        if (!snapshot) return snapshot.failure();
        if (format.type == ExportType::FOLDER)
            if (auto own = forgetUpload(snapshot->scan().url); !own) return own.failure();
        auto files = exportInto(work->path(), snapshot->scan(), baseName(scan, format, options, false), baseName(scan, format, options, true), format,
                                options, folder, job);
        if (files && format.type == ExportType::FOLDER) noteLeftOut(scan.url, job);
        if (files) return files;
        return Failure{job.cancelled() ? cancelled.reason : withoutHidden(withoutHidden(files.reason(), work->path(), folder), snapshot->scan().url, scan.url)};
    } catch (const fs::filesystem_error& failed) {
        return unwritable(folder, failed.code());
    } catch (const std::bad_alloc&) {
        return Failure{"There isn't enough memory for this export"};
    } catch (const std::exception& failed) {
        return Failure{work ? withoutHidden(failed.what(), work->path(), folder) : failed.what()};
    }
}
}

bool zipsAlways(const Scan& scan, ExportType type) {
    return (type == ExportType::OBJ || type == ExportType::DAE) && AppSettings::alwaysZipObjFiles.get() && scan.hasTexturedModel();
}

Result<ExportedFiles> exportTo(const Scan& scan, const ExportFormat& format, const ExportOptions& options, const fs::path& folder, const Job& job) {
    std::error_code error, ignored;
    std::vector<fs::path> missing;
    for (fs::path path = fs::absolute(folder, ignored); !path.empty() && !fs::exists(path, ignored); path = path.parent_path()) missing.push_back(path);
    fs::create_directories(folder, error);
    Result<ExportedFiles> files = fs::is_directory(folder, ignored) ? exportIntoExisting(scan, format, options, folder, job)
                                  : error ? unwritable(folder, error) : Failure{"\"" + folder.string() + "\" is not a folder"};
    if (!files) for (const fs::path& path : missing) fs::remove(path, ignored);  // unless someone else put something there
    return files;
}

Result<void> keepUSDZ(const Scan& scan, const Job& job) {
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    const auto made = exportTo(scan, exportFormat(ExportType::USDZ), {}, run->folder(), job);
    if (!made) return made.failure();
    // One file needs no exchange, whose journal takes no name that a title has made.
    syncToDisk(run->folder());
    std::error_code error;
    fs::rename(made->front(), scan.usdzURL(), error);
    if (error) return Failure{"The result can't be put in place: " + error.message()};
    return {};
}
