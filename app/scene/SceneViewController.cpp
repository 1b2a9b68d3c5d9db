/*
 * Drives the screen on which a project's scans stand in one 3D scene. The composition holds the
 * items, their placements and the selection; this class mirrors them in nodes, a drag gizmo and
 * the rows of the side panel. The composition calls back here when an item moves or changes, a
 * task is to run or something fails. Selection changes end in selectionChanged() and moves go
 * through moveSelection(), which keeps nodes and gizmo in step. Camera pose and opacities take
 * another way: a timer gathers the changes, then storeView() writes them to disk in the
 * background.
 */
#include "app/scene/SceneViewController.h"

#include "app/shell/Shell.h"
#include "app/shell/Text.h"
#include "platform/scene/CameraControls.h"
#include "platform/scene/DefaultCameraController.h"

#include <QColor>

#include <algorithm>

using namespace view3d;
using Eigen::Matrix4f;
using Eigen::Vector3f;

static QColor shown(SceneItem::Color color) {
    switch (color) {
        case SceneItem::Color::green: return "#34C759";
        case SceneItem::Color::blue: return "#007AFF";
        case SceneItem::Color::pink: return "#FF2D55";
        case SceneItem::Color::teal: return "#30B0C7";
        case SceneItem::Color::red: return "#FF3B30";
        case SceneItem::Color::gray: return "#8E8E93";
        case SceneItem::Color::orange: return "#FF9500";
    }
    return {};
}

SceneViewController::SceneViewController(const std::shared_ptr<Project>& project) : composition_(std::make_shared<Composition>(project)) {
    sceneView.setCameraController(std::make_shared<DefaultCameraController>());
    sceneView.setupOutlineTechnique();
    dragGizmo_ = std::make_shared<DragGizmoNode>(sceneView);
    dragGizmo_->nodeToDrag = this;
    dragGizmo_->setHidden(true);
    sceneView.scene->root->addChild(dragGizmo_);
    connect(&Shell::get(), &Shell::styleChanged, this, &SceneViewController::updateCloudColors);
    connect(&Shell::get(), &Shell::dialogChanged, this, [this] { if (contextMenu_ && Shell::get().dialog() != contextMenu_) endSpotlight(); });
    viewTimer_.setSingleShot(true);
    connect(&viewTimer_, &QTimer::timeout, this, &SceneViewController::storeView);
    connect(&playTimer_, &QTimer::timeout, this, &SceneViewController::playStep);

    // An item with a live node must have an entry in shownFromCaptured_, since at() throws without
    // one. The callbacks are set before the first load() below, so that they are in place for
    // whatever loading sets off.
    composition_->moved = [this](const SceneItemPtr& item) {
        if (const NodePtr node = item->node.lock()) node->setTransform(item->sceneFromFile(shownFromCaptured_.at(item.get())));
        updateDragGizmo();
    };
    composition_->changed = [this](const SceneItemPtr& item) { load(item); };
    composition_->start = [this](SceneTask task) { run(std::move(task)); };
    composition_->failed = [](const std::string& message) { Shell::get().alert("Alert", text(message)); };

    const ProjectInfo& info = project->projectInfo;
    // A pose with a NaN or an infinite number is passed over, and framed_ then stays false. A
    // stored scale means the view was orthographic; the negative near plane keeps what lies up to
    // 10 units behind the camera in the picture.
    if (info.cameraPose && info.cameraPose->allFinite()) {
        Node& camera = *sceneView.pointOfView;
        camera.setTransform(*info.cameraPose);
        if (info.cameraScale) camera.changeCamera([&](Camera& c) { c.orthographic = true, c.orthographicScale = *info.cameraScale, c.near = -10; });
        framed_ = true;
    }
    if (const auto reference = composition_->referenceItem()) load(reference);   // first, as it takes longest
    for (const SceneItemPtr& item : currentScene()->allDescendants()) if (item != composition_->referenceItem()) load(item);
    composition_->finishWaitingAlignments();
    refreshRows();
    // Observed only now, so that putting the camera at the stored pose above doesn't itself start
    // the timer for storing it.
    cameraObserver_ = sceneView.observeCamera([this](const Node&, const OVSCNView&) { cameraChanged(); });
}

