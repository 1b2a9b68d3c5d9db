#include "core/Fusion/DepthView.h"

#include "core/base/Parallel.h"
#include "core/base/TargetClones.h"

#include <Eigen/LU>
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace {

constexpr float leastDepth = 1e-3f;

constexpr int mostWeight = 250 * sureWeight;   // later frames still move the surface a little
constexpr float settled = 20 * sureWeight;     // makes a surface stay, whatever a mask says later

/// The slope of the inverse depth through three neighbouring pixels, which is constant on a plane.
/// 0 stands for no measurement. At the edge of an object only the side that belongs to it counts.
float slope(float before, float here, float after) {
    const float none = 1e9f, step = here * 0.02f;
    const float left = before > 0 ? here - before : none, right = after > 0 ? after - here : none;
    const float l = std::abs(left), r = std::abs(right);
    if (std::min(l, r) > here * 0.1f) return 0;
    if (l > 2 * r + step) return right;
    if (r > 2 * l + step) return left;
    return (left + right) * 0.5f;
}

/// Averages the inverse depth with opposite neighbours that lie in one plane with it. That takes out noise
/// and leaves planes, edges and corners where they are.
[[TARGET_CLONES("arch=x86-64-v3")]]
void smoothRow(const float* inverse, float* smooth, int width, int stride) {
    const int pairs[] = {1, 2, stride - 2, stride - 1, stride, stride + 1, stride + 2,
                         2 * stride - 2, 2 * stride - 1, 2 * stride, 2 * stride + 1, 2 * stride + 2};
    std::vector<float> counts(size_t(width), 1.f);
    float* count = counts.data();
    std::copy_n(inverse, width, smooth);
    for (int pair : pairs) {
        const float *before = inverse - pair, *after = inverse + pair;
        for (int u = 0; u < width; ++u) {
            const float here = inverse[u], both = before[u] + after[u];
            const bool level = (before[u] > 0) & (after[u] > 0) & (std::abs(both - 2 * here) < 0.01f * here);
            smooth[u] += level ? both : 0;
            count[u] += level ? 2 : 0;
        }
    }
    for (int u = 0; u < width; ++u) smooth[u] /= count[u];
}

}  // namespace

CameraParameters CameraParameters::scaledTo(int width, int height) const {
    if (width == image_width && height == image_height) return *this;
    const float x = float(width) / float(image_width), y = float(height) / float(image_height);
    return {width, height, focal_x * x, focal_y * y, x * (principal_x + 0.5f) - 0.5f, y * (principal_y + 0.5f) - 0.5f};
}

CameraParameters cameraOf(const DepthFrame& saved) {
    const Eigen::Matrix3f& k = saved.intrinsics;
    return {saved.depth.width, saved.depth.height, k(0, 0), k(1, 1), k(0, 2), k(1, 2)};
}

DepthView::DepthView(const float* depth, const CameraParameters& camera, const Eigen::Matrix4f& worldFromCamera,
                     float voxelScale, float truncation, const Pixels8& confidence)
    : camera_(camera), cameraFromWorld_(worldFromCamera.inverse()), voxelScale_(voxelScale), truncation_(truncation) {
    measurePlanes(depth, confidence);
    measureRanges(depth);
}

