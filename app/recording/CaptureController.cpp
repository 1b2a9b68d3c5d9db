#include "app/recording/CaptureController.h"

#include "app/recording/CaptureContext.h"
#include "app/recording/Journal.h"
#include "app/storage/AppSettings.h"
#include "app/storage/JournalState.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "platform/ar/OrientationDetector.h"
#include "platform/preferences/Folders.h"
#include "platform/queues/QueueUtils.h"

#include <Eigen/Geometry>
#include <algorithm>

namespace fs = std::filesystem;

namespace capture {

using RecordingState = LiveEngines::RecordingState;

namespace {
constexpr double journalDepthInterval = 0.2 - 1.0 / 60;   // seconds: five images, in steps of frames

/// The mesh of the scan that is extended, in its place; null when it can't be read.
std::shared_ptr<Reference> earlierMesh(const Scan& scan) {
    auto reference = std::make_shared<Reference>();
    if (!simple_obj_load((scan.url / "export.obj").c_str(), reference->mesh) || !reference->mesh.numFaces()) return nullptr;
    if (scan.scanInfo) reference->transform = scan.scanInfo->transformToWorldMap.inverse();
    reference->isHidden = true;   // until the place is recognised
    logFormat("Loaded merge scan with %zu vertices ", reference->mesh.numVertices());
    return reference;
}
}

CaptureController::CaptureController(std::unique_ptr<ar::Session> arSession, CaptureView& view) : session(std::move(arSession)), view_(view) {
    frameSaver.writeFailed = [this](const std::string& reason) {
        view_.showBanner("Warning", "Some pictures can't be saved. " + reason, 4.2);
    };
    frameSaver.diskFull = [this] {
        if (!isRecording()) return;
        view_.showBanner("Warning", "The disk is full", 4.2);
        toggleRecording(false);
    };
    engines.voxel_size = AppSettings::highResModeVoxelSize.get();
    engines.setMaxDepth(AppSettings::maxDepthRange.get());
    engines.setConfidenceThreshold(int(AppSettings::confidenceThreshold.get()));
    engines.setDepthMaskMode(DepthMaskMode(AppSettings::depthMaskMode.get()));
    lowResVizMode_ = AppSettings::lowResVizMode.get() == 1 ? LowResVizMode::gridMeshPurple : LowResVizMode::transparentWireframe;
    scanModeSelected(ScanMode::LowRes);
}

CaptureController::~CaptureController() {
    engines.finish();
}

void CaptureController::later(double seconds, std::function<void()> work) {
    MainQueue::shared().after(seconds, std::weak_ptr(alive_), std::move(work));
}

// ---- modes and settings

void CaptureController::scanModeSelected(ScanMode mode) {
    engines.mode = mode;
    renderer.vizMode = lowResVizMode_ == LowResVizMode::gridMeshPurple ? Renderer::MeshVizMode::phong : Renderer::MeshVizMode::normalsAndWireframe;
    view_.controlsChanged();
}

void CaptureController::setMaxDepth(float metres) {
    engines.setMaxDepth(metres);
    AppSettings::maxDepthRange.set(metres);
}
void CaptureController::setVoxelSize(float metres) {
    engines.voxel_size = metres;
    AppSettings::highResModeVoxelSize.set(metres);
}
void CaptureController::setConfidenceThreshold(int confidence) {
    engines.setConfidenceThreshold(confidence);
    AppSettings::confidenceThreshold.set(confidence);
}
void CaptureController::setDepthMaskMode(DepthMaskMode mode) {
    engines.setDepthMaskMode(mode);
    AppSettings::depthMaskMode.set(uint32_t(mode));
    if (isRecording()) session->run(sessionConfiguration(true), {});
}

void CaptureController::toggleLowResVizMode() {
    const bool grid = lowResVizMode_ == LowResVizMode::transparentWireframe;
    lowResVizMode_ = grid ? LowResVizMode::gridMeshPurple : LowResVizMode::transparentWireframe;
    AppSettings::lowResVizMode.set(grid);
    view_.showToast(grid ? "Visual: Grid" : "Visual: Wireframe", 0.6);
    if (engines.mode == ScanMode::LowRes) scanModeSelected(engines.mode);
}

ar::Session::Configuration CaptureController::sessionConfiguration(bool recording) const {
    const bool live = engines.mode == ScanMode::HighRes || engines.mode == ScanMode::BasicFusion;
    ar::Session::Configuration configuration;
    configuration.sceneReconstruction = recording && engines.mode == ScanMode::LowRes;
    configuration.planeDetection = configuration.sceneReconstruction && AppSettings::planeDetection.get();
    configuration.personSegmentation = recording && live && engines.depthMaskMode() == DepthMaskModeSegmentation;
    using Offset = ar::Offset;
    configuration.depth.offset = !AppSettings::useWeirdDepthOffset.get() ? Offset::None : live ? Offset::Constant : Offset::Fading;
    configuration.depth.throughCentres = live;
    configuration.initialWorldMap = initialWorldMap_;
    return configuration;
}

void CaptureController::viewWillAppear() {
    const bool extends = mergeWithScan_ != nullptr;
    if (extends) tracking_ = ar::Tracking::NotAvailable;   // it must find the place first
    session->run(sessionConfiguration(isRecording()), {.resetTracking = extends, .resetSceneReconstruction = extends});
}

// ---- extending an earlier scan

Result<void> CaptureController::setMergeWithScan(std::shared_ptr<Scan> scan) {
    std::optional<ar::WorldMap> map;
    std::shared_ptr<Reference> mesh;
    if (scan) {
        const std::string sorry = "This scan can't be extended: ";
        const fs::path file = scan->url / "world_map.arkit";
        std::error_code error;
        if (!fs::exists(file, error)) return Failure{sorry + "it has no world map to find its place by"};
        auto read = ar::readWorldMap(file);
        if (!read) return Failure{sorry + read.reason()};
        map = *read;
        if (appCaptureMode == AppCaptureMode::normal && !(mesh = earlierMesh(*scan))) return Failure{sorry + "its mesh can't be read"};
    }
    mergeWithScan_ = std::move(scan), initialWorldMap_ = map;
    renderer.setMergeMesh(mesh);
    controls_.cancelExtendButtonHidden = !mergeWithScan_ || isRecording();
    view_.controlsChanged();
    return {};
}

bool CaptureController::isSynced() const {
    return mergeWithScan_ && session->configuration().initialWorldMap && tracking_ == ar::Tracking::Normal;
}

void CaptureController::cancelExtendScan() {
    (void)setMergeWithScan(nullptr);
    renderer.setMergeCloud(nullptr);
    controls_.toggleReferenceCloudButtonHidden = true;
    view_.controlsChanged();
}

void CaptureController::loadReferenceCloud(SimpleObjMesh cloud, const Eigen::Matrix4f& first, const Eigen::Matrix4f& second) {
    auto reference = std::make_shared<Reference>();
    reference->mesh = std::move(cloud);
    reference->transform = second * first;
    later(0, [this, reference] {
        renderer.setMergeCloud(reference);
        controls_.toggleReferenceCloudButtonHidden = false, controls_.referenceButtonTitle = "Hide Reference";
        view_.hideProgress();
        view_.controlsChanged();
    });
}

void CaptureController::startCaptureAlignedToReference(const Scan& alignmentScan, std::shared_ptr<const SimpleCloud> reference, const Eigen::Matrix4f& alignmentFromReference) {
    constexpr size_t mostPoints = 300'000;   // of a live picture
    const Eigen::Matrix4f sessionFromAlignment = alignmentScan.scanInfo ? Eigen::Matrix4f(alignmentScan.scanInfo->transformToWorldMap.inverse()) : Eigen::Matrix4f(Eigen::Matrix4f::Identity());
    view_.showProgress("Loading Reference");
    saveQueue_.async([=, this] {
        SimpleObjMesh cloud;
        const size_t step = reference->numPoints() / mostPoints + 1;
        for (size_t i = 0; i < reference->numPoints(); i += step)
            for (double coordinate : reference->point(i)) cloud.positions.push_back(float(coordinate));
        loadReferenceCloud(std::move(cloud), alignmentFromReference, sessionFromAlignment);
    });
}

void CaptureController::endProjectCapture() {
    cancelExtendScan();
    appCaptureMode = AppCaptureMode::normal;
    currentProject.clear();
}

void CaptureController::toggleReferenceCloud() {
    auto cloud = renderer.mergeCloud();
    if (!cloud) return;
    cloud->isHidden = !cloud->isHidden;
    controls_.referenceButtonTitle = cloud->isHidden ? "Show Reference" : "Hide Reference";
    view_.controlsChanged();
}

void CaptureController::showReturnToOriginalLocationMessage() {
    view_.showToast("Return to original\nscan location\nto sync scan", 4);
}

// ---- recording

void CaptureController::toggleRecording(bool checkDisk) {
    if (saving_) return;
    if (!isRecording()) {
        if (hasUnsavedRecording()) return showUnsaved();
        auto free = freeDiskSpaceInBytes();
        if (checkDisk && free && double(*free) / 1e9 < 0.75) {
            char message[200];
            std::snprintf(message, sizeof message, "Your disk space is running low.\nYou have %.0f MB free.\nYou may not be able to save your scan", double(*free) / 1e6);
            view_.showAlert("Low Disk Space", message, {{"Record Anyway", [this] { toggleRecording(false); }, true}, {"Cancel"}});
            return;
        }
        if (engines.mode != ScanMode::LowRes && engines.mode != ScanMode::HighRes && engines.mode != ScanMode::PointCloud) return;
        if (mergeWithScan_ && engines.mode == ScanMode::PointCloud) return view_.showAlert("Alert", "Points can't extend a scan", {{"OK"}});
        if (mergeWithScan_ && !isSynced()) return showReturnToOriginalLocationMessage();
        if (!startRecording()) return;
    } else {
        stopRecording();
    }
    controls_.recordButtonEnabled = false;
    later(1, [this] { controls_.recordButtonEnabled = true, view_.controlsChanged(); });
    controls_.scanFullProgressHidden = true;
    controls_.controlsEnabled = !isRecording();
    controls_.pauseButtonHidden = !(isRecording() && engines.mode == ScanMode::HighRes);
    controls_.cancelExtendButtonHidden = !mergeWithScan_ || isRecording();
    view_.controlsChanged();
}

bool CaptureController::startRecording() {
    if (std::error_code gone; appCaptureMode != AppCaptureMode::normal && !fs::is_directory(currentProject, gone)) {
        view_.showAlert("Alert", "Create new project first", {{"OK"}});
        return false;
    }
    fs::path parent, exact;
    if (!currentProject.empty() && appCaptureMode == AppCaptureMode::initialAlignmentToReference) {
        // Earlier ones may still wait for their clouds.
        std::error_code ignored;
        exact = currentProject / ".initial_align";
        for (int i = 2; fs::exists(exact, ignored); ++i) exact = currentProject / (".initial_align_" + std::to_string(i));
    } else if (appCaptureMode != AppCaptureMode::normal) {
        parent = currentProject;
    }
    currentScan = Scan::create(parent, exact);
    if (!currentScan) {
        const fs::path where = !parent.empty() ? parent : !exact.empty() ? exact : documentsFolder();
        view_.showAlert("Alert", "Can't make a folder for the scan in \"" + where.string() + "\"", {{"OK"}});
        return false;
    }
    if (currentScan->scanInfo) currentScan->scanInfo->captureMode = engines.mode;
    recordStartDate_ = std::chrono::steady_clock::now();
    later(1.4, [this] { showFirstTip(); });

    recording_ = std::make_shared<Recording>();
    recording_->scan = currentScan;
    recording_->mode = engines.mode;
    recording_->voxelSize = engines.voxel_size;
    recording_->mask = engines.depthMaskMode();
    recording_->purpose = appCaptureMode;
    recording_->project = currentProject;
    recording_->earlier = mergeWithScan_;
    recording_->reading = sessionConfiguration(true).depth;
    frameSaver.begin(recording_);
    frameSaver.startLocationUpdates();

    engines.takeFusion();   // one may be left of a recording that saved nothing
    engines.isPaused = hasLookedForSurface_ = false;
    engines.allocateParticlesBuffer();
    renderer.rgbLightness = 0;
    engines.setRecorder({
        .fused = [this, recording = recording_, last = -1e9](const ar::Frame& frame, const OVFusion& engine) mutable {
            if (frame.time - last < journalDepthInterval) return;
            last = frame.time;
            const ar::Depth* depth = frame.depth();
            frameSaver.keepDepth(recording, frame, engine.maskedDepth({depth->metres, depth->confidence, frame.intrinsics, frame.worldFromCamera}));
        },
        .sampled = [this, recording = recording_](std::vector<ParticleUniforms> points) { frameSaver.keepPoints(recording, std::move(points)); },
        .unmasked = [this, told = false](const std::string& reason) mutable {
            if (std::exchange(told, true)) return;
            later(0, [this, reason] { view_.showBanner("Warning", reason + ". Everything in view is captured", 4.2); });
        },
    });
    session->run(sessionConfiguration(true), {.resetSceneReconstruction = true});
    return true;
}

void CaptureController::stopRecording() {
    engines.recordingState = RecordingState::recordingComplete;
    renderer.rgbLightness = renderer.tweenedRgbLightness = 1;
    frameSaver.stopCapture();
    recording_->surface = session->takeReconstruction();
    saving_ = true;   // a start must wait for the save
    later(0.15, [this] { startSave(); });
}

// ---- saving

void CaptureController::startSave() {
    saving_ = true;
    view_.showProgress(std::exchange(savingTitle_, "Saving"));
    saveQueue_.async([this, recording = recording_] {
        engines.finish();
        engines.setRecorder({});
        frameSaver.imageQueue.wait();   // the images come first
        if (auto engine = engines.takeFusion()) recording->engine = engine;
        if (recording->mode == ScanMode::PointCloud) recording->points = engines.particles();
        auto saved = saveRecording(*recording, [this](const std::string& title) { later(0, [this, title] { view_.showProgress(title); }); });
        later(0, [this, saved] { finishSave(saved); });
    });
}

void CaptureController::finishSave(const Result<SavedRecording>& saved) {
    view_.hideProgress();
    saving_ = false;
    if (!saved) {
        unsavedReason_ = saved.reason();
        showUnsaved();
        return view_.controlsChanged();
    }
    const AppCaptureMode purpose = recording_->purpose;
    const fs::path project = recording_->project;
    recording_.reset(), frameSaver.recording.reset();
    currentScan = saved->scan;
    if (!saved->notice.empty()) view_.showAlert("Alert", saved->notice, {{"OK"}});
    if (currentScan) {
        if (purpose == AppCaptureMode::normal) endProjectCapture();   // its project may have been deleted meanwhile
        view_.scanSaved(currentScan);
        if (purpose != AppCaptureMode::normal) {
            endProjectCapture();
            later(0.1, [purpose, project, scan = currentScan] { CaptureContext::handOver(purpose, project, scan); });
        }
    }
    view_.controlsChanged();
}

std::string CaptureController::whyUnsaved() const { return tellsOfFullDisk(unsavedReason_) ? "The disk is full" : "The scan isn't saved: " + unsavedReason_; }

void CaptureController::showUnsaved() {
    const std::string kept = tellsOfFullDisk(unsavedReason_) ? ". Your recording is kept: open it in Scans once there is room." : ". Your recording is kept: open it in Scans.";
    view_.showAlert("Alert", whyUnsaved() + kept, {{"Later", [this] { leaveForLater(); }}, {"Try Again", [this] { tryAgain(); }}});
}

void CaptureController::tryAgain() {
    if (hasUnsavedRecording()) startSave();
}

void CaptureController::leaveForLater() {
    if (!hasUnsavedRecording()) return;
    // Its journal waits for the disk, and an engine is large: let go of them elsewhere.
    frameSaver.recording.reset();
    saveQueue_.async([recording = std::exchange(recording_, nullptr)]() mutable { recording.reset(); });
    currentScan = nullptr;
    view_.controlsChanged();
}

void CaptureController::sessionDidFail(const std::string& reason) {
    if (isRecording()) toggleRecording(false);
    view_.showAlert("The AR session failed.", reason, {{"Restart Session", [this] { session->run(session->configuration(), {.resetSceneReconstruction = true}); }}, {"Cancel"}});
}

void CaptureController::showFirstTip() {
    if (engines.mode != ScanMode::LowRes || AppSettings::hasSeenCoverDotsMessage.get()) return;
    if (view_.showTip("Move slowly until nothing is dark any more")) AppSettings::hasSeenCoverDotsMessage.set(true);
}

void CaptureController::pauseTapped() {
    if (isRecording()) engines.isPaused = !engines.isPaused;
    view_.controlsChanged();
}

void CaptureController::resetTapped() {
    engines.shouldReset = true;
    engines.recordingState = RecordingState::waitingToRecord;
}

// ---- frame by frame

void CaptureController::processFrame(const ar::FramePtr& frame) {
    if (frame->tracking != tracking_) updateTrackingStatus(*frame);
    if (frame->location) frameSaver.handleLocationUpdate(*frame->location);
    if (sessionFrameIndex_ % 6 == 0) OrientationDetector::shared().handleCameraPose(frame->worldFromCamera);
    if (sessionFrameIndex_ % 2 == 0 || frame->recorded) {
        frameSaver.addVelocityPose(*frame);
        if (isRecording() && !isPaused()) {
            if (!recording_->worldMap && frame->mapped) keepWorldMap();
            if (frameSaver.shouldSaveFrame(*frame)) frameSaver.saveFrame(frame, frameSaver.currentFrameIndex++, clockBegan_ + frame->time);
            tellIfNothingIsCaptured(*frame);
            updateScanFullProgress();
        }
    }
    engines.take(frame);
    ++sessionFrameIndex_;
}

// As soon as there is one: a killed recording can then be extended too.
void CaptureController::keepWorldMap() {
    const auto map = recording_->worldMap = session->currentWorldMap();
    if (map) frameSaver.imageQueue.async([recording = recording_, map] { if (recording->journal) recording->journal->add(*map); });
}

void CaptureController::tellIfNothingIsCaptured(const ar::Frame& frame) {
    constexpr int64_t photographs = 5;
    const auto engine = engines.ovFusion();
    if (!engine || frameSaver.currentFrameIndex < photographs || std::exchange(hasLookedForSurface_, true) || engine->voxelFillRatio() > 0) return;
    const ar::Depth* depth = frame.depth();
    if (!depth) return;
    const float reach = engines.maxDepth();
    const bool isNear = std::any_of(depth->metres.data.begin(), depth->metres.data.end(), [&](float metres) { return metres > 0 && metres <= reach; });
    const bool hasPeople = std::any_of(depth->people.data.begin(), depth->people.data.end(), [](uint8_t person) { return person > 0; });
    char far[60];
    std::snprintf(far, sizeof far, "all is further away than %.1f m (Max Depth)", double(reach));
    const DepthMaskMode mask = engines.depthMaskMode();
    const std::string why = mask == DepthMaskModeSegmentation && !hasPeople ? "nobody is in view. For things choose Masking: None"
        : !isNear || mask == DepthMaskModeSegmentation ? far
        : mask != DepthMaskModeNone ? "no object is found. Choose Masking: None" : "the depth is too uncertain. Choose a lower Confidence";
    view_.showBanner("Warning", "Nothing is captured: " + why, 6);
}

void CaptureController::updateScanFullProgress() {
    auto engine = engines.ovFusion();
    controls_.scanFullProgress = engine ? engine->voxelFillRatio() / (AppUI::isPhone() ? 0.42f : 0.975f) : 0;
    if (controls_.scanFullProgress >= 0.5f && controls_.scanFullProgressHidden) {
        controls_.scanFullProgressHidden = false;
        char text[60];
        std::snprintf(text, sizeof text, "Scan %.0f%% full", double(controls_.scanFullProgress) * 100);
        view_.showToast(text, 1.5);
        view_.controlsChanged();
    } else if (controls_.scanFullProgress >= 0.975f) {
        savingTitle_ = "The scan is full. Saving";
        toggleRecording(true);
    }
}

void CaptureController::updateTrackingStatus(const ar::Frame& frame) {
    tracking_ = frame.tracking;
    const bool normal = tracking_ == ar::Tracking::Normal;
    controls_.status = normal ? "" : tracking_ == ar::Tracking::Relocalizing ? "Relocalizing" : tracking_ == ar::Tracking::Limited ? "Tracking limited" : "Bad Tracking";
    if (normal && isSynced()) {
        view_.showToast("Scan Synced", 0.6);
        if (auto mesh = renderer.mergeMesh()) mesh->isHidden = false;
        if (auto cloud = renderer.mergeCloud()) cloud->isHidden = false;
    }
    if (!isRecording()) controls_.recordButtonBusy = !normal;
    view_.controlsChanged();
}

void CaptureController::refresh() {
    renderer.update(session->currentFrame());
}

}
