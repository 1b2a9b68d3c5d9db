#pragma once

#include "core/Fusion/Refine.h"
#include "core/geometry/Camera2.h"
#include "core/geometry/SimpleObjMesh.h"

#include <Eigen/Geometry>
#include <array>
#include <map>
#include <vector>

/// What the depth images of a scan saw, roughly.
struct Outline {
    static constexpr float cellSize = 0.15f;          ///< metres
    using Place = std::array<int, 3>;
    struct Cell {
        Eigen::Vector3f sum = Eigen::Vector3f::Zero();   ///< of the points relative to the cell's corner
        int points = 0;
    };
    using Cells = std::map<Place, Cell>;

    Cells cells;
    std::vector<Eigen::AlignedBox3f> views;           ///< by frame: the camera and its points; empty when it has no depth
    size_t numFrames = 0, damaged = 0;                ///< whose depth could be read; whose couldn't, though it is there
    float maxDepth = 0;                               ///< metres; what lies deeper doesn't count

    static Outline of(const std::vector<FrameData>& frames, const RefineMeshArgs& args, float maxDepth, const Job& job);
    size_t numFull() const;                           ///< cells that hold more than stray points
};

/// Fuses frames into a mesh, a few cubes of 512 voxels at a time. It is empty, with the reason in `job`, when no surface came
/// out. Vertices where cubes meet stand there once for each, equal to the last bit: weld them.
SimpleObjMesh fuseChunks(const std::vector<FrameData>& frames, const Outline& outline, const RefineMeshArgs& args, const Job& job);
