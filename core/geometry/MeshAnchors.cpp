#include "core/geometry/MeshAnchors.h"

#include "core/base/Log.h"
#include "core/geometry/FloorEstimate.h"
#include "core/geometry/ObjText.h"
#include "core/geometry/SimpleMesh.h"

#include <algorithm>
#include <cmath>

namespace {
// A bare ceiling is a larger plane than a furnished floor. The floor lies in the lower half.
float floorBelowCeiling(const std::vector<float>& positions, float estimated) {
    float lowest = INFINITY, highest = -INFINITY;
    for (size_t i = 1; i < positions.size(); i += 3) lowest = std::min(lowest, positions[i]), highest = std::max(highest, positions[i]);
    const float middle = (lowest + highest) / 2;
    if (!(estimated > middle && highest - lowest > 1.8f)) return estimated;
    std::vector<float> lower;
    for (size_t i = 0; i < positions.size(); i += 3)
        if (positions[i + 1] <= middle) lower.insert(lower.end(), &positions[i], &positions[i] + 3);
    return EstimateFloorHeight(lower.data(), lower.size() / 3).floorY;
}
}

SaveAnchorReturnInfo saveMeshAnchors(const std::vector<MeshAnchor>& anchors, const std::string& path, bool centerMesh, const Job& job) {
    SimpleMesh room;
    for (const MeshAnchor& anchor : anchors) {
        SimpleMesh part;
        part.mesh = {anchor.vertices, {}, anchor.faces};
        part.applyTransform(anchor.transform);
        room.mergeWith(part);
    }

    SaveAnchorReturnInfo info;
    if (room.numVertices()) {
        FloorEstimate floor = EstimateFloorHeight(room.mesh.positions.data(), room.numVertices());
        if (centerMesh) info.offset = {-floor.meanX, -floorBelowCeiling(room.mesh.positions, floor.floorY), -floor.meanZ};
    }
    room.applyTranslation(info.offset);
    auto written = writeObj(path, room.mesh, {"# " + std::string(productAddress) + " \n", ObjNumbers::Thousandths, "\n\n"});
    if (!written) {
        logFormat("[Error] Could not open obj file %s", written.reason().c_str());
        job.fail(written.reason());
        return {};
    }
    info.numVerts = room.numVertices();
    info.numFaces = room.numFaces();
    info.success = 1;
    return info;
}
