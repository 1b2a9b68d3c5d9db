/*
 * Turns depth frames into surfaces on a serial queue and, for some of them, also looks for planes
 * and visible detail. The newest surface replaces the last, while planes pile up until taken. The
 * mutex guards both, as callers may fetch them while the queue works.
 */
#include "platform/ar/SurfaceFinder.h"

#include <cstdlib>
#include <utility>

namespace ar {

/// Whether enough corners show in a small picture.
static bool hasDetail(const Pixels8& picture) {
    constexpr int contrast = 12, least = 3;   // steps of brightness; corners among a thousand pixels
    int corners = 0;
    for (int y = 1; y + 1 < picture.height; ++y)
        for (int x = 1; x + 1 < picture.width; ++x)
            corners += std::abs(picture.at(x + 1, y, 1) - picture.at(x - 1, y, 1)) > contrast && std::abs(picture.at(x, y + 1, 1) - picture.at(x, y - 1, 1)) > contrast;
    // Multiplied out to stay in whole numbers: 160 by 120 pixels need 58 corners, as 57,000 falls
    // short of 57,600.
    return corners * 1000 >= least * picture.width * picture.height;
}

void SurfaceFinder::add(const FramePtr& frame, bool wait) {
    if (!frame->content->hasDepth() || (!wait && queue_.pending())) return;
    queue_.async([this, frame] {
        auto surface = std::make_shared<const DepthSurface>(*frame);
        if (surface->empty()) return;
        {
            std::lock_guard lock(mutex_);
            surface_ = surface;
        }
        // Counts 0, 5 and 10 pass, so the first surface that isn't empty is searched.
        if (frames_++ % planesEvery) return;
        if (const auto picture = frame->colour(160)) plain_ = hasDetail(*picture) ? 0 : plain_ + 1;
        // Runs unlocked, so surface() needn't wait for the search.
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
