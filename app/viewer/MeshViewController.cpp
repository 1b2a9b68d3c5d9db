#include "app/viewer/MeshViewController.h"

#include "app/shell/Events.h"
#include "app/shell/Shell.h"
#include "app/shell/Text.h"
#include "app/shell/ToolsViewController.h"
#include "app/storage/AppSettings.h"
#include "app/storage/UnitsUtils.h"
#include "app/survey/SurveyInvitation.h"
#include "app/viewer/BBoxAdjustController.h"
#include "app/viewer/actions/Runs.h"
#include "core/geometry/MinimumBox.h"
#include "platform/queues/MainQueue.h"
#include "platform/scene/DefaultCameraController.h"
#include "platform/scene/ModelFile.h"
#include "platform/scene/Shapes.h"

#include <QColor>

#include <Eigen/LU>

#include <algorithm>

namespace fs = std::filesystem;
using Eigen::Matrix4f;
using Eigen::Vector3f;
using namespace view3d;

/// The model that is shown, made off the main thread.
struct MeshViewController::Model : ModelFile {
    ModelTypeToLoad type;
    TexturePtr diagnosis = {};            ///< the picture of how the texture came about that was shown last
    int diagnosisMode = -1;
    DrawItem ground;
};

struct MeshViewController::Loaded {
    std::shared_ptr<Model> model;           ///< null when none can be shown
    std::vector<Matrix4f> poses;
    ScanSize size;
    QString version, problem;
};

namespace {
const char* fileName(MeshViewController::ModelTypeToLoad type) {
    switch (type) {
        case MeshViewController::TexturedModel: return "textured_output.obj";
        case MeshViewController::UntexturedRefinedModel: return "export_refined.obj";
        case MeshViewController::UntexturedModel: return "export.obj";
        case MeshViewController::PointCloudModel: return "points.ply";
        case MeshViewController::BestModel: break;
    }
    return "";
}

constexpr MeshViewController::ModelTypeToLoad allModels[] = {MeshViewController::TexturedModel, MeshViewController::UntexturedRefinedModel,
                                                             MeshViewController::UntexturedModel, MeshViewController::PointCloudModel};

/// The models that the scan has: the wanted one first, then the best.
std::vector<MeshViewController::ModelTypeToLoad> modelsToTry(const Scan& scan, MeshViewController::ModelTypeToLoad wanted) {
    std::vector<MeshViewController::ModelTypeToLoad> types;
    auto add = [&](MeshViewController::ModelTypeToLoad type) {
        std::error_code error;
        const bool there = type == MeshViewController::TexturedModel ? scan.hasTexturedModel() : type && fs::exists(scan.url / fileName(type), error);
        if (there && std::find(types.begin(), types.end(), type) == types.end()) types.push_back(type);
    };
    add(wanted);
    for (auto type : allModels) add(type);
    return types;
}

/// Changes whenever the model's file is written anew. While no model can be shown, whenever any is.
QString modelVersion(const Scan& scan, MeshViewController::ModelTypeToLoad type) {
    if (type == MeshViewController::BestModel) {
        QString all;
        for (auto one : allModels) all += modelVersion(scan, one) + " ";
        return all;
    }
    auto date = fileDate(scan.url / fileName(type), FileDateKey::modificationDate);
    return date ? QString::number(date->time_since_epoch().count()) : "";
}

std::vector<Matrix4f> cameraPoses(const Scan& scan) {
    std::vector<Matrix4f> poses;
    for (const CameraFrame& frame : scan.loadCameraFrames()) poses.push_back(frame.cameraPoseARFrame);
    return poses;
}
}

