#include "app/recording/ViewController.h"

#include "app/storage/AppSettings.h"
#include "core/base/Log.h"
#include "platform/ar/OrientationDetector.h"
#include "platform/preferences/Folders.h"
#include "platform/queues/QueueUtils.h"

#include <Eigen/Geometry>

namespace fs = std::filesystem;

namespace capture {

using RecordingState = Renderer::RecordingState;

ViewController::ViewController(std::unique_ptr<ar::Session> arSession, CaptureView& view) : session(std::move(arSession)), view_(view) {
    frameSaver.writeFailed = [this](const std::string& reason) {
        view_.showBanner("Warning", "Some pictures can't be saved. " + reason, 4.2);
    };
    renderer.voxel_size = AppSettings::highResModeVoxelSize.get();
    renderer.setMaxDepth(AppSettings::maxDepthRange.get());
    renderer.setConfidenceThreshold(int(AppSettings::confidenceThreshold.get()));
    renderer.setDepthMaskMode(DepthMaskMode(AppSettings::depthMaskMode.get()));
    lowResVizMode_ = AppSettings::lowResVizMode.get() == 1 ? LowResVizMode::gridMeshPurple : LowResVizMode::transparentWireframe;
    scanModeSelected(ScanMode::LowRes);
}

ViewController::~ViewController() {
    *alive_ = false;
    renderer.finish();
}

void ViewController::later(double seconds, std::function<void()> work) {
    MainQueue::shared().after(seconds, [alive = alive_, work = std::move(work)] { if (*alive) work(); });
}

// ---- modes and settings

void ViewController::scanModeSelected(ScanMode mode) {
    mode_ = mode;
    using enum Renderer::MeshVizMode;
    if (mode == ScanMode::LowRes) renderer.vizMode = lowResVizMode_ == LowResVizMode::gridMeshPurple ? phong : normalsAndWireframe;
    if (mode == ScanMode::HighRes) renderer.vizMode = voxels, renderer.fusionMode = Renderer::FusionMode::Kovrin;
    if (mode == ScanMode::PointCloud) renderer.vizMode = pointCloud;
    if (mode == ScanMode::BasicFusion) renderer.vizMode = voxels, renderer.fusionMode = Renderer::FusionMode::KinectFusion;
    view_.controlsChanged();
}

void ViewController::setMaxDepth(float metres) {
    renderer.setMaxDepth(metres);
    AppSettings::maxDepthRange.set(metres);
}
void ViewController::setVoxelSize(float metres) {
    renderer.voxel_size = metres;
    AppSettings::highResModeVoxelSize.set(metres);
}
void ViewController::setConfidenceThreshold(int confidence) {
    renderer.setConfidenceThreshold(confidence);
    AppSettings::confidenceThreshold.set(confidence);
}
void ViewController::setDepthMaskMode(DepthMaskMode mode) {
    renderer.setDepthMaskMode(mode);
    AppSettings::depthMaskMode.set(uint32_t(mode));
    if (isRecording()) session->run(sessionConfiguration(true), {});
}

void ViewController::toggleLowResVizMode() {
    const bool grid = lowResVizMode_ == LowResVizMode::transparentWireframe;
    lowResVizMode_ = grid ? LowResVizMode::gridMeshPurple : LowResVizMode::transparentWireframe;
    AppSettings::lowResVizMode.set(grid);
    view_.showToast(grid ? "Visual: Grid" : "Visual: Wireframe", 0.6);
    if (mode_ == ScanMode::LowRes) scanModeSelected(mode_);
}

ar::Session::Configuration ViewController::sessionConfiguration(bool recording) const {
    const bool live = mode_ == ScanMode::HighRes || mode_ == ScanMode::BasicFusion;
    ar::Session::Configuration configuration;
    configuration.sceneReconstruction = recording && mode_ == ScanMode::LowRes;
    configuration.personSegmentation = recording && live && renderer.depthMaskMode() == DepthMaskModeSegmentation;
    using Offset = ar::SimulatedSensor::Offset;
    configuration.depth.offset = !AppSettings::useWeirdDepthOffset.get() ? Offset::None : live ? Offset::Constant : Offset::Fading;
    configuration.depth.throughCentres = live;
    if (mergeWithScan_) configuration.initialWorldMap = initialWorldMap_;
    return configuration;
}

void ViewController::viewWillAppear() {
    ar::Session::Options options;
    if (mergeWithScan_ && fs::exists(mergeWithScan_->url / "world_map.arkit")) {
        if (auto map = ar::readWorldMap(mergeWithScan_->url / "world_map.arkit")) {
            logLine("Loaded world map ... ");
            initialWorldMap_ = *map;
            if (appCaptureMode == AppCaptureMode::normal) loadMergeScan();
            options = {.resetTracking = true, .resetSceneReconstruction = true};
        } else {
            logLine(map.reason());
        }
    }
    session->run(sessionConfiguration(isRecording()), options);
}

// ---- extending an earlier scan

void ViewController::setMergeWithScan(std::shared_ptr<Scan> scan) {
    mergeWithScan_ = std::move(scan);
    cancelExtendButtonHidden = !mergeWithScan_ || isRecording();
    view_.controlsChanged();
}

void ViewController::cancelExtendScan() {
    setMergeWithScan(nullptr);
    initialWorldMap_.reset();
    renderer.setMergeMesh(nullptr);
    renderer.setMergeCloud(nullptr);
    toggleReferenceCloudButtonHidden = true;
    view_.controlsChanged();
}

void ViewController::loadMergeScan() {
    auto reference = std::make_shared<Reference>();
    if (!simple_obj_load((mergeWithScan_->url / "export.obj").c_str(), reference->mesh)) return;
    const Eigen::Matrix4f meshFromSession = mergeWithScan_->scanInfo ? mergeWithScan_->scanInfo->transformToWorldMap : Eigen::Matrix4f(Eigen::Matrix4f::Identity());
    reference->transform = meshFromSession.inverse();
    reference->isHidden = true;   // until the place is recognised
    logFormat("Loaded merge scan with %zu vertices ", reference->mesh.numVertices());
    renderer.setMergeMesh(std::move(reference));
}

void ViewController::loadReferenceCloud(SimpleObjMesh cloud, const Eigen::Matrix4f& first, const Eigen::Matrix4f& second) {
    auto reference = std::make_shared<Reference>();
    reference->mesh = std::move(cloud);
    reference->transform = second * first;
    later(0, [this, reference] {
        renderer.setMergeCloud(reference);
        toggleReferenceCloudButtonHidden = false, referenceButtonTitle = "Hide Reference";
        view_.hideProgress();
        view_.controlsChanged();
    });
}

void ViewController::toggleReferenceCloud() {
    auto cloud = renderer.mergeCloud();
    if (!cloud) return;
    cloud->isHidden = !cloud->isHidden;
    referenceButtonTitle = cloud->isHidden ? "Show Reference" : "Hide Reference";
    view_.controlsChanged();
}

void ViewController::showReturnToOriginalLocationMessage() {
    view_.showToast("Return to original\nscan location\nto sync scan", 4);
}

// ---- recording

void ViewController::toggleRecording(bool checkDisk) {
    if (saving_) return;
    if (!isRecording()) {
        auto free = freeDiskSpaceInBytes();
        if (checkDisk && free && double(*free) / 1e9 < 0.75) {
            char message[200];
            std::snprintf(message, sizeof message, "Your disk space is running low.\nYou have %.0f MB free.\nYou may not be able to save your scan", double(*free) / 1e6);
            view_.showAlert("Low Disk Space", message, {{"Record Anyway", [this] { toggleRecording(false); }, true}, {"Cancel"}});
            return;
        }
        if (mode_ != ScanMode::LowRes && mode_ != ScanMode::HighRes && mode_ != ScanMode::PointCloud) return;
        if (!startRecording()) return;
    } else {
        stopRecording();
    }
    recordButtonEnabled = false;
    later(1, [this] { recordButtonEnabled = true, view_.controlsChanged(); });
    scanFullProgressHidden = true;
    controlsEnabled = !isRecording();
    pauseButtonHidden = !(isRecording() && mode_ == ScanMode::HighRes);
    cancelExtendButtonHidden = !mergeWithScan_ || isRecording();
    view_.controlsChanged();
}

bool ViewController::startRecording() {
    fs::path parent, exact;
    if (!currentProject.empty() && appCaptureMode == AppCaptureMode::initialAlignmentToReference) {
        // The old one stays until the new one is saved.
        exact = currentProject / ".initial_align";
        std::error_code ignored;
        fs::remove_all(exact, ignored);
    } else if (appCaptureMode != AppCaptureMode::normal) {
        parent = currentProject;
    }
    currentScan = Scan::create(parent, exact);
    if (!currentScan) {
        const fs::path where = !parent.empty() ? parent : !exact.empty() ? exact : documentsFolder();
        view_.showAlert("Alert", "Can't make a folder for the scan in \"" + where.string() + "\"", {{"OK"}});
        return false;
    }
    if (currentScan->scanInfo) {
        currentScan->scanInfo->captureMode = mode_;
        if (mode_ == ScanMode::HighRes) currentScan->scanInfo->captureResolution = renderer.voxel_size;
    }
    recordStartDate_ = std::chrono::steady_clock::now();
    unfinished_.reset();
    later(1.4, [this] { showCoverDotsMessage(); });

    frameSaver.capturedFrames.clear();
    frameSaver.currentFrameIndex = 0;
    frameSaver.velocityPoses.clear();
    frameSaver.configure(mode_);
    frameSaver.currentScan = currentScan;
    frameSaver.startLocationUpdates();

    renderer.releaseFusion();   // one may be left of a recording that saved nothing
    renderer.allocateParticlesBuffer();
    session->run(sessionConfiguration(true), {.resetSceneReconstruction = true});
    return true;
}

void ViewController::stopRecording() {
    renderer.recordingState = RecordingState::recordingComplete;
    renderer.rgbLightness = renderer.tweenedRgbLightness = 1;
    frameSaver.stopCapture();
    saving_ = true;   // a start must wait for the save
    later(0.15, [this] { finishRecording(); });
}

void ViewController::showCoverDotsMessage() {
    if (mode_ != ScanMode::LowRes || AppSettings::hasSeenCoverDotsMessage.get()) return;
    AppSettings::hasSeenCoverDotsMessage.set(true);
    view_.showBanner("Warning", "Move slowly and cover all the dots", 4.2);
}

void ViewController::pauseTapped() {
    if (auto engine = renderer.ovFusion()) engine->setShouldIntegrate(!engine->shouldIntegrate());
    view_.controlsChanged();
}

bool ViewController::isPaused() const {
    auto engine = renderer.ovFusion();
    return engine && !engine->shouldIntegrate();
}

void ViewController::resetTapped() {
    renderer.shouldReset = true;
    renderer.recordingState = RecordingState::waitingToRecord;
}

// ---- frame by frame

void ViewController::processFrame(const ar::FramePtr& frame) {
    if (frame->tracking != tracking_) updateTrackingStatus(*frame);
    if (frame->location) frameSaver.handleLocationUpdate(*frame->location);
    if (sessionFrameIndex_ % 6 == 0) OrientationDetector::shared().handleCameraPose(frame->worldFromCamera);
    if (sessionFrameIndex_ % 2 == 0) {
        frameSaver.addVelocityPose(*frame);
        if (isRecording()) {
            if (frameSaver.shouldSaveFrame(*frame)) frameSaver.saveFrame(frame, frameSaver.currentFrameIndex++, clockBegan_ + frame->time);
            updateScanFullProgress();
        }
    }
    ++sessionFrameIndex_;
}

void ViewController::updateScanFullProgress() {
    auto engine = renderer.ovFusion();
    scanFullProgress = engine ? engine->voxelFillRatio() / (AppUI::isPhone() ? 0.42f : 0.975f) : 0;
    if (scanFullProgress >= 0.5f && scanFullProgressHidden) {
        scanFullProgressHidden = false;
        char text[60];
        std::snprintf(text, sizeof text, "Scan %.0f%% full", double(scanFullProgress) * 100);
        view_.showToast(text, 1.5);
        view_.controlsChanged();
    } else if (scanFullProgress >= 0.975f) {
        toggleRecording(true);
        later(0.15, [this] { view_.showToast("Max Scan Size", 0.6); });
    }
}

void ViewController::updateTrackingStatus(const ar::Frame& frame) {
    tracking_ = frame.tracking;
    const bool normal = tracking_ == ar::Tracking::Normal;
    status = normal ? defaultStatus : tracking_ == ar::Tracking::Relocalizing ? "Relocalizing" : tracking_ == ar::Tracking::Limited ? "Tracking limited" : "Bad Tracking";
    if (normal && mergeWithScan_) {
        view_.showToast("Scan Synced", 0.6);
        if (auto mesh = renderer.mergeMesh()) mesh->isHidden = false;
        if (auto cloud = renderer.mergeCloud()) cloud->isHidden = false;
    }
    if (!isRecording()) recordButtonBusy = !normal;
    view_.controlsChanged();
}

void ViewController::drawInMTKView() {
    const bool everyTime = mode_ == ScanMode::LowRes || mode_ == ScanMode::PointCloud;
    if (everyTime || renderFrameIndex_ % 2 == 0) renderer.update(session->currentFrame());
    ++renderFrameIndex_;
}

}
