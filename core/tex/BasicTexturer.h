#pragma once

#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"

#include <map>
#include <string>
#include <vector>

/// An unfinished texturer, which can't load frames yet. `texture_mesh` is the one to use.
class BasicTexturer {
public:
    virtual ~BasicTexturer() = default;

    /// Forgets what was loaded, and fails.
    Result<void> load_frames(const std::string& framesFolder, const char* option);

    const std::vector<Camera2>& cameras() const { return cameras_; }
    const std::vector<std::string>& imageNames() const { return imageNames_; }

protected:
    struct CachedImage {
        Pixels8 pixels;
        std::string path;
    };
    int mode_ = 1, limit_ = 50;
    std::vector<Camera2> cameras_;
    std::vector<std::string> imageNames_;
    std::map<std::string, CachedImage> imageCache_;
};

/// Trials of that texturer with the frames of a folder. They fail as it does, and write nothing.
Result<void> processFrames_arkit(const std::string& scanFolder, const std::string& outPath);
Result<void> processFrames_SparseICP(const std::string& framesFolder, const std::string& outPath);
