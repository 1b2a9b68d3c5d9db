/*
 * Joins the pieces of a scanned room into one mesh in world coordinates and writes it as an OBJ
 * file. Centring is measured on the joined mesh, since a single piece may hold no floor.
 */
#include "core/geometry/MeshAnchors.h"

#include "core/base/Log.h"
#include "core/geometry/FloorEstimate.h"
#include "core/geometry/FloorPlane.h"
#include "core/geometry/ObjText.h"
#include "core/geometry/SimpleMesh.h"

SaveAnchorReturnInfo saveMeshAnchors(const std::vector<MeshAnchor>& anchors, const std::string& path, bool centerMesh, const Job& job) {
    SimpleMesh room;
    for (const MeshAnchor& anchor : anchors) {
        SimpleMesh part;
        part.mesh = {anchor.vertices, {}, anchor.faces};
        // Must come before the merge: each anchor has its own transform, and afterwards the
        // vertices can't be told apart.
        part.applyTransform(anchor.transform);
        room.mergeWith(part);
    }

    SaveAnchorReturnInfo info;
    // An empty room has no floor or middle to measure, so the offset keeps its initial value.
    if (room.numVertices()) {
        const FloorEstimate estimate = EstimateFloorHeight(room.mesh.positions.data(), room.numVertices());
        if (centerMesh) info.offset = {-estimate.meanX, -floorHeight(room.mesh), -estimate.meanZ};
    }
    room.applyTranslation(info.offset);
    auto written = writeObj(path, room.mesh, {"# " + std::string(productAddress) + " \n", "\n\n"});
    if (!written) {
        logFormat("[Error] Could not open obj file %s", written.reason().c_str());
        job.fail(written.reason());
        // A fresh result, so that a failure doesn't hand out the offset already computed.
        return {};
    }
    info.numVerts = room.numVertices();
    info.numFaces = room.numFaces();
    info.success = 1;
    return info;
}
