#include "app/scene/SceneViewController.h"
#include "app/shell/Shell.h"
#include "app/shell/Text.h"
#include "platform/scene/DefaultCameraController.h"
#include "platform/scene/ModelFile.h"

namespace fs = std::filesystem;
using namespace view3d;

static constexpr int largestPicture = 4096;   // pixels along a side

/// What stands for a scan, read off the main thread.
struct SceneViewController::Model {
    QString title, problem;
    ModelFile mesh;                            ///< or
    std::shared_ptr<SCNSimpleCloud> cloud;
    ScanInfo record;                           ///< tells where its coordinates lie
    Eigen::Matrix4f shownFromCaptured = Eigen::Matrix4f::Identity();
    Picture picture = {};                      ///< of the mesh, if it has one
    bool empty() const { return !mesh.geometry && !cloud; }
};

// --- what is on its way ---

void SceneViewController::loadBegins() {
    if (loads_ == loaded_) loads_ = loaded_ = 0;
    ++loads_;
    workBegins();
    Q_EMIT tasksChanged();
}

void SceneViewController::loadEnds() {
    if (++loaded_ == loads_) sharePictures();
    placeCamera();
    selectionChanged();
    workEnds();
    Q_EMIT tasksChanged();
}

/// A view that wasn't stored shows what is there so far, until all is there or the user takes the camera.
void SceneViewController::placeCamera() {
    const Box box = extent();
    if (box.empty()) return;
    if (!touched_ && framed_) sceneView.cameraController()->setFocalPoint(box.center());
    else if (!touched_) frameAll(false);
    framed_ = framed_ || loads_ == loaded_;
}

void SceneViewController::show(const SceneItemPtr& item, const NodePtr& node, const ScanInfo& record, const Eigen::Matrix4f& shownFromCaptured) {
    if (const NodePtr old = item->node.lock()) {
        node->setHidden(old->isHidden());
        old->removeFromParent();
    }
    item->node = node;
    item->readFiles(record);
    shownFromCaptured_[item.get()] = shownFromCaptured;
    node->setTransform(item->sceneFromFile(shownFromCaptured));
    node->setOpacity(float(item->opacity));
    sceneView.scene->root->addChild(node);
}

// --- scans ---

void SceneViewController::load(const SceneItemPtr& item) {
    names_.erase(item.get());
    if (!item->scanRef) return;
    if (item == composition_->referenceItem()) loadCloud(item, true);
    else if (item == composition_->alignmentItem()) loadCloud(item, false);
    else loadScan(item);
}

/// The picture of a quick texture is made of single faces, whose edges show when it is reduced to less than half.
static int leastSide(const Geometry& mesh, const fs::path& picture) {
    const auto size = readImageSize(picture);
    if (!size || mesh.numVertices() != 3 * mesh.numElements()) return 0;
    return std::min((std::max(size->width, size->height) + 1) / 2, largestPicture);
}

int SceneViewController::pictureSide() const {
    constexpr size_t side = largestPicture, budget = 4 * side * side;   // pixels
    size_t scans = 0, reduce = 1;
    for (const SceneItemPtr& item : currentScene()->allDescendants())
        scans += item->scanRef && item != composition_->referenceItem() && item != composition_->alignmentItem();
    while (reduce < 8 && scans * (side / reduce) * (side / reduce) > budget) reduce *= 2;
    return int(side / reduce);
}

/// The pictures of those that were there before make room for scans that came later.
void SceneViewController::sharePictures() {
    const int shared = pictureSide();
    for (const SceneItemPtr& item : currentScene()->allDescendants()) {
        const auto shown = pictures_.find(item.get());
        if (shown == pictures_.end()) continue;
        const int side = std::max(shared, shown->second.least);
        if (std::exchange(shown->second.side, side) == side) continue;
        workBegins();
        inBackground(this, [picture = shown->second] {
            std::error_code error;   // a newer picture fits another mesh
            return fs::last_write_time(picture.file, error) == picture.written ? readTexture(picture.file, picture.side) : Failure{};
        }, [this, item, load = newestLoad_[item.get()]](const Result<TexturePtr>& texture) {
            const NodePtr node = item->node.lock();
            if (texture && node && load == newestLoad_[item.get()]) node->changeMaterial([&](Material& m) { m.texture = *texture; });
            workEnds();
        });
    }
}

/// The scan's model, else the next best that can be shown.
SceneViewController::Model SceneViewController::read(const ScanReference& reference, int pictureSide) {
    Model model;
    const auto scan = reference.scan();
    if (!scan) return model;
    model.record = scan->scanInfo.value_or(ScanInfo());
    model.title = text(scan->shownName());
    const fs::path best = scan->meshURL().value_or(fs::path());
    for (const fs::path& file : {best, scan->url / "export_refined.obj", scan->url / "export.obj", scan->url / "points.ply"}) {
        std::error_code error;
        if (!fs::exists(file, error)) continue;
        if (file.extension() == ".ply") {
            auto cloud = std::make_shared<SCNSimpleCloud>(file, false, false);
            if (!cloud->cloud->numPoints()) continue;
            model.cloud = std::move(cloud);
            return model;
        }
        const fs::path picture = file == best ? scan->textureURL() : fs::path();
        model.picture = {picture, fs::last_write_time(picture, error), pictureSide};
        auto mesh = readModel(file, picture, pictureSide);
        if (mesh) {
            if (!picture.empty()) model.picture.least = leastSide(*mesh->geometry, picture);
            model.mesh = std::move(*mesh);
            if (file == best) model.shownFromCaptured = scan->shownFromCaptured();
            return model;
        }
        if (model.problem.isEmpty()) model.problem = text(mesh.reason());
    }
    return model;
}

