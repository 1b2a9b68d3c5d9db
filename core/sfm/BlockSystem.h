#pragma once

#include "core/sfm/LinearSolver.h"

#include <cstdint>
#include <vector>

namespace sfm::ba {

/// The system of an adjustment that moves cameras and points, as `LinearSolver` solves it, but formed block by block
/// on all cores: every observation ties one camera to one point, and all else is zero. Sums have a fixed order.
class BlockSystem {
public:
    struct Tie {
        int camera, point;
    };

    /// `camera_block_size` is 6 or 9.
    BlockSystem(int num_cameras, int num_points, std::vector<Tie> observations, int camera_block_size);

    /// The derivatives of an observation's two errors, to be filled before each solve: 2 × `camera_block_size` by the
    /// camera, 2 × 3 by the point.
    double* by_camera(size_t observation) { return &by_camera_[observation * 2 * size_t(block_)]; }
    double* by_point(size_t observation) { return &by_point_[observation * 6]; }

    /// `F` holds the errors. `delta` receives the cameras' steps, then the points'.
    LinearSolver::Status solve(const LinearSolver::Options& options, const DenseVector& F, DenseVector* delta);

private:
    class Reduced;

    int block_;
    std::vector<Tie> ties_;
    std::vector<uint32_t> point_starts_, point_ties_;     ///< the observations of each point, by camera
    std::vector<uint32_t> camera_starts_, camera_ties_;   ///< the observations of each camera
    std::vector<std::vector<int>> neighbours_;            ///< of each camera: those that see a point with it, itself included
    std::vector<double> by_camera_, by_point_;
    std::vector<double> mixed_;                           ///< of each observation: 3 × block, by the point and the camera
    std::vector<std::vector<double>> rows_;               ///< of each camera: a block for each neighbour, column by column
};

}
