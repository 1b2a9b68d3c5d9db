#include "platform/ar/SurfaceFinder.h"

#include <utility>

namespace ar {

void SurfaceFinder::add(const FramePtr& frame, bool wait) {
    if (!frame->content->hasDepth() || (!wait && queue_.pending())) return;
    queue_.async([this, frame] {
        auto surface = std::make_shared<const DepthSurface>(*frame);
        if (surface->empty()) return;
        {
            std::lock_guard lock(mutex_);
            surface_ = surface;
        }
        if (frames_++ % planesEvery) return;
        std::vector<SeenPlane> planes = findPlanes(*surface);
        std::lock_guard lock(mutex_);
        std::move(planes.begin(), planes.end(), std::back_inserter(planes_));
    });
    if (wait) queue_.wait();
}

std::shared_ptr<const DepthSurface> SurfaceFinder::surface() const {
    std::lock_guard lock(mutex_);
    return surface_;
}

std::vector<SeenPlane> SurfaceFinder::takePlanes() {
    std::lock_guard lock(mutex_);
    return std::exchange(planes_, {});
}

}
