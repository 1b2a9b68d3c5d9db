/*
 * Follows keypoints from photograph to photograph with optical flow and lifts them into space with
 * the depth images. Photographs are first prepared in parallel: made grey, evened in brightness
 * and, at regular steps, searched for keypoints away from bad depth. A sequential pass then
 * carries the keypoints of each frame into the next, drops doubtful ones and starts tracks for new
 * ones. Tracks and keypoint lists refer to each other by index, so both grow together. Lifting
 * comes afterwards and reads the depth again.
 */
#include "core/mvicp/Tracking.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/base/PixelsMat.h"
#include "core/geometry/DepthFiles.h"
#include "core/geometry/KDTreeVectorOfVectorsAdaptor.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <opencv2/features2d.hpp>
#include <opencv2/imgproc.hpp>
#include <opencv2/video/tracking.hpp>

namespace mvicp {
namespace {
// The pyramids are built with the same window and number of levels that the flow search uses.
// Change them only together, as the border around each level has to suit the window.
constexpr int pyramidLevels = 4;
const cv::Size flowWindow(35, 35);

/// What tracking needs of one frame.
struct Photograph {
    Pixels8 grey;
    Pixels16 depth;                         ///< millimetres
    std::vector<Eigen::Vector2f> detected;  ///< strongest first
};

/// 255 where depth is missing, too far, or rises steeply: no place for a keypoint.
cv::Mat get_depth_mask(const Pixels8& image, Pixels16& millimetres, float maxDepth, float edge) {
    cv::Mat depth, alongX, alongY, steep;
    // From here on depth is in metres, as `maxDepth` is.
    matOf(millimetres).convertTo(depth, CV_32F, 0.001);
    // The 5 x 5 kernel isn't normalised: a slope of 1 m per pixel gives 128. A limit of 2.77 thus
    // stands for about 2.2 cm per depth pixel.
    cv::Sobel(depth, alongX, CV_32F, 1, 0, 5);
    cv::Sobel(depth, alongY, CV_32F, 0, 1, 5);
    cv::dilate(cv::max(alongX, alongY), steep, cv::getStructuringElement(cv::MORPH_ELLIPSE, {3, 3}));
    cv::Mat mask = (steep > edge) | (depth == 0) | (depth > maxDepth);
    // Widens the forbidden areas by three depth pixels on each side, since depth next to a gap or
    // an edge is doubtful too.
    cv::dilate(mask, mask, cv::getStructuringElement(cv::MORPH_RECT, {7, 7}));
    // Interpolation leaves values between 0 and 255 along the borders. The caller refuses
    // everything but 0, so these count as forbidden.
    if (mask.cols != image.width || mask.rows != image.height) cv::resize(mask, mask, {image.width, image.height}, 0, 0, cv::INTER_LINEAR);
    return mask;
}

/// Keeps the strongest of those that lie closer together than `radius` pixels. `points` are sorted by strength.
std::vector<cv::KeyPoint> nms_filter_keypoints(const std::vector<cv::KeyPoint>& points, float radius) {
    std::vector<Eigen::Vector2d> places;
    for (const cv::KeyPoint& point : points) places.emplace_back(double(point.pt.x), double(point.pt.y));
    const KDTreeVectorOfVectorsAdaptor<Eigen::Vector2d> tree(places);
    std::vector<uint8_t> suppressed(points.size());
    std::vector<cv::KeyPoint> kept;
    decltype(tree)::Found found;
    for (size_t i = 0; i < points.size(); ++i) {
        // A suppressed point suppresses no others. With points at 0, 8 and 16 in order of strength
        // and a radius of 10, the first removes the second, and the third stays.
        if (suppressed[i]) continue;
        kept.push_back(points[i]);
        // The tree compares squared distances, so the radius goes in squared. Only later, weaker
        // places are struck out, which also spares the point itself.
        tree.within(places[i], double(radius) * double(radius), found);
        for (const auto& [place, distance] : found)
            if (place > i) suppressed[place] = 1;
    }
    return kept;
}

std::vector<Eigen::Vector2f> detect_keypoints_nms(Pixels8& image, Pixels16& depth, float radius) {
    const cv::Mat grey = matOf(image);
    std::vector<cv::KeyPoint> points;
    cv::ORB::create(5000)->detect(grey, points);
    std::vector<cv::Point2f> corners;
    cv::goodFeaturesToTrack(grey, corners, 300, 0.1, 15);
    // These corners all get the response 1. OpenCV returns them best first, and the stable sort
    // below keeps that order among them.
    for (const cv::Point2f& corner : corners) points.emplace_back(corner, 6.f, 0.f, 1.f, 1, 7);
    if (!depth.empty()) {
        const cv::Mat mask = get_depth_mask(image, depth, 15, 2.77f);
        std::erase_if(points, [&](const cv::KeyPoint& point) {
            return mask.at<uint8_t>(std::clamp(int(std::lround(point.pt.y)), 0, mask.rows - 1), std::clamp(int(std::lround(point.pt.x)), 0, mask.cols - 1)) != 0;
        });
    }
    std::stable_sort(points.begin(), points.end(), [](const auto& a, const auto& b) { return a.response > b.response; });
    // Suppression relies on the sorting just done. A radius of 0 turns it off.
    if (radius > 0 && !points.empty()) points = nms_filter_keypoints(points, radius);
    std::vector<Eigen::Vector2f> places;
    for (const cv::KeyPoint& point : points) places.emplace_back(point.pt.x, point.pt.y);
    return places;
}

// When the image or the depth can't be read, the photograph stays empty. Tracks then end at this
// frame, and no new ones begin in it.
Photograph prepared(const FrameData& frame, bool detects, float radius) {
    Photograph photograph;
    auto colour = readImage(frame.sparePath, 3);
    auto depth = readDepth(frame, 0, false);
    if (!colour || !depth) {
        logLine("[mvicp] Not tracked: " + (colour ? depth.reason() : colour.reason()));
        return photograph;
    }
    photograph.grey = Pixels8(colour->width, colour->height, 1);
    // This matrix is a view of the photograph's own pixels. Size and type already match, so OpenCV
    // writes into them instead of allocating new ones.
    cv::Mat grey = matOf(photograph.grey);
    cv::cvtColor(matOf(*colour), grey, cv::COLOR_RGB2GRAY);
    cv::equalizeHist(grey, grey);
    photograph.depth = std::move(*depth);
    if (detects) photograph.detected = detect_keypoints_nms(photograph.grey, photograph.depth, radius);
    return photograph;
}

/// The depth under a place in the photograph, in metres.
float depthUnder(const Pixels16& depth, cv::Point2f place, float scale) {
    const int x = std::clamp(int(std::lround(place.x * scale)), 0, depth.width - 1), y = std::clamp(int(std::lround(place.y * scale)), 0, depth.height - 1);
    return float(depth.at(x, y)) / 1000;
}

struct Followed {
    std::vector<cv::Point2f> places;
    std::vector<uint8_t> found;
};

/// Where the points of the photograph before lie now.
Followed follow(const std::vector<Eigen::Vector2f>& points, const Photograph& before, const Photograph& now, const std::vector<cv::Mat>& pyramidBefore,
                const std::vector<cv::Mat>& pyramidNow, const TrackingLimits& limits) {
    std::vector<cv::Point2f> from;
    for (const Eigen::Vector2f& point : points) from.emplace_back(point.x(), point.y());
    Followed followed;
    std::vector<float> errors;
    cv::calcOpticalFlowPyrLK(pyramidBefore, pyramidNow, from, followed.places, followed.found, errors, flowWindow, pyramidLevels,
                             cv::TermCriteria(cv::TermCriteria::COUNT | cv::TermCriteria::EPS, 55, 0.02));
    // One scale serves both frames and both axes, so the two frames need the same sizes, and
    // photograph and depth the same aspect.
    const float scale = float(double(now.depth.width) / now.grey.width);
    for (size_t i = 0; i < from.size(); ++i) {
        const cv::Point2f to = followed.places[i], moved = to - from[i];
        // Missing depth reads as 0 m. A point at 2 m that lands on a gap therefore fails the jump
        // test, while one that has no depth in either frame passes it.
        followed.found[i] = followed.found[i] == 1 && std::hypot(moved.x, moved.y) <= float(limits.max_move_px) && to.x >= 0 && to.y >= 0 && errors[i] < limits.max_flow_error &&
                            std::abs(depthUnder(now.depth, to, scale) - depthUnder(before.depth, from[i], scale)) <= limits.max_depth_jump;
    }
    return followed;
}
}

Tracks run_sequential_track(const std::vector<FrameData>& frames, const MVICPArgs& args, const TrackingLimits& limits, const Job& job) {
    std::vector<Photograph> photographs(frames.size());
    std::atomic<int> done = 0;
    const Job detecting = job.part(0, 0.6f), following = job.part(0.6f, 1);
    parallelFor(frames.size(), [&](size_t i) {
        if (job.cancelled()) return;
        // The step must not be 0. With 5, keypoints are sought in frames 0, 5, 10 and so on; those
        // between only carry on what they get.
        photographs[i] = prepared(frames[i], i % size_t(args.detect_new_points_step) == 0, float(args.keypoint_detection_nms_radius));
        detecting.report(float(++done) / float(frames.size()));
    });

    Tracks result;
    std::vector<int32_t> trackOf;          // of each keypoint of the photograph before
    std::vector<cv::Mat> pyramidBefore;
    // When the report returns false the loop ends early, and the result has fewer keypoint lists
    // than there are frames.
    for (size_t w = 0; w < frames.size() && following.report(float(w) / float(frames.size())); ++w) {
        Photograph& now = photographs[w];
        std::vector<cv::Mat> pyramid;
        if (!now.grey.empty()) cv::buildOpticalFlowPyramid(matOf(now.grey), pyramid, flowWindow, pyramidLevels);
        std::vector<Eigen::Vector2f> keypoints;
        std::vector<int32_t> tracks;
        // Keeps three lists in step: the sight stores the index that the keypoint is about to get,
        // and `tracks` names the track at that same index for the next round.
        auto see = [&](int32_t track, const Eigen::Vector2f& place) {
            result.tracks[size_t(track)].push_back({int32_t(w), int32_t(keypoints.size())});
            keypoints.push_back(place);
            tracks.push_back(track);
        };
        size_t removed = 0, failed = 0;
        // Keypoints in the last frame prove that its pyramid and depth exist, and a pyramid now
        // proves the same for this frame. `follow` needs all of them.
        if (w > 0 && !result.image_keypoints.back().empty() && !pyramid.empty()) {
            const Followed followed = follow(result.image_keypoints.back(), photographs[w - 1], now, pyramidBefore, pyramid, limits);
            for (size_t i = 0; i < trackOf.size(); ++i) {
                // A lost point ends its track for good; if it is detected again, it starts
                // another. A track that already has `max_track_len` sights isn't continued either.
                if (!followed.found[i]) ++failed;
                else if (result.tracks[size_t(trackOf[i])].size() >= size_t(std::max(args.max_track_len, 0))) ++removed;
                else see(trackOf[i], {followed.places[i].x, followed.places[i].y});
            }
        }
        const size_t tracked = keypoints.size();
        for (const Eigen::Vector2f& place : now.detected) {
            result.tracks.emplace_back();
            see(int32_t(result.tracks.size()) - 1, place);
        }
        logFormat(" Image %3zu - tracked %3zu kps,   detected  %3zu new kps,   removed  %3zu   failed:  %3zu   current =  %3zu", w, tracked, now.detected.size(), removed,
                  failed, keypoints.size());
        // Even an empty list is added, so that the index stays the frame's number. The move must
        // follow the log line, which still reads the size.
        result.image_keypoints.push_back(std::move(keypoints));
        trackOf = std::move(tracks);
        pyramidBefore = std::move(pyramid);
        // Only the photograph just before is needed for following, so the older one is released to
        // save memory.
        if (w > 0) photographs[w - 1] = {};
    }
    return result;
}

// Needs a keypoint list for each frame. The frames run in parallel, and each writes only to its
// own entry.
std::vector<WorldPoints> convert_keypoints_to_world(const std::vector<FrameData>& frames, const std::vector<std::vector<Eigen::Vector2f>>& image_keypoints) {
    std::vector<WorldPoints> lifted(frames.size());
    parallelFor(frames.size(), [&](size_t w) {
        const auto depth = readDepth(frames[w], 0, false);
        const auto size = readImageSize(frames[w].sparePath);
        // Filled before the early return, so a frame without readable depth still has an entry,
        // -1, for each keypoint.
        lifted[w].ofKeypoint.assign(image_keypoints[w].size(), -1);
        if (!depth || !size) return;
        const float scale = float(double(depth->width) / size->width);
        for (size_t i = 0; i < image_keypoints[w].size(); ++i) {
            const Eigen::Vector2f pixel((image_keypoints[w][i] * scale).array().round().max(0).min(Eigen::Array2f(float(depth->width - 1), float(depth->height - 1))));
            const uint16_t millimetres = depth->at(int(pixel.x()), int(pixel.y()));
            if (!millimetres) continue;
            // The index is taken before the point is added. Depths of 1200, 0 and 900 give 0, -1,
            // 1 and two points.
            lifted[w].ofKeypoint[i] = int32_t(lifted[w].points.size());
            lifted[w].points.push_back(frames[w].camera.unproject(pixel, float(millimetres) / 1000).cast<double>());
        }
    });
    return lifted;
}

}
