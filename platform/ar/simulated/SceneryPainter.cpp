/*
 * Turns a simulated scene into one textured mesh that can be drawn from anywhere. Each solid is
 * unrolled into flat sheets, whose points lie in the world and whose places are metres on the
 * sheet. `arrange` then settles how fine each sheet is and where it lies in the shared texture,
 * and `colour` asks the scene for the paint at each texel. Texture coordinates depend on both size
 * and position, so they are worked out last. `sceneryOf` does all this in the background and
 * remembers the result for each scene.
 */
#include "platform/ar/simulated/SceneryPainter.h"

#include "core/base/Parallel.h"
#include "platform/ar/simulated/SimulatedScene.h"
#include "platform/queues/BackgroundQueue.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>

namespace ar {

using Eigen::Vector2f;
using Eigen::Vector3f;

namespace {
constexpr int levels = 4;              // of the texture, each half as large
// Two neighbours are 12 texels apart, which is still 1.5 in the coarsest of the four levels.
constexpr int margin = 6;              // texels round each sheet, so that it keeps clean borders in all levels
constexpr double fewTexels = 11e6;     // that a scene needs, or may have if it is small
constexpr int atlasWidth = 4096;
constexpr float flatness = 0.0006f;    // metres that a round thing's faces may lie inside of it

/// A piece of surface that unrolls into a rectangle of the texture.
struct Sheet {
    size_t solid = 0;
    float texel = 0.004f;                       // metres
    std::vector<Vector3f> points;               // of the place
    std::vector<Vector2f> places;               // metres on the sheet, from 0
    std::vector<uint32_t> corners;              // of triangles
    Vector2f size;                              // metres
    int width = 0, height = 0, x = 0, y = 0;    // texels in the texture

    /// Two faces between points of a grid with rows of `across` points.
    void quad(uint32_t first, uint32_t across) {
        // Both triangles wind the same way, so swapping the first two corners of each turns the
        // whole face round, as `box` does.
        for (uint32_t corner : {first, first + across, first + 1, first + 1, first + across, first + across + 1}) corners.push_back(corner);
    }
};
}

// Good for one call of `paint`, as the sheets pile up in `sheets_`. It only refers to the scene,
// which has to live as long.
class SceneryPainter {
public:
    explicit SceneryPainter(const SimulatedScene& scene) : scene_(scene) {}

    SceneryPtr paint() {
        // The walls come last, as most of them is hidden.
        for (size_t s = walls; s < scene_.solids_.size(); ++s) unroll(s);
        // Each of the first six solids is the whole room in one coat, and only the side with its
        // own number is shown: solid 2 gives face 2, the floor.
        for (size_t s = 0; s < walls; ++s) box(s, int(s));
        const int height = arrange();
        Pixels8 picture(atlasWidth, height, 4);
        // The sheets don't overlap in the texture, so they can be coloured at the same time
        // without a lock.
        parallelFor(sheets_.size(), [&](size_t i) { colour(sheets_[i], picture); });

        view3d::GeometryData data;
        for (const Sheet& sheet : sheets_) {
            // Corners count from the start of their own sheet, so they move on by the points that
            // are already there.
            const auto first = uint32_t(data.positions.size() / 3);
            for (size_t i = 0; i < sheet.points.size(); ++i) {
                data.positions.insert(data.positions.end(), sheet.points[i].data(), sheet.points[i].data() + 3);
                const Vector2f place = texelAt(sheet, sheet.places[i]) + Vector2f(float(sheet.x), float(sheet.y));
                data.texcoords.push_back(place.x() / float(atlasWidth)), data.texcoords.push_back(place.y() / float(height));
            }
            for (uint32_t corner : sheet.corners) data.indices.push_back(first + corner);
        }
        auto scenery = std::make_shared<Scenery>();
        view3d::DrawItem item;
        item.geometry = std::make_shared<view3d::Geometry>(std::move(data));
        item.material.texture = std::make_shared<view3d::Texture>(std::move(picture), levels);
        // The texture already holds the light that falls on the scene; lighting it again would
        // count it twice.
        item.material.lit = false;
        scenery->items.push_back(std::move(item));
        return scenery;
    }

private:
    static constexpr size_t walls = SimulatedScene::walls;

    static Vector2f texelAt(const Sheet& sheet, const Vector2f& place) { return place / sheet.texel + Vector2f::Constant(float(margin)); }

