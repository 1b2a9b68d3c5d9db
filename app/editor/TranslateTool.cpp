#include "app/editor/TranslateTool.h"

using Eigen::Matrix4f;
using Eigen::Vector3f;

namespace {
enum Mode { Translate, Rotate, Scale };
constexpr float smallestScale = 0.0099f;   // the last step before nothing remains
}

TranslateTool::TranslateTool() : BaseEditTool({{{"Translate", "Rotate", "Scale"}}, {{"X - side", "Y - up", "Z - front"}, 1}}) {}

void TranslateTool::segmentChanged(int segment) {
    if (segment != 0) return;
    segments[1].shown = segments[0].current != Scale;
    initialScaleTransform_ = transform_, scaleValue_ = 1;
}

void TranslateTool::place(const Matrix4f& transform) {
    transform_ = transform;
    modelNode->removeAllActions();   // a pulse would go on from another size
    modelNode->setTransform(transform);
}

void TranslateTool::wheelMoved(double delta) {
    const float step = float(delta);
    const Vector3f axis = Vector3f::Unit(segments[1].current);
    Eigen::Affine3f next(transform_);
    if (segments[0].current == Translate) {
        next.pretranslate(axis * step * 0.005f);
    } else if (segments[0].current == Rotate) {
        next.rotate(Eigen::AngleAxisf(step * 0.005f, axis));
    } else {
        // Beyond nothing the model becomes its mirror image.
        scaleValue_ += step * 0.01f;
        if (std::abs(scaleValue_) < smallestScale) return;
        next = Eigen::Affine3f(initialScaleTransform_) * Eigen::Scaling(scaleValue_);
    }
    place(next.matrix());
    delegate->toolDidModifyModel();
}

void TranslateTool::resetTapped() {
    place(Matrix4f::Identity());
    initialScaleTransform_ = transform_, scaleValue_ = 1;
    pulse();
    delegate->toolDidModifyModel();
}

void TranslateTool::doneTapped() {
    if (!pending()) return close();
    delegate->changeModel([transform = transform_](const EditedModel& model) { return model.moved(transform); }, [self = QPointer(this)] {
        if (!self) return;
        self->place(Matrix4f::Identity());
        self->pulse();
        self->delegate->toolDidModifyModel();
        self->close();
    });
}

void TranslateTool::cancelTapped() {
    resetTapped();
    close();
}
