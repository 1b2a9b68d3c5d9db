// What is done with recordings whose program was killed.
#include "app/recording/Journal.h"
#include "app/recording/PointRing.h"
#include "app/storage/JournalState.h"
#include "app/storage/OwnNames.h"
#include "core/base/Fence.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "platform/preferences/Folders.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace fs = std::filesystem;

namespace capture {
namespace {
/// A saved frame's depth, as the sensor gave it.
struct SavedDepth final : ar::FrameContent {
    std::optional<ar::Depth> kept;
    bool hasColour() const override { return false; }
    Pixels8 colour(int) const override { return {}; }
    std::optional<ar::Depth> depth(const ar::DepthReading&) const override { return kept; }
};

/// Every second, third ... pixel of an image that is larger than a sensor's: it may be a small file, and take minutes to fuse.
template <class T>
void thinOut(Pixels<T>& image) {
    constexpr size_t most = 1 << 19;
    if (image.data.size() <= most) return;
    const int step = int(std::ceil(std::sqrt(double(image.data.size()) / most)));
    Pixels<T> thin((image.width + step - 1) / step, (image.height + step - 1) / step);
    const auto middle = [](int i, int few, int many) { return int((2 * int64_t(i) + 1) * many / (2 * few)); };
    for (int y = 0; y < thin.height; ++y)
        for (int x = 0; x < thin.width; ++x)
            thin.at(x, y) = image.at(middle(x, thin.width, image.width), middle(y, thin.height, image.height));
    image = std::move(thin);
}

std::optional<ar::Depth> readDepth(const fs::path& scan, int64_t index) {
    auto stored = readImage16(scan / frameFileName("depth", index, "png"));
    if (!stored) return {};
    ar::Depth depth{PixelsF(stored->width, stored->height), Pixels8(stored->width, stored->height, 1, 2), {}};
    for (size_t i = 0; i < stored->data.size(); ++i) depth.metres.data[i] = float(stored->data[i]) / 1000;
    if (auto levels = readImage(scan / frameFileName("conf", index, "png"), 1, 1, limits::depthPixels); levels && levels->data.size() == stored->data.size()) depth.confidence = std::move(*levels);
    thinOut(depth.metres), thinOut(depth.confidence);
    return depth;
}

/// Whether the file is a picture: a power cut can leave an empty one. Throws when it can't be read just now.
bool isPicture(const fs::path& path) {
    if (readImageSize(path)) return true;
    if (fs::exists(path))
        if (auto file = InputFile::open(path); !file) throw std::runtime_error(file.reason());
    return false;
}

/// Whether a scan has anything that a user would miss. It may come from elsewhere, with the journal of another.
bool holdsSomething(const fs::path& folder) {
    for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
        const fs::path name = entry.path().filename();
        if (!isWorkingFile(name) && (entry.is_directory() || !isOwnName(folder, name.native()))) return true;
        for (const char* ending : {".jpg", ".png", ".obj", ".ply", ".mp4"}) if (name.extension() == ending && name != "thumb_00000.jpg") return true;
    }
    return false;
}

/// Moves what a broken save has left to `aside`, and leaves out frames that didn't reach the disk.
void clear(Recording& recording, const fs::path& aside) {
    const fs::path& folder = recording.scan->url;
    std::set<std::string> wanted{"info.json", "thumb_00000.jpg"};
    std::erase_if(recording.frames, [&](const CameraFrame& frame) {
        bool any = false;
        for (const auto& [kind, extension] : {std::pair{"frame", "jpg"}, {"depth", "png"}, {"conf", "png"}}) {
            const std::string name = frameFileName(kind, frame.frame_index, extension);
            if (isPicture(folder / name)) wanted.insert(name), any |= kind != std::string_view("conf");
        }
        return !any;
    });
    std::vector<fs::path> others;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder))
        if (const std::string name = entry.path().filename(); isOwnName(folder, name) && !wanted.contains(name)) others.push_back(entry.path());
    for (const fs::path& path : others) fs::rename(path, aside / path.filename());
}

void bringBack(const fs::path& aside, const fs::path& folder) {
    std::error_code error;
    std::vector<fs::path> others;
    for (fs::directory_iterator entry(aside, error), end; !error && entry != end; entry.increment(error)) others.push_back(entry->path());
    for (const fs::path& path : others) fs::rename(path, folder / path.filename(), error);
}

/// Gives the depth images to `use` in order, each file once; they are read on all cores. Fails when there are some, but none can be read.
template <class File, class Read, class Use>
Result<void> inOrder(size_t count, const Job& job, File file, Read read, Use use) {
    constexpr size_t atOnce = 64;
    size_t used = 0;
    std::set<fs::path> met;
    for (size_t end = 0; end < count;) {
        std::vector<size_t> next;
        for (uint64_t pixels = 0; end < count && next.size() < atOnce && pixels < limits::depthPixels; ++end) {
            if (!met.insert(file(end)).second) continue;
            next.push_back(end);
            if (const auto size = readImageSize(file(end))) pixels += uint64_t(size->width) * uint64_t(size->height);
        }
        std::vector<decltype(read(size_t()))> images(next.size());
        parallelFor(images.size(), [&](size_t i) { images[i] = read(next[i]); });
        for (auto& image : images) if (image) used += 1, use(image);
        if (!job.report(float(end) / float(count))) return Failure::cancelled();
    }
    if (count && !used) return Failure{"none of its depth images can be read"};
    return {};
}

