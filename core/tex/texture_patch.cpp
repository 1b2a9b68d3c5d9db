#include "core/tex/texture_patch.h"

#include "core/scene/Image.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>

namespace tex {

TexturePatch::TexturePatch(UniGraph::Label label, std::vector<uint32_t> faces, std::vector<Eigen::Vector2f> texcoords, PixelsF image)
    : label(label), faces(std::move(faces)), texcoords(std::move(texcoords)), image(std::move(image)),
      validity_mask(this->image.width, this->image.height, 1, 255), blending_mask(this->image.width, this->image.height) {
    assert(this->texcoords.size() == 3 * this->faces.size());
}

bool TexturePatch::valid_pixel(const Eigen::Vector2f& p) const {
    if (!(p.x() >= 0 && p.y() >= 0 && p.x() < float(image.width) && p.y() < float(image.height))) return false;
    int x = int(p.x()), y = int(p.y());
    // Neighbours without weight may be invalid, and beyond the last pixel the sample stays on it.
    int x1 = p.x() > float(x) ? std::min(x + 1, image.width - 1) : x;
    int y1 = p.y() > float(y) ? std::min(y + 1, image.height - 1) : y;
    return valid_pixel(x, y) && valid_pixel(x1, y) && valid_pixel(x, y1) && valid_pixel(x1, y1);
}

Eigen::Vector3f TexturePatch::get_pixel_value(const Eigen::Vector2f& p) const {
    assert(valid_pixel(p));
    return image::colour_at(image, p);
}

void TexturePatch::set_pixel_value(int x, int y, const Eigen::Vector3f& colour) {
    if (!valid_pixel(x, y)) return;
    std::copy_n(colour.data(), 3, &image.at(x, y));
    blending_mask.at(x, y) = fixed;
}

void TexturePatch::adjust_colors(const std::vector<Eigen::Vector3f>& adjust_values) {
    assert(adjust_values.size() == texcoords.size());
    constexpr float fringeWidth = 1.4142135f;
    std::fill(validity_mask.data.begin(), validity_mask.data.end(), uint8_t(0));
    std::fill(blending_mask.data.begin(), blending_mask.data.end(), uint8_t(unchanged));
    PixelsF offsets(image.width, image.height, 3);
    for (size_t i = 0; i < texcoords.size(); i += 3) {
        const Eigen::Vector2f &a = texcoords[i], &b = texcoords[i + 1], &c = texcoords[i + 2];
        float twiceArea = (b - a).x() * (c - a).y() - (b - a).y() * (c - a).x();
        if (std::abs(twiceArea) < 2 * std::numeric_limits<float>::epsilon()) continue;
        // Distance beyond an edge in pixels: the opposite corner's weight, negative, times the height above that edge.
        std::array<float, 3> heights{std::abs(twiceArea) / (c - b).norm(), std::abs(twiceArea) / (a - c).norm(),
                                     std::abs(twiceArea) / (b - a).norm()};
        Eigen::Vector2f low = a.cwiseMin(b).cwiseMin(c), high = a.cwiseMax(b).cwiseMax(c);
        int x0 = std::max(int(std::floor(low.x())) - 1, 0), x1 = std::min(int(std::ceil(high.x())) + 1, image.width - 1);
        int y0 = std::max(int(std::floor(low.y())) - 1, 0), y1 = std::min(int(std::ceil(high.y())) + 1, image.height - 1);
        for (int y = y0; y <= y1; ++y)
            for (int x = x0; x <= x1; ++x) {
                Eigen::Vector2f p = Eigen::Vector2f(float(x), float(y)) - a;
                float wb = ((c - a).y() * p.x() - (c - a).x() * p.y()) / twiceArea;
                float wc = ((b - a).x() * p.y() - (b - a).y() * p.x()) / twiceArea;
                float wa = 1 - wb - wc;
                bool inside = std::min({wa, wb, wc}) >= 0;
                uint8_t& valid = validity_mask.at(x, y);
                if (!inside && (valid || std::max({-wa * heights[0], -wb * heights[1], -wc * heights[2]}) > fringeWidth)) continue;
                valid = 255;
                blending_mask.at(x, y) = inside ? solved : fringe;
                if (!inside) {  // beside a sliver, weights reach thousands: no offset may go beyond the corners'
                    wa = std::max(wa, 0.f), wb = std::max(wb, 0.f), wc = std::max(wc, 0.f);
                    float sum = wa + wb + wc;
                    wa /= sum, wb /= sum, wc /= sum;
                }
                Eigen::Vector3f::Map(&offsets.at(x, y)) = wa * adjust_values[i] + wb * adjust_values[i + 1] + wc * adjust_values[i + 2];
            }
    }
    for (size_t i = 0; i < validity_mask.data.size(); ++i)
        for (size_t c = 3 * i; c < 3 * i + 3; ++c) image.data[c] = validity_mask.data[i] ? adjusted(image.data[c], offsets.data[c]) : 0;
}

void spreadPixels(PixelsF& image, Pixels8& valid, int rounds) {
    struct Position { int x, y; };
    auto forNeighbours = [&](Position p, auto&& body) {
        for (int y = std::max(p.y - 1, 0); y <= std::min(p.y + 1, image.height - 1); ++y)
            for (int x = std::max(p.x - 1, 0); x <= std::min(p.x + 1, image.width - 1); ++x) body(x, y);
    };
    constexpr uint8_t waiting = 1;
    std::vector<Position> border, next;
    auto addNeighbours = [&](Position p, std::vector<Position>& to) {
        forNeighbours(p, [&](int x, int y) {
            if (valid.at(x, y) == 0) valid.at(x, y) = waiting, to.push_back({x, y});
        });
    };
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x)
            if (valid.at(x, y) == 255) addNeighbours({x, y}, border);
    for (int round = 0; round < rounds && !border.empty(); ++round) {
        for (Position p : border) {
            Eigen::Vector3f sum(0, 0, 0);
            float weights = 0;
            forNeighbours(p, [&](int x, int y) {
                float weight = x == p.x || y == p.y ? 2 : 1;
                if (valid.at(x, y) == 255) sum += weight * Eigen::Vector3f::Map(&image.at(x, y)), weights += weight;
            });
            Eigen::Vector3f::Map(&image.at(p.x, p.y)) = sum / weights;
        }
        for (Position p : border) valid.at(p.x, p.y) = 255;
        next.clear();
        for (Position p : border) addNeighbours(p, next);
        border.swap(next);
    }
}

