#include "app/viewer/MeshViewController.h"

#include "app/ar/VirtualObjectsViewController.h"
#include "app/editor/ObjEditorViewController.h"
#include "app/export/ExportTo.h"
#include "app/viewer/ScanRecord.h"
#include "app/maps/WKMapViewController.h"
#include "app/recording/CaptureContext.h"
#include "app/recording/ViewController.h"
#include "app/shell/Background.h"
#include "app/shell/Events.h"
#include "app/shell/SettingsViewController.h"
#include "app/shell/Text.h"
#include "app/storage/AppSettings.h"
#include "app/storage/ScanCode.h"
#include "app/storage/UnitsUtils.h"
#include "app/survey/SurveyInvitation.h"
#include "app/viewer/BBoxAdjustController.h"
#include "app/viewer/BarcodeScreen.h"
#include "app/viewer/LevelFloorTool.h"
#include "app/viewer/ScanImagesViewController.h"
#include "app/shell/ToolsViewController.h"
#include "app/viewer/VideoView.h"
#include "core/base/Parallel.h"
#include "core/geometry/MinimumBox.h"
#include "platform/ar/WorldMap.h"
#include "platform/queues/MainQueue.h"
#include "platform/scene/DefaultCameraController.h"
#include "platform/scene/ModelFile.h"
#include "platform/scene/Shapes.h"

#include <QColor>

#include <Eigen/LU>

#include <algorithm>

namespace fs = std::filesystem;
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
    std::vector<Eigen::Matrix4f> poses;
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

constexpr const char* tracksVideo = "tracks.mp4";   // of the scan's last processing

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

std::vector<Eigen::Matrix4f> cameraPoses(const Scan& scan) {
    bool trueDepth = scan.scanInfo && scan.scanInfo->captureMode == ScanMode::TrueDepth;
    std::vector<Eigen::Matrix4f> poses;
    for (const CameraFrame& frame : scan.loadCameraFrames(trueDepth ? scan.url / "optimized_poses" : fs::path()))
        poses.push_back(frame.cameraPoseARFrame);
    return poses;
}
}

MeshViewController::MeshViewController(std::shared_ptr<Scan> scan, bool isFirstOpenForScan)
    : currentScan_(std::move(scan)), isFirstOpenForScan_(isFirstOpenForScan) {
    sceneView.setCameraController(std::make_shared<DefaultCameraController>());
    AppSettings::showBoundingBox.set(false);  // every opening starts without the box
    // A scan without a title gets one that can be seen.
    if (auto& info = currentScan_->scanInfo; info && !info->title) {
        info->title = "Untitled Scan";
        save();
    }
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
    if (loads_ == 0 || (!loading_ && version_ != modelVersion(*currentScan_, type))) loadScan(type);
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
        auto old = std::move(model_);
        vizMode_ = loaded.model->colored() ? MeshVizMode::textured : MeshVizMode::untextured;
        wireframe_ = false;
        pictures_ = 0;
        removeFoot();   // the new model may lie elsewhere
        removeFloorPlan();
        show(std::move(loaded.model));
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
        MainQueue::shared().after(0.45, [viewer = QPointer(this)] { if (viewer && Shell::get().top() == viewer && !Shell::get().hud()) viewer->processTapped(true); });
    Q_EMIT changed();
}

/// The first view is found where the scan was captured, and carried along with an edited model, however small that is now.
void MeshViewController::lookAsCaptured() {
    const Eigen::Matrix4f edited = shownFromCaptured();
    modelNode_->setTransform(edited.inverse());
    setBestCameraPose(sceneView, *modelNode_, poses_);
    modelNode_->setTransform(Eigen::Matrix4f::Identity());
    if (edited.isIdentity()) return;
    const Eigen::Matrix4f pose = poseBesideModel(edited, sceneView.pointOfView->transform());
    const Eigen::Vector3f eye = pose.col(3).head<3>(), forward = -pose.col(2).head<3>();
    sceneView.pointOfView->setTransform(lookAt(eye, eye + forward, {0, 1, 0}, pose));   // upright again
    sceneView.cameraController()->setFocalPoint((edited * sceneView.cameraController()->focalPoint().homogeneous()).head<3>());
    sceneView.cameraPositionDidChange();
}