MeshViewController::MeshViewController(std::shared_ptr<Scan> scan, bool isFirstOpenForScan)
    : currentScan_(std::move(scan)), capturedNode_(std::make_shared<Node>("captured")), isFirstOpenForScan_(isFirstOpenForScan) {
    sceneView.setCameraController(std::make_shared<DefaultCameraController>());
    sceneView.scene->root->addChild(capturedNode_);
    AppSettings::showBoundingBox.set(false);  // every opening starts without the box
    connect(&Shell::get(), &Shell::styleChanged, this, [this] { if (model_ && !tool()) show(model_); });   // a tool may hold its node
    connect(&Shell::get(), &Shell::settingsChanged, this, [this] {   // perhaps other units
        if (boxVisuals_) boxVisuals_->dimensionOverlay->updateLabels();
        Q_EMIT sceneChanged();
        Q_EMIT changed();
    });
}

MeshViewController::~MeshViewController() = default;

void MeshViewController::appear() {
    // Back from another screen: what is shown stays until its own file changes.
    const auto type = model_ ? model_->type : BestModel;
    if (loads_ == 0) offerSurvey(this, [this] { return !tool_; });
    if (loads_ == 0) loadScan(type);
    else if (!loading_ && version_ != modelVersion(*currentScan_, type)) currentScan_->loadScanInfo(), loadScan(type);
    Q_EMIT changed();
}

// --- loading ---

/// Reads the first of the scan's models that can be shown. The frames don't depend on it.
MeshViewController::Loaded MeshViewController::load(const Scan& scan, ModelTypeToLoad wanted) {
    Loaded loaded;
    loaded.poses = cameraPoses(scan);
    loaded.size = ScanSize::counted(scan);
    loaded.version = modelVersion(scan, BestModel);
    auto tell = [&](const std::string& problem) { if (loaded.problem.isEmpty()) loaded.problem = text(problem); };
    const auto types = modelsToTry(scan, wanted);
    const bool unprocessed = scan.scanInfo && scan.scanInfo->captureMode == ScanMode::TrueDepth && loaded.poses.empty();
    if (types.empty() && !unprocessed) tell("Could not find a model file");
    for (auto type : types) {
        const QString version = modelVersion(scan, type);
        auto read = readModel(scan.url / fileName(type), type == TexturedModel ? scan.url / "textured_output.jpg" : fs::path());
        if (!read) {
            tell(read.reason());
            continue;
        }
        if (!read->notice.empty()) tell(read->notice);
        if (!Renderer::shared().works()) tell("3D models can't be drawn on this machine: " + Renderer::shared().description());
        read->geometry->prepareHits();
        DrawItem caster;
        caster.geometry = read->geometry;
        loaded.model = std::make_shared<Model>(Model{std::move(*read), type, {}, {}, {}});
        loaded.model->ground = ground(caster.geometry->bounds(), {&caster}, {});
        loaded.version = version;
        break;
    }
    return loaded;
}

void MeshViewController::loadScan(ModelTypeToLoad type) {
    loading_ = true;
    pictures_ = -1;   // those of the earlier model don't count
    work("", [scan = *currentScan_, type] { return load(scan, type); }, [this, number = ++loads_](Loaded loaded) {
        if (number != loads_) return;
        version_ = loaded.version;
        poses_ = std::move(loaded.poses);
        size_ = loaded.size;
        if (!loaded.problem.isEmpty()) Shell::get().alert("Alert", loaded.problem);
        if (!loaded.model) {
            loading_ = false;
            return;
        }
        const Matrix4f seenFromShown = modelNode_ ? modelNode_->transform() : Matrix4f::Identity();
        auto old = std::move(model_);
        vizMode_ = loaded.model->colored() ? MeshVizMode::textured : MeshVizMode::untextured;
        wireframe_ = false;
        pictures_ = 0;
        show(std::move(loaded.model));
        followModel(seenFromShown);
        updateBoundingBox();
        if (old) inBackground(this, [old = std::move(old)]() mutable { return old.reset(), 0; }, [](int) {});   // large ones take long to vanish
        if (!std::exchange(placed_, true)) lookAsCaptured();
    });
}