SceneViewController::~SceneViewController() {
    // Captures go on without this screen, as do tasks that can't be cancelled.
    for (const Task& task : tasks_) if (task.canBeCancelled && !task.isCapture) task.job.cancel();
    // The gizmo is shared and may outlive this screen, so it must not keep pointing here.
    dragGizmo_->nodeToDrag = nullptr;
    dragGizmo_->removeFromParent();
}

void SceneViewController::appear() { capture::CaptureContext::receiver = composition_; }

void SceneViewController::disappear() {
    // A running timer means a change that isn't stored yet. It is stored at once rather than when
    // the two seconds are over.
    if (viewTimer_.isActive()) viewTimer_.stop(), storeView();
    stopPlayback();
}

QString SceneViewController::title() const { return text(composition_->project->projectInfo.title.value_or("Project")); }

// Undoes one thing per call: playback first, then the selection, then the panel, which
// showSceneEditor() closes here because it toggles. False means that nothing was left to undo.
bool SceneViewController::back() {
    if (playTimer_.isActive()) stopPlayback();
    else if (!composition_->selection().empty()) clearSelection();
    else if (panelShown_) showSceneEditor();
    else return false;
    return true;
}

void SceneViewController::leave() {
    if (mayLeave()) Shell::get().pop();
}

// Doesn't wait for the answer: it returns false while the question is open, and the chosen button
// leaves later by itself.
bool SceneViewController::mayLeave() {
    if (discards_ || !composition_->hasUnsavedPlacements()) return true;
    // By the time this runs another screen may be on top, and that one must not be popped.
    auto leave = Shell::get().afterAnswer([this] { if (Shell::get().top() == this) Shell::get().pop(); });
    Shell::get().alert("Save Changes?", "Scans were moved. Their new places aren't saved.",
                       {{.text = "Cancel", .role = ::Action::Cancel},
                        {.text = "Discard Changes", .run = [=, this] { discards_ = true; leave(); }, .role = ::Action::Destructive},
                        {.text = "Save", .run = [=, this] {
                            // Leaving is handed over as what follows a successful save, so after a
                            // failed one the screen stays, with the moves still in it.
                            if (auto task = composition_->task(Composition::Action::saveAll)) run(*task, leave);
                            else Shell::get().alert("Alert", text(task.reason()));
                        }}});
    return false;
}

// --- selection ---

SceneItemPtr SceneViewController::itemOf(const Node* node) const {
    // The node must not be null, as that would match the first item without a live node. Nodes
    // that belong to no item, such as the gizmo, give null.
    for (const SceneItemPtr& item : currentScene()->allDescendants()) if (item->node.lock().get() == node) return item;
    return nullptr;
}

std::vector<NodePtr> SceneViewController::selectedNodes() const {
    std::vector<NodePtr> nodes;
    // Selected items without a live node are left out, so there can be fewer nodes than
    // selectionTitle() counts.
    for (const SceneItemPtr& item : composition_->selection()) if (NodePtr node = item->node.lock()) nodes.push_back(std::move(node));
    return nodes;
}

void SceneViewController::nodeTapped(const Gesture&, SCNTouchableDelegateNode& tapped) {
    if (const auto item = itemOf(&tapped)) select(item, !item->selected);
}

void SceneViewController::select(const SceneItemPtr& item, bool selected) {
    if (selected) composition_->select(item);
    else composition_->deselect(item);
    selectionChanged();
}

void SceneViewController::clearSelection() {
    composition_->clearSelection();
    selectionChanged();
}

void SceneViewController::selectionChanged() {
    // Sets the mask on every item rather than on those that changed, so that selecting,
    // deselecting and clearing can share this. The gizmo is placed before the camera call that
    // sizes it.
    for (const SceneItemPtr& item : currentScene()->allDescendants())
        if (const NodePtr node = item->node.lock()) node->setCategoryBitMaskRecursively(item->selected ? 2 : 1);   // 2 gets an outline
    updateDragGizmo();
    sceneView.cameraPositionDidChange();   // the gizmo takes its size
    refreshRows();
    Q_EMIT changed();
}

