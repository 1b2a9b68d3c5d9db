#pragma once

#include "platform/scene/Renderer.h"

#include <memory>
#include <vector>

namespace ar {

/// Surfaces with their colours, in the coordinates of a place. Drawn from where a frame was taken they are its camera image.
struct Scenery {
    std::vector<view3d::DrawItem> items;
};
using SceneryPtr = std::shared_ptr<const Scenery>;

}
