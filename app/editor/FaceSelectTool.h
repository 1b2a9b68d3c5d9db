#pragma once

#include "app/editor/CropTools.h"

/// For trying out how a selection of faces could look, beside the plane crop tool: the model bobs up and down in the
/// colours of its normals until "Crop" shows what the plane would cut. It never changes the mesh, and no menu offers it.
class FaceSelectTool : public PlaneCropTool {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    void wheelMoved(double delta) override;
    void cropTapped() override;
    void resetTapped() override;

protected:
    void setupTool() override;
    void segmentChanged(int) override;
    void removeCropPreview() override;

private:
    void showNormals();
    void rest();
    bool bobbing_ = false;
};
