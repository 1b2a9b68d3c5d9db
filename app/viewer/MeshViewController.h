#pragma once

#include "app/refine/ScanProcess.h"
#include "app/shell/SceneView.h"
#include "app/storage/Crop.h"
#include "app/viewer/MeasureTool.h"
#include "app/viewer/MeshActions.h"
#include "platform/scene/Nodes.h"
#include "platform/scene/OBBVisuals.h"

#include <functional>
#include <map>
#include <memory>

/// What an action draws over the model. It lies in captured coordinates and stays on the model, however that is moved.
struct Overlay {
    view3d::NodePtr node = {};      ///< null: the model only pales, while a run looks for something
    float modelOpacity = 1;         ///< of several overlays the least counts
};

/// The scan viewer: one scan's best model with its display modes, its box and measurements. What else can be done with the
/// scan lies in actions/, one file for each family of actions.
class MeshViewController : public SceneScreen, public GeneralToolDelegate {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString title READ title NOTIFY changed)
    Q_PROPERTY(QString scanInfoText READ scanInfoText NOTIFY changed)
    Q_PROPERTY(bool loading READ loading NOTIFY changed)
    Q_PROPERTY(bool hasMesh READ hasMesh NOTIFY changed)
    Q_PROPERTY(QVariantList modes READ modes NOTIFY changed)
    Q_PROPERTY(int mode READ mode NOTIFY changed)
    Q_PROPERTY(QVariantList buttons READ buttons NOTIFY changed)
    Q_PROPERTY(bool boxShown READ boxShown NOTIFY changed)
    Q_PROPERTY(ToolBottomBar* toolbar READ toolbar NOTIFY changed)
    Q_PROPERTY(QObject* tool READ tool NOTIFY changed)
    Q_PROPERTY(QString toolView READ toolView NOTIFY changed)
    Q_PROPERTY(bool mainUIHidden READ mainUIHidden NOTIFY changed)
    Q_PROPERTY(QVariantMap measurements READ measurements NOTIFY changed)
public:
    enum ModelTypeToLoad { BestModel, TexturedModel, UntexturedModel, UntexturedRefinedModel, PointCloudModel };

    /// A scan that was captured just now is offered its processing, once.
    explicit MeshViewController(std::shared_ptr<Scan> scan, bool isFirstOpenForScan = false);
    ~MeshViewController() override;
    QString view() const override { return "MeshView"; }
    void appear() override;
    bool back() override;
    bool loading() const { return loading_; }   ///< until the first picture of a model is there
    Q_INVOKABLE void pictureShown(bool settled);
    void gesture(const view3d::Gesture& gesture) override;
    std::vector<SceneMark> marks() const override;   ///< the box's dimensions, then the measurements

    const std::shared_ptr<Scan>& currentScan() const { return currentScan_; }
    const view3d::NodePtr& modelNode() const { return modelNode_; }
    bool hasMesh() const { return modelNode_ && !cloud_; }
    bool hasFrames() const { return !poses_.empty(); }
    bool isFrontCamera() const { return currentScan_->scanInfo && currentScan_->scanInfo->captureMode == ScanMode::TrueDepth; }

    /// Shows the scan's best model, or the given one; the first time the camera is placed as it was captured. What can't
    /// be shown is told, and the next best taken. A later call overtakes this one. Call it after the scan's files changed.
    void loadScan(ModelTypeToLoad type = BestModel);

    // --- display ---
    QString title() const;
    QString scanInfoText() const;
    QVariantList modes() const;      ///< {title, icon, mode}
    int mode() const;
    Q_INVOKABLE void setMode(int mode);
    QVariantList buttons() const;    ///< actions with a place of their own: {title, icon, place, enabled}
    bool mainUIHidden() const { return tool_ && tool_->hidesMainUI(); }

    // --- actions ---
    bool offers(const MeshActionDefinition& action) const;
    bool usable(const MeshActionDefinition& action) const;
    Q_INVOKABLE void performMeshAction(const QString& displayName);
    Q_INVOKABLE void moreActionsTapped();
    /// Flies back to the first view.
    Q_INVOKABLE void resetView();
    Q_INVOKABLE void measureTapped();

    // --- for the actions (actions/) ---
    const ScanSize& scanSize() const { return size_; }   ///< without the surface
    bool showsTexturedModel() const;
    /// Carries what was captured along with an edited model that is shown.
    Eigen::Matrix4f shownFromCaptured() const;
    void showOverlay(const QString& name, Overlay overlay);    ///< in place of the earlier one
    void hideOverlay(const QString& name);
    view3d::NodePtr overlay(const QString& name) const;        ///< null without one
    /// Leaves the scene to a run, seen from a fixed place.
    void clearStage();
    bool stageCleared() const { return stageCleared_; }
    /// Hides what stands around the model and is drawn over it, until a tool closes.
    void showModelAlone();
    /// Shows again what either of them hid.
    void restoreStage();
    /// The next model has coordinates of its own: what was measured and drawn goes, and it is looked at as it was captured.
    void forgetPlaces();
    /// After the whole scan was moved in its world: shows the same model there.
    void reload();

    // --- modal tools ---
    void startTool(std::unique_ptr<GeneralTool> tool);
    void toolClosed(GeneralTool& tool) override;
    ToolBottomBar* toolbar() const { return tool_ ? tool_->toolbar() : nullptr; }
    QObject* tool() const { return tool_ ? tool_->model() : nullptr; }
    QString toolView() const { return tool_ ? tool_->view() : ""; }   ///< of the tool's own controls
    std::vector<LineSegmentMeasurement>& measures() { return measures_; }   ///< emit `sceneChanged` after a change

    // --- bounding box ---
    Q_INVOKABLE void bboxButtonTapped();
    bool boxShown() const { return boxShown_; }
    /// Searches the box again and shows it.
    void recalculateOBB(float tolerance, float voxelSize);
    /// Opens the wizard; a scan without a box gets one first.
    void showBBoxAdjustTool();
    QVariantMap measurements() const;  ///< of the panel above the bottom bar; empty when it is off

