#pragma once

#include <Eigen/Core>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

namespace ar {

/// A level or upright piece of a surface.
struct Plane {
    bool horizontal = true;                                   ///< else vertical
    Eigen::Vector2f extent = Eigen::Vector2f::Zero();         ///< metres along the anchor's x and z axes
    float weight = 0;                                         ///< the more, the better it is known
};

/// A place in the session's world that stays known. The same anchor keeps its `id` while the rest is improved.
struct Anchor {
    uint64_t id = newId();
    Eigen::Matrix4f transform = Eigen::Matrix4f::Identity();   ///< world from anchor; of a plane: its middle, y along its normal
    std::optional<Plane> plane;                                ///< of those that the session found

    static uint64_t newId() {
        static std::atomic<uint64_t> last = 0;
        return ++last;
    }
};

enum class RaycastTarget {
    ExistingPlane,    ///< planes that the session has found, as far as they were seen
    EstimatedPlane,   ///< any surface that is about even around the point
};
enum class RaycastAlignment { Horizontal, Vertical, Any };

/// A ray in the session's world. A surface counts as horizontal or vertical within 10°; a ceiling is neither.
struct RaycastQuery {
    Eigen::Vector3f origin, direction;
    RaycastTarget target = RaycastTarget::EstimatedPlane;
    RaycastAlignment alignment = RaycastAlignment::Any;
};

struct RaycastResult {
    /// World from surface: the hit, with y along the surface's normal and -z heading as the ray does, so that it never
    /// depends on how the camera is held.
    Eigen::Matrix4f worldTransform = Eigen::Matrix4f::Identity();
    std::optional<Anchor> anchor;   ///< the plane that was hit
};

/// Follows the surface that a ray met up and down, while further frames show it better. Ends with `stop`, or when nobody holds it.
class TrackedRaycast {
public:
    using Update = std::function<void(const std::vector<RaycastResult>&)>;

    TrackedRaycast(const RaycastQuery& query, Update update) : query_(query), update_(std::move(update)) {}
    void stop() { update_ = nullptr; }
    const RaycastQuery& query() const { return query_; }

private:
    friend class Session;
    RaycastQuery query_;
    Update update_;
    std::vector<RaycastResult> recent_;                       ///< the newest last
    std::optional<RaycastResult> told_;
};

}
