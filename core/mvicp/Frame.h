#pragma once

#include <Eigen/Core>
#include <cmath>
#include <memory>
#include <vector>

namespace mvicp {

/// A point of one frame and the point of another that it lies on.
struct Correspondence {
    int32_t own, neighbours;   ///< their places in the two frames' lists
    double distance;           ///< metres
};

struct NeighbourRecord {
    int32_t index;             ///< of the other frame
    std::vector<Correspondence> correspondences;
};

/// A frame while its place is sought. Points, normals and colours lie side by side, in the axes of the camera, and never
/// change; only the pose does.
class Frame {
public:
    std::vector<Eigen::Vector3d> points, normals, colours;   ///< metres; unit vectors; red, green, blue from 0 to 1
    double spacing = HUGE_VAL;                               ///< metres between points that lie side by side
    int32_t id = 0;
    bool fixed = false;                                      ///< keeps its pose
    Eigen::Matrix4d pose = Eigen::Matrix4d::Identity();      ///< world from camera
    std::vector<NeighbourRecord> neighbours;                 ///< the frames that it is compared with

    Frame();
    Frame(Frame&&) noexcept;
    Frame& operator=(Frame&&) noexcept;
    ~Frame();

    /// To be called once the points are there, before anything is sought.
    void buildTree();
    /// Finds for each neighbour anew which points lie on each other: closer than `cutoff` metres, of a similar colour,
    /// and on surfaces that look the same way. Throws std::out_of_range for a neighbour that doesn't exist.
    void find_point_neighbours(const std::vector<Frame>& frames, float cutoff);

private:
    struct Tree;
    std::unique_ptr<Tree> tree_;
};

/// The same for all frames, on all cores.
void findAllNeighbours(std::vector<Frame>& frames, float cutoff);

}
