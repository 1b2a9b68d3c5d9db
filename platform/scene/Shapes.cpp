/*
 * Builds triangle geometry for simple shapes, wraps loaded meshes and textures for drawing, and
 * makes a floor with a soft shadow. Round solids describe a profile that `turned` sweeps around
 * the y axis; box, plane and tube fill a `Builder` themselves. Loaded meshes aren't copied: the
 * geometry looks into their arrays and holds an owner that keeps them alive. `ground` samples the
 * things above into a map of heights, blurs that into the alpha of a texture and returns it with a
 * flat grid to draw.
 */
#include "platform/scene/Shapes.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

namespace view3d {

using Eigen::Matrix4f;
using Eigen::Vector3f;

namespace {

/// Collects vertices with normals, and faces over them.
struct Builder {
    GeometryData data;
    // Positions and normals grow together, so the number of normals serves as the next index.
    uint32_t vertex(const Vector3f& position, const Vector3f& normal) {
        data.positions.insert(data.positions.end(), {position.x(), position.y(), position.z()});
        data.normals.push_back(packNormal(normal.normalized()));
        return uint32_t(data.normals.size() - 1);
    }
    // Takes the corners counterclockwise as seen from outside and splits them along a–c.
    void quad(uint32_t a, uint32_t b, uint32_t c, uint32_t d) { data.indices.insert(data.indices.end(), {a, b, c, a, c, d}); }
    // Moves the data out, so the builder is used up afterwards.
    GeometryPtr finish() { return std::make_shared<const Geometry>(std::move(data)); }
};

struct ProfilePoint {
    float radius, height;
    Eigen::Vector2f normal;   ///< outward and upward
};

/// Turns a profile, from top to bottom, around the y axis.
GeometryPtr turned(const std::vector<ProfilePoint>& profile, int segments) {
    Builder builder;
    // The last column repeats the place of the first, so that the faces can reach for column i + 1
    // without wrapping: 24 segments make 25 columns.
    for (int i = 0; i <= segments; ++i) {
        const float angle = float(i) / float(segments) * 2 * float(M_PI), c = std::cos(angle), s = std::sin(angle);
        for (const ProfilePoint& p : profile) builder.vertex({p.radius * s, p.height, p.radius * c}, {p.normal.x() * s, p.normal.y(), p.normal.x() * c});
    }
    const uint32_t n = uint32_t(profile.size());
    // The faces look outward only because the profile runs from top to bottom; the other way round
    // they would look inward.
    for (uint32_t i = 0; i < uint32_t(segments); ++i)
        for (uint32_t k = 0; k + 1 < n; ++k) builder.quad(i * n + k, i * n + k + 1, (i + 1) * n + k + 1, (i + 1) * n + k);
    return builder.finish();
}

}

GeometryPtr boxGeometry(const Vector3f& size) {
    Builder builder;
    for (int axis = 0; axis < 3; ++axis)
        for (float side : {-1.f, 1.f}) {
            Vector3f n = Vector3f::Zero(), u = Vector3f::Zero(), v;
            // With v = n × u, the corners below run counterclockwise around n on both sides of
            // each axis.
            n[axis] = side, u[(axis + 1) % 3] = 1, v = n.cross(u);
            uint32_t corner[4];
            int i = 0;
            for (auto [a, b] : {std::pair{-1, -1}, {1, -1}, {1, 1}, {-1, 1}})
                corner[i++] = builder.vertex((n + u * float(a) + v * float(b)).cwiseProduct(size) / 2, n);
            builder.quad(corner[0], corner[1], corner[2], corner[3]);
        }
    return builder.finish();
}

GeometryPtr capsuleGeometry(float capRadius, float height, int segments) {
    // `height` includes the caps, and the radius is held to half of it. Height 2 with radius 0.5
    // puts the centers of the caps at ±0.5; a height of twice the radius leaves a sphere.
    const float r = std::min(capRadius, height / 2), straight = height / 2 - r;
    std::vector<ProfilePoint> profile;
    const int steps = std::max(segments / 2, 2);
    // Each half has its own row at the equator, and the faces between these two rows form the
    // straight part. 24 segments give 12 steps, so 7 rows for each half.
    for (int half = 0; half < 2; ++half)
        for (int i = 0; i <= steps / 2; ++i) {
            const float angle = float(M_PI) * (float(i) / float(steps / 2) + float(half)) / 2;   // from the top
            const Eigen::Vector2f normal(std::sin(angle), std::cos(angle));
            profile.push_back({normal.x() * r, normal.y() * r + (half ? -straight : straight), normal});
        }
    return turned(profile, segments);
}

GeometryPtr sphereGeometry(float radius, int segments) { return capsuleGeometry(radius, radius * 2, segments); }

GeometryPtr coneGeometry(float topRadius, float bottomRadius, float height, int segments) {
    // At right angles to the slope: radii 0 and 1 with height 2 give (2, 1) before normalizing.
    const Eigen::Vector2f side = Eigen::Vector2f(height, bottomRadius - topRadius).normalized();
    // Rims appear twice, with the normal of the flat end and that of the side, which keeps the
    // edge sharp.
    return turned({{0, height / 2, {0, 1}}, {topRadius, height / 2, {0, 1}}, {topRadius, height / 2, side},
                   {bottomRadius, -height / 2, side}, {bottomRadius, -height / 2, {0, -1}}, {0, -height / 2, {0, -1}}}, segments);
}

GeometryPtr torusGeometry(float ringRadius, float pipeRadius, int segments) {
    std::vector<ProfilePoint> profile;
    // Starts at the top of the pipe and goes outward and down, the direction `turned` needs; the
    // 17th point closes the circle.
    for (int i = 0; i <= 16; ++i) {
        const float angle = float(i) / 16 * 2 * float(M_PI);
        const Eigen::Vector2f normal(std::sin(angle), std::cos(angle));
        profile.push_back({ringRadius + pipeRadius * normal.x(), pipeRadius * normal.y(), normal});
    }
    return turned(profile, segments);
}

GeometryPtr planeGeometry(float width, float height) {
    Builder builder;
    const float x = width / 2, y = height / 2;
    for (auto [sx, sy] : {std::pair{-x, -y}, {x, -y}, {x, y}, {-x, y}}) {
        builder.vertex({sx, sy, 0}, {0, 0, 1});
        // Texture coordinates count from the upper edge: 0 at the top, 1 at the bottom.
        builder.data.texcoords.insert(builder.data.texcoords.end(), {sx > 0 ? 1.f : 0.f, sy > 0 ? 0.f : 1.f});
    }
    builder.quad(0, 1, 2, 3);
    return builder.finish();
}

GeometryPtr tubeGeometry(const std::vector<Vector3f>& line, float radius, int sides) {
    std::vector<Vector3f> points;   // without repeated ones, which have no direction
    for (const Vector3f& p : line) if (p.allFinite() && (points.empty() || (p - points.back()).norm() > 1e-7f)) points.push_back(p);
    Builder builder;
    // Fewer than two distinct finite points give an empty geometry.
    if (points.size() < 2) return builder.finish();
    // Each stretch is a prism of its own, a little longer at the corners so that they close.
    Vector3f side = Vector3f::Zero();
    for (size_t i = 0; i + 1 < points.size(); ++i) {
        const Vector3f along = (points[i + 1] - points[i]).normalized();
        // Carries `side` over from the stretch before and takes out its part along the new
        // direction, so that the prisms don't twist against each other. When almost nothing is
        // left, as on the first stretch, any perpendicular will do.
        side -= along * along.dot(side);
        if (side.norm() < 1e-3f) side = along.unitOrthogonal();
        side.normalize();
        const Vector3f up = along.cross(side);
        // Only inner corners are lengthened, by half the radius; the two ends of the line stay
        // where they are.
        const Vector3f a = points[i] - (i ? along * radius * 0.5f : Vector3f(0, 0, 0));
        const Vector3f b = points[i + 1] + (i + 2 < points.size() ? along * radius * 0.5f : Vector3f(0, 0, 0));
        const uint32_t first = uint32_t(builder.data.normals.size());
        for (int k = 0; k < sides; ++k) {
            const float angle = float(k) / float(sides) * 2 * float(M_PI);
            const Vector3f normal = side * std::cos(angle) + up * std::sin(angle);
            // Vertices alternate between the start and the end of the stretch: even offsets from
            // `first` lie at a, odd ones at b. The faces below count on this.
            builder.vertex(a + normal * radius, normal);
            builder.vertex(b + normal * radius, normal);
        }
        for (uint32_t k = 0, n = uint32_t(sides); k < n; ++k) {
            const uint32_t next = (k + 1) % n;
            builder.quad(first + k * 2, first + next * 2, first + next * 2 + 1, first + k * 2 + 1);
        }
        for (uint32_t k = 1; k + 1 < uint32_t(sides); ++k) {   // the two ends
            const uint32_t here = first + k * 2, next = here + 2;
            // Fans over the vertices of the sides, wound in opposite ways so that each looks out
            // of its end. Six sides give four triangles at each end.
            builder.data.indices.insert(builder.data.indices.end(), {first, next, here, first + 1, here + 1, next + 1});
        }
    }
    return builder.finish();
}

GeometryPtr getSCNGeometry_nocopy(std::shared_ptr<const SimpleObjMesh> mesh, std::vector<uint32_t> colors) {
    struct Owner {
        std::shared_ptr<const SimpleObjMesh> mesh;
        std::vector<uint32_t> normals, colors;
    };
    const bool textured = mesh->numVertices() && mesh->isTextured();
    // The views below point into this owner's arrays, so it must live as long as the geometry,
    // which takes it along.
    auto owner = std::make_shared<Owner>(Owner{mesh, smoothNormals(mesh->positions, mesh->indices, textured), {}});
    // Colors that don't match the number of vertices are dropped, and the mesh is drawn without
    // them.
    if (colors.size() == mesh->numVertices()) owner->colors = std::move(colors);
    GeometryView data{.positions = mesh->positions, .normals = owner->normals, .colors = owner->colors, .texcoords = {}, .indices = mesh->indices};
    if (textured) data.texcoords = mesh->texcoords, data.texcoordsFromBottom = true;
    return std::make_shared<const Geometry>(data, std::move(owner));
}

GeometryPtr meshGeometry(SimpleObjMesh mesh, std::vector<uint32_t> colors) {
    return getSCNGeometry_nocopy(std::make_shared<const SimpleObjMesh>(std::move(mesh)), std::move(colors));
}

MeshModel toScnGeometry(const std::shared_ptr<const SimpleMesh>& mesh, const MeshModel* earlier) {
    MeshModel model;
    // Takes over the earlier material with its texture, so that the image isn't read again.
    if (earlier) model.material = earlier->material;
    const bool reads = !earlier && !mesh->texture_path.empty();
    // The two parts may run at once because one writes only the geometry and the other only the
    // material. An unreadable texture is logged and leaves the default material.
    parallelFor(reads ? 2 : 1, [&](size_t part) {
        // This shared pointer points at the inner mesh but keeps the whole `SimpleMesh` alive.
        if (part == 0) model.geometry = getSCNGeometry_nocopy({mesh, &mesh->mesh});
        else if (auto texture = readTexture(mesh->texture_path)) model.material.texture = *texture, model.material.lit = false;
        else logLine("[scene] " + texture.reason());
    });
    return model;
}

Result<TexturePtr> readTexture(const std::filesystem::path& path, int most) {
    int reduce = 1;
    if (const auto size = readImageSize(path))
        while (reduce < 8 && std::max(size->width, size->height) / reduce > most) reduce *= 2;
    auto image = readImage(path, 4, reduce, limits::texturePixels);
    if (!image) return image.failure();
    return std::make_shared<const Texture>(std::move(*image));
}

namespace {

/// How much light the things above take from each place of the floor: their heights seen from
/// below, spread the wider the higher they are.
PixelsF shadowBelow(const Box& box, const std::vector<const DrawItem*>& casters, const Vector3f& center, float half) {
    constexpr int size = 192;
    // Infinity marks places with nothing above them; they fail the test of every layer.
    PixelsF height(size, size, 1, INFINITY);
    for (const DrawItem* caster : casters) {
        const Geometry& geometry = *caster->geometry;
        // Enough points of each face that a floor of large triangles leaves no gaps.
        const size_t elements = geometry.numElements(), step = std::max<size_t>(1, elements / 200'000);
        const bool points = geometry.data().primitive == Primitive::Points;
        auto splat = [&](const Vector3f& model) {
            const Vector3f p = caster->worldFromModel.topLeftCorner<3, 3>() * model + caster->worldFromModel.col(3).head<3>();
            const int x = int(((p.x() - center.x()) / half + 1) / 2 * size), y = int(((p.z() - center.z()) / half + 1) / 2 * size);
            if (x < 0 || y < 0 || x >= size || y >= size || !p.allFinite()) return;
            // The lowest thing above a place counts, measured from the bottom of the box.
            height.at(x, y) = std::min(height.at(x, y), p.y() - box.low.y());
        };
        for (size_t e = 0; e < elements; e += step) {
            if (points) { splat(geometry.position(e)); continue; }
            const uint32_t* corner = &geometry.data().indices[e * 3];
            const Vector3f a = geometry.position(corner[0]), b = geometry.position(corner[1]), c = geometry.position(corner[2]);
            const float longest = std::max({(b - a).norm(), (c - b).norm(), (a - c).norm()});
            // Spaces the samples less than a pixel of the map apart: with `half` 1, an edge of 0.5
            // covers 48 pixels and gets 49 steps. The cap of 384 bounds the work for huge
            // triangles.
            const int n = std::clamp(int(longest / half * size / 2) + 1, 1, 2 * size);
            for (int i = 0; i <= n; ++i)
                for (int k = 0; k <= n - i; ++k) splat(a + (b - a) * (float(i) / n) + (c - a) * (float(k) / n));
        }
    }
    // Three layers, each blurred by its height.
    PixelsF shadow(size, size);
    const float tall = std::max(box.high.y() - box.low.y(), 1e-3f), pixel = 2 * half / size;
    struct { float below, blur, strength; } layers[] = {{0.03f, 0.025f, 0.30f}, {0.25f, 0.10f, 0.20f}, {1.1f, 0.25f, 0.16f}};
    for (auto& layer : layers) {
        PixelsF now(size, size), next(size, size);
        // The limits grow, so what is low counts in several layers: a point on the floor passes
        // all three and reaches 0.66 before blurring, a high one only the last with 0.16.
        for (size_t i = 0; i < now.data.size(); ++i) now.data[i] = height.data[i] <= layer.below * tall + pixel / 2 ? 1.f : 0.f;
        // The pixels taken in on each side, from 1 to 32. With `tall` and `half` both 1, the
        // middle layer gets 6.4, so 6.
        const int reach = std::clamp(int(layer.blur * std::min(tall, half) / pixel / 1.5f), 1, size / 6);
        for (int pass = 0; pass < 6; ++pass) {   // three box blurs each way come near a Gaussian
            for (int y = 0; y < size; ++y) {
                float sum = 0;
                for (int x = -reach; x < size; ++x) {
                    // A running sum: one value enters and one leaves, so the cost doesn't depend
                    // on `reach`. Places beyond the edge count as 0.
                    if (x + reach < size) sum += now.at(x + reach, y);
                    if (x - reach > 0) sum -= now.at(x - reach - 1, y);
                    // Each pass swaps x and y, so their number must be even for the picture to end
                    // up the right way round.
                    if (x >= 0) next.at(y, x) = sum / float(2 * reach + 1);   // turned, so that passes alternate
                }
            }
            std::swap(now, next);
        }
        for (size_t i = 0; i < now.data.size(); ++i) shadow.data[i] += now.data[i] * layer.strength;
    }
    return shadow;
}

/// The height on which a cloud stands: its lowest thousandth may be stray points.
float cloudFoot(const DrawItem& item) {
    const Geometry& geometry = *item.geometry;
    std::vector<float> heights;
    for (size_t i = 0; i < geometry.numVertices(); ++i)
        if (const float y = item.worldFromModel.row(1).dot(geometry.position(i).homogeneous()); std::isfinite(y)) heights.push_back(y);
    // Loses against the box's own bottom in `ground`, which then stays as it is.
    if (heights.empty()) return -INFINITY;
    // 5000 points give index 5, passing over five lower ones; fewer than 1000 give the very
    // lowest.
    const auto foot = heights.begin() + ptrdiff_t(heights.size() / 1000);
    std::nth_element(heights.begin(), foot, heights.end());
    return *foot;
}

}

DrawItem ground(const Box& bounds, const std::vector<const DrawItem*>& casters, const Color& color) {
    Box box = bounds;
    // For a single cloud only, and `max` can raise the floor but not lower it.
    if (casters.size() == 1 && casters[0]->geometry->data().primitive == Primitive::Points)
        box.low.y() = std::max(box.low.y(), cloudFoot(*casters[0]));
    // Half the height counts as well, so that a tall, thin model gets enough floor: 1 × 1 × 4 high
    // gives 2.
    const float wide = std::max({box.high.x() - box.low.x(), box.high.z() - box.low.z(), (box.high.y() - box.low.y()) / 2, 0.05f});
    // The map of the shadow reaches beyond the box to leave room for the blur: with `wide` 1 it
    // spans ±1.1 around a box of at most ±0.5.
    const float shadowHalf = wide * 1.1f, reach = wide * 4;
    // Cells of a round size, about five below the model.
    const float raw = wide / 2.5f, power = std::pow(10.f, std::floor(std::log10(raw)));
    // Rounds down to 1, 2 or 5 times a power of ten: `wide` 8 gives 3.2, so cells of 2.
    const float cell = raw / power < 2 ? power : raw / power < 5 ? 2 * power : 5 * power;

    const PixelsF shadow = shadowBelow(box, casters, box.center(), shadowHalf);
    Pixels8 image(shadow.width, shadow.height, 4);
    // The shadow goes into the alpha channel alone.
    for (size_t i = 0; i < shadow.data.size(); ++i) image.data[i * 4 + 3] = uint8_t(std::clamp(shadow.data[i], 0.f, 1.f) * 255);

    GeometryData data;
    const int cells = 16;
    for (int y = 0; y <= cells; ++y)
        for (int x = 0; x <= cells; ++x) {
            const float px = (float(x) / cells * 2 - 1) * reach, pz = (float(y) / cells * 2 - 1) * reach;
            data.positions.insert(data.positions.end(), {px, 0, pz});
            // The texture covers only the middle of the floor: coordinates run from 0 to 1 within
            // `shadowHalf` and reach about 2.32 at the outer edge.
            data.texcoords.insert(data.texcoords.end(), {px / shadowHalf / 2 + 0.5f, pz / shadowHalf / 2 + 0.5f});
            // The last row and column have points but begin no cell.
            if (x == cells || y == cells) continue;
            const uint32_t i = uint32_t(y * (cells + 1) + x), below = i + cells + 1;
            data.indices.insert(data.indices.end(), {i, below, i + 1, i + 1, below, below + 1});
        }
    DrawItem item;
    item.geometry = std::make_shared<const Geometry>(std::move(data));
    item.material.shader = Shader::Ground;
    item.material.lit = false;
    item.material.writesDepth = false;
    item.material.doubleSided = true;
    item.material.color = color;
    item.material.texture = std::make_shared<const Texture>(std::move(image));
    item.material.parameters = {cell, reach, 0, 0};
    // Slightly below the lowest point, 2 mm for a `wide` of 1 m, so that a flat underside and the
    // floor don't compete for the same depth.
    item.worldFromModel.col(3) << box.center().x(), box.low.y() - 0.002f * wide, box.center().z(), 1;
    return item;
}

}