void MeshViewController::pictureShown(bool settled) {
    // The first picture may have been on its way before the model was there.
    if (!loading_ || pictures_ < 0 || (++pictures_ < 2 && !settled)) return;
    loading_ = false;
    const auto& info = currentScan_->scanInfo;
    const bool lowRes = info && info->captureMode == ScanMode::LowRes, highRes = info && info->captureMode == ScanMode::HighRes;
    if (std::exchange(isFirstOpenForScan_, false) && (highRes || (lowRes && !AppSettings::alwaysAutoProcessLowresScan.get())))
        MainQueue::shared().after(0.45, QPointer(this), [this] { if (Shell::get().top() == this && !Shell::get().hud()) processTapped(*this, true); });
    Q_EMIT changed();
}

/// The first view is found where the scan was captured, and carried along with an edited model, however small that is now.
void MeshViewController::lookAsCaptured() {
    const Matrix4f edited = shownFromCaptured();
    modelNode_->setTransform(edited.inverse());
    const auto& info = currentScan_->scanInfo;
    const bool cropped = info && carriesCrop(*info, modelShown());   // then the photographs looked at what is gone
    setBestCameraPose(sceneView, *modelNode_, cropped ? std::vector<Matrix4f>() : poses_);
    modelNode_->setTransform(Matrix4f::Identity());
    if (!edited.isIdentity()) moveCamera(edited);
}

/// As the model was moved, turned and scaled; the camera stays upright.
void MeshViewController::moveCamera(const Matrix4f& transform) {
    const Matrix4f pose = poseBesideModel(transform, sceneView.pointOfView->transform());
    const Vector3f eye = pose.col(3).head<3>(), forward = -pose.col(2).head<3>();
    sceneView.pointOfView->setTransform(lookAt(eye, eye + forward, {0, 1, 0}, pose));
    const float scale = std::cbrt(std::abs(transform.topLeftCorner<3, 3>().determinant()));
    sceneView.pointOfView->changeCamera([&](Camera& camera) { camera.orthographicScale *= scale; });
    sceneView.cameraController()->setFocalPoint((transform * sceneView.cameraController()->focalPoint().homogeneous()).head<3>());
    sceneView.cameraPositionDidChange();
}

Matrix4f MeshViewController::capturedFromSession() const {
    const auto& info = currentScan_->scanInfo;
    return info && info->transformToWorldMap.inverse().allFinite() ? info->transformToWorldMap : Matrix4f::Identity();
}

/// After each load: what belongs to the scan goes where its model lies now, and the camera with it. A tool may have shown
/// the model moved already, by `seenFromShown`.
void MeshViewController::followModel(const Matrix4f& seenFromShown) {
    const Matrix4f before = capturedNode_->transform(), now = shownFromCaptured() * capturedFromSession();
    capturedNode_->setTransform(now);
    if (std::exchange(newPlaces_, false)) return;
    const Matrix4f moved = now * before.inverse(), movedInSight = moved * seenFromShown.inverse();
    if (!moved.isIdentity(1e-4f))
        for (LineSegmentMeasurement& measure : measures_)
            for (Vector3f* point : {&measure.start, measure.end ? &*measure.end : nullptr})
                if (point) *point = (moved * point->homogeneous()).head<3>().eval();
    if (movedInSight.isIdentity(1e-4f)) return;
    sceneView.touchBegan();
    moveCamera(movedInSight);
}

void MeshViewController::forgetPlaces() {
    // A run that showed itself was watched from where its model appears, unless the scan was put elsewhere.
    if (!stageCleared_ || modelNode_ || !capturedFromSession().isIdentity()) placed_ = false;
    newPlaces_ = true;
    if (!measures_.empty()) Shell::get().showBanner("The new model has other coordinates, so the measurements were removed");
    measures_.clear();
    for (const auto& [name, shown] : std::map(overlays_)) hideOverlay(name);
}

void MeshViewController::hideAllBut(const Node& shown) {
    for (const NodePtr& node : sceneView.scene->root->children())
        if (node != sceneView.pointOfView && node.get() != &shown && !node->isHidden()) aside_.push_back(node), node->setHidden(true);
}

