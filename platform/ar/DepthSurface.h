#pragma once

#include "core/Fusion/DepthView.h"
#include "platform/ar/Frame.h"

namespace ar {

/// The camera of a frame's depth image, with image axes.
CameraParameters depthCamera(const Frame& frame, int width, int height);

/// Whether a surface with this normal counts as that: within 10°. Nothing stands on a ceiling, so it isn't horizontal.
bool isAligned(const Eigen::Vector3f& normal, RaycastAlignment alignment);
/// A normal that is level or upright but for the noise of a small patch becomes exactly that: gravity is known well.
Eigen::Vector3f leveled(const Eigen::Vector3f& normal);
/// World from surface: y along the normal. On a floor -z heads as `direction` does, on a wall it points up.
Eigen::Matrix4f surfaceAxes(const Eigen::Vector3f& point, const Eigen::Vector3f& normal, const Eigen::Vector3f& direction);

/// What the depth sensor saw in one frame, for rays to meet. Coordinates are the session's world.
class DepthSurface {
public:
    struct Hit {
        Eigen::Vector3f point, normal;   ///< towards the camera, length 1
    };

    /// Makes the frame's depth image, when nobody has asked for it yet. A frame without depth gives an empty surface.
    explicit DepthSurface(const Frame& frame);
    bool empty() const { return metres_.empty(); }

    /// Where a ray from anywhere meets the surface: on a plane through the depth around that point.
    std::optional<Hit> hit(const Eigen::Vector3f& origin, const Eigen::Vector3f& direction) const;
    /// The same for a ray that is known to meet the surface close to `point`. Nothing when that isn't to be seen from here.
    std::optional<Hit> hitNear(const Eigen::Vector3f& point, const Eigen::Vector3f& origin, const Eigen::Vector3f& direction) const;

    const PixelsF& metres() const { return metres_; }
    const CameraParameters& camera() const { return camera_; }
    const Eigen::Matrix4f& worldFromImage() const { return worldFromImage_; }   ///< image axes

private:
    struct Line {
        Eigen::Vector3f origin, direction;   ///< in image axes
    };
    Line line(const Eigen::Vector3f& origin, const Eigen::Vector3f& direction) const;
    std::optional<Eigen::Vector2i> pixel(const Eigen::Vector3f& point) const;
    float metresAt(Eigen::Vector2i pixel) const;
    std::optional<Hit> planeAround(Eigen::Vector2i pixel) const;
    std::optional<Hit> meet(const Line& line, Eigen::Vector2i pixel) const;

    CameraParameters camera_;
    Eigen::Matrix4f worldFromImage_;
    PixelsF metres_;   ///< 0: not measured
};

}
