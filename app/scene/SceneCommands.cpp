#include "app/scene/SceneViewController.h"
#include "app/shell/Shell.h"
#include "app/shell/Text.h"

#include <algorithm>

using namespace view3d;

// --- menus ---

static const char* icon(Composition::Action action) {
    using enum Composition::Action;
    switch (action) {
        case captureUnaligned: return "plus";
        case alignSelected: case alignToReference: case alignInitial: return "intersect";
        case playScans: return "play";
        case captureInitial: return "plus-circle";
        case extend: return "aperture";
        case extendBySavedMap: return "camera";
        case saveAlignScan: case saveAll: return "floppy-disk";
        case burn: return "fire";
        case deleteCloud: return "minus";
    }
    return "";
}

void SceneViewController::showActions(QPointF anchor) {
    work("actions", composition_->actions(), [=, this](const std::vector<Composition::Entry>& entries) {
        if (Shell::get().top() != this || Shell::get().dialog()) return;
        QList<::Action> menu;
        for (const Composition::Entry& entry : entries)
            menu << ::Action{.text = entry.title, .run = [this, action = entry.action] { perform(action); }, .icon = icon(entry.action)};
        Shell::get().menu(anchor, menu, "Actions");
    });
}

void SceneViewController::perform(Composition::Action action) {
    using enum Composition::Action;
    if (action == playScans) return prepareScanPlayback();
    if (action == captureUnaligned || action == captureInitial || action == extend || action == extendBySavedMap) {
        if (auto ready = composition_->prepareCapture(action); !ready) return Shell::get().alert("Alert", text(ready.reason()));
        const QString project = title();
        Shell::get().dismiss(layer());   // the library comes back with the scan
        return Shell::get().showBanner("The next recording goes into \"" + project + "\"");
    }
    auto task = composition_->task(action);
    if (!task) return Shell::get().alert("Alert", text(task.reason()));
    if (action == burn) clearSelection();   // nobody moves it meanwhile
    run(std::move(*task), [action] {
        if (action == saveAll || action == saveAlignScan) Shell::get().showBanner("Saved");
        if (action == alignSelected || action == alignToReference) Shell::get().showBanner("Aligned. \"Save All Positions\" keeps it.");
    });
}

void SceneViewController::showContextMenu(const Eigen::Vector2f& point) {
    const auto hit = sceneView.hitTestTouchable(TouchInteraction::tap, point);
    const auto item = hit ? itemOf(dynamic_cast<Node*>(hit->first)) : nullptr;
    const NodePtr node = item ? item->node.lock() : nullptr;
    if (!node) return;
    Shell::get().menu({point.x(), point.y()}, {
        {.text = "Add to Selection", .run = [=, this] { select(item, true); }, .icon = "selection-plus"},
        {.text = "Remove from Selection", .run = [=, this] { select(item, false); }, .icon = "selection-slash"},
        {.text = "Select Only", .run = [=, this] { composition_->clearSelection(); select(item, true); }, .icon = "selection"},
        {.text = "Hide", .run = [=, this] { node->setHidden(true); refreshRows(); }, .icon = "eye-slash"},
    });
    contextMenu_ = Shell::get().dialog();
    spotlight(node);
}

/// The others fade while the menu is open.
void SceneViewController::spotlight(const NodePtr& node) {
    for (const SceneItemPtr& item : currentScene()->allDescendants()) {
        const NodePtr other = item->node.lock();
        if (!other || other == node) continue;
        spotlightState_[other] = other->opacity();
        other->run(view3d::Action::sequence({view3d::Action::wait(0.25), view3d::Action::fadeTo(0, 0.35)}));
    }
}

void SceneViewController::endSpotlight() {
    contextMenu_ = nullptr;
    for (const auto& [node, opacity] : spotlightState_) {
        node->removeAllActions();
        node->setOpacity(opacity);
    }
    spotlightState_.clear();
}

// --- tasks ---

void SceneViewController::run(SceneTask task, std::function<void()> done) {
    for (const Task& other : tasks_)
        if (!task.isCapture && !other.isCapture) return Shell::get().showBanner("“" + other.title + "” isn't finished yet");
    const int number = ++tasksMade_;
    const Job job([guard = QPointer(this), number](float fraction) {
        QMetaObject::invokeMethod(qApp, [=] { if (guard) guard->showProgress(number, fraction); }, Qt::QueuedConnection);
    });
    if (task.canBeCancelled) connect(qApp, &QCoreApplication::aboutToQuit, &Shell::get(), [job] { job.cancel(); });
    tasks_ << Task{number, text(task.title), task.canBeCancelled, task.isCapture, job};
    Q_EMIT tasksChanged();
    workBegins();
    inBackground(this, [work = task.run, job] { return work(job); }, [this, number, task, done = std::move(done)](const Result<void>& result) {
        tasks_.removeIf([=](const Task& one) { return one.number == number; });
        Q_EMIT tasksChanged();
        if (result && task.finish) task.finish();
        if (result && done) done();
        if (!result && !result.cancelled()) Shell::get().alert("Alert", text(result.reason()));
        workEnds();
    });
}

QVariantList SceneViewController::tasks() const {
    QVariantList list;
    const auto add = [&](const QString& title, double progress, int number, bool cancellable) {
        list << QVariantMap{{"title", title}, {"progress", progress}, {"number", number}, {"cancellable", cancellable}};
    };
    if (loads_ > loaded_) add("Loading", loads_ > 1 ? double(loaded_) / loads_ : -1, 0, false);
    if (!played_.empty()) add("Playing Scans", double(playedSteps_) / (52. * double(played_.size())), -1, true);
    for (const Task& task : tasks_) add(task.title, task.progress, task.number, task.canBeCancelled);
    return list;
}

void SceneViewController::showProgress(int number, float fraction) {
    for (Task& task : tasks_) if (task.number == number) task.progress = fraction;
    Q_EMIT tasksChanged();
}

void SceneViewController::cancelTask(int number) {
    if (number < 0) return stopPlayback();
    for (Task& task : tasks_) {
        if (task.number != number || !task.canBeCancelled) continue;
        task.job.cancel();
        task.title = "Stopping…";
    }
    Q_EMIT tasksChanged();
}

// --- playing ---

void SceneViewController::prepareScanPlayback() {
    stopPlayback();
    for (const SceneItemPtr& item : composition_->scansToPlay())
        if (const NodePtr node = item->node.lock(); node && item != composition_->referenceItem() && item != composition_->alignmentItem())
            played_.emplace_back(node, node->isHidden());
    if (played_.empty()) return;
    playedSteps_ = 0;
    playTimer_.start(150);
    playStep();
}

/// Forward and back again, 26 times.
void SceneViewController::playStep() {
    const int count = int(played_.size()), step = playedSteps_++;
    if (step >= 52 * count) return stopPlayback();
    const int at = step % (2 * count), shown = at < count ? at : 2 * count - 1 - at;
    for (int i = 0; i < count; ++i) played_[size_t(i)].first->setHidden(i != shown);
    Q_EMIT tasksChanged();
}

void SceneViewController::stopPlayback() {
    if (played_.empty()) return;
    playTimer_.stop();
    for (const auto& [node, hidden] : played_) node->setHidden(hidden);
    played_.clear();
    refreshRows();
    Q_EMIT tasksChanged();
}
