#pragma once

#include "app/refine/OptimizePoses.h"
#include "app/refine/ScanProcess.h"
#include "app/refine/Simplify.h"
#include "app/shell/SceneView.h"
#include "app/storage/Scan.h"
#include "app/viewer/MeasureTool.h"
#include "app/viewer/MeshActions.h"
#include "core/mvicp/MVICPArgs.h"
#include "platform/scene/Nodes.h"
#include "platform/scene/OBBVisuals.h"

#include <functional>
#include <memory>

struct FloorPlan;
struct RightFoot;
struct ScanMove;

/// The scan viewer: one scan's best model with its display modes, its box, measurements and actions.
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
    Q_INVOKABLE void navigationTitleTapped();
    void editTapped();
    void deleteTapped();
    void notesButtonTapped();
    /// Looks for a barcode with the camera, whose text becomes the scan's code.
    void barcodeTapped();
    /// Shows the scan where it would stand. Its folder then has a USDZ package too, for devices that show such files.
    void quickLookTapped();
    void showScanInfo();
    void showSettings();
    void openScanImages();
    /// Plays the video that processing made of the tracked points.
    void openTracks();
    bool hasTracks() const;
    /// Where on earth the scan was made. Asks first when an edit may have moved the model.
    void viewOnMap(bool skipEditWarning = false);
    void presentScanMap();
    void toggleCamerasView();
    /// Back to the capture, whose next recording adds to this scan.
    void extendScanTapped();
    bool extendable() const;
    bool camerasShown() const { return camerasNode_ && !camerasNode_->isHidden(); }
    void captureThumbnail();
    Q_INVOKABLE void helpButtonTapped();

    // --- runs that make a new model (MeshRuns.cpp) ---
    /// Opens the processing sheet; `wasAutoShown` when nobody asked for it.
    void processTapped(bool wasAutoShown = false);
    /// Finds the places of a front-camera scan's frames and makes its model; without options it asks for them.
    void runTrueDepthProcess(const std::optional<MVICPArgs>& args = {}, bool redoConfirmed = false);
    void convertToMesh();
    /// Makes points of the depth images and shows them.
    void convertToPointCloud();
    void refineMeshTapped();
    void refineMesh(float millimetres);
    void smoothMeshTapped();
    void showSimplifyOptions(SimplifyMethod method = SimplifyMethod::Automatic);
    void chooseSimplifyMethod();
    void simplifyMesh(bool ignoreSizeWarning, SimplifyMethod method, float fraction);
    void textureTapped(bool ignoreSizeWarning = false);
    void optimizePosesTapped(PoseMethod method);
    void removeOptimizedPosesTapped();
    void runZOLTapped();
    void removeZOLData();
    /// Back to the captured mesh, or to the one without texture, after a question.
    void revertMesh();
    void deleteTexturedMesh();

    // --- the foot (FootRun.cpp) ---
    /// Finds a right foot in the photographs, shows the template that was bent onto it and measures it from heel to toes.
    void findRightFoot();
    const view3d::NodePtr& footNode() const { return footNode_; }   ///< null without one

    // --- straight edges (LineRuns.cpp) ---
    /// Draws the straight edges that the photographs show over the model, in place of those drawn before.
    void findLines(bool merge);
    const view3d::NodePtr& lineNodes() const { return lineNodes_; }   ///< a child for every line; null when none are shown

    // --- the floor plan (FloorPlanRun.cpp) ---
    /// Has a service find the walls, and draws them on the floor of the model that they shine through.
    void autoFloorPlan();
    void removeFloorPlan();
    void removeLines();
    void hideFoot();            ///< with its measurement
    const view3d::NodePtr& floorPlanNode() const { return floorPlanNode_; }   ///< walls, then corners; null without a plan

    // --- modal tools ---
    void startTool(std::unique_ptr<GeneralTool> tool);
    void startMeasuring();
    void toolClosed(GeneralTool& tool) override;
    ToolBottomBar* toolbar() const { return tool_ ? tool_->toolbar() : nullptr; }
    QObject* tool() const { return tool_ ? tool_->model() : nullptr; }
    QString toolView() const { return tool_ ? tool_->view() : ""; }   ///< of the tool's own controls
    const std::vector<LineSegmentMeasurement>& measures() const { return measures_; }

    // --- bounding box ---
    Q_INVOKABLE void bboxButtonTapped();
    bool boxShown() const { return boxShown_; }
    void chooseOBBTolerance();
    /// Searches the box again and shows it.
    void recalculateOBB(float tolerance, float voxelSize);
    /// Opens the tool that turns the scan level, or tells that it has no floor.
    void showLevelFloorTool();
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
    Eigen::Matrix4f shownFromCaptured() const;
    void lookAsCaptured();
    /// Leaves the scene to a run, seen from a fixed place.
    void clearStage();
    void moveLevel(const ScanMove& level);
    bool hasBox() const { return currentScan_->scanInfo && currentScan_->scanInfo->userOBB; }
    void updateBoundingBox();

    using ScanWork = std::function<Result<SaveAnchorReturnInfo>(Scan& scan, const Job& job)>;
    void runOnScan(const QString& title, const QString& detail, ModelTypeToLoad result, ScanWork work);
    void runScanProcess(std::shared_ptr<const ScanProcess> preset, const ScanSize& size, bool redoConfirmed, bool sizeCheckSkipped);
    void withoutTexture(std::function<void()> run);
    void runMeshEdit(const QString& title, std::function<SaveAnchorReturnInfo(const std::string& input, const std::string& output, const Job& job)> work);
    void chooseTextureMode();
    void goBack(const QString& action, const QString& question, Result<void> (Scan::*change)());
    double estimatedTextureDuration() const;  ///< seconds
    void save();
    void showFoot(RightFoot foot);
    void removeFoot();
    void removeFootsMeasure();
    void showFloorPlanGraph(const FloorPlan& plan);
    void showMeasureTool(const Eigen::Vector3f& start, const Eigen::Vector3f& end);

    std::shared_ptr<Scan> currentScan_;
    std::shared_ptr<Model> model_;            ///< what is shown, until `version_` of its file changes
    QString version_;
    std::vector<Eigen::Matrix4f> poses_;      ///< of the cameras
    ScanSize size_;                           ///< without the surface
    view3d::NodePtr modelNode_, groundNode_, camerasNode_, lineNodes_;
    MeshVizMode vizMode_ = MeshVizMode::untextured;
    std::shared_ptr<OrientedBoundingBox> shownBox_;   ///< the scan's box on the model that is shown
    std::shared_ptr<OBBVisuals> boxVisuals_;
    bool isFirstOpenForScan_ = false;
    bool wireframe_ = false, cloud_ = false, loading_ = false, boxShown_ = false;
    bool placed_ = false;                     ///< the camera stands where the model is seen well
    std::vector<view3d::NodePtr> aside_;      ///< hidden while a run shows itself
    int loads_ = 0, pictures_ = 0;
    std::unique_ptr<GeneralTool> tool_;
    std::vector<LineSegmentMeasurement> measures_;
    view3d::NodePtr footNode_, floorPlanNode_;
    std::optional<LineSegmentMeasurement> currentMeasure_;   ///< the foot's, among the others
};