void MeshViewController::clearStage() {
    for (const NodePtr& node : sceneView.scene->root->children())
        if (node != sceneView.pointOfView && !node->isHidden()) aside_.push_back(node), node->setHidden(true);
    sceneView.touchBegan();
    sceneView.pointOfView->changeCamera([](Camera& camera) { camera.orthographic = false; });
    sceneView.pointOfView->setTransform(lookAt({0, 1, -1}, {0, 0, 0}));
    sceneView.cameraController()->setFocalPoint({0, 0, 0});
    sceneView.cameraPositionDidChange();
    placed_ = true;
}

void MeshViewController::resetView() {
    if (!modelNode_ || tool()) return;   // such a tool holds the camera
    sceneView.touchBegan();
    Node& camera = *sceneView.pointOfView;
    camera.changeCamera([](Camera& c) { c.orthographic = false; });
    const Eigen::Matrix4f from = camera.transform();
    lookAsCaptured();
    const Eigen::Matrix4f to = camera.transform();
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
    if (footNode_ || floorPlanNode_) modelNode_->setOpacity(floorPlanNode_ ? 0.2f : 0.5f);
    if (lineNodes_) lineNodes_->setTransform(shownFromCaptured());
    applyVizMode();
}

// --- display modes ---

QString MeshViewController::title() const {
    const auto& info = currentScan_->scanInfo;
    return info && info->title ? text(*info->title) : "Untitled Scan";
}

QString MeshViewController::scanInfoText() const {
    if (!model_) return "";
    auto count = [](size_t number) { return text(UnitsUtils::formatCount(int64_t(number))); };
    if (cloud_) return count(model_->geometry->numVertices()) + " points";
    return count(model_->geometry->numVertices()) + " vertices  " + count(model_->geometry->numElements()) + " faces";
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
                                            viewer.usable(action), action.checked && action.checked(viewer)};
    }
    Shell::get().present(new ToolsViewController(sections), Layer::Sheet);
}

void MeshViewController::moreActionsTapped() { presentTools(*this, false); }
void MeshViewController::measureTapped() { presentTools(*this, true); }

void MeshViewController::save() {
    if (auto saved = currentScan_->saveScanInfo(); !saved) Shell::get().showBanner(text(saved.reason()));
}

void MeshViewController::navigationTitleTapped() {
    logEvent("edit_scan_title");
    renameScan(currentScan_, title(), this, [this] { Q_EMIT changed(); });
}

void MeshViewController::editTapped() {
    if (!currentScan_->hasTexturedModel()) return Shell::get().alert("Alert", "Please process scan before editing");
    logEvent("edit_tapped");
    layer()->push(new ObjEditorViewController(currentScan_));
}

void MeshViewController::deleteTapped() {
    Shell::get().alert("Delete Scan", "All scan data will be removed.\nYou cannot undo this action.",
                       {{.text = "Cancel", .role = ::Action::Cancel},
                        {.text = "Delete", .run = [this] {
                            runWithHud("Deleting", [scan = currentScan_](const Job&) { return scan->remove(); }, [](const Result<void>& removed) {
                                if (!removed) Shell::get().alert("Alert", text(removed.reason()));
                                Shell::get().pop();
                            }, /*cancellable*/ false);
                        }, .role = ::Action::Destructive}});
}

void MeshViewController::notesButtonTapped() { openScanNotes(currentScan_); }

void MeshViewController::barcodeTapped() {
    Shell::get().present(new BarcodeScreen(VirtualObjectsViewController::usualSensor(), [viewer = QPointer(this), scan = currentScan_](const std::string& code) -> Result<QString> {
        const auto before = storeCode(*scan, code);
        if (!before) return before.failure();
        if (viewer) Q_EMIT viewer->changed();
        return *before ? "In place of \"" + text(**before) + "\"" : QString();
    }), Layer::FullScreen);
}

void MeshViewController::quickLookTapped() {
    runWithHud("", [scan = currentScan_](const Job& job) { return keepUSDZ(*scan, job); }, [scan = currentScan_](const Result<void>& kept) {
        if (!kept && kept.reason() == "Cancelled") return;
        if (!kept) return Shell::get().alert("Alert", "There was an error: " + text(kept.reason()));
        Shell::get().present(new VirtualObjectsViewController(scan), Layer::FullScreen);
    });
}

