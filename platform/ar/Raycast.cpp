// How a session answers rays.
#include "platform/ar/DepthSurface.h"
#include "platform/ar/Session.h"

#include <Eigen/Geometry>
#include <cmath>

namespace ar {
namespace {
using Eigen::Vector3f;

const float level = std::cos(10 * float(M_PI) / 180), upright = std::sin(10 * float(M_PI) / 180);
constexpr size_t remembered = 15;        // results of a tracked raycast
constexpr float trembling = 0.002f;      // metres that don't count
constexpr float onPlane = 0.02f;         // metres between a hit and the plane that it belongs to

bool isAligned(const Vector3f& normal, RaycastAlignment alignment) {
    const float up = std::abs(normal.y());
    return alignment == RaycastAlignment::Any || (alignment == RaycastAlignment::Horizontal ? up >= level : up <= upright);
}

/// y along the normal. On a floor -z heads as the ray does, on a wall it points up.
Eigen::Matrix4f surfaceAxes(const Vector3f& point, const Vector3f& normal, const Vector3f& direction) {
    Vector3f heading = Vector3f::UnitY();
    if (std::abs(normal.y()) > 0.7f) {
        heading = {direction.x(), 0, direction.z()};
        if (heading.norm() < 0.01f * direction.norm()) heading = -Vector3f::UnitZ();   // straight down
    }
    Eigen::Matrix4f transform = Eigen::Matrix4f::Identity();
    const Vector3f back = -(heading - heading.dot(normal) * normal).normalized();
    transform.col(0).head<3>() = normal.cross(back), transform.col(1).head<3>() = normal;
    transform.col(2).head<3>() = back, transform.col(3).head<3>() = point;
    return transform;
}

bool holds(const Anchor& anchor, const Vector3f& point, float reach) {
    const Vector3f local = (anchor.transform.inverse() * point.homogeneous()).head<3>();
    return anchor.plane && std::abs(local.y()) <= reach && std::abs(local.x()) <= anchor.plane->extent.x() / 2 && std::abs(local.z()) <= anchor.plane->extent.y() / 2;
}

/// Metres to a triangle that the ray crosses; infinite when it passes.
float distanceTo(const Vector3f& a, const Vector3f& b, const Vector3f& c, const Vector3f& origin, const Vector3f& direction) {
    const Vector3f ab = b - a, ac = c - a, p = direction.cross(ac);
    const float area = ab.dot(p);
    if (std::abs(area) < 1e-12f) return INFINITY;
    const Vector3f from = origin - a, q = from.cross(ab);
    const float u = from.dot(p) / area, v = direction.dot(q) / area, distance = ac.dot(q) / area;
    return u >= 0 && v >= 0 && u + v <= 1 && distance > 0 ? distance : INFINITY;
}
}

RaycastQuery Frame::raycastQuery(const Eigen::Vector2f& pictureFraction, RaycastTarget target, RaycastAlignment alignment) const {
    const float x = pictureFraction.x() * float(imageWidth) - 0.5f, y = pictureFraction.y() * float(imageHeight) - 0.5f;
    const Vector3f inCamera((x - intrinsics(0, 2)) / intrinsics(0, 0), -(y - intrinsics(1, 2)) / intrinsics(1, 1), -1);
    return {worldFromCamera.col(3).head<3>(), (worldFromCamera.topLeftCorner<3, 3>() * inCamera).normalized(), target, alignment};
}

std::vector<RaycastResult> Session::raycast(const RaycastQuery& query) const {
    struct Found {
        float distance;
        Vector3f normal;
        const Anchor* anchor = nullptr;
    };
    const Vector3f direction = query.direction.normalized();
    std::optional<Found> found;
    auto keepNearest = [&](const Found& other) { if (other.distance > 0 && (!found || other.distance < found->distance)) found = other; };

    if (query.target == RaycastTarget::EstimatedPlane && surface_)
        if (const auto hit = surface_->hit(query.origin, direction)) keepNearest({(hit->point - query.origin).dot(direction), hit->normal});
    if (found) {
        for (const Anchor& anchor : anchors_)
            if (anchor.plane && std::abs(anchor.transform.col(1).head<3>().dot(found->normal)) > level && holds(anchor, query.origin + found->distance * direction, onPlane)) found->anchor = &anchor;
    } else {
        for (const Anchor& anchor : anchors_) {
            if (!anchor.plane) continue;
            const Vector3f normal = anchor.transform.col(1).head<3>();
            const float distance = normal.dot(anchor.transform.col(3).head<3>() - query.origin) / normal.dot(direction);
            if (std::isfinite(distance) && holds(anchor, query.origin + distance * direction, onPlane)) keepNearest({distance, normal, &anchor});
        }
    }
    if (!found && query.target == RaycastTarget::EstimatedPlane && current_)
        for (const auto& mesh : current_->meshAnchors) {
            const Eigen::Matrix4f meshFromWorld = mesh->transform.inverse();
            const Vector3f origin = (meshFromWorld * query.origin.homogeneous()).head<3>(), way = meshFromWorld.topLeftCorner<3, 3>() * direction;
            auto vertex = [&](size_t i) { return Vector3f(Eigen::Map<const Vector3f>(&mesh->vertices[size_t(mesh->faces[i]) * 3])); };
            for (size_t i = 0; i + 2 < mesh->faces.size(); i += 3) {
                const Vector3f a = vertex(i), b = vertex(i + 1), c = vertex(i + 2);
                const float distance = distanceTo(a, b, c, origin, way);
                if (distance < INFINITY) keepNearest({distance, mesh->transform.topLeftCorner<3, 3>() * (b - a).cross(c - a).normalized()});
            }
        }
    if (!found || !isAligned(found->normal, query.alignment)) return {};
    if (found->normal.dot(direction) > 0) found->normal *= -1;
    RaycastResult result{surfaceAxes(query.origin + found->distance * direction, found->normal, direction), {}};
    if (found->anchor) result.anchor = *found->anchor;
    return {result};
}

std::shared_ptr<TrackedRaycast> Session::trackedRaycast(const RaycastQuery& query, TrackedRaycast::Update update) {
    auto raycast = std::make_shared<TrackedRaycast>(query, std::move(update));
    raycasts_.push_back(raycast);
    return raycast;
}

/// The middle one of the last results along the ray, so that single bad frames don't count.
void Session::updateRaycasts() {
    std::erase_if(raycasts_, [](const auto& raycast) { return raycast.expired() || !raycast.lock()->update_; });
    for (const auto& weak : std::vector(raycasts_)) {
        const auto raycast = weak.lock();
        if (!raycast || !raycast->update_) continue;   // an update of another has ended it
        const RaycastQuery& query = raycast->query_;
        const Vector3f direction = query.direction.normalized();
        std::optional<RaycastResult> result;
        if (!raycast->told_) {
            if (const auto results = this->raycast(query); !results.empty()) result = results.front();
        } else if (surface_) {
            const auto hit = surface_->hitNear(raycast->told_->worldTransform.col(3).head<3>(), query.origin, direction);
            if (hit && isAligned(hit->normal, query.alignment)) result = RaycastResult{surfaceAxes(hit->point, hit->normal, direction), raycast->told_->anchor};
        }
        if (!result) continue;
        auto& recent = raycast->recent_;
        recent.push_back(*result);
        if (recent.size() > remembered) recent.erase(recent.begin());
        std::vector<RaycastResult> sorted = recent;
        auto along = [&](const RaycastResult& one) { return direction.dot(one.worldTransform.col(3).head<3>()); };
        std::nth_element(sorted.begin(), sorted.begin() + ptrdiff_t(sorted.size() / 2), sorted.end(), [&](const auto& a, const auto& b) { return along(a) < along(b); });
        const RaycastResult& middle = sorted[sorted.size() / 2];
        if (raycast->told_ && (middle.worldTransform.col(3) - raycast->told_->worldTransform.col(3)).norm() <= trembling) continue;
        raycast->told_ = middle;
        TrackedRaycast::Update(raycast->update_)({middle});
    }
}

}
