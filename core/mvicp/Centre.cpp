#include "core/mvicp/Centre.h"

#include "core/base/Parallel.h"
#include "core/geometry/DepthFiles.h"
#include "core/geometry/PoseFiles.h"
#include "core/mvicp/FrameRecords.h"

#include <algorithm>

namespace mvicp {
namespace {
constexpr size_t enoughFrames = 40;
constexpr int grid = 32;             // pixels between the places that are looked up
constexpr double stray = 0.05;       // the share of points on either side that doesn't count

double middleOf(std::vector<float>& values) {
    auto ranked = [&](double part) {
        const auto place = values.begin() + std::ptrdiff_t(part * double(values.size() - 1));
        std::nth_element(values.begin(), place, values.end());
        return double(*place);
    };
    return (ranked(stray) + ranked(1 - stray)) / 2;
}

/// Three points of each view at the distance of a scanned thing. The cameras' places alone may lie on a line, which tells no turn about it.
Eigen::Matrix3Xd pointsInView(const std::vector<Eigen::Matrix4f>& poses) {
    const Eigen::Matrix<float, 4, 3> ahead{{-0.1f, 0.1f, 0}, {-0.05f, -0.05f, 0.1f}, {0.3f, 0.3f, 0.3f}, {1, 1, 1}};
    Eigen::Matrix3Xd points(3, 3 * poses.size());
    for (size_t i = 0; i < poses.size(); ++i) points.middleCols<3>(3 * Eigen::Index(i)) = (poses[i] * ahead).topRows<3>().cast<double>();
    return points;
}
}

std::vector<FrameData> aboutTheMiddle(std::vector<FrameData> frames, float maxDepth) {
    const size_t step = frames.size() / enoughFrames + 1;
    std::vector<std::vector<Eigen::Vector3f>> seen((frames.size() + step - 1) / step);
    parallelFor(seen.size(), [&](size_t i) {
        const FrameData& frame = frames[i * step];
        const auto depth = readDepth(frame, 0, false);
        if (!depth) return;
        for (int y = grid / 2; y < depth->height; y += grid)
            for (int x = grid / 2; x < depth->width; x += grid)
                if (const float metres = float(depth->at(x, y)) / 1000; metres > 0 && metres <= maxDepth)
                    seen[i].push_back(frame.camera.unproject({float(x), float(y)}, metres));
    });
    std::vector<float> values[3];
    for (const auto& points : seen)
        for (const Eigen::Vector3f& point : points)
            for (int axis = 0; axis < 3; ++axis) values[axis].push_back(point[axis]);
    if (values[0].empty()) return frames;
    const Eigen::Vector3f middle = Eigen::Vector3d(middleOf(values[0]), middleOf(values[1]), middleOf(values[2])).cast<float>();
    for (FrameData& frame : frames) {
        Eigen::Matrix4f pose = frame.camera.imagePose;
        pose.topRightCorner<3, 1>() -= middle;
        frame.camera.setImagePose(pose);
    }
    return frames;
}

std::vector<FrameData> laidOnEarlier(std::vector<FrameData> frames, const std::filesystem::path& earlier,
                                     const Eigen::Matrix4f& otherwise) {
    const auto poses = writtenPoses(earlier);
    const bool shared = std::ranges::any_of(frames, [&](const FrameData& frame) { return poses.contains(recordName(frame)); });
    std::vector<Eigen::Matrix4f> now, before;
    for (const FrameData& frame : frames) {
        const auto [same, next] = poses.equal_range(recordName(frame));
        auto layOn = [&](auto pose) { now.push_back(frame.camera.imagePose), before.push_back(pose->second); };
        if (same != next) layOn(same);
        // One run may have kept the even frames and the other the odd ones: then each lies between its neighbours.
        else if (!shared && next != poses.begin() && next != poses.end()) layOn(std::prev(next)), layOn(next);
    }
    Eigen::Matrix4f move = otherwise;
    if (!now.empty()) move = Find3DAffineTransform(pointsInView(now), pointsInView(before), false).cast<float>();
    if (move.isIdentity(1e-5f)) return frames;   // what rounding leaves: the same run gives the same files
    for (FrameData& frame : frames) frame.camera.setImagePose(move * frame.camera.imagePose);
    return frames;
}

}
