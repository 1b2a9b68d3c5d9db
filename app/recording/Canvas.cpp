#include "app/recording/Canvas.h"

#include "core/base/Parallel.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>

namespace capture {
namespace {
constexpr int band = 24;             // rows that one thread draws
constexpr float nearest = 0.05f;     // metres
uint8_t byte(float value) { return uint8_t(std::clamp(value, 0.f, 255.f)); }
}

Canvas::Canvas(int width, int height, const Eigen::Matrix3f& intrinsics, const Eigen::Matrix4f& worldFromCamera)
    : image(width, height, 3), camera_(width, height, 3), nearness_(size_t(width) * height), intrinsics_(intrinsics),
      cameraFromWorld_(worldFromCamera.inverse()) {}

void Canvas::setCamera(const Pixels8& colour, float lightness) {
    camera_ = resized(colour, image.width, image.height);
    for (size_t i = 0; i < image.data.size(); ++i) image.data[i] = byte(float(camera_.data[i]) * lightness);
}

void Canvas::drawMesh(std::span<const float> positions, std::span<const uint32_t> faces, const Eigen::Matrix4f& worldFromModel, const Look& look) {
    const Eigen::Matrix4f cameraFromModel = cameraFromWorld_ * worldFromModel;
    const Eigen::Matrix3f turn = cameraFromModel.topLeftCorner<3, 3>();
    const Eigen::Vector3f shift = cameraFromModel.block<3, 1>(0, 3);
    std::vector<Corner> corners(positions.size() / 3);
    parallelFor(corners.size(), [&](size_t v) {
        const Eigen::Vector3f p = turn * Eigen::Vector3f(&positions[v * 3]) + shift;
        const float inverse = -p.z() > nearest ? -1 / p.z() : 0;
        corners[v] = {intrinsics_(0, 0) * p.x() * inverse + intrinsics_(0, 2), intrinsics_(1, 2) - intrinsics_(1, 1) * p.y() * inverse, inverse};
    }, 4096);

    // Faces by the bands of rows that they touch; each band is drawn by one thread.
    const int width = image.width, height = image.height, bands = (height + band - 1) / band;
    std::vector<std::vector<uint32_t>> touching(static_cast<size_t>(bands));
    for (uint32_t f = 0; f + 2 < faces.size(); f += 3) {
        const Corner &a = corners[faces[f]], &b = corners[faces[f + 1]], &c = corners[faces[f + 2]];
        if (!a.inverseDepth || !b.inverseDepth || !c.inverseDepth) continue;
        const float low = std::min({a.y, b.y, c.y}), high = std::max({a.y, b.y, c.y});
        if (high < 0 || low >= float(height) || std::max({a.x, b.x, c.x}) < 0 || std::min({a.x, b.x, c.x}) >= float(width)) continue;
        for (int i = std::max(0, int(low) / band); i <= std::min(bands - 1, int(high) / band); ++i) touching[size_t(i)].push_back(f);
    }
    parallelFor(size_t(bands), [&](size_t which) {
        const int top = int(which) * band, bottom = std::min(height, top + band);
        for (uint32_t f : touching[which]) {
            const Corner &a = corners[faces[f]], &b = corners[faces[f + 1]], &c = corners[faces[f + 2]];
            const float area = (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
            if (std::abs(area) < 1e-3f) continue;
            float light = 1;
            if (look.shaded) {
                auto point = [&](uint32_t v) { return Eigen::Vector3f(turn * Eigen::Vector3f(&positions[size_t(v) * 3]) + shift); };
                const Eigen::Vector3f p = point(faces[f]), normal = (point(faces[f + 1]) - p).cross(point(faces[f + 2]) - p).normalized();
                light = 0.35f + 0.65f * std::abs(normal.dot(p.normalized()));
            }
            // Heights over the edges, in pixels, tell how close an edge is.
            const float size = std::abs(area);
            const float ha = size / std::hypot(c.x - b.x, c.y - b.y), hb = size / std::hypot(a.x - c.x, a.y - c.y), hc = size / std::hypot(b.x - a.x, b.y - a.y);
            const int y0 = std::max(top, int(std::ceil(std::min({a.y, b.y, c.y})))), y1 = std::min(bottom - 1, int(std::floor(std::max({a.y, b.y, c.y}))));
            const int x0 = std::max(0, int(std::ceil(std::min({a.x, b.x, c.x})))), x1 = std::min(width - 1, int(std::floor(std::max({a.x, b.x, c.x}))));
            for (int y = y0; y <= y1; ++y)
                for (int x = x0; x <= x1; ++x) {
                    const float u = ((b.x - float(x)) * (c.y - float(y)) - (b.y - float(y)) * (c.x - float(x))) / area;
                    const float v = ((c.x - float(x)) * (a.y - float(y)) - (c.y - float(y)) * (a.x - float(x))) / area;
                    const float w = 1 - u - v;
                    if (u < 0 || v < 0 || w < 0) continue;
                    const float near = u * a.inverseDepth + v * b.inverseDepth + w * c.inverseDepth;
                    const size_t pixel = size_t(y) * width + size_t(x);
                    if (near <= nearness_[pixel]) continue;
                    nearness_[pixel] = near;
                    const float line = look.lines * std::clamp(1.3f - std::min({u * ha, v * hb, w * hc}), 0.f, 1.f) * std::clamp(std::min({ha, hb, hc}) / 5, 0.25f, 1.f);
                    for (int k = 0; k < 3; ++k) {
                        float value = float(camera_.data[pixel * 3 + size_t(k)]) * (1 - look.tint) + 255 * look.tint * light * look.colour[k];
                        value += (255 * look.lineColour[k] - value) * line;
                        image.data[pixel * 3 + size_t(k)] = byte(value);
                    }
                }
        }
    });
}

void Canvas::drawPoints(size_t count, const std::function<bool(size_t, Point&)>& point, float size) {
    struct Dot {
        float x, y, near, radius;
        uint8_t colour[3];
    };
    std::vector<Dot> dots(count);
    parallelRanges(count, 8192, [&](size_t begin, size_t end) {
        Point p;
        for (size_t i = begin; i < end; ++i) {
            dots[i].near = 0;
            if (!point(i, p)) continue;
            const Eigen::Vector3f q = cameraFromWorld_.topLeftCorner<3, 3>() * p.position + cameraFromWorld_.block<3, 1>(0, 3);
            if (-q.z() < nearest) continue;
            const float inverse = -1 / q.z();
            dots[i] = {intrinsics_(0, 0) * q.x() * inverse + intrinsics_(0, 2), intrinsics_(1, 2) - intrinsics_(1, 1) * q.y() * inverse, inverse,
                       std::clamp(size * inverse / 2, 0.5f, 12.f), {byte(255 * p.colour.x()), byte(255 * p.colour.y()), byte(255 * p.colour.z())}};
        }
    });
    const int width = image.width, height = image.height;
    parallelFor(size_t((height + band - 1) / band), [&](size_t which) {
        const int top = int(which) * band, bottom = std::min(height, top + band);
        for (const Dot& dot : dots) {
            if (!dot.near || dot.y + dot.radius < float(top) || dot.y - dot.radius >= float(bottom)) continue;
            for (int y = std::max(top, int(std::ceil(dot.y - dot.radius))); y <= std::min(bottom - 1, int(dot.y + dot.radius)); ++y)
                for (int x = std::max(0, int(std::ceil(dot.x - dot.radius))); x <= std::min(width - 1, int(dot.x + dot.radius)); ++x) {
                    const size_t pixel = size_t(y) * width + size_t(x);
                    if (dot.near <= nearness_[pixel] || std::hypot(float(x) - dot.x, float(y) - dot.y) > dot.radius + 0.2f) continue;
                    nearness_[pixel] = dot.near;
                    std::copy_n(dot.colour, 3, &image.data[pixel * 3]);
                }
        }
    });
}

}
