#include "core/BundleAdjustment/Matching.h"

#include "core/base/Log.h"
#include "core/base/PixelsMat.h"
#include "core/base/TargetClones.h"
#include "core/geometry/PoseFiles.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <numeric>
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>

namespace {
constexpr float worldRadius = 0.2f;   // metres
constexpr int mostBits = 400;
constexpr size_t fewestMatches = 7, mostMatches = 600;

/// The keypoints of one frame that the other frame's picture could show, sorted by their x in the world.
struct Seen {
    std::vector<Eigen::Vector3f> points;
    std::vector<Descriptor> descriptors;
    std::vector<int> numbers;

    Seen(const Camera2& camera, const KeypointData& data, const Camera2& other, const ImageSize& size) {
        std::vector<Eigen::Vector3f> all;
        for (const KeypointInfo& info : data.keypoints) all.push_back(camera.unproject(info.pt, info.depth));
        for (size_t i = 0; i < all.size(); ++i) {
            const Eigen::Vector2f pixel = other.project(all[i]);
            const bool shown = pixel.x() >= 0 && pixel.x() <= float(size.width) && pixel.y() >= 0 && pixel.y() <= float(size.height);
            if (shown && data.keypoints[i].depth > 0) numbers.push_back(int(i));
        }
        std::sort(numbers.begin(), numbers.end(), [&](int a, int b) { return all[size_t(a)].x() < all[size_t(b)].x(); });
        for (int i : numbers) points.push_back(all[size_t(i)]), descriptors.push_back(data.descriptors[size_t(i)]);
    }
};

[[gnu::flatten, TARGET_CLONES("arch=x86-64-v3")]]
void hammingAll(const Descriptor& one, const Descriptor* list, size_t count, int* bits) {
    for (size_t i = 0; i < count; ++i) bits[i] = hamming(one, list[i]);
}
}

std::vector<KeypointMatch> match_keypoints_reprojection_ratio(const ImagePair& pair, const std::vector<FrameData>& frames, const std::vector<KeypointData>& keypoints) {
    const auto [i, j] = pair;
    const Camera2 &camera0 = frames[size_t(i)].camera, &camera1 = frames[size_t(j)].camera;
    const KeypointData &data0 = keypoints[size_t(i)], &data1 = keypoints[size_t(j)];
    const ImageSize size{int(camera1.imageWidth), int(camera1.imageHeight)};
    const Seen first(camera0, data0, camera1, size), second(camera1, data1, camera0, size);

    std::vector<KeypointMatch> matches;
    std::vector<int> bits(second.points.size());
    size_t begin = 0, end = 0;   // of the second frame's points that are near enough in x
    for (size_t k = 0; k < first.points.size(); ++k) {
        const Eigen::Vector3f point = first.points[k];
        while (begin < second.points.size() && second.points[begin].x() <= point.x() - worldRadius) ++begin;
        while (end < second.points.size() && second.points[end].x() < point.x() + worldRadius) ++end;
        hammingAll(first.descriptors[k], second.descriptors.data() + begin, end - begin, bits.data() + begin);
        float best = INFINITY, next = INFINITY;
        int found = -1;
        for (size_t l = begin; l < end; ++l) {
            const float apart = (second.points[l] - point).squaredNorm();
            if (apart >= worldRadius * worldRadius || bits[l] > mostBits) continue;
            const float score = float(bits[l]) * (1 + 0.9f * std::sqrt(apart) / worldRadius);
            if (score < best) next = best, best = score, found = second.numbers[l];
            else if (score < next) next = score;
        }
        if (found >= 0 && 0.8 * double(next) > double(best)) matches.push_back({i, j, first.numbers[k], found, best});
    }
    std::sort(matches.begin(), matches.end(), [](auto& a, auto& b) { return a.keypoint_index0 < b.keypoint_index0; });
    return matches;
}

std::vector<KeypointMatch> filter_matches_pose(const std::vector<KeypointMatch>& matches, const std::vector<KeypointData>& keypoints) {
    std::vector<cv::Point2f> points0, points1;
    for (const KeypointMatch& match : matches) {
        const Eigen::Vector2f p = keypoints[size_t(match.image_index0)].keypoints[size_t(match.keypoint_index0)].pt;
        const Eigen::Vector2f q = keypoints[size_t(match.image_index1)].keypoints[size_t(match.keypoint_index1)].pt;
        points0.emplace_back(p.x(), p.y()), points1.emplace_back(q.x(), q.y());
    }
    std::vector<uchar> fits;
    cv::findFundamentalMat(points0, points1, cv::FM_RANSAC, 1.5, 0.99, fits);
    std::vector<KeypointMatch> kept;
    for (size_t i = 0; i < fits.size(); ++i)
        if (fits[i]) kept.push_back(matches[i]);
    return kept;
}

