/*
 * Opens a scan's model, shows it over a grid, lets one tool at a time work on it and saves it.
 * Reading and editing run as named work on copies, and their results come back through `show`,
 * which replaces model and shape together. While an edit runs `ready` is false, and that holds off
 * further edits, the tools menu and saving. Leaving and saving both lead to `saveModel`, which
 * first ends an open tool, then may ask again, then writes.
 */
#include "app/editor/ObjEditorViewController.h"

#include "app/editor/BoxCropTool.h"
#include "app/editor/CropTools.h"
#include "app/editor/TranslateTool.h"
#include "app/shell/Background.h"
#include "app/shell/Events.h"
#include "app/shell/Form.h"
#include "app/shell/Text.h"
#include "app/shell/ToolsViewController.h"
#include "platform/scene/DefaultCameraController.h"

using namespace view3d;
using Eigen::Matrix4f;
using Eigen::Vector3f;

/// The model with its shape, made off the main thread.
struct ObjEditorViewController::Shown {
    EditedModel model;
    MeshModel shape;
};

ObjEditorViewController::ObjEditorViewController(std::shared_ptr<Scan> scan) : scan_(std::move(scan)), gridPlane_(std::make_shared<GridPlane>()) {
    sceneView.setCameraController(std::make_shared<DefaultCameraController>());
    auto node = std::make_shared<SCNTouchableDelegateNode>("model");   // double taps focus on nodes of this name
    // A single tap or a drag is thus not taken by the model.
    node->allowedInteractions = SCNTouchableDelegateNode::Interactions::doubleTapOnly;
    modelNode_ = node;
    sceneView.scene->root->addChild(gridPlane_);
    sceneView.scene->root->addChild(modelNode_);
}

ObjEditorViewController::~ObjEditorViewController() { delete currentTool_; }   // before the scene that its guides are in

void ObjEditorViewController::appear() {
    // The flag is set on the first appearance, so showing the screen again doesn't read the file
    // anew and lose the edits.
    if (!std::exchange(opened_, true)) load();
}

// --- model ---

void ObjEditorViewController::load() {
    // The work gets its own copy of the scan, since it runs off the main thread.
    work("load", [scan = *scan_]() -> Result<Shown> {
        auto model = EditedModel::open(scan);
        if (!model) return model.failure();
        MeshModel shape = toScnGeometry(model->mesh);
        return Shown{std::move(*model), std::move(shape)};
    }, [this](Result<Shown> loaded) {
        // After a failure `model_` stays without a mesh, so `ready` stays false and neither the
        // tools nor saving can start.
        if (!loaded) return Shell::get().alert("Alert", text(loaded.reason()));
        scan_->loadScanInfo();   // the box belongs to the model that was read
        // Must come before `show`, which takes the model out of `loaded`.
        saved_ = loaded->model.mesh;
        show(std::move(*loaded));
        // Comes after `show`, as the camera is placed by the bounds of the geometry set there.
        lookAtModel();
    });
}

void ObjEditorViewController::show(Shown shown) {
    model_ = std::move(shown.model), shape_ = std::move(shown.shape);
    modelNode_->setGeometry(shape_.geometry);
    // Only texture and lighting are replaced. The shader and its parameters stay, so an open
    // tool's crop preview goes on after an edit.
    modelNode_->changeMaterial([&](Material& m) { m.texture = shape_.material.texture, m.lit = shape_.material.lit; });
    // So that the first double tap needn't.
    inBackground(this, [geometry = shape_.geometry] { return geometry->prepareHits(), 0; }, [](int) {});
}

void ObjEditorViewController::changeModel(std::function<EditedModel(const EditedModel&)> edit, std::function<void()> done) {
    // In this case `done` isn't called either.
    if (!ready()) return;
    // The edit works on copies of model and shape, so the present ones can be shown until the
    // result is there.
    work("edit", [edit = std::move(edit), model = model_, shape = shape_] {
        EditedModel next = edit(model);
        MeshModel nextShape = toScnGeometry(next.mesh, &shape);
        return Shown{std::move(next), std::move(nextShape)};
    }, [this, done = std::move(done)](Shown shown) {
        // The new model must show before `done`, because callbacks read its bounds or pulse its
        // node.
        show(std::move(shown));
        done();
    });
}

