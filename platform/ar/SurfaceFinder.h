#pragma once

#include "platform/ar/planes.h"
#include "platform/queues/BackgroundQueue.h"

namespace ar {

/// Makes a session's depth images on a thread of its own, ready for rays, and finds planes in them.
class SurfaceFinder {
public:
    /// Takes a frame in; drops it while the last one is still worked on, unless `wait` is set.
    void add(const FramePtr& frame, bool wait);
    /// The newest; null at first.
    std::shared_ptr<const DepthSurface> surface() const;
    /// What was found since the last call.
    std::vector<SeenPlane> takePlanes();

private:
    static constexpr int planesEvery = 5;   ///< frames

    int frames_ = 0;
    mutable std::mutex mutex_;
    std::shared_ptr<const DepthSurface> surface_;
    std::vector<SeenPlane> planes_;
    SerialQueue queue_;   ///< ends first
};

}
