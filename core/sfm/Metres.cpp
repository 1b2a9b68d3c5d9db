/*
 * Finds the scale that turns units of the reconstruction into metres. The views compare saved with
 * reconstructed depth at their points in parallel, and the median of the ratios is the answer, so
 * a few wrong points hardly matter. With fewer than 100 ratios the camera path decides instead.
 * Viewports and frames correspond by index.
 */
#include "core/sfm/Metres.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/DepthFiles.h"
#include "core/geometry/PoseCorrections.h"

#include <algorithm>
#include <cmath>

namespace sfm {

/// Saved depth over reconstructed depth at the points that one view sees.
static std::vector<float> depthRatios(const Viewport& viewport, const TrackList& tracks, const FrameData& frame, bool sensor_offset) {
    constexpr int trusted = 2;
    constexpr float flat = 0.02f;   // beside an edge, a pixel may show either side
    std::vector<float> ratios;
    if (!viewport.pose.is_valid() || frame.depthPath.empty()) return ratios;
    const auto saved = readDepthFrame(frame, trusted, sensor_offset);
    if (!saved) return ratios;
    const PixelsF& depth = saved->depth;
    for (const int id : viewport.track_ids) {
        if (id < 0 || !tracks[size_t(id)].is_valid()) continue;
        const Eigen::Vector3f x = (viewport.pose.R * tracks[size_t(id)].pos.cast<double>() + viewport.pose.t).cast<float>();
        const Eigen::Vector3f pixel = saved->intrinsics * x / x.z();
        // Written as a negation so that a NaN is refused too. The margin keeps the 3 × 3 block
        // below inside the image: at a width of 640, u reaches 638 at most.
        if (!(x.z() > 0 && pixel.x() >= 1 && pixel.y() >= 1 && pixel.x() < float(depth.width - 2) && pixel.y() < float(depth.height - 2))) continue;
        const int u = int(std::lround(pixel.x())), v = int(std::lround(pixel.y()));
        const float here = depth.at(u, v);
        // The tolerance is relative: at 2 m, a neighbour has to lie within 4 cm.
        bool even = here > 0;
        for (int dy = -1; dy <= 1; ++dy)
            for (int dx = -1; dx <= 1; ++dx) even = even && std::abs(depth.at(u + dx, v + dy) - here) < flat * here;
        // A saved 3 m at a reconstructed depth of 1.5 makes 2 metres per unit.
        if (even) ratios.push_back(here / x.z());
    }
    return ratios;
}

double metres_per_unit(const ViewportList& viewports, const TrackList& tracks, const std::vector<FrameData>& frames, bool sensor_offset) {
    std::vector<std::vector<float>> perView(viewports.size());
    parallelFor(viewports.size(), [&](size_t i) { perView[i] = depthRatios(viewports[i], tracks, frames[i], sensor_offset); });
    std::vector<float> ratios;
    for (const std::vector<float>& some : perView) ratios.insert(ratios.end(), some.begin(), some.end());
    if (ratios.size() >= 100) {
        const auto middle = ratios.begin() + long(ratios.size() / 2);
        std::nth_element(ratios.begin(), middle, ratios.end());
        logFormat("One unit is %g m by the depth of %zu points.", double(*middle), ratios.size());
        return double(*middle);
    }
    std::vector<Eigen::Vector3d> placed, recorded;
    // Both lists grow together, so a reconstructed centre and its recorded position keep the same
    // index.
    for (size_t i = 0; i < viewports.size(); ++i)
        if (viewports[i].pose.is_valid()) placed.push_back(viewports[i].pose.center()), recorded.push_back(frames[i].camera.position.cast<double>());
    const double size = relativeSize(placed, recorded);
    if (size > 0) logFormat("One unit is %g m by the recorded path.", size);
    return size;
}

}
