#include "app/storage/FloorLevel.h"

#include "core/geometry/FloorPlane.h"
#include "core/geometry/MinimumBox.h"
#include "core/geometry/SimpleObjMesh.h"

#include <algorithm>
#include <cmath>

using Eigen::Matrix4f;
using Eigen::Vector3f;

/// In the captured coordinates.
static Result<SimpleObjMesh> capturedMesh(const Scan& scan) {
    const auto untextured = scan.untexturedMeshURL(), file = untextured ? untextured : scan.meshURL();
    if (!file || file->extension() != ".obj") return Failure{"The scan \"" + scan.url.filename().string() + "\" has no mesh"};
    SimpleObjMesh mesh;
    if (!simple_obj_load(file->c_str(), mesh)) return Failure{"Can't read \"" + file->string() + "\""};
    if (!untextured && scan.scanInfo) {
        const Matrix4f capturedFromEdited = scan.scanInfo->editedFromCaptured().inverse();
        for (size_t i = 0; i + 2 < mesh.positions.size(); i += 3) {
            Eigen::Map<Vector3f> point(&mesh.positions[i]);
            point = (capturedFromEdited * point.homogeneous()).head<3>().eval();
        }
    }
    return mesh;
}

Matrix4f FloorLevel::transform(const Eigen::Quaternionf& tilt) const {
    return (Eigen::Translation3f(middle.x(), 0, middle.z()) * (tilt * turn) * Eigen::Translation3f(-middle)).matrix();
}

Result<FloorLevel> FloorLevel::find(const Scan& scan) {
    const auto mesh = capturedMesh(scan);
    if (!mesh) return mesh.failure();
    const auto floor = findFloor(*mesh);
    if (!floor) return Failure{"This scan has no floor to level it by"};
    return FloorLevel{floor->middle, Eigen::Quaternionf::FromTwoVectors(floor->normal, Vector3f::UnitY())};
}

Result<bool> levelScan(Scan& scan, const Matrix4f& levelFromCaptured) {
    const Eigen::Matrix3f turn = levelFromCaptured.topLeftCorner<3, 3>();
    const float degrees = float(Eigen::AngleAxisf(turn).angle() * 180 / M_PI), lift = levelFromCaptured(1, 3);
    if (degrees < 0.02f && std::abs(lift) < 0.001f) return false;
    if (auto moved = scan.applyTransform(levelFromCaptured); !moved) return moved.failure();
    // The scan is level by now: without a box it is still a success.
    const auto mesh = capturedMesh(scan);
    OBBPoints found;
    if (!mesh || !scan.scanInfo || !get_min_vertical_obb_mesh(mesh->positions, found, 0.15f, 0.05f)) return true;
    std::array<Vector3f, 8> corners;
    std::copy_n(found.corners, 8, corners.begin());
    scan.scanInfo->userOBB = std::make_shared<OrientedBoundingBox>(corners);
    if (auto saved = scan.saveScanInfo(); !saved) return saved.failure();
    return true;
}