void SceneViewController::updateDragGizmo() {
    const bool any = !selectedNodes().empty();
    dragGizmo_->setHidden(!any);
    if (any) dragGizmo_->place(position());
}

Vector3f SceneViewController::position() const {
    Vector3f sum(0, 0, 0);
    const auto nodes = selectedNodes();
    // The middle of each one's own box stays where it is while the box turns.
    for (const NodePtr& node : nodes) sum += (node->worldTransform() * node->bounds().center().homogeneous()).head<3>();
    // The mean of the middles: (0, 0, 0) and (4, 0, 2) give (2, 0, 1). Without nodes it is the
    // origin, which avoids a division by zero.
    return nodes.empty() ? sum : Vector3f(sum / float(nodes.size()));
}

void SceneViewController::setPosition(const Vector3f& target) {
    // Moves by the difference, so the items keep their distances: with the middle at (1, 0, 0) and
    // a target of (3, 0, 0), each one shifts by 2 along x.
    moveSelection(Eigen::Affine3f(Eigen::Translation3f(target - position())));
}

void SceneViewController::rotateBy(const Eigen::Quaternionf& rotation, const Vector3f& aroundTarget) {
    // Read from the right: bring the target to the origin, turn, bring it back. A quarter turn
    // about +y around (1, 0, 0) takes (2, 0, 0) to (1, 0, 0), then (0, 0, -1), then (1, 0, -1). A
    // quaternion must have unit length to be a pure rotation.
    moveSelection(Eigen::Translation3f(aroundTarget) * rotation.normalized() * Eigen::Translation3f(-aroundTarget));
}

void SceneViewController::moveSelection(const Eigen::Affine3f& move) {
    discards_ = false;   // what was to be given up was another move
    for (const SceneItemPtr& item : composition_->selection()) {
        // position() doesn't count these either, so what moves is what the gizmo stands in the
        // middle of.
        if (item->node.expired()) continue;
        // Multiplied from the left, the move acts after the placement, thus along the scene's axes
        // and not the item's own. moved() then brings node and gizmo up to date.
        item->placement = move * item->placement;
        composition_->moved(item);
    }
}

// --- side panel ---

void SceneViewController::showSceneEditor() {
    panelShown_ = !panelShown_;
    Q_EMIT changed();
}

QString SceneViewController::selectionTitle() const {
    const auto count = composition_->selection().size();
    return count ? QString::number(count) + " Selected" : "Project";
}

// The item's address in hex, which holds only as long as the item lives. item() compares it with
// the items in the tree and never turns it back into a pointer, so an unknown id gives null.
static QString idOf(const SceneItemPtr& item) { return QString::number(quintptr(item.get()), 16); }

SceneItemPtr SceneViewController::item(const QString& id) const {
    if (idOf(currentScene()) == id) return currentScene();
    for (const SceneItemPtr& item : currentScene()->allDescendants()) if (idOf(item) == id) return item;
    return nullptr;
}

