#include "core/geometry/FrameLoader.h"

#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/base/Pixels.h"
#include "core/geometry/Bundle.h"
#include "core/geometry/FrameRecord.h"
#include "core/geometry/PoseCorrections.h"

#include <Eigen/LU>
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <stdexcept>

namespace fs = std::filesystem;

namespace {
std::vector<float> numbers(const std::string& path, const nlohmann::json& record, const char* key, size_t count) {
    std::vector<float> list;
    try {
        list = record.at(key).get<std::vector<float>>();
    } catch (const nlohmann::json::exception&) {   // told below
    }
    if (list.size() < count) throw std::runtime_error("\"" + path + "\" lacks the " + std::to_string(count) + " numbers \"" + key + "\"");
    return list;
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

/// The photographs of some records. The size that most have holds, of equally many the one that comes first.
struct Photographs {
    ImageSize size;
    std::vector<std::string> paths, flaws;   ///< by record; a file that is there but can't be used has a flaw in place of its path
};

template <class PathOf>
Photographs photographsOf(const std::vector<std::string>& records, const char* message, const char* failure, PathOf&& pathOf) {
    Photographs found{{}, std::vector<std::string>(records.size()), std::vector<std::string>(records.size())};
    std::vector<ImageSize> sizes(records.size());
    parallelFor(records.size(), [&](size_t i) {
        found.paths[i] = existing(pathOf(records[i]));
        if (found.paths[i].empty()) return;
        if (auto size = readImageSize(found.paths[i])) sizes[i] = *size;
        else found.flaws[i] = size.reason();
    }, 16);
    long most = 0;
    for (const ImageSize& size : sizes)
        if (long count = size.width && size != found.size ? std::count(sizes.begin(), sizes.end(), size) : 0; count > most) found.size = size, most = count;
    if (!most) throw std::runtime_error(failure);
    logFormat(message, found.size.width, found.size.height);
    for (size_t i = 0; i < records.size(); ++i) {
        if (sizes[i].width && sizes[i] != found.size) found.flaws[i] = "\"" + found.paths[i] + "\" has another size than most photographs";
        if (!found.flaws[i].empty()) found.paths[i].clear();
    }
    return found;
}

void fill(Camera2& camera, const FrameRecord& record) {
    camera.motionQuality = record.motionQuality.value_or(camera.motionQuality);
    camera.averageVelocity = record.averageVelocity.value_or(camera.averageVelocity);
    camera.averageAngularVelocity = record.averageAngularVelocity.value_or(camera.averageAngularVelocity);
    camera.cameraGrain = record.cameraGrain.value_or(camera.cameraGrain);
    camera.exposureDuration = record.exposureDuration.value_or(camera.exposureDuration);
    camera.hasGPS = record.hasGPS && record.longitude && record.latitude && record.altitude;
    if (record.hasGPS) {
        camera.longitude = record.longitude.value_or(camera.longitude);
        camera.latitude = record.latitude.value_or(camera.latitude);
        camera.altitude = record.altitude.value_or(camera.altitude);
        camera.horizontalAccuracy = record.horizontalAccuracy.value_or(camera.horizontalAccuracy);
        camera.verticalAccuracy = record.verticalAccuracy.value_or(camera.verticalAccuracy);
    }
    camera.intrinsics = *record.intrinsics;
    camera.intrinsics(2, 2) = 1;
    camera.arkitPose = *record.cameraPoseARFrame;
    camera.flippedPose = camera.arkitPose;
    camera.flippedPose.topLeftCorner<3, 3>() *= -1;
    camera.projection = *record.projectionMatrix;
    camera.setImagePose(flipCameraAxes(camera.arkitPose));
}

/// A record with what makes it useless; nothing when it can be used.
struct Judged {
    FrameData frame;
    std::string flaw;
};

/// `lens` is the size of the photographs that the records belong to.
Judged judged(const std::string& path, ImageSize lens) {
    Judged result;
    result.frame.jsonPath = path;
    const auto record = FrameRecord::read(path);
    if (!record) return result.flaw = record.reason(), result;
    if (const std::string flaw = record->flaw(lens); !flaw.empty()) return result.flaw = "\"" + path + "\": " + flaw, result;
    fill(result.frame.camera, *record);
    result.frame.camera.setImageSize(uint32_t(lens.width), uint32_t(lens.height));
    result.frame.time = record->time.value_or(result.frame.time);
    return result;
}

LoadedFrames usable(std::vector<Judged>&& all) {
    LoadedFrames frames;
    for (Judged& one : all) {
        if (one.flaw.empty()) frames.push_back(std::move(one.frame));
        else ++frames.leftOut, logLine("[frames] Left out: " + one.flaw);
    }
    logFormat(" Loaded %zu images", frames.size());
    return frames;
}
}

void takeBundlePoses(const std::string& path, std::vector<FrameData>& frames) {
    const std::vector<zol::CameraInfo> cameras = bundle::load_cameras(path);
    std::vector<size_t> photographed;
    for (size_t i = 0; i < frames.size(); ++i)
        if (!frames[i].imagePath.empty()) photographed.push_back(i);
    if (photographed.size() != cameras.size()) return logLine(" the ZOL poses belong to other photographs, keeping the recorded ones");
    RefinedPoses poses(frames.size());
    for (size_t i = 0; i < cameras.size(); ++i) {
        if (!cameras[i].is_placed()) continue;
        Eigen::Matrix4f worldFromCamera = Eigen::Matrix4f::Identity();
        worldFromCamera.topLeftCorner<3, 3>() = cameras[i].rotation.transpose();
        worldFromCamera.topRightCorner<3, 1>() = -cameras[i].rotation.transpose() * cameras[i].translation;
        poses[photographed[i]] = worldFromCamera;
    }
    if (!fitToRecordedPath(poses, frames)) return logLine(" too few ZOL poses to align them, keeping the recorded ones");
    applyRefinedPoses(poses, frames);
    logFormat(" took %td ZOL poses", std::count_if(poses.begin(), poses.end(), [](auto& pose) { return bool(pose); }));
}

void ReadFrameJson(Camera2& camera, const std::string& path) {
    const auto record = FrameRecord::read(path);
    if (!record) throw std::runtime_error(record.reason());
    if (!record->intrinsics || !record->cameraPoseARFrame || !record->projectionMatrix)
        throw std::runtime_error("\"" + path + "\" lacks a matrix, or one holds too few numbers");
    fill(camera, *record);
}

void ReadCalibrationJson(Camera2& camera, const std::string& path, int width, int height) {
    const auto read = readJson(path);
    if (!read) throw std::runtime_error(read.reason());
    const nlohmann::json& record = *read;
    auto intrinsics = numbers(path, record, "intrinsic_matrix", 9);
    auto rotation = numbers(path, record, "rotation_matrix", 9);
    auto reference = numbers(path, record, "intrinsic_matrix_reference_dimensions", 2);
    if (!(reference[0] > 0 && reference[1] > 0)) throw std::runtime_error("\"" + path + "\" tells no reference size for its lens");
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

void LoadedFrames::tell(const Job& job, size_t more) const {
    if (leftOut + more) job.note(std::to_string(leftOut + more) + " of " + std::to_string(leftOut + size()) + " frames left out");
    if (posesDamaged) job.note("The poses found from the photographs are damaged; the recorded ones are used");
}

static LoadedFrames load(const std::string& jsonDir, const std::string& depthDirOrNone, const std::string& imageDirOrNone,
                         bool requireImage, bool useBundlePoses, const char* failure) {
    const std::string& depthDir = depthDirOrNone.empty() ? jsonDir : depthDirOrNone;
    const std::string& imageDir = imageDirOrNone.empty() ? depthDir : imageDirOrNone;
    std::vector<std::string> records = frameRecords(jsonDir);

    auto imageOf = [&](const std::string& record) { return ImagePathForJson(record, imageDir); };
    if (requireImage) std::erase_if(records, [&](auto& record) { return !fs::exists(imageOf(record)); });
    const Photographs photographs = photographsOf(records, "loaded first image: %i %i", failure, imageOf);

    std::vector<Judged> frames(records.size());
    parallelFor(records.size(), [&](size_t i) {
        frames[i] = judged(records[i], photographs.size);
        FrameData& frame = frames[i].frame;
        frame.imagePath = photographs.paths[i];
        frame.depthPath = existing(DepthPathForImage(imageOf(records[i]), depthDir));
        frame.confidencePath = existing(ConfidencePathForImage(imageOf(records[i]), depthDir));
        if (!frames[i].flaw.empty() || photographs.flaws[i].empty()) return;
        if (requireImage) frames[i].flaw = photographs.flaws[i];
        else logLine("[frames] Left out a photograph: " + photographs.flaws[i]);
    });
    LoadedFrames loaded = usable(std::move(frames));
    if (const fs::path bundle = fs::path(jsonDir) / "zol" / "synth_0.out"; useBundlePoses && fs::exists(bundle)) {
        try {
            takeBundlePoses(bundle, loaded);
        } catch (const std::exception& error) {
            logLine("[frames] " + bundle.string() + ": " + error.what());
            loaded.posesDamaged = true;
        }
    }
    return loaded;
}

LoadedFrames LoadAll(const std::string& jsonDir, const std::string& depthDir, const std::string& imageDir, bool requireImage, bool useBundlePoses) {
    return load(jsonDir, depthDir, imageDir, requireImage, useBundlePoses, "The scan has no photographs");
}

PoseSource posesInUse(const std::string& scanFolder) {
    std::error_code error;
    if (fs::is_directory(fs::path(scanFolder) / "optimized_poses", error)) return PoseSource::Optimized;
    return fs::exists(fs::path(scanFolder) / "zol" / "synth_0.out", error) ? PoseSource::Photographs : PoseSource::Recorded;
}

LoadedFrames LoadWithPosesInUse(const std::string& scanFolder, const std::string& imageDir, bool requireImage) {
    const PoseSource source = posesInUse(scanFolder);
    if (source != PoseSource::Optimized) return LoadAll(scanFolder, imageDir, {}, requireImage, source == PoseSource::Photographs);
    const fs::path optimized = fs::path(scanFolder) / "optimized_poses";
    const bool recordedAny = !frameRecords(scanFolder).empty();   // the front camera doesn't
    if (!recordedAny) return LoadAll(optimized, imageDir.empty() ? scanFolder : imageDir, {}, requireImage);
    LoadedFrames frames = LoadAll(scanFolder, imageDir, {}, requireImage);
    RefinedPoses poses(frames.size());
    parallelFor(frames.size(), [&](size_t i) {
        const ImageSize lens{int(frames[i].camera.imageWidth), int(frames[i].camera.imageHeight)};
        const auto record = FrameRecord::read(optimized / fs::path(frames[i].jsonPath).filename());
        if (record && record->flaw(lens).empty()) poses[i] = flipCameraAxes(*record->cameraPoseARFrame);
    });
    applyRefinedPoses(poses, frames);
    return frames;
}

LoadedFrames LoadAllResized(const std::string& jsonDir, const std::string& resizedDir) {
    const std::vector<std::string> records = frameRecords(jsonDir);
    const Photographs resized = photographsOf(records, "loaded resized first image: %i %i", "Could not load a resized image for frames",
                                              [&](auto& record) { return ImagePathForJson(record, resizedDir); });
    const ImageSize full = photographsOf(records, "loaded first image: %i %i", "Could not load an image for frames",
                                         [](auto& record) { return ImagePathForJson(record, {}); }).size;

    std::vector<Judged> frames(records.size());
    parallelFor(records.size(), [&](size_t i) {
        if (resized.paths[i].empty() && resized.flaws[i].empty()) throw std::runtime_error("require image");
        frames[i] = judged(records[i], full);
        if (frames[i].flaw.empty()) frames[i].flaw = resized.flaws[i];
        FrameData& frame = frames[i].frame;
        frame.imagePath = resized.paths[i];
        frame.depthPath = existing(DepthPathForImage(ImagePathForJson(records[i], {}), {}));
        frame.confidencePath = existing(ConfidencePathForImage(ImagePathForJson(records[i], {}), {}));
        frame.camera.setImageSize(uint32_t(resized.size.width), uint32_t(resized.size.height));
        Eigen::Matrix3f& intrinsics = frame.camera.intrinsics;
        for (int column : {0, 2}) intrinsics(0, column) *= float(resized.size.width) / float(full.width);
        for (int column : {1, 2}) intrinsics(1, column) *= float(resized.size.height) / float(full.height);
    });
    return usable(std::move(frames));
}

FramesAndImages LoadFramesAndImages(const std::string& folder) {
    FramesAndImages result;
    for (FrameData& frame : load(folder, {}, {}, true, false, "Could not load an image for frames")) {
        result.cameras.push_back(std::move(frame.camera));
        result.imagePaths.push_back(std::move(frame.imagePath));
    }
    return result;
}
