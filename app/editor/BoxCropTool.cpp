/*
 * Cuts the mesh with a box that is turned or moved face by face. The tool and its scene node share
 * one box: the wheel changes the box, then the node must update its geometry to show it. A face
 * can be chosen by a button or in the scene, and both ways end in `button_`, which decides what
 * the wheel does.
 */
#include "app/editor/BoxCropTool.h"

#include "app/shell/Shell.h"
#include "app/storage/AppSettings.h"

namespace {
constexpr int rotateButton = 6;

/// Buttons and faces of a box are numbered differently; the same table leads there and back.
int other(int number) {
    // The table is its own inverse. Button 4, "Top", gives face 5, and face 5 gives button 4.
    constexpr int table[] = {0, 2, 1, 3, 5, 4, rotateButton};
    return table[number];
}
}

// Starts with "Outside" and with button 4, "Top", which matches handle 5 selected in `setupTool`.
// The box is built anew from the points, so the wheel leaves the caller's box alone.
BoxCropTool::BoxCropTool(const OrientedBoundingBox& box)
    : BaseEditTool({{{"Inside", "Outside"}, 1}}), obb_(std::make_shared<OrientedBoundingBox>(box.points)), button_(other(5)) {}

QStringList BoxCropTool::faces() const { return {"Front", "Back", "Right", "Left", "Top", "Bottom", "Rotate"}; }

void BoxCropTool::setupTool() {
    resizableOBBNode_ = std::make_shared<ResizableOBBNode>(obb_, *sceneView, modelNode);
    sceneView->scene->root->addChild(resizableOBBNode_);
    resizableOBBNode_->faceSelectDelegate = this;
    segmentChanged(0);
    resizableOBBNode_->setSelectedHandle(resizableOBBNode_->handles()[5], true);
    // The tool is the timer's context, so the call is dropped if the tool is deleted first.
    QTimer::singleShot(int(2000 * Shell::get().motion()), this, &BoxCropTool::showHelpMessage);
}

void BoxCropTool::showHelpMessage() {
    if (AppSettings::hasSeenBoxCropHelp.get()) return;
    Shell::get().showBanner("Tap the cube or buttons to select.\nUse the wheel to move.");
    AppSettings::hasSeenBoxCropHelp.set(true);
}

void BoxCropTool::segmentChanged(int) {
    resizableOBBNode_->cutoffInside = segments[0].current == 0;
    resizableOBBNode_->updateGeometry();
}

void BoxCropTool::faceTapped(int button) {
    if (button < 0 || button > rotateButton) return;
    button_ = button;
    if (button == rotateButton) resizableOBBNode_->deselectHandle();
    else resizableOBBNode_->setSelectedHandle(resizableOBBNode_->handles()[size_t(other(button))], true);
    Q_EMIT changed();
}

void BoxCropTool::selectFace(int face, bool selected) {
    button_ = selected ? other(face) : rotateButton;
    Q_EMIT changed();
}

void BoxCropTool::wheelMoved(double delta) {
    // A delta of 100 gives 0.8, used as the angle for "Rotate" and as the distance for a face.
    const float step = float(delta) * 0.008f;
    if (button_ == rotateButton) obb_->rotate(obb_->center(), Eigen::Vector3f::UnitY(), step);
    else obb_->moveFace(other(button_), step);
    resizableOBBNode_->updateGeometry();
}

std::function<void(SimpleMesh&)> BoxCropTool::crop() const {
    return [corners = obb_->points, inside = segments[0].current == 0](SimpleMesh& mesh) { mesh.deleteVertsForOBB(corners, inside); };
}

void BoxCropTool::removeCropPreview() {
    resizableOBBNode_->removeFromParent();
    resizableOBBNode_->removeCutoffShader();
}
