#pragma once

#include <cstddef>

/// The floor under a mesh, found as its most populated height.
struct FloorEstimate {
    float floorY = 0;                        ///< metres
    float weight = 0;                        ///< support of that height; 0: no layer stands out, floorY is the lowest vertex
    float meanX = 0, meanY = 0, meanZ = 0;   ///< of all vertices; not a number without vertices
};

/// `vertices` holds x, y, z per vertex, y up. Finds floors between -5 m and 5 m.
FloorEstimate EstimateFloorHeight(const float* vertices, size_t count);
