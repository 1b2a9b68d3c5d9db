// Distances between two points of the model.
#include "app/viewer/actions/Action.h"

// Starts a tool that works on the viewer's own list of measurements and has the scene redrawn
// through sceneChanged when it reports a change.
static void startMeasuring(Viewer& viewer) {
    viewer.startTool(std::make_unique<MeasureTool>(viewer.measures(), [&viewer] { Q_EMIT viewer.sceneChanged(); }));
}

extern const std::vector<ViewerAction> measureActions{
    {.section = "Measure", .displayName = "Measure", .thumbName = "ruler", .toolDetail = "Distance between two points",
     .run = startMeasuring, .place = ViewerAction::Measure, .offered = hasModel},
};
