#include "core/geometry/PoseFit.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/base/PixelsMat.h"
#include "core/geometry/DepthFiles.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <opencv2/imgproc.hpp>

namespace {
constexpr int mostWide = 320, border = 4;          // pixels of the depth
constexpr int photographWide = 480;
constexpr double smoothing = 1.5;                  // pixels, of depth and photograph
constexpr float leastSlope = 4;                    // of 255, per pixel, however blurred: a fainter one tells the light, not the place
constexpr float nearest = 0.05f, edge = 0.02f;     // metres; smoothing moves an edge farther than that
constexpr float grazing = 0.26f;                   // sine of 15 degrees
constexpr float alike = 0.8f;                      // cosine of 37 degrees
constexpr float judgedReach = 0.12f, betterBy = 0.003f;   // metres
constexpr size_t fewestPoints = 100, fewestShifts = 40;
constexpr double farthestPair = 1.2, sameWay = 0.8;
constexpr size_t farOnes = 4;
constexpr int judgedStep = 5, glanceStep = 3 * judgedStep;   // pixels
constexpr double leastJump = 0.02;                 // metres

template <class T>
T median(std::vector<T>& values) {
    const auto middle = values.begin() + long(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

/// The value between pixels; beyond the picture that of its border.
float valueAt(const PixelsF& picture, float x, float y) {
    const int left = std::clamp(int(x), 0, picture.width - 2), top = std::clamp(int(y), 0, picture.height - 2);
    const float across = std::clamp(x - float(left), 0.f, 1.f), down = std::clamp(y - float(top), 0.f, 1.f);
    const float *upper = picture.row(top) + left, *lower = picture.row(top + 1) + left;
    return (1 - down) * ((1 - across) * upper[0] + across * upper[1]) + down * ((1 - across) * lower[0] + across * lower[1]);
}

Eigen::Vector2f projected(const Eigen::Matrix3f& lens, const Eigen::Vector3f& point) {
    return {point.x() / point.z() * lens(0, 0) + lens(0, 2), point.y() / point.z() * lens(1, 1) + lens(1, 2)};
}

bool lookAlike(const Eigen::Matrix4d& p, const Eigen::Matrix4d& q) {
    return (p - q).topRightCorner<3, 1>().norm() < farthestPair && p.col(2).dot(q.col(2)) > sameWay;
}

/// Adds a few of `far`, spread evenly.
void addSome(const std::vector<ImagePair>& far, std::vector<ImagePair>& pairs) {
    const size_t some = std::min(far.size(), farOnes);
    for (size_t k = 0; k < some; ++k) pairs.push_back(far[(2 * k + 1) * far.size() / (2 * some)]);
}
}

Poses posesOf(const std::vector<FrameData>& frames) {
    Poses poses;
    for (const FrameData& frame : frames) poses.push_back(frame.camera.imagePose.cast<double>());
    return poses;
}

FitView::FitView(const FrameData& frame, const FitScale& scale) {
    int reduce = 1;
    while (reduce < 8 && int(frame.camera.imageWidth) / (2 * reduce) >= photographWide * 3 / 4) reduce *= 2;
    auto picture = readImage(frame.imagePath, 1, reduce);
    const auto read = readDepthFrame(frame, scale.minConfidence, scale.sensorOffset);
    if (!picture || !read) {
        logLine("Left out a frame: " + (picture ? read.reason() : picture.reason()));
        return;
    }
    if (picture->width < 2 || picture->height < 2) return;
    photograph = std::move(*picture);
    const float share = float(photograph.width) / float(frame.camera.imageWidth);
    greyLens = Eigen::Vector3f(share, share, 1).asDiagonal() * frame.camera.intrinsics;
    greyLens.topRightCorner<2, 1>().array() += share / 2 - 0.5f;   // a pixel's middle is its place

    const PixelsF& depth = read->depth;
    const Eigen::Matrix3f& k = read->intrinsics;
    const int step = (depth.width + mostWide - 1) / mostWide;
    width = depth.width / step, height = depth.height / step;
    lens = k;
    lens.topRows<2>() /= float(step);
    cv::Mat points(depth.height, depth.width, CV_32FC3);
    for (int y = 0; y < depth.height; ++y)
        for (int x = 0; x < depth.width; ++x) {
            const float metres = depth.at(x, y);
            points.at<cv::Vec3f>(y, x) = {(float(x) - k(0, 2)) / k(0, 0) * metres, (float(y) - k(1, 2)) / k(1, 1) * metres, metres};
        }
    cv::GaussianBlur(points, points, {}, smoothing);
    places.resize(size_t(width) * size_t(height));
    auto smooth = [&](int x, int y) { return Eigen::Vector3f(points.at<cv::Vec3f>(y, x).val); };
    for (int y = border; y < height - border; ++y)
        for (int x = border; x < width - border; ++x) {
            const int u = x * step, v = y * step;
            const float metres = depth.at(u, v);
            const Eigen::Vector3f point = smooth(u, v);
            if (!(metres > nearest && metres < scale.maxDepth) || std::abs(point.z() - metres) > edge * scale.fineness) continue;
            const Eigen::Vector3f normal = (smooth(u + 2, v) - smooth(u - 2, v)).cross(smooth(u, v + 2) - smooth(u, v - 2)).normalized();
            if (std::abs(normal.dot(point)) < grazing * point.norm()) continue;
            places[size_t(y) * size_t(width) + size_t(x)] = {point, normal};
        }
    blur(0);
}

void FitView::blur(float sigma) {
    cv::Mat own;
    matOf(photograph).convertTo(own, CV_32F);
    cv::GaussianBlur(own, own, {}, std::hypot(double(sigma), smoothing));
    grey = imageWithCVMat<float>(own);
}

std::vector<FitView> fitViews(const std::vector<FrameData>& frames, const FitScale& scale, const Job& job) {
    std::vector<FitView> views(frames.size());
    std::atomic<size_t> done = 0;
    parallelFor(frames.size(), [&](size_t i) {
        if (job.report(float(done++) / float(frames.size()))) views[i] = FitView(frames[i], scale);
    });
    return views;
}

SharedPoints sharedPoints(const FitView& first, const FitView& second, const Eigen::Matrix4f& secondFromFirst, Sampling sampling, float reach) {
    SharedPoints shared;
    const Eigen::Matrix3f turn = secondFromFirst.topLeftCorner<3, 3>();
    const Eigen::Vector3f move = secondFromFirst.topRightCorner<3, 1>();
    for (int y = border + sampling.first; y < first.height - border; y += sampling.step)
        for (int x = border + sampling.first; x < first.width - border; x += sampling.step) {
            const FitView::Place& own = first.places[size_t(y) * size_t(first.width) + size_t(x)];
            if (own.normal.isZero(0)) continue;
            const Eigen::Vector3f point = turn * own.point + move;
            if (point.z() < nearest) continue;
            const Eigen::Vector2f pixel = projected(second.lens, point);
            if (!(pixel.x() >= border && pixel.y() >= border && pixel.x() < float(second.width - border) && pixel.y() < float(second.height - border))) continue;
            ++shared.shown;
            const FitView::Place& other = second.places[size_t(pixel.y() + 0.5f) * size_t(second.width) + size_t(pixel.x() + 0.5f)];
            if (other.normal.isZero(0) || point.z() > other.point.z() + 2 * reach) {
                ++shared.hidden;
                continue;
            }
            if (std::abs((point - other.point).dot(other.normal)) > reach || (turn * own.normal).dot(other.normal) < alike) continue;
            shared.push_back({point, other.point, other.normal, own.point});
        }
    return shared;
}

std::vector<float> greyDifferences(const FitView& first, const FitView& second, const SharedPoints& points) {
    if (points.empty()) return {};
    std::vector<float> greys, others;
    for (const SharedPoint& point : points) {
        const Eigen::Vector2f p = projected(first.greyLens, point.own), q = projected(second.greyLens, point.point);
        greys.push_back(valueAt(first.grey, p.x(), p.y())), others.push_back(valueAt(second.grey, q.x(), q.y()));
    }
    std::vector<float> own = greys, other = others;
    const float exposure = median(other) / std::max(median(own), 1.f);
    for (size_t i = 0; i < points.size(); ++i) others[i] -= greys[i] * exposure;
    return others;
}

std::vector<GreyShift> greyShifts(const FitView& first, const FitView& second, const SharedPoints& points) {
    const std::vector<float> differences = greyDifferences(first, second, points);
    std::vector<GreyShift> shifts;
    for (size_t i = 0; i < points.size(); ++i) {
        const Eigen::Vector3f& point = points[i].point;
        const Eigen::Vector2f q = projected(second.greyLens, point);
        const float right = (valueAt(second.grey, q.x() + 1, q.y()) - valueAt(second.grey, q.x() - 1, q.y())) / 2;
        const float down = (valueAt(second.grey, q.x(), q.y() + 1) - valueAt(second.grey, q.x(), q.y() - 1)) / 2, slope = std::hypot(right, down);
        if (slope < leastSlope) continue;
        shifts.push_back({differences[i] / slope * point.z() / second.greyLens(0, 0), point,
                          Eigen::Vector3f(right, down, -(right * point.x() + down * point.y()) / point.z()) / slope});
    }
    return shifts;
}

std::optional<double> misfit(const FitView& first, const FitView& second, const Eigen::Matrix4f& secondFromFirst, const FitScale& scale) {
    const SharedPoints points = sharedPoints(first, second, secondFromFirst, {judgedStep, 0}, judgedReach * scale.fineness);
    if (points.size() < fewestPoints) return {};
    std::vector<float> gaps, sideways;
    for (const SharedPoint& point : points) gaps.push_back(std::abs((point.point - point.surface).dot(point.normal)));
    for (const GreyShift& shift : greyShifts(first, second, points)) sideways.push_back(std::abs(shift.metres));
    return std::hypot(double(median(gaps)), sideways.size() > fewestShifts ? double(median(sideways)) : 0.);
}

std::vector<ImagePair> pairsThatMeet(const Poses& poses) {
    std::vector<ImagePair> pairs;
    const int count = int(poses.size());
    for (int i = 0; i < count; ++i) {
        std::vector<ImagePair> far;
        for (int j = i + 1; j < count; ++j)
            if (lookAlike(poses[size_t(i)], poses[size_t(j)])) (j - i <= pairedNeighbours ? pairs : far).push_back({i, j});
        addSome(far, pairs);
    }
    return pairs;
}

std::vector<ImagePair> pairsFromElsewhere(const std::vector<FitView>& views, const std::vector<ImagePair>& candidates, const Poses& poses) {
    std::vector<std::vector<ImagePair>> far(poses.size());   // by the later frame
    for (const ImagePair& pair : candidates) {
        const size_t first = size_t(pair.image_index0), second = size_t(pair.image_index1);
        if (second - first > pairedNeighbours && !lookAlike(poses[first], poses[second])) far[second].push_back(pair);
    }
    parallelFor(far.size(), [&](size_t second) {
        const Eigen::Matrix4d secondFromWorld = poses[second].inverse();
        std::erase_if(far[second], [&](const ImagePair& pair) {
            const size_t first = size_t(pair.image_index0);
            const Eigen::Matrix4f secondFromFirst = (secondFromWorld * poses[first]).cast<float>();
            // A glance at every ninth point must promise half as many again as a misfit needs.
            return 9 * sharedPoints(views[first], views[second], secondFromFirst, {glanceStep, 0}, judgedReach).size() < fewestPoints * 3 / 2;
        });
    });
    std::vector<ImagePair> pairs;
    std::vector<std::vector<ImagePair>> ahead(poses.size());   // the same by the earlier frame: a short visit is held whether first or last
    for (const auto& some : far) {
        addSome(some, pairs);
        for (const ImagePair& pair : some) ahead[size_t(pair.image_index0)].push_back(pair);
    }
    std::vector<ImagePair> more;
    for (const auto& some : ahead) addSome(some, more);
    return joined(std::move(pairs), more);
}

std::vector<ImagePair> joined(std::vector<ImagePair> pairs, const std::vector<ImagePair>& more) {
    pairs.insert(pairs.end(), more.begin(), more.end());
    std::ranges::sort(pairs);
    pairs.erase(std::ranges::unique(pairs).begin(), pairs.end());
    return pairs;
}

std::vector<ClosedJump> closedJumps(const Poses& before, const Poses& after) {
    const Eigen::Vector4d ahead(0, 0, 1, 1);   // of the camera, so that a turn counts too
    std::vector<double> changes;
    for (size_t i = 1; i < before.size(); ++i)
        changes.push_back(((after[i - 1].inverse() * after[i] - before[i - 1].inverse() * before[i]) * ahead).norm());
    if (changes.empty()) return {};
    std::vector<double> sorted = changes;
    const double least = leastJump + 10 * median(sorted);
    std::vector<ClosedJump> jumps;
    for (size_t i = 0; i < changes.size(); ++i)
        if (changes[i] > least) jumps.push_back({i + 1, changes[i]});
    return jumps;
}

std::vector<std::optional<double>> misfits(const std::vector<FitView>& views, const std::vector<ImagePair>& pairs, const Poses& poses, const FitScale& scale) {
    std::vector<std::optional<double>> found(pairs.size());
    parallelFor(pairs.size(), [&](size_t i) {
        const size_t first = size_t(pairs[i].image_index0), second = size_t(pairs[i].image_index1);
        found[i] = misfit(views[first], views[second], (poses[second].inverse() * poses[first]).cast<float>(), scale);
    }, 4);
    return found;
}

FitChange::FitChange(const std::vector<std::optional<double>>& earlier, const std::vector<std::optional<double>>& later, const FitScale& scale) {
    const double step = double(betterBy * scale.fineness), apart = double(judgedReach * scale.fineness);
    std::vector<double> befores, afters;
    for (size_t i = 0; i < earlier.size(); ++i) {
        if (!earlier[i] && !later[i]) continue;
        ++pairs;
        better += later[i] && (!earlier[i] || *later[i] < *earlier[i] - step);
        worse += earlier[i] && (!later[i] || *later[i] > *earlier[i] + step);
        befores.push_back(earlier[i].value_or(apart)), afters.push_back(later[i].value_or(apart));
    }
    if (pairs) before = median(befores), after = median(afters);
}
