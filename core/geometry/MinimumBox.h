#pragma once

#include <Eigen/Core>
#include <cstddef>
#include <span>
#include <vector>

/// An upright box: corners 0 to 3 go around the bottom, 4 to 7 stand above them.
struct OBBPoints {
    Eigen::Vector3f corners[8]{Eigen::Vector3f::Zero(), Eigen::Vector3f::Zero(), Eigen::Vector3f::Zero(),
                               Eigen::Vector3f::Zero(), Eigen::Vector3f::Zero(), Eigen::Vector3f::Zero(),
                               Eigen::Vector3f::Zero(), Eigen::Vector3f::Zero()};
    Eigen::Vector3f center = Eigen::Vector3f::Zero();
    float width = 0;   ///< from corner 0 to corner 1
    float height = 0;
    float depth = 0;   ///< from corner 0 to corner 3
    float volume = 0;
};

/// Finds the upright box of least footprint, turned by whole degrees, around the densely filled voxels
/// (edge `voxelSize` metres), so that strays don't widen it. `tolerance` scales how many points a voxel needs.
/// False, with a box of zeros, when no voxel is dense or the voxel size isn't positive.
bool get_min_vertical_obb_mesh(std::span<const float> positions, OBBPoints& box, float tolerance, float voxelSize);
bool get_min_vertical_obb_cloud(std::span<const Eigen::Vector3d> points, OBBPoints& box, float tolerance, float voxelSize);