    void add(Sheet sheet, size_t solid) {
        const Solid& s = scene_.solids_[solid];
        sheet.solid = solid;
        // The transpose of a rotation is its inverse, so this leads from the solid to the world.
        // Melting comes afterwards, since distances are taken in the world.
        for (Vector3f& point : sheet.points) point = s.localFromWorld.transpose() * point + s.centre;
        if (melts(solid)) for (Vector3f& point : sheet.points) point = melted(solid, point);
        Vector2f size = Vector2f::Zero();
        for (const Vector2f& place : sheet.places) size = size.cwiseMax(place);
        // Small things are looked at closely.
        const float area = size.x() * size.y();
        // Only a first choice, which `arrange` scales for the whole scene. A sheet of 10 by 20 cm
        // starts with texels of 1 mm, one of 1 by 0.5 m with 2 mm.
        sheet.texel = area < 0.03f ? 0.001f : area < 0.6f ? 0.002f : 0.004f;
        sheet.size = size;
        sheets_.push_back(std::move(sheet));
    }

    // ---- shapes

    void unroll(size_t solid) {
        const Solid& s = scene_.solids_[solid];
        if (s.shape == Shape::Box) {
            for (int face = 0; face < 6; ++face) box(solid, face);
        } else if (s.shape == Shape::Ring) {
            ring(solid);
        } else {
            // Two balls and what lies between, by the slope of the surface.
            const float side = std::asin(std::clamp((s.half.x() - s.half.z()) / (2 * s.half.y()), -1.f, 1.f)), quarter = float(M_PI / 2);
            const int steps = segments(std::max(s.half.x(), s.half.z())) / 4 + 2;
            std::vector<Vector2f> outline;   // from the top: distance from the axis, height
            for (int i = 0; i <= steps; ++i) {
                const float a = quarter + (side - quarter) * float(i) / float(steps);
                outline.emplace_back(s.half.z() * std::cos(a), s.half.y() + s.half.z() * std::sin(a));
            }
            // Eleven more rings on the straight part, which would otherwise have no points for
            // `melted` to move.
            if (melts(solid)) for (int i = 1; i < 12; ++i) outline.push_back(outline[size_t(steps)] + (Vector2f(s.half.x() * std::cos(side), -s.half.y() + s.half.x() * std::sin(side)) - outline[size_t(steps)]) * float(i) / 12);
            for (int i = 0; i <= steps; ++i) {
                const float a = side + (-quarter - side) * float(i) / float(steps);
                outline.emplace_back(s.half.x() * std::cos(a), -s.half.y() + s.half.x() * std::sin(a));
            }
            turn(solid, outline);
        }
    }

    static int segments(float radius) {
        // The middle of a chord lies r (1 - cos(pi / n)) inside the circle; this solves for n. A
        // radius of 0.1 m needs 29 segments. The inner maximum keeps the cosine at 0.5 or more for
        // tiny radii.
        return std::clamp(int(std::ceil(float(M_PI) / std::acos(1 - flatness / std::max(radius, 2 * flatness)))), 12, 90);
    }

    /// One side of a box; its edges are rounded by half a quarter turn here and half on the next side.
    void box(size_t solid, int face) {
        const Solid& s = scene_.solids_[solid];
        const int axis = face / 2, across = (axis + 1) % 3, along = (axis + 2) % 3;
        // Walls and edges rounded by less than 2 mm are made sharp, which saves points.
        const float side = face % 2 ? 1 : -1, round = solid < walls || s.round < 0.002f ? 0 : s.round;
        auto lines = [&](int k) {
            const float half = s.half[k];
            std::vector<float> found{-half, half};
            const int steps = round <= 0 ? 0 : round < 0.01f ? 1 : round < 0.03f ? 3 : 6;
            for (int i = 0; i < steps; ++i) {
                // The tangent spaces the lines by equal angles over the 45 degrees that belong to
                // this side. With a half size of 0.1, rounding of 0.02 and three steps they lie at
                // 0.08, 0.085 and 0.092, and the edge itself is in the list already.
                const float at = half - round + round * std::tan(float(M_PI / 4) * float(i) / float(steps));
                found.push_back(at);
                // If the rounding takes up the whole half size, the first line is at 0 and must
                // not be there twice.
                if (at > 1e-5f) found.push_back(-at);
            }
            // A flat side needs points in its middle too, if `melted` is to bend it.
            if (melts(solid)) for (int i = -7; i < 8; ++i) found.push_back((half - round) * float(i) / 8);
            std::sort(found.begin(), found.end());
            return found;
        };
        const auto us = lines(across), vs = lines(along);
        Sheet sheet;
        for (float v : vs)
            for (float u : us) {
                Vector3f point;
                point[axis] = side * s.half[axis], point[across] = u, point[along] = v;
                if (round > 0) {
                    // Finds the nearest point of the box without its rounding and goes out from
                    // there by `round`. In the flat middle this changes nothing; near the edges it
                    // gives cylinders, and balls at the corners.
                    const Vector3f inner = (s.half.array() - round).max(0).matrix(), core = point.cwiseMax(-inner).cwiseMin(inner);
                    point = core + (point - core).normalized() * round;
                }
                sheet.points.push_back(point);
                sheet.places.emplace_back(u + s.half[across], v + s.half[along]);
            }
        const auto count = uint32_t(us.size());
        for (uint32_t j = 0; j + 1 < vs.size(); ++j)
            for (uint32_t i = 0; i + 1 < count; ++i) sheet.quad(j * count + i, count);
        // As `quad` lays them, faces look towards the negative axis. Solids need them outwards and
        // walls into the room, so the swap is for the positive sides of solids and the negative
        // ones of walls.
        if ((side > 0) != (solid < walls)) for (size_t i = 0; i < sheet.corners.size(); i += 3) std::swap(sheet.corners[i], sheet.corners[i + 1]);
        add(std::move(sheet), solid);
    }

