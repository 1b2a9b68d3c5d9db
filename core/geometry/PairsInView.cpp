/*
 * Reduces each frame to a coarse grid of sample points and tests in parallel which pairs of frames
 * could see each other's points. Each frame first becomes a View: points placed in the world by
 * depth and pose, the farthest depth per grid place, and a box around it all. Pairs then pass a
 * cheap box test before the point test, which runs in both directions; pairs with a tracking loss
 * between them skip both. The resulting list, lower frame first, is what pairBatches splits into
 * portions that bound how long a frame stays loaded.
 */
#include "core/geometry/PairsInView.h"

#include "core/base/Parallel.h"
#include "core/geometry/DepthFiles.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <memory>

namespace {
constexpr int across = 16, down = 12;         // places of a photograph
constexpr size_t fewestShared = 10;           // of those
constexpr float unmeasured[] = {1, 2, 4, 8, 16, 32};   // metres at which something may be where the depth has nothing
// 0.25 is the cosine of about 75 degrees.
constexpr float slanted = 0.25f;              // cosine between two views of a spot, beyond which it looks too different
// A step counts as a loss only when it exceeds both limits, so a jitter of 0.9 m passes however
// short the time.
constexpr double farthestStep = 1, fastest = 5;        // metres, metres a second

/// How far a record may put something from where it is, at so many metres from the camera.
float drifted(float distance) { return 0.4f + 0.1f * distance; }

/// What a photograph shows.
struct View {
    // Holds one point where depth was measured, otherwise one for each distance in `unmeasured`.
    struct Place {
        std::array<Eigen::Vector3f, std::size(unmeasured)> points;   ///< in the world
        size_t count = 0;
    };
    std::vector<Place> places;
    std::array<float, size_t(across * down)> depth{};   ///< the farthest of each place, metres
    Eigen::AlignedBox3f box;                           ///< of camera and points

    explicit View(const FrameData& frame) : places(size_t(across * down)) {
        const Camera2& camera = frame.camera;
        const auto read = frame.depthPath.empty() ? Result<DepthFrame>(Failure{}) : readDepthFrame(frame, 0, false);
        // Infinity means that nothing is known to block the view, so the comparison in mayShow
        // passes for places without a measurement.
        depth.fill(INFINITY);
        box.extend(camera.position);
        const Eigen::Vector2f size(float(camera.imageWidth) / across, float(camera.imageHeight) / down);
        for (int v = 0; v < down; ++v)
            for (int u = 0; u < across; ++u) {
                const size_t i = size_t(v * across + u);
                float middle = 0;
                if (read) {
                    const PixelsF& map = read->depth;
                    float farthest = 0;
                    // The integer bounds tile the map without gaps: at 256 pixels across, u = 3
                    // covers columns 48 to 63, and the middle sample below takes column 56.
                    for (int y = v * map.height / down; y < (v + 1) * map.height / down; ++y)
                        for (int x = u * map.width / across; x < (u + 1) * map.width / across; ++x)
                            farthest = std::max(farthest, map.at(x, y));
                    if (farthest > 0) depth[i] = farthest;
                    middle = map.at((2 * u + 1) * map.width / (2 * across), (2 * v + 1) * map.height / (2 * down));
                    // A hole in the middle borrows the farthest depth of its place. The negated
                    // test catches NaN as well as zero.
                    if (!(middle > 0)) middle = farthest;
                }
                auto add = [&](float metres) {
                    Eigen::Vector3f& point = places[i].points[places[i].count++];
                    box.extend(point = camera.unproject({(float(u) + 0.5f) * size.x(), (float(v) + 0.5f) * size.y()}, metres));
                };
                if (middle > 0) add(middle);
                else std::for_each(std::begin(unmeasured), std::end(unmeasured), add);
            }
    }
};

/// Whether a camera may see a point that another one sees.
bool mayShow(const View& view, const Camera2& camera, const Eigen::Vector3f& point, const Eigen::Vector3f& from) {
    const Eigen::Vector3f ray = point - camera.position;
    const float distance = ray.norm(), off = drifted(distance);
    // Compares the directions from both cameras to the point without dividing, so a distance of
    // zero does no harm. A spot seen from opposite sides gives a negative product and is rejected.
    if (ray.dot(point - from) < slanted * distance * (point - from).norm()) return false;
    const Eigen::Vector3f x = camera.imagePose.topLeftCorner<3, 3>().transpose() * ray;
    if (x.z() < -off) return false;
    // The drift in metres becomes a margin in pixels: 4 m straight ahead gives 0.8 m, or 200
    // pixels at a focal length of 1000. The floor of 0.1 keeps points beside or slightly behind
    // the camera from dividing by zero or a negative depth.
    const float scale = camera.intrinsics(0, 0) / std::max(x.z(), 0.1f), margin = off * scale;
    const float px = x.x() * scale + camera.intrinsics(0, 2), py = x.y() * scale + camera.intrinsics(1, 2);
    const float width = float(camera.imageWidth), height = float(camera.imageHeight);
    if (!(px > -margin && py > -margin && px < width + margin && py < height + margin)) return false;
    // The cap of 0.999 keeps the index below `count`: 0.999 * 16 gives 15.
    auto place = [](float pixel, float size, int count) { return int(std::clamp(pixel / size, 0.f, 0.999f) * float(count)); };
    // One place within the margin that reaches as deep as the point, less the drift, is enough;
    // the point is hidden only if all of them end in front of it.
    for (int v = place(py - margin, height, down); v <= place(py + margin, height, down); ++v)
        for (int u = place(px - margin, width, across); u <= place(px + margin, width, across); ++u)
            if (x.z() < view.depth[size_t(v * across + u)] + off) return true;
    return false;
}

// Counts places of the first view, not points, so one with six guessed distances still adds at
// most one. The answer depends on the direction, which is why the caller asks both ways.
bool showTheSame(const View& first, const Camera2& firstCamera, const View& second, const Camera2& secondCamera) {
    size_t shared = 0;
    for (const View::Place& place : first.places) {
        shared += std::any_of(place.points.begin(), place.points.begin() + long(place.count),
                              [&](const Eigen::Vector3f& point) { return mayShow(second, secondCamera, point, firstCamera.position); });
        if (shared >= fewestShared) return true;
    }
    return false;
}

}

