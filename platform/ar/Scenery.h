#pragma once

#include "platform/scene/Renderer.h"

#include <memory>
#include <vector>

namespace ar {

class SimulatedScene;

/// Surfaces with their colours, in the coordinates of a place. Drawn from where a frame was taken they are its camera image.
struct Scenery {
    std::vector<view3d::DrawItem> items;
};
using SceneryPtr = std::shared_ptr<const Scenery>;

/// The solids of a simulated scene, painted as its photographs show them, in texels of 1 to 4 mm.
/// The first call starts a worker that needs a second or two, and until it is ready there is none.
SceneryPtr sceneryOf(const std::shared_ptr<const SimulatedScene>& scene);
/// The same at once.
SceneryPtr paintedScenery(const SimulatedScene& scene);

}