void SceneViewController::readInTurn(std::function<void()> read) {
    if (readsFirst_ && !hasReadFirst_) return waitingReads_.push_back(std::move(read));
    readsFirst_ = true;
    read();
}

void SceneViewController::scanWasRead() {
    hasReadFirst_ = true;
    for (const auto& read : std::exchange(waitingReads_, {})) read();
}

void SceneViewController::loadScan(const SceneItemPtr& item) {
    loadBegins();
    auto show = [this, item, load = ++newestLoad_[item.get()]](Model model) {
        scanWasRead();
        if (load != newestLoad_[item.get()]) return loadEnds();   // the files have changed since
        if (!model.problem.isEmpty()) Shell::get().showBanner("“" + model.title + "”: " + model.problem);
        if (!model.empty()) {
            auto node = model.cloud ? std::static_pointer_cast<SCNTouchableDelegateNode>(model.cloud) : std::make_shared<SCNTouchableDelegateNode>();
            node->setName("model_" + model.title.toStdString());   // double taps focus on such nodes
            node->touchDelegate = delegate();
            node->allowedInteractions = SCNTouchableDelegateNode::Interactions::taps;
            node->setUserInteractionEnabled(true);
            if (!model.cloud) {
                node->setGeometry(model.mesh.geometry);
                node->changeMaterial([&](Material& m) { m.texture = model.mesh.texture, m.lit = !model.mesh.colored(), m.doubleSided = false; });
            }
            this->show(item, node, model.record, model.shownFromCaptured);
            if (pictures_.erase(item.get()); model.mesh.texture && !model.picture.file.empty()) pictures_[item.get()] = model.picture;
            // Taps need it a moment later.
            inBackground(this, [geometry = node->geometry()] { return geometry->prepareHits(), 0; }, [](int) {});
        }
        loadEnds();
    };
    readInTurn([this, reference = *item->scanRef, show = std::move(show)] {
        inBackground(this, [reference, side = pictureSide()] { return read(reference, side); }, show);
    });
}

// --- the clouds that tie the project together ---

void SceneViewController::loadCloud(const SceneItemPtr& item, bool isReference) {
    const auto folder = item->scanRef->folder();
    std::error_code error;
    if (!folder || !fs::exists(*folder / "points.ply", error)) return;
    loadBegins();
    inBackground(this, [folder = *folder] {
        auto cloud = std::make_shared<SCNSimpleCloud>(folder / "points.ply", false, false);
        cloud->geometry()->prepareHits();
        const auto scan = Scan::init(folder);
        return std::pair(cloud, scan ? scan->scanInfo.value_or(ScanInfo()) : ScanInfo());
    }, [this, item, isReference, load = ++newestLoad_[item.get()]](const std::pair<std::shared_ptr<SCNSimpleCloud>, ScanInfo>& read) {
        const auto& [cloud, record] = read;
        if (load != newestLoad_[item.get()]) return loadEnds();
        composition_->setCloud(item, cloud->cloud);
        cloud->setUserInteractionEnabled(true);
        if (isReference) {
            cloud->setName("reference_model");
            cloud->allowedInteractions = SCNTouchableDelegateNode::Interactions::doubleTapOnly;
            item->color = SceneItem::Color::green;
        } else {
            cloud->setName("model_initial");
            cloud->allowedInteractions = SCNTouchableDelegateNode::Interactions::taps;
            cloud->touchDelegate = delegate();
            cloud->setRenderingOrderRecursively(1);
            cloud->vizMode = SCNSimpleCloud::VisualMode::shiny;
            cloud->setColorOverride({1, 0.5f, 0.2f});
            cloud->applyVisualMode();
            item->color = SceneItem::Color::orange;
        }
        show(item, cloud, record, Eigen::Matrix4f::Identity());
        updateCloudColors();
        loadEnds();
    });
}

void SceneViewController::updateCloudColors() {
    const SceneItemPtr item = composition_->referenceItem();
    const auto cloud = item ? std::dynamic_pointer_cast<SCNSimpleCloud>(item->node.lock()) : nullptr;
    if (!cloud) return;
    constexpr double inLight = 0.16, inDark = 0.1;
    const bool dark = Shell::get().dark();
    cloud->setColorOverride(dark ? Color{0, 1, 0.3f} : Color{1, 0.5f, 0.97f});
    cloud->vizMode = dark ? SCNSimpleCloud::VisualMode::shinyGlow : SCNSimpleCloud::VisualMode::darkGlow;
    cloud->applyVisualMode();
    // An opacity that the user chose stays.
    if (item->opacity == 1 || item->opacity == inLight || item->opacity == inDark) item->opacity = dark ? inDark : inLight;
    cloud->setOpacity(float(item->opacity));
    refreshRows();
}
