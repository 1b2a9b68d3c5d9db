#include "core/ml/ScanLines.h"

#include "core/base/Log.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/Photographs.h"
#include "core/ml/FrameDepth.h"
#include "core/ml/Lines3d.h"

#include <algorithm>
#include <cmath>
#include <mutex>

namespace ml {
namespace {
constexpr double leastSupport = 0.5, levelOrUpright = 0.015;

/// A detector for every thread that asks at the same time.
class Detectors {
public:
    Detectors(LineDetector first, std::filesystem::path network) : network_(std::move(network)) { idle_.push_back(std::move(first)); }

    Result<std::vector<DetectedLine>> detect(const Pixels8& photograph) {
        auto detector = take();
        if (!detector) return detector.failure();
        auto lines = detector->detectLinesInImage(photograph);
        std::lock_guard lock(mutex_);
        idle_.push_back(std::move(*detector));
        return lines;
    }

private:
    Result<LineDetector> take() {
        {
            std::lock_guard lock(mutex_);
            if (!idle_.empty()) {
                LineDetector detector = std::move(idle_.back());
                idle_.pop_back();
                return detector;
            }
        }
        return LineDetector::setupModel(network_);
    }

    std::mutex mutex_;
    std::vector<LineDetector> idle_;
    std::filesystem::path network_;
};

bool isLevelOrUpright(const ScoredSegment& line) {
    const double y = std::abs((line.start - line.end).normalized().y());
    return y > 1 - levelOrUpright || y < levelOrUpright;
}
}

Result<std::vector<Line3d>> detectLinesForProject(const std::string& folder, const LineSearch& search, const Job& job) try {
    auto first = LineDetector::setupModel(search.network);
    if (!first) return first.failure();
    Detectors detectors(std::move(*first), search.network);

    const LoadedFrames frames = LoadWithPosesInUse(folder, {}, true);
    if (frames.empty()) return Failure{"None of the scan's photographs can be used"};
    frames.tell(job);

    std::vector<std::vector<ScoredSegment>> found(frames.size());   // of each photograph
    std::vector<char> hasDepth(frames.size());
    std::mutex mutex;
    std::string problem;
    const size_t used = forEachPhotograph(frames, [&](size_t i, Pixels8& photograph) {
        const Camera2& camera = frames[i].camera;
        const PixelsF depth = frameDepth(frames[i], search.mesh, search.hasDepthOffset);
        if (depth.empty()) return;
        hasDepth[i] = true;
        const auto lines = detectors.detect(photograph);
        if (!lines) {
            std::lock_guard lock(mutex);
            problem = lines.reason();
            return;
        }
        for (const DetectedLine& line : *lines) {
            if (line.score < search.scoreThreshold || line.length < search.minLineLengthPixels) continue;
            double support;
            const ScoredSegment lifted = lift_line_to_3d(line, camera, depth, support);
            if (support >= leastSupport && isLevelOrUpright(lifted)) found[i].push_back(lifted);
        }
    }, job.part(0, search.mergeLines ? 0.95f : 1));
    if (job.cancelled()) return Failure::cancelled();
    if (!problem.empty()) return Failure{problem};
    if (!used) return Failure{"None of the scan's photographs can be read"};
    if (std::find(hasDepth.begin(), hasDepth.end(), true) == hasDepth.end()) return Failure{"The scan has neither depth images nor a mesh, which tell where lines lie"};

    std::vector<ScoredSegment> segments;
    for (const auto& lines : found) segments.insert(segments.end(), lines.begin(), lines.end());
    if (search.mergeLines) {
        segments = merge_segments(segments, job.part(0.95f, 0.98f));
        logLine(" --- iter 2 --- ");
        segments = merge_segments(segments, job.part(0.98f, 1));
        if (job.cancelled()) return Failure::cancelled();
    }
    std::vector<Line3d> lines;
    for (const ScoredSegment& segment : segments) lines.push_back({segment.start.cast<float>(), segment.end.cast<float>(), segment.score});
    return lines;
} catch (const std::exception& error) {
    return Failure{error.what()};
}

}  // namespace ml
