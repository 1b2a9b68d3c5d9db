// How far it is to the scene's solids, from a point and along rays.
#include "platform/ar/simulated/rays.h"

#include "core/base/TargetClones.h"
#include "platform/ar/simulated/SolidMath.h"

#include <algorithm>

namespace ar {
namespace {
using Eigen::Vector3f;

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
[[gnu::flatten, TARGET_CLONES("arch=x86-64-v3")]]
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

}

[[gnu::flatten, TARGET_CLONES("arch=x86-64-v3")]]
void distancesOf(const Solid* solids, const uint16_t* list, int count, const Lane& x, const Lane& y, const Lane& z, Lane& d, int* nearest) {
    distances(solids, list, count, x, y, z, d, nearest);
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

Eigen::AlignedBox3f SimulatedScene::bounds() const {
    return {solids_[0].centre - solids_[0].half, solids_[0].centre + solids_[0].half};
}

}