    // Builds the cross-section clockwise from the top. With a radius of 0 it begins and ends on
    // the axis, which closes the lids of a cylinder; otherwise it runs all the way round the wall
    // and repeats its first point to close it.
    void ring(size_t solid) {
        const Solid& s = scene_.solids_[solid];
        const float wide = s.half.x(), high = s.half.y(), round = s.round < 0.0005f ? 0 : s.round;
        std::vector<Vector2f> outline;
        auto corner = [&](float x, float y, float from) {   // a quarter turn, clockwise
            const int steps = round <= 0 ? 0 : round < 0.01f ? 2 : 6;
            for (int i = 0; i <= steps; ++i) {
                const float a = from - float(M_PI / 2) * (steps ? float(i) / float(steps) : 0);
                outline.emplace_back(s.radius + x * (wide - round) + round * std::cos(a), y * (high - round) + round * std::sin(a));
            }
        };
        if (s.radius <= 0) outline.emplace_back(0, high);
        corner(1, 1, float(M_PI / 2));
        corner(1, -1, 0);
        if (s.radius <= 0) {
            outline.emplace_back(0, -high);
        } else {
            corner(-1, -1, -float(M_PI / 2));
            corner(-1, 1, -float(M_PI));
            outline.push_back(outline.front());
        }
        // A wall thicker than its radius allows would reach past the axis and turn inside out.
        for (Vector2f& point : outline) point.x() = std::max(0.f, point.x());
        turn(solid, outline);
    }

    /// Turns an outline about the y axis.
    void turn(size_t solid, const std::vector<Vector2f>& outline) {
        float widest = 0;
        for (const Vector2f& point : outline) widest = std::max(widest, point.x());
        const auto around = uint32_t(segments(widest));
        Sheet sheet;
        float down = 0;
        for (size_t j = 0; j < outline.size(); ++j) {
            if (j) down += (outline[j] - outline[j - 1]).norm();
            // The last column lies on the first, but at the other end of the sheet. Sharing the
            // points would squeeze the whole texture backwards into the last strip.
            for (uint32_t i = 0; i <= around; ++i) {
                const float a = 2 * float(M_PI) * float(i) / float(around);
                // The minus makes the faces look outwards for an outline that runs down its outer
                // side.
                sheet.points.emplace_back(outline[j].x() * std::cos(a), outline[j].y(), -outline[j].x() * std::sin(a));
                // Each row is as wide as the widest one, so the sheet stays a rectangle; narrow
                // rows get more texels than they need.
                sheet.places.emplace_back(widest * a, down);
            }
        }
        for (uint32_t j = 0; j + 1 < outline.size(); ++j)
            for (uint32_t i = 0; i < around; ++i) sheet.quad(j * (around + 1) + i, around + 1);
        add(std::move(sheet), solid);
    }

    // ---- solids that melt together

    bool melts(size_t solid) const {
        const auto& solids = scene_.solids_;
        // Parts of a body stand next to each other in the list. The first may have no blend of its
        // own, so the group of the one after it decides.
        return solid >= walls && (solids[solid].blend > 0 || (solid + 1 < solids.size() && solids[solid + 1].group == solids[solid].group));
    }

