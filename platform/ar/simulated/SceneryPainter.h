#pragma once

#include "platform/ar/Scenery.h"

namespace ar {

class SimulatedScene;

/// The solids of a simulated scene, painted as its photographs show them, in texels of 1 to 4 mm.
/// The first call starts a worker that needs a second or two, and until it is ready there is none.
SceneryPtr sceneryOf(const std::shared_ptr<const SimulatedScene>& scene);
/// The same at once.
SceneryPtr paintedScenery(const SimulatedScene& scene);

}