void MeshViewController::clearStage() {
    hideAllBut(*sceneView.pointOfView);
    sceneView.touchBegan();
    sceneView.pointOfView->changeCamera([](Camera& camera) { camera.orthographic = false; });
    sceneView.pointOfView->setTransform(lookAt({0, 1, -1}, {0, 0, 0}));
    sceneView.cameraController()->setFocalPoint({0, 0, 0});
    sceneView.cameraPositionDidChange();
    placed_ = stageCleared_ = true;
}

void MeshViewController::showModelAlone() {
    hideAllBut(*modelNode_);
    if (boxVisuals_) boxVisuals_->setHidden(true);   // with its sizes
}

void MeshViewController::restoreStage() {
    for (const NodePtr& node : std::exchange(aside_, {})) node->setHidden(false);
    if (std::exchange(stageCleared_, false) && modelNode_) lookAsCaptured();   // the model may lie far from where the run was watched
}

void MeshViewController::resetView() {
    if (!modelNode_ || tool()) return;   // such a tool holds the camera
    sceneView.touchBegan();
    Node& camera = *sceneView.pointOfView;
    camera.changeCamera([](Camera& c) { c.orthographic = false; });
    const Matrix4f from = camera.transform();
    lookAsCaptured();
    const Matrix4f to = camera.transform();
    camera.setTransform(from);
    animate(0.75, [&] { camera.setTransform(to); });
}

void MeshViewController::show(std::shared_ptr<Model> model) {
    model_ = std::move(model);
    cloud_ = model_->cloud;
    if (modelNode_) modelNode_->removeFromParent();
    if (groundNode_) groundNode_->removeFromParent();

    auto node = std::make_shared<SCNTouchableDelegateNode>("model");  // double taps focus on nodes of this name
    node->allowedInteractions = SCNTouchableDelegateNode::Interactions::doubleTapOnly;
    node->setGeometry(model_->geometry);
    // The far walls of a room are seen through the near ones.
    if (!cloud_) node->changeMaterial([](Material& material) { material.doubleSided = false; });
    modelNode_ = node;
    groundNode_ = std::make_shared<Node>("ground");
    groundNode_->setGeometry(model_->ground.geometry);
    groundNode_->setMaterial(model_->ground.material);
    groundNode_->changeMaterial([](Material& m) {
        m.color = Shell::get().dark() ? Color{.5f, .55f, .65f, .8f} : Color{0.45f, 0.49f, 0.57f};
    });
    groundNode_->setTransform(model_->ground.worldFromModel);
    groundNode_->setRenderingOrder(model_->ground.renderingOrder);
    sceneView.scene->root->addChild(groundNode_);
    sceneView.scene->root->addChild(modelNode_);
    applyOpacity();
    applyVizMode();
}

// --- display modes ---

QString MeshViewController::title() const {
    return text(currentScan_->shownName());
}

QString MeshViewController::scanInfoText() const {
    if (!model_) return "";
    auto count = [](size_t number, const char* one, const char* many) {
        return text(UnitsUtils::formatCount(int64_t(number))) + " " + (number == 1 ? one : many);
    };
    if (cloud_) return count(model_->geometry->numVertices(), "point", "points");
    return count(model_->geometry->numVertices(), "vertex", "vertices") + ", " + count(model_->geometry->numElements(), "face", "faces");
}

static constexpr int wireframeMode = 100;

QVariantList MeshViewController::modes() const {
    QVariantList list;
    auto add = [&](const char* title, int mode) { list << QVariantMap{{"title", title}, {"mode", mode}}; };
    if (!modelNode_) return list;
    if (model_->colored()) add("Textured", int(MeshVizMode::textured));
    add("Untextured", int(MeshVizMode::untextured));
    add("Normals", int(MeshVizMode::normals));
    if (!cloud_) add("Wireframe", wireframeMode);
    std::error_code error;
    for (size_t i = 0; i < std::size(texturePictures) && model_->type == TexturedModel; ++i)
        if (fs::exists(currentScan_->url / texturePictures[i].file, error)) add(texturePictures[i].title, int(MeshVizMode::chartIndex) + int(i));
    return list;
}