/// The surface of a `LowRes` recording, as the session had it.
Result<void> reconstruct(Recording& recording, const Job& job) {
    recording.surface = std::make_shared<ar::SceneReconstruction>();
    const std::vector<CameraFrame>& frames = recording.frames;
    ImageSize image{};
    for (size_t i = 0; i < frames.size() && !image.width; ++i)
        if (auto size = readImageSize(recording.scan->url / frameFileName("frame", frames[i].frame_index, "jpg"))) image = *size;
    const auto file = [&](size_t i) { return recording.scan->url / frameFileName("depth", frames[i].frame_index, "png"); };
    return inOrder(frames.size(), job, file, [&](size_t i) -> ar::FramePtr {
        auto content = std::make_shared<SavedDepth>();
        content->kept = readDepth(recording.scan->url, frames[i].frame_index);
        if (!content->kept) return nullptr;
        auto frame = std::make_shared<ar::Frame>();
        frame->worldFromCamera = frames[i].cameraPoseARFrame, frame->intrinsics = frames[i].intrinsics;
        frame->imageWidth = image.width ? image.width : int(std::lround(2 * frames[i].intrinsics(0, 2)));
        frame->imageHeight = image.height ? image.height : int(std::lround(2 * frames[i].intrinsics(1, 2)));
        frame->depthReading = recording.reading;
        frame->content = content;
        return frame;
    }, [&](const ar::FramePtr& frame) { recording.surface->add(frame, true); });
}

/// The surface of a `HighRes` recording, by the engine that the live view uses.
Result<void> fuse(Recording& recording, const std::vector<Journal::DepthFile>& depths, const Job& job) {
    // A surface needs four images. Live there are fifteen a second, here five: what one of them saw must stay.
    constexpr int times = 4;
    std::shared_ptr<OVFusion> engine;
    auto fused = inOrder(depths.size(), job, [&](size_t i) { return depths[i].path; }, [&](size_t i) {
        auto depth = depths[i].read();
        if (depth) thinOut(depth->metres);
        return depth ? std::optional(std::move(*depth)) : std::nullopt;
    }, [&](const std::optional<Journal::Depth>& depth) {
        const DepthFrame frame{depth->metres, {}, depth->intrinsics, depth->worldFromCamera};
        if (!engine) {
            engine = std::make_shared<OVFusion>();
            engine->setup(fusionSetup(frame, depth->image, recording.voxelSize, false));
        }
        for (int i = 0; i < times; ++i) engine->integrate(frame), engine->finish();
    });
    recording.engine = engine;
    return fused;
}
}

Result<SavedRecording> finishRecording(const fs::path& folder, const Job& job) try {
    if (auto fenced = fence(folder); !fenced) return fenced.failure();   // before anything in it is read
    auto journal = Journal::takeOver(folder);
    if (!journal) return journal.failure();
    auto content = (*journal)->read();
    if (!content) return content.failure();
    Recording& recording = content->recording;
    recording.scan = Scan::init(folder);
    recording.journal = *journal;
    if (!recording.scan) return Failure{"\"" + folder.string() + "\" can't be read"};
    if (recording.purpose != AppCaptureMode::normal) recording.project = folder.parent_path();   // the library may have moved
    recording.keepsFolder = holdsSomething(folder);
    if (recording.frames.empty() && content->points.empty() && recording.scan->meshURL()) {   // a finished scan with a stray journal
        recording.journal.reset();
        journal->reset();
        removeJournal(folder);
        return SavedRecording{recording.scan, ""};
    }
    const TemporaryFolder aside(folder);
    struct Undo {
        const fs::path &aside, &folder;
        bool needed = true;
        ~Undo() { if (needed) bringBack(aside, folder); }
    } undo{aside.path(), folder};
    clear(recording, aside.path());

    Result<void> made;
    if (recording.frames.empty()) {
        // Saving takes it away.
    } else if (recording.mode == ScanMode::LowRes) {
        made = reconstruct(recording, job.part(0, 0.7f));
    } else if (recording.mode == ScanMode::HighRes) {
        made = fuse(recording, content->depths, job.part(0, 0.7f));
    } else {
        recording.points = std::make_shared<PointRing>();
        recording.points->add(content->points);
    }
    if (!made) return Failure{made.cancelled() ? made.reason() : "The recording in \"" + folder.string() + "\" can't be finished: " + made.reason()};
    auto saved = saveRecording(recording);
    undo.needed = !saved || !saved->scan;
    if (saved && saved->scan && content->earlierIsGone) saved->notice = "The new part is saved by itself: the earlier scan is gone";
    if (saved) job.report(1);
    return saved;
} catch (const std::exception& error) {
    return Failure{error.what()};
}

std::vector<fs::path> interruptedRecordings() {
    std::vector<fs::path> found;
    auto look = [&](const fs::path& parent, auto&& self, bool projects) -> void {
        std::error_code error;
        for (fs::directory_iterator entry(parent, error), end; !error && entry != end; entry.increment(error)) {
            std::error_code ignored;
            if (!entry->is_directory(ignored)) continue;
            // A link may lead anywhere: such a scan waits until it is opened. Those of a linked project are listed nowhere else.
            if (!entry->is_symlink(ignored) && journalState(entry->path()) == JournalState::Left) found.push_back(entry->path());
            else if (projects && fs::exists(entry->path() / "project.json", ignored) && fence(entry->path())) self(entry->path(), self, false);
        }
    };
    look(documentsFolder(), look, true);
    std::sort(found.begin(), found.end());
    return found;
}

}
