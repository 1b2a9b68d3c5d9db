// A saved scan as a source of frames.
#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/FrameRecord.h"
#include "core/geometry/PoseFiles.h"
#include "platform/ar/Plate.h"
#include "platform/ar/Frame.h"
#include "platform/queues/BackgroundQueue.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <map>

namespace fs = std::filesystem;

namespace ar {
namespace {
// Bounds both the size of real photographs and the one that is worked out from the intrinsics.
constexpr int largestPhotograph = 16384;                        // pixels a side
// The first is also the spacing of frames whose records hold no time.
constexpr double betweenRecordings = 0.2, longestPause = 10;    // seconds
constexpr double smoothInterval = 1.0 / 30;                     // seconds
constexpr size_t seriousDamage = 5;                             // frames in a row

/// What a smooth replay shows of a moment.
struct View {
    PlatePtr first, second;
    float share = 0;
    Eigen::Vector3f eye = Eigen::Vector3f::Zero();
    SceneryPtr scenery() const { return first || second ? between(first, second, share, eye) : nullptr; }
};

// The content of a moment that was never recorded: it has neither colour nor depth, only the
// scenery mixed from the photographs around it.
struct BetweenContent final : FrameContent {
    View view;
    bool hasColour() const override { return false; }
    bool hasDepth() const override { return false; }
    Pixels8 colour(int) const override { return {}; }
    std::optional<Depth> depth(const DepthReading&) const override { return {}; }
    SceneryPtr scenery() const override { return view.scenery(); }
};

class ReplayedContent final : public FrameContent {
public:
    View view;
    SceneryPtr scenery() const override { return view.scenery(); }
    ReplayedContent(const fs::path& folder, const std::string& number, ImageSize photograph)
        : colour_(folder / ("frame_" + number + ".jpg")), depth_(folder / ("depth_" + number + ".png")), confidence_(folder / ("conf_" + number + ".png")),
          photograph_(photograph) {
        // A photograph that is missing or has another size than the scan's counts as no colour,
        // because the frame's intrinsics are checked against that one size.
        auto size = readImageSize(colour_);
        hasColour_ = size && *size == photograph;
    }
    bool hasColour() const override { return hasColour_; }
    Pixels8 colour(int width) const override {
        // Decodes at the smallest size that is still wide enough, down to an eighth, and resizes
        // the rest. For 640 out of 4032 pixels it stops at a quarter, 1008 wide, as an eighth
        // would give only 504.
        int reduce = 1;
        while (reduce < 8 && photograph_.width / (reduce * 2) >= width) reduce *= 2;
        auto image = readImage(colour_, 3, reduce);
        if (!image) return {};
        return image->width == width ? std::move(*image) : resized(*image, width, width * image->height / image->width);
    }
    /// Reads the depth; without it the frame is of no use.
    Result<void> load() {
        auto size = readImageSize(depth_);
        if (!size) return size.failure();
        auto stored = readImage16(depth_);
        if (!stored) return stored.failure();
        // The confidence made here stays in place if the file is missing, can't be read or differs
        // in size from the depth.
        stored_ = {PixelsF(stored->width, stored->height), Pixels8(stored->width, stored->height, 1, 2), Pixels8(stored->width, stored->height)};
        // The file holds whole millimetres: 1500 becomes 1.5 m.
        for (size_t i = 0; i < stored->data.size(); ++i) stored_.metres.data[i] = float(stored->data[i]) / 1000;
        if (auto levels = readImageSize(confidence_); levels && *levels == *size)
            if (auto confidence = readImage(confidence_, 1, 1, limits::depthPixels)) stored_.confidence = std::move(*confidence);
        return {};
    }
    std::optional<Depth> depth(const DepthReading& reading) const override {
        // Works on a copy, so that the same frame can be read again with another offset.
        Depth depth = stored_;
        // Saved depth reads too far by the offset that fades out.
        if (reading.offset == Offset::Fading) return depth;
        // The saved offset comes off first, and only then the constant one goes on. Pixels of 0
        // have no depth and must stay 0, so they don't get the 35 mm.
        depth.metres = withoutOffset(std::move(depth.metres), Offset::Fading);
        if (reading.offset == Offset::Constant)
            for (float& metres : depth.metres.data) metres += metres > 0 ? 0.035f : 0;
        return depth;
    }

private:
    fs::path colour_, depth_, confidence_;
    ImageSize photograph_;
    bool hasColour_;
    Depth stored_;
};

// Gives the frames in order, and in a smooth replay also moments between them. `replayedSource`
// fills the public fields and lines up the times before the first call of `next`. From then on
// `next_` is the frame to come, and `next_ - 1` the one given last.
class ReplayedSource final : public FrameSource {
public:
    struct Frame {
        Moment moment;
        std::string number;
    };
    fs::path folder;
    std::string name;
    std::vector<Frame> frames;
    ImageSize photograph;
    size_t damagedRecords = 0;

