/*
 * Reads and writes scene folders, in which each photograph has its own folder under "views" with a
 * "meta.ini" beside its images. make_scene writes them from the frames of a scan and Scene::load
 * opens them again; the id in "meta.ini" carries the frames' order from one to the other. Opening
 * reads only these records. Pixels are decoded at the first get_image and stay in the view until
 * cache_cleanup finds that no one else holds them. Each view guards its images by its own mutex,
 * while its path and record stay as the constructor set them.
 */
#include "core/scene/Scene.h"

#include "core/base/Log.h"
#include "core/base/NumberText.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/scene/Files.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>

namespace {
namespace system = std::filesystem;

// Blank text gives an empty view: min turns the first npos into the length, and the second npos
// plus 1 wraps to 0.
std::string_view trimmed(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r"), text.size()));
    return text.substr(0, text.find_last_not_of(" \t\r") + 1);
}

/// The values of an INI file by "section.key".
std::map<std::string, std::string> parseIni(std::string_view text) {
    std::map<std::string, std::string> values;
    std::string section;
    while (!text.empty()) {
        const std::string_view line = trimmed(text.substr(0, text.find('\n')));
        // With a newline at position 6, 7 characters go. Without one, npos is cut to size - 1, so
        // the whole rest goes and the loop ends.
        text.remove_prefix(std::min(text.find('\n'), text.size() - 1) + 1);
        if (line.starts_with('[') && line.ends_with(']')) section = line.substr(1, line.size() - 2);
        else if (size_t equals = line.find('='); !line.starts_with('#') && !line.starts_with(';') && equals != std::string_view::npos)
            values[section + "." + std::string(trimmed(line.substr(0, equals)))] = trimmed(line.substr(equals + 1));
    }
    return values;
}

}

namespace zol {
View::View(const std::string& path) : path_(path) {
    auto text = readFile(fs::join_path(path, "meta.ini"));
    if (!text) throw util::FileException(path, text.reason());
    meta_ = parseIni(*text);
}

int View::get_id() const {
    // A missing or unreadable number gives -1, and so does one outside 0 to 999999.
    auto found = meta_.find("view.id");
    long long id;
    return found != meta_.end() && parseNumber(found->second, id) && id >= 0 && id < 1000000 ? int(id) : -1;
}

std::string View::get_name() const {
    auto found = meta_.find("view.name");
    return found != meta_.end() ? found->second : std::string();
}

std::string View::file_of(const std::string& name) const {
    for (const char* extension : {".jpg", ".png"})
        if (std::string path = fs::join_path(path_, name + extension); fs::file_exists(path)) return path;
    return {};
}

std::shared_ptr<const Pixels8> View::get_image(const std::string& name) {
    // The lock is held while the file is read, so a second thread that asks for the same image
    // waits and then finds it here instead of decoding it again. A failure isn't kept: the next
    // call tries the file again.
    std::lock_guard lock(mutex_);
    if (auto cached = images_.find(name); cached != images_.end()) return cached->second;
    const std::string path = file_of(name);
    if (path.empty()) return nullptr;
    auto image = readImage(path, 0);
    if (image) return images_[name] = std::make_shared<Pixels8>(std::move(*image));
    logLine("[scene] " + image.reason());
    return nullptr;
}

std::optional<ImageSize> View::get_size(const std::string& name) const {
    const std::string path = file_of(name);
    const Result<ImageSize> size = path.empty() ? Failure{} : readImageSize(path);
    return size ? std::optional(*size) : std::nullopt;
}

int View::cache_cleanup() {
    std::lock_guard lock(mutex_);
    // A count of 1 means that only the map holds the image. New holders get theirs from get_image,
    // which waits for the same lock.
    return int(std::erase_if(images_, [](auto& image) { return image.second.use_count() == 1; }));
}

std::shared_ptr<Scene> Scene::load(const std::string& path) {
    if (path.empty()) throw util::Exception("Invalid file name given");
    auto scene = std::make_shared<Scene>();
    scene->path_ = path;
    const std::string folder = fs::join_path(path, "views");
    std::error_code failed;
    std::vector<std::string> paths;
    for (system::directory_iterator entry(folder, failed), end; !failed && entry != end; entry.increment(failed))
        if (fs::file_exists(entry->path() / "meta.ini")) paths.push_back(entry->path());
    if (failed) throw util::FileException(folder, "Can't read the folder \"" + folder + "\": " + failed.message());
    // A folder is listed in no certain order. Sorting by path first lets the stable sort below
    // keep views of equal id in path order; those without an id (-1) come first.
    std::sort(paths.begin(), paths.end());
    logFormat("Initializing scene with %zu views...", paths.size());
    for (const std::string& view : paths) scene->views_.push_back(std::make_shared<View>(view));
    std::stable_sort(scene->views_.begin(), scene->views_.end(), [](auto& a, auto& b) { return a->get_id() < b->get_id(); });
    return scene;
}

void Scene::cache_cleanup() {
    int released = 0, affected = 0;
    for (auto& view : views_)
        if (int count = view->cache_cleanup()) released += count, ++affected;
    logFormat("Cleanup: Released %d embeddings in %d of %zu views.", released, affected, views_.size());
}
}

Result<size_t> make_scene(const std::string& scan_folder, const std::string& scene_folder, const Job& job) try {
    const LoadedFrames frames = LoadAll(scan_folder, scan_folder, scan_folder, true, false);
    for (size_t i = 0; i < frames.size(); ++i) {
        if (!job.report(float(i) / float(frames.size()))) return Failure::cancelled();
        char name[32];
        // At least four digits: 12 becomes "view_0012". Beyond 9999 the names no longer sort by
        // number, but load goes by the id.
        std::snprintf(name, sizeof name, "view_%04zu", i);
        const system::path view = system::path(scene_folder) / "views" / name;
        system::create_directories(view);
        copyFile(frames[i].imagePath, view / "original.jpg", true);
        const std::string record = system::path(frames[i].jsonPath).stem();
        // load takes only folders that hold this file, so a view counts once it is written. Views
        // finished before a cancel or failure stay on the disk.
        if (auto written = writeFile(view / "meta.ini", "[view]\nid = " + std::to_string(i) + "\nname = " + record + "\n"); !written)
            return written.failure();
    }
    return frames.size();
} catch (const std::exception& error) {
    return Failure{error.what()};
}
