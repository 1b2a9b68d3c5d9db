#pragma once

#include "platform/ar/DepthSurface.h"

namespace ar {

/// A level or upright plane as one frame shows it, in the session's world.
struct SeenPlane {
    Eigen::Vector3f normal;                  ///< towards the camera
    std::vector<Eigen::Vector3f> points;     ///< some of its points, spread evenly over the picture
    float weight = 0;                        ///< how well it is seen: many points close by
};
std::vector<SeenPlane> findPlanes(const DepthSurface& surface);

Anchor anchorOf(const SeenPlane& plane);
/// Whether the anchor is a part of the same plane, close by.
bool isSame(const Anchor& anchor, const SeenPlane& plane);
/// The anchor, better known and as large as both.
Anchor merged(const Anchor& anchor, const SeenPlane& plane);
/// The points of an anchor's corners, so that it can be merged with another.
SeenPlane asSeen(const Anchor& anchor);

}