void TexturePatch::prepare_blending_mask(int strip_width) {
    const int width = image.width, height = image.height, deep = strip_width + 2;
    // How many steps, diagonal ones included, lead from a valid pixel to the outside: one pass down, one back.
    Pixels<int> depth(width, height);
    for (bool back : {false, true})
        for (int j = 0; j < height; ++j)
            for (int i = 0; i < width; ++i) {
                int x = back ? width - 1 - i : i, y = back ? height - 1 - j : j, before = back ? 1 : -1;
                if (!validity_mask.at(x, y)) continue;
                int least = back ? depth.at(x, y) : deep;
                for (auto [dx, dy] : {std::pair{before, 0}, {-1, before}, {0, before}, {1, before}}) {
                    int nx = x + dx, ny = y + dy;
                    bool out = nx < 0 || ny < 0 || nx >= width || ny >= height;
                    least = std::min(least, out ? 1 : depth.at(nx, ny) + 1);
                }
                depth.at(x, y) = least;
            }

    for (int y = 1; y + 1 < height; ++y)
        for (int x = 1; x + 1 < width; ++x) {
            auto mask = [&](int dx, int dy) { return blending_mask.at(x + dx, y + dy); };
            if (mask(0, 0) == fixed && mask(-1, 0) == solved && mask(1, 0) == solved && mask(0, -1) == solved && mask(0, 1) == solved)
                blending_mask.at(x, y) = solved;
        }
    for (size_t i = 0; i < depth.data.size(); ++i) {
        if (depth.data[i] == strip_width + 1) blending_mask.data[i] = fixed;
        if (depth.data[i] > strip_width + 1) blending_mask.data[i] = unchanged;
    }
}

}