Q_SIGNALS:
    void changed();

private:
    struct Model;
    struct Loaded;
    static Loaded load(const Scan& scan, ModelTypeToLoad wanted);
    void show(std::shared_ptr<Model> model);
    void applyVizMode();
    void calculateOBB(float tolerance, float voxelSize, std::function<void()> found = {});
    Result<void> storeBox(const OrientedBoundingBox& shown);
    void lookAsCaptured();
    void moveCamera(const Eigen::Matrix4f& transform);
    void followModel(const Eigen::Matrix4f& seenFromShown);
    void hideAllBut(const view3d::Node& node);
    void overlaysChanged();
    void applyOpacity();
    Eigen::Matrix4f capturedFromSession() const;
    ScanModel modelShown() const;
    bool hasBox() const { return currentScan_->scanInfo && boxOf(*currentScan_->scanInfo, modelShown()); }
    void updateBoundingBox();

    std::shared_ptr<Scan> currentScan_;
    std::shared_ptr<Model> model_;            ///< what is shown, until `version_` of its file changes
    QString version_;
    std::vector<Eigen::Matrix4f> poses_;      ///< of the cameras
    ScanSize size_;                           ///< without the surface
    view3d::NodePtr modelNode_, groundNode_;
    /// Holds what belongs to the scan, in the coordinates of its recording: they stay when the scan is moved or edited.
    const view3d::NodePtr capturedNode_;
    MeshVizMode vizMode_ = MeshVizMode::untextured;
    std::shared_ptr<OrientedBoundingBox> shownBox_;   ///< the scan's box on the model that is shown
    std::shared_ptr<OBBVisuals> boxVisuals_;
    bool isFirstOpenForScan_ = false;
    bool wireframe_ = false, cloud_ = false, loading_ = false, boxShown_ = false;
    bool stageCleared_ = false;               ///< for a run that shows itself
    bool newPlaces_ = true;                   ///< the next model is no edited or moved one
    bool placed_ = false;                     ///< the camera stands where the model is seen well
    std::vector<view3d::NodePtr> aside_;      ///< hidden while a run or a tool shows itself
    int loads_ = 0, pictures_ = 0;
    std::unique_ptr<GeneralTool> tool_;
    std::vector<LineSegmentMeasurement> measures_;
    std::map<QString, Overlay> overlays_;
};
