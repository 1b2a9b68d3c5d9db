#include "core/Fusion/Raycast.h"

#include "core/base/Parallel.h"
#include "core/base/TargetClones.h"

#include <Eigen/LU>
#include <algorithm>
#include <bit>
#include <cmath>
#include <mutex>

namespace {

constexpr int tileSize = rangeTile;
constexpr float nearestDepth = 0.05f;

/// The depths between which the blocks of a tile lie.
struct Interval {
    float near = 1e9f, far = 0;
};

/// The tiles that a block covers, with its depths; empty when it lies outside the picture.
struct Cover {
    int left, top, right, bottom;
    Interval depth;
};

Cover cover(const Eigen::Vector3f& corner, const Eigen::Matrix3f& edges, const CameraParameters& camera, int columns, int rows) {
    Eigen::Vector3f corners[8];
    Cover all{columns, rows, -1, -1, {}};
    for (int i = 0; i < 8; ++i) {
        corners[i] = corner + edges * Eigen::Vector3f(float(i & 1), float(i >> 1 & 1), float(i >> 2));
        all.depth = {std::min(all.depth.near, corners[i].z()), std::max(all.depth.far, corners[i].z())};
    }
    if (all.depth.far < nearestDepth) return all;
    auto add = [&](const Eigen::Vector3f& p, float z) {
        const float u = (camera.focal_x * p.x() / z + camera.principal_x + 0.5f) / tileSize;
        const float v = (camera.focal_y * p.y() / z + camera.principal_y + 0.5f) / tileSize;
        all.left = std::min(all.left, int(std::clamp(u, 0.f, float(columns))));
        all.top = std::min(all.top, int(std::clamp(v, 0.f, float(rows))));
        all.right = std::max(all.right, int(std::clamp(u + 1, 0.f, float(columns))) - 1);
        all.bottom = std::max(all.bottom, int(std::clamp(v + 1, 0.f, float(rows))) - 1);
    };
    for (const Eigen::Vector3f& p : corners) {
        add(p, std::max(p.z(), nearestDepth));
        if (all.depth.near < nearestDepth) add(p, nearestDepth);  // where the near plane cuts the block
    }
    return all;
}

/// Where in a picture surfaces may be.
struct Search {
    std::vector<Interval> tiles;
    Eigen::Vector3i first = Eigen::Vector3i::Constant(INT32_MAX), last = Eigen::Vector3i::Constant(INT32_MIN);  ///< blocks