void DepthView::measurePlanes(const float* depth, const Pixels8& confidence) {
    const int width = camera_.image_width, height = camera_.image_height;
    constexpr int reach = 2;  // pixels
    const int stride = width + 2 * reach;
    std::vector<float> inverse(size_t(stride) * size_t(height + 2 * reach)), smooth(inverse.size());
    auto at = [&](int u, int v) { return size_t(v + reach) * size_t(stride) + size_t(u + reach); };
    for (int v = 0; v < height; ++v)
        for (int u = 0; u < width; ++u) {
            const float d = depth[size_t(v) * size_t(width) + size_t(u)];
            inverse[at(u, v)] = d > leastDepth ? 1 / d : 0;
        }
    parallelFor(size_t(height), [&](size_t v) { smoothRow(&inverse[at(0, int(v))], &smooth[at(0, int(v))], width, stride); }, 8);

    planes_.resize(size_t(width) * size_t(height) + 1);
    parallelFor(size_t(height), [&](size_t row) {
        for (int u = 0; u < width; ++u) {
            const float* here = &smooth[at(u, int(row))];
            if (!(*here > 0)) continue;
            const float dx = slope(here[-1], *here, here[1]), dy = slope(here[-stride], *here, here[stride]);
            // normal / distance, because (normal / distance) · ray is the inverse depth along the ray
            const Eigen::Vector3f plane(dx * camera_.focal_x, dy * camera_.focal_y,
                                        *here + dx * (camera_.principal_x - float(u)) + dy * (camera_.principal_y - float(int(row))));
            const float distance = 1 / plane.norm();
            const size_t pixel = row * size_t(width) + size_t(u);
            const bool sure = confidence.empty() || confidence.data[pixel] >= 2;
            if (!sure && depthNoise(depth[pixel]) > voxelScale_) continue;   // it would only make crumbs
            const float marked = std::bit_cast<float>((std::bit_cast<uint32_t>(distance) & ~1u) | uint32_t(!sure));
            planes_[pixel] = {plane.x() * distance, plane.y() * distance, plane.z() * distance, marked};
        }
    }, 8);
}

void DepthView::measureRanges(const float* depth) {
    int columns = camera_.image_width, rows = camera_.image_height;
    std::vector<Range> ranges(size_t(columns) * size_t(rows));
    for (size_t i = 0; i < ranges.size(); ++i)
        if (depth[i] > leastDepth) ranges[i] = {depth[i], depth[i]};
    ranges_.push_back(std::move(ranges));
    while (columns > 1 || rows > 1) {
        const std::vector<Range>& finer = ranges_.back();
        const int coarserColumns = (columns + 1) / 2;
        ranges.assign(size_t(coarserColumns) * size_t((rows + 1) / 2), {});
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < columns; ++x) {
                Range& range = ranges[size_t(y / 2) * size_t(coarserColumns) + size_t(x / 2)];
                const Range& part = finer[size_t(y) * size_t(columns) + size_t(x)];
                range = {std::min(range.nearest, part.nearest), std::max(range.farthest, part.farthest)};
            }
        columns = coarserColumns;
        rows = (rows + 1) / 2;
        ranges_.push_back(std::move(ranges));
    }
}

Eigen::Vector3f DepthView::centreOf(const Eigen::Vector3i& firstBlock, float half) const {
    const Eigen::Vector3f centre = (firstBlock * blockEdge).cast<float>() * voxelScale_ + Eigen::Vector3f::Constant(half);
    return cameraFromWorld_.topLeftCorner<3, 3>() * centre + cameraFromWorld_.topRightCorner<3, 1>();
}

std::optional<DepthView::Window> DepthView::windowOf(const Eigen::Vector3f& centre, float radius, float margin) const {
    if (centre.z() + radius < leastDepth) return {};
    Window window{0, 0, camera_.image_width - 1, camera_.image_height - 1, 0};
    const float spread = radius + margin;
    if (const float front = centre.z() - radius; front > spread) {
        const float x = centre.x() / centre.z(), y = centre.y() / centre.z();
        const float spreadX = camera_.focal_x * spread * (1 + std::abs(x)) / front + 1, u = camera_.focal_x * x + camera_.principal_x;
        const float spreadY = camera_.focal_y * spread * (1 + std::abs(y)) / front + 1, v = camera_.focal_y * y + camera_.principal_y;
        if (u + spreadX < 0 || v + spreadY < 0 || u - spreadX > float(window.right) || v - spreadY > float(window.bottom)) return {};
        window.left = std::max(window.left, int(u - spreadX));
        window.top = std::max(window.top, int(v - spreadY));
        window.right = std::min(window.right, int(u + spreadX));
        window.bottom = std::min(window.bottom, int(v + spreadY));
    }
    const int extent = std::max(window.right - window.left, window.bottom - window.top);
    while (1 << window.level < extent && window.level + 1 < ranges_.size()) ++window.level;
    return window;
}