// Compares which mesh it is, not what is in it. An edit that makes a new mesh counts as a change
// even if both look alike, and a reset to the mesh that was read counts as none. If the saved mesh
// is gone, `lock` gives null, which differs from any loaded mesh. Before loading both are null, so
// nothing counts as changed.
bool ObjEditorViewController::modelPossiblyModified() const { return saved_.lock() != model_.mesh || (currentTool_ && currentTool_->pending()); }

/// From the corner between front and side, as near as the whole model allows.
void ObjEditorViewController::lookAtModel() {
    const Eigen::Vector2f size = sceneView.size();
    sceneView.pointOfView->setTransform(showAll(modelNode_->worldBounds(), {-3, -3, -4}, *sceneView.pointOfView->camera(), size.x() / size.y()));
    // The camera turns about the middle of the model from here on.
    sceneView.cameraController()->setFocalPoint(modelNode_->worldBounds().center());
    sceneView.cameraPositionDidChange();
}

// --- tools ---

void ObjEditorViewController::actionsTapped() {
    if (!ready() || currentTool_) return;
    // Wraps a maker instead of a tool, so a tool is made only when its entry is chosen, and the
    // crop box is worked out from the model of that moment.
    auto opens = [this](auto make) { return [this, make] { showTool(make()); }; };
    Shell::get().present(new ToolsViewController({
        {"Crop", {{"Crop With Box", "cube", "Trim the mesh with a box", opens([this] { return new BoxCropTool(model_.cropBox(*scan_)); })},
                  {"Crop With Plane", "square-half", "Cut the mesh along an axis", opens([] { return new PlaneCropTool; })},
                  {"Crop With Sphere", "sphere", "Trim the mesh with a sphere", opens([] { return new SphereCropTool; })}}},
        {"Align", {{"Center Model", "crosshair-simple", "Puts the model's middle at the center", [this] { alignToCentroidXZ(); }},
                   {"Align to Ground", "align-bottom", "Stands the model on the ground", [this] { alignToGround(); }}}},
        {"Transform", {{"Transform Mesh", "arrows-out-cardinal", "Move, Scale & Rotate", opens([] { return new TranslateTool; })}}}}), Layer::Sheet);
}

void ObjEditorViewController::showTool(BaseEditTool* tool) {
    // An earlier tool is deleted at once, and the new one is owned through `currentTool_`.
    delete std::exchange(currentTool_, tool);
    tool->setParent(this);
    tool->setup(sceneView, modelNode_, *this);
    // A fade still running would go on changing the opacity set below.
    gridPlane_->removeAllActions();
    if (tool->hidesMainUI()) gridPlane_->run(view3d::Action::fadeTo(0, 0.5 * Shell::get().motion()));
    else gridPlane_->setOpacity(0.5f);
    Q_EMIT changed();
}

void ObjEditorViewController::toolDidClose() {
    if (auto* closed = std::exchange(currentTool_, nullptr)) closed->deleteLater();   // it is still running its "Done"
    gridPlane_->removeAllActions();
    gridPlane_->setOpacity(1);
    Q_EMIT changed();
    // Taken out before it is called, so it runs once. By now `currentTool_` is null, so a waiting
    // `saveModel` goes on to the writing instead of closing a tool again.
    if (const auto next = std::exchange(afterTool_, nullptr)) next();
}

void ObjEditorViewController::alignToGround() { refreshAfterAlign("align_model_to_ground", &EditedModel::standingOnGround); }
void ObjEditorViewController::alignToCentroidXZ() { refreshAfterAlign("align_model_to_centroid_xz", &EditedModel::centredXZ); }

// Both ways of aligning take this path with a different member function. The event is logged and
// the model pulses only once the aligned model shows, so a call that `changeModel` turns down
// leaves no trace.
void ObjEditorViewController::refreshAfterAlign(const char* event, EditedModel (EditedModel::*align)() const) {
    changeModel([align](const EditedModel& model) { return (model.*align)(); }, [this, event] {
        logEvent(event);
        pulseModel(*modelNode_);
    });
}

