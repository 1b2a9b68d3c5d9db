/*
 * Two tools that cut the mesh with a sphere or with a plane across an axis. The wheel and the
 * segments change a few numbers, which then go to the guides in the scene and to a crop shader on
 * the model, so the cut is previewed without touching the mesh. The mesh is cut only by the
 * function that `crop` returns, which carries copies of the same numbers. Closing takes the guides
 * away and gives the model its usual shader back.
 */
#include "app/editor/CropTools.h"

#include "core/geometry/FloorPlane.h"
#include "platform/scene/Shapes.h"

using namespace view3d;
using Eigen::Vector3f;

// The order matters: the index of a name is also the index of the coordinate, 0 for X, 1 for Y and
// 2 for Z.
static const QStringList axisNames{"X - side", "Y - up", "Z - front"};

// --- sphere ---

SphereCropTool::SphereCropTool() : BaseEditTool({{{"Inside", "Outside"}}, {axisNames + QStringList{"Radius"}, 1}}) {}

void SphereCropTool::setupTool() {
    sphereNode_ = std::make_shared<Node>("crop_sphere");
    // With a radius of 1 the node's scale is the radius of the sphere shown.
    sphereNode_->setGeometry(sphereGeometry(1, 64));
    sphereNode_->changeMaterial([](Material& m) {
        m.shader = Shader::SphereRim;
        m.lit = m.writesDepth = false;
    });
    sphereNode_->setRenderingOrder(100);
    sceneView->scene->root->addChild(sphereNode_);
    updateUniforms();
}

void SphereCropTool::updateUniforms() {
    sphereNode_->setPosition(center_);
    // The wheel can take the radius through zero. The scale stays positive all the same: -0.3 is
    // shown as 0.3, and 0 as 1e-6.
    sphereNode_->setScale(std::max(std::abs(radius_), 1e-6f));
    modelNode->changeMaterial([&](Material& m) {
        m.shader = Shader::SphereCrop;
        // The center fills the first three parameters and the radius the fourth.
        m.parameters << center_, radius_;
        m.direction = float(segments[0].current);
    });
}

void SphereCropTool::wheelMoved(double delta) {
    // Choices 0 to 2 move the center along that axis, and choice 3 is "Radius". A delta of 100
    // moves the center by 0.5 or adds 0.8 to the radius.
    if (const int axis = segments[1].current; axis < 3) center_[axis] += float(delta) * 0.005f;
    else radius_ += float(delta) * 0.008f;
    updateUniforms();
}

std::function<void(SimpleMesh&)> SphereCropTool::crop() const {
    return [center = center_, radius = radius_, inside = segments[0].current == 0](SimpleMesh& mesh) { mesh.deleteVertsInSphere(center, radius, inside); };
}

void SphereCropTool::removeCropPreview() {
    sphereNode_->removeFromParent();
    modelNode->changeMaterial([](Material& m) { m.shader = Shader::Surface; });
}

// --- plane ---

PlaneCropTool::PlaneCropTool() : BaseEditTool({{{"Below", "Above"}}, {axisNames, 1}}) {}

void PlaneCropTool::setupTool() {
    planeNode_ = std::make_shared<Node>("crop_plane");
    const Vector3f corners[] = {{-0.5f, -0.5f, 0}, {0.5f, -0.5f, 0}, {0.5f, 0.5f, 0}, {-0.5f, 0.5f, 0}};
    for (size_t i = 0; i < 4; ++i) {   // red is only what goes
        auto side = std::make_shared<SKLine>(Color{1, 1, 0, 0.6f}, 0.001f);
        side->setStartPos(corners[i]);
        // The remainder closes the square: the last side runs from corner 3 to corner 0.
        side->setEndPos(corners[(i + 1) % 4]);
        planeNode_->addChild(side);
    }
    planeDirectionLine_ = std::make_shared<SKLine>(Color{1, 1, 0, 0.6f}, 0.01f);
    planeDirectionLine_->setHasEndArrow(true);
    sceneView->scene->root->addChild(planeDirectionLine_);
    sceneView->scene->root->addChild(planeNode_);

    position_ = modelNode->bounds().center();
    // The floor gives only the height. If none is found, the plane stays at the middle of the
    // model.
    if (const auto floor = findFloor(delegate->editedModel().mesh->mesh)) position_.y() = floor->middle.y();
    updatePlane();
}

void PlaneCropTool::updatePlane() {
    const Vector3f normal = Vector3f::Unit(axis());
    planeNode_->setTransform(Eigen::Matrix4f::Identity());
    // The square is drawn facing Z, so it is turned to face the chosen axis. For axis 0 its normal
    // goes from Z to X.
    planeNode_->setRotation(Eigen::Quaternionf::FromTwoVectors(Vector3f::UnitZ(), normal));
    // The square is 2.5 radii wide, a little more than the model's diameter: 5 for a radius of 2.
    // The lower limit keeps the scale above zero for an empty model.
    planeNode_->setScale(std::max(2.5f * modelNode->bounds().radius(), 1e-6f));
    updateUniforms();
}

void PlaneCropTool::updateUniforms() {
    planeNode_->setPosition(position_);
    planeDirectionLine_->setStartPos(position_);
    planeDirectionLine_->setEndPos(position_ + Vector3f::Unit(axis()) * (above() ? 0.5f : -0.5f));
    modelNode->changeMaterial([&](Material& m) {
        m.shader = Shader::PlaneCrop;
        m.parameters = {position_[axis()], float(axis()), 0, 0};
        m.direction = above() ? 1 : 0;
    });
}

void PlaneCropTool::wheelMoved(double delta) {
    position_[axis()] += float(delta) * 0.005f;
    updateUniforms();
}

std::function<void(SimpleMesh&)> PlaneCropTool::crop() const {
    // Only the coordinate along the axis makes the cut. The other two just place the square and
    // its arrow.
    return [at = position_[axis()], axis = axis(), above = above()](SimpleMesh& mesh) { mesh.deleteVertsBelowAxisPlane(at, axis, above); };
}

void PlaneCropTool::resetTapped() {
    restore([self = QPointer(this)] {
        if (!self) return;
        // The bounds are read in the callback, since only then does the restored model show.
        self->position_ = self->modelNode->bounds().center();
        self->updatePlane();
        self->delegate->toolDidModifyModel();
    });
}

void PlaneCropTool::removeCropPreview() {
    planeNode_->removeFromParent();
    planeDirectionLine_->removeFromParent();
    modelNode->changeMaterial([](Material& m) { m.shader = Shader::Surface; });
}
