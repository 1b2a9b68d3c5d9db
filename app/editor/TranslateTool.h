#pragma once

#include "app/editor/BaseEditTool.h"

/// Moves, turns and scales the model. Until Done only its node changes.
class TranslateTool : public BaseEditTool {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    TranslateTool();
    bool crops() const override { return false; }
    bool pending() const override { return !transform_.isIdentity(); }
    void wheelMoved(double delta) override;
    void resetTapped() override;
    void doneTapped() override;
    void cancelTapped() override;

protected:
    void setupTool() override {}
    void segmentChanged(int segment) override;
    void removeCropPreview() override {}

private:
    void place(const Eigen::Matrix4f& transform);
    Eigen::Matrix4f transform_ = Eigen::Matrix4f::Identity(), initialScaleTransform_ = transform_;
    float scaleValue_ = 1;
};