int MeshViewController::mode() const { return wireframe_ ? wireframeMode : int(vizMode_); }

void MeshViewController::setMode(int mode) {
    const int diagnosis = mode - int(MeshVizMode::chartIndex);
    if (diagnosis >= 0 && diagnosis < int(std::size(texturePictures)) && model_->diagnosisMode != mode)
        return work("", [file = currentScan_->url / texturePictures[diagnosis].file] { return readTexture(file); }, [this, model = model_, mode](Result<TexturePtr> read) {
            if (!read) return Shell::get().alert("Alert", text(read.reason()));
            model->diagnosis = *read, model->diagnosisMode = mode;
            if (model == model_) setMode(mode);
        });
    wireframe_ = mode == wireframeMode;
    if (!wireframe_) vizMode_ = MeshVizMode(mode);
    applyVizMode();
    Q_EMIT changed();
}

void MeshViewController::applyVizMode() {
    if (!modelNode_) return;
    ::applyVizMode(vizMode_, *modelNode_, *sceneView.pointOfView, vizMode_ > MeshVizMode::normals ? model_->diagnosis : model_->texture);
    if (wireframe_) applyWireframe(vizMode_, *modelNode_);
}

// --- actions ---

bool MeshViewController::offers(const MeshActionDefinition& action) const { return !action.offered || action.offered(*this); }

QVariantList MeshViewController::buttons() const {
    QVariantList list;
    for (const MeshActionDefinition& action : meshActions())
        if (const char* place = action.buttonPlace(); place && offers(action))
            list << QVariantMap{{"title", action.displayName}, {"icon", action.thumbName}, {"place", place},
                                {"enabled", !loading_ && usable(action)}};
    return list;
}

bool MeshViewController::usable(const MeshActionDefinition& action) const {
    return !works(action.displayName) && (!action.requiresTexture || currentScan_->hasTexturedModel());
}

void MeshViewController::performMeshAction(const QString& displayName) {
    for (const MeshActionDefinition& action : meshActions())
        if (action.displayName == displayName) return action.run(*this);
}

static void presentTools(MeshViewController& viewer, bool measuring) {
    QList<ToolSection> sections;
    for (const MeshActionDefinition& action : meshActions()) {
        if (measuring && action.place != MeshActionDefinition::Measure) continue;
        if (!viewer.offers(action)) continue;
        QString title = measuring ? "" : action.section;
        if (sections.isEmpty() || sections.last().title != title) sections << ToolSection{title, {}};
        sections.last().tools << ToolChoice{action.displayName, action.thumbName, action.toolDetail,
                                            [&viewer, name = action.displayName] { viewer.performMeshAction(name); },
                                            viewer.usable(action), action.checked && action.checked(viewer), action.destructive};
    }
    Shell::get().present(new ToolsViewController(sections), Layer::Sheet);
}

void MeshViewController::moreActionsTapped() { presentTools(*this, false); }
void MeshViewController::measureTapped() { presentTools(*this, true); }

// --- tools ---

void MeshViewController::gesture(const Gesture& gesture) {
    if (tool_ && tool_->gesture(gesture)) return;
    sceneView.handle(gesture);
}

bool MeshViewController::back() {
    if (!tool_) return false;
    tool_->back();
    return true;
}

void MeshViewController::startTool(std::unique_ptr<GeneralTool> tool) {
    tool_ = std::move(tool);
    tool_->delegate = this;
    tool_->start(sceneView);
    Q_EMIT changed();
}

void MeshViewController::toolClosed(GeneralTool& tool) {
    if (tool.model()) updateBoundingBox();
    restoreStage();
    // The tool is still running its "Done", and its bar is still sliding out.
    std::shared_ptr<GeneralTool> closed = std::move(tool_);
    QTimer::singleShot(1000, this, [closed] {});
    Q_EMIT changed();
}

// --- overlays ---