void SceneViewController::refreshRows() {
    const auto items = currentScene()->allDescendants();
    // One item without a name has the names of all worked out again, since distinctNames() needs
    // the scans together. Otherwise the kept names serve, and frequent refreshes stay cheap.
    if (std::any_of(items.begin(), items.end(), [&](const SceneItemPtr& item) { return !names_.contains(item.get()); })) {
        std::vector<std::shared_ptr<Scan>> scans;
        // Runs parallel to scans: theirs[i] is the item whose scan is scans[i], which is how the
        // names find their way back below.
        std::vector<const SceneItem*> theirs;
        for (const SceneItemPtr& item : items) {
            const auto scan = item->scanRef ? item->scanRef->scan() : nullptr;
            if (scan) scans.push_back(scan), theirs.push_back(item.get());
            else names_[item.get()] = text(item->displayName());
        }
        const auto names = distinctNames(scans);
        for (size_t i = 0; i < names.size(); ++i) names_[theirs[i]] = text(names[i]);
    }
    QList<SceneItemRow> rows;
    // The lambda gets itself as an argument to be able to recurse. A parent's row comes right
    // before those of its children: the root has depth 0, a group in it 1, a scan in that group 2.
    auto add = [&](auto& add, const SceneItemPtr& item, int depth) -> void {
        const NodePtr node = item->node.lock();
        const auto* cloud = dynamic_cast<SCNSimpleCloud*>(node.get());
        const auto name = names_.find(item.get());
        SceneItemRow row{.id = idOf(item), .name = name == names_.end() ? text(item->displayName()) : name->second, .icon = !node ? "folder" : cloud ? "dots-nine" : "cube", .color = shown(item->color), .depth = depth};
        row.shown = node != nullptr, row.cloud = cloud, row.selected = item->selected, row.selectable = item != composition_->referenceItem();
        if (node) row.hidden = node->isHidden(), row.opacity = item->opacity;
        // Modes after shinyGlow leave the row at -1. The comparison relies on the order of the
        // enumerators.
        if (cloud && cloud->vizMode <= SCNSimpleCloud::VisualMode::shinyGlow) row.mode = int(cloud->vizMode);
        rows << row;
        for (const SceneItemPtr& child : item->children) add(add, child, depth + 1);
    };
    add(add, currentScene(), 0);
    rows_.assign(rows);
    // exchange() stores the new value and returns the old one, so the signal goes out only when
    // the scene turns empty or stops being so.
    if (std::exchange(empty_, items.empty()) != items.empty()) Q_EMIT changed();
}

void SceneViewController::selectItem(const QString& id, bool selected) {
    if (const auto item = this->item(id)) select(item, selected);
}

void SceneViewController::setItemHidden(const QString& id, bool hidden) {
    if (const auto item = this->item(id))
        if (const NodePtr node = item->node.lock()) node->setHidden(hidden);
    refreshRows();
}

void SceneViewController::setItemOpacity(const QString& id, double opacity) {
    const auto item = this->item(id);
    if (!item) return;
    // Kept in the item even without a node, as storeView() reads it from there. A value of 1.7
    // becomes 1.
    item->opacity = std::clamp(opacity, 0., 1.);
    if (const NodePtr node = item->node.lock()) node->setOpacity(float(item->opacity));
    refreshRows();
    // Each call starts the two seconds anew, so dragging a slider leads to one save after the last
    // change.
    viewTimer_.start(2000);
}

void SceneViewController::setVisualMode(const QString& id, int mode) {
    const auto item = this->item(id);
    auto* cloud = item ? dynamic_cast<SCNSimpleCloud*>(item->node.lock().get()) : nullptr;
    if (!cloud) return;
    // Numbers outside 0 to 4, such as the -1 of a row without a mode, fall back to shiny.
    cloud->vizMode = mode >= 0 && mode <= 4 ? SCNSimpleCloud::VisualMode(mode) : SCNSimpleCloud::VisualMode::shiny;
    cloud->applyVisualMode();
    refreshRows();
}

// --- camera ---

std::shared_ptr<SCNSimpleCloud> SceneViewController::mainCloud() const {
    for (const SceneItemPtr& item : {composition_->referenceItem(), composition_->alignmentItem()})
        if (auto cloud = item ? std::dynamic_pointer_cast<SCNSimpleCloud>(item->node.lock()) : nullptr) return cloud;
    return nullptr;
}

Box SceneViewController::extent() const {
    Box box;
    for (const SceneItemPtr& item : currentScene()->allDescendants())
        if (const NodePtr node = item->node.lock()) box.add(node->worldBounds());
    return box;
}