void MeshViewController::openScanImages() { layer()->push(new ScanImagesViewController(currentScan_)); }

bool MeshViewController::hasTracks() const {
    std::error_code error;
    return isFrontCamera() || fs::exists(currentScan_->url / tracksVideo, error);
}

void MeshViewController::openTracks() {
    const fs::path file = currentScan_->url / tracksVideo;
    std::error_code error;
    if (!fs::exists(file, error)) return Shell::get().alert("Alert", "No Video");
    work("Keypoint Tracks", [file] { return video::VideoReader::open(file); }, [](Result<video::VideoReader> player) {
        if (!player) return Shell::get().alert("Alert", text(player.reason()));
        Shell::get().present(new VideoView(std::make_shared<video::VideoReader>(std::move(*player))), Layer::FullScreen);
    });
}

void MeshViewController::viewOnMap(bool skipEditWarning) {
    if (!currentScan_->hasTexturedModel()) return Shell::get().alert("Alert", "Please texture/process scan first.");
    const auto& info = currentScan_->scanInfo;
    if (info && info->editStatusTexturedModel == ScanInfo::EditStatus::Edited && !skipEditWarning)
        return Shell::get().alert("Edited Model", "This model has been edited.\nIt may appear incorrectly on the map if it has been rotated or scaled.",
                                  {{.text = "OK", .run = [this] { presentScanMap(); }}});
    Shell::get().present(new WKMapViewController(currentScan_), Layer::FullScreen);
}

void MeshViewController::presentScanMap() { viewOnMap(true); }

void MeshViewController::showSettings() {
    logEvent("settings_tapped");
    Shell::get().present(new SettingsViewController);
}

void MeshViewController::showScanInfo() {
    work("Scan Info", [scan = currentScan_] {
        std::error_code error;
        auto size = allocatedSizeOfDirectory(scan->url);
        return QList<std::pair<QString, QString>>{
            {"Path", text(scan->url.filename().string())},
            {"Num Images", QString::number(scan->numFrameImages())},
            {"Num Depth", QString::number(scan->numDepthImages())},
            {"Extendable", fs::exists(scan->url / "world_map.arkit", error) ? "Yes" : "No"},
            {"Total Size", QString::number(size ? double(*size) * 1e-6 : 0, 'f', 0) + " MB"}};
    }, [](const QList<std::pair<QString, QString>>& rows) {
        auto* screen = new FormScreen("Scan Info");
        for (const auto& [key, value] : rows) screen->form()->label(key, value);
        Shell::get().present(screen);
    });
}

void MeshViewController::helpButtonTapped() {
    struct Tip { const char *title, *detail; };
    auto* screen = new FormScreen("Viewing Your Scan");
    for (Tip tip : {Tip{"Rotate Model", "Drag with one finger to rotate model"},
                    Tip{"Pan Model", "Drag with two fingers to pan model view"},
                    Tip{"Zoom", "Pinch with two fingers to zoom in or out"},
                    Tip{"Set Focal Point", "Double tap the scan to center on that point"}}) {
        screen->form()->section(tip.title);
        screen->form()->label(tip.detail, "");
    }
    Shell::get().present(screen);
}

void MeshViewController::captureThumbnail() {
    Eigen::Vector2f size = sceneView.size();
    float scale = 800 / size.maxCoeff();
    Frame frame = sceneView.frame(int(size.x() * scale), int(size.y() * scale), true);
    work("Capture Thumbnail", [frame = std::move(frame), file = currentScan_->url / "thumb_00000.jpg"]() -> Result<void> {
        auto picture = Renderer::shared().draw(frame);
        if (!picture) return picture.failure();
        Pixels8 image = picture->rgb();
        return writeJpeg(file, resized(image, image.width / 2, image.height / 2), 90);
    }, [](const Result<void>& written) {
        Shell::get().showBanner(written ? "Thumbnail saved" : text(written.reason()));
    });
}

bool MeshViewController::extendable() const {
    return hasMesh() && capture::CaptureContext::viewController && ar::readWorldMap(currentScan_->url / "world_map.arkit");
}

