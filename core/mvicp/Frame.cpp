#include "core/mvicp/Frame.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/KDTreeVectorOfVectorsAdaptor.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <cmath>

namespace mvicp {
namespace {
constexpr double differentColour = 0.35;
constexpr double sameWay = 0.5;   // cosine of 60 degrees: the front of a cup doesn't lie on its back
constexpr double beside = 0.75;   // of the points' spacing: farther along the surface, a point lies past what the other frame saw
}

struct Frame::Tree {
    KDTreeVectorOfVectorsAdaptor<Eigen::Vector3d> index;
};

Frame::Frame() = default;
Frame::Frame(Frame&&) noexcept = default;
Frame& Frame::operator=(Frame&&) noexcept = default;
Frame::~Frame() = default;

void Frame::buildTree() {
    if (!points.empty()) tree_.reset(new Tree{KDTreeVectorOfVectorsAdaptor<Eigen::Vector3d>(points, 6)});
}

void Frame::find_point_neighbours(const std::vector<Frame>& frames, float cutoff) {
    for (NeighbourRecord& record : neighbours) {
        record.correspondences.clear();
        const Frame& other = frames.at(size_t(record.index));
        if (!points.empty() && !other.points.empty()) {
            const Eigen::Matrix4d otherFromOwn = other.pose.inverse() * pose;
            const Eigen::Matrix3d turn = otherFromOwn.topLeftCorner<3, 3>();
            const Eigen::Vector3d step = otherFromOwn.topRightCorner<3, 1>();
            for (size_t i = 0; i < points.size(); ++i) {
                const Eigen::Vector3d place = turn * points[i] + step;
                const auto nearest = other.tree_->index.nearest(place, double(cutoff) * double(cutoff));
                if (!nearest || (colours[i] - other.colours[nearest->place]).norm() > differentColour) continue;
                const Eigen::Vector3d& normal = other.normals[nearest->place];
                if (normal.dot(turn * normals[i]) < sameWay) continue;
                if (normal.cross(place - other.points[nearest->place]).norm() > beside * other.spacing) continue;
                record.correspondences.push_back({int32_t(i), int32_t(nearest->place), std::sqrt(nearest->squaredDistance)});
            }
        }
        if (record.correspondences.empty()) logFormat(" ========= WARNING - 0 point neighbours detected frame %i -> %i", id, record.index);
    }
}

void findAllNeighbours(std::vector<Frame>& frames, float cutoff) {
    parallelFor(frames.size(), [&](size_t i) { frames[i].find_point_neighbours(frames, cutoff); });
}
}