    void widen(const Search& other) {
        for (size_t i = 0; i < tiles.size(); ++i) widen(tiles[i], other.tiles[i]);
        first = first.cwiseMin(other.first);
        last = last.cwiseMax(other.last);
    }
    static void widen(Interval& a, const Interval& b) { a = {std::min(a.near, b.near), std::max(a.far, b.far)}; }
};

Search searchFor(const VoxelVolume& volume, const CameraParameters& camera, const Eigen::Matrix4f& cameraFromWorld, int columns, int rows) {
    Search all;
    all.tiles.resize(size_t(columns) * size_t(rows));
    std::mutex mutex;
    const Eigen::Matrix3f edges = cameraFromWorld.topLeftCorner<3, 3>() * (volume.voxelScale * blockEdge);
    const float farthest = 4096 * volume.voxelScale;  // there a block is smaller than a pixel
    parallelRanges(size_t(volume.numBlocks()), 4096, [&](size_t begin, size_t end) {
        Search own;
        own.tiles.resize(all.tiles.size());
        for (size_t b = begin; b < end; ++b) {
            if (!volume.hasInside(int(b))) continue;
            const Eigen::Vector3i& block = volume.position(int(b));
            const Eigen::Vector3f corner = edges * block.cast<float>() + cameraFromWorld.topRightCorner<3, 1>();
            if (corner.squaredNorm() > farthest * farthest) continue;
            Cover covered = cover(corner, edges, camera, columns, rows);
            if (covered.left > covered.right || covered.top > covered.bottom) continue;
            // The front of a surface at the border lies in the next block.
            covered.depth.near = std::max(covered.depth.near - 2 * volume.voxelScale, nearestDepth);
            for (int y = covered.top; y <= covered.bottom; ++y)
                for (int x = covered.left; x <= covered.right; ++x) Search::widen(own.tiles[size_t(y * columns + x)], covered.depth);
            own.first = own.first.cwiseMin(block);
            own.last = own.last.cwiseMax(block);
        }
        std::lock_guard lock(mutex);
        all.widen(own);
    });
    return all;
}

/// Finds voxels without a branch, so that many rays do it together: a table leads to pages of 8 × 8 × 8 blocks.
class VoxelMap {
public:
    /// Knows the blocks from `first` to `last` and their neighbours.
    VoxelMap(const VoxelVolume& volume, const Eigen::Vector3i& first, const Eigen::Vector3i& last)
        : voxels_(reinterpret_cast<const Packed*>(volume.voxels(0))), none_(volume.maxBlocks() << 1) {
        // A border of empty pages stands for everything outside.
        const Eigen::Vector3i from = pageOf(first - Eigen::Vector3i::Ones()) - Eigen::Vector3i::Ones();
        const Eigen::Vector3i size = pageOf(last + Eigen::Vector3i::Ones()) - from + Eigen::Vector3i::Constant(2);
        fromX_ = from.x(), fromY_ = from.y(), fromZ_ = from.z();
        sizeX_ = size.x(), sizeY_ = size.y(), sizeZ_ = size.z();
        pages_.resize(size_t(sizeX_) * size_t(sizeY_) * size_t(sizeZ_));
        blocks_.resize(pageSize, none_);
        for (int number = 0; number < volume.numBlocks(); ++number) {
            const Eigen::Vector3i& at = volume.position(number);
            const Eigen::Array3i page = pageOf(at) - from;
            if ((page < 1).any() || (page >= size.array() - 1).any()) continue;
            int& start = pages_[size_t(page.x() + sizeX_ * (page.y() + sizeY_ * page.z()))];
            if (!start) {
                start = int(blocks_.size());
                blocks_.resize(blocks_.size() + pageSize, none_);
            }
            blocks_[size_t(start + within(at.x(), at.y(), at.z()))] = number << 1 | int(volume.hasInside(number));
        }
    }

    /// Number × 2 of the block at these block coordinates, odd when it has voxels behind a surface.
    int block(int x, int y, int z) const {
        auto inside = [](int page, int size) { return page < 0 ? 0 : page < size ? page : size - 1; };
        const int column = inside((x >> 3) - fromX_, sizeX_), row = inside((y >> 3) - fromY_, sizeY_);
        const int layer = inside((z >> 3) - fromZ_, sizeZ_);
        return blocks_.data()[pages_.data()[column + sizeX_ * (row + sizeY_ * layer)] + within(x, y, z)];
    }
    bool exists(int block) const { return block != none_; }
    /// The bits of a voxel: its weight, then its distance.
    uint32_t voxel(int block, int x, int y, int z) const { return voxels_[(block >> 1) * voxelsPerBlock + within(x, y, z)]; }

private:
    using Packed [[gnu::may_alias]] = uint32_t;
    static constexpr int pageSize = 512;

    static Eigen::Vector3i pageOf(const Eigen::Vector3i& block) { return {block.x() >> 3, block.y() >> 3, block.z() >> 3}; }
    static int within(int x, int y, int z) { return (x & 7) + (y & 7) * 8 + (z & 7) * 64; }

    const Packed* voxels_;
    int none_;  ///< leads to the volume's block of unknown voxels
    int fromX_, fromY_, fromZ_, sizeX_, sizeY_, sizeZ_;  ///< pages
    std::vector<int> pages_;   ///< where a page starts in `blocks_`; 0 is the empty one
    std::vector<int> blocks_;
};

int floorOf(float value) {
    const int cut = int(value);
    return cut - int(float(cut) > value);
}

/// `a` where the mask is all ones, `b` where it is 0. Unlike ?: it never becomes a branch.
int pick(int mask, int a, int b) { return (a & mask) | (b & ~mask); }
float pick(int mask, float a, float b) { return std::bit_cast<float>(pick(mask, std::bit_cast<int>(a), std::bit_cast<int>(b))); }
int maskOf(bool value) { return -int(value); }

constexpr int lanes = 32;  // rays that are followed together: half a tile

/// Points in voxels.
struct Points {
    float x[lanes], y[lanes], z[lanes];
};

/// The blocks within four voxels of some points, so that they are looked up once for several samples.
struct Surroundings {
    int x[lanes], y[lanes], z[lanes];  ///< coordinates of the first of 2 × 2 × 2 blocks
    int blocks[8][lanes];

