#pragma once

#include "platform/ar/planes.h"
#include "platform/queues/BackgroundQueue.h"

#include <atomic>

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
    /// False while the camera looks at something plain, such as a white wall, where nothing tells how it moves.
    bool seesDetail() const { return plain_ < 2; }

private:
    static constexpr int planesEvery = 5;   ///< frames

    int frames_ = 0;
    std::atomic<int> plain_ = 0;            ///< looks in a row that showed no detail
    mutable std::mutex mutex_;
    std::shared_ptr<const DepthSurface> surface_;
    std::vector<SeenPlane> planes_;
    SerialQueue queue_;   ///< ends first
};

}
