#pragma once

#include "platform/ar/simulated/SimulatedScene.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace ar {

/// A colour as a designer writes it, in linear light.
inline Eigen::Vector3f rgb(int hex) {
    auto channel = [&](int shift) { return std::pow(float(hex >> shift & 255) / 255, 2.2f); };
    return {channel(16), channel(8), channel(0)};
}

/// Turns about y, then tilts about the x and the z axis of the body, in degrees.
inline Eigen::Matrix3f turned(float yaw, float tiltX = 0, float tiltZ = 0) {
    const float degree = float(M_PI / 180);
    return (Eigen::AngleAxisf(yaw * degree, Eigen::Vector3f::UnitY()) * Eigen::AngleAxisf(tiltX * degree, Eigen::Vector3f::UnitX()) *
            Eigen::AngleAxisf(tiltZ * degree, Eigen::Vector3f::UnitZ())).toRotationMatrix();
}

/// Puts a scene together: first the room, then its lamps and solids, by groups that `place` sets down.
/// Sizes are half sizes in metres, colours as in `rgb`.
struct SceneBuilder {
    using Vector3f = Eigen::Vector3f;
    SimulatedScene scene;
    Eigen::Matrix3f turn = Eigen::Matrix3f::Identity();   ///< of the group being built
    Vector3f at = Vector3f::Zero();                       ///< its place

    void place(Vector3f where, float yaw = 0) { at = where, turn = turned(yaw); }

    Solid& add(Shape shape, Vector3f centre, Vector3f half, Paint paint, int first, int second, const Eigen::Matrix3f& own = Eigen::Matrix3f::Identity()) {
        Solid s;
        s.shape = shape, s.paint = paint;
        s.centre = at + turn * centre;
        s.localFromWorld = (turn * own).transpose();
        s.half = half;
        s.first = rgb(first), s.second = rgb(second);
        s.grain = uint32_t(scene.solids_.size() + 1) * 0x9e3779b9u;
        scene.solids_.push_back(s);
        return scene.solids_.back();
    }
    Solid& box(Vector3f centre, Vector3f half, Paint paint, int first, int second, float round = 0.004f, const Eigen::Matrix3f& own = Eigen::Matrix3f::Identity()) {
        Solid& s = add(Shape::Box, centre, half, paint, first, second, own);
        s.round = std::min(round, half.minCoeff());
        return s;
    }
    Solid& cylinder(Vector3f centre, float radius, float halfHeight, Paint paint, int first, int second, float round = 0.003f, const Eigen::Matrix3f& own = Eigen::Matrix3f::Identity()) {
        Solid& s = add(Shape::Ring, centre, {radius, halfHeight, radius}, paint, first, second, own);
        s.round = std::min({round, radius, halfHeight});
        return s;
    }
    /// A wall of `thick` metres turned at `radius`: tubes, rims, and with equal sizes and rounding a ring.
    Solid& tube(Vector3f centre, float radius, float thick, float halfHeight, Paint paint, int first, int second, const Eigen::Matrix3f& own = Eigen::Matrix3f::Identity()) {
        Solid& s = add(Shape::Ring, centre, {thick / 2, halfHeight, thick / 2}, paint, first, second, own);
        s.radius = radius, s.round = std::min(thick / 2, halfHeight) * 0.98f;
        return s;
    }
    /// A limb from `a` to `b`.
    Solid& limb(Vector3f a, float radiusA, Vector3f b, float radiusB, Paint paint, int first, int second, float blend = 0) {
        Vector3f along = b - a;
        Solid& s = add(Shape::Cone, (a + b) / 2, {radiusA, along.norm() / 2, radiusB}, paint, first, second,
                       Eigen::Quaternionf::FromTwoVectors(Vector3f::UnitY(), along).toRotationMatrix());
        s.blend = blend;
        return s;
    }
    Solid& ball(Vector3f centre, float radius, Paint paint, int first, int second, float blend = 0) {
        return limb(centre - Vector3f(0, 0.0005f, 0), radius, centre + Vector3f(0, 0.0005f, 0), radius, paint, first, second, blend);
    }
    void lamp(Vector3f centre, Vector3f half, Vector3f across, Vector3f along, float power, int tint = 0xfff0dc) {
        box(centre, half, Paint::Glow, 0xffffff, 0xffffff).first = rgb(tint) * 1.1f;
        scene.lamps_.push_back({at + turn * centre, turn * across, turn * along, rgb(tint) * power});
    }
    struct Coat {
        Paint paint;
        int first, second;
        float scale = 1;
    };
    /// The room around everything: walls at -x, +x, the floor, the ceiling, walls at -z, +z.
    void room(Vector3f half, std::array<Coat, 6> coats) {
        for (const Coat& coat : coats) {
            Solid& s = add(Shape::Box, {0, half.y(), 0}, half, coat.paint, coat.first, coat.second);
            s.scale = coat.scale;
        }
    }

    /// All so far; the first six are the walls.
    std::vector<Solid>& solids() { return scene.solids_; }
    /// What the scene is about.
    void setSubject(const Eigen::AlignedBox3f& box) { scene.subject_ = box; }
    /// Tells what melts together, which distances in `scene` need. `finish` does it as well.
    void groupSolids();
    /// The scene as it stands, under that name. The builder is empty afterwards.
    std::shared_ptr<const SimulatedScene> finish(const std::string& name, SimulatedScene::Light light);

    void furnishedRoom();
    void tableTop();
    void corridor();
    void foot();
    void figure();
    void plant(float size);
    void chair(int cloth, int other);
};

}
