/*
 * Puts a scan's model into the scene so that it stands on its foot. read() loads the file, picks a
 * box around the model, derives the foot from it and prepares the drawing; load() then hangs the
 * finished model under a turntable node. Moving the model by the negated foot puts that point at
 * the turntable's origin, so turns and sizes leave it where it touches the surface.
 */
#include "app/ar/VirtualObject.h"

#include "app/storage/Crop.h"
#include "core/geometry/MinimumBox.h"

#include <algorithm>
#include <cmath>

using namespace view3d;
using Eigen::Vector3f;
namespace fs = std::filesystem;

namespace {
constexpr float tolerance = 0.2f, voxel = 0.05f;   // of the search for a box
constexpr int mostPixels = 4096;                   // of a texture: finer detail than the camera picture has

/// The middle of a box's bottom. A searched box ends within the lowest voxels, a stored one mostly too; where the model
/// itself ends close to the bottom, that counts.
Vector3f footOf(std::span<const float> positions, const std::array<Vector3f, 8>& corners) {
    // Relies on the order of the corners: 0 to 3 go round the bottom, and 4 lies above 0.
    const Vector3f foot = (corners[0] + corners[1] + corners[2] + corners[3]) / 4;
    Eigen::Matrix3f sides;
    sides << corners[1] - corners[0], corners[4] - corners[0], corners[3] - corners[0];
    // Turns a point into fractions of the box's three sides, so 0 to 1 in x and z means over the
    // bottom. A flat box has no inverse, and its plain middle is returned.
    const Eigen::Matrix3f inBox = sides.inverse();
    if (!inBox.allFinite()) return foot;
    const float height = sides.col(1).norm();
    std::vector<float> heights;   // metres along the box's height, of what lies around its bottom
    size_t below = 0;
    for (size_t i = 0; i + 2 < positions.size(); i += 3) {
        const Vector3f at = inBox * (Vector3f::Map(&positions[i]) - corners[0]);
        // Written as a negation so that NaN coordinates are skipped too.
        if (!(at.x() >= 0 && at.x() <= 1 && at.z() >= 0 && at.z() <= 1)) continue;
        const float metres = at.y() * height;
        if (metres < -voxel) ++below;
        else if (metres <= voxel) heights.push_back(metres);
    }
    // With 1000 points near the bottom, up to 50 below them are taken for strays; more mean that
    // the model goes on beneath the box.
    if (heights.size() < 20 || below > heights.size() / 20) return foot;   // the box ends somewhere in the model
    // Takes the height at two per cent, not the minimum, so that a few stray points don't set it:
    // index 20 of 1000.
    const auto lowest = heights.begin() + ptrdiff_t(heights.size() / 50);
    std::nth_element(heights.begin(), lowest, heights.end());
    return foot + sides.col(1).normalized() * *lowest;
}
}

Material VirtualObject::Model::material() const {
    Material material;
    material.texture = file.texture;
    material.lit = !file.colored();   // captured colours have their light already
    return material;
}

void VirtualObject::load(std::shared_ptr<const Model> model) {
    // turntable() returns the first child, so an earlier model must go before the new turntable is
    // added.
    unload();
    model_ = std::move(model);
    auto turntable = std::make_shared<Node>("turntable"), node = std::make_shared<Node>("model");
    node->setGeometry(model_->file.geometry);
    node->setMaterial(model_->material());
    node->setPosition(-model_->foot);
    turntable->addChild(node);
    addChild(turntable);
}

void VirtualObject::unload() {
    removeAllChildren();
    model_ = nullptr;
}

float VirtualObject::yawAngle() const {
    const Eigen::Matrix4f turned = turntable()->transform();
    // Both entries carry the turntable's scale, which cancels out in atan2(). The result lies
    // between -pi and pi.
    return std::atan2(-turned(2, 0), turned(0, 0));
}

void VirtualObject::setYawAngle(float radians) { turntable()->setRotation(Eigen::Quaternionf(Eigen::AngleAxisf(radians, Vector3f::UnitY()))); }

VirtualObject* VirtualObject::owningObject(Node* node) {
    // Starts with the node itself, so an object is its own owner.
    for (; node; node = node->parent())
        if (auto* object = dynamic_cast<VirtualObject*>(node)) return object;
    return nullptr;
}

std::vector<std::shared_ptr<ScanVirtualObject>> ScanVirtualObject::availableObjects() {
    std::vector<std::shared_ptr<ScanVirtualObject>> objects;
    for (const auto& scan : Scan::loadAllScans())
        if (scan->scanInfo && scan->scanInfo->isFavorite == 1) objects.push_back(std::make_shared<ScanVirtualObject>(scan));
    return objects;
}

std::string ScanVirtualObject::title() const { return scan->shownName(); }

void ScanVirtualObject::didLoad() {
    setOpacity(0);
    // Scales the object's own node, not the turntable, so the size chosen by the user is left
    // alone.
    run(Action::group({Action::fadeTo(1, 0.35), Action::sequence({Action::scaleTo(1.5f, 0.2, Action::EaseIn), Action::scaleTo(1, 0.25, Action::EaseOut)})}));
}

Result<std::shared_ptr<const VirtualObject::Model>> ScanVirtualObject::read() const {
    std::error_code error;
    // The picture shares the model's name. If there is none, an empty path is passed.
    const fs::path picture = fs::path(referenceURL).replace_extension(".jpg");
    auto file = readModel(referenceURL, fs::exists(picture, error) ? picture : fs::path(), mostPixels);
    if (!file) return Failure{"“" + title() + "” can't be shown: " + file.reason()};
    auto model = std::make_shared<Model>();
    model->file = std::move(*file);
    const auto& positions = model->file.geometry->data().positions;
    const bool edited = scan->scanInfo && scan->scanInfo->editStatusTexturedModel == ScanInfo::EditStatus::Edited;
    std::array<Vector3f, 8> corners;
    // The stored box is used just for a model not marked as edited. Failing that a box is searched
    // for, and the last resort is the geometry's plain bounds.
    if (const auto stored = edited ? nullptr : boxAroundModel(*scan)) {
        corners = stored->points;
    } else if (OBBPoints found; get_min_vertical_obb_mesh(positions, found, tolerance, voxel)) {
        std::copy_n(found.corners, 8, corners.begin());
    } else {
        // Brings the corners of the bounds into the order that footOf() relies on.
        const int around[] = {0, 1, 5, 4, 2, 3, 7, 6};
        for (size_t i = 0; i < 8; ++i) corners[i] = model->file.geometry->bounds().corner(around[i]);
    }
    model->foot = footOf(positions, corners);
    // Uses the same geometry and material() that load() will set, so the work done here serves the
    // node later.
    Renderer::shared().prepare({.geometry = model->file.geometry, .material = model->material()});
    return std::shared_ptr<const Model>(std::move(model));
}
