#include "app/viewer/MeshActions.h"

#include "app/refine/PhotoPoses.h"
#include "app/refine/ScanPoints.h"
#include "app/share/ExportViewController.h"
#include "app/shell/Shell.h"
#include "app/storage/AppSettings.h"
#include "app/viewer/MeshViewController.h"

using Viewer = MeshViewController;
using Definition = MeshActionDefinition;

const char* MeshActionDefinition::buttonPlace() const {
    if (hasButton && !hasButton()) return nullptr;
    return place == Bar ? "bar" : place == Main ? "main" : place == Top ? "top" : nullptr;
}

const std::vector<MeshActionDefinition>& meshActions() {
    static constexpr auto hasMesh = [](const Viewer& viewer) { return viewer.hasMesh(); };
    static constexpr auto hasModel = [](const Viewer& viewer) { return viewer.modelNode() != nullptr; };
    static constexpr auto hasFrames = [](const Viewer& viewer) { return viewer.hasFrames(); };
    static const std::vector<MeshActionDefinition> all{
        {.section = "Measure", .displayName = "Measure", .thumbName = "ruler", .toolDetail = "Distance between two points",
         .run = [](Viewer& viewer) { viewer.startMeasuring(); }, .place = Definition::Measure, .offered = hasModel},
        {.section = "Measure", .displayName = "Bounding Box", .thumbName = "bounding-box", .toolDetail = "Show or hide the box and its sizes",
         .run = [](Viewer& viewer) { viewer.bboxButtonTapped(); }, .place = Definition::Measure, .offered = hasMesh,
         .checked = [](const Viewer& viewer) { return viewer.boxShown(); }},
        {.section = "Measure", .displayName = "Recalculate Box", .thumbName = "arrows-clockwise", .toolDetail = "Fit the box again, strict or relaxed",
         .run = [](Viewer& viewer) { viewer.chooseOBBTolerance(); }, .place = Definition::Measure, .offered = hasMesh},
        {.section = "Measure", .displayName = "Adjust Box", .thumbName = "selection-plus", .toolDetail = "Turn the box and drag its sides",
         .run = [](Viewer& viewer) { viewer.showBBoxAdjustTool(); }, .place = Definition::Measure, .offered = hasMesh},

        {.section = "Measure", .displayName = "Level Floor", .thumbName = "align-bottom", .toolDetail = "Stand the scan upright on its floor",
         .run = [](Viewer& viewer) { viewer.showLevelFloorTool(); }, .offered = hasMesh},
        {.section = "Measure", .displayName = "Find Right Foot", .thumbName = "footprints", .toolDetail = "Its length, from heel to toes",
         .run = [](Viewer& viewer) { viewer.findRightFoot(); }, .offered = hasFrames},
        {.section = "Measure", .displayName = "Hide Foot", .thumbName = "eye-slash", .toolDetail = "Back to the model alone",
         .run = [](Viewer& viewer) { viewer.hideFoot(); }, .offered = [](const Viewer& viewer) { return viewer.footNode() != nullptr; }},
        {.section = "Measure", .displayName = "Line Detection", .thumbName = "line-segments", .toolDetail = "Straight edges that the photos show",
         .run = [](Viewer& viewer) { viewer.findLines(false); }, .offered = hasFrames},
        {.section = "Measure", .displayName = "Line Detection - merge", .thumbName = "line-segment", .toolDetail = "The same, one line for each edge",
         .run = [](Viewer& viewer) { viewer.findLines(true); }, .offered = hasFrames},
        {.section = "Measure", .displayName = "Hide Lines", .thumbName = "eye-slash", .toolDetail = "Back to the model alone",
         .run = [](Viewer& viewer) { viewer.removeLines(); }, .offered = [](const Viewer& viewer) { return viewer.lineNodes() != nullptr; }},
        {.section = "Measure", .displayName = "Auto Floor Plan", .thumbName = "blueprint", .toolDetail = "A service finds the walls of a room",
         .run = [](Viewer& viewer) { viewer.autoFloorPlan(); }, .offered = hasMesh},
        {.section = "Measure", .displayName = "Hide Floor Plan", .thumbName = "eye-slash", .toolDetail = "Back to the model alone",
         .run = [](Viewer& viewer) { viewer.removeFloorPlan(); }, .offered = [](const Viewer& viewer) { return viewer.floorPlanNode() != nullptr; }},

        {.section = "Capture", .displayName = "Scan Images", .thumbName = "images", .toolDetail = "The photos of this scan",
         .run = [](Viewer& viewer) { viewer.openScanImages(); }, .offered = hasFrames},
        {.section = "Capture", .displayName = "Cameras", .thumbName = "video-camera", .toolDetail = "Where each photo was taken",
         .run = [](Viewer& viewer) { viewer.toggleCamerasView(); }, .offered = hasFrames,
         .checked = [](const Viewer& viewer) { return viewer.camerasShown(); }},
        {.section = "Capture", .displayName = "Keypoint Tracks", .thumbName = "film-strip", .toolDetail = "A video of the points followed through the photos",
         .run = [](Viewer& viewer) { viewer.openTracks(); }, .offered = [](const Viewer& viewer) { return viewer.hasTracks(); }},
        {.section = "Capture", .displayName = "View on Map", .thumbName = "map-trifold", .toolDetail = "Where on earth it was made",
         .run = [](Viewer& viewer) { viewer.viewOnMap(); }, .offered = hasFrames},
        {.section = "Capture", .displayName = "Extend Scan", .thumbName = "frame-corners", .toolDetail = "Record more of the same place",
         .run = [](Viewer& viewer) { viewer.extendScanTapped(); }, .offered = [](const Viewer& viewer) { return viewer.extendable(); }},

        {.section = "Process", .displayName = "Process", .thumbName = "magic-wand", .toolDetail = "Refine and texture in one go",
         .run = [](Viewer& viewer) { viewer.processTapped(); }, .place = Definition::Main, .offered = [](const Viewer& viewer) { return viewer.hasFrames() || viewer.isFrontCamera(); }},
        {.section = "Process", .displayName = "Refine", .thumbName = "diamond", .toolDetail = "More detail from the depth images",
         .run = [](Viewer& viewer) { viewer.refineMeshTapped(); }, .offered = hasFrames},
        {.section = "Process", .displayName = "Convert to Mesh", .thumbName = "polygon", .toolDetail = "A surface through the points",
         .run = [](Viewer& viewer) { viewer.convertToMesh(); }, .offered = [](const Viewer& viewer) { return !viewer.hasMesh() && canMeshPoints(*viewer.currentScan()); }},
        {.section = "Process", .displayName = "Convert to Point Cloud", .thumbName = "dots-nine", .toolDetail = "All points of the depth images",
         .run = [](Viewer& viewer) { viewer.convertToPointCloud(); }, .offered = hasFrames},
        {.section = "Process", .displayName = "Smooth", .thumbName = "waves", .toolDetail = "Less noise",
         .run = [](Viewer& viewer) { viewer.smoothMeshTapped(); }, .offered = hasMesh},
        {.section = "Process", .displayName = "Simplify", .thumbName = "triangle", .toolDetail = "Fewer faces",
         .run = [](Viewer& viewer) { viewer.showSimplifyOptions(); }, .offered = hasMesh},
        {.section = "Process", .displayName = "Simplify With…", .thumbName = "list", .toolDetail = "Choose the method yourself",
         .run = [](Viewer& viewer) { viewer.chooseSimplifyMethod(); }, .offered = hasMesh},
        {.section = "Process", .displayName = "Texture", .thumbName = "paint-brush", .toolDetail = "Colours from the photos",
         .run = [](Viewer& viewer) { viewer.textureTapped(); }, .offered = hasMesh},
        {.section = "Process", .displayName = "Edit", .thumbName = "crop", .toolDetail = "Crop, move and turn the model",
         .run = [](Viewer& viewer) { viewer.editTapped(); }, .place = Definition::Bar, .offered = hasMesh},
        {.section = "Process", .displayName = "Optimize Poses", .thumbName = "crosshair", .toolDetail = "Mend double walls, by the photos",
         .run = [](Viewer& viewer) { viewer.optimizePosesTapped(PoseMethod::Photographs); }, .offered = hasFrames},
        {.section = "Process", .displayName = "Optimize Poses by Depth", .thumbName = "stack", .toolDetail = "The same by the depth images",
         .run = [](Viewer& viewer) { viewer.optimizePosesTapped(PoseMethod::Depth); }, .offered = hasFrames},
        {.section = "Process", .displayName = "Remove Optimized Poses", .thumbName = "arrow-counter-clockwise", .toolDetail = "Back to the recorded ones",
         .run = [](Viewer& viewer) { viewer.removeOptimizedPosesTapped(); }, .offered = [](const Viewer& viewer) { return hasOptimizedPoses(*viewer.currentScan()); }},
        {.section = "Process", .displayName = "Poses from Photos", .thumbName = "aperture", .toolDetail = "Where each photo was taken, by the photos alone",
         .run = [](Viewer& viewer) { viewer.runZOLTapped(); }, .offered = hasFrames},
        {.section = "Process", .displayName = "Remove Poses from Photos", .thumbName = "arrow-counter-clockwise", .toolDetail = "Back to the recorded ones",
         .run = [](Viewer& viewer) { viewer.removeZOLData(); }, .offered = [](const Viewer& viewer) { return hasPhotoPoses(*viewer.currentScan()); }},
        {.section = "Process", .displayName = "Revert Mesh", .thumbName = "clock-counter-clockwise", .toolDetail = "Back to the mesh as captured",
         .run = [](Viewer& viewer) { viewer.revertMesh(); }},
        {.section = "Process", .displayName = "Delete Texture", .thumbName = "eraser", .toolDetail = "Back to the mesh without colours",
         .requiresTexture = true, .run = [](Viewer& viewer) { viewer.deleteTexturedMesh(); }},

        {.section = "Scan", .displayName = "Share", .thumbName = "export", .toolDetail = "Save the model in another format",
         .run = [](Viewer& viewer) { Shell::get().present(new ExportViewController(viewer.currentScan())); }, .place = Definition::Top,
         .offered = hasModel},
        {.section = "Scan", .displayName = "AR", .thumbName = "cube-focus", .toolDetail = "See the scan where it would stand",
         .run = [](Viewer& viewer) { viewer.quickLookTapped(); }, .place = Definition::Top, .offered = hasMesh},
        {.section = "Scan", .displayName = "Rename", .thumbName = "pencil-simple", .toolDetail = "Give the scan another title",
         .run = [](Viewer& viewer) { viewer.navigationTitleTapped(); }},
        {.section = "Scan", .displayName = "Barcode", .thumbName = "barcode", .toolDetail = "Read this scan's code with the camera",
         .run = [](Viewer& viewer) { viewer.barcodeTapped(); }, .place = Definition::Top,
         .hasButton = [] { return AppSettings::showBarCodeScannerButton.get(); }},
        {.section = "Scan", .displayName = "Notes", .thumbName = "note-pencil", .toolDetail = "Notes and code of this scan",
         .run = [](Viewer& viewer) { viewer.notesButtonTapped(); }, .place = Definition::Top,
         .hasButton = [] { return AppSettings::showScanNotesButton.get(); }},
        {.section = "Scan", .displayName = "Reset View", .thumbName = "house", .toolDetail = "Back to where the scan was first seen from",
         .run = [](Viewer& viewer) { viewer.resetView(); }, .offered = hasModel},
        {.section = "Scan", .displayName = "Capture Thumbnail", .thumbName = "camera", .toolDetail = "Show this view in the library",
         .run = [](Viewer& viewer) { viewer.captureThumbnail(); }, .offered = hasModel},
        {.section = "Scan", .displayName = "Scan Info", .thumbName = "info", .toolDetail = "Folder, images and size",
         .run = [](Viewer& viewer) { viewer.showScanInfo(); }},
        {.section = "Scan", .displayName = "Delete", .thumbName = "trash", .toolDetail = "Remove the scan with all its data",
         .run = [](Viewer& viewer) { viewer.deleteTapped(); }},

        {.section = "App", .displayName = "Settings", .thumbName = "gear", .toolDetail = "Units, capture and display",
         .run = [](Viewer& viewer) { viewer.showSettings(); }},
        {.section = "App", .displayName = "Viewing Tips", .thumbName = "question", .toolDetail = "How to move around the model",
         .run = [](Viewer& viewer) { viewer.helpButtonTapped(); }},
    };
    return all;
}
