// How a session answers rays.
#include "platform/ar/DepthSurface.h"
#include "platform/ar/Session.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

namespace ar {
namespace {
using Eigen::Vector3f;

// A product of two unit normals above this means less than 10° between them.
const float aligned = std::cos(10 * float(M_PI) / 180);
constexpr size_t remembered = 15;        // results of a tracked raycast
constexpr float trembling = 0.002f;      // metres that don't count, nor those that the sensor can't tell from there
constexpr float onPlane = 0.02f;         // metres between a hit and the plane that it belongs to

// In the anchor's own axes y is the height above the plane, and the extent is centred on the
// origin: one of 1 by 0.6 metres holds x up to 0.5 and z up to 0.3 to either side. Anchors without
// a plane hold nothing.
bool holds(const Anchor& anchor, const Vector3f& point) {
    const Vector3f local = (anchor.transform.inverse() * point.homogeneous()).head<3>();
    return anchor.plane && std::abs(local.y()) <= onPlane && std::abs(local.x()) <= anchor.plane->extent.x() / 2 && std::abs(local.z()) <= anchor.plane->extent.y() / 2;
}

/// Metres to a triangle that the ray crosses; infinite when it passes.
float distanceTo(const Vector3f& a, const Vector3f& b, const Vector3f& c, const Vector3f& origin, const Vector3f& direction) {
    const Vector3f ab = b - a, ac = c - a, p = direction.cross(ac);
    const float area = ab.dot(p);
    // The ray runs along the triangle's plane, or the triangle has no area; dividing would give
    // nonsense.
    if (std::abs(area) < 1e-12f) return INFINITY;
    const Vector3f from = origin - a, q = from.cross(ab);
    // u and v are the shares of the sides ab and ac at the crossing. The distance counts in
    // lengths of `direction`, so it is in metres only when that has length 1.
    const float u = from.dot(p) / area, v = direction.dot(q) / area, distance = ac.dot(q) / area;
    return u >= 0 && v >= 0 && u + v <= 1 && distance > 0 ? distance : INFINITY;
}
}

RaycastQuery Frame::raycastQuery(const Eigen::Vector2f& pictureFraction, RaycastTarget target, RaycastAlignment alignment) const {
    // Whole numbers are pixel centres: half of a width of 640 is 319.5.
    const float x = pictureFraction.x() * float(imageWidth) - 0.5f, y = pictureFraction.y() * float(imageHeight) - 0.5f;
    // Image y runs down while the camera's runs up, and the camera looks along -z.
    const Vector3f inCamera((x - intrinsics(0, 2)) / intrinsics(0, 0), -(y - intrinsics(1, 2)) / intrinsics(1, 1), -1);
    return {worldFromCamera.col(3).head<3>(), (worldFromCamera.topLeftCorner<3, 3>() * inCamera).normalized(), target, alignment};
}

/// On a known plane the normal is that plane's, as a larger surface tells it better.
std::optional<RaycastResult> Session::answer(const RaycastQuery& query, const DepthSurface::Hit& hit) const {
    Vector3f normal = leveled(hit.normal);
    const Anchor* owner = nullptr;
    // The product keeps its sign, so a plane seen from its back doesn't count. When several planes
    // hold the point, the last one wins.
    for (const Anchor& anchor : anchors_)
        if (anchor.plane && anchor.transform.col(1).head<3>().dot(normal) > aligned && holds(anchor, hit.point)) owner = &anchor;
    if (owner) normal = owner->transform.col(1).head<3>();
    // Tested after the plane's normal has replaced the measured one, so the plane decides the
    // alignment. The point itself stays where it was hit.
    if (!isAligned(normal, query.alignment)) return {};
    return RaycastResult{surfaceAxes(hit.point, normal, query.direction), owner ? std::optional(*owner) : std::nullopt};
}

std::vector<RaycastResult> Session::raycast(const RaycastQuery& query) const {
    const Vector3f direction = query.direction.normalized();
    std::optional<DepthSurface::Hit> hit;
    const bool anySurface = query.target == RaycastTarget::EstimatedPlane;
    // Measured depth comes first; known planes are asked only when it gives no hit, and meshes
    // only when those don't either.
    if (anySurface && surface_) hit = surface_->hit(query.origin, direction);
    if (!hit) {
        float nearest = INFINITY;
        auto keepNearest = [&](float distance, const Vector3f& normal) {
            if (!(distance > 0 && distance < nearest)) return;
            nearest = distance;
            // Turned against the ray where needed, so that the normal faces the side it comes
            // from.
            hit = DepthSurface::Hit{query.origin + distance * direction, normal.dot(direction) > 0 ? Vector3f(-normal) : normal};
        };
        for (const Anchor& anchor : anchors_) {
            const Vector3f normal = anchor.transform.col(1).head<3>();
            const float distance = normal.dot(anchor.transform.col(3).head<3>() - query.origin) / normal.dot(direction);
            // A ray parallel to the plane divides by zero, and the infinity or NaN is dropped
            // here.
            if (std::isfinite(distance) && holds(anchor, query.origin + distance * direction)) keepNearest(distance, normal);
        }
        if (!hit && anySurface && current_)
            for (const auto& mesh : current_->meshAnchors) {
                // Moving the ray into the mesh's coordinates once saves moving every vertex into
                // the world. Distances stay comparable as long as the transform doesn't scale.
                const Eigen::Matrix4f meshFromWorld = mesh->transform.inverse();
                const Vector3f origin = (meshFromWorld * query.origin.homogeneous()).head<3>(), way = meshFromWorld.topLeftCorner<3, 3>() * direction;
                auto corner = [&](size_t i) { return Vector3f(Vector3f::Map(&mesh->vertices[size_t(mesh->faces[i]) * 3])); };
                for (size_t i = 0; i + 2 < mesh->faces.size(); i += 3) {
                    const Vector3f a = corner(i), b = corner(i + 1), c = corner(i + 2);
                    if (const float distance = distanceTo(a, b, c, origin, way); distance < nearest)
                        keepNearest(distance, mesh->transform.topLeftCorner<3, 3>() * (b - a).cross(c - a).normalized());
                }
            }
    }
    const auto result = hit ? answer(query, *hit) : std::nullopt;
    return result ? std::vector{*result} : std::vector<RaycastResult>();
}

// The session keeps only a weak reference, so the raycast lasts as long as the caller holds the
// result. The first answer comes from updateRaycasts, not from here.
std::shared_ptr<TrackedRaycast> Session::trackedRaycast(const RaycastQuery& query, TrackedRaycast::Update update) {
    auto raycast = std::make_shared<TrackedRaycast>(query, std::move(update));
    raycasts_.push_back(raycast);
    return raycast;
}

/// What was hit stays over the same spot: it follows the surface up and down, as the middle one of the last frames saw it.
void Session::updateRaycasts() {
    std::erase_if(raycasts_, [](const auto& weak) { const auto raycast = weak.lock(); return !raycast || !raycast->update_; });
    // Goes through a copy, as an update may start another raycast and so change the list.
    for (const auto& weak : std::vector(raycasts_)) {
        const auto raycast = weak.lock();
        if (!raycast || !raycast->update_) continue;   // an update of another has ended it
        auto& [query, update, recent, told] = *raycast;
        if (!told) {
            const auto results = this->raycast(query);
            if (results.empty()) continue;
            // The first answer is told at once; only later ones wait for the median.
            told = results.front();
        } else {
            const Vector3f place = told->worldTransform.col(3).head<3>(), normal = told->worldTransform.col(1).head<3>();
            // Looks back at the old place from one metre out along its normal, so the new hit can
            // differ only along that normal.
            const auto hit = surface_->hitNear(place, place + normal, -normal);
            const auto result = hit ? answer(query, *hit) : std::nullopt;
            if (!result) continue;
            recent.push_back(*result);
            if (recent.size() > remembered) recent.erase(recent.begin());
            // Nothing moves until 15 results are there; frames without a result add none.
            if (recent.size() < remembered) continue;
            // Sorted as a copy, because `recent` must stay in order of age for the oldest to be
            // dropped.
            std::vector<RaycastResult> sorted = recent;
            auto height = [&](const RaycastResult& one) { return normal.dot(one.worldTransform.col(3).head<3>()); };
            std::nth_element(sorted.begin(), sorted.begin() + remembered / 2, sorted.end(), [&](const auto& a, const auto& b) { return height(a) < height(b); });
            // Index 7 of 15, with seven on either side, so a few stray frames can't move the
            // result.
            const RaycastResult& middle = sorted[remembered / 2];
            const float unsure = depthNoise((place - current_->worldFromCamera.col(3).head<3>()).norm()) / 2;
            // The tolerance grows with the camera's distance: at a depth noise of 0.01, shifts up
            // to 0.005 are ignored, and close by the limit is 0.002.
            if (std::abs(height(middle) - normal.dot(place)) <= std::max(trembling, unsure)) continue;
            told = middle;
        }
        // A copy, since clearing `update_` from within the call would destroy the function while
        // it runs.
        const auto tell = update;   // it may end the raycast
        tell({*told});
    }
}

}
