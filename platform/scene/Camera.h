#pragma once

#include "platform/scene/Geometry.h"

#include <Eigen/Core>
#include <vector>

namespace view3d {

/// The lens of a node that looks along its -z axis, with y up.
struct Camera {
    float fieldOfView = 45;          ///< degrees, across the picture's height
    float near = 0.01f, far = 2000;  ///< metres; a view reaches further where its scene does
    Eigen::Vector2f shift{0, 0};     ///< where the view's axis meets the picture, off its middle: parts of half the width and height, right and up
    bool orthographic = false;
    float orthographicScale = 1;     ///< half of the height that an orthographic picture shows, metres
    float occlusion = 5.7f;          ///< intensity of the shade in corners
    float occlusionRadius = 0.75f;   ///< metres

    /// Depth is 1 at `near` and 0 at `far`. `aspect` is width / height.
    Eigen::Matrix4f clipFromView(float aspect) const;
};

/// The pose at `eye` that looks at `target`. Without a direction it keeps the orientation of `otherwise`;
/// an `up` along the view gives way to another axis.
Eigen::Matrix4f lookAt(const Eigen::Vector3f& eye, const Eigen::Vector3f& target, const Eigen::Vector3f& up = {0, 1, 0},
                       const Eigen::Matrix4f& otherwise = Eigen::Matrix4f::Identity());

/// The pose of a camera that shows all of `box`, looking along `direction`.
Eigen::Matrix4f showAll(const Box& box, const Eigen::Vector3f& direction, const Camera& camera, float aspect);

/// Where to look from to see a model as it was captured. `poses` are the world-from-camera poses of its frames
/// (at least one), `center` and `radius` the sphere around the model. A device that barely moved and looked one
/// way gives its own first view, drawn back and levelled; a walk gives a view from outside against the mean direction.
Eigen::Matrix4f bestCameraPose(const std::vector<Eigen::Matrix4f>& poses, const Eigen::Vector3f& center, float radius);

}
