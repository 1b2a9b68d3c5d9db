// Where the frames of a session come from.
#include "core/base/OutputFile.h"
#include "core/geometry/MatrixCoding.h"
#include "core/geometry/PoseFiles.h"
#include "platform/ar/Frame.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace fs = std::filesystem;

namespace ar {
namespace {
constexpr double frameInterval = 1.0 / 30;

// Rendering waits until colour or depth is asked for, so a frame whose images nobody wants costs
// little more than its poses.
class SimulatedContent final : public FrameContent {
public:
    SimulatedContent(const SimulatedWalk& walk, const Eigen::Matrix4f& pose, const Eigen::Matrix4f& poseAtEnd, uint32_t frame)
        : scene_(walk.scene), options_(walk.sensor), pose_(pose), poseAtEnd_(poseAtEnd), frame_(frame) {}
    bool hasColour() const override { return true; }
    Pixels8 colour(int width) const override {
        SimulatedSensor::Options options = options_;
        options.height = width * options_.height / options_.width, options.width = width;
        return SimulatedSensor(scene_, options).colour(pose_, frame_, &poseAtEnd_);
    }
    std::optional<Depth> depth(const DepthReading& reading) const override {
        SimulatedSensor::Options options = options_;
        options.offset = reading.offset, options.depthThroughCentres = reading.throughCentres;
        return SimulatedSensor(scene_, options).depth(pose_, frame_);
    }

private:
    std::shared_ptr<const SimulatedScene> scene_;
    SimulatedSensor::Options options_;
    Eigen::Matrix4f pose_, poseAtEnd_;
    uint32_t frame_;
};

// Everything in a moment follows from count_ and the walk, so two sources made from the same walk
// go through the same times and path positions.
class SimulatedSource final : public FrameSource {
public:
    explicit SimulatedSource(const SimulatedWalk& walk) : walk_(walk), sensor_(walk.scene, walk.sensor) {}
    std::string place() const override { return "scene " + walk_.scene->name(); }
    std::optional<Moment> next() override {
        Moment moment;
        moment.time = double(count_) * frameInterval;
        // The limit itself still belongs to the walk, as only a later time ends it. A length of
        // zero or less means the whole path.
        if (moment.time > (walk_.seconds > 0 ? walk_.seconds : walk_.scene->pathSeconds())) return {};
        // Time goes on for a still sensor while its place on the path stays at 0.
        const double where = walk_.still ? 0 : moment.time;
        moment.placeFromCamera = walk_.scene->handheldPose(where, walk_.path);
        moment.intrinsics = sensor_.intrinsics(), moment.projection = sensor_.projection();
        moment.imageWidth = walk_.sensor.width, moment.imageHeight = walk_.sensor.height;
        moment.exposureDuration = sensor_.exposure(uint32_t(count_)) / 60, moment.cameraGrain = 0.1f * walk_.sensor.imageNoise;
        // The second pose is taken motionBlur further along the path, which gives colour() the
        // movement during the exposure.
        moment.content = std::make_shared<SimulatedContent>(walk_, moment.placeFromCamera, walk_.scene->handheldPose(where + walk_.sensor.motionBlur, walk_.path), uint32_t(count_));
        if (count_ % 30 == 0) moment.location = simulatedLocation(moment.placeFromCamera.block<3, 1>(0, 3), moment.time);
        ++count_;
        return moment;
    }

private:
    SimulatedWalk walk_;
    SimulatedSensor sensor_;
    uint64_t count_ = 0;
};

// Keeps only the paths of a saved frame and reads the images anew at each request, so a long scan
// doesn't fill the memory. Whether there is colour is looked up once, on construction.
class ReplayedContent final : public FrameContent {
public:
    ReplayedContent(const fs::path& folder, const std::string& number, int width) : colour_(folder / ("frame_" + number + ".jpg")),
        depth_(folder / ("depth_" + number + ".png")), confidence_(folder / ("conf_" + number + ".png")), width_(width), hasColour_(fs::exists(colour_)) {}
    bool hasColour() const override { return hasColour_; }
    Pixels8 colour(int width) const override {
        // Picks the strongest reduction that still leaves at least the wanted width. For 1920
        // stored and 400 wanted it is 4, as 480 is enough and 240 is not; resizing then does the
        // rest.
        int reduce = 1;
        while (reduce < 8 && width_ / (reduce * 2) >= width) reduce *= 2;
        auto image = readImage(colour_, 3, reduce);
        if (!image) return {};
        return image->width == width ? std::move(*image) : resized(*image, width, width * image->height / image->width);
    }
    std::optional<Depth> depth(const DepthReading& reading) const override {
        auto stored = readImage16(depth_);
        if (!stored) return {};
        Depth depth{PixelsF(stored->width, stored->height), Pixels8(stored->width, stored->height, 1, 2), Pixels8(stored->width, stored->height)};
        // A missing confidence image, or one with a different number of pixels, leaves the values
        // set above.
        if (auto confidence = readImage(confidence_, 1); confidence && confidence->data.size() == stored->data.size()) depth.confidence = std::move(*confidence);
        // Stored as whole thousandths: 1500 becomes 1.5 metres, and 0 stays 0.
        for (size_t i = 0; i < stored->data.size(); ++i) depth.metres.data[i] = float(stored->data[i]) / 1000;
        // Saved depth reads too far by the offset that fades out.
        if (reading.offset == SimulatedSensor::Offset::Fading) return depth;
        depth.metres = withoutOffset(std::move(depth.metres), SimulatedSensor::Offset::Fading);
        // The constant offset goes on only after the fading one is taken off, so the two don't add
        // up. Pixels at 0 stay there, as otherwise a pixel without depth would turn into a surface
        // at 0.035 metres.
        if (reading.offset == SimulatedSensor::Offset::Constant)
            for (float& metres : depth.metres.data) metres += metres > 0 ? 0.035f : 0;
        return depth;
    }

private:
    fs::path colour_, depth_, confidence_;
    int width_;
    bool hasColour_;
};

// Gives out each saved moment twice, with the same pose and images. Moments at 0 and 0.2 seconds
// come out at 0, 0.1, 0.2 and about 0.217; the last has no successor, so half a frame interval is
// added.
class ReplayedSource final : public FrameSource {
public:
    std::string place() const override { return place_; }
    std::optional<Moment> next() override {
        if (count_ / 2 >= moments_.size()) return {};
        Moment moment = moments_[count_ / 2];
        if (count_ % 2) {   // again, halfway to the next
            const double after = count_ / 2 + 1 < moments_.size() ? moments_[count_ / 2 + 1].time : moment.time + frameInterval;
            // The location is cleared so that one fix isn't reported twice.
            moment.time = (moment.time + after) / 2, moment.location = {};
        }
        ++count_;
        return moment;
    }
    // replayedSource fills both of these before anyone calls next().
    std::vector<Moment> moments_;
    std::string place_;

private:
    size_t count_ = 0;
};

// Entries that aren't numbers are left out, so an array of 16 with one null counts as 15. Too few
// numbers, a missing key or a failed decode all give the identity.
template <class Matrix, size_t count>
Matrix matrix(const nlohmann::json& record, const char* key, std::optional<Matrix> (*decode)(std::span<const float>)) {
    std::vector<float> numbers;
    if (auto found = record.find(key); found != record.end() && found->is_array())
        for (const auto& number : *found) if (number.is_number()) numbers.push_back(number.get<float>());
    return numbers.size() >= count ? decode(numbers).value_or(Matrix::Identity()) : Matrix(Matrix::Identity());
}
double number(const nlohmann::json& record, const char* key, double otherwise) {
    auto found = record.find(key);
    return found != record.end() && found->is_number() ? found->get<double>() : otherwise;
}
}

// Turns metres in the scene into degrees, with -z as north and x as east: 111.32 metres towards -z
// adds 0.001 degrees of latitude. The longitude factor is smaller because meridians lie closer
// together away from the equator.
Location simulatedLocation(const Eigen::Vector3f& position, double seconds) {
    return {.latitude = 47.3769 - position.z() / 111320, .longitude = 8.5417 + position.x() / 75400, .altitude = 408 + position.y(),
            .horizontalAccuracy = 4.7, .verticalAccuracy = 3, .time = 1.7e9 + seconds, .age = 0.1};
}

std::unique_ptr<FrameSource> simulatedSource(const SimulatedWalk& walk) { return std::make_unique<SimulatedSource>(walk); }

// Reads all records at once but no pixels, which ReplayedContent loads later. A record that can't
// be used is skipped; only an unreadable folder or a scan without a single usable record is a
// failure.
Result<std::unique_ptr<FrameSource>> replayedSource(const fs::path& scan) {
    std::vector<std::string> numbers;
    std::error_code error;
    // With the error code, a folder that can't be opened gives an empty loop instead of an
    // exception, and the check below reports it.
    for (const auto& entry : fs::directory_iterator(scan, error)) {
        const std::string name = entry.path().filename();
        // 11 is the length of "frame_" and ".json" together: "frame_00012.json" has 16 characters,
        // which leaves the 5 of "00012".
        if (name.starts_with("frame_") && name.ends_with(".json")) numbers.push_back(name.substr(6, name.size() - 11));
    }
    if (error) return Failure{"Can't read the scan \"" + scan.string() + "\": " + error.message()};
    // Shorter names first keeps unpadded numbers in order: 9 comes before 10, which plain text
    // order would reverse.
    std::sort(numbers.begin(), numbers.end(), [](const std::string& a, const std::string& b) { return a.size() != b.size() ? a.size() < b.size() : a < b; });

    auto source = std::make_unique<ReplayedSource>();
    int width = 0, height = 0;
    // The first readable colour image sets the size for all frames.
    for (const std::string& number : numbers)
        if (auto size = readImageSize(scan / ("frame_" + number + ".jpg"))) {
            width = size->width, height = size->height;
            break;
        }
    for (const std::string& name : numbers) {
        // Depth is required for a frame, colour isn't.
        if (!fs::exists(scan / ("depth_" + name + ".png"))) continue;
        auto text = readFile(scan / ("frame_" + name + ".json"));
        if (!text) continue;
        // Without exceptions, broken text gives a value that is no object, and the next line skips
        // it.
        const auto record = nlohmann::json::parse(*text, nullptr, false);
        if (!record.is_object()) continue;
        FrameSource::Moment moment;
        // A record without a time is placed 0.2 seconds per moment accepted so far.
        moment.time = number(record, "time", double(source->moments_.size()) * 0.2);
        moment.placeFromCamera = matrix<Eigen::Matrix4f, 16>(record, "cameraPoseARFrame", matrix4FromArray);
        moment.intrinsics = matrix<Eigen::Matrix3f, 9>(record, "intrinsics", matrix3FromArray);
        moment.projection = matrix<Eigen::Matrix4f, 16>(record, "projectionMatrix", matrix4FromArray);
        if (!moment.placeFromCamera.allFinite() || !moment.intrinsics.allFinite() || !std::isfinite(moment.time)) continue;
        // With no colour image, the size comes from the principal point, taken to be the middle of
        // the image: 960 gives a width of 1920. Later frames keep it.
        if (!width) width = int(std::lround(2 * moment.intrinsics(0, 2))), height = int(std::lround(2 * moment.intrinsics(1, 2)));
        moment.imageWidth = width, moment.imageHeight = height;
        moment.exposureDuration = float(number(record, "exposureDuration", -1)), moment.cameraGrain = float(number(record, "cameraGrain", 0));
        if (auto gps = record.find("hasGPS"); gps != record.end() && *gps == true)
            moment.location = Location{.latitude = number(record, "latitude", -1), .longitude = number(record, "longitude", -1), .altitude = number(record, "altitude", -1),
                                       .horizontalAccuracy = number(record, "horizontalAccuracy", -1), .verticalAccuracy = number(record, "verticalAccuracy", -1), .time = number(record, "gpsTime", 0)};
        moment.content = std::make_shared<ReplayedContent>(scan, name, width);
        // Time and pose of the first accepted record tell scans apart by content, so a moved or
        // renamed folder keeps its place.
        if (source->place_.empty()) source->place_ = "scan " + record.value("time", nlohmann::json()).dump() + " " + record.value("cameraPoseARFrame", nlohmann::json()).dump();
        source->moments_.push_back(std::move(moment));
    }
    if (source->moments_.empty()) return Failure{"The scan \"" + scan.string() + "\" has no depth images to replay"};
    if (source->place_.size() > 1000) source->place_.resize(1000);
    // Taken before the loop, which overwrites the first time as well.
    const double begin = source->moments_.front().time;
    double last = 0;
    // Times start at 0 and never run backwards: 5, 5.2, 5.1 become 0, 0.2, 0.2.
    for (auto& moment : source->moments_) last = moment.time = std::max(last, moment.time - begin);
    return std::unique_ptr<FrameSource>(std::move(source));
}

}