    std::string place() const override { return name; }
    bool isTracked() const override { return true; }
    std::string failure() const override { return failure_; }
    size_t leftOut() const override { return damagedRecords + damagedImages_; }
    // `damagedRecords` stays, as the records aren't read again. `time_` may stay too: with `next_`
    // at 0 nothing is put in between until a recorded frame has set it.
    void restart() override { next_ = damagedImages_ = 0, failure_.clear(), plates_.clear(); }
    bool smooth = false;

    std::optional<Moment> next() override {
        // Stops one and a half steps short of the next frame, so that no tiny step comes before
        // it. Between frames at 0 and 0.2 s this gives five moments, the last at about 0.167 s.
        // Nothing is put in where the next frame is elsewhere, as there is no way from one
        // recording to the other.
        if (smooth && next_ > 0 && next_ < frames.size() && !frames[next_].moment.elsewhere && time_ + 1.5 * smoothInterval < frames[next_].moment.time) return between();
        // Starts at 0 in each call, and the first good frame ends the call. So a run of damaged
        // frames is judged below only if it reaches the end of the scan.
        size_t inARow = 0;
        std::string reason;
        while (next_ < frames.size()) {
            const Frame& frame = frames[next_++];
            auto content = std::make_shared<ReplayedContent>(folder, frame.number, photograph);
            const auto loaded = content->load();
            if (loaded) {
                Moment moment = frame.moment;
                time_ = moment.time;
                if (smooth) content->view = view(next_ - 1, time_, moment.placeFromCamera);
                moment.content = content;
                return moment;
            }
            logLine("[replay] " + loaded.reason());
            // Keeps the reason of the first in the run, while the log gets each one.
            if (!inARow++) reason = loaded.reason();
            ++damagedImages_;
        }
        // A few damaged frames don't matter, but a recording that is cut off does.
        if (inARow >= seriousDamage || (inARow && damagedImages_ == frames.size())) failure_ = "The scan is damaged: " + reason;
        return {};
    }

private:
    /// On the straight way from the last recorded frame to the next.
    Moment between() {
        // Needs a given frame before and another one after in the same recording, which `next`
        // checks.
        const Moment &before = frames[next_ - 1].moment, &after = frames[next_].moment;
        time_ += smoothInterval;
        // Halfway at 2.1 s between frames at 2.0 and 2.2 s. The times can't be equal here, since
        // `next` asks for a gap.
        const auto share = float((time_ - before.time) / (after.time - before.time));
        const Eigen::Quaternionf a(Eigen::Matrix3f(before.placeFromCamera.topLeftCorner<3, 3>())), b(Eigen::Matrix3f(after.placeFromCamera.topLeftCorner<3, 3>()));
        // Takes over the intrinsics, projection and image size of the frame before. What belongs
        // to that frame alone, its location and its content, is cleared or replaced below.
        Moment moment = before;
        moment.time = time_, moment.recorded = moment.elsewhere = false, moment.location.reset();
        moment.placeFromCamera.topLeftCorner<3, 3>() = a.slerp(share, b).toRotationMatrix();
        moment.placeFromCamera.block<3, 1>(0, 3) += share * (after.placeFromCamera - before.placeFromCamera).block<3, 1>(0, 3);
        auto content = std::make_shared<BetweenContent>();
        content->view = view(next_ - 1, time_, moment.placeFromCamera);
        moment.content = content;
        return moment;
    }

