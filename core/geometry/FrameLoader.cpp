#include "core/geometry/FrameLoader.h"

#include "core/base/Log.h"
#include "core/base/NumberText.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/base/Pixels.h"
#include "core/geometry/PoseFiles.h"

#include <Eigen/LU>
#include <Eigen/SVD>
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <nlohmann/json.hpp>
#include <optional>
#include <stdexcept>

namespace fs = std::filesystem;

namespace {
nlohmann::json readRecord(const std::string& path) {
    auto text = readFile(path);
    return nlohmann::json::parse(text ? *text : std::string());  // the parser's error serves for both
}

std::vector<float> numbers(const nlohmann::json& record, const char* key, size_t atLeast) {
    auto list = record.at(key).get<std::vector<float>>();
    if (list.size() < atLeast) throw std::runtime_error(std::string("\"") + key + "\" holds too few numbers");
    return list;
}

template <class T>
bool readNumber(const nlohmann::json& record, const char* key, T& value) {
    auto entry = record.find(key);
    if (entry == record.end()) return false;
    value = entry->get<T>();
    return true;
}

template <int size>
Eigen::Matrix<float, size, size> fromRows(const std::vector<float>& list) {
    return Eigen::Map<const Eigen::Matrix<float, size, size, Eigen::RowMajor>>(list.data());
}

std::string replaceInName(const std::string& path, const std::string& folder,
                          std::initializer_list<std::pair<const char*, const char*>> changes) {
    fs::path changed(path);
    std::string name = changed.filename();
    for (auto [from, to] : changes)
        if (size_t at = name.find(from); at != std::string::npos) name.replace(at, std::strlen(from), to);
    return folder.empty() ? changed.replace_filename(name).string() : (fs::path(folder) / name).string();
}

std::vector<std::string> frameRecords(const std::string& folder) {
    std::vector<std::string> records;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder))
        if (entry.path().extension() == ".json" && entry.path().filename().string().starts_with("frame"))
            records.push_back(entry.path().string());
    std::sort(records.begin(), records.end());
    return records;
}

std::string existing(std::string path) { return fs::exists(path) ? std::move(path) : std::string(); }

/// The size of the first of the images that can be decoded.
template <class PathOf>
ImageSize firstImageSize(const std::vector<std::string>& records, const char* message, const char* failure, PathOf&& pathOf) {
    for (const std::string& record : records)
        if (auto size = readImageSize(pathOf(record))) {
            logFormat(message, size->width, size->height);
            return *size;
        }
    throw std::runtime_error(failure);
}

Camera2 readCamera(const std::string& record, ImageSize size) {
    Camera2 camera;
    ReadFrameJson(camera, record);
    camera.setImageSize(uint32_t(size.width), uint32_t(size.height));
    return camera;
}

/// World-from-camera poses of a reconstruction bundle; none for a camera that it could not place.
std::vector<std::optional<Eigen::Matrix4f>> readBundlePoses(const std::string& path) {
    auto file = MappedFile::open(path);
    if (!file) throw std::runtime_error(file.reason());
    std::string_view text = file->text();
    text.remove_prefix(std::min(text.find('\n'), text.size()));
    auto next = [&]() -> double {
        text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
        std::string_view word = text.substr(0, text.find_first_of(" \t\r\n"));
        text.remove_prefix(word.size());
        double value;
        if (word.starts_with('+')) word.remove_prefix(1);
        if (text.empty() || !parseNumber(word, value)) throw std::runtime_error("Unexpected EOF in bundle file");
        return value;
    };

    double cameras = next(), features = next();
    if (!(cameras >= 0 && cameras <= 10000 && features >= 0 && features <= 100000000))
        throw std::runtime_error("Spurious amount of cameras or features");
    logFormat("Reading %.0f cameras, %.0f features)...", cameras, features);
    std::vector<std::optional<Eigen::Matrix4f>> poses(static_cast<size_t>(cameras));
    for (auto& pose : poses) {
        for (int ignored = 0; ignored < 3; ++ignored) next();
        Eigen::Matrix4f cameraFromWorld = Eigen::Matrix4f::Identity();
        for (int i = 0; i < 9; ++i) cameraFromWorld(i / 3, i % 3) = float(next());
        for (int i = 0; i < 3; ++i) cameraFromWorld(i, 3) = float(next());
        Eigen::Matrix4f worldFromCamera = cameraFromWorld.inverse();
        if (!cameraFromWorld.topLeftCorner<3, 3>().isZero() && worldFromCamera.allFinite()) pose = worldFromCamera;
        logFormat(" > ZOL synth_0.out translation:  %5.2f %5.2f %5.2f", cameraFromWorld(0, 3), cameraFromWorld(1, 3),
                  cameraFromWorld(2, 3));
    }
    logFormat(" >> loaded %zu ZOL poses", poses.size());
    return poses;
}

