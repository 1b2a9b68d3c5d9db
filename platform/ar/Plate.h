#pragma once

#include "platform/ar/Scenery.h"
#include "platform/ar/simulated/SimulatedSensor.h"

#include <functional>
#include <mutex>

namespace ar {

/// A photograph laid on its own depth image, so that it can be looked at from a little beside its camera.
class Plate {
public:
    struct Parts {
        Pixels8 photograph;      ///< RGB, smaller than taken or not; empty: there is no plate
        PixelsF metres;
    };
    /// `read` is called once, on the thread that first needs it.
    Plate(const Eigen::Matrix4f& placeFromCamera, const Eigen::Matrix3f& intrinsics, ImageSize taken, std::function<Parts()> read)
        : placeFromCamera_(placeFromCamera), intrinsics_(intrinsics), taken_(taken), read_(std::move(read)) {}

    /// The surface in coordinates of the place. It has no geometry when the photograph or its depth can't be read.
    const view3d::DrawItem& item() const;

private:
    Eigen::Matrix4f placeFromCamera_;
    Eigen::Matrix3f intrinsics_;
    ImageSize taken_;
    std::function<Parts()> read_;
    mutable std::once_flag made_;
    mutable view3d::DrawItem item_;
};
using PlatePtr = std::shared_ptr<const Plate>;

/// What a camera at `eye` sees between two plates: from the first, at `share` 0, it passes into the second. Either may be null.
SceneryPtr between(const PlatePtr& first, const PlatePtr& second, float share, const Eigen::Vector3f& eye);

}