    /// Distance to the whole body that a solid is a part of; `nearest` is the part whose paint shows there.
    float distance(size_t solid, const Vector3f& point, size_t* nearest = nullptr) const {
        const auto& solids = scene_.solids_;
        // Starts from the first part whichever one is asked about, because the result of blending
        // depends on the order.
        size_t part = solid;
        while (part > walls && solids[part - 1].group == solids[solid].group) --part;
        float d = 1e9f;
        for (; part < solids.size() && solids[part].group == solids[solid].group; ++part) {
            const float own = scene_.solidDistanceAt(part, point), blend = std::max(solids[part].blend, 1e-9f);
            if (nearest && own < d) *nearest = part;
            // Where two distances differ by less than `blend`, the result is smaller than both,
            // which fills the crease. Two parts 0.01 away with a blend of 0.04 give 0, so the
            // surface is there. The tiny least blend avoids a division by zero and leaves a plain
            // minimum.
            const float h = std::max(blend - std::abs(own - d), 0.f);
            d = std::min(own, d) - h * h * 0.25f / blend;
        }
        return d;
    }

    /// Out onto what fills the crease between the parts.
    Vector3f melted(size_t solid, Vector3f point) const {
        for (int i = 0; i < 8; ++i) {
            const float d = distance(solid, point);
            // Points on or outside of the surface stay as well, since only negative distances move
            // them.
            if (d > -1e-4f || d < -0.03f) break;   // there, or deep inside of another part
            Vector3f slope;
            // Only the direction is used, so the differences needn't be divided by their step.
            for (int k = 0; k < 3; ++k) slope[k] = distance(solid, point + Vector3f::Unit(k) * 0.001f) - distance(solid, point - Vector3f::Unit(k) * 0.001f);
            if (slope.norm() < 1e-6f) break;
            // The distance is negative here, so this goes outwards. The blended distance isn't
            // exact, hence several rounds.
            point -= slope.normalized() * d;
        }
        return point;
    }

    // ---- the texture

    /// In rows, the highest first. Returns the height that they need.
    int arrange() {
        double texels = 0;
        for (const Sheet& sheet : sheets_) texels += double(sheet.size.x()) * double(sheet.size.y()) / double(sheet.texel * sheet.texel);
        // Texel counts go with the square of the length: 44 million wanted texels make each one
        // twice as long, which brings them to 11 million. A small scene gets finer ones, down to
        // half the length.
        const float coarser = std::clamp(float(std::sqrt(texels / fewTexels)), 0.5f, 2.f);
        for (Sheet& sheet : sheets_) {
            // Even a very wide sheet has to fit into one row together with its margins; the 1
            // leaves room for rounding up.
            sheet.texel = std::max(sheet.texel * coarser, sheet.size.x() / float(atlasWidth - 2 * margin - 1));
            sheet.width = int(std::ceil(sheet.size.x() / sheet.texel)) + 2 * margin, sheet.height = int(std::ceil(sheet.size.y() / sheet.texel)) + 2 * margin;
        }
        std::vector<Sheet*> order;
        // Points into `sheets_`, which must not grow from here on.
        for (Sheet& sheet : sheets_) order.push_back(&sheet);
        // Sheets of similar height share a row, so little is wasted below them. The first one in a
        // row is its highest.
        std::stable_sort(order.begin(), order.end(), [](const Sheet* a, const Sheet* b) { return a->height > b->height; });
        int x = 0, y = 0, row = 0;
        for (Sheet* sheet : order) {
            if (x + sheet->width > atlasWidth) x = 0, y += row, row = 0;
            sheet->x = x, sheet->y = y;
            x += sheet->width, row = std::max(row, sheet->height);
        }
        return y + row;
    }