/// Whether the points fix a rotation: at least three, and not all on one line.
bool spanPlane(const Eigen::Matrix3Xd& points) {
    if (points.cols() < 3) return false;
    Eigen::Matrix3Xd centred = points.colwise() - points.rowwise().mean();
    Eigen::Vector3d extents = Eigen::JacobiSVD<Eigen::MatrixXd>(centred * centred.transpose()).singularValues();
    return extents[1] > 1e-6 * extents[0];  // squares: a thousandth of the length
}

/// Brings the bundle's poses into the AR world and puts them in place of the recorded ones.
void replacePoses(std::vector<FrameData>& frames, const std::vector<std::optional<Eigen::Matrix4f>>& poses) {
    std::vector<size_t> placed;
    for (size_t i = 0; i < poses.size(); ++i)
        if (poses[i]) placed.push_back(i);
    Eigen::Matrix3Xd source(3, placed.size()), target(3, placed.size());
    for (size_t i = 0; i < placed.size(); ++i) {
        source.col(Eigen::Index(i)) = poses[placed[i]]->topRightCorner<3, 1>().cast<double>();
        target.col(Eigen::Index(i)) = frames[placed[i]].camera.imagePose.topRightCorner<3, 1>().cast<double>();
    }
    if (!spanPlane(source) || !spanPlane(target)) {
        logLine(" too few ZOL poses to align them, keeping the recorded ones");
        return;
    }
    Eigen::Matrix4f arFromBundle = Find3DAffineTransform(source, target, true).cast<float>();
    if (!arFromBundle.allFinite()) {
        logLine(" the ZOL poses can't be aligned, keeping the recorded ones");
        return;
    }
    logLine(" replacing ZOL poses, transform:");
    for (int row = 0; row < 4; ++row)
        logFormat("%g %g %g %g", arFromBundle(row, 0), arFromBundle(row, 1), arFromBundle(row, 2), arFromBundle(row, 3));
    for (size_t i : placed) {
        Camera2& camera = frames[i].camera;
        Eigen::Matrix4f pose = arFromBundle * *poses[i];
        for (int axis = 0; axis < 3; ++axis) pose.col(axis) /= pose.col(axis).head<3>().norm();
        Eigen::Vector3f before = std::exchange(camera.position, pose.topRightCorner<3, 1>());
        camera.imagePose = pose;
        logFormat("old arkit:  %5.2f %5.2f %5.2f    new  %5.2f %5.2f %5.2f   diff:  %5.4f", before.x(), before.y(),
                  before.z(), camera.position.x(), camera.position.y(), camera.position.z(),
                  (camera.position - before).norm());
    }
}
}

void ReadFrameJson(Camera2& camera, const std::string& path) {
    const nlohmann::json record = readRecord(path);
    auto intrinsics = numbers(record, "intrinsics", 8);
    auto pose = numbers(record, "cameraPoseARFrame", 16);
    auto projection = numbers(record, "projectionMatrix", 16);
    readNumber(record, "motionQuality", camera.motionQuality);
    readNumber(record, "averageVelocity", camera.averageVelocity);
    readNumber(record, "averageAngularVelocity", camera.averageAngularVelocity);
    readNumber(record, "cameraGrain", camera.cameraGrain);
    readNumber(record, "exposureDuration", camera.exposureDuration);
    camera.hasGPS = false;
    if (record.contains("hasGPS")) {
        bool longitude = readNumber(record, "longitude", camera.longitude);
        bool latitude = readNumber(record, "latitude", camera.latitude);
        bool altitude = readNumber(record, "altitude", camera.altitude);
        readNumber(record, "horizontalAccuracy", camera.horizontalAccuracy);
        readNumber(record, "verticalAccuracy", camera.verticalAccuracy);
        camera.hasGPS = longitude && latitude && altitude;
    }

    intrinsics.resize(9);
    intrinsics[8] = 1;
    camera.intrinsics = fromRows<3>(intrinsics);
    camera.arkitPose = fromRows<4>(pose);
    camera.imagePose = flipCameraAxes(camera.arkitPose);
    camera.flippedPose = camera.arkitPose;
    camera.flippedPose.topLeftCorner<3, 3>() *= -1;
    camera.projection = fromRows<4>(projection);
    camera.view = camera.flippedPose.inverse();
    camera.position = camera.flippedPose.topRightCorner<3, 1>();
    camera.viewProjection = camera.projection * camera.view;
}

void ReadCalibrationJson(Camera2& camera, const std::string& path, int width, int height) {
    const nlohmann::json record = readRecord(path);
    auto intrinsics = numbers(record, "intrinsic_matrix", 9);
    auto rotation = numbers(record, "rotation_matrix", 9);
    auto reference = numbers(record, "intrinsic_matrix_reference_dimensions", 2);
    camera.intrinsics = fromRows<3>(intrinsics);
    for (int column : {0, 2}) camera.intrinsics(0, column) *= float(width) / reference[0];
    for (int column : {1, 2}) camera.intrinsics(1, column) *= float(height) / reference[1];

    Eigen::Matrix3f r = fromRows<3>(rotation), turned;
    turned << -r(0, 1), r(0, 0), r(0, 2),
              -r(2, 1), r(2, 0), r(2, 2),
               r(1, 1), -r(1, 0), -r(1, 2);
    camera.flippedPose.setIdentity();
    camera.flippedPose.topLeftCorner<3, 3>() = turned;
    camera.arkitPose = camera.imagePose = camera.flippedPose;
    camera.view = camera.flippedPose.inverse();
    camera.position.setZero();
    camera.viewProjection = camera.projection * camera.view;
}