void MeshViewController::showOverlay(const QString& name, Overlay overlay) {
    Overlay& shown = overlays_[name];
    if (shown.node) shown.node->removeFromParent();
    shown = std::move(overlay);
    if (shown.node) {
        shown.node->setTransform(capturedFromSession().inverse() * shown.node->transform());
        capturedNode_->addChild(shown.node);
    }
    overlaysChanged();
}

void MeshViewController::hideOverlay(const QString& name) {
    const auto found = overlays_.find(name);
    if (found == overlays_.end()) return;
    if (found->second.node) found->second.node->removeFromParent();
    overlays_.erase(found);
    overlaysChanged();
}

NodePtr MeshViewController::overlay(const QString& name) const {
    const auto found = overlays_.find(name);
    return found == overlays_.end() ? nullptr : found->second.node;
}

void MeshViewController::overlaysChanged() {
    applyOpacity();
    Q_EMIT sceneChanged();
    Q_EMIT changed();
}

void MeshViewController::applyOpacity() {
    float opacity = 1;
    for (const auto& [name, shown] : overlays_) opacity = std::min(opacity, shown.modelOpacity);
    if (modelNode_) modelNode_->setOpacity(opacity);
}

void MeshViewController::reload() {
    currentScan_->loadScanInfo();
    loadScan(model_->type);
}

// --- marks ---

std::vector<SceneMark> MeshViewController::marks() const {
    std::vector<SceneMark> marks;
    if (boxVisuals_ && !boxVisuals_->isHidden())
        for (const auto& dimension : boxVisuals_->dimensionOverlay->dimensions()) {   // laid out when the camera moved
            const auto& color = dimension.letterColor;
            if (dimension.alpha > 0)
                marks.push_back({SceneMark::Dimension, {dimension.from.x(), dimension.from.y()}, {dimension.to.x(), dimension.to.y()}, text(dimension.length),
                                 text(dimension.letter), QColor::fromRgbF(color.red, color.green, color.blue), dimension.alpha});
        }
    for (const LineSegmentMeasurement& measure : measures_) {   // they stay on a model that a tool turns
        auto placeOf = [&](const Vector3f& point) { return place((modelNode_->transform() * point.homogeneous()).head<3>()); };
        const QPointF start = placeOf(measure.start), end = measure.end ? placeOf(*measure.end) : start;
        if (std::isfinite(start.x()) && std::isfinite(end.x()))
            marks.push_back({.from = start, .to = end, .text = measure.end ? text(measure.lengthText()) : ""});
    }
    if (tool_)
        for (SceneMark& mark : tool_->marks()) marks.push_back(std::move(mark));
    return marks;
}

// --- bounding box ---

bool MeshViewController::showsTexturedModel() const { return model_ && model_->type == TexturedModel; }

Matrix4f MeshViewController::shownFromCaptured() const {
    const auto& info = currentScan_->scanInfo;
    return info && showsTexturedModel() ? info->editedFromCaptured() : Matrix4f::Identity();
}

ScanModel MeshViewController::modelShown() const {
    if (!model_) return shownModel(*currentScan_);
    return showsTexturedModel() ? ScanModel::Textured : model_->type == UntexturedRefinedModel ? ScanModel::Refined : ScanModel::Captured;
}

void MeshViewController::updateBoundingBox() {
    if (boxVisuals_) boxVisuals_->linesNode->removeFromParent();
    boxVisuals_.reset();
    shownBox_.reset();
    if (hasBox()) {
        shownBox_ = std::make_shared<OrientedBoundingBox>(boxOf(*currentScan_->scanInfo, modelShown())->points);
        shownBox_->applyTransform(shownFromCaptured());
    }
    if (boxShown_ && shownBox_) {
        boxVisuals_ = std::make_shared<OBBVisuals>(shownBox_);
        boxVisuals_->build(sceneView);
        boxVisuals_->dimensionOverlay = std::make_shared<DimensionOverlayView>(shownBox_, UnitsUtils::formatLength);
        sceneView.scene->root->addChild(boxVisuals_->linesNode);
        shownBox_->changed = [this, visuals = boxVisuals_.get()] {
            visuals->update();
            visuals->dimensionOverlay->layout(sceneView);
        };
        shownBox_->changed();
    }
    Q_EMIT sceneChanged();
    Q_EMIT changed();
}

