// Paint, light and shadow: what a place of the scene looks like.
#include "core/base/Parallel.h"
#include "core/base/TargetClones.h"
#include "platform/ar/simulated/SolidMath.h"
#include "platform/ar/simulated/rays.h"

#include <algorithm>
#include <bit>

namespace ar {
namespace {
using Eigen::Vector3f;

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

[[gnu::flatten, TARGET_CLONES("arch=x86-64-v3")]]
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

}
