#include "core/geometry/RecordedSequence.h"

#include "core/base/Fence.h"
#include "core/base/Log.h"
#include "core/base/NumberText.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/FrameRecord.h"
#include "core/geometry/MatrixCoding.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace fs = std::filesystem;

namespace {
constexpr ImageSize recordedSize{640, 480};   // what the intrinsics belong to
constexpr const char *intrinsicsName = "camera-intrinsics.txt", *framesName = "rgbd-frames";

struct Files {
    std::string pose, depth;
};

/// By the frame's number, which has six digits or more.
std::map<long long, Files> frameFiles(const fs::path& folder, std::error_code& error) {
    std::map<long long, Files> frames;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        const std::string name = entry->path().filename();
        constexpr std::string_view prefix = "frame-";
        const size_t dot = name.find('.');
        long long number = 0;
        std::error_code unknown;
        if (dot == name.npos || dot < prefix.size() + 6 || !name.starts_with(prefix) || !entry->is_regular_file(unknown) ||
            !parseNumber(std::string_view(name).substr(prefix.size(), dot - prefix.size()), number) || number < 0)
            continue;
        if (name.substr(dot) == ".pose.txt") frames[number].pose = entry->path();
        if (name.substr(dot) == ".depth.png") frames[number].depth = entry->path();
    }
    return frames;
}

Result<FrameData> readFrame(const Files& files, const Eigen::Matrix3f& recorded) {
    if (files.depth.empty()) return Failure{"\"" + files.pose + "\" has no depth image"};
    if (files.pose.empty()) return Failure{"\"" + files.depth + "\" has no pose"};
    const auto numbers = read_float_matrix(files.pose, 4, 4);
    if (!numbers) return numbers.failure();
    const Eigen::Matrix4f worldFromCamera = *matrix4FromArray(*numbers);
    if (!isRigid(worldFromCamera)) return Failure{"\"" + files.pose + "\" holds no pose that a camera can have"};
    const auto size = readImageSize(files.depth);
    if (!size) return size.failure();

    FrameData frame;
    frame.jsonPath = files.pose;
    frame.depthPath = files.depth;
    Camera2& camera = frame.camera;
    camera.intrinsics = recorded;
    const float x = float(size->width) / float(recordedSize.width), y = float(size->height) / float(recordedSize.height);
    camera.intrinsics.row(0) *= x, camera.intrinsics.row(1) *= y;
    camera.intrinsics(0, 2) += (x - 1) / 2, camera.intrinsics(1, 2) += (y - 1) / 2;   // whole numbers are the middles of pixels
    camera.setImageSize(uint32_t(size->width), uint32_t(size->height));
    camera.projection = projectionOf(camera.intrinsics, camera.imageWidth, camera.imageHeight);
    camera.arkitPose = camera.flippedPose = flipCameraAxes(worldFromCamera);
    camera.flippedPose.topLeftCorner<3, 3>() *= -1;
    camera.setImagePose(worldFromCamera);
    return frame;
}
}

bool isRecordedSequence(const fs::path& folder) {
    std::error_code error;
    return fs::is_directory(folder / framesName, error) || fs::exists(folder / intrinsicsName, error);
}

Result<std::vector<float>> read_float_matrix(const fs::path& path, int rows, int columns) {
    auto file = InputFile::open(path);
    if (!file) return file.failure();
    std::string text(std::min<uint64_t>(file->size(), 65536), ' ');   // enough for any matrix
    text.resize(file->readAt(0, text.data(), text.size()));

    constexpr const char* space = " \t\r\n\v\f";
    const size_t wanted = size_t(rows) * size_t(columns);
    std::vector<float> numbers;
    for (size_t end = 0; numbers.size() < wanted;) {
        const size_t begin = text.find_first_not_of(space, end);
        if (begin == text.npos) break;
        end = std::min(text.find_first_of(space, begin), text.size());
        double number = 0;
        const bool plus = text[begin] == '+';
        if (!parseNumber(std::string_view(text).substr(begin + plus, end - begin - plus), number) || !std::isfinite(float(number))) break;
        numbers.push_back(float(number));
    }
    if (numbers.size() == wanted) return numbers;
    return Failure{"\"" + path.string() + "\" doesn't hold the " + std::to_string(wanted) + " numbers of its matrix"};
}

Result<LoadedFrames> loadSequence(const fs::path& folder) {
    if (auto fenced = fence(folder); !fenced) return fenced.failure();
    const auto numbers = read_float_matrix(folder / intrinsicsName, 3, 3);
    if (!numbers) return numbers.failure();
    const Eigen::Matrix3f intrinsics = *matrix3FromArray(*numbers);
    std::string flaw = lensFlaw(intrinsics, recordedSize);
    if (flaw.empty() && !intrinsics.row(2).isApprox(Eigen::RowVector3f(0, 0, 1))) flaw = "its last row isn't 0 0 1";
    if (!flaw.empty()) return Failure{"\"" + (folder / intrinsicsName).string() + "\" can't be used: " + flaw};

    std::error_code error;
    const std::map<long long, Files> found = frameFiles(folder / framesName, error);
    if (error) return Failure{"Can't read \"" + (folder / framesName).string() + "\": " + error.message()};
    std::vector<Files> files;
    for (const auto& [number, frame] : found) files.push_back(frame);
    std::vector<Result<FrameData>> read(files.size(), Failure{});
    parallelFor(files.size(), [&](size_t i) { read[i] = readFrame(files[i], intrinsics); }, 16);

    LoadedFrames frames;
    for (auto& frame : read) {
        if (frame) frames.push_back(std::move(*frame));
        else ++frames.leftOut, logLine("[frames] Left out: " + frame.reason());
    }
    if (frames.empty()) return Failure{"\"" + folder.string() + "\" has no frame with a pose and a depth image that can be used"};
    return frames;
}
