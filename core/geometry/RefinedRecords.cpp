#include "core/geometry/RefinedRecords.h"

#include "core/base/Log.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PoseFiles.h"

#include <algorithm>
#include <stdexcept>

ScanRecords::ScanRecords(const std::string& scanFolder, const Job& job) {
    try {
        LoadedFrames frames = LoadWithPosesInUse(scanFolder);
        frames.tell(job);
        all_ = std::move(frames);
    } catch (const std::runtime_error& error) {
        logLine(error.what());   // there is no photograph
    }
    for (size_t i = 0; i < all_.size(); ++i)
        if (!all_[i].imagePath.empty() && !all_[i].depthPath.empty()) photographed.push_back(all_[i]), places_.push_back(i);
}

Result<void> ScanRecords::check() const {
    if (all_.empty()) return Failure{"The scan has no photograph that can be read"};
    if (std::none_of(all_.begin(), all_.end(), [](const FrameData& frame) { return !frame.depthPath.empty(); }))
        return Failure{"The scan keeps no depth, which better poses need"};
    if (photographed.size() < 2) return Failure{"Fewer than two photographs of the scan have depth"};
    return {};
}

Result<void> ScanRecords::write(RefinedPoses refined, const std::string& folder, PoseReport& report) {
    fitToRecorded(refined, photographed);
    RefinedPoses poses(all_.size());
    std::vector<double> moves;
    for (size_t i = 0; i < places_.size(); ++i) {
        poses[places_[i]] = refined[i];
        if (refined[i]) moves.push_back(double((refined[i]->topRightCorner<3, 1>() - photographed[i].camera.position).norm()));
    }
    std::sort(moves.begin(), moves.end());
    if (!moves.empty()) report.medianMove = moves[moves.size() / 2], report.farthestMove = moves.back();
    applyRefinedPoses(poses, all_);
    return SaveFramesWithPoses(all_, folder);
}
