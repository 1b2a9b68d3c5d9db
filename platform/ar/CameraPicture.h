#pragma once

#include "platform/ar/Frame.h"
#include "platform/scene/Renderer.h"

namespace ar {

/// The lens of a picture of this shape that the camera image fills; what doesn't fit is cut off evenly.
Eigen::Matrix4f clipFromCamera(const Frame& frame, float width, float height);

/// A picture of this size, in pixels, filled by the frame's camera image; what doesn't fit is cut off evenly.
/// Items in world coordinates that are added lie in the right place over it.
view3d::Frame cameraPicture(const Frame& frame, int width, int height);

/// A picture that covers the camera image from edge to edge, whatever its size.
view3d::DrawItem overCamera(const Frame& frame, view3d::TexturePtr picture);

}
