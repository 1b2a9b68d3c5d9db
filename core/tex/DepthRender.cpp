#include "core/tex/DepthRender.h"

#include "core/tex/projection.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace tex {
namespace {

ProjectedVertex onImage(const Eigen::Vector3f& p) {
    if (!(p.z() >= nearestDepth)) return {0, 0, 0};
    float inverse = 1 / p.z();
    return {p.x() * inverse, p.y() * inverse, inverse};
}

Eigen::Vector3f project(const Eigen::Matrix<float, 3, 4>& pixelFromWorld, const float* p) {
    return pixelFromWorld.leftCols<3>() * Eigen::Vector3f::Map(p) + pixelFromWorld.col(3);
}

struct Target {
    int width, height;
    float* inverse;

    // Pixels whose centre lies inside; coordinates are in target pixels, from the first one's corner.
    void triangle(const ProjectedVertex& a, const ProjectedVertex& b, const ProjectedVertex& c) const {
        float low = std::min({a.x, b.x, c.x}), high = std::max({a.x, b.x, c.x});
        float top = std::min({a.y, b.y, c.y}), bottom = std::max({a.y, b.y, c.y});
        if (!(high >= 0.5f && bottom >= 0.5f && low < float(width) && top < float(height))) return;
        int x0 = int(std::ceil(std::max(low, 0.5f) - 0.5f)), x1 = int(std::min(high - 0.5f, float(width - 1)));
        int y0 = int(std::ceil(std::max(top, 0.5f) - 0.5f)), y1 = int(std::min(bottom - 0.5f, float(height - 1)));
        if (x0 > x1 || y0 > y1) return;
        float area = (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
        if (area == 0) return;
        // Weights of b and c are linear in x and y, and so is the inverse depth.
        float bx = (c.y - a.y) / area, by = (a.x - c.x) / area, cx = (a.y - b.y) / area, cy = (b.x - a.x) / area;
        float db = b.inverse - a.inverse, dc = c.inverse - a.inverse;
        for (int y = y0; y <= y1; ++y) {
            float* row = inverse + size_t(y) * width;
            float dy = float(y) + 0.5f - a.y;
            for (int x = x0; x <= x1; ++x) {
                float dx = float(x) + 0.5f - a.x;
                float wb = bx * dx + by * dy, wc = cx * dx + cy * dy;
                float value = a.inverse + wb * db + wc * dc;
                if (wb >= 0 && wc >= 0 && wb + wc <= 1 && value > row[x]) row[x] = value;
            }
        }
    }
};

}

void projectVertices(const SimpleObjMesh& mesh, const Camera2& camera, std::vector<ProjectedVertex>& seen) {
    const auto matrix = pixelFromWorld(camera);
    seen.resize(mesh.numVertices());
    for (size_t v = 0; v < seen.size(); ++v) seen[v] = onImage(project(matrix, &mesh.positions[3 * v]));
}

void DepthRender::render(const SimpleObjMesh& mesh, const Camera2& camera, const std::vector<ProjectedVertex>& seen,
                         int reduceBy) {
    reduce = reduceBy;
    width = std::max(int(camera.imageWidth) / reduce, 1), height = std::max(int(camera.imageHeight) / reduce, 1);
    inverse.assign(size_t(width) * height, 0);
    Target target{width, height, inverse.data()};
    const auto matrix = pixelFromWorld(camera);
    float scale = 1 / float(reduce);
    auto small = [&](const ProjectedVertex& v) { return ProjectedVertex{(v.x + 0.5f) * scale, (v.y + 0.5f) * scale, v.inverse}; };
    for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        const uint32_t* corner = &mesh.indices[i];
        const ProjectedVertex &a = seen[corner[0]], &b = seen[corner[1]], &c = seen[corner[2]];
        int inFront = (a.inverse > 0) + (b.inverse > 0) + (c.inverse > 0);
        if (inFront == 3) {
            target.triangle(small(a), small(b), small(c));
        } else if (inFront) {
            // Cut off what lies before the near plane: three or four corners remain.
            std::array<ProjectedVertex, 4> cut;
            size_t count = 0;
            for (int k = 0; k < 3; ++k) {
                Eigen::Vector3f p = project(matrix, &mesh.positions[3 * corner[k]]);
                Eigen::Vector3f q = project(matrix, &mesh.positions[3 * corner[(k + 1) % 3]]);
                bool in = p.z() >= nearestDepth, nextIn = q.z() >= nearestDepth;
                if (in) cut[count++] = small(onImage(p));
                if (in != nextIn) {
                    Eigen::Vector3f edge = p + (q - p) * ((nearestDepth - p.z()) / (q.z() - p.z()));
                    edge.z() = nearestDepth;
                    cut[count++] = small(onImage(edge));
                }
            }
            for (size_t k = 2; k < count; ++k) target.triangle(cut[0], cut[k - 1], cut[k]);
        }
    }
}

void DepthRender::spreadNearest(int radius) {
    spread_.assign(inverse.size(), 0);
    for (int y = 0; y < height; ++y) {
        const float* from = inverse.data() + size_t(y) * width;
        float* to = spread_.data() + size_t(y) * width;
        for (int shift = -radius; shift <= radius; ++shift)
            for (int x = std::max(-shift, 0); x < width - std::max(shift, 0); ++x) to[x] = std::max(to[x], from[x + shift]);
    }
    for (int y = 0; y < height; ++y) {
        float* to = inverse.data() + size_t(y) * width;
        std::fill(to, to + width, 0.f);
        for (int s = std::max(y - radius, 0); s <= std::min(y + radius, height - 1); ++s) {
            const float* from = spread_.data() + size_t(s) * width;
            for (int x = 0; x < width; ++x) to[x] = std::max(to[x], from[x]);
        }
    }
}

}
