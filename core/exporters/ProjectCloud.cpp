#include "core/exporters/ProjectCloud.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/base/Pixels.h"
#include "core/base/TextLines.h"
#include "core/exporters/ByteText.h"
#include "core/geometry/ColorCloud.h"
#include "core/geometry/DepthFiles.h"
#include "core/geometry/FrameLoader.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <cmath>
#include <map>

namespace {
constexpr float maxDepth = 6, thinningVoxel = 0.001f;
constexpr int minConfidence = 2;

/// Whether floats tell millimetres there.
bool isNear(const Eigen::Vector3f& point) { return point.cwiseAbs().maxCoeff() < 16000; }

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
            const Eigen::Vector3f position = camera.unproject(pixel, metres);
            if (!isNear(position)) continue;
            ColorPoint& point = cloud.emplace_back();
            Eigen::Vector3f::Map(point.position) = position;
            std::copy_n(&photograph->at(int(pixel.x()), int(pixel.y())), 3, point.color);
        }
    return cloud;
}

/// Numbers of a cube of about 2 m, which holds whole voxels.
using Place = std::array<int, 3>;

Place placeOf(const Eigen::Vector3f& point) {
    constexpr int voxels = 2048;   // along an edge
    Place place;
    for (int k = 0; k < 3; ++k) place[size_t(k)] = int(std::floor(std::floor(double(point[k]) / thinningVoxel) / voxels));
    return place;
}

/// The last frame that can see something of each cube: then its points are complete.
std::map<Place, size_t> lastSeen(const LoadedFrames& frames) {
    std::map<Place, size_t> last;
    for (size_t i = 0; i < frames.size(); ++i) {
        const Camera2& camera = frames[i].camera;
        Eigen::AlignedBox3f seen(camera.unproject({0, 0}, 0));
        for (const Eigen::Vector2f& corner : {Eigen::Vector2f(0, 0), {1, 0}, {0, 1}, {1, 1}})
            seen.extend(camera.unproject({corner.x() * float(camera.imageWidth), corner.y() * float(camera.imageHeight)}, maxDepth));
        if (!isNear(seen.min()) || !isNear(seen.max()) || seen.sizes().maxCoeff() > 10 * maxDepth) continue;   // no real camera
        const Eigen::Vector3f margin = Eigen::Vector3f::Constant(0.01f);   // of rounding
        const Place from = placeOf(seen.min() - margin), to = placeOf(seen.max() + margin);
        for (int x = from[0]; x <= to[0]; ++x)
            for (int y = from[1]; y <= to[1]; ++y)
                for (int z = from[2]; z <= to[2]; ++z) last[{x, y, z}] = i;
    }
    return last;
}

/// A binary PLY file whose points come bit by bit.
class PointFile {
public:
    explicit PointFile(const std::string& path) : file_(path) { file_.write(header()); }
    void write(const ColorCloud& cloud) {
        count_ += cloud.size();
        writeLines(file_, cloud.size(), [&](std::string& bytes, size_t begin, size_t end) {
            for (size_t i = begin; i < end; ++i) {
                bytes.append(reinterpret_cast<const char*>(cloud[i].position), 12);
                bytes.append(reinterpret_cast<const char*>(cloud[i].color), 3);
            }
        });
    }
    size_t count() const { return count_; }
    Result<void> commit() {
        file_.writeAt(0, header());
        return file_.commit();
    }

private:
    /// As long for any count.
    std::string header() const {
        const std::string count = std::to_string(count_);
        return "ply\nformat binary_little_endian 1.0\ncomment made of depth images" + std::string(20 - count.size(), ' ') + "\nelement vertex " + count +
               "\nproperty float x\nproperty float y\nproperty float z\nproperty uchar red\nproperty uchar green\nproperty uchar blue\nend_header\n";
    }
    OutputFile file_;
    size_t count_ = 0;
};
}

Result<size_t> export_project_ply(const std::string& framesFolder, const std::string& imageFolder, const std::string& outFolder, bool hasOffset, const Job& job) try {
    const LoadedFrames frames = LoadWithPosesInUse(framesFolder, imageFolder, true);
    logFormat("Loaded %zu frames ", frames.size());
    struct Cube {
        ColorCloud cloud;
        size_t thinAt = 200'000;
    };
    std::map<Place, Cube> open;
    const std::map<Place, size_t> last = lastSeen(frames);
    PointFile file(outFolder + "/points.ply");
    size_t unreadable = 0;
    constexpr size_t batch = 16;
    for (size_t begin = 0; begin < frames.size(); begin += batch) {
        std::vector<Result<ColorCloud>> parts(std::min(batch, frames.size() - begin), ColorCloud());
        parallelFor(parts.size(), [&](size_t i) { parts[i] = pointsOf(frames[begin + i], hasOffset); });
        for (const auto& part : parts) {
            if (!part) ++unreadable, logLine("[cloud] Left out a frame: " + part.reason());
            else for (const ColorPoint& point : *part) open[placeOf(Eigen::Vector3f::Map(point.position))].cloud.push_back(point);
        }
        std::vector<Cube*> full;
        std::vector<Place> complete;
        for (auto& [place, cube] : open) {
            const auto seen = last.find(place);
            const bool isComplete = seen == last.end() || seen->second < begin + parts.size();
            if (isComplete) complete.push_back(place);
            if (isComplete || cube.cloud.size() > cube.thinAt) full.push_back(&cube);
        }
        parallelFor(full.size(), [&](size_t i) {
            full[i]->cloud = thinned(full[i]->cloud, thinningVoxel);
            full[i]->thinAt = std::max<size_t>(200'000, 2 * full[i]->cloud.size());
        });
        for (const Place& place : complete) file.write(open.extract(place).mapped().cloud);
        if (!job.report(0.95f * float(begin + parts.size()) / float(frames.size()))) return Failure::cancelled();
    }
    frames.tell(job, unreadable);
    if (!file.count()) return Failure{"The scan has no frames with depth and photograph to make points from"};
    if (auto written = file.commit(); !written) return written.failure();
    return file.count();
} catch (const std::exception& error) {
    return Failure{error.what()};
}