std::string ImagePathForJson(const std::string& jsonPath, const std::string& folder) {
    return replaceInName(jsonPath, folder, {{".json", ".jpg"}});
}
std::string DepthPathForImage(const std::string& imagePath, const std::string& folder) {
    return replaceInName(imagePath, folder, {{".jpg", ".png"}, {"frame_", "depth_"}});
}
std::string ConfidencePathForImage(const std::string& imagePath, const std::string& folder) {
    return replaceInName(imagePath, folder, {{".jpg", ".png"}, {"frame_", "conf_"}});
}

std::vector<FrameData> LoadAll(const std::string& jsonDir, const std::string& depthDirOrNone,
                               const std::string& imageDirOrNone, bool requireImage, bool useBundlePoses) {
    const std::string& depthDir = depthDirOrNone.empty() ? jsonDir : depthDirOrNone;
    const std::string& imageDir = imageDirOrNone.empty() ? depthDir : imageDirOrNone;
    std::vector<std::string> records = frameRecords(jsonDir);

    std::vector<std::optional<Eigen::Matrix4f>> bundlePoses;
    if (fs::path bundle = fs::path(jsonDir) / "zol" / "synth_0.out"; useBundlePoses && fs::exists(bundle)) {
        logLine(" Found ZOL poses");
        bundlePoses = readBundlePoses(bundle);
    }
    ImageSize size = firstImageSize(records, "loaded first image: %i %i", " [LoadAll] Could not load an image for frames",
                                    [&](auto& record) { return ImagePathForJson(record, imageDir); });

    std::vector<FrameData> frames(records.size());
    parallelFor(records.size(), [&](size_t i) {
        std::string image = ImagePathForJson(records[i], imageDir);
        frames[i] = {readCamera(records[i], size), existing(image), existing(DepthPathForImage(image, depthDir)),
                     existing(ConfidencePathForImage(image, depthDir)), records[i], {}};
    });
    if (requireImage) std::erase_if(frames, [](const FrameData& frame) { return frame.imagePath.empty(); });
    if (!bundlePoses.empty() && bundlePoses.size() == frames.size()) replacePoses(frames, bundlePoses);
    logFormat(" Loaded %zu images", frames.size());
    return frames;
}

std::vector<FrameData> LoadAllResized(const std::string& jsonDir, const std::string& resizedDir) {
    std::vector<std::string> records = frameRecords(jsonDir);
    auto resizedPath = [&](const std::string& record) { return ImagePathForJson(record, resizedDir); };
    auto fullPath = [](const std::string& record) { return ImagePathForJson(record, {}); };
    ImageSize resized = firstImageSize(records, "loaded resized first image: %i %i",
                                       "Could not load a resized image for frames", resizedPath);
    ImageSize full = firstImageSize(records, "loaded first image: %i %i", "Could not load an image for frames", fullPath);

    std::vector<FrameData> frames(records.size());
    parallelFor(records.size(), [&](size_t i) {
        std::string image = fullPath(records[i]);
        frames[i] = {readCamera(records[i], resized), existing(resizedPath(records[i])),
                     existing(DepthPathForImage(image, {})), existing(ConfidencePathForImage(image, {})), records[i], {}};
        if (frames[i].imagePath.empty()) throw std::runtime_error("require image");
        Eigen::Matrix3f& intrinsics = frames[i].camera.intrinsics;
        for (int column : {0, 2}) intrinsics(0, column) *= float(resized.width) / float(full.width);
        for (int column : {1, 2}) intrinsics(1, column) *= float(resized.height) / float(full.height);
    });
    logFormat(" Loaded %zu images", frames.size());
    return frames;
}

FramesAndImages LoadFramesAndImages(const std::string& folder) {
    std::vector<std::string> records = frameRecords(folder);
    std::erase_if(records, [](const std::string& record) { return !fs::exists(ImagePathForJson(record, {})); });
    FramesAndImages result;
    for (const std::string& record : records) result.imagePaths.push_back(ImagePathForJson(record, {}));
    ImageSize size = firstImageSize(records, "loaded first image: %i %i", "Could not load an image for frames",
                                    [](auto& record) { return ImagePathForJson(record, {}); });
    result.cameras.resize(records.size());
    parallelFor(records.size(), [&](size_t i) { result.cameras[i] = readCamera(records[i], size); });
    logFormat(" Loaded %zu images", records.size());
    return result;
}