    void find(const VoxelMap& map, const Points& points) {
        for (int i = 0; i < lanes; ++i) {
            x[i] = (floorOf(points.x[i]) - 4) >> 3;
            y[i] = (floorOf(points.y[i]) - 4) >> 3;
            z[i] = (floorOf(points.z[i]) - 4) >> 3;
            blocks[0][i] = map.block(x[i], y[i], z[i]);
            blocks[1][i] = map.block(x[i] + 1, y[i], z[i]);
            blocks[2][i] = map.block(x[i], y[i] + 1, z[i]);
            blocks[3][i] = map.block(x[i] + 1, y[i] + 1, z[i]);
            blocks[4][i] = map.block(x[i], y[i], z[i] + 1);
            blocks[5][i] = map.block(x[i] + 1, y[i], z[i] + 1);
            blocks[6][i] = map.block(x[i], y[i] + 1, z[i] + 1);
            blocks[7][i] = map.block(x[i] + 1, y[i] + 1, z[i] + 1);
        }
    }
    uint32_t voxel(const VoxelMap& map, int i, int atX, int atY, int atZ) const {
        const int right = maskOf((atX >> 3) != x[i]), lower = maskOf((atY >> 3) != y[i]), back = maskOf((atZ >> 3) != z[i]);
        const int front = pick(lower, pick(right, blocks[3][i], blocks[2][i]), pick(right, blocks[1][i], blocks[0][i]));
        const int behind = pick(lower, pick(right, blocks[7][i], blocks[6][i]), pick(right, blocks[5][i], blocks[4][i]));
        return map.voxel(pick(back, behind, front), atX, atY, atZ);
    }
};

/// The distances between the voxels, from those that are known; 0 where none is. The points lie within the surroundings.
void sample(const VoxelMap& map, const Surroundings& near, const Points& points, float* distances) {
    for (int i = 0; i < lanes; ++i) {
        const int x = floorOf(points.x[i]), y = floorOf(points.y[i]), z = floorOf(points.z[i]);
        const float right = points.x[i] - float(x), lower = points.y[i] - float(y), back = points.z[i] - float(z);
        float sum = 0, known = 0;
        auto add = [&](int cx, int cy, int cz, float volume) {
            const uint32_t voxel = near.voxel(map, i, x + cx, y + cy, z + cz);
            const float share = pick(maskOf(voxel >> 16 != 0), volume, 0.f);
            sum += share * float(int16_t(voxel));
            known += share;
        };
        add(0, 0, 0, (1 - right) * (1 - lower) * (1 - back));
        add(1, 0, 0, right * (1 - lower) * (1 - back));
        add(0, 1, 0, (1 - right) * lower * (1 - back));
        add(1, 1, 0, right * lower * (1 - back));
        add(0, 0, 1, (1 - right) * (1 - lower) * back);
        add(1, 0, 1, right * (1 - lower) * back);
        add(0, 1, 1, (1 - right) * lower * back);
        add(1, 1, 1, right * lower * back);
        distances[i] = pick(maskOf(known < 0.01f), 0.f, sum / known);
    }
}

struct Picture {
    const VoxelMap& map;
    const CameraParameters& camera;
    Eigen::Vector3f origin;  ///< in voxels
    Eigen::Matrix3f axes;    ///< voxels from metres
    float voxelsPerUnit;     ///< of the distances
    SurfacePoint* points;
};

/// Follows rays to the first place where the distance falls below 0 and sets the points of those that get there.
/// All loops become vector code: instead of branching, a ray waits until the others need the same.
[[gnu::flatten, TARGET_CLONES("arch=x86-64-v3")]]
void castRays(const Picture& picture, int left, int top, const Interval& depth) {
    const VoxelMap& map = picture.map;
    const float originX = picture.origin.x(), originY = picture.origin.y(), originZ = picture.origin.z();
    const float voxelsPerUnit = picture.voxelsPerUnit;
    Points direction, inverse, side, point;  // `side` is where a ray leaves the first block
    float perVoxel[lanes];
    float t[lanes], before[lanes], front[lanes];  // depth in metres; `front` is the last distance when it was above 0
    float distance[lanes], exact[lanes];
    int moving[lanes], close[lanes], hits[lanes];  // masks; a ray without any has left the interval
    for (int i = 0; i < lanes; ++i) {
        const float x = (float(left + i % tileSize) - picture.camera.principal_x) / picture.camera.focal_x;
        const float y = (float(top + i / tileSize) - picture.camera.principal_y) / picture.camera.focal_y;
        auto along = [&](int axis) {
            const float step = picture.axes(axis, 0) * x + picture.axes(axis, 1) * y + picture.axes(axis, 2);
            return std::abs(step) < 1e-6f ? 1e-6f : step;
        };
        const float dx = along(0), dy = along(1), dz = along(2);
        direction.x[i] = dx, direction.y[i] = dy, direction.z[i] = dz;
        inverse.x[i] = 1 / dx, inverse.y[i] = 1 / dy, inverse.z[i] = 1 / dz;
        side.x[i] = (dx > 0 ? blockEdge - 0.5f : -0.5f) - originX;
        side.y[i] = (dy > 0 ? blockEdge - 0.5f : -0.5f) - originY;
        side.z[i] = (dz > 0 ? blockEdge - 0.5f : -0.5f) - originZ;
        perVoxel[i] = 1 / std::sqrt(dx * dx + dy * dy + dz * dz);
        t[i] = depth.near;
        before[i] = front[i] = distance[i] = 0;
        moving[i] = -1;
        close[i] = hits[i] = 0;
    }
    Surroundings near;  // of the places where a precise distance was needed last
    auto moveTo = [&](const float* depths) {
        for (int i = 0; i < lanes; ++i) {
            point.x[i] = originX + depths[i] * direction.x[i];
            point.y[i] = originY + depths[i] * direction.y[i];
            point.z[i] = originZ + depths[i] * direction.z[i];
        }
    };

    for (;;) {
        for (int any = 1; any;) {
            any = 0;
            for (int i = 0; i < lanes; ++i) {
                const float here = t[i], step = perVoxel[i], last = front[i];
                const int x = floorOf(originX + here * direction.x[i] + 0.5f), y = floorOf(originY + here * direction.y[i] + 0.5f);
                const int z = floorOf(originZ + here * direction.z[i] + 0.5f);
                const int block = map.block(x >> 3, y >> 3, z >> 3);
                const uint32_t voxel = map.voxel(block, x, y, z);
                const float nearest = float(int16_t(voxel)) * voxelsPerUnit;

                const float exitX = (float(x & ~7) + side.x[i]) * inverse.x[i], exitY = (float(y & ~7) + side.y[i]) * inverse.y[i];
                const float exitZ = (float(z & ~7) + side.z[i]) * inverse.z[i];
                const float exitXY = pick(maskOf(exitX < exitY), exitX, exitY), exit = pick(maskOf(exitXY < exitZ), exitXY, exitZ);
                // The last voxel of a block may be the front of the next one's surface.
                const float next = pick(maskOf(map.exists(block)), exit - 1.2f * step,
                                        pick(maskOf(exit > here), exit, here) + 0.05f * step);

                const int active = moving[i] & maskOf(here < depth.far);
                const int skips = maskOf(!(block & 1)) & maskOf(next > here), known = ~skips & maskOf(voxel >> 16 != 0);
                const int coarse = known & (maskOf(nearest > 2) | (maskOf(nearest < -1) & maskOf(last == 0)));  // no need to be precise
                const int stops = active & known & ~coarse, moves = active & ~stops;
                // What is known before a surface is thicker than 2.5 voxels.
                const float stride = pick(known, pick(maskOf(nearest > 2), nearest - 1, 1.f), 2.5f);
                before[i] = pick(active & coarse, here, before[i]);
                front[i] = pick(moves, pick(known & maskOf(nearest > 0), nearest, 0.f), last);
                t[i] = pick(moves, pick(skips, next, here + stride * step), here);
                close[i] |= stops;
                moving[i] = moves;
                any |= moves;
            }
        }
        int any = 0;
        for (int i = 0; i < lanes; ++i) any |= close[i];
        if (!any) break;
        moveTo(t);
        near.find(map, point);
        sample(map, near, point, exact);
        for (int i = 0; i < lanes; ++i) {
            const float value = exact[i] * voxelsPerUnit, positive = pick(maskOf(value > 0), value, 0.f);
            const int on = close[i] & (maskOf(value > 0) | maskOf(front[i] == 0));
            distance[i] = pick(close[i], value, distance[i]);
            before[i] = pick(on, t[i], before[i]);
            front[i] = pick(on, positive, front[i]);
            t[i] = pick(on, t[i] + (positive + 0.6f) * perVoxel[i], t[i]);  // a little behind the surface: everything is thicker
            hits[i] |= close[i] & ~on;
            moving[i] = on;
            close[i] = 0;
        }
    }

    int any = 0;
    for (int i = 0; i < lanes; ++i) any |= hits[i];
    if (!any) return;

    float hit[lanes], value[lanes], weight[lanes];
    for (int i = 0; i < lanes; ++i) {
        const int x = floorOf(originX + t[i] * direction.x[i] + 0.5f), y = floorOf(originY + t[i] * direction.y[i] + 0.5f);
        weight[i] = float(int(near.voxel(map, i, x, y, floorOf(originZ + t[i] * direction.z[i] + 0.5f)) >> 16));
        hit[i] = pick(hits[i], t[i] + (before[i] - t[i]) * distance[i] / (distance[i] - front[i]), t[i]);
    }
    moveTo(hit);
    sample(map, near, point, value);  // once more, between the closer two
    for (int i = 0; i < lanes; ++i) {
        const float now = value[i] * voxelsPerUnit;
        const float back = (t[i] - hit[i]) * now / (now - distance[i]), forth = (before[i] - hit[i]) * now / (now - front[i]);
        hit[i] += pick(hits[i] & maskOf(now != 0), pick(maskOf(now > 0), back, forth), 0.f);
    }
    moveTo(hit);
    Points normal{};
    constexpr float corners[4][3] = {{1, 1, 1}, {1, -1, -1}, {-1, 1, -1}, {-1, -1, 1}};
    for (const auto& corner : corners) {
        Points aside;
        for (int i = 0; i < lanes; ++i) {
            aside.x[i] = point.x[i] + 0.8f * corner[0];
            aside.y[i] = point.y[i] + 0.8f * corner[1];
            aside.z[i] = point.z[i] + 0.8f * corner[2];
        }
        sample(map, near, aside, value);
        for (int i = 0; i < lanes; ++i) {
            normal.x[i] += value[i] * corner[0];
            normal.y[i] += value[i] * corner[1];
            normal.z[i] += value[i] * corner[2];
        }
    }
    for (int i = 0; i < lanes; ++i) {
        const int u = left + i % tileSize, v = top + i / tileSize;
        if (u >= picture.camera.image_width || v >= picture.camera.image_height) continue;
        if (!hits[i]) continue;
        SurfacePoint& seen = picture.points[size_t(v) * size_t(picture.camera.image_width) + size_t(u)];
        seen.position = {point.x[i], point.y[i], point.z[i]};
        seen.normal = Eigen::Vector3f(normal.x[i], normal.y[i], normal.z[i]).normalized();
        seen.weight = weight[i];
    }
}

}  // namespace

