#include "platform/ar/Plate.h"

#include <Eigen/Geometry>
#include <algorithm>

namespace ar {
namespace {
constexpr int step = 2;             // depth pixels between the corners of faces
constexpr float beyond = 0.15f;     // of the picture that its borders are drawn out, as cameras shake
constexpr float usual = 2;          // metres, where there is no depth
}

const view3d::DrawItem& Plate::item() const {
    std::call_once(made_, [this] {
        Parts parts = read_();
        if (parts.photograph.empty() || parts.metres.empty()) return;
        const PixelsF& depth = parts.metres;
        const int across = (depth.width - 1) / step + 3, down = (depth.height - 1) / step + 3;
        view3d::GeometryData data;
        float last = usual;   // holes are filled from the left
        for (int j = 0; j < down; ++j)
            for (int i = 0; i < across; ++i) {
                const int x = std::clamp((i - 1) * step, 0, depth.width - 1), y = std::clamp((j - 1) * step, 0, depth.height - 1);
                if (depth.at(x, y) > 0.05f) last = depth.at(x, y);
                // Shares of the picture; the outermost corners lie beyond it and repeat its border.
                float u = float(x) / float(depth.width) + 0.5f / float(taken_.width), v = float(y) / float(depth.height) + 0.5f / float(taken_.height);
                if (i == 0) u = -beyond;
                if (i == across - 1) u = 1 + beyond;
                if (j == 0) v = -beyond;
                if (j == down - 1) v = 1 + beyond;
                const float px = u * float(taken_.width) - 0.5f, py = v * float(taken_.height) - 0.5f;
                const Eigen::Vector3f seen((px - intrinsics_(0, 2)) / intrinsics_(0, 0) * last, -(py - intrinsics_(1, 2)) / intrinsics_(1, 1) * last, -last);
                data.positions.insert(data.positions.end(), seen.data(), seen.data() + 3);
                data.texcoords.push_back(u), data.texcoords.push_back(v);
            }
        for (uint32_t j = 0; j + 1 < uint32_t(down); ++j)
            for (uint32_t i = 0; i + 1 < uint32_t(across); ++i) {
                const uint32_t a = j * uint32_t(across) + i, b = a + uint32_t(across);
                for (uint32_t corner : {a, b, a + 1, a + 1, b, b + 1}) data.indices.push_back(corner);
            }
        item_.geometry = std::make_shared<view3d::Geometry>(std::move(data));
        item_.material.texture = std::make_shared<view3d::Texture>(std::move(parts.photograph), 2);
        item_.material.lit = false, item_.material.doubleSided = true;
        item_.worldFromModel = placeFromCamera_;
    });
    return item_;
}

SceneryPtr between(const PlatePtr& first, const PlatePtr& second, float share, const Eigen::Vector3f& eye) {
    auto scenery = std::make_shared<Scenery>();
    // Drawn nearer to the eye without changing the picture, the later one covers the earlier.
    auto add = [&](const PlatePtr& plate, float size, float opacity) {
        if (!plate || !plate->item().geometry || opacity <= 0) return;
        view3d::DrawItem item = plate->item();
        const Eigen::Affine3f nearer = Eigen::Translation3f(eye) * Eigen::Scaling(size) * Eigen::Translation3f(-eye);
        item.worldFromModel = nearer.matrix() * item.worldFromModel;
        item.opacity = opacity;
        scenery->items.push_back(std::move(item));
    };
    add(second, 1, 1);         // where the first one doesn't reach
    add(first, 0.8f, 1);
    add(second, 0.6f, share);
    return scenery->items.empty() ? nullptr : scenery;
}

}
