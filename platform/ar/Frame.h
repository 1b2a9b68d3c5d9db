#pragma once

#include "core/geometry/MeshAnchors.h"
#include "platform/ar/Raycast.h"
#include "platform/ar/Readings.h"

#include <Eigen/Core>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace ar {

enum class Tracking { NotAvailable, Limited, Relocalizing, Normal };
/// Why tracking is `Limited`.
enum class TrackingLimit { Initializing, ExcessiveMotion, InsufficientFeatures };

/// The depth without the sensor's offset.
PixelsF withoutOffset(PixelsF metres, Offset offset);

struct Scenery;

/// What the sensors of one frame saw. Costly parts are made when first asked for.
class FrameContent {
public:
    virtual ~FrameContent() = default;
    virtual bool hasColour() const = 0;
    virtual bool hasDepth() const { return true; }
    virtual Pixels8 colour(int width) const = 0;   ///< RGB of about that width; empty when it can't be had
    virtual std::optional<Depth> depth(const DepthReading& reading) const = 0;
    /// The same as `colour`, to be drawn quickly: for live pictures. Null when there is none, or not yet.
    virtual std::shared_ptr<const Scenery> scenery() const { return nullptr; }
};

/// One frame of a session. It never changes and may be read on any thread.
class Frame {
public:
    double time = 0;                                        ///< seconds on the session's clock
    Eigen::Matrix4f worldFromCamera = Eigen::Matrix4f::Identity();   ///< AR camera axes
    Eigen::Matrix4f worldFromPlace = Eigen::Matrix4f::Identity();    ///< from the source's own coordinates
    Eigen::Matrix3f intrinsics = Eigen::Matrix3f::Identity();        ///< in pixels of the colour image
    Eigen::Matrix4f projection = Eigen::Matrix4f::Identity();
    int imageWidth = 0, imageHeight = 0;
    float exposureDuration = 0;                             ///< seconds
    float cameraGrain = 0;                                  ///< 0 to 1
    Tracking tracking = Tracking::Limited;
    TrackingLimit limit = TrackingLimit::Initializing;      ///< while tracking is `Limited`
    bool mapped = false;                                    ///< the surroundings are known well enough for a world map
    bool recorded = false;                                  ///< was kept by an earlier recording: the next one keeps it again
    bool elsewhere = false;                                 ///< the camera didn't get here from where the last frame was
    bool hasCamera = true;                                  ///< false: no frame of the session has a colour image
    std::optional<Location> location;                       ///< a fix that arrived with this frame
    std::vector<std::shared_ptr<const MeshAnchor>> meshAnchors;
    DepthReading depthReading;
    std::shared_ptr<const FrameContent> content;

    bool hasColour() const { return content->hasColour(); }
    /// The colour image, or a smaller one of about `width`. Null when the frame has none.
    std::shared_ptr<const Pixels8> colour(int width = 0) const;
    /// Null when the frame has no depth.
    const Depth* depth() const;

    /// The ray through a point of the colour image, given as parts of its width and height from the upper left corner.
    RaycastQuery raycastQuery(const Eigen::Vector2f& pictureFraction, RaycastTarget target, RaycastAlignment alignment) const;

private:
    mutable std::mutex mutex_;
    mutable std::map<int, std::shared_ptr<const Pixels8>> colours_;
    mutable std::once_flag depthMade_;
    mutable std::optional<Depth> depth_;
};
using FramePtr = std::shared_ptr<const Frame>;

/// Where frames come from: a sensor that moves through a place. Poses are in the place's own coordinates.
class FrameSource {
public:
    struct Moment {
        double time = 0;   ///< seconds since the source began
        Eigen::Matrix4f placeFromCamera = Eigen::Matrix4f::Identity();
        Eigen::Matrix3f intrinsics = Eigen::Matrix3f::Identity();
        Eigen::Matrix4f projection = Eigen::Matrix4f::Identity();
        int imageWidth = 0, imageHeight = 0;
        float exposureDuration = 0, cameraGrain = 0;
        std::optional<Location> location;
        bool recorded = false, elsewhere = false, hasCamera = true;   ///< see Frame
        std::shared_ptr<const FrameContent> content;
    };
    virtual ~FrameSource() = default;
    virtual std::string place() const = 0;   ///< a world map counts only where it was made
    virtual std::optional<Moment> next() = 0;
    /// Whether its poses are known from the first frame on, so that a session needn't find its way first.
    virtual bool isTracked() const { return false; }
    /// Why there is no next frame, in a sentence; empty when the source has simply ended.
    virtual std::string failure() const { return {}; }
    /// Frames that couldn't be used and were left out.
    virtual size_t leftOut() const { return 0; }
    /// After a failure: begins again.
    virtual void restart() {}
};

/// For a session whose sensor isn't there yet.
std::unique_ptr<FrameSource> noSource();

/// A saved scan's frames with depth, at their recorded times. Those of an extended scan, which has several
/// recordings, come one recording after the other. With `smooth` there are 30 frames a second: those between the
/// recorded ones have only a picture to look at, no photograph and no depth.
Result<std::unique_ptr<FrameSource>> replayedSource(const std::filesystem::path& scan, bool smooth = false);
/// The place that a replay of the scan shows, as world maps name it; empty when it has no frames.
std::string placeOfScan(const std::filesystem::path& scan);

}
