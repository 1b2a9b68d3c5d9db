#include "core/Fusion/Raycast.h"

#include "core/base/Parallel.h"

#include <Eigen/LU>
#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>

namespace {

constexpr int tileSize = 8;  // pixels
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

std::vector<Interval> tileIntervals(const VoxelVolume& volume, const CameraParameters& camera,
                                    const Eigen::Matrix4f& cameraFromWorld, int columns, int rows) {
    std::vector<Interval> tiles(size_t(columns) * size_t(rows));
    std::mutex mutex;
    const Eigen::Matrix3f edges = cameraFromWorld.topLeftCorner<3, 3>() * (volume.voxelScale * blockEdge);
    parallelRanges(size_t(volume.numBlocks()), 4096, [&](size_t begin, size_t end) {
        std::vector<Interval> own(tiles.size());
        auto widen = [](Interval& a, const Interval& b) { a = {std::min(a.near, b.near), std::max(a.far, b.far)}; };
        for (size_t b = begin; b < end; ++b) {
            if (!volume.hasInside(int(b))) continue;
            const Eigen::Vector3f corner = edges * volume.position(int(b)).cast<float>() + cameraFromWorld.topRightCorner<3, 1>();
            Cover covered = cover(corner, edges, camera, columns, rows);
            // The front of a surface at the border lies in the next block.
            covered.depth.near = std::max(covered.depth.near - 2 * volume.voxelScale, nearestDepth);
            for (int y = covered.top; y <= covered.bottom; ++y)
                for (int x = covered.left; x <= covered.right; ++x) widen(own[size_t(y * columns + x)], covered.depth);
        }
        std::lock_guard lock(mutex);
        for (size_t i = 0; i < tiles.size(); ++i) widen(tiles[i], own[i]);
    });
    return tiles;
}

/// Reads distances near a ray. Points are in voxels, distances 32767 at the truncation distance.
class Reader {
public:
    explicit Reader(const VoxelVolume& volume) : volume_(volume) { at_.fill(Eigen::Vector3i::Constant(INT32_MAX)); }

    struct Block {
        const Voxel* voxels = nullptr;  ///< null where no block is
        bool hasInside = false;
    };

    /// Any 2 × 2 × 2 neighbouring blocks are remembered.
    const Block& block(const Eigen::Vector3i& at) {
        const size_t slot = size_t((at.x() & 1) | (at.y() & 1) << 1 | (at.z() & 1) << 2);
        if (at_[slot].x() != at.x() || at_[slot].y() != at.y() || at_[slot].z() != at.z()) {
            const int number = volume_.find(at);
            at_[slot] = at;
            blocks_[slot] = number < 0 ? Block() : Block{volume_.voxels(number), volume_.hasInside(number)};
        }
        return blocks_[slot];
    }

    /// The distance between the voxels, from those that are known. False where none is.
    bool sample(const Eigen::Vector3f& point, float& distance) {
        const Eigen::Vector3i at = floorOf(point);
        const float x = point.x() - float(at.x()), y = point.y() - float(at.y()), z = point.z() - float(at.z());
        const int lx = at.x() & 7, ly = at.y() & 7, lz = at.z() & 7;
        Voxel corners[8];
        if (lx < 7 && ly < 7 && lz < 7) {
            const Voxel* voxels = block(blockOfVoxel(at)).voxels;
            if (!voxels) return false;
            voxels += lx + ly * 8 + lz * 64;
            for (int i = 0; i < 8; i += 2) std::copy_n(voxels + (i >> 1 & 1) * 8 + (i >> 2) * 64, 2, corners + i);
        } else {
            for (int i = 0; i < 8; ++i) {
                const Eigen::Vector3i corner(at.x() + (i & 1), at.y() + (i >> 1 & 1), at.z() + (i >> 2));
                const Voxel* voxels = block(blockOfVoxel(corner)).voxels;
                corners[i] = voxels ? voxels[inBlock(corner)] : Voxel();
            }
        }
        bool complete = true;
        for (const Voxel& corner : corners) complete &= corner.weight != 0;
        if (complete) {
            float edges[4];
            for (int i = 0; i < 4; ++i) {
                const float left = corners[i * 2].tsdf, right = corners[i * 2 + 1].tsdf;
                edges[i] = left + x * (right - left);
            }
            const float front = edges[0] + y * (edges[1] - edges[0]), back = edges[2] + y * (edges[3] - edges[2]);
            distance = front + z * (back - front);
            return true;
        }
        float sum = 0, known = 0;
        for (int i = 0; i < 8; ++i) {
            if (!corners[i].weight) continue;
            const float share = (i & 1 ? x : 1 - x) * (i & 2 ? y : 1 - y) * (i & 4 ? z : 1 - z);
            sum += share * float(corners[i].tsdf);
            known += share;
        }
        if (known < 0.01f) return false;
        distance = sum / known;
        return true;
    }

    static int inBlock(const Eigen::Vector3i& voxel) { return (voxel.x() & 7) + (voxel.y() & 7) * 8 + (voxel.z() & 7) * 64; }

