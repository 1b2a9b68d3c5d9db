#pragma once

#include "app/storage/OwnNames.h"
#include "app/storage/Scan.h"

/// Rigid moves of a whole scan. The textured model has one of its own, since an editor may have put it elsewhere.
struct ScanMove {
    Eigen::Matrix4f captured;   ///< what was captured or refined: meshes, cloud, poses, box
    Eigen::Matrix4f model;      ///< "textured_output.obj"
};

/// How each kind of file is moved.
Move moveMesh, moveCloud, moveFoundPoints, moveReconstruction, moveRecord;

/// What `Scan::applyTransform` does with the same move for both.
Result<void> moveScan(Scan& scan, const ScanMove& move);

/// Moves each file to where it shows in a scene, in which the scan's session lies by `sceneFromSession`. What lies there already stays.
Result<void> burnPlace(Scan& scan, const Eigen::Matrix4f& sceneFromSession);
