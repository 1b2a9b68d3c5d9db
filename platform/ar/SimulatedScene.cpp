#include "platform/ar/SimulatedScene.h"

#include "core/base/Parallel.h"
#include "platform/ar/SolidMath.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <mutex>

namespace ar {
namespace {
using Eigen::Vector3f;
constexpr int lanes = SimulatedScene::Rays::count;
constexpr size_t walls = 6;          // the first solids are the room's six faces: one box, six paints
constexpr float touching = 1e-4f;   // metres from a surface at which a ray has met it

struct Lane {
    alignas(64) float v[lanes];
};

template <Shape shape>
void lower(const SolidNumbers& s, int number, float blend, const Lane& x, const Lane& y, const Lane& z, Lane& d, int* nearest) {
    for (int i = 0; i < lanes; ++i) {
        float lx, ly, lz;
        s.toLocal(x.v[i], y.v[i], z.v[i], lx, ly, lz);
        float own = solidDistance<shape>(s, lx, ly, lz);
        float before = d.v[i];
        nearest[i] = own < before ? number : nearest[i];
        // Two surfaces closer than `blend` melt into one.
        float h = most(blend - absolute(own - before), 0.f);
        d.v[i] = least(own, before) - h * h * (0.25f / most(blend, 1e-9f));
    }
}

// Distance of every point to the listed solids, the room not among them.
inline void distances(const Solid* solids, const uint16_t* list, int count, const Lane& x, const Lane& y, const Lane& z, Lane& d, int* nearest) {
    Lane done;   // the groups before this one
    for (int i = 0; i < lanes; ++i) done.v[i] = d.v[i] = 1e9f;
    for (int k = 0; k < count; ++k) {
        const Solid& solid = solids[list[k]];
        if (k && solid.group != solids[list[k - 1]].group)
            for (int i = 0; i < lanes; ++i) done.v[i] = least(done.v[i], d.v[i]), d.v[i] = 1e9f;
        SolidNumbers numbers(solid);
        switch (solid.shape) {
        case Shape::Box: lower<Shape::Box>(numbers, list[k], solid.blend, x, y, z, d, nearest); break;
        case Shape::Ring: lower<Shape::Ring>(numbers, list[k], solid.blend, x, y, z, d, nearest); break;
        case Shape::Cone: lower<Shape::Cone>(numbers, list[k], solid.blend, x, y, z, d, nearest); break;
        }
    }
    for (int i = 0; i < lanes; ++i) d.v[i] = least(done.v[i], d.v[i]);
}

[[gnu::flatten, gnu::target_clones("arch=x86-64-v3", "default")]]
void distancesOf(const Solid* solids, const uint16_t* list, int count, const Lane& x, const Lane& y, const Lane& z, Lane& d, int* nearest) {
    distances(solids, list, count, x, y, z, d, nearest);
}

// Where each ray enters and leaves a solid's box, widened by `margin`.
void crossBox(const Solid& solid, float margin, const float* origin, const SimulatedScene::Rays& rays, Lane& enter, Lane& leave) {
    SolidNumbers n(solid);
    float ox, oy, oz;
    n.toLocal(origin[0], origin[1], origin[2], ox, oy, oz);
    const Eigen::Vector3f half = solid.extent();
    const float hx = half.x() + margin, hy = half.y() + margin, hz = half.z() + margin;
    const float* m = n.m;
    auto inverse = [](float slope) { return 1 / (absolute(slope) < 1e-9f ? 1e-9f : slope); };
    for (int i = 0; i < lanes; ++i) {
        float x = rays.x[i], y = rays.y[i], z = rays.z[i];
        float ix = inverse(m[0] * x + m[1] * y + m[2] * z), iy = inverse(m[3] * x + m[4] * y + m[5] * z), iz = inverse(m[6] * x + m[7] * y + m[8] * z);
        float mx = -ox * ix, my = -oy * iy, mz = -oz * iz, ax = hx * absolute(ix), ay = hy * absolute(iy), az = hz * absolute(iz);
        enter.v[i] = most(most(mx - ax, my - ay), most(mz - az, 0.f));
        leave.v[i] = least(least(mx + ax, my + ay), mz + az);
    }
}

// Shortens the rays that meet the listed solids. Those that melt into each other stand side by side
// and are met together: each ray walks by the distance that is free for certain, within their boxes.
// `coarse` takes slightly rounded edges as sharp.
[[gnu::flatten, gnu::target_clones("arch=x86-64-v3", "default")]]
void march(const Solid* solids, const uint16_t* list, int count, const float* origin, bool coarse, SimulatedScene::Rays& rays) {
    Lane enter, leave, t, end, x, y, z, d;
    for (int first = 0, next; first < count; first = next) {
        next = first + 1;
        const Solid& one = solids[list[first]];
        crossBox(one, one.blend, origin, rays, t, end);
        for (; next < count && solids[list[next]].group == one.group; ++next) {
            crossBox(solids[list[next]], solids[list[next]].blend, origin, rays, enter, leave);
            for (int i = 0; i < lanes; ++i) {
                bool meets = enter.v[i] < leave.v[i], met = t.v[i] < end.v[i];
                t.v[i] = meets ? (met ? least(t.v[i], enter.v[i]) : enter.v[i]) : t.v[i];
                end.v[i] = meets ? (met ? most(end.v[i], leave.v[i]) : leave.v[i]) : end.v[i];
            }
        }
        int near = 0;
        for (int i = 0; i < lanes; ++i) {
            end.v[i] = least(end.v[i], rays.distance[i]);
            near += t.v[i] < end.v[i];
        }
        if (!near) continue;
        alignas(64) int nearest[lanes];
        for (int i = 0; i < lanes; ++i) nearest[i] = list[first];
        for (int i = 0; i < lanes; ++i) d.v[i] = 0;
        const bool sharp = one.shape == Shape::Box && next == first + 1 && one.round <= (coarse ? 0.006f : 0.f);
        for (int step = 0; step < 100 && !sharp; ++step) {
            for (int i = 0; i < lanes; ++i) {
                x.v[i] = origin[0] + t.v[i] * rays.x[i];
                y.v[i] = origin[1] + t.v[i] * rays.y[i];
                z.v[i] = origin[2] + t.v[i] * rays.z[i];
            }
            distances(solids, list + first, next - first, x, y, z, d, nearest);
            int moving = 0;
            for (int i = 0; i < lanes; ++i) {
                int goes = (d.v[i] > touching) & (t.v[i] < end.v[i]);
                t.v[i] += goes ? d.v[i] : 0.f;
                moving += goes;
            }
            if (!moving) break;
        }
        for (int i = 0; i < lanes; ++i) {
            bool met = (t.v[i] < end.v[i]) & (d.v[i] < 4 * touching);   // else it only passed by closely
            rays.solid[i] = met ? nearest[i] : rays.solid[i];
            rays.distance[i] = met ? t.v[i] : rays.distance[i];
        }
    }
}

// Round the y axis: 0 to 1, nearly even.
inline float turn(float x, float z) {
    float q = x / (absolute(x) + absolute(z) + 1e-9f);
    return (z >= 0 ? 1 - q : 3 + q) * 0.25f;
}

// The place on a solid's surface, and (u, v), -1 to 1, on the face's light map.
inline void place(const Solid& solid, const SolidNumbers& n, float x, float y, float z, Spot& spot, float& u, float& v) {
    spot.x = x, spot.y = y, spot.z = z;
    if (solid.shape == Shape::Box) {
        float ax = absolute(x) - n.hx, ay = absolute(y) - n.hy, az = absolute(z) - n.hz;
        bool onX = ax >= ay && ax >= az, onY = !onX && ay >= az;
        spot.s = onX ? z : x, spot.t = onY ? z : y;
        u = spot.s / (onX ? n.hz : n.hx), v = spot.t / (onY ? n.hz : n.hy);
        spot.face = onX ? (x > 0) : onY ? 2 + (y > 0) : 4 + (z > 0);
    } else if (solid.shape == Shape::Ring) {
        float r = std::sqrt(x * x + z * z) - n.radius, a = turn(x, z);
        bool side = absolute(r) - n.hx >= absolute(y) - n.hy;
        spot.s = side ? a * 6.2832f * (n.radius + n.hx) : x, spot.t = side ? y : z;
        u = 2 * a - 1, v = side ? y / n.hy : n.radius > 0 ? r / n.hx : 2 * r / n.hx - 1;
        spot.face = side ? (r > 0) : 2 + (y > 0);
    } else {
        float a = turn(x, z), reach = n.hy + most(n.hx, n.hz);
        spot.s = a * 6.2832f * most(n.hx, n.hz), spot.t = y;
        u = 2 * a - 1, v = y / reach;
        spot.face = 0;
    }
}

struct Placed {
    alignas(64) float x[lanes], y[lanes], z[lanes], s[lanes], t[lanes], u[lanes], v[lanes];
    alignas(64) int face[lanes];
};

template <Paint paint>
void colourAll(const Solid& solid, const Placed& p, const float* width, float* r, float* g, float* b) {
    const Rgb first{solid.first.x(), solid.first.y(), solid.first.z()}, second{solid.second.x(), solid.second.y(), solid.second.z()};
    const float scale = solid.scale;
    for (int i = 0; i < lanes; ++i) {
        Rgb c = paintColour<paint>(Spot{p.x[i], p.y[i], p.z[i], p.s[i], p.t[i], width[i], p.face[i]}, first, second, scale, solid);
        r[i] = c.r, g[i] = c.g, b[i] = c.b;
    }
}

[[gnu::flatten, gnu::target_clones("arch=x86-64-v3", "default")]]
void paintSolid(const Solid& solid, const SimulatedScene::Spots& spots, Placed& placed, float* r, float* g, float* b) {
    SolidNumbers numbers(solid);
    auto placeAll = [&](auto) {
        for (int i = 0; i < lanes; ++i) {
            float x, y, z;
            numbers.toLocal(spots.x[i], spots.y[i], spots.z[i], x, y, z);
            Spot spot;
            place(solid, numbers, x, y, z, spot, placed.u[i], placed.v[i]);
            placed.x[i] = x, placed.y[i] = y, placed.z[i] = z, placed.s[i] = spot.s, placed.t[i] = spot.t, placed.face[i] = spot.face;
        }
    };
    placeAll(0);
    switch (solid.paint) {
#define PAINT(name) case Paint::name: colourAll<Paint::name>(solid, placed, spots.width, r, g, b); break;
        PAINT(Plaster) PAINT(Wallpaper) PAINT(Planks) PAINT(Wood) PAINT(Lacquer) PAINT(Fabric) PAINT(Rug) PAINT(Books) PAINT(Painting)
        PAINT(Brick) PAINT(Terrazzo) PAINT(Glaze) PAINT(Print) PAINT(Skin) PAINT(Leaf) PAINT(Metal) PAINT(Glow)
#undef PAINT
    }
}

// A fixed, even set of directions or places: the golden ratio's steps.
float golden(int i) { return float(i) * 0.61803399f - std::floor(float(i) * 0.61803399f); }
}

float displayed(float light) {
    light = std::max(0.f, light);
    float kept = light < 0.6f ? light : 0.6f + 0.4f * (1 - std::exp(-(light - 0.6f) / 0.4f));   // highlights roll off
    return kept <= 0.0031308f ? 12.92f * kept : 1.055f * std::pow(kept, 1 / 2.4f) - 0.055f;
}

void SimulatedScene::trace(const Vector3f& origin, Rays& rays, bool coarse) const {
    // The wall behind everything.
    const Solid& room = solids_[0];
    const Vector3f low = room.centre - room.half - origin, high = room.centre + room.half - origin;
    Vector3f axis = Vector3f::Zero();
    for (int i = 0; i < lanes; ++i) {
        float tx = (rays.x[i] > 0 ? high.x() : low.x()) / (absolute(rays.x[i]) < 1e-9f ? 1e-9f : rays.x[i]);
        float ty = (rays.y[i] > 0 ? high.y() : low.y()) / (absolute(rays.y[i]) < 1e-9f ? 1e-9f : rays.y[i]);
        float tz = (rays.z[i] > 0 ? high.z() : low.z()) / (absolute(rays.z[i]) < 1e-9f ? 1e-9f : rays.z[i]);
        tx = absolute(tx), ty = absolute(ty), tz = absolute(tz);
        rays.distance[i] = least(tx, least(ty, tz));
        rays.solid[i] = tx <= ty && tx <= tz ? (rays.x[i] > 0) : ty <= tz ? 2 + (rays.y[i] > 0) : 4 + (rays.z[i] > 0);
        axis += Vector3f(rays.x[i], rays.y[i], rays.z[i]);
    }
    axis.normalize();
    float cosine = 1;
    for (int i = 0; i < lanes; ++i) cosine = least(cosine, axis.x() * rays.x[i] + axis.y() * rays.y[i] + axis.z() * rays.z[i]);
    const bool wide = cosine < 0.5f;
    const float spread = wide ? 0 : std::sqrt(most(0.f, 1 - cosine * cosine)) / cosine;

    // Solids whose box the bundle of rays may touch.
    std::vector<uint16_t> list(solids_.size());
    int count = 0;
    for (size_t s = walls; s < solids_.size(); ++s) {
        const Solid& solid = solids_[s];
        if (wide) {
            list[size_t(count++)] = uint16_t(s);
            continue;
        }
        Vector3f half = solid.extent(), to = solid.centre - origin;
        float size = half.norm() + solid.blend, ahead = to.dot(axis), reach = size + spread * (std::abs(ahead) + size);
        if (ahead < -size || to.squaredNorm() - ahead * ahead > reach * reach) continue;
        Vector3f from = solid.localFromWorld * -to, along = solid.localFromWorld * axis;
        float far = from.norm() + half.norm();
        half.array() += far * spread + solid.blend + 0.001f;
        float enter = 0, leave = 1e9f;
        for (int k = 0; k < 3; ++k) {
            float slope = std::abs(along[k]) < 1e-9f ? 1e-9f : along[k];
            float a = (-half[k] - from[k]) / slope, b = (half[k] - from[k]) / slope;
            enter = std::max(enter, std::min(a, b)), leave = std::min(leave, std::max(a, b));
        }
        if (enter <= leave) list[size_t(count++)] = uint16_t(s);
    }
    march(solids_.data(), list.data(), count, origin.data(), coarse, rays);
}

Vector3f SimulatedScene::LightMap::at(int face, float u, float v) const {
    const Face& f = faces[size_t(face)];
    float x = std::clamp((u * 0.5f + 0.5f) * float(f.width) - 0.5f, 0.f, float(f.width - 1));
    float y = std::clamp((v * 0.5f + 0.5f) * float(f.height) - 0.5f, 0.f, float(f.height - 1));
    int ix = std::min(int(x), f.width - 2), iy = std::min(int(y), f.height - 2);
    x -= float(ix), y -= float(iy);
    const Vector3f* row = &texels[f.first + size_t(iy) * f.width + ix];
    return (row[0] * (1 - x) + row[1] * x) * (1 - y) + (row[f.width] * (1 - x) + row[f.width + 1] * x) * y;
}

void SimulatedScene::paint(Spots& spots) const {
    Placed placed;
    alignas(64) float r[lanes], g[lanes], b[lanes];
    uint64_t left = ~uint64_t(0);
    while (left) {
        const int number = spots.solid[std::countr_zero(left)];
        const Solid& solid = solids_[size_t(number)];
        paintSolid(solid, spots, placed, r, g, b);
        for (int i = 0; i < lanes; ++i) {
            if (spots.solid[i] != number) continue;
            left &= ~(uint64_t(1) << i);
            Vector3f light = Vector3f::Ones();
            if (solid.paint != Paint::Glow) {
                if (!light_.empty()) light = light_[size_t(number)].at(placed.face[i], placed.u[i], placed.v[i]);
                else light *= 0.8f + 0.05f * float(placed.face[i] % 4);
            }
            spots.r[i] = r[i] * light.x(), spots.g[i] = g[i] * light.y(), spots.b[i] = b[i] * light.z();
            spots.face[i] = placed.face[i];
        }
    }
}

float SimulatedScene::solidDistanceAt(size_t solid, const Vector3f& point) const {
    const Solid& s = solids_[solid];
    Vector3f p = s.localFromWorld * (point - s.centre);
    SolidNumbers numbers(s);
    float d = s.shape == Shape::Box    ? solidDistance<Shape::Box>(numbers, p.x(), p.y(), p.z())
              : s.shape == Shape::Ring ? solidDistance<Shape::Ring>(numbers, p.x(), p.y(), p.z())
                                       : solidDistance<Shape::Cone>(numbers, p.x(), p.y(), p.z());
    return solid < walls ? -d : d;
}

float SimulatedScene::distance(const Vector3f& point) const {
    float d = 1e9f, done = solidDistanceAt(0, point);
    for (size_t s = walls; s < solids_.size(); ++s) {
        float own = solidDistanceAt(s, point), blend = solids_[s].blend;
        if (solids_[s].group != solids_[s - 1].group) done = std::min(done, d), d = 1e9f;
        float h = std::max(blend - std::abs(own - d), 0.f);
        d = std::min(own, d) - (blend > 0 ? h * h * 0.25f / blend : 0);
    }
    return std::min(d, done);
}

int SimulatedScene::nearestSolid(const Vector3f& point) const {
    Vector3f q = (point - solids_[0].centre).cwiseAbs() - solids_[0].half;
    int axis;
    float least = std::abs(q.maxCoeff(&axis));
    int best = 2 * axis + (point[axis] > solids_[0].centre[axis]);
    for (size_t s = walls; s < solids_.size(); ++s)
        if (float d = std::abs(solidDistanceAt(s, point)); d < least) least = d, best = int(s);
    return best;
}

Vector3f SimulatedScene::colour(const Vector3f& point) const {
    Spots spots;
    int solid = nearestSolid(point);
    for (int i = 0; i < lanes; ++i) {
        spots.x[i] = point.x(), spots.y[i] = point.y(), spots.z[i] = point.z();
        spots.width[i] = 0, spots.solid[i] = solid;
    }
    paint(spots);
    return {displayed(spots.r[0]), displayed(spots.g[0]), displayed(spots.b[0])};
}

Eigen::AlignedBox3f SimulatedScene::bounds() const {
    return {solids_[0].centre - solids_[0].half, solids_[0].centre + solids_[0].half};
}

// ---- light

Vector3f SimulatedScene::lampLight(const Vector3f& point, const Vector3f& normal) const {
    Vector3f sum = Vector3f::Zero();
    for (const Lamp& lamp : lamps_) {
        if ((lamp.centre - point).dot(normal) < -(lamp.across.norm() + lamp.along.norm())) continue;
        Rays rays;
        float reach[lanes], weight[lanes];
        Vector3f face = lamp.across.cross(lamp.along).normalized();
        for (int i = 0; i < lanes; ++i) {
            float u = 2 * (float(i) + 0.5f) / lanes - 1, v = 2 * golden(i) - 1;
            Vector3f to = lamp.centre + u * lamp.across + v * lamp.along - point;
            reach[i] = to.norm();
            to /= reach[i];
            rays.x[i] = to.x(), rays.y[i] = to.y(), rays.z[i] = to.z();
            weight[i] = std::max(0.f, to.dot(normal)) * std::abs(to.dot(face)) / (reach[i] * reach[i] + 0.05f);
        }
        trace(point, rays, true);
        float seen = 0;
        for (int i = 0; i < lanes; ++i) seen += rays.distance[i] > reach[i] - 0.05f ? weight[i] : 0;
        sum += lamp.power * (seen / lanes);
    }
    return sum;
}

Vector3f SimulatedScene::bouncedLight(const Vector3f& point, const Vector3f& normal) const {
    Vector3f side = normal.unitOrthogonal(), up = normal.cross(side);
    Rays rays;
    for (int i = 0; i < lanes; ++i) {
        float r = std::sqrt((float(i) + 0.5f) / lanes), a = 6.2831853f * golden(i);
        Vector3f d = r * std::cos(a) * side + r * std::sin(a) * up + std::sqrt(1 - r * r) * normal;
        rays.x[i] = d.x(), rays.y[i] = d.y(), rays.z[i] = d.z();
    }
    trace(point, rays, true);
    Vector3f sum = Vector3f::Zero();
    for (int i = 0; i < lanes; ++i) {
        const Solid& solid = solids_[size_t(rays.solid[i])];
        if (solid.paint == Paint::Glow) continue;   // counted as a lamp
        Vector3f local = solid.localFromWorld * (point + rays.distance[i] * Vector3f(rays.x[i], rays.y[i], rays.z[i]) - solid.centre);
        Spot spot;
        float u, v;
        place(solid, SolidNumbers(solid), local.x(), local.y(), local.z(), spot, u, v);
        sum += (0.7f * solid.first + 0.3f * solid.second).cwiseProduct(light_[size_t(rays.solid[i])].at(spot.face, u, v));
    }
    return sum / lanes;
}

void SimulatedScene::bakeLight() {
    struct Texel {
        size_t solid, slot;
        Vector3f point, normal;
        bool free;
    };
    std::vector<Texel> texels;
    light_.assign(solids_.size(), {});
    for (size_t s = 0; s < solids_.size(); ++s) {
        const Solid& solid = solids_[s];
        const Vector3f h = solid.half;
        const Eigen::Matrix3f worldFromLocal = solid.localFromWorld.transpose();
        LightMap& map = light_[s];
        int faces = solid.shape == Shape::Box ? 6 : solid.shape == Shape::Ring ? 4 : 1;
        for (int f = 0; f < faces; ++f) {
            float wide, high, round = 6.2832f * (solid.radius + std::max(h.x(), solid.shape == Shape::Cone ? h.z() : 0.f));
            if (solid.shape == Shape::Box) wide = 2 * (f < 2 ? h.z() : h.x()), high = 2 * (f / 2 == 1 ? h.z() : h.y());
            else wide = round, high = solid.shape == Shape::Cone ? 2 * (h.y() + std::max(h.x(), h.z())) : f < 2 ? 2 * h.y() : 2 * h.x();
            auto grid = [&](float length, int fewest) { return std::clamp(int(length / (length > 1.5f ? 0.05f : 0.02f)), fewest, 160); };
            if (s < walls && size_t(f) != s) wide = high = 0;   // painted by another of the six
            LightMap::Face face{grid(wide, solid.shape == Shape::Box ? 3 : 12), grid(high, 3), map.texels.size()};
            map.faces.push_back(face);
            map.texels.resize(face.first + size_t(face.width) * face.height, Vector3f::Zero());
            for (int y = 0; y < face.height && wide > 0; ++y)
                for (int x = 0; x < face.width; ++x) {
                    float u = 2 * (x + 0.5f) / face.width - 1, v = 2 * (y + 0.5f) / face.height - 1;
                    Vector3f p;
                    if (solid.shape == Shape::Box) {
                        float side = f % 2 ? 1 : -1;
                        p = f < 2 ? Vector3f(side * h.x(), v * h.y(), u * h.z()) : f < 4 ? Vector3f(u * h.x(), side * h.y(), v * h.z())
                                                                                        : Vector3f(u * h.x(), v * h.y(), side * h.z());
                    } else {
                        float q = (u * 0.5f + 0.5f) * 4, dx = q < 2 ? 1 - q : q - 3, dz = (q < 2 ? 1 : -1) * (1 - std::abs(dx));
                        Vector3f out = Vector3f(dx, 0, dz).normalized();
                        if (solid.shape == Shape::Ring) {
                            float r = f < 2 ? (f == 1 ? h.x() : -h.x()) : solid.radius > 0 ? v * h.x() : (v * 0.5f + 0.5f) * h.x();
                            p = out * std::max(0.f, solid.radius + r);
                            p.y() = f < 2 ? v * h.y() : f == 3 ? h.y() : -h.y();
                        } else {
                            float reach = std::max(h.x(), h.z());
                            p = out * (reach * 1.5f);
                            p.y() = v * (h.y() + reach);
                            for (int i = 0; i < 40; ++i) {   // inwards until it touches
                                float d = solidDistance<Shape::Cone>(SolidNumbers(solid), p.x(), p.y(), p.z());
                                if (d < touching || p.dot(out) - d < 0) break;
                                p -= out * d;
                            }
                        }
                    }
                    Vector3f world = worldFromLocal * p + solid.centre, normal;
                    for (int k = 0; k < 3; ++k) {
                        Vector3f e = Vector3f::Unit(k) * 0.002f;
                        normal[k] = solidDistanceAt(s, world + e) - solidDistanceAt(s, world - e);
                    }
                    normal = normal.norm() > 1e-6f ? Vector3f(normal.normalized()) : Vector3f::UnitY();
                    // Rounded edges lie within the box: come down onto them from outside.
                    world += normal * (0.004f - solidDistanceAt(s, world));
                    if (s >= walls && (solid.blend > 0 || (s + 1 < solids_.size() && solids_[s + 1].group == solid.group)))
                        for (int i = 0; i < 6; ++i) {   // out of what melts over it
                            float d = distance(world);
                            if (d < -0.02f || d > 0.003f) break;
                            for (int k = 0; k < 3; ++k) {
                                Vector3f e = Vector3f::Unit(k) * 0.002f;
                                normal[k] = distance(world + e) - distance(world - e);
                            }
                            if (normal.norm() < 1e-6f) {   // in the middle between two surfaces
                                normal = Vector3f::UnitY();
                                break;
                            }
                            normal.normalize();
                            world += normal * (0.0045f - d);
                        }
                    texels.push_back({s, face.first + size_t(y) * face.width + x, world, normal, distance(world) > 0.001f});
                }
        }
    }

    auto fillHidden = [&] {   // what another solid covers takes its neighbours' light, so that borders stay clean
        std::vector<std::vector<uint8_t>> known(solids_.size());
        for (size_t s = 0; s < solids_.size(); ++s) known[s].resize(light_[s].texels.size());
        for (const Texel& texel : texels) known[texel.solid][texel.slot] = texel.free;
        parallelFor(solids_.size(), [&](size_t s) {
            for (const LightMap::Face& face : light_[s].faces)
                for (bool spreads = true; spreads;) {
                    auto before = known[s];
                    spreads = false;
                    for (int y = 0; y < face.height; ++y)
                        for (int x = 0; x < face.width; ++x) {
                            size_t slot = face.first + size_t(y) * face.width + x;
                            if (before[slot]) continue;
                            Vector3f sum = Vector3f::Zero();
                            int count = 0;
                            for (int dy = -1; dy <= 1; ++dy)
                                for (int dx = -1; dx <= 1; ++dx) {
                                    int nx = x + dx, ny = y + dy;
                                    if (nx < 0 || ny < 0 || nx >= face.width || ny >= face.height) continue;
                                    size_t other = face.first + size_t(ny) * face.width + nx;
                                    if (before[other]) sum += light_[s].texels[other], ++count;
                                }
                            if (count) light_[s].texels[slot] = sum / float(count), known[s][slot] = 1, spreads = true;
                        }
                }
        });
    };
    std::vector<Vector3f> direct(texels.size(), Vector3f::Zero()), bounced = direct;
    parallelFor(texels.size(), [&](size_t i) {
        if (texels[i].free) direct[i] = lampLight(texels[i].point, texels[i].normal);
        light_[texels[i].solid].texels[texels[i].slot] = direct[i];
    }, 64);
    fillHidden();
    parallelFor(texels.size(), [&](size_t i) {
        if (texels[i].free) bounced[i] = bouncedLight(texels[i].point, texels[i].normal);
    }, 64);
    // Further bounces are weaker copies of the first.
    for (size_t i = 0; i < texels.size(); ++i)
        light_[texels[i].solid].texels[texels[i].slot] = direct[i] + 1.9f * bounced[i] + Vector3f::Constant(0.02f);
    fillHidden();
}

// ---- the surface as a mesh

SimpleObjMesh SimulatedScene::surface(float spacing, const Eigen::AlignedBox3f& region) const {
    // One vertex in every grid cell that the surface crosses, moved onto the surface;
    // one quad for every grid edge that crosses it.
    constexpr int block = 15, samples = block + 1;
    Eigen::AlignedBox3f box = region.isEmpty() ? bounds() : region;
    Vector3f origin = box.min() - Vector3f::Constant(0.63f * spacing);
    Eigen::Vector3i size = ((box.max() - origin) / spacing).array().ceil().cast<int>() + 1;
    Eigen::Vector3i blocks = (size.array() + block - 1) / block;

    struct Part {
        std::vector<std::pair<uint64_t, Vector3f>> vertices;   // by cell
        std::vector<std::array<uint64_t, 4>> quads;
    };
    std::vector<Part> parts(size_t(blocks.prod()));
    auto key = [](int x, int y, int z) { return uint64_t(z) << 42 | uint64_t(y) << 21 | uint64_t(x); };
    parallelFor(parts.size(), [&](size_t b) {
        Eigen::Vector3i first = Eigen::Vector3i(int(b) % blocks.x(), int(b) / blocks.x() % blocks.y(), int(b) / blocks.x() / blocks.y()) * block;
        Vector3f middle = origin + spacing * (first.cast<float>() + Vector3f::Constant(block / 2.f));
        const float reach = spacing * block * 0.87f + spacing;
        // Blended solids lower the distance by a quarter of their blend at most.
        std::vector<uint16_t> list;
        for (size_t s = walls; s < solids_.size(); ++s)
            if (solidDistanceAt(s, middle) < reach + solids_[s].blend) list.push_back(uint16_t(s));
        if (list.empty() && solidDistanceAt(0, middle) > reach) return;

        auto sample = [&](const std::vector<Vector3f>& points) {
            std::vector<float> values(points.size());
            for (size_t i = 0; i < points.size(); i += lanes) {
                Lane x, y, z, d;
                alignas(64) int nearest[lanes] = {};
                for (int k = 0; k < lanes; ++k) {
                    const Vector3f& p = points[std::min(i + size_t(k), points.size() - 1)];
                    x.v[k] = p.x(), y.v[k] = p.y(), z.v[k] = p.z();
                }
                distancesOf(solids_.data(), list.data(), int(list.size()), x, y, z, d, nearest);
                for (size_t k = 0; k < lanes && i + k < points.size(); ++k) values[i + k] = std::min(d.v[k], solidDistanceAt(0, points[i + k]));
            }
            return values;
        };
        std::vector<Vector3f> points;
        points.reserve(samples * samples * samples);
        for (int z = 0; z < samples; ++z)
            for (int y = 0; y < samples; ++y)
                for (int x = 0; x < samples; ++x) points.push_back(origin + spacing * (first + Eigen::Vector3i(x, y, z)).cast<float>());
        std::vector<float> d = sample(points);
        auto at = [&](int x, int y, int z) { return (size_t(z) * samples + size_t(y)) * samples + size_t(x); };

        std::vector<Vector3f> found;
        std::vector<uint64_t> cells;
        for (int z = 0; z < block; ++z)
            for (int y = 0; y < block; ++y)
                for (int x = 0; x < block; ++x) {
                    Vector3f sum = Vector3f::Zero();
                    int crossings = 0;
                    for (int corner = 0; corner < 8; ++corner)
                        for (int k = 0; k < 3; ++k) {
                            if (corner >> k & 1) continue;
                            int other = corner | 1 << k;
                            size_t i = at(x + (corner & 1), y + (corner >> 1 & 1), z + (corner >> 2)), j = at(x + (other & 1), y + (other >> 1 & 1), z + (other >> 2));
                            if ((d[i] > 0) == (d[j] > 0)) continue;
                            sum += points[i] + (points[j] - points[i]) * (d[i] / (d[i] - d[j])), ++crossings;
                        }
                    if (!crossings) continue;
                    found.push_back(sum / float(crossings)), cells.push_back(key(first.x() + x, first.y() + y, first.z() + z));
                }
        // Onto the surface by its gradient.
        for (int step = 0; step < 4 && !found.empty(); ++step) {
            const float e = spacing * 0.05f;
            std::vector<Vector3f> probes;
            for (const Vector3f& p : found) {
                probes.push_back(p);
                for (int k = 0; k < 3; ++k) probes.push_back(p + Vector3f::Unit(k) * e), probes.push_back(p - Vector3f::Unit(k) * e);
            }
            std::vector<float> v = sample(probes);
            for (size_t i = 0; i < found.size(); ++i) {
                const float* w = &v[i * 7];
                Vector3f gradient(w[1] - w[2], w[3] - w[4], w[5] - w[6]);
                float length = gradient.norm() / (2 * e);
                if (length > 0.3f) found[i] -= gradient.normalized() * std::clamp(w[0] / length, -spacing * 0.5f, spacing * 0.5f);
            }
        }
        for (size_t i = 0; i < found.size(); ++i) parts[b].vertices.push_back({cells[i], found[i]});
        for (int z = 0; z < block; ++z)
            for (int y = 0; y < block; ++y)
                for (int x = 0; x < block; ++x) {
                    bool air = d[at(x, y, z)] > 0;
                    Eigen::Vector3i c = first + Eigen::Vector3i(x, y, z);
                    auto edge = [&](bool beyond, int k) {
                        if (air == beyond) return;
                        int i = (k + 1) % 3, j = (k + 2) % 3;
                        if (c[i] == 0 || c[j] == 0) return;
                        auto cellAt = [&](int a, int e) {
                            Eigen::Vector3i n = c;
                            n[i] -= a, n[j] -= e;
                            return key(n.x(), n.y(), n.z());
                        };
                        std::array<uint64_t, 4> quad{cellAt(1, 1), cellAt(0, 1), cellAt(0, 0), cellAt(1, 0)};
                        if (air) std::swap(quad[1], quad[3]);
                        parts[b].quads.push_back(quad);
                    };
                    edge(d[at(x + 1, y, z)] > 0, 0);
                    edge(d[at(x, y + 1, z)] > 0, 1);
                    edge(d[at(x, y, z + 1)] > 0, 2);
                }
    });

    SimpleObjMesh mesh;
    std::vector<std::pair<uint64_t, uint32_t>> numbers;
    for (const Part& part : parts)
        for (const auto& [cell, point] : part.vertices) {
            numbers.push_back({cell, uint32_t(mesh.numVertices())});
            mesh.positions.insert(mesh.positions.end(), point.data(), point.data() + 3);
        }
    std::sort(numbers.begin(), numbers.end());
    auto number = [&](uint64_t cell) {
        auto found = std::lower_bound(numbers.begin(), numbers.end(), std::pair{cell, 0u});
        return found != numbers.end() && found->first == cell ? found->second : ~0u;
    };
    auto point = [&](uint32_t v) { return Vector3f(&mesh.positions[size_t(v) * 3]); };
    for (const Part& part : parts)
        for (const auto& quad : part.quads) {
            uint32_t v[4];
            for (int k = 0; k < 4; ++k) v[k] = number(quad[size_t(k)]);
            if (std::count(v, v + 4, ~0u)) continue;
            // Cut along the shorter diagonal.
            int turned = (point(v[0]) - point(v[2])).norm() > (point(v[1]) - point(v[3])).norm();
            for (int k : {0, 1, 2, 0, 2, 3}) mesh.indices.push_back(v[(k + turned) % 4]);
        }
    return mesh;
}

}
