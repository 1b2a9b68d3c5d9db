// The view itself.
#include "app/viewer/actions/Action.h"

#include "app/shell/Text.h"

static void captureThumbnail(Viewer& viewer) {
    const Eigen::Vector2f size = viewer.sceneView.size();
    // The longer side is drawn at 800 and halved later: a view of 1600 by 1000 gives scale 0.5, a
    // picture of 800 by 500 and a stored one of 400 by 250.
    const float scale = 800 / size.maxCoeff();
    view3d::Frame frame = viewer.sceneView.frame(int(size.x() * scale), int(size.y() * scale), true);
    // Frame and file name are fixed before the work starts, so moving the camera afterwards
    // doesn't change the picture.
    viewer.work("Capture Thumbnail", [frame = std::move(frame), file = viewer.currentScan()->url / "thumb_00000.jpg"]() -> Result<void> {
        auto picture = view3d::Renderer::shared().draw(frame);
        // A failed drawing returns before anything is written, and its reason becomes the banner.
        if (!picture) return picture.failure();
        const Pixels8 image = picture->rgb();
        return writeJpeg(file, resized(image, image.width / 2, image.height / 2), 90);
    }, [](const Result<void>& written) { Shell::get().showBanner(written ? "Thumbnail saved" : text(written.reason())); });
}

extern const std::vector<ViewerAction> viewActions{
    {.section = "Scan", .displayName = "Reset View", .thumbName = "house", .toolDetail = "Back to where the scan was first seen from",
     .run = [](Viewer& viewer) { viewer.resetView(); }, .offered = hasModel},
    {.section = "Scan", .displayName = "Capture Thumbnail", .thumbName = "camera", .toolDetail = "Show this view in the library",
     .run = captureThumbnail, .offered = hasModel},
};
