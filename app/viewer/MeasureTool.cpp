/*
 * Turns pairs of taps on the model into measurements, which it adds to a list owned by the caller.
 * The last entry doubles as the tool's state: while it has no end point, the next tap completes
 * it, otherwise a tap starts a new one. Each change to the list is reported through changed_.
 */
#include "app/viewer/MeasureTool.h"

#include "app/shell/Events.h"
#include "app/storage/AppSettings.h"
#include "app/storage/UnitsUtils.h"

#include <algorithm>
#include <cstdio>

static const QString firstPointText = "Tap the object to add a point";

std::string LineSegmentMeasurement::lengthText() const {
    if (!inMillimetres || length() >= 1) return UnitsUtils::formatLength(length());
    const bool metric = AppSettings::isMetric.get();
    char text[32];
    // Lengths are in metres, so 0.274 reads "27.4 cm" or "10.8 in". This branch is for lengths
    // below one metre; longer ones take the common format.
    std::snprintf(text, sizeof text, metric ? "%.1f cm" : "%.1f in", double(length()) * (metric ? 100 : 39.3701));
    return text;
}

MeasureTool::MeasureTool(std::vector<LineSegmentMeasurement>& measures, std::function<void()> changed)
    : measures_(measures), changed_(std::move(changed)) {}

void MeasureTool::start(OVSCNView& view) {
    sceneView_ = &view;
    toolbar_ = std::make_unique<ToolBottomBar>(std::vector<ToolbarItem>{
        {.title = "Clear All", .callback = [this] { clearAll(); }, .color = ToolbarItem::Red},
        {.kind = ToolbarItem::InfoLabel, .title = firstPointText},
        {.title = "Done", .callback = [this] { finish(); }}});
    QJSEngine::setObjectOwnership(toolbar_.get(), QJSEngine::CppOwnership);
    toolbar_->show();
}

bool MeasureTool::gesture(const view3d::Gesture& gesture) {
    if (gesture.kind != view3d::Gesture::Tap || gesture.fingers != 1) return false;
    // Reacting to one phase makes a tap count once.
    if (gesture.phase == view3d::Gesture::Began) sceneTapped(gesture.at);
    return true;  // the second tap of a double tap would otherwise move the camera away
}

void MeasureTool::sceneTapped(const Eigen::Vector2f& point) {
    if (!sceneView_) return;
    auto hits = sceneView_->hitTest(point);
    // Other nodes in the scene, such as guides or lines, must not catch the point.
    auto hit = std::find_if(hits.begin(), hits.end(), [](const view3d::Hit& one) { return one.node->name() == "model"; });
    if (hit == hits.end()) return;
    if (unfinished()) {
        measures_.back().end = hit->worldPoint;
        toolbar_->setInfo("Length: " + QString::fromStdString(measures_.back().lengthText()));
    } else {
        logEvent("measure_mesh");
        // The empty end is what makes unfinished() true for the next tap.
        measures_.push_back({hit->worldPoint, {}});
        toolbar_->setInfo("Tap again to complete");
    }
    changed_();
}

void MeasureTool::clearAll() {
    measures_.clear();
    toolbar_->setInfo(firstPointText);
    changed_();
}

void MeasureTool::back() {
    // Complete measurements are not taken back one by one; without an open point, going back
    // closes the tool.
    if (!unfinished()) return finish();
    measures_.pop_back();
    toolbar_->setInfo(firstPointText);
    changed_();
}

void MeasureTool::finish() {
    // The list outlives the tool, so a lone point would stay behind in it.
    if (unfinished()) measures_.pop_back();
    toolbar_->hide();
    changed_();
    if (delegate) delegate->toolClosed(*this);
}
