// The box around the scan, which gives its sizes.
#include "app/viewer/actions/Action.h"

#include "app/storage/EditedModel.h"

static void chooseOBBTolerance(Viewer& viewer) {
    auto choose = [&viewer](float tolerance, float voxelSize) { return [=, &viewer] { viewer.recalculateOBB(tolerance, voxelSize); }; };
    Shell::get().alert("Choose Tolerance", "How closely should the box fit?",
                       {{.text = "Strict", .run = choose(0.01f, 0.01f)},
                        {.text = "Medium", .run = choose(thingBoxTolerance, 0.05f)},
                        {.text = "Relaxed", .run = choose(0.5f, 0.05f)},
                        {.text = "Cancel", .role = Action::Cancel}});
}

extern const std::vector<ViewerAction> boxActions{
    {.section = "Measure", .displayName = "Bounding Box", .thumbName = "bounding-box", .toolDetail = "Show or hide the box and its sizes",
     .run = [](Viewer& viewer) { viewer.bboxButtonTapped(); }, .place = ViewerAction::Measure, .offered = hasMesh,
     .checked = [](const Viewer& viewer) { return viewer.boxShown(); }},
    {.section = "Measure", .displayName = "Recalculate Box", .thumbName = "arrows-clockwise",
     .toolDetail = "Fit the box again, strict or relaxed",
     .run = chooseOBBTolerance, .place = ViewerAction::Measure, .offered = hasMesh},
    {.section = "Measure", .displayName = "Adjust Box", .thumbName = "selection-plus", .toolDetail = "Turn the box and drag its sides",
     .run = [](Viewer& viewer) { viewer.showBBoxAdjustTool(); }, .place = ViewerAction::Measure, .offered = hasMesh},
};
