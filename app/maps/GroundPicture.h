#pragma once

#include "app/maps/ScanMapPage.h"
#include "platform/scene/Renderer.h"

/// A scan's model seen from straight above, with north at the top: to be laid on a map.
struct GroundPicture {
    view3d::Picture picture;              ///< clear where nothing of the model is
    double metresPerPixel = 0;
    double latitude = 0, longitude = 0;   ///< of its middle, degrees

    /// The scan's best model, in its captured size and place.
    static Result<GroundPicture> draw(const Scan& scan, const ScanOnEarth& found);
    /// Where a place lies, in pixels from the upper left corner.
    Eigen::Vector2d pixelOf(const GeodeticPosition& place) const;
};