    static Eigen::Vector3i floorOf(const Eigen::Vector3f& point) {
        auto floor = [](float value) {
            const int cut = int(value);
            return cut - (float(cut) > value);
        };
        return {floor(point.x()), floor(point.y()), floor(point.z())};
    }

private:
    const VoxelVolume& volume_;
    std::array<Eigen::Vector3i, 8> at_;
    std::array<Block, 8> blocks_;
};

/// Follows a ray (in voxels; `t` is the depth in metres) to the first place where the distance falls below 0.
SurfacePoint follow(Reader& reader, const Eigen::Vector3f& origin, const Eigen::Vector3f& direction, Interval depth,
                    float voxelsPerUnit) {
    const float perVoxel = 1 / direction.norm();
    const Eigen::Vector3f inverse = direction.cwiseInverse();
    float t = depth.near, before = 0, front = 0;  // `front` is the last distance when it was above 0
    while (t < depth.far) {
        const Eigen::Vector3f point = origin + t * direction;
        const Eigen::Vector3i at = Reader::floorOf(point + Eigen::Vector3f::Constant(0.5f)), block = blockOfVoxel(at);
        const auto [voxels, hasInside] = reader.block(block);
        if (!hasInside) {
            float exit = 1e9f;
            for (int axis = 0; axis < 3; ++axis) {
                const float side = float((block[axis] + (direction[axis] > 0)) * blockEdge) - 0.5f;
                if (direction[axis] != 0) exit = std::min(exit, (side - origin[axis]) * inverse[axis]);
            }
            // The last voxel of a block may be the front of the next one's surface.
            const float next = voxels ? exit - 1.2f * perVoxel : std::max(t, exit) + 0.05f * perVoxel;
            if (next > t) {
                t = next;
                front = 0;
                continue;
            }
        }
        const Voxel& nearest = voxels[Reader::inBlock(at)];
        if (!nearest.weight) {
            t += 2.5f * perVoxel;  // what is known before a surface is thicker
            front = 0;
            continue;
        }
        float distance = float(nearest.tsdf) * voxelsPerUnit;
        if (distance > 2 || (distance < -1 && front == 0)) {  // no need to be precise
            before = t;
            front = std::max(distance, 0.f);
            t += std::max(distance - 1, 1.f) * perVoxel;
            continue;
        }
        reader.sample(point, distance);
        distance *= voxelsPerUnit;
        if (distance > 0 || front == 0) {
            before = t;
            front = std::max(distance, 0.f);
            t += (front + 0.6f) * perVoxel;  // a little behind the surface: everything is thicker
            continue;
        }

        float hit = t + (before - t) * distance / (distance - front), value = 0;
        if (reader.sample(origin + hit * direction, value)) {  // once more, between the closer two
            value *= voxelsPerUnit;
            if (value > 0) hit += (t - hit) * value / (value - distance);
            else hit += (before - hit) * value / (value - front);
        }
        SurfacePoint seen;
        seen.position = origin + hit * direction;
        seen.weight = nearest.weight;
        constexpr float corners[4][3] = {{1, 1, 1}, {1, -1, -1}, {-1, 1, -1}, {-1, -1, 1}};
        for (const auto& corner : corners) {
            const Eigen::Vector3f aside = Eigen::Vector3f::Map(corner) * 0.8f;
            value = 0;
            reader.sample(seen.position + aside, value);
            seen.normal += value * aside;
        }
        seen.normal.normalize();
        return seen;
    }
    return {};
}

struct Picture {
    const VoxelVolume& volume;
    const CameraParameters& camera;
    Eigen::Vector3f origin;  ///< in voxels
    Eigen::Matrix3f axes;    ///< voxels from metres
    SurfacePoint* points;
};

[[gnu::flatten, gnu::target_clones("arch=x86-64-v3", "default")]]
void castTile(const Picture& picture, int left, int top, const Interval& depth) {
    const CameraParameters& camera = picture.camera;
    Reader reader(picture.volume);
    const float voxelsPerUnit = picture.volume.truncation / picture.volume.voxelScale / 32767;
    for (int v = top; v < std::min(top + tileSize, camera.image_height); ++v)
        for (int u = left; u < std::min(left + tileSize, camera.image_width); ++u) {
            const Eigen::Vector3f ray((float(u) - camera.principal_x) / camera.focal_x,
                                      (float(v) - camera.principal_y) / camera.focal_y, 1);
            picture.points[size_t(v) * size_t(camera.image_width) + size_t(u)] =
                follow(reader, picture.origin, picture.axes * ray, depth, voxelsPerUnit);
        }
}

}  // namespace

void raycast(const VoxelVolume& volume, const CameraParameters& camera, const Eigen::Matrix4f& worldFromCamera,
             std::vector<SurfacePoint>& image) {
    const int columns = (camera.image_width + tileSize - 1) / tileSize, rows = (camera.image_height + tileSize - 1) / tileSize;
    const std::vector<Interval> tiles = tileIntervals(volume, camera, worldFromCamera.inverse(), columns, rows);
    image.resize(size_t(camera.image_width) * size_t(camera.image_height));
    const Picture picture{volume, camera, worldFromCamera.topRightCorner<3, 1>() / volume.voxelScale,
                          worldFromCamera.topLeftCorner<3, 3>() / volume.voxelScale, image.data()};
    parallelFor(tiles.size(), [&](size_t tile) {
        castTile(picture, int(tile) % columns * tileSize, int(tile) / columns * tileSize, tiles[tile]);
    }, 4);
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
