// Finds a right foot in the photos, shows the template that was bent onto it and measures it from heel to toes.
#include "app/viewer/actions/Action.h"

#include "app/refine/RightFoot.h"
#include "app/shell/Background.h"
#include "app/shell/Events.h"
#include "app/shell/Text.h"
#include "platform/queues/MainQueue.h"

#include <Eigen/LU>

using namespace view3d;

namespace {
/// The bent template as points in its own axes, so that the light runs from heel to toes however the foot stands.
GeometryPtr geometryOf(const RightFoot& foot) {
    // The points stand where the foot stood. They are taken back into the template's axes here,
    // and nodeOf gives the node the opposite transform, so on screen they end where they began.
    const Eigen::Matrix4f templateFromWorld = foot.worldFromTemplate.inverse();
    GeometryData data;
    data.primitive = Primitive::Points;
    for (size_t i = 0; i < foot.points.size(); ++i) {
        // homogeneous() appends a 1, without which the matrix would turn the point but not shift
        // it.
        const Eigen::Vector3f point = (templateFromWorld * foot.points[i].cast<float>().homogeneous()).head<3>();
        // Positions are a flat row of floats, three for a point: 2 points make 6 entries.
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
    // The foot lies on or just under the surface of the model, which would otherwise cover parts
    // of it.
    node->setAlwaysOnTop(true);
    // About 1.7 seconds.
    constexpr double period = 2 * M_PI / 3.7;   // seconds between two bands
    // With motion turned off the animation is never started, and the parameter keeps the fixed 0.2
    // from above.
    if (Shell::get().motion() > 0)
        node->run(view3d::Action::forever(view3d::Action::animate(period, [](Node& n, float fraction) {
            // The fraction becomes seconds within one period: 0.5 gives about 0.85. As the period
            // is the time from one band to the next, the jump back to 0 at its end doesn't show.
            n.changeMaterial([&](Material& m) { m.parameters.x() = fraction * float(period); });
        })));
    return node;
}

/// Measurements of feet are told by their unit.
void removeMeasurement(Viewer& viewer) {
    // The unit is the only mark, so each measurement in millimetres goes, and those the user made
    // in another unit stay.
    std::erase_if(viewer.measures(), [](const LineSegmentMeasurement& one) { return one.inMillimetres; });
}

void showFoot(Viewer& viewer, RightFoot foot) {
    // The node has to be made before the foot is transformed. The overlay takes it in captured
    // axes, while the measurement below needs heel and toes in the shown ones; made afterwards,
    // the node would be moved twice.
    const NodePtr node = nodeOf(foot);
    foot.applyTransform(viewer.shownFromCaptured());
    // Starts unseen, so that the animation below can fade it in.
    node->setOpacity(0);
    viewer.showOverlay("foot", {.node = node, .modelOpacity = 0.5f});
    animate(0.75 * Shell::get().motion(), [&] { node->setOpacity(1); });
    // The measurement comes while the foot is still fading in: at a motion of 1, after 0.5 of 0.75
    // seconds. With eval() the closure owns plain vectors, not Eigen expressions that refer to
    // values already gone.
    MainQueue::shared().after(0.5 * Shell::get().motion(), QPointer(&viewer),
        [&viewer, node, start = foot.toes().cast<float>().eval(), end = foot.heel().cast<float>().eval()] {
        // In the meantime the foot may have been hidden or another one found. Only the node that
        // this call showed gets its measurement.
        if (viewer.overlay("foot") != node) return;
        // Takes away the length of an earlier foot, so that repeated searches don't pile up.
        removeMeasurement(viewer);
        viewer.measures().push_back({.start = start, .end = end, .inMillimetres = true});
        Q_EMIT viewer.sceneChanged();
    });
}

void findRightFoot(Viewer& viewer) {
    if (!viewer.modelNode()) return;
    logEvent("find_right_foot");
    // A folder that exists already is no error, and any other trouble is left for the search to
    // meet.
    std::error_code ignored;
    std::filesystem::create_directory(viewer.currentScan()->url / "keypoints", ignored);
    // An overlay without a node: it only dims the model while the search runs.
    viewer.showOverlay("search for a foot", {.modelOpacity = 0.5f});
    runWithHud("Finding Right Foot", [scan = *viewer.currentScan()](const Job& job) { return findRightFoot(scan, job); },
               [viewer = QPointer(&viewer)](const Result<RightFoot>& foot) {
                   if (foot.cancelled()) Shell::get().showBanner("Canceled. The scan is as it was.");
                   else if (!foot) Shell::get().alert("Alert", text(foot.reason()));
                   // Reached after success, failure and cancelling alike, since the dimming has to
                   // end in each case.
                   if (!viewer) return;
                   viewer->hideOverlay("search for a foot");
                   if (foot) showFoot(*viewer, *foot);
               });
}

void hideFoot(Viewer& viewer) {
    // The measurement is kept in the viewer's list and not in the overlay, so hiding the overlay
    // alone would leave it standing.
    removeMeasurement(viewer);
    viewer.hideOverlay("foot");
}
}

extern const std::vector<ViewerAction> footActions{
    {.section = "Measure", .displayName = "Find Right Foot", .thumbName = "footprints", .toolDetail = "Its length, from heel to toes",
     .run = findRightFoot, .offered = hasFrames},
    {.section = "Measure", .displayName = "Hide Foot", .thumbName = "eye-slash", .toolDetail = "Back to the model alone",
     .run = hideFoot, .offered = [](const Viewer& viewer) { return viewer.overlay("foot") != nullptr; }},
};
