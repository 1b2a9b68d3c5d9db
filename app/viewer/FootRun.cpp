// The viewer's run that finds a right foot and measures it.
#include "app/viewer/MeshViewController.h"

#include "app/refine/RightFoot.h"
#include "app/shell/Background.h"
#include "app/shell/Events.h"
#include "platform/queues/MainQueue.h"

#include <Eigen/LU>

using namespace view3d;

namespace {
/// The bent template as points in its own axes, so that the light runs from heel to toes however the foot stands.
GeometryPtr geometryOf(const RightFoot& foot) {
    const Eigen::Matrix4f templateFromWorld = foot.worldFromTemplate.inverse();
    GeometryData data;
    data.primitive = Primitive::Points;
    for (size_t i = 0; i < foot.points.size(); ++i) {
        // The homogeneous 1 lets the inverse undo the translation as well as the turn; nodeOf()
        // puts both back through the node's transform.
        const Eigen::Vector3f point = (templateFromWorld * foot.points[i].cast<float>().homogeneous()).head<3>();
        data.positions.insert(data.positions.end(), point.data(), point.data() + 3);
    }
    return std::make_shared<const Geometry>(std::move(data));
}

NodePtr nodeOf(const RightFoot& foot) {
    auto node = std::make_shared<Node>("foot");
    node->setGeometry(geometryOf(foot));
    node->setTransform(foot.worldFromTemplate);
    Material light;
    light.color = {0.19f, 0.69f, 0.78f};
    light.shader = Shader::Bands;
    light.lit = false;
    light.translucent = true;
    light.parameters.x() = 0.2f;   // where nothing moves, a moment that shows the foot
    node->setMaterial(light);
    node->setAlwaysOnTop(true);
    // About 1.7 seconds. The action below drives the parameter from 0 up to this value and starts
    // over; with motion at 0 it isn't run and the parameter keeps its 0.2.
    constexpr double period = 2 * M_PI / 3.7;   // seconds between two bands
    if (Shell::get().motion() > 0)
        node->run(view3d::Action::forever(view3d::Action::animate(period, [](Node& n, float fraction) {
            n.changeMaterial([&](Material& m) { m.parameters.x() = fraction * float(period); });
        })));
    return node;
}
}

void MeshViewController::findRightFoot() {
    if (!modelNode_) return;
    logEvent("find_right_foot");
    std::error_code ignored;
    // A folder that already exists is no error, and other failures are passed over here too. Just
    // the last level is created, so the scan's own folder must be there.
    std::filesystem::create_directory(currentScan_->url / "keypoints", ignored);
    modelNode_->setOpacity(0.5f);
    // The leading :: picks the free function that does the work, not this method, on a copy of the
    // scan.
    runWithHud("Finding Right Foot", [scan = *currentScan_](const Job& job) { return ::findRightFoot(scan, job); },
               [viewer = QPointer<MeshViewController>(this)](const Result<RightFoot>& foot) {
                   if (!foot && foot.reason() == "Cancelled") Shell::get().showBanner("Cancelled. The scan is as it was.");
                   else if (!foot) Shell::get().alert("Alert", QString::fromStdString(foot.reason()));
                   // The viewer can be closed during the run. If no foot was found, one from an
                   // earlier run stays, and with it the dimmed model.
                   if (!viewer) return;
                   if (foot) viewer->showFoot(*foot);
                   else if (!viewer->footNode_) viewer->modelNode_->setOpacity(1);
               });
}

void MeshViewController::showFoot(RightFoot foot) {
    // Has to happen before the node is built and before toes() and heel() are read, so that foot
    // and measurement land on the model as it is shown.
    foot.applyTransform(shownFromCaptured());
    removeFoot();
    footNode_ = nodeOf(foot);
    // Comes after removeFoot(), which sets the opacity back to 1 or 0.2 when it takes an earlier
    // foot away.
    modelNode_->setOpacity(0.5f);
    footNode_->setOpacity(0);
    sceneView.scene->root->addChild(footNode_);
    animate(0.75 * Shell::get().motion(), [&] { footNode_->setOpacity(1); });
    // The measurement appears while the foot still fades in, at 0.5 of 0.75 seconds with motion at
    // 1. eval() stores plain vectors, since the foot is gone when the timer fires. Comparing the
    // nodes drops the call if the foot was hidden or replaced meanwhile.
    MainQueue::shared().after(0.5 * Shell::get().motion(), [viewer = QPointer(this), node = footNode_, start = foot.toes().cast<float>().eval(), end = foot.heel().cast<float>().eval()] {
        if (viewer && viewer->footNode_ == node) viewer->showMeasureTool(start, end);
    });
}

/// The measurement stays: it is the user's now.
void MeshViewController::removeFoot() {
    if (!footNode_) return;
    footNode_->removeFromParent();
    footNode_.reset();
    // A floor plan that is still drawn needs the model faint, as removeFloorPlan() minds the foot
    // in turn.
    modelNode_->setOpacity(floorPlanNode_ ? 0.2f : 1);
}

void MeshViewController::hideFoot() {
    removeFoot();
    removeFootsMeasure();
    Q_EMIT sceneChanged();
    Q_EMIT changed();
}

void MeshViewController::removeFootsMeasure() {
    // currentMeasure_ is a copy, so its twin in the list is found by exactly equal ends. An entry
    // whose ends have changed since no longer matches and stays.
    if (currentMeasure_) std::erase_if(measures_, [&](const LineSegmentMeasurement& one) { return one.start == currentMeasure_->start && one.end == currentMeasure_->end; });
    currentMeasure_.reset();
}

void MeshViewController::showMeasureTool(const Eigen::Vector3f& start, const Eigen::Vector3f& end) {
    // Takes away the previous foot's measurement first, so that repeated runs don't pile them up.
    removeFootsMeasure();
    currentMeasure_ = {.start = start, .end = end, .inMillimetres = true};
    measures_.push_back(*currentMeasure_);
    Q_EMIT sceneChanged();
    Q_EMIT changed();
}
