#include "core/BundleAdjustment/Keypoints.h"

#include "core/base/Log.h"
#include "core/base/PixelsMat.h"
#include "core/geometry/DepthFiles.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <opencv2/features2d.hpp>

namespace {
constexpr size_t wanted = 2000, fewest = 1800, most = 2200;

/// The strongest keypoints that keep a distance from each other, about `wanted` of them. `points` are sorted by strength.
std::vector<int> spread(const std::vector<cv::KeyPoint>& points, int width, int height) {
    std::vector<int> selection;
    for (int low = 1, high = width; low <= high;) {
        const int apart = low + (high - low) / 2;
        const double cell = apart * 0.25 / std::sqrt(2.0), reach = apart / cell;
        const int rows = int(height / cell) + 1, columns = int(width / cell) + 1, radius = int(reach);
        std::vector<uint8_t> covered(size_t(rows) * size_t(columns));
        selection.clear();
        for (size_t i = 0; i < points.size(); ++i) {
            const int row = int(double(points[i].pt.y) / cell), column = int(double(points[i].pt.x) / cell);
            if (covered[size_t(row) * size_t(columns) + size_t(column)]) continue;
            selection.push_back(int(i));
            if (selection.size() > most) break;
            for (int r = std::max(row - radius, 0); r <= std::min(row + radius, rows - 1); ++r)
                for (int c = std::max(column - radius, 0); c <= std::min(column + radius, columns - 1); ++c)
                    if (std::hypot(r - row, c - column) <= reach) covered[size_t(r) * size_t(columns) + size_t(c)] = 1;
        }
        if (selection.size() < fewest) high = apart - 1;
        else if (selection.size() > most) low = apart + 1;
        else break;
    }
    return selection;
}
}

float depthBetween(const Pixels16& depth, float x, float y) {
    if (depth.width < 2 || depth.height < 2) return 0;
    x = std::clamp(x, 0.f, float(depth.width - 1)), y = std::clamp(y, 0.f, float(depth.height - 1));
    const int left = std::min(int(x), depth.width - 2), top = std::min(int(y), depth.height - 2);
    const float across = x - float(left), down = y - float(top);
    const float corners[] = {float(depth.at(left, top)), float(depth.at(left + 1, top)), float(depth.at(left, top + 1)), float(depth.at(left + 1, top + 1))};
    const auto [least, greatest] = std::minmax_element(std::begin(corners), std::end(corners));
    if (*least <= 0 || *greatest > 1.05f * *least) return 0;
    const float upper = (1 - across) / corners[0] + across / corners[1], lower = (1 - across) / corners[2] + across / corners[3];
    return 0.001f / ((1 - down) * upper + down * lower);
}

KeypointData detect_keypoints(int frameIndex, const FrameData& frame, Pixels8& photograph, bool sensorOffset, const std::filesystem::path& pictures) {
    const auto depth = readDepth(frame, 0, sensorOffset);
    if (!depth) return logLine("Left out a frame: " + depth.reason()), KeypointData();
    Pixels8 confidence;
    if (!frame.confidencePath.empty())
        if (auto read = readImage(frame.confidencePath, 1, 1, limits::depthPixels); read && read->width == depth->width && read->height == depth->height) confidence = std::move(*read);
    if (confidence.empty()) logLine("NO CONF");
    const float u = float(depth->width) / float(photograph.width), v = float(depth->height) / float(photograph.height);

    // Both at once: each alone would work out the picture's scales anew.
    std::vector<cv::KeyPoint> found;
    cv::Mat descriptors;
    cv::AKAZE::create(cv::AKAZE::DESCRIPTOR_MLDB, 0, 3, 0.001f, 4, 4, cv::KAZE::DIFF_PM_G2)->detectAndCompute(matOf(photograph), cv::noArray(), found, descriptors);

    std::vector<int> kept;
    std::vector<KeypointInfo> infos(found.size());
    int uncertain = 0;
    for (size_t i = 0; i < found.size(); ++i) {
        const float x = found[i].pt.x * u, y = found[i].pt.y * v;
        if (!confidence.empty())
            infos[i].confidence = confidence.at(std::clamp(int(std::lround(x)), 0, depth->width - 1), std::clamp(int(std::lround(y)), 0, depth->height - 1));
        infos[i].pt = {found[i].pt.x, found[i].pt.y};
        infos[i].depth = depthBetween(*depth, x, y);
        if (!confidence.empty() && infos[i].confidence < 2) ++uncertain;
        else if (infos[i].depth > 0) kept.push_back(int(i));
    }
    if (kept.size() > wanted) {
        std::stable_sort(kept.begin(), kept.end(), [&](int a, int b) { return found[size_t(a)].response > found[size_t(b)].response; });
        std::vector<cv::KeyPoint> sorted;
        for (int i : kept) sorted.push_back(found[size_t(i)]);
        std::vector<int> selected;
        for (int i : spread(sorted, photograph.width, photograph.height)) selected.push_back(kept[size_t(i)]);
        kept = std::move(selected);
    }

    KeypointData data;
    for (int i : kept) {
        data.keypoints.push_back(infos[size_t(i)]);
        std::memcpy(data.descriptors.emplace_back().data(), descriptors.ptr(i), std::min(sizeof(Descriptor), size_t(descriptors.cols)));
    }
    logFormat(" [BA] Detected %5zu keypoints ( %5zu original, %4i low conf ) for image %i -  image: %i %i    depth:   %i %i", kept.size(), found.size(),
              uncertain, frameIndex, photograph.width, photograph.height, depth->width, depth->height);
    if (!pictures.empty()) {
        std::vector<cv::KeyPoint> shown;
        for (int i : kept) shown.push_back(found[size_t(i)]);
        cv::Mat drawn;
        cv::drawKeypoints(matOf(photograph), shown, drawn, cv::Scalar(255, 20, 5));
        if (auto written = writeJpeg(pictures / ("keypoints_sdcnms_" + std::to_string(frameIndex) + ".jpg"), imageWithCVMat<uint8_t>(drawn)); !written) logLine(written.reason());
    }
    return data;
}