DepthView::Sight DepthView::look(const Eigen::Vector3i& firstBlock, int edge) const {
    const float half = float(edge * blockEdge - 1) / 2 * voxelScale_, radius = half * 1.7331f;   // a hair more than its blocks together
    const Eigen::Vector3f p = centreOf(firstBlock, half);
    const auto window = windowOf(p, radius, float(blockEdge) * voxelScale_);   // the windows of its blocks lie within this one
    if (!window) return Hidden;
    const std::vector<Range>& ranges = ranges_[window->level];
    const int columns = ((camera_.image_width - 1) >> window->level) + 1;
    Sight most = Hidden;
    for (int y = window->top >> window->level; y <= window->bottom >> window->level; ++y)
        for (int x = window->left >> window->level; x <= window->right >> window->level; ++x) {
            const Range& range = ranges[size_t(y) * size_t(columns) + size_t(x)];
            if (!isOpen(range, p.z() - radius)) continue;
            if (p.z() + radius > range.nearest - ahead()) return Surface;
            most = Free;
        }
    return most;
}

[[gnu::flatten]]
DepthView::Sight DepthView::look(const Eigen::Vector3i& block) const {
    const float half = float(blockEdge - 1) / 2 * voxelScale_, radius = half * 1.7321f;
    const Eigen::Vector3f p = centreOf(block, half);
    const auto window = windowOf(p, radius);
    if (!window) return Hidden;
    const auto [left, top, right, bottom, coarse] = *window;
    size_t level = coarse;
    const float front = p.z() + radius, back = p.z() - radius;
    // A coarse answer first. Where it spans the gap between two things, the pixels tell them apart.
    for (;; level = 0) {
        const std::vector<Range>& ranges = ranges_[level];
        const int columns = ((camera_.image_width - 1) >> level) + 1;
        bool free = false, surface = false;
        for (int y = top >> level; y <= bottom >> level && !surface; ++y)
            for (int x = left >> level; x <= right >> level; ++x) {
                const Range& range = ranges[size_t(y) * size_t(columns) + size_t(x)];
                if (!isOpen(range, back)) continue;
                free = true;
                surface |= front > range.nearest - ahead();
            }
        if (!surface || level == 0) return surface ? Surface : free ? Free : Hidden;
    }
}

constexpr int sliceSize = blockEdge * blockEdge;

/// One layer of a block in z, as seen by the camera.
struct DepthView::Slice {
    float x[sliceSize], y[sliceSize], z[sliceSize];  ///< in the camera's frame
    int32_t open[sliceSize];                         ///< 0 for voxels that may not change
};

