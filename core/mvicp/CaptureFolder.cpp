#include "core/mvicp/CaptureFolder.h"

#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/DepthFiles.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/FrameRecord.h"
#include "core/geometry/RgbdFrames.h"
#include "core/mvicp/CaptureVideo.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <open3d/geometry/KDTreeSearchParam.h>
#include <open3d/geometry/PointCloud.h>
#include <stdexcept>

namespace fs = std::filesystem;

namespace mvicp {
namespace {
constexpr const char* smallPictures = "images_resized";
constexpr size_t mostMatchingPoints = 4000;   // of a frame: every pair of two frames' points may be weighed
constexpr float usualSubjectDepth = 0.5f;     // metres

std::string numberOf(const fs::path& calibration) {
    const std::string name = calibration.stem();
    return name.substr(name.find('_') + 1);
}

/// The size that most files have, of equally many the one that comes first. Files that can't be read have none.
ImageSize commonSize(const std::vector<ImageSize>& sizes) {
    ImageSize common;
    long most = 0;
    for (const ImageSize& size : sizes)
        if (const long count = std::count(sizes.begin(), sizes.end(), size); size.width && count > most) common = size, most = count;
    return common;
}

/// A frame with the sizes of its files, or what is wrong with it.
struct Candidate {
    FrameData frame;
    ImageSize photograph, depth;
    std::string flaw;
};

Candidate candidateOf(const fs::path& calibration, const fs::path& pictures, const fs::path& small) {
    const std::string number = numberOf(calibration);
    Candidate found;
    found.frame.jsonPath = calibration;
    found.frame.imagePath = small / ("frame_" + number + ".jpg");
    found.frame.sparePath = pictures / ("frame_" + number + ".jpg");
    found.frame.depthPath = pictures / ("depth_" + number + ".png");
    for (const std::string& path : {found.frame.depthPath, found.frame.sparePath, found.frame.imagePath}) {
        const auto size = readImageSize(path);
        if (!size) return found.flaw = size.reason(), found;
        if (path == found.frame.depthPath) found.depth = *size;
        if (path == found.frame.sparePath) found.photograph = *size;
    }
    return found;
}

std::string readCamera(FrameData& frame, ImageSize depth) {
    try {
        ReadCalibrationJson(frame.camera, frame.jsonPath, depth.width, depth.height);
    } catch (const std::exception& error) {
        return error.what();
    }
    frame.camera.setImageSize(uint32_t(depth.width), uint32_t(depth.height));
    FrameRecord record;
    record.cameraPoseARFrame = frame.camera.imagePose, record.intrinsics = frame.camera.intrinsics, record.projectionMatrix = frame.camera.projection;
    const std::string flaw = record.flaw(depth);
    return flaw.empty() ? flaw : "\"" + frame.jsonPath + "\": " + flaw;
}

/// Metres up to which the thing in the middle of a frame may reach. What lies far behind it changes from frame to frame and joins none.
float subjectDepth(const FrameData& frame) {
    std::vector<uint16_t> middle;
    if (const auto depth = readDepth(frame, 0, false))
        for (int y = depth->height / 3; y < 2 * depth->height / 3; y += 4)
            for (int x = depth->width / 3; x < 2 * depth->width / 3; x += 4)
                if (depth->at(x, y)) middle.push_back(depth->at(x, y));
    if (middle.empty()) return usualSubjectDepth;
    const auto near = middle.begin() + std::ptrdiff_t(middle.size() / 4);
    std::nth_element(middle.begin(), near, middle.end());
    return std::max(usualSubjectDepth, 1.5f * float(*near) / 1000);
}
}

std::vector<std::string> list_capture_files(const fs::path& folder, const std::string& extension, const std::string& prefix) {
    std::vector<std::string> files;
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder, error))
        if (entry.path().extension() == extension && entry.path().filename().string().starts_with(prefix)) files.push_back(entry.path());
    std::sort(files.begin(), files.end());
    return files;
}

