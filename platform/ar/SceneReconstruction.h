#pragma once

#include "core/Fusion/HashedVolume.h"
#include "platform/ar/Frame.h"
#include "platform/queues/BackgroundQueue.h"

namespace ar {

/// The surface of the surroundings in pieces of about a metre, from a coarse volume of 5 cm voxels.
/// Neighbouring pieces have the vertices of their common border at exactly the same coordinates.
class SceneReconstruction {
public:
    using Anchors = std::vector<std::shared_ptr<const MeshAnchor>>;

    SceneReconstruction();

    /// Takes a frame in on a thread of its own; drops it while that is busy, unless `wait` is set.
    void add(const FramePtr& frame, bool wait);
    /// The latest pieces; they follow the frames by up to half a second.
    Anchors anchors() const;
    /// The pieces with everything that was taken in.
    Anchors finish();
    /// What the pieces are cut from; not while frames come in.
    const hashedfusion::HashedVolume& volume() const { return volume_; }

private:
    void integrate(const Frame& frame);
    void extract();
    void markOutdated();

    hashedfusion::HashedVolume volume_;
    // By the volume's region, which is also what a piece covers.
    Anchors pieces_;                  ///< null without surface
    std::vector<uint8_t> outdated_;   ///< frames may have changed it since it was extracted
    int frames_ = 0;
    mutable std::mutex mutex_;
    Anchors anchors_;
    SerialQueue queue_;   ///< ends first
};

}
