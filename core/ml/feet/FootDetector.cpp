#include "core/ml/feet/FootDetector.h"

#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/geometry/Photographs.h"
#include "core/ml/feet/PoseUtils.h"

#include <algorithm>
#include <cmath>
#include <mutex>

namespace {
constexpr int networkSide = 256;   // pixels
constexpr size_t channelOfKeypoint[numFootKeypoints] = {0, 1, 5, 2, 6, 3, 7, 4, 11, 8, 12, 9, 13, 10};
}

Result<FootDetector> FootDetector::load() {
    auto network = ml::Network::load(ml::modelFile("feet_20k_v2"));
    if (!network) return network.failure();
    return FootDetector(std::move(*network));
}

Pixels8 FootDetector::makePixelBuffer(const Pixels8& image, int side) {
    Pixels8 square(side, side, image.channels);
    if (image.empty()) return square;
    const int height = std::max(1, int(std::lround(double(side) / image.width * image.height)));
    const Pixels8 small = resized(image, side, height);
    const int top = int(std::floor((side - height) / 2.0));
    for (int y = std::max(0, top); y < std::min(side, top + height); ++y) std::copy_n(small.row(y - top), size_t(side) * size_t(image.channels), square.row(y));
    return square;
}

FootKeypoints FootDetector::predict(const Pixels8& photograph) {
    const Pixels8 square = makePixelBuffer(photograph, networkSide);
    ml::Tensor input{{1, 3, networkSide, networkSide}, {}};
    input.values.resize(size_t(3) * networkSide * networkSide);
    for (size_t plane = 0, pixels = square.data.size() / 3; plane < 3; ++plane)
        for (size_t i = 0; i < pixels; ++i) input.values[plane * pixels + i] = square.data[3 * i + plane];
    const auto heatmaps = network_.predict("image__0", input, "Convolutional_Pose_Machine__stage_5_out__0");
    FootKeypoints found;
    if (!heatmaps) return logLine("[foot] " + heatmaps.reason()), found;
    const auto points = PoseUtils::getMaxPoints(*heatmaps);
    if (!points) return logLine("[foot] " + points.reason()), found;
    const double scale = double(photograph.width) / PoseUtils::POSE_NN_OUTSIZE;
    for (size_t k = 0; k < found.size(); ++k) {
        const PoseUtils::MaxPoint& most = (*points)[channelOfKeypoint[k]];
        found[k] = {scale * most.column, scale * most.row - (photograph.width - photograph.height) / 2.0, most.value};
    }
    return found;
}

Result<std::vector<FootKeypoints>> FootDetector::detectKeypoints(const std::vector<FrameData>& frames, const Job& job) {
    std::vector<FootKeypoints> all(frames.size());
    std::mutex lock;
    std::vector<FootDetector> idle;   // as many as there are threads
    std::string problem;
    forEachPhotograph(frames, [&](size_t frame, Pixels8& picture) {
        std::unique_lock guard(lock);
        if (!problem.empty()) return;
        if (idle.empty()) {
            guard.unlock();
            auto loaded = load();
            guard.lock();
            if (!loaded) return problem = loaded.reason(), void();
            idle.push_back(std::move(*loaded));
        }
        FootDetector detector = std::move(idle.back());
        idle.pop_back();
        guard.unlock();
        all[frame] = detector.predict(picture);
        guard.lock();
        idle.push_back(std::move(detector));
    }, job);
    if (!problem.empty()) return Failure{problem};
    if (job.cancelled()) return Failure::cancelled();
    return all;
}

const std::vector<std::array<uint8_t, 3>>& FootDetector::keypointColors() {
    static const std::vector<std::array<uint8_t, 3>> colors{
        {255, 255, 0}, {128, 0, 255}, {0, 255, 0}, {255, 128, 50}, {0, 0, 255}, {255, 0, 0}, {128, 255, 10}, {0, 128, 255},
        {0, 255, 255}, {255, 0, 255}, {255, 0, 128}, {255, 255, 255}, {200, 120, 120}, {100, 200, 250},
        {255, 255, 0}, {128, 0, 255}, {0, 255, 0}, {255, 128, 50}, {0, 0, 255}, {255, 0, 0}, {128, 255, 10}, {0, 128, 255}};
    return colors;
}

Result<std::vector<Keypoint3d>> FootDetector::loadKeypointNames(const std::filesystem::path& file, bool flipX) {
    const auto list = readJson(file);
    if (!list) return list.failure();
    std::vector<Keypoint3d> points;
    try {
        for (const nlohmann::json& entry : *list) {
            const auto z = entry.find("z");
            logFormat(" Loaded keypoint %3zu  -  %s ", points.size(), entry.at("name").get<std::string>().c_str());
            points.push_back({entry.at("x").get<double>() * (flipX ? -1 : 1), entry.at("y").get<double>(), z != entry.end() && z->is_number() ? z->get<double>() : -1, 0});
        }
    } catch (const std::exception&) {
        return Failure{"\"" + file.string() + "\" holds no key points"};
    }
    return points;
}
