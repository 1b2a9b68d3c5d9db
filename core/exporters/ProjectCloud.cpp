#include "core/exporters/ProjectCloud.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/base/Pixels.h"
#include "core/base/TextLines.h"
#include "core/exporters/ByteText.h"
#include "core/geometry/ColorCloud.h"
#include "core/geometry/DepthFiles.h"
#include "core/geometry/FrameLoader.h"

#include <algorithm>

namespace {
constexpr float maxDepth = 6, thinningVoxel = 0.001f;
constexpr int minConfidence = 2;

/// The points that one frame sees.
Result<ColorCloud> pointsOf(const FrameData& frame, bool hasOffset) {
    const Camera2& camera = frame.camera;
    const auto saved = readDepthFrame(frame, minConfidence, hasOffset);
    if (!saved) return saved.failure();
    const auto photograph = readImage(frame.imagePath);
    if (!photograph) return photograph.failure();
    const PixelsF& depth = saved->depth;
    const float scaleX = float(camera.imageWidth) / float(depth.width), scaleY = float(camera.imageHeight) / float(depth.height);
    ColorCloud cloud;
    cloud.reserve(depth.data.size());
    for (int row = 0; row < depth.height; ++row)
        for (int column = 0; column < depth.width; ++column) {
            const float metres = depth.at(column, row);
            if (metres == 0 || metres >= maxDepth) continue;
            const Eigen::Vector2f pixel(float(column) * scaleX, float(row) * scaleY);
            ColorPoint& point = cloud.emplace_back();
            Eigen::Vector3f::Map(point.position) = camera.unproject(pixel, metres);
            std::copy_n(&photograph->at(int(pixel.x()), int(pixel.y())), 3, point.color);
        }
    return cloud;
}

Result<void> writeBinaryPly(const std::string& path, const ColorCloud& cloud) {
    OutputFile file(path);
    file.write("ply\nformat binary_little_endian 1.0\nelement vertex " + std::to_string(cloud.size()) +
               "\nproperty float x\nproperty float y\nproperty float z\nproperty uchar red\nproperty uchar green\nproperty uchar blue\nend_header\n");
    writeLines(file, cloud.size(), [&](std::string& bytes, size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) {
            bytes.append(reinterpret_cast<const char*>(cloud[i].position), 12);
            bytes.append(reinterpret_cast<const char*>(cloud[i].color), 3);
        }
    });
    return file.commit();
}
}

Result<size_t> export_project_ply(const std::string& framesFolder, const std::string& imageFolder, const std::string& outFolder, bool hasOffset, const Job& job) try {
    const LoadedFrames frames = LoadAll(framesFolder, imageFolder, imageFolder, true, true);
    logFormat("Loaded %zu frames ", frames.size());
    ColorCloud cloud;
    size_t unreadable = 0, thinAt = 2'000'000;
    const size_t batch = 2 * parallelThreads();
    for (size_t begin = 0; begin < frames.size(); begin += batch) {
        std::vector<Result<ColorCloud>> parts(std::min(batch, frames.size() - begin), ColorCloud());
        parallelFor(parts.size(), [&](size_t i) { parts[i] = pointsOf(frames[begin + i], hasOffset); });
        for (const auto& part : parts) {
            if (part) cloud.insert(cloud.end(), part->begin(), part->end());
            else ++unreadable, logLine("[cloud] Left out a frame: " + part.reason());
        }
        if (cloud.size() > thinAt) {
            cloud = thinned(cloud, thinningVoxel);
            thinAt = std::max<size_t>(2'000'000, 2 * cloud.size());
        }
        if (!job.report(0.9f * float(begin + parts.size()) / float(frames.size()))) return Failure::cancelled();
    }
    frames.tell(job, unreadable);
    cloud = thinned(cloud, thinningVoxel);
    if (cloud.empty()) return Failure{"The scan has no frames with depth and photograph to make points from"};
    if (auto written = writeBinaryPly(outFolder + "/points.ply", cloud); !written) return written.failure();
    return cloud.size();
} catch (const std::exception& error) {
    return Failure{error.what()};
}
