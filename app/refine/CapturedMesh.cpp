/*
 * Tries the untextured mesh first and passes over it when it is unreadable or has no faces; only
 * the textured fallback has its edit undone, by the inverse transform.
 */
#include "app/refine/CapturedMesh.h"

#include "core/geometry/SimpleMesh.h"

#include <Eigen/LU>

SimpleObjMesh capturedMesh(const Scan& scan) {
    SimpleMesh mesh;
    if (const auto file = scan.untexturedMeshURL(); file && mesh.loadObj(*file) == 0 && mesh.mesh.numFaces()) return std::move(mesh.mesh);
    if (mesh.loadObj(scan.url / "textured_output.obj") != 0) return {};
    if (scan.scanInfo) mesh.applyTransform(scan.scanInfo->editedFromCaptured().inverse());
    return std::move(mesh.mesh);
}