// Short passes over plain arrays, each of which becomes vector code.
template <DepthView::Use use>
bool DepthView::fuseSlice(Voxel* voxels, const DepthView& view, const Slice& slice) {
    const float focalX = view.camera_.focal_x, focalY = view.camera_.focal_y;
    const float centreX = view.camera_.principal_x + 0.5f, centreY = view.camera_.principal_y + 0.5f;
    const float width = float(view.camera_.image_width), height = float(view.camera_.image_height);
    const int stride = view.camera_.image_width;
    const int nothing = view.camera_.image_width * view.camera_.image_height;

    int32_t pixel[sliceSize];
    for (int i = 0; i < sliceSize; ++i) {
        const float inverse = 1 / slice.z[i];
        const float u = focalX * slice.x[i] * inverse + centreX, v = focalY * slice.y[i] * inverse + centreY;
        const bool inside = (slice.z[i] > leastDepth) & (u >= 0) & (v >= 0) & (u < width) & (v < height) & (slice.open[i] != 0);
        const int column = int(inside ? u : 0.f), row = int(inside ? v : 0.f);
        pixel[i] = (inside ? row * stride + column : nothing) * 4;
    }

    const float* planes = &view.planes_[0].x;
    float along[sliceSize], distance[sliceSize], gain[sliceSize];
    for (int i = 0; i < sliceSize; ++i) {
        const int p = pixel[i];
        along[i] = planes[p] * slice.x[i] + planes[p + 1] * slice.y[i] + planes[p + 2] * slice.z[i];
        distance[i] = planes[p + 3] - along[i];
        gain[i] = float(sureWeight - (sureWeight - 1) * int32_t(std::bit_cast<uint32_t>(planes[p + 3]) & 1));
    }

    const float truncation = view.truncation_, leastBehind = view.behind(0), scale = 32767 / truncation;
    uint32_t packed[sliceSize];
    std::memcpy(packed, voxels, sizeof packed);
    uint32_t signs = 0;
    for (int i = 0; i < sliceSize; ++i) {
        const float before = float(int16_t(packed[i])), weight = float(int32_t(packed[i] >> 16));
        const float noise = 2 * depthNoise(slice.z[i]), behind = leastBehind > noise ? leastBehind : noise;
        // Behind a surface only what is near it along the ray as well: at its rim the plane leaves the object.
        const bool near = (distance[i] >= -behind) & (-distance[i] * slice.z[i] <= (truncation > noise ? truncation : noise) * along[i]);
        // Little behind where a reading ends its thing may end as well: a voxel near there is hardly inside.
        const float back = -behind - view.voxelScale_ / 4 - distance[i], told = distance[i] > back ? distance[i] : back;
        const float most = behind < truncation ? behind : truncation, now = std::max(std::min(told, most), -most) * scale;
        // Free space contradicts what lies behind a surface, and tells that there is air where nothing is known yet, so that thin
        // things end in it. About the distance of others it knows nothing.
        const bool unknown = weight == 0, counts = near & ((distance[i] < truncation) | (before < 0) | unknown);
        const float sum = weight + gain[i], mean = (before * weight + now * gain[i]) / sum;
        const int32_t rounded = int32_t(mean + (mean < 0 ? -0.5f : 0.5f));
        const int32_t grown = int32_t(std::min(sum, float(mostWeight)));
        const uint32_t fused = uint32_t(rounded & 0xffff) | uint32_t(grown) << 16;
        if constexpr (use == Use::Fuse) {
            packed[i] = counts ? fused : packed[i];
        } else {
            const bool open = distance[i] > view.voxelScale_ / 4, inIt = distance[i] > -view.voxelScale_;
            const uint32_t doubted = use == Use::Doubt ? packed[i] - (uint32_t(std::min(weight, float(sureWeight))) << 16) : packed[i];
            packed[i] = !unknown & counts & open ? fused : !unknown & (weight < settled) & near & inIt & !open ? doubted : packed[i];
        }
        signs |= packed[i];
    }
    std::memcpy(voxels, packed, sizeof packed);
    return signs & 0x8000;
}

template <DepthView::Use use>
bool DepthView::useIn(Voxel* voxels, const Eigen::Vector3i& block, const Part& part) const {
    const Eigen::Matrix3f steps = cameraFromWorld_.topLeftCorner<3, 3>() * voxelScale_;
    const Eigen::Vector3f corner = steps * (block * blockEdge).cast<float>() + cameraFromWorld_.topRightCorner<3, 1>();
    Slice slice;
    for (int i = 0; i < sliceSize; ++i) {
        const int x = i & 7, y = i >> 3;
        slice.open[i] = x >= part.from.x() && x < part.to.x() && y >= part.from.y() && y < part.to.y();
    }
    bool inside = false;
    for (int z = part.from.z(); z < part.to.z(); ++z) {
        const Eigen::Vector3f first = corner + steps.col(2) * float(z);
        for (int i = 0; i < sliceSize; ++i) {
            const float x = float(i & 7), y = float(i >> 3);
            slice.x[i] = first.x() + steps(0, 0) * x + steps(0, 1) * y;
            slice.y[i] = first.y() + steps(1, 0) * x + steps(1, 1) * y;
            slice.z[i] = first.z() + steps(2, 0) * x + steps(2, 1) * y;
        }
        inside |= fuseSlice<use>(voxels + z * sliceSize, *this, slice);
    }
    return inside;
}

[[gnu::flatten, TARGET_CLONES("arch=x86-64-v3")]]
bool DepthView::fuse(Voxel* voxels, const Eigen::Vector3i& block, const Part& part) const {
    return useIn<Use::Fuse>(voxels, block, part);
}

[[gnu::flatten, TARGET_CLONES("arch=x86-64-v3")]]
bool DepthView::leaveOut(Voxel* voxels, const Eigen::Vector3i& block, bool doubts) const {
    return doubts ? useIn<Use::Doubt>(voxels, block, Part()) : useIn<Use::LeaveOut>(voxels, block, Part());
}
