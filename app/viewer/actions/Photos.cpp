// The photos of a scan: themselves, where they were taken, and what was followed through them.
#include "app/viewer/actions/Action.h"

#include "app/shell/Text.h"
#include "app/viewer/ScanImagesViewController.h"
#include "app/viewer/VideoView.h"
#include "core/base/Parallel.h"
#include "platform/scene/DefaultCameraController.h"

#include <algorithm>
#include <cmath>

namespace fs = std::filesystem;
using namespace view3d;

namespace {
constexpr const char* tracksVideo = "tracks.mp4";   // of the scan's last processing

void openScanImages(Viewer& viewer) { viewer.layer()->push(new ScanImagesViewController(viewer.currentScan())); }

bool camerasShown(const Viewer& viewer) {
    // Switching the cameras off hides the node but keeps the overlay, so its mere presence doesn't
    // mean that they are seen.
    const NodePtr cameras = viewer.overlay("cameras");
    return cameras && !cameras->isHidden();
}

// Gives a picture of at most 100 pixels on its longer side, or null if there is no file or it
// can't be read. One bad photo therefore doesn't stop the others.
TexturePtr smallPicture(const fs::path& file) {
    // An empty path is made a failure at once, so that both cases leave by the same return.
    auto image = file.empty() ? Result<Pixels8>(Failure{}) : readImage(file, 3, 8);
    if (!image) return nullptr;
    // For 1920 x 1440 the scale is about 0.052, which gives 100 x 75.
    const float scale = 100.f / float(std::max(image->width, image->height));
    // At least one pixel remains: a strip of 4000 x 10 has a scale of 0.025, and its height would
    // be rounded to 0.
    const auto smaller = [&](int length) { return std::max(1, int(std::lround(float(length) * scale))); };
    // Pictures that are small already are kept as they are, never enlarged.
    if (scale < 1) *image = resized(*image, smaller(image->width), smaller(image->height));
    return std::make_shared<const Texture>(*image);
}

void toggleCamerasView(Viewer& viewer) {
    if (const NodePtr cameras = viewer.overlay("cameras")) {   // reading the pictures again would take long
        cameras->setHidden(!cameras->isHidden());
        // The mark beside the action comes from camerasShown, so the viewer has to be told that
        // the answer has changed.
        Q_EMIT viewer.changed();
        return;
    }
    // Those in a room are seen from outside of it too.
    const float away = (viewer.sceneView.pointOfView->worldPosition() - viewer.sceneView.cameraController()->focalPoint()).norm();
    // The length of the matrix's first column is the factor from captured to shown lengths,
    // provided that it is the same along all axes.
    const float scale = viewer.shownFromCaptured().col(0).head<3>().norm();
    // The distance is brought back to captured lengths before use. With 6 away and a scale of 2 it
    // is 3, and the size 2. The clamp keeps it between 1 and 8, however near or far the eye is.
    viewer.work("Cameras", [scan = *viewer.currentScan(), size = std::clamp(away / scale / 1.5f, 1.f, 8.f)] {
        const auto frames = scan.loadCameraFrames();
        // Both lists get their full length beforehand. Each parallel step then writes only its own
        // entry i, which needs no lock and keeps pose and picture of a photo at the same index.
        std::vector<Eigen::Matrix4f> poses(frames.size());
        std::vector<TexturePtr> pictures(frames.size());
        parallelFor(frames.size(), [&](size_t i) {
            poses[i] = frames[i].cameraPoseARFrame;
            pictures[i] = smallPicture(frames[i].imageUrl);
        });
        return makeCamerasNode(poses, pictures, size);
    }, [&viewer](NodePtr cameras) { viewer.showOverlay("cameras", {.node = std::move(cameras)}); });
}

bool hasTracks(const Viewer& viewer) {
    std::error_code error;
    // A front-camera scan offers the action even before there is a video; openTracks then answers
    // with "No Video".
    return viewer.isFrontCamera() || fs::exists(viewer.currentScan()->url / tracksVideo, error);
}

/// Plays the video that processing made of the tracked points.
void openTracks(Viewer& viewer) {
    // The path is worked out here and copied, so the background part needs nothing from the
    // viewer.
    const fs::path file = viewer.currentScan()->url / tracksVideo;
    std::error_code error;
    if (!fs::exists(file, error)) return Shell::get().alert("Alert", "No Video");
    viewer.work("Keypoint Tracks", [file] { return video::VideoReader::open(file); }, [](Result<video::VideoReader> player) {
        if (!player) return Shell::get().alert("Alert", text(player.reason()));
        // The reader is moved out of the result, which is why the callback takes it by value, and
        // is then shared with the view that plays it.
        Shell::get().present(new VideoView(std::make_shared<video::VideoReader>(std::move(*player))), Layer::FullScreen);
    });
}
}

extern const std::vector<ViewerAction> photosActions{
    {.section = "Capture", .displayName = "Scan Images", .thumbName = "images", .toolDetail = "The photos of this scan",
     .run = openScanImages, .offered = hasFrames},
    {.section = "Capture", .displayName = "Cameras", .thumbName = "video-camera", .toolDetail = "Where each photo was taken",
     .run = toggleCamerasView, .offered = hasFrames, .checked = camerasShown},
    {.section = "Capture", .displayName = "Keypoint Tracks", .thumbName = "film-strip",
     .toolDetail = "A video of the points followed through the photos",
     .run = openTracks, .offered = hasTracks},
};
