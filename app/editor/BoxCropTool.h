#pragma once

#include "app/editor/BaseEditTool.h"
#include "platform/scene/ResizableOBBNode.h"

/// Removes what lies inside or outside of a box, whose faces the hand moves in the scene or by the wheel.
class BoxCropTool : public BaseEditTool, public FaceSelectDelegate {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    explicit BoxCropTool(const OrientedBoundingBox& box);
    QStringList faces() const override;   ///< the buttons: six faces, and "Rotate"
    int face() const override { return button_; }
    bool hidesMainUI() const override { return true; }
    void faceTapped(int button) override;
    void wheelMoved(double delta) override;
    void selectFace(int face, bool selected) override;

    const std::shared_ptr<OrientedBoundingBox>& obb() const { return obb_; }
    const std::shared_ptr<ResizableOBBNode>& resizableOBBNode() const { return resizableOBBNode_; }

protected:
    void setupTool() override;
    void segmentChanged(int) override;
    std::function<void(SimpleMesh&)> crop() const override;
    const char* cropEvent() const override { return "crop_mesh_box"; }
    void removeCropPreview() override;

private:
    void showHelpMessage();
    std::shared_ptr<OrientedBoundingBox> obb_;   ///< shared with the node
    std::shared_ptr<ResizableOBBNode> resizableOBBNode_;
    int button_;
};