void MeshViewController::extendScanTapped() {
    auto* capture = capture::CaptureContext::viewController;
    if (!capture) return;
    capture->endProjectCapture();
    if (auto extended = capture->setMergeWithScan(currentScan_); !extended) return Shell::get().alert("Alert", text(extended.reason()));
    Shell::get().dismiss(layer());
}

void MeshViewController::toggleCamerasView() {
    if (camerasNode_) {
        camerasNode_->setHidden(!camerasNode_->isHidden());
        Q_EMIT changed();
        return;
    }
    // Those in a room are seen from outside of it too.
    const float away = (sceneView.pointOfView->worldPosition() - sceneView.cameraController()->focalPoint()).norm();
    const Eigen::Matrix4f edited = shownFromCaptured();
    const float scale = edited.col(0).head<3>().norm();
    work("Cameras", [scan = *currentScan_, away, edited, scale] {
        const auto frames = scan.loadCameraFrames();
        std::vector<Eigen::Matrix4f> poses(frames.size());
        std::vector<TexturePtr> pictures(frames.size());
        parallelFor(frames.size(), [&](size_t i) {
            poses[i] = poseBesideModel(edited, frames[i].cameraPoseARFrame);
            if (frames[i].imageUrl.empty()) return;
            auto image = readImage(frames[i].imageUrl, 3, 8);
            if (!image) return;
            float scale = 100.f / float(std::max(image->width, image->height));
            if (scale < 1) *image = resized(*image, std::max(1, int(std::lround(image->width * scale))), std::max(1, int(std::lround(image->height * scale))));
            pictures[i] = std::make_shared<const Texture>(*image);
        });
        return makeCamerasNode(poses, pictures, scale * std::clamp(away / scale / 1.5f, 1.f, 8.f));
    }, [this](NodePtr cameras) {
        camerasNode_ = std::move(cameras);
        sceneView.scene->root->addChild(camerasNode_);
    });
}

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

void MeshViewController::startMeasuring() {
    startTool(std::make_unique<MeasureTool>(measures_, [this] { Q_EMIT sceneChanged(); }));
}

void MeshViewController::toolClosed(GeneralTool& tool) {
    if (tool.model()) updateBoundingBox();
    groundNode_->setHidden(false);
    // The tool is still running its "Done", and its bar is still sliding out.
    std::shared_ptr<GeneralTool> closed = std::move(tool_);
    QTimer::singleShot(1000, this, [closed] {});
    Q_EMIT changed();
}

// --- levelling ---

void MeshViewController::showLevelFloorTool() {
    if (!hasMesh()) return;
    work("Level Floor", [scan = *currentScan_] { return FloorLevel::find(scan); }, [this](const Result<FloorLevel>& floor) {
        if (!floor) return Shell::get().alert("Alert", text(floor.reason()));
        if (tool_ || !modelNode_) return;
        groundNode_->setHidden(true);   // a grid takes its place
        if (boxVisuals_) boxVisuals_->setHidden(true);
        if (camerasShown()) toggleCamerasView();
        startTool(std::make_unique<LevelFloorTool>(*floor, modelNode_, model_->type == TexturedModel, [this](const ScanMove& level) { moveLevel(level); }));
    });
}

void MeshViewController::moveLevel(const ScanMove& level) {
    runWithHud("Levelling", [scan = std::make_shared<Scan>(*currentScan_), level](const Job&) { return levelScan(*scan, level); },
               [viewer = QPointer<MeshViewController>(this), shown = model_->type == TexturedModel ? level.model : level.captured](const Result<bool>& moved) {
        if (!moved) return Shell::get().alert("Alert", text(moved.reason()));
        if (!viewer) return;
        auto& tool = static_cast<LevelFloorTool&>(*viewer->tool_);   // the panel kept it open
        if (!*moved) return tool.cancel(), Shell::get().showBanner("The scan is level already");
        tool.close();
        for (LineSegmentMeasurement& measure : viewer->measures_)
            for (Eigen::Vector3f* point : {&measure.start, measure.end ? &*measure.end : nullptr})
                if (point) *point = (shown * point->homogeneous()).head<3>().eval();
        if (viewer->camerasNode_) viewer->camerasNode_->removeFromParent();
        viewer->camerasNode_.reset();
        viewer->removeLines();
        viewer->currentScan_->loadScanInfo();
        viewer->loadScan(viewer->model_->type);
    }, /*cancellable*/ false);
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
        auto placeOf = [&](const Eigen::Vector3f& point) { return place((modelNode_->transform() * point.homogeneous()).head<3>()); };
        const QPointF start = placeOf(measure.start), end = measure.end ? placeOf(*measure.end) : start;
        if (std::isfinite(start.x()) && std::isfinite(end.x()))
            marks.push_back({.from = start, .to = end, .text = measure.end ? text(measure.lengthText()) : ""});
    }
    if (tool_)
        for (SceneMark& mark : tool_->marks()) marks.push_back(std::move(mark));
    return marks;
}

