/*
 * Lets the model bob in the colours of its normals while a plane is being placed, then shows the
 * plane's cut without making it. The plane's own updates put the crop shader on the model, so
 * `showNormals` must come after them as long as it bobs.
 */
#include "app/editor/FaceSelectTool.h"

#include <cmath>

using namespace view3d;

void FaceSelectTool::setupTool() {
    PlaneCropTool::setupTool();
    // The base setup comes first because it makes the guides. It may have put the plane on the
    // floor, so the middle is set again.
    position_ = modelNode->bounds().center();
    updatePlane();
    bobbing_ = true;
    showNormals();
    const float turn = 2 * float(M_PI);   // seconds, as many as the sine needs
    modelNode->run(Action::repeat(1000, Action::animate(turn, [turn](Node& node, float fraction) {
        // At a quarter of the turn the sine is 1 and the model is one unit up; at the end it is
        // back at 0, so the repeats join smoothly.
        node.setPosition({0, std::sin(turn * fraction), 0});
    })));
}

void FaceSelectTool::showNormals() {
    if (bobbing_) modelNode->changeMaterial([](Material& m) { m.shader = Shader::Normals, m.direction = 1; });   // the normals as the camera sees them
}

void FaceSelectTool::rest() {
    bobbing_ = false;
    modelNode->removeAllActions();
    modelNode->setTransform(Eigen::Matrix4f::Identity());
}

void FaceSelectTool::segmentChanged(int) {
    updatePlane();
    showNormals();
}

void FaceSelectTool::wheelMoved(double delta) {
    position_[axis()] += float(delta) * 0.05f;
    updateUniforms();
    showNormals();
}

void FaceSelectTool::cropTapped() {
    // Stops the bobbing first, so the crop shader set next stays on.
    rest();
    updateUniforms();
    pulse();
}

void FaceSelectTool::resetTapped() {
    rest();
    position_ = modelNode->bounds().center();
    updatePlane();
}

void FaceSelectTool::removeCropPreview() {
    rest();
    PlaneCropTool::removeCropPreview();
}