Result<CaptureFrames> load_frames(const fs::path& scan, const fs::path& folder, const Job& job) {
    const auto calibrations = list_capture_files(scan, ".json", "calib_");
    const auto photographs = list_capture_files(scan, ".jpg", "frame_"), small = list_capture_files(scan / smallPictures, ".jpg", "frame_");
    const auto depths = list_capture_files(scan, ".png", "depth_");
    logFormat("  Found %3zu resized images, %3zu images, %3zu depths, %3zu calibs", small.size(), photographs.size(), depths.size(), calibrations.size());
    if (calibrations.empty()) return Failure{"This is not a scan of the front camera: it has no calibrations"};
    if (depths.empty()) return Failure{"The scan keeps no depth, from which its frames find their places"};

    CaptureFrames frames;
    frames.pictures = scan;
    fs::path smallFolder = scan / smallPictures;
    std::error_code error;
    if ((small.size() < calibrations.size() || photographs.size() < calibrations.size()) && fs::exists(scan / "frames.mp4", error)) {
        const auto start = std::chrono::steady_clock::now();
        auto converted = convert_video(scan, calibrations, folder, job);
        frames.videoSeconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        if (!converted) return converted.failure();
        frames.pictures = *converted, smallFolder = *converted / smallPictures;
    }

    std::vector<Candidate> found(calibrations.size());
    parallelFor(found.size(), [&](size_t i) { found[i] = candidateOf(calibrations[i], frames.pictures, smallFolder); }, 8);
    std::vector<ImageSize> depthSizes, photographSizes;
    for (const Candidate& one : found) depthSizes.push_back(one.depth), photographSizes.push_back(one.photograph);
    const ImageSize depth = commonSize(depthSizes), photograph = commonSize(photographSizes);
    logFormat(" loaded first depth: %i %i", depth.width, depth.height);
    if (depth.width && photograph.width && int64_t(photograph.width) * depth.height != int64_t(photograph.height) * depth.width)
        return Failure{"The scan's photographs have another shape than its depth images"};
    for (Candidate& one : found) {
        if (one.flaw.empty() && (one.depth != depth || one.photograph != photograph)) one.flaw = "Frame " + numberOf(one.frame.jsonPath) + " has pictures of another size than most";
        if (one.flaw.empty()) one.flaw = readCamera(one.frame, depth);
        if (one.flaw.empty()) frames.push_back(std::move(one.frame)), frames.places.push_back(int(&one - found.data()));
        else logLine("[mvicp] Left out frame " + numberOf(one.frame.jsonPath) + ": " + one.flaw);
    }
    if (frames.empty()) return Failure{"None of the scan's frames is complete. The first: " + found.front().flaw};
    if (frames.size() < found.size()) {
        std::string sentence = std::to_string(found.size() - frames.size()) + " of " + std::to_string(found.size()) + " frames are incomplete and left out:";
        size_t named = 0;
        for (const Candidate& one : found)
            if (!one.flaw.empty() && ++named <= 10) sentence += " " + numberOf(one.frame.jsonPath);
        job.note(sentence + (named > 10 ? " …" : ""));
    }
    logFormat("Loaded %zu frames", frames.size());
    return frames;
}

std::shared_ptr<open3d::geometry::PointCloud> loadCameraCloud(const FrameData& frame, float maxDepth, double voxel) {
    const auto cloud = load_cloud(frame, {.worldCoordinates = false, .colour = true, .filterDepthEdges = true, .smooth = true, .maxDepth = maxDepth});
    if (!cloud) {
        logLine("[mvicp] " + cloud.reason());
        return std::make_shared<open3d::geometry::PointCloud>();
    }
    return (*cloud)->VoxelDownSample(voxel);
}

MatchingCloud load_matching_cloud(const FrameData& frame, float maxDepth) {
    const auto fine = loadCameraCloud(frame, std::min(maxDepth, subjectDepth(frame)), 0.002);
    if (fine->points_.empty()) return {};
    fine->Transform(frame.camera.imagePose.cast<double>());
    fine->EstimateNormals(open3d::geometry::KDTreeSearchParamHybrid(double(0.03f), 35));
    fine->OrientNormalsTowardsCameraLocation();
    auto coarse = fine->VoxelDownSample(0.008);
    for (double voxel = 0.01; coarse->points_.size() > mostMatchingPoints; voxel *= 1.25) coarse = fine->VoxelDownSample(voxel);
    MatchingCloud cloud{std::move(coarse->points_), std::move(coarse->normals_), std::move(coarse->colors_), {}};
    const size_t step = std::max<size_t>(18, fine->points_.size() / mostMatchingPoints + 1);
    for (size_t i = 0; i < fine->points_.size(); i += step) cloud.sparse.push_back(fine->points_[i]);
    return cloud;
}

}
