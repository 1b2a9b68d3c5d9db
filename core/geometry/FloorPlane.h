#pragma once

#include "core/geometry/SimpleObjMesh.h"

#include <Eigen/Core>
#include <optional>

/// The floor of a scan, which may be tipped by up to 25 degrees.
struct FloorPlane {
    Eigen::Vector3f middle;   ///< a point of it, amid its faces; its y is the floor's height
    Eigen::Vector3f normal;   ///< unit, upwards
};

/// Of the level surfaces that look up, the lowest that has at least a third of the largest one's area. Nothing
/// when no surface is flat and large enough to stand on, as in the scan of a ball. Meshes are in metres, y up.
std::optional<FloorPlane> findFloor(const SimpleObjMesh& mesh);

/// The floor's height; without a floor that of the lowest vertex that a face uses.
float floorHeight(const SimpleObjMesh& mesh);