void ObjEditorViewController::helpTapped() {
    struct Tip { const char *title, *detail; };
    auto* screen = new FormScreen("Editing Your Scan");
    for (Tip tip : {Tip{"Crop Mesh", "Trim your scan with a box, sphere or plane"},
                    Tip{"Align", "Center your scan or stand it on the ground"},
                    Tip{"Position", "Move your scan along an axis"},
                    Tip{"Rotate", "Turn your scan about an axis"}}) {
        screen->form()->section(tip.title);
        screen->form()->label(tip.detail, "");
    }
    Shell::get().present(screen);
}

// --- saving and leaving ---

void ObjEditorViewController::saveTapped() {
    if (!ready()) return;
    // Nothing is written before "Save Model" is chosen, and `saveModel` may still ask a second
    // time if the scan has a newer model.
    Shell::get().alert("Overwrite Model?", "What was captured stays. \"Revert Mesh\" goes back to it.",
                       {{.text = "Save Model", .run = [this] { saveModel(); }, .role = ::Action::Destructive},
                        {.text = "Cancel", .role = ::Action::Cancel}});
}

bool ObjEditorViewController::back() {
    // True means that the step back was used up here. Without a tool that is so only while an edit
    // runs.
    if (!currentTool_) return works("edit");   // it ends in a moment
    // Cancel needs `changeModel` for its restore, which does nothing during an edit. The step back
    // is then swallowed and the tool stays open.
    if (ready()) currentTool_->cancelTapped();
    return true;
}

bool ObjEditorViewController::mayLeave() {
    if (works("edit")) return false;
    if (!modelPossiblyModified()) return true;
    // The answer comes later, so the screen is popped only if it is still on top and another one
    // lies below it.
    const auto leave = Shell::get().afterAnswer([this] { if (layer() && layer()->top() == this && layer()->depth() > 1) layer()->pop(); });
    Shell::get().alert("Save Changes?", "The model was changed. Its changes aren't saved.",
                       {{.text = "Cancel", .role = ::Action::Cancel},
                        {.text = "Discard Changes", .run = leave, .role = ::Action::Destructive},
                        {.text = "Save Model", .run = [=, this] { saveModel(leave); }}});
    // False whatever the answer will be. "Discard Changes" leaves through the callback, "Save
    // Model" does so after a successful save, and "Cancel" stays.
    return false;
}

void ObjEditorViewController::saveModel(std::function<void()> then) {
    if (currentTool_) {   // the window closes
        // The tool's Done may still have to put something into the model. `toolDidClose` then
        // calls this, and saving starts over without a tool.
        afterTool_ = [=, this] { saveModel(then); };
        return currentTool_->doneTapped();
    }
    if (model_.isNewest(*scan_)) return writeModel(std::move(then));
    Shell::get().alert("Overwrite Model?", "The model has been made anew since it was opened here.",
                       {{.text = "Save Model", .run = [=, this] { writeModel(then); }, .role = ::Action::Destructive},
                        {.text = "Cancel", .role = ::Action::Cancel}});
}

void ObjEditorViewController::writeModel(std::function<void()> then) {
    struct Saved { EditedModel model; Result<void> outcome; };
    // Scan and model are copied for the job. The lambda is mutable because `save` works on its own
    // copy of the model, which is then handed back with the outcome.
    runWithHud("Saving…", [scan = std::make_shared<Scan>(*scan_), model = model_](const Job&) mutable {
        Result<void> outcome = model.save(*scan);
        return Saved{std::move(model), std::move(outcome)};
    }, [self = QPointer(this), then = std::move(then)](const Saved& saved) {
        // Checked before `self`, so a failure is told even when the editor is gone. `then` isn't
        // run, so the screen stays with its unsaved changes.
        if (!saved.outcome) return Shell::get().alert("Alert", "The model could not be saved: " + text(saved.outcome.reason()));
        if (!self) return;
        self->scan_->loadScanInfo();
        // Both now point to the same mesh, so `modelPossiblyModified` no longer sees a change when
        // `then` leaves the screen.
        self->model_ = saved.model, self->saved_ = saved.model.mesh;
        Q_EMIT self->changed();
        if (then) then();
    }, /*cancellable*/ false);
}