std::vector<int> lossesBefore(const std::vector<FrameData>& frames) {
    std::vector<int> losses(frames.size());
    for (size_t i = 1; i < frames.size(); ++i) {
        const double step = double((frames[i].camera.position - frames[i - 1].camera.position).norm());
        const double time = frames[i].time - frames[i - 1].time;
        const bool known = frames[i - 1].time >= 0 && time > 0;   // else the scan was extended there
        // The running sum makes two frames carry the same number exactly when no loss lies between
        // them. A step of 2 m in 0.1 s adds one, as 2 exceeds both 1 and 0.5; the same step in a
        // whole second does not.
        losses[i] = losses[i - 1] + (known && step > farthestStep && step > fastest * time);
    }
    return losses;
}

std::vector<ImagePair> pairsInView(const std::vector<FrameData>& frames, const Job& job) {
    std::vector<std::unique_ptr<View>> views(frames.size());
    std::atomic<size_t> done = 0;
    parallelFor(frames.size(), [&](size_t i) {
        if (job.report(float(done++) / float(frames.size()))) views[i] = std::make_unique<View>(frames[i]);
    });
    // Frames skipped above have no view, so this has to come before the second pass, which
    // dereferences them.
    if (job.cancelled()) return {};
    const std::vector<int> losses = lossesBefore(frames);
    std::vector<std::vector<ImagePair>> found(frames.size());
    parallelFor(frames.size(), [&](size_t i) {
        if (job.cancelled()) return;
        const View& first = *views[i];
        // The widening follows the size of the box: a diagonal of 10 m adds 1.4 m on every side.
        const float reach = drifted(first.box.diagonal().norm());
        const Eigen::AlignedBox3f near(first.box.min().array() - reach, first.box.max().array() + reach);
        for (size_t j = i + 1; j < frames.size(); ++j) {
            auto meet = [&] {
                const Camera2 &one = frames[i].camera, &other = frames[j].camera;
                if (!near.intersects(views[j]->box)) return false;
                return showTheSame(first, one, *views[j], other) || showTheSame(*views[j], other, first, one);
            };
            // Across a loss the poses say nothing, so the pair is kept untested. Each i fills its
            // own list, which needs no lock and keeps the final order independent of the threads.
            if (losses[i] != losses[j] || meet()) found[i].push_back({int(i), int(j)});
        }
    });
    std::vector<ImagePair> pairs;
    for (const auto& some : found) pairs.insert(pairs.end(), some.begin(), some.end());
    return pairs;
}

// Needs `atOnce` above zero and pairs with the lower index first. With 25 frames, 10 at a time,
// the pair (3, 17) goes to the second batch, and frame 3 is not finished before that one.
std::vector<PairBatch> pairBatches(const std::vector<ImagePair>& pairs, size_t frames, size_t atOnce) {
    std::vector<PairBatch> batches;
    for (size_t begin = 0; begin < frames; begin += atOnce) batches.push_back({begin, std::min(begin + atOnce, frames), {}, {}});
    std::vector<size_t> lastBatch(frames);
    // A frame is held at least through the batch that reads it, so one without pairs is released
    // there.
    for (size_t i = 0; i < frames; ++i) lastBatch[i] = i / atOnce;
    for (const ImagePair& pair : pairs) {
        const size_t batch = size_t(pair.image_index1) / atOnce;
        batches[batch].pairs.push_back(pair);
        lastBatch[size_t(pair.image_index0)] = std::max(lastBatch[size_t(pair.image_index0)], batch);
    }
    for (size_t i = 0; i < frames; ++i) batches[lastBatch[i]].finished.push_back(i);
    for (PairBatch& batch : batches)
        std::ranges::sort(batch.pairs, {}, [](const ImagePair& pair) { return std::pair(pair.image_index1, pair.image_index0); });
    return batches;
}
