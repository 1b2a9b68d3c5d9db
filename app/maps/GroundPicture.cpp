#include "app/maps/GroundPicture.h"

#include "app/export/ScanSnapshot.h"
#include "platform/scene/Camera.h"
#include "platform/scene/ModelFile.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>

using Eigen::Vector3f;

namespace {
constexpr int longerSide = 1600;   // pixels

/// East and north of one place as seen from another one near it, metres.
Eigen::Vector2d metresTo(const GeodeticPosition& place, const LocalAxes& axes, const Eigen::Vector3d& origin) {
    const Eigen::Vector3d offset = geodetic_to_ecef(place.latitude, place.longitude, 0) - origin;
    return {axes.east.dot(offset), axes.north.dot(offset)};
}
}

Result<GroundPicture> GroundPicture::draw(const Scan& original, const ScanOnEarth& found) {
    const auto snapshot = ScanSnapshot::take(original, ScanSnapshot::Models);
    if (!snapshot) return snapshot.failure();
    const Scan& scan = snapshot->scan();
    const auto file = scan.meshURL();
    if (!file) return Failure{"No valid model found"};
    const auto model = view3d::readModel(*file, scan.textureURL(), 4096 * 4096);
    if (!model) return model.failure();

    // East to the right, north away from the viewer, who looks down.
    Eigen::Affine3f northUp(Eigen::AngleAxisf(float(found.place.heading), Vector3f::UnitY()));
    northUp = northUp * Eigen::Affine3f(scan.shownFromCaptured().inverse());
    view3d::Box box;
    for (size_t i = 0; i < model->geometry->numVertices(); ++i) box.add(northUp * model->geometry->position(i));

    const Vector3f size = (box.high - box.low).cwiseMax(0.01f), middle = box.center();
    GroundPicture drawn;
    drawn.metresPerPixel = double(std::max(size.x(), size.z())) * 1.02 / longerSide;
    view3d::Frame frame;
    frame.width = std::max(16, int(std::ceil(double(size.x()) * 1.02 / drawn.metresPerPixel)));
    frame.height = std::max(16, int(std::ceil(double(size.z()) * 1.02 / drawn.metresPerPixel)));
    frame.clearBackground = true;
    view3d::Camera camera{.near = 0.1f, .far = size.y() + 2, .orthographic = true, .orthographicScale = float(drawn.metresPerPixel) * float(frame.height) / 2};
    frame.clipFromView = camera.clipFromView(float(frame.width) / float(frame.height));
    frame.viewFromWorld = view3d::lookAt(middle + Vector3f(0, size.y() / 2 + 1, 0), middle, -Vector3f::UnitZ()).inverse();
    view3d::Material material;
    material.texture = model->texture;
    material.lit = !model->colored();
    if (!material.lit) frame.occlusion = 0;
    frame.items.push_back({.geometry = model->geometry, .material = material, .worldFromModel = northUp.matrix()});
    auto picture = view3d::Renderer::shared().draw(frame);
    if (!picture) return picture.failure();
    drawn.picture = std::move(*picture);

    const LocalAxes axes(found.place.latitude, found.place.longitude);
    GeodeticPosition place;
    ecef_to_geodetic(geodetic_to_ecef(found.place.latitude, found.place.longitude, 0) + axes.east * double(middle.x()) - axes.north * double(middle.z()), place);
    drawn.latitude = place.latitude, drawn.longitude = place.longitude;
    return drawn;
}

Eigen::Vector2d GroundPicture::pixelOf(const GeodeticPosition& place) const {
    const Eigen::Vector2d metres = metresTo(place, LocalAxes(latitude, longitude), geodetic_to_ecef(latitude, longitude, 0));
    return {picture.width / 2.0 + metres.x() / metresPerPixel, picture.height / 2.0 - metres.y() / metresPerPixel};
}
