#include "app/recording/SampleScan.h"

#include "app/storage/FrameFiles.h"
#include "core/base/Json.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/Camera2.h"
#include "core/geometry/MatrixCoding.h"
#include "core/video/VideoFile.h"

#include <algorithm>
#include <atomic>

namespace fs = std::filesystem;

namespace {
constexpr int picturesPerSecond = 4;
constexpr int atOnce = 32;   // a video's pictures wait for their turn

/// The front camera tells its direction in axes of its own: the way back of what `ReadCalibrationJson` does.
Eigen::Matrix3f frontCameraRotation(const Eigen::Matrix4f& worldFromCamera) {
    const Eigen::Matrix4f r = flipCameraAxes(worldFromCamera);
    Eigen::Matrix3f told;
    told << r(0, 1), -r(0, 0), r(0, 2),
           -r(2, 1), r(2, 0), -r(2, 2),
            r(1, 1), -r(1, 0), r(1, 2);
    return told;
}
}

Result<void> SampleScan::writeFrontCamera(const fs::path& folder, const Job& job) const {
    const auto world = ar::SimulatedScene::named(scene, light);
    if (!world) return Failure{"There is no scene \"" + scene + "\""};
    if (world->subject().diagonal().norm() > 1.5f) return Failure{"The front camera sees half a meter, and the scene \"" + scene + "\" is about no such small thing"};
    ar::SimulatedSensor::Options options = sensor;
    options.offset = ar::Offset::None;
    const ar::SimulatedSensor camera(world, options);
    const fs::path small = folder / "images_resized", deepest = asVideo ? folder : small;
    std::error_code error;
    fs::create_directories(deepest, error);
    if (error) return Failure{"Can't make the folder \"" + deepest.string() + "\": " + error.message()};

    const Job work = job.separate();
    const auto check = [&](const Result<void>& written) { if (!written) work.fail(written.reason()); };
    std::atomic<int> done = 0;
    // Writes all of a frame but its photograph, which it returns.
    auto writeFrame = [&](int i) {
        const Eigen::Matrix4f pose = truePose(double(i));
        check(writeJson(folder / frameFileName("calib", i, "json"), {
            {"intrinsic_matrix", toArray(camera.intrinsics())},
            {"intrinsic_matrix_reference_dimensions", {options.width, options.height}},
            {"rotation_matrix", toArray(frontCameraRotation(driftedFromTrue(double(i)) * pose))},
        }));
        check(writeDepthImage(folder, i, camera.depth(pose, uint32_t(i)).metres));
        return camera.colour(pose, uint32_t(i));
    };
    std::optional<video::VideoWriter> video;
    if (asVideo) {
        auto created = video::VideoWriter::create(folder / "frames.mp4", options.width, options.height, picturesPerSecond);
        if (created) video = std::move(*created);
        else check(created.failure());
    }
    for (int begin = 0; begin < frames && work.reason().empty(); begin += atOnce) {
        std::vector<Pixels8> photographs(size_t(std::min(atOnce, frames - begin)));
        parallelFor(photographs.size(), [&](size_t n) {
            if (work.cancelled()) return;
            const int i = begin + int(n);
            Pixels8 photograph = writeFrame(i);
            if (!video) {
                check(writeFrameImage(folder, i, photograph));
                check(writeJpeg(small / frameFileName("frame", i, "jpg"), resized(photograph, options.depthWidth, options.depthHeight)));
            } else {
                if (i == 0) check(writeThumbnail(folder, photograph));
                photographs[n] = std::move(photograph);
            }
            work.report(0.99f * float(++done) / float(frames));
        });
        if (!video || work.cancelled()) continue;
        for (const Pixels8& photograph : photographs) check(video->add(photograph));
    }
    if (video && work.reason().empty()) check(video->finish());
    video.reset();   // with what it wrote aside

    if (const auto scan = Scan::init(folder); scan && work.reason().empty()) {
        ScanInfo info;
        info.numImages = frames;
        info.captureMode = ScanMode::TrueDepth;
        scan->scanInfo = info;
        check(scan->saveScanInfo());
    }
    if (work.reason().empty()) {
        job.report(1);
        return {};
    }
    for (int i = 0; i < frames; ++i) {
        for (const auto& [name, extension] : {std::pair{"calib", "json"}, {"depth", "png"}, {"frame", "jpg"}}) fs::remove(folder / frameFileName(name, i, extension), error);
        fs::remove(small / frameFileName("frame", i, "jpg"), error);
    }
    for (const char* name : {"info.json", "thumb_00000.jpg", "frames.mp4", "images_resized", ""}) fs::remove(folder / name, error);   // folders only when nothing else is in them
    return Failure{work.reason()};
}
