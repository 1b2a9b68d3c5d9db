#pragma once

#include "core/base/Result.h"
#include "core/geometry/PoseFit.h"
#include "core/geometry/RefinedRecords.h"

/// One run that looks for better poses of a scan. What it finds counts only when the frames then fit each other better than
/// with the poses in use.
class PoseRun {
public:
    /// Reads the scan and closes its jumps. Fails with a sentence for the user when no run can help such a scan.
    static Result<PoseRun> begin(const std::string& scanFolder, bool sensorOffset, const Job& job);

    /// The photographs with depth, in the best poses so far.
    const std::vector<FrameData>& frames() const { return frames_; }

    /// New poses for `frames()`, with what the search for them tells.
    void offer(const Poses& poses, const PoseReport& found);
    /// Lets the depth and the photographs of all pairs settle, from the best poses so far.
    void settle(const Job& job);

    /// Writes the records of all frames with the best poses into `outputFolder`. Fails when those in use are the best.
    Result<PoseReport> finish(const std::string& outputFolder);

private:
    PoseRun(ScanRecords records, const FitScale& scale) : records_(std::move(records)), scale_(scale), frames_(records_.photographed) {}
    void goOnFrom(const Poses& poses);

    ScanRecords records_;
    FitScale scale_;
    std::vector<FrameData> frames_;
    std::vector<FitView> views_;
    std::vector<ImagePair> solved_, judged_;
    std::vector<std::optional<double>> inUse_, latest_;   ///< misfits of the judged pairs, with the poses in use and those of `frames_`
    struct Best {
        Poses poses;
        std::vector<std::optional<double>> misfits;
        PoseReport report;
    };
    std::optional<Best> best_;
    bool jumped_ = false;                           ///< photographs speak against a step of the poses in use
    bool allFit_ = false;                           ///< something that was offered closed no jump and made no pair worse
};
