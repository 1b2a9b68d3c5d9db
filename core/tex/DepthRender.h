#pragma once

#include "core/geometry/Camera2.h"
#include "core/geometry/SimpleObjMesh.h"

#include <vector>

namespace tex {

/// A vertex in a photograph: pixel position with whole numbers at pixel centres, and 1 / depth.
/// `inverse` is 0 for a vertex behind the camera or nearer than `nearestDepth`.
struct ProjectedVertex {
    float x, y, inverse;
};

constexpr float nearestDepth = 0.05f;  // metres

/// Every vertex of the mesh seen by `camera`. `seen` is resized to the vertex count.
void projectVertices(const SimpleObjMesh& mesh, const Camera2& camera, std::vector<ProjectedVertex>& seen);

/// The mesh as one camera sees it: 1 / depth of the nearest surface, 0 where there is none.
struct DepthRender {
    int width = 0, height = 0, reduce = 1;
    std::vector<float> inverse;  ///< inverse depth is linear across a plane, and its largest value the nearest

    /// Renders at 1 / `reduce` of the photograph's size. `seen` are the mesh's projected vertices.
    void render(const SimpleObjMesh& mesh, const Camera2& camera, const std::vector<ProjectedVertex>& seen, int reduce);

    /// Each pixel takes the nearest surface of the (2 `radius` + 1)² pixels around it.
    void spreadNearest(int radius);

    /// At a position in the photograph's pixels, which must lie inside it.
    float at(float x, float y) const {
        int column = std::min(int(x + 0.5f) / reduce, width - 1), row = std::min(int(y + 0.5f) / reduce, height - 1);
        return inverse[size_t(row) * width + column];
    }

private:
    std::vector<float> spread_;
};

}