void MeshViewController::bboxButtonTapped() {
    boxShown_ = !boxShown_;
    AppSettings::showBoundingBox.set(boxShown_);
    if (boxShown_ && !hasBox() && hasMesh()) calculateOBB(viewerBoxTolerance, 0.05f);
    updateBoundingBox();
}

Result<void> MeshViewController::storeBox(const OrientedBoundingBox& shown) {
    if (auto ready = currentScan_->prepareRecord(); !ready) return ready;
    auto captured = std::make_shared<OrientedBoundingBox>(shown.points);
    captured->applyTransform(shownFromCaptured().inverse());
    const ScanInfo before = *currentScan_->scanInfo;
    setBoxOf(*currentScan_->scanInfo, modelShown(), captured);
    auto saved = currentScan_->saveScanInfo();
    if (!saved) currentScan_->scanInfo = before;
    return saved;
}

void MeshViewController::calculateOBB(float tolerance, float voxelSize, std::function<void()> found) {
    work("Bounding Box", [geometry = model_->geometry, tolerance, voxelSize]() -> std::shared_ptr<OrientedBoundingBox> {
        OBBPoints found;
        if (!get_min_vertical_obb_mesh(geometry->data().positions, found, tolerance, voxelSize)) return nullptr;
        std::array<Vector3f, 8> corners;
        std::copy_n(found.corners, 8, corners.begin());
        return std::make_shared<OrientedBoundingBox>(corners);
    }, [this, found = std::move(found)](std::shared_ptr<OrientedBoundingBox> box) {
        if (!box) {
            logLine("Could not load or calculate OBB for mesh");
            Shell::get().showBanner("No box fits this model");
        } else if (auto stored = storeBox(*box); !stored) {
            Shell::get().showBanner(text(stored.reason()));
        }
        updateBoundingBox();
        if (box && found) found();
    });
}

void MeshViewController::recalculateOBB(float tolerance, float voxelSize) {
    if (!hasMesh()) return;
    logEvent("recalc_obb");
    boxShown_ = true;
    AppSettings::showBoundingBox.set(true);
    calculateOBB(tolerance, voxelSize);
    Q_EMIT changed();
}

void MeshViewController::showBBoxAdjustTool() {
    if (!hasMesh() || works("Bounding Box")) return;
    boxShown_ = true;
    AppSettings::showBoundingBox.set(true);
    updateBoundingBox();
    auto open = [this] {
        if (tool_ || !boxVisuals_) return;
        startTool(std::make_unique<BBoxAdjustController>(shownBox_, boxVisuals_, [this](const OrientedBoundingBox& box) { return storeBox(box); }));
    };
    // The wizard turns and drags an upright box; one that an edit of the model has tipped is no use to it.
    if (shownBox_ && std::abs(shownBox_->heightAxis().first.y()) > 0.9999f) open();
    else calculateOBB(viewerBoxTolerance, 0.05f, open);
}

QVariantMap MeshViewController::measurements() const {
    if (!boxShown_ && !AppSettings::showMeasurementsInScanDetailView.get()) return {};
    const auto& info = currentScan_->scanInfo;
    QVariantMap panel{{"title", info && info->meta_code ? "Code: " + text(*info->meta_code) : title()}};
    if (!shownBox_) {
        panel["missing"] = "Set a bounding box to see its sizes";
        return panel;
    }
    float width = shownBox_->widthAxis().second, height = shownBox_->heightAxis().second, length = shownBox_->lengthAxis().second;
    panel["values"] = QStringList{"L: " + text(UnitsUtils::formatLength(length)), "W: " + text(UnitsUtils::formatLength(width)),
                                  "H: " + text(UnitsUtils::formatLength(height)), "V: " + text(UnitsUtils::formatVolume(width * height * length))};
    return panel;
}