    /// From the photographs before and after, as frame `now` is the last recorded one.
    View view(size_t now, double time, const Eigen::Matrix4f& pose) {
        auto photographed = [&](size_t i) { std::error_code none; return fs::exists(folder / ("frame_" + frames[i].number + ".jpg"), none); };
        std::optional<size_t> first, second;
        // Looks at frame `now` itself first, then back. A frame marked `elsewhere` begins its
        // recording, so it may still serve, but nothing before it.
        for (size_t i = now + 1; i-- > 0 && !first;) {
            if (photographed(i)) first = i;
            if (frames[i].moment.elsewhere) break;
        }
        // Forwards, the frame marked `elsewhere` already belongs to the next recording, so the
        // search ends before it.
        for (size_t i = now + 1; i < frames.size() && !frames[i].moment.elsewhere && !second; ++i)
            if (photographed(i)) second = i;
        View view{first ? plate(*first) : nullptr, second ? plate(*second) : nullptr, 0, pose.block<3, 1>(0, 3)};
        // Counts between the two photographs, which may lie further apart than the recorded
        // frames. With only one of them the share stays 0.
        if (first && second) view.share = float((time - frames[*first].moment.time) / (frames[*second].moment.time - frames[*first].moment.time));
        // Comes after both plates were fetched, so that those still in use aren't made again. A
        // side without a photograph is an empty optional, which equals no entry.
        std::erase_if(plates_, [&](const auto& entry) { return entry.first != first && entry.first != second; });
        return view;
    }

    PlatePtr plate(size_t i) {
        PlatePtr& plate = plates_[i];
        if (!plate) {
            const Moment& moment = frames[i].moment;
            // The function owns its content, so it doesn't depend on this source still being
            // there. It gives empty parts if the photograph or the depth can't be used; `load` has
            // to come before `depth`, which copies what was loaded.
            plate = std::make_shared<Plate>(moment.placeFromCamera, moment.intrinsics, photograph, [content = std::make_shared<ReplayedContent>(folder, frames[i].number, photograph), width = photograph.width / 2] {
                if (!content->hasColour() || !content->load()) return Plate::Parts{};
                return Plate::Parts{content->colour(width), content->depth({.offset = Offset::None})->metres};
            });
            // Copies the pointer, so the plate outlives its removal from `plates_` while the work
            // is still running.
            runInBackground(Priority::UserInitiated, [plate] { (void)plate->item(); });   // ready before it is looked at
        }
        return plate;
    }

