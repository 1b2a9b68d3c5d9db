#pragma once

#include "core/geometry/SimpleObjMesh.h"

#include <Eigen/Core>

/// A room of 6 × 2.5 × 5 m with a table block and a ball in it, meshed evenly by about `faces` triangles whose
/// vertices stray up to `noise` metres. Closed surfaces without any open edge, vertices shared.
SimpleObjMesh noisyRoom(size_t faces, float noise);

/// Metres from a point to the true surface of that room.
float distanceToRoom(const Eigen::Vector3f& point);