void raycast(const VoxelVolume& volume, const CameraParameters& camera, const Eigen::Matrix4f& worldFromCamera,
             std::vector<SurfacePoint>& image) {
    const int columns = (camera.image_width + tileSize - 1) / tileSize, rows = (camera.image_height + tileSize - 1) / tileSize;
    const Search search = searchFor(volume, camera, worldFromCamera.inverse(), columns, rows);
    if (search.first.x() > search.last.x()) {  // nothing in sight
        image.assign(size_t(camera.image_width) * size_t(camera.image_height), {});
        return;
    }
    image.resize(size_t(camera.image_width) * size_t(camera.image_height));
    const VoxelMap map(volume, search.first, search.last);
    const Picture picture{map, camera, worldFromCamera.topRightCorner<3, 1>() / volume.voxelScale,
                          worldFromCamera.topLeftCorner<3, 3>() / volume.voxelScale, volume.truncation / volume.voxelScale / 32767,
                          image.data()};
    parallelFor(search.tiles.size(), [&](size_t tile) {
        const Interval& depth = search.tiles[tile];
        const int left = int(tile) % columns * tileSize, top = int(tile) / columns * tileSize;
        for (int v = top; v < std::min(top + tileSize, camera.image_height); ++v)
            std::fill_n(&image[size_t(v) * size_t(camera.image_width) + size_t(left)], std::min(tileSize, camera.image_width - left), SurfacePoint());
        if (depth.near >= depth.far) return;
        for (int row = 0; row < tileSize; row += lanes / tileSize) castRays(picture, left, top + row, depth);
    }, 4);
}