    /// Every texel gets the colour of the point that it will lie on.
    void colour(const Sheet& sheet, Pixels8& picture) const {
        // The surface point for a texel, and how far outside of its triangle the texel lies,
        // roughly in texels.
        struct Spot { float outside = 1e9f; Vector3f point = Vector3f::Zero(); };
        std::vector<Spot> spots(size_t(sheet.width) * size_t(sheet.height));
        for (size_t f = 0; f < sheet.corners.size(); f += 3) {
            const uint32_t* corner = &sheet.corners[f];
            const Vector2f a = texelAt(sheet, sheet.places[corner[0]]), b = texelAt(sheet, sheet.places[corner[1]]), c = texelAt(sheet, sheet.places[corner[2]]);
            const float area = (b - a).x() * (c - a).y() - (b - a).y() * (c - a).x();
            if (std::abs(area) < 1e-6f) continue;
            const Vector2f low = a.cwiseMin(b).cwiseMin(c), high = a.cwiseMax(b).cwiseMax(c);
            // Goes beyond the triangle by the margin, so that the border round the sheet is
            // painted as well.
            for (int y = std::max(0, int(low.y()) - margin); y < std::min(sheet.height, int(high.y()) + margin + 1); ++y)
                for (int x = std::max(0, int(low.x()) - margin); x < std::min(sheet.width, int(high.x()) + margin + 1); ++x) {
                    const Vector2f p(float(x) + 0.5f, float(y) + 0.5f);
                    const float v = ((p - a).x() * (c - a).y() - (p - a).y() * (c - a).x()) / area, w = ((b - a).x() * (p - a).y() - (b - a).y() * (p - a).x()) / area;
                    // The weights are all positive inside, which gives 0. Outside, the most
                    // negative one counts, scaled by the size of the triangle so that large and
                    // small ones compare.
                    const float outside = -std::min({v, w, 1 - v - w, 0.f}) * std::sqrt(std::abs(area));
                    Spot& spot = spots[size_t(y) * size_t(sheet.width) + size_t(x)];
                    // A triangle that holds the texel wins over one that merely reaches it; among
                    // equals the first one stays.
                    if (outside >= spot.outside) continue;
                    spot.outside = outside;
                    // Outside of the triangle the same weights carry its plane on, so the margin
                    // continues the pattern of the paint.
                    spot.point = sheet.points[corner[0]] * (1 - v - w) + sheet.points[corner[1]] * v + sheet.points[corner[2]] * w;
                }
        }
        const bool several = melts(sheet.solid);
        SimulatedScene::Spots painted;
        for (size_t first = 0; first < spots.size(); first += SimulatedScene::Spots::count) {
            for (size_t i = 0; i < SimulatedScene::Spots::count; ++i) {
                // The scene paints a fixed number of spots at once. The last batch is filled up
                // with its final spot, and the loop that writes leaves those copies out.
                const Vector3f& p = spots[std::min(first + i, spots.size() - 1)].point;
                size_t part = sheet.solid;
                // Where parts melt together, a sheet may run onto its neighbour, so each texel
                // asks whose paint shows there.
                if (several) (void)distance(sheet.solid, p, &part);
                painted.x[i] = p.x(), painted.y[i] = p.y(), painted.z[i] = p.z();
                painted.width[i] = sheet.texel * 0.6f, painted.solid[i] = int(part);
            }
            scene_.paint(painted);
            for (size_t i = 0; i < SimulatedScene::Spots::count && first + i < spots.size(); ++i) {
                const size_t at = first + i;
                uint8_t* texel = &picture.at(sheet.x + int(at % size_t(sheet.width)), sheet.y + int(at / size_t(sheet.width)));
                const float light[] = {painted.r[i], painted.g[i], painted.b[i]};
                for (int k = 0; k < 3; ++k) texel[k] = uint8_t(std::clamp(255 * displayed(light[k]) + 0.5f, 0.f, 255.f));
                texel[3] = 255;
            }
        }
    }

    const SimulatedScene& scene_;
    std::vector<Sheet> sheets_;
};

SceneryPtr paintedScenery(const SimulatedScene& scene) { return SceneryPainter(scene).paint(); }

SceneryPtr sceneryOf(const std::shared_ptr<const SimulatedScene>& scene) {
    struct Entry {
        // Doesn't keep the scene alive, and shows when a new scene has come to lie at the address
        // of an old one.
        std::weak_ptr<const SimulatedScene> scene;
        SceneryPtr painted;   // null while it is being made
    };
    static std::mutex mutex;
    static auto& known = *new std::map<const SimulatedScene*, Entry>;   // background work may paint until the very end
    std::lock_guard lock(mutex);
    Entry& entry = known[scene.get()];
    // Also true while the painting is under way, which returns null and keeps a second one from
    // starting.
    if (entry.scene.lock() == scene) return entry.painted;
    entry = {scene, nullptr};
    // Holds the scene until the painting is done, so its address can't pass to another one
    // meanwhile. The slow part runs without the lock, and only the result is stored under it.
    runInBackground(Priority::UserInitiated, [scene] {
        SceneryPtr painted = paintedScenery(*scene);
        std::lock_guard lock(mutex);
        known[scene.get()].painted = std::move(painted);
    });
    // The caller has to ask again later; nothing here tells it when the scenery is ready.
    return nullptr;
}

}