// --- bounding box ---

/// The scan's box lies in the captured coordinates, an edited model elsewhere.
Eigen::Matrix4f MeshViewController::shownFromCaptured() const {
    const auto& info = currentScan_->scanInfo;
    return info && model_ && model_->type == TexturedModel ? info->editedFromCaptured() : Eigen::Matrix4f::Identity();
}

void MeshViewController::updateBoundingBox() {
    if (boxVisuals_) boxVisuals_->linesNode->removeFromParent();
    boxVisuals_.reset();
    shownBox_.reset();
    if (hasBox()) {
        shownBox_ = std::make_shared<OrientedBoundingBox>(currentScan_->scanInfo->userOBB->points);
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
    if (boxShown_ && !hasBox() && hasMesh()) calculateOBB(0.2f, 0.05f);
    updateBoundingBox();
}

Result<void> MeshViewController::storeBox(const OrientedBoundingBox& shown) {
    if (auto ready = currentScan_->prepareRecord(); !ready) return ready;
    auto captured = std::make_shared<OrientedBoundingBox>(shown.points);
    captured->applyTransform(shownFromCaptured().inverse());
    auto before = std::exchange(currentScan_->scanInfo->userOBB, captured);
    auto saved = currentScan_->saveScanInfo();
    if (!saved) currentScan_->scanInfo->userOBB = before;
    return saved;
}

void MeshViewController::calculateOBB(float tolerance, float voxelSize, std::function<void()> found) {
    work("Bounding Box", [geometry = model_->geometry, tolerance, voxelSize]() -> std::shared_ptr<OrientedBoundingBox> {
        OBBPoints found;
        if (!get_min_vertical_obb_mesh(geometry->data().positions, found, tolerance, voxelSize)) return nullptr;
        std::array<Eigen::Vector3f, 8> corners;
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

void MeshViewController::chooseOBBTolerance() {
    auto choose = [this](float tolerance, float voxelSize) { return [=, this] { recalculateOBB(tolerance, voxelSize); }; };
    Shell::get().alert("Choose Tolerance", "Only tested on high-res meshes",
                       {{.text = "Strict", .run = choose(0.01f, 0.01f)},
                        {.text = "Medium", .run = choose(0.15f, 0.05f)},
                        {.text = "Relaxed", .run = choose(0.5f, 0.05f)},
                        {.text = "Cancel", .role = ::Action::Cancel}});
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
    else calculateOBB(0.2f, 0.05f, open);
}

QVariantMap MeshViewController::measurements() const {
    if (!AppSettings::showMeasurementsInScanDetailView.get()) return {};
    const auto& info = currentScan_->scanInfo;
    QVariantMap panel{{"title", info && info->meta_code ? "Code:: " + text(*info->meta_code) : title()}};
    if (!shownBox_) {
        panel["missing"] = "Please set bounding box for measurments";
        return panel;
    }
    float width = shownBox_->widthAxis().second, height = shownBox_->heightAxis().second, length = shownBox_->lengthAxis().second;
    panel["values"] = QStringList{"L: " + text(UnitsUtils::formatLength(length)), "W: " + text(UnitsUtils::formatLength(width)),
                                  "H: " + text(UnitsUtils::formatLength(height)), "V: " + text(UnitsUtils::formatVolume(width * height * length))};
    return panel;
}
