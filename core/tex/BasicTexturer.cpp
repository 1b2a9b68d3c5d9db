#include "core/tex/BasicTexturer.h"

Result<void> BasicTexturer::load_frames(const std::string&, const char*) {
    imageNames_.clear();
    cameras_.clear();
    return Failure{"fixme basic texturer"};
}

Result<void> processFrames_arkit(const std::string& scanFolder, const std::string&) { return BasicTexturer().load_frames(scanFolder, "none"); }

Result<void> processFrames_SparseICP(const std::string& framesFolder, const std::string&) { return BasicTexturer().load_frames(framesFolder, "none"); }
