/*
 * Does the work that editing tools share: choices in the panel, cropping, going back and closing.
 * A crop or a restore is handed to the delegate as a function from model to model, and what
 * follows waits in a callback that first checks whether the tool still exists. The model before
 * the first crop is kept for Reset and Cancel.
 */
#include "app/editor/BaseEditTool.h"

#include "app/shell/Events.h"

void BaseEditTool::setup(OVSCNView& view, view3d::NodePtr node, ObjToolDelegate& host) {
    sceneView = &view, modelNode = std::move(node), delegate = &host;
    setupTool();
}

QVariantList BaseEditTool::segmentList() const {
    QVariantList list;
    for (const ToolSegment& segment : segments)
        list << QVariantMap{{"names", segment.names}, {"current", segment.current}, {"shown", segment.shown}};
    return list;
}

void BaseEditTool::select(int segment, int choice) {
    // A segment that doesn't exist throws std::out_of_range, while a choice out of range is
    // ignored.
    ToolSegment& chosen = segments.at(size_t(segment));
    if (choice < 0 || choice >= chosen.names.size()) return;
    chosen.current = choice;
    segmentChanged(segment);
    Q_EMIT changed();
}

void BaseEditTool::cropTapped() {
    if (!modelBackup_) modelBackup_ = delegate->editedModel();
    // `crop()` is asked now, so moving the wheel while the edit runs doesn't change the cut.
    delegate->changeModel([cut = crop()](const EditedModel& model) { return model.cropped(cut); }, [self = QPointer(this)] {
        if (!self) return;
        logEvent(self->cropEvent());
        self->pulse();
        self->delegate->toolDidModifyModel();
    });
}

void BaseEditTool::restore(std::function<void()> done) {
    modelNode->setTransform(Eigen::Matrix4f::Identity());
    if (!modelBackup_) return done();
    // The exchange empties the backup, so the next crop keeps a new one.
    delegate->changeModel([backup = *std::exchange(modelBackup_, std::nullopt)](const EditedModel&) { return backup; }, std::move(done));
}

void BaseEditTool::resetTapped() {
    restore([self = QPointer(this)] {
        if (self) self->delegate->toolDidModifyModel();
    });
}

void BaseEditTool::cancelTapped() {
    restore([self = QPointer(this)] {
        if (self) self->close();
    });
}

void BaseEditTool::close() {
    removeCropPreview();
    delegate->toolDidClose();
}

void BaseEditTool::pulse() { pulseModel(*modelNode); }

void pulseModel(view3d::Node& model) {
    model.removeAllActions();
    model.run(view3d::Action::sequence({view3d::Action::scaleTo(1.25f, 0.1), view3d::Action::scaleTo(1, 0.1)}));
}
