#include "app/storage/FloorLevel.h"

#include "app/storage/Crop.h"
#include "core/geometry/FloorPlane.h"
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

/// Turns about a point of the floor, which comes to height 0.
static Eigen::Affine3d standing(const Eigen::Vector3d& middle, const Eigen::Quaterniond& turn) {
    return Eigen::Translation3d(middle.x(), 0, middle.z()) * turn * Eigen::Translation3d(-middle);
}

Vector3f FloorLevel::middleOf(bool model) const { return model ? Vector3f((editedFromCaptured * middle.homogeneous()).head<3>()) : middle; }

ScanMove FloorLevel::move(const Eigen::Quaternionf& tilt, bool seesModel) const {
    const Eigen::Affine3d edited(editedFromCaptured.cast<double>());
    const Eigen::Quaterniond upright = turn.cast<double>();
    const Eigen::Vector3d up = Eigen::Vector3d::UnitY(), floor = middle.cast<double>(), modelFloor = edited * floor;
    const Eigen::Vector3d modelUp = (edited.linear() * (upright.inverse() * up)).normalized();
    Eigen::Affine3d captured = standing(floor, upright), model = standing(modelFloor, Eigen::Quaterniond::FromTwoVectors(modelUp, up));

    // The tilt keeps both together as they stand now.
    const Eigen::Affine3d modelFromCaptured = model * edited * captured.inverse();
    Eigen::Vector3d centre = seesModel ? modelFloor : floor;
    centre.y() = 0;
    const Eigen::Affine3d tilted = standing(centre, tilt.cast<double>());
    const Eigen::Affine3d modelTilted = seesModel ? tilted : modelFromCaptured * tilted * modelFromCaptured.inverse();
    const Eigen::Affine3d capturedTilted = seesModel ? modelFromCaptured.inverse() * tilted * modelFromCaptured : tilted;
    return {(capturedTilted * captured).matrix().cast<float>(), (modelTilted * model).matrix().cast<float>()};
}

Result<FloorLevel> FloorLevel::find(const Scan& scan) {
    const auto mesh = capturedMesh(scan);
    if (!mesh) return mesh.failure();
    const auto floor = findFloor(*mesh);
    if (!floor) return Failure{"This scan has no floor to level it by"};
    return FloorLevel{floor->middle, Eigen::Quaternionf::FromTwoVectors(floor->normal, Vector3f::UnitY()),
                      scan.scanInfo ? scan.scanInfo->editedFromCaptured() : Matrix4f::Identity()};
}

static bool moves(const Matrix4f& transform) {
    const Eigen::Matrix3f turn = transform.topLeftCorner<3, 3>();
    return Eigen::AngleAxisf(turn).angle() * 180 / float(M_PI) >= 0.02f || std::abs(transform(1, 3)) >= 0.001f;
}

Result<bool> levelScan(Scan& scan, const ScanMove& level) {
    if (!moves(level.captured) && !moves(level.model)) return false;
    if (auto moved = moveScan(scan, level); !moved) return moved.failure();
    // The scan is level by now: without a box it is still a success.
    if (!scan.scanInfo) return true;
    fitBoxes(scan);
    if (auto saved = scan.saveScanInfo(); !saved) return saved.failure();
    return true;
}