PixelsF searchedDepths(const VoxelVolume& volume, const CameraParameters& camera, const Eigen::Matrix4f& worldFromCamera) {
    PixelsF depths((camera.image_width + tileSize - 1) / tileSize, (camera.image_height + tileSize - 1) / tileSize);
    const Search search = searchFor(volume, camera, worldFromCamera.inverse(), depths.width, depths.height);
    std::transform(search.tiles.begin(), search.tiles.end(), depths.data.begin(), [](const Interval& tile) { return tile.far; });
    return depths;
}

void paintSurface(const std::vector<SurfacePoint>& image, int width, const Eigen::Matrix4f& worldFromCamera, float fullWeight,
                  std::vector<Eigen::Array4f>& colors) {
    const Eigen::Array3f clay(0.93f, 0.925f, 0.91f), shadow(0.30f, 0.33f, 0.40f);
    // The light stands above the camera's left shoulder.
    const Eigen::Vector3f lamp = worldFromCamera.topLeftCorner<3, 3>() * Eigen::Vector3f(-0.35f, -0.45f, -0.82f);
    struct Tone {
        float light = 0.5f, alpha = 0;
    };
    std::vector<Tone> tones(image.size());
    parallelFor(image.size(), [&](size_t i) {
        const SurfacePoint& point = image[i];
        if (!(point.weight > 0)) return;
        const float turned = 0.5f + 0.5f * point.normal.dot(lamp), sky = 0.5f + 0.5f * point.normal.y();
        tones[i] = {std::min(0.85f * turned * turned + 0.2f * sky, 1.f), std::min(point.weight / fullWeight, 1.f)};
    }, 4096);

    colors.resize(image.size());
    const int height = int(image.size()) / width;
    parallelFor(size_t(height), [&](size_t row) {
        for (int x = 0; x < width; ++x) {
            // A single pixel that stands out from all its neighbours is a speck at an edge.
            Tone least{1, 1}, most{0, 0};
            for (int v = std::max(int(row) - 1, 0); v <= std::min(int(row) + 1, height - 1); ++v)
                for (int u = std::max(x - 1, 0); u <= std::min(x + 1, width - 1); ++u) {
                    const Tone& near = tones[size_t(v * width + u)];
                    if (u == x && v == int(row)) continue;
                    least.alpha = std::min(least.alpha, near.alpha);
                    most.alpha = std::max(most.alpha, near.alpha);
                    if (near.alpha == 0) continue;
                    least.light = std::min(least.light, near.light);
                    most.light = std::max(most.light, near.light);
                }
            Tone tone = tones[row * size_t(width) + size_t(x)];
            tone.alpha = std::clamp(tone.alpha, least.alpha, most.alpha);
            if (least.light <= most.light) tone.light = std::clamp(tone.light, least.light, most.light);
            colors[row * size_t(width) + size_t(x)] << shadow + (clay - shadow) * tone.light, tone.alpha;
        }
    }, 16);
}
