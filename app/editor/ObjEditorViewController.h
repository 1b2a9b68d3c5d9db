#pragma once

#include "app/editor/BaseEditTool.h"
#include "app/shell/SceneView.h"
#include "platform/scene/Nodes.h"
#include "platform/scene/Shapes.h"

/// The editor: a scan's textured model over the ground, cropped, moved and saved over the earlier one.
class ObjEditorViewController : public SceneScreen, public ObjToolDelegate {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(bool ready READ ready NOTIFY changed)       ///< there is a model, and nothing works on it
    Q_PROPERTY(bool loading READ loading NOTIFY changed)
    Q_PROPERTY(BaseEditTool* tool READ tool NOTIFY changed)
public:
    explicit ObjEditorViewController(std::shared_ptr<Scan> scan);
    ~ObjEditorViewController() override;
    QString view() const override { return "ObjEditorView"; }
    void appear() override;
    bool back() override;
    bool mayLeave() override;

    bool ready() const { return model_.mesh && !works("edit"); }
    bool loading() const { return works("load"); }
    BaseEditTool* tool() const { return currentTool_; }
    const view3d::NodePtr& modelNode() const { return modelNode_; }
    bool modelPossiblyModified() const;

    Q_INVOKABLE void actionsTapped();   ///< the tools
    Q_INVOKABLE void helpTapped();
    Q_INVOKABLE void saveTapped();
    void showTool(BaseEditTool* tool);   ///< owned from here on
    void alignToGround();
    void alignToCentroidXZ();
    const view3d::Node& cameraTarget() const override { return *modelNode_; }

    void toolDidModifyModel() override { Q_EMIT changed(); }
    void toolDidClose() override;
    const EditedModel& editedModel() const override { return model_; }
    void changeModel(std::function<EditedModel(const EditedModel&)> edit, std::function<void()> done) override;

Q_SIGNALS:
    void changed();

private:
    struct Shown;
    void load();
    void show(Shown shown);
    void lookAtModel();
    void refreshAfterAlign(const char* event, EditedModel (EditedModel::*align)() const);
    void saveModel(std::function<void()> then = {});
    void writeModel(std::function<void()> then);

    std::shared_ptr<Scan> scan_;
    EditedModel model_;                        ///< without a mesh until it is loaded
    std::weak_ptr<const SimpleMesh> saved_;    ///< as the file has it
    view3d::MeshModel shape_;
    std::shared_ptr<view3d::Node> modelNode_;
    std::shared_ptr<GridPlane> gridPlane_;
    BaseEditTool* currentTool_ = nullptr;
    std::function<void()> afterTool_;
    bool opened_ = false;
};