void SceneViewController::frameAll(bool animated) {
    Box box = extent();
    Vector3f center = box.center();
    if (const auto cloud = mainCloud()) {
        box = cloud->worldBounds();
        center = (cloud->worldTransform() * cloud->cloud->cloudCentroid().homogeneous()).head<3>();
    }
    if (box.empty()) return;
    // With a radius of 4 the camera stands 6 above the center, and the scale is 4.5 times narrow.
    // The lower limit keeps a tiny cloud from pulling the camera into it.
    const float away = std::max(1.5f * box.radius(), 0.2f);
    Matrix4f pose = Matrix4f::Identity();   // straight down, with +x at the picture's top
    pose.col(0).head<3>() = Vector3f(0, 0, 1), pose.col(1).head<3>() = Vector3f(1, 0, 0), pose.col(2).head<3>() = Vector3f(0, 1, 0);
    pose.col(3).head<3>() = center + Vector3f(0, away, 0);
    Node& camera = *sceneView.pointOfView;
    // Above 1 only in a view higher than wide: 1000 by 2000 gives 2, which doubles the scale so
    // that the width still suffices.
    const float narrow = std::max(1.f, sceneView.size().y() / sceneView.size().x());
    camera.changeCamera([&](Camera& c) {
        c.orthographicScale = 0.75f * away * narrow;
        if (!animated) c.orthographic = true;
        // Must follow the line that may switch the projection. Perspective needs a near plane
        // above zero, while an animated move keeps the projection it finds.
        c.near = c.orthographic ? -10 : 0.001f;
    });
    if (animated) {
        camera.removeAllActions();
        camera.run(DefaultCameraController::makeCameraTransitionAction(camera.transform(), pose, false, 1));
    } else {
        camera.setTransform(pose);
    }
    sceneView.cameraController()->setFocalPoint(center);
    sceneView.cameraPositionDidChange();
}

const Node& SceneViewController::cameraTarget() const { return *sceneView.cameraController()->focalNode; }

void SceneViewController::cameraButtonTapped(int button) {
    touched_ = true;
    SceneScreen::cameraButtonTapped(button);
    // The button may have switched the projection, so the near plane is matched to it again.
    sceneView.pointOfView->changeCamera([](Camera& c) { c.near = c.orthographic ? -10 : 0.001f; });
}

void SceneViewController::cameraChanged() {
    // Until the camera has been framed, its pose isn't worth storing. Changes at 0 and 1.5 seconds
    // lead to one save, at 3.5.
    if (framed_) viewTimer_.start(2000);
}

void SceneViewController::storeView() {
    const Matrix4f pose = sceneView.pointOfView->worldTransform();
    if (!framed_ || !pose.allFinite() || !currentScene()) return;
    std::vector<std::pair<ScanReference, double>> opacities;
    // Gathered here as copies, because the background work must not touch the items. Neither
    // function below captures the screen, which may be gone before they run.
    for (const SceneItemPtr& item : currentScene()->allDescendants()) if (item->scanRef) opacities.emplace_back(*item->scanRef, item->opacity);
    const Camera lens = *sceneView.pointOfView->camera();
    // The screen's own project belongs to this thread.
    inBackground(&Shell::get(), [=, folder = composition_->project->url]() -> Result<void> {
        // Read afresh from disk, so that just the view is changed in what was last saved.
        // Placements moved here but not saved stay out of it.
        const auto project = Project::init(folder);
        if (!project) return project.failure();
        (*project)->loadScene();
        ProjectInfo& info = (*project)->projectInfo;
        info.cameraPose = pose;
        // No scale stands for perspective, and the constructor then leaves the projection alone.
        info.cameraScale = lens.orthographic ? std::optional(lens.orthographicScale) : std::nullopt;
        // A scan that has meanwhile left the project is skipped.
        for (const auto& [scan, opacity] : opacities) if (auto item = info.scene->item(scan)) item->opacity = opacity;
        return (*project)->save();
    }, [folder = composition_->project->url](const Result<void>& saved) {
        std::error_code error;
        // A project whose folder is gone has no view to keep, so that failure isn't reported.
        if (!saved && std::filesystem::exists(folder, error)) Shell::get().showBanner("The view isn't saved: " + text(saved.reason()));
    });
}

void SceneViewController::gesture(const Gesture& gesture) {
    touched_ = true;
    // Only the start of a one-finger press opens the menu; its later phases go on to SceneScreen.
    // A right click arrives as a tap with two fingers.
    const bool held = gesture.kind == Gesture::Press && gesture.phase == Gesture::Began && gesture.fingers == 1;
    const bool rightClick = gesture.kind == Gesture::Tap && gesture.phase == Gesture::Began && gesture.fingers == 2;
    if (held || rightClick) showContextMenu(gesture.at);
    else SceneScreen::gesture(gesture);
}
