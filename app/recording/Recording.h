#pragma once

#include "app/storage/Scan.h"
#include "core/Fusion/OVFusion.h"
#include "core/geometry/SaveAnchorReturnInfo.h"
#include "platform/ar/Frame.h"
#include "platform/ar/SceneReconstruction.h"
#include "platform/ar/WorldMap.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace capture {

class Journal;
class PointRing;

/// What a recording is for, and with that where it is stored. The numbers are stored in journals.
enum class AppCaptureMode { normal, initialAlignmentToReference, augmentReferenceScan, captureNewProjectScan };

/// One recording, from its start to its scan. Saving works on it alone, so it can be tried again at any time,
/// whatever the screen and the session have done meanwhile.
struct Recording {
    // Chosen at the start.
    std::shared_ptr<Scan> scan;
    ScanMode mode = ScanMode::LowRes;
    float voxelSize = 0.009f;                        ///< of the fusion, metres
    DepthMaskMode mask = DepthMaskModeNone;
    AppCaptureMode purpose = AppCaptureMode::normal;
    std::filesystem::path project;                   ///< its folder; empty without one
    std::shared_ptr<Scan> earlier;                   ///< is extended by this; may be null
    ar::DepthReading reading;                        ///< how saved depth reads

    // Grows with the recording. All but the map belongs to the frame saver's image queue until that has finished.
    std::optional<ar::WorldMap> worldMap;
    std::vector<CameraFrame> frames;                 ///< those whose images are written, in coordinates of the session
    bool framesLost = false;                         ///< images of some couldn't be written
    std::shared_ptr<Journal> journal;                ///< null without a folder to write into
    bool keepsFolder = false;                        ///< though nothing was recorded: it holds pictures or a model

    // Joins at the stop, by mode. What the save has put into the file `mesh` describes is let go.
    std::shared_ptr<ar::SceneReconstruction> surface;
    std::shared_ptr<IFusion> engine;
    std::shared_ptr<PointRing> points;
    std::optional<SaveAnchorReturnInfo> mesh;

    /// Holds the earlier scan as it is now, whatever becomes of it: its files get second names in the journal's folder.
    /// The new scan gets its notes and code, and the next title. To be called once the journal is begun.
    void takeOverEarlier();
};

/// A recording that was saved, or that turned out to be empty.
struct SavedRecording {
    std::shared_ptr<Scan> scan;   ///< null when nothing was worth keeping
    std::string notice;           ///< to be said all the same
};

/// Turns a stopped recording into its scan. After a failure everything that was recorded is still there, in memory and
/// on disk: call it again. `stage` hears the name of each longer step. Not for the main thread.
Result<SavedRecording> saveRecording(Recording& recording, const std::function<void(const std::string& title)>& stage = {});

/// Turns a recording whose program has ended into the scan that its stop would have made. A recording without a single
/// frame is removed. Fails while the program lives, and when the scan can't be written; nothing is lost then.
Result<SavedRecording> finishRecording(const std::filesystem::path& scanFolder, const Job& job = {});

/// The folders of recordings that wait for `finishRecording`: in the documents folder, and in the projects there.
std::vector<std::filesystem::path> interruptedRecordings();

/// The mean of about 15 of the frames' positions on earth, for the scan's record. Those of 100 m accuracy and worse count
/// only where there are no better ones.
void fillScanInfoFromFrames(ScanInfo& info, const std::vector<CameraFrame>& frames);

}