std::vector<KeypointMatch> filter_matches_cloudalign(const std::vector<KeypointMatch>& matches, const std::vector<FrameData>& frames, const std::vector<KeypointData>& keypoints) {
    Eigen::Matrix3Xd source(3, matches.size()), target(3, matches.size());
    auto point = [&](int frame, int keypoint) {
        const KeypointInfo& info = keypoints[size_t(frame)].keypoints[size_t(keypoint)];
        return Eigen::Vector3d(frames[size_t(frame)].camera.unproject(info.pt, info.depth).cast<double>());
    };
    for (size_t i = 0; i < matches.size(); ++i) {
        source.col(Eigen::Index(i)) = point(matches[i].image_index0, matches[i].keypoint_index0);
        target.col(Eigen::Index(i)) = point(matches[i].image_index1, matches[i].keypoint_index1);
    }
    const Eigen::Affine3d fit(Find3DAffineTransform(source, target, false));
    const Eigen::RowVectorXd errors = (fit * source - target).colwise().norm();
    const double bound = std::max(1.5 * errors.mean(), 0.05);
    std::vector<KeypointMatch> kept;
    for (size_t i = 0; i < matches.size(); ++i)
        if (errors[Eigen::Index(i)] < bound) kept.push_back(matches[i]);
    return kept;
}

std::vector<KeypointMatch> match_keypoints(const ImagePair& pair, const std::vector<FrameData>& frames, const std::vector<KeypointData>& keypoints) {
    auto matches = match_keypoints_reprojection_ratio(pair, frames, keypoints);
    const size_t all = matches.size();
    size_t afterPose = 0;
    auto tooFew = [&](const char* stage) {
        if (matches.size() >= fewestMatches) return false;
        logFormat("   - (%3i, %3i) too few matches %s, skipping matches  (%2zu / %4zu)", pair.image_index0, pair.image_index1, stage, matches.size(), fewestMatches);
        return true;
    };
    if (tooFew("reproj")) return {};
    matches = filter_matches_pose(matches, keypoints);
    if (tooFew("pose filter")) return {};
    afterPose = matches.size();
    matches = filter_matches_cloudalign(matches, frames, keypoints);
    if (tooFew("cloudalign")) return {};
    logFormat("[BA] - (%4i, %4i )  Filtered %4zu matches to %3zu pose filter, %3zu 3d filter", pair.image_index0, pair.image_index1, all, afterPose, matches.size());
    if (matches.size() > mostMatches) {
        std::stable_sort(matches.begin(), matches.end(), [](auto& a, auto& b) { return a.distance < b.distance; });
        matches.resize(mostMatches);
    }
    return matches;
}

void drawMatches(const ImagePair& pair, const std::vector<FrameData>& frames, const std::vector<KeypointData>& keypoints,
                 const std::vector<KeypointMatch>& matches, const std::filesystem::path& pictures) {
    auto photograph0 = readImage(frames[size_t(pair.image_index0)].imagePath), photograph1 = readImage(frames[size_t(pair.image_index1)].imagePath);
    if (!photograph0 || !photograph1) return;
    cv::Mat both, one = matOf(*photograph0);
    cv::hconcat(one, matOf(*photograph1), both);
    cv::RNG dice(uint64_t(pair.image_index0) << 32 | uint64_t(pair.image_index1));
    for (const KeypointMatch& match : matches) {
        const Eigen::Vector2f p = keypoints[size_t(match.image_index0)].keypoints[size_t(match.keypoint_index0)].pt;
        const Eigen::Vector2f q = keypoints[size_t(match.image_index1)].keypoints[size_t(match.keypoint_index1)].pt;
        const cv::Point from(cv::Point2f(p.x(), p.y())), to(cv::Point2f(q.x(), q.y()));
        const cv::Scalar colour(dice.uniform(0, 256), dice.uniform(0, 256), dice.uniform(0, 256));
        auto draw = [&](cv::Mat& picture, cv::Point end) {
            cv::arrowedLine(picture, from, end, colour, 2, cv::LINE_8, 0, 6 / std::max(cv::norm(end - from), 1.0));
            cv::circle(picture, from, 3, cv::Scalar(0, 255, 128), cv::FILLED);
        };
        draw(both, to + cv::Point(photograph0->width, 0));
        draw(one, to);
    }
    const std::string numbers = std::to_string(pair.image_index0) + "_" + std::to_string(pair.image_index1) + ".jpg";
    for (const auto& [name, picture] : {std::pair{"match_stack", &both}, {"match_", &one}})
        if (auto written = writeJpeg(pictures / "matches" / (name + numbers), imageWithCVMat<uint8_t>(*picture)); !written) logLine(written.reason());
}
