#pragma once

#include "core/base/Job.h"
#include "core/base/Pixels.h"
#include "core/base/Result.h"

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace zol {

/// One photograph of a scene folder: a folder with "meta.ini" and images. Safe from several threads.
class View {
public:
    /// Throws util::FileException when there is no such view.
    explicit View(const std::string& path);

    int get_id() const;                      ///< -1 when it isn't told
    std::string get_name() const;            ///< of the frame's record, such as "frame_00012"
    /// The view's image of that name ("original"), read when first asked for. Null when there is none or it can't be
    /// read, which the log tells.
    std::shared_ptr<const Pixels8> get_image(const std::string& name);
    /// Its size, from the file's header.
    std::optional<ImageSize> get_size(const std::string& name) const;
    /// Releases the images that no one else holds; returns how many.
    int cache_cleanup();

private:
    std::string file_of(const std::string& name) const;   ///< empty when there is none

    std::string path_;
    std::map<std::string, std::string> meta_;   ///< "section.key"
    std::mutex mutex_;
    std::map<std::string, std::shared_ptr<const Pixels8>> images_;
};

class Scene {
public:
    /// Opens a scene folder with all its views, by their ids. Throws util::Exception.
    static std::shared_ptr<Scene> load(const std::string& path);

    const std::string& get_path() const { return path_; }
    const std::vector<std::shared_ptr<View>>& get_views() const { return views_; }
    void cache_cleanup();

private:
    std::string path_;
    std::vector<std::shared_ptr<View>> views_;
};

}

/// Builds a scene folder from a scan: a view for each frame that `LoadAll` gives when it asks for photographs, in the
/// same order. Photographs are linked, not copied, where the disk can. Returns the number of views.
Result<size_t> make_scene(const std::string& scan_folder, const std::string& scene_folder, const Job& job = {});