    size_t next_ = 0, damagedImages_ = 0;
    double time_ = 0;                     ///< of the last frame that was given
    std::map<size_t, PlatePtr> plates_;   ///< the two around it
    std::string failure_;
};

/// By its first frame, so that a copy of the scan is the same place. World maps hold this name.
std::string nameOf(const fs::path& record) {
    // Takes the values as they stand in the file, before `lineUp` shifts the times. Missing ones
    // appear as null, and the length is limited.
    const auto stored = readJson(record);
    if (!stored) return "scan";
    return ("scan " + stored->value("time", nlohmann::json()).dump() + " " + stored->value("cameraPoseARFrame", nlohmann::json()).dump()).substr(0, 1000);
}

/// The times of several recordings, one after the other.
void lineUp(std::vector<ReplayedSource::Frame>& frames) {
    // Needs at least one frame; the first comes to 0 and is never elsewhere. Times of 100, 100.5,
    // 3 and 3.5 become 0, 0.5, 0.7 and 1.2: the drop to 3 starts another recording, 0.2 s after
    // the last frame.
    double last = frames.front().moment.time, shift = -last;
    for (auto& frame : frames) {
        const double time = frame.moment.time;
        // Time running backwards or a pause of more than 10 s means that the camera may have been
        // anywhere since.
        frame.moment.elsewhere = time < last || time > last + longestPause;
        if (frame.moment.elsewhere) shift += last + betweenRecordings - time;
        last = time;
        frame.moment.time = time + shift;
    }
}

/// The numbers of the frames with depth, in order.
std::vector<std::string> frameNumbers(const fs::path& scan, std::error_code& error) {
    std::vector<std::string> numbers;
    for (fs::directory_iterator entry(scan, error), end; !error && entry != end; entry.increment(error)) {
        const std::string name = entry->path().filename();
        // Cuts off the 6 characters in front and the 5 behind: "frame_00012.json" gives "00012".
        // Numbers stay text, so that their leading zeros still lead to the other files.
        if (name.starts_with("frame_") && name.ends_with(".json")) numbers.push_back(name.substr(6, name.size() - 11));
    }
    // Shorter ones first, so that 9 comes before 10.
    std::sort(numbers.begin(), numbers.end(), [](const std::string& a, const std::string& b) { return a.size() != b.size() ? a.size() < b.size() : a < b; });
    if (!error) std::erase_if(numbers, [&](const std::string& number) { std::error_code none; return !fs::exists(scan / ("depth_" + number + ".png"), none); });
    return numbers;
}
}

// Empty if the folder can't be listed or none of its records can be read.
std::string placeOfScan(const fs::path& scan) {
    std::error_code error;
    for (const std::string& number : frameNumbers(scan, error))
        if (auto record = FrameRecord::read(scan / ("frame_" + number + ".json"))) return nameOf(scan / ("frame_" + number + ".json"));
    return {};
}

Result<std::unique_ptr<FrameSource>> replayedSource(const fs::path& scan, bool smooth) {
    std::error_code error;
    const std::vector<std::string> numbers = frameNumbers(scan, error);
    if (error) return Failure{"Can't read the scan \"" + scan.string() + "\": " + error.message()};
    if (numbers.empty()) return Failure{"The scan \"" + scan.string() + "\" has no depth images to replay"};

    auto source = std::make_unique<ReplayedSource>();
    source->folder = scan, source->smooth = smooth;
    // The first photograph whose size can be read sets the size for the whole scan.
    bool hasCamera = false;
    for (size_t i = 0; i < numbers.size() && !hasCamera; ++i)
        if (auto size = readImageSize(scan / ("frame_" + numbers[i] + ".jpg"))) source->photograph = *size, hasCamera = true;

    // Each task writes only its own slot, so no lock is needed. The records are judged afterwards
    // and in order, because the size and the missing times depend on those before.
    std::vector<std::optional<FrameRecord>> records(numbers.size());
    parallelFor(numbers.size(), [&](size_t i) {
        if (auto record = FrameRecord::read(scan / ("frame_" + numbers[i] + ".json"))) records[i] = *record;
    }, 16);
    // Told to the user only if no frame is left; by then it is the last flaw found, or this text
    // if no record could be read at all.
    std::string flaw = "its frames can't be read";
    for (size_t i = 0; i < numbers.size(); ++i) {
        if (!records[i]) continue;
        const FrameRecord& record = *records[i];
        ImageSize& size = source->photograph;
        // Without photographs the principal point is taken as the middle of the picture: (960,
        // 720) gives 1920 x 1440. The bound comes first, so that the doubled values stay small
        // enough to round to an int.
        if (!size.width && record.intrinsics && record.intrinsics->topRightCorner<2, 1>().cwiseAbs().maxCoeff() < float(largestPhotograph) / 2)
            size = {int(std::lround(2 * (*record.intrinsics)(0, 2))), int(std::lround(2 * (*record.intrinsics)(1, 2)))};
        std::string found = record.flaw(size);
        if (found.empty() && std::max(size.width, size.height) > largestPhotograph) found = "its photographs are too large";
        if (!found.empty()) {
            logLine("[replay] frame " + numbers[i] + " is left out: " + found);
            flaw = found;
            continue;
        }
        FrameSource::Moment moment;
        // Without a time, frames follow each other by 0.2 s, counted by those accepted so far: the
        // third gets 0.4.
        moment.time = record.time.value_or(double(source->frames.size()) * betweenRecordings);
        // These three are read without a check of their own, so `flaw` has to turn away records
        // that lack them.
        moment.placeFromCamera = *record.cameraPoseARFrame, moment.intrinsics = *record.intrinsics, moment.projection = *record.projectionMatrix;
        moment.imageWidth = size.width, moment.imageHeight = size.height;
        moment.exposureDuration = record.exposureDuration.value_or(-1), moment.cameraGrain = record.cameraGrain.value_or(0);
        if (record.hasGPS.value_or(false))
            moment.location = Location{.latitude = record.latitude.value_or(-1), .longitude = record.longitude.value_or(-1), .altitude = record.altitude.value_or(-1),
                                       .horizontalAccuracy = record.horizontalAccuracy.value_or(-1), .verticalAccuracy = record.verticalAccuracy.value_or(-1),
                                       .time = record.gpsTime.value_or(0)};
        // `hasCamera` is about the whole scan; whether this very frame has a photograph is for its
        // content to say.
        moment.recorded = true, moment.hasCamera = hasCamera;
        if (source->name.empty()) source->name = nameOf(scan / ("frame_" + numbers[i] + ".json"));
        source->frames.push_back({std::move(moment), numbers[i]});
    }
    if (source->frames.empty()) return Failure{"The scan \"" + scan.string() + "\" is damaged: " + flaw};
    source->damagedRecords = numbers.size() - source->frames.size();
    // Has to follow the check for an empty list, as it reads the first frame.
    lineUp(source->frames);
    return std::unique_ptr<FrameSource>(std::move(source));
}

}
