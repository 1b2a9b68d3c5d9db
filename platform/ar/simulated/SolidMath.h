#pragma once

// Distances and paints of the solids, for one point each and without branches on the point,
// so that loops over many points vectorise. Included by the scene's hot loops only.

#include "platform/ar/simulated/Solid.h"

#include <cmath>

namespace ar {

struct Rgb {
    float r, g, b;
};
inline Rgb operator*(Rgb a, float f) { return {a.r * f, a.g * f, a.b * f}; }
inline Rgb mix(Rgb a, Rgb b, float f) { return {a.r + (b.r - a.r) * f, a.g + (b.g - a.g) * f, a.b + (b.b - a.b) * f}; }

inline float least(float a, float b) { return a < b ? a : b; }
inline float most(float a, float b) { return a > b ? a : b; }
inline float clamp01(float x) { return least(most(x, 0.f), 1.f); }
inline float absolute(float x) { return x < 0 ? -x : x; }

// A solid with its numbers laid out for the loops.
struct SolidNumbers {
    float cx, cy, cz, m[9], hx, hy, hz, radius, round, slope, rise;
    explicit SolidNumbers(const Solid& s) {
        cx = s.centre.x(), cy = s.centre.y(), cz = s.centre.z();
        for (int i = 0; i < 9; ++i) m[i] = s.localFromWorld(i / 3, i % 3);
        hx = s.half.x(), hy = s.half.y(), hz = s.half.z();
        radius = s.radius, round = s.round;
        slope = (hx - hz) / (2 * hy);
        rise = std::sqrt(most(0.f, 1 - slope * slope));
    }
    void toLocal(float x, float y, float z, float& lx, float& ly, float& lz) const {
        x -= cx, y -= cy, z -= cz;
        lx = m[0] * x + m[1] * y + m[2] * z;
        ly = m[3] * x + m[4] * y + m[5] * z;
        lz = m[6] * x + m[7] * y + m[8] * z;
    }
};

template <Shape shape>
inline float solidDistance(const SolidNumbers& s, float x, float y, float z) {
    if constexpr (shape == Shape::Box) {
        float qx = absolute(x) - s.hx + s.round, qy = absolute(y) - s.hy + s.round, qz = absolute(z) - s.hz + s.round;
        float ox = most(qx, 0.f), oy = most(qy, 0.f), oz = most(qz, 0.f);
        return std::sqrt(ox * ox + oy * oy + oz * oz) + least(most(qx, most(qy, qz)), 0.f) - s.round;
    } else if constexpr (shape == Shape::Ring) {
        float qx = absolute(std::sqrt(x * x + z * z) - s.radius) - s.hx + s.round, qy = absolute(y) - s.hy + s.round;
        float ox = most(qx, 0.f), oy = most(qy, 0.f);
        return std::sqrt(ox * ox + oy * oy) + least(most(qx, qy), 0.f) - s.round;
    } else {
        float r = std::sqrt(x * x + z * z), h = 2 * s.hy;
        y += s.hy;
        float k = s.rise * y - s.slope * r;
        float bottom = std::sqrt(r * r + y * y) - s.hx;
        float top = std::sqrt(r * r + (y - h) * (y - h)) - s.hz;
        float side = r * s.rise + y * s.slope - s.hx;
        return k < 0 ? bottom : k > s.rise * h ? top : side;
    }
}

// Noise: a smooth random field, -1 to 1, with one value a unit cell; another field for every `grain`.
inline float latticeValue(uint32_t grain, int x, int y, int z) {
    uint32_t h = grain ^ uint32_t(x) * 0x8da6b343u ^ uint32_t(y) * 0xd8163841u ^ uint32_t(z) * 0xcb1ab31fu;
    h ^= h >> 15, h *= 0x2c1b3c6du, h ^= h >> 13;
    return float(int(h & 0xffff)) * (2.f / 65535) - 1;
}
inline float random01(uint32_t grain, int x, int y, int z) { return latticeValue(grain, x, y, z) * 0.5f + 0.5f; }

inline float noise(uint32_t grain, float x, float y, float z) {
    float fx = std::floor(x), fy = std::floor(y), fz = std::floor(z);
    int ix = int(fx), iy = int(fy), iz = int(fz);
    x -= fx, y -= fy, z -= fz;
    x = x * x * (3 - 2 * x), y = y * y * (3 - 2 * y), z = z * z * (3 - 2 * z);
    auto edge = [&](int dy, int dz) {
        float a = latticeValue(grain, ix, iy + dy, iz + dz), b = latticeValue(grain, ix + 1, iy + dy, iz + dz);
        return a + (b - a) * x;
    };
    float a = edge(0, 0), b = edge(1, 0), c = edge(0, 1), d = edge(1, 1);
    a += (b - a) * y, c += (d - c) * y;
    return a + (c - a) * z;
}

// Detail of `frequency` cells a metre fades before a pixel that covers `width` metres would alias.
inline float visible(float frequency, float width) { return clamp01(1.4f / (frequency * width + 1e-6f) - 1); }

template <int octaves>
inline float roughness(uint32_t grain, float x, float y, float z, float frequency, float width) {
    float sum = 0, strength = 1;
    for (int i = 0; i < octaves; ++i) {
        sum += strength * visible(frequency, width) * noise(grain, x * frequency + 17 * i, y * frequency, z * frequency);
        frequency *= 2.03f, strength *= 0.62f;
    }
    return sum;
}

// A sine of period 1, by parabolas.
inline float wave(float x) {
    x -= std::floor(x + 0.5f);
    return 8 * x - 16 * x * absolute(x);
}
// 1 within `half` of 0, with an edge as soft as a pixel.
inline float stripe(float x, float half, float width) { return clamp01((half - absolute(x)) / (width + 1e-5f) + 0.5f); }
inline float cell(float x, float size, float& within) {   // number of the cell, and the place in it from its middle
    float n = std::floor(x / size);
    within = x - (n + 0.5f) * size;
    return n;
}

// Where a point of a surface lies: local position, place on the surface in metres, and the pixel's width there.
struct Spot {
    float x, y, z, s, t, width;
    int face;
};

// What `Print` shows at a negative scale, "CARD 0042" as a square code: a bit for each square, the left one highest.
inline constexpr int codeSquares = 21;
inline constexpr float codeSquare = 0.01f;   // metres
inline constexpr uint32_t codeRows[codeSquares] = {
    0x1fdd7f, 0x105941, 0x17565d, 0x17415d, 0x17435d, 0x105141, 0x1fd57f, 0x001800, 0x075ce7, 0x038fa1, 0x19cb2e,
    0x022321, 0x166cec, 0x0012e1, 0x1fc64d, 0x1042a0, 0x175c6e, 0x17573c, 0x17506c, 0x104be5, 0x1fcf24};
inline float codeInk(int column, int row) {
    const bool inside = (column >= 0) & (column < codeSquares) & (row >= 0) & (row < codeSquares);
    return inside ? float(codeRows[row] >> (codeSquares - 1 - column) & 1) : 0.f;
}

/// How much of the ink a pixel of width `w` shows: it covers parts of up to four squares.
inline float codeAt(float s, float t, float w) {
    const float soft = least(most(w / codeSquare, 0.02f), 1.f);
    const float x = s / codeSquare + 0.5f * codeSquares, y = t / codeSquare + 0.5f * codeSquares;
    const int column = int(std::floor(x + 0.5f)), row = int(std::floor(y + 0.5f));
    const float right = clamp01((x - float(column)) / soft + 0.5f), below = clamp01((y - float(row)) / soft + 0.5f);
    const float above = codeInk(column - 1, row - 1) + (codeInk(column, row - 1) - codeInk(column - 1, row - 1)) * right;
    const float under = codeInk(column - 1, row) + (codeInk(column, row) - codeInk(column - 1, row)) * right;
    return above + (under - above) * below;
}

template <Paint paint>
inline Rgb paintColour(const Spot& p, Rgb a, Rgb b, float scale, const Solid& solid) {
    const float w = p.width;
    float s = p.s / scale, t = p.t / scale;
    // Every solid has random values of its own.
    auto latticeValue = [&](int x, int y, int z) { return ar::latticeValue(solid.grain, x, y, z); };
    auto random01 = [&](int x, int y, int z) { return ar::random01(solid.grain, x, y, z); };
    auto noise = [&](float x, float y, float z) { return ar::noise(solid.grain, x, y, z); };
    auto rough = [&]<int octaves>(std::integral_constant<int, octaves>, float frequency) {
        return roughness<octaves>(solid.grain, p.x, p.y, p.z, frequency, w);
    };
    constexpr std::integral_constant<int, 3> three{};
    constexpr std::integral_constant<int, 4> four{};
    constexpr std::integral_constant<int, 5> five{};
    if constexpr (paint == Paint::Plaster) {
        float grain = rough(five, 22);
        float speck = clamp01(noise(p.x * 210, p.y * 210, p.z * 210) * 4 - 2.2f) * visible(210, w);
        return mix(a * (1 + 0.10f * grain), b, speck * 0.7f);
    } else if constexpr (paint == Paint::Wallpaper) {
        float u = s / 0.17f, v = t / 0.24f;
        float field = wave(u + 0.25f) + wave(v + 0.25f) + 0.55f * wave(2 * u + 0.25f) * wave(v);
        float leaf = stripe(field - 1.15f, 0.10f, 25 * w) + stripe(field + 0.2f, 0.05f, 25 * w) + clamp01((field - 1.75f) / (25 * w + 0.02f));
        float grain = rough(four, 60);
        return mix(a, b, clamp01(leaf) * 0.75f) * (1 + 0.09f * grain);
    } else if constexpr (paint == Paint::Planks || paint == Paint::Wood || paint == Paint::Lacquer) {
        float across = t, row = 0, tone = 0, gap = 0;
        if constexpr (paint == Paint::Planks) {
            float within, along;
            row = cell(t, 0.14f, within);
            float board = cell(s + 0.9f * random01(int(row), 3, 1) * 1.7f, 1.3f, along);
            row = row * 7 + board * 3;
            tone = latticeValue(int(row), 5, 2);
            gap = most(stripe(absolute(within) - 0.07f, 0.0015f, w), stripe(absolute(along) - 0.65f, 0.0015f, w));
        }
        if constexpr (paint == Paint::Lacquer) b = mix(a, b, 0.22f);
        float bend = noise(s * 1.7f, across * 9, row) * 0.02f;
        float rings = wave((across + bend) * 26 + 2.5f * noise(s * 0.8f, across * 5, row + 9)) * visible(60, w);
        float fibre = noise(s * 18, across * 420, row) * visible(420, w) + noise(s * 7, across * 130, row) * visible(130, w);
        float pores = clamp01(noise(s * 60, across * 600, row + 4) * 3 - 1.5f) * visible(500, w);
        float blend = clamp01(0.45f + 0.22f * rings + 0.20f * fibre + 0.25f * tone);
        return mix(a, b, blend) * ((1 - (paint == Paint::Lacquer ? 0.10f : 0.35f) * pores) * (1 - 0.8f * gap));
    } else if constexpr (paint == Paint::Fabric) {
        float weave = wave(s / 0.006f) * wave(t / 0.006f) * visible(260, w);
        float thread = rough(five, 16);
        float fleck = clamp01(noise(p.x * 160, p.y * 160, p.z * 160) * 3 - 1.1f) * visible(160, w);
        return mix(a, b, clamp01(0.18f + 0.16f * thread + 0.8f * fleck)) * (1 + 0.16f * weave);
    } else if constexpr (paint == Paint::Rug) {
        float edge = most(absolute(p.x) - solid.half.x(), absolute(p.z) - solid.half.z());   // negative inside
        float x, z;
        float n = cell(p.x, 0.30f, x) + 3 * cell(p.z, 0.30f, z);
        float diamond = absolute(x) + absolute(z);
        float soft = w + 0.003f;
        float figure = stripe(diamond - 0.125f, 0.012f, soft) + stripe(diamond - 0.075f, 0.018f, soft) + stripe(diamond, 0.022f, soft);
        float border = stripe(edge + 0.10f, 0.012f, soft) + stripe(edge + 0.045f, 0.02f, soft);
        float outside = clamp01((edge + 0.135f) / soft);
        float pattern = clamp01(figure * (1 - outside) + border);
        float tuft = noise(p.x * 230, p.y, p.z * 230) * visible(230, w) + noise(p.x * 70, p.y, p.z * 70) * visible(70, w);
        Rgb ground = mix(a, Rgb{a.b * 0.8f + 0.05f, a.g, a.r * 0.6f}, 0.35f + 0.35f * latticeValue(int(n), 1, 8));
        return mix(ground, b, pattern) * (1 + 0.22f * tuft);
    } else if constexpr (paint == Paint::Books) {
        // Spines of unequal width: a cell border moves by a part of the cell.
        float size = 0.034f, n = std::floor(s / size);
        float border = (n + 0.25f + 0.5f * random01(int(n), 1, 1)) * size;
        n = s < border ? n - 1 : n;
        float left = s < border ? border : (n + 1.25f + 0.5f * random01(int(n) + 1, 1, 1)) * size;
        float right = s < border ? (n + 1.25f + 0.5f * random01(int(n) + 1, 1, 1)) * size : border;
        float nearest = least(absolute(s - left), absolute(s - right));
        int k = int(n);
        float hue = random01(k, 2, 7), dark = 0.25f + 0.75f * random01(k, 3, 7);
        Rgb cover{0.08f + 0.75f * clamp01(absolute(hue * 3 - 1.5f) - 0.35f), 0.10f + 0.4f * clamp01(1 - absolute(hue * 3 - 1.2f)),
                  0.10f + 0.5f * clamp01(1 - absolute(hue * 3 - 2.1f))};
        cover = mix(cover * dark, Rgb{0.75f, 0.68f, 0.52f}, random01(k, 9, 4) > 0.78f ? 0.9f : 0.f);
        float bands = stripe(t - 0.07f, 0.003f, w) + stripe(t + 0.08f, 0.003f, w) + stripe(t + 0.09f, 0.0015f, w);
        float letters = noise(s * 40, t * 260, k) > -0.1f ? stripe(nearest - 0.012f, 0.005f, w) * stripe(t - 0.01f, 0.05f, w) * visible(260, w) : 0;
        float gap = 1 - clamp01(nearest / (0.0025f + w));
        return mix(cover * (1 + 0.12f * rough(three, 90)), Rgb{0.80f, 0.66f, 0.32f}, clamp01(bands + letters) * 0.8f) * (1 - 0.85f * gap);
    } else if constexpr (paint == Paint::Painting) {
        // Hills in the mist under a low sun, in a white mount.
        float width = most(solid.half.x(), solid.half.z());
        float u = p.s / width, v = p.t / solid.half.y();
        Rgb sky = mix(a, b, clamp01(0.5f + 0.5f * v));
        float sun = (u - 0.3f) * (u - 0.3f) * width * width / (solid.half.y() * solid.half.y()) + (v - 0.35f) * (v - 0.35f);
        sky = mix(sky, Rgb{0.95f, 0.62f, 0.25f}, clamp01((0.045f - sun) / (0.004f + 3 * w)));
        for (int i = 0; i < 4; ++i) {
            float ridge = 0.15f - 0.28f * i + 0.3f * noise(u * (1.3f + i) + 9 * i + scale, 2, i) + 0.07f * noise(u * 9 + i, 4, i) + 0.03f * noise(u * 40, 5, i);
            Rgb hill = mix(b, Rgb{0.03f, 0.07f, 0.09f}, 0.25f + 0.22f * i);
            sky = mix(sky, hill, clamp01((ridge - v) / (0.01f + 4 * w)));
        }
        float stroke = rough(four, 70);
        float mount = clamp01((most(absolute(u), absolute(v)) - 0.82f) / (0.004f + 3 * w));
        float frame = clamp01((most(absolute(u), absolute(v)) - 0.94f) / (0.004f + 3 * w));
        return mix(mix(sky * (1 + 0.14f * stroke), Rgb{0.78f, 0.76f, 0.70f}, mount), Rgb{0.05f, 0.035f, 0.025f}, frame);
    } else if constexpr (paint == Paint::Brick) {
        float x, y, n = cell(t, 0.075f, y);
        float k = cell(s + 0.11f * (n - 2 * std::floor(n / 2)), 0.22f, x);
        float waver = 0.0022f * noise(p.x * 45, p.y * 45, p.z * 45);
        float joint = most(stripe(absolute(x) - 0.11f, 0.0055f + waver, w + 0.001f), stripe(absolute(y) - 0.0375f, 0.0055f + waver, w + 0.001f));
        float tone = latticeValue(int(n), int(k), 4);
        Rgb brick = mix(a, b, clamp01(0.4f + 0.4f * tone)) * (1 + 0.20f * rough(five, 30));
        return mix(brick, Rgb{0.55f, 0.52f, 0.47f} * (1 + 0.12f * rough(three, 90)), joint);
    } else if constexpr (paint == Paint::Terrazzo) {
        float chips = noise(p.x * 55, p.y * 55, p.z * 55) * visible(55, w), fine = noise(p.x * 140, p.y * 140, p.z * 140) * visible(140, w);
        Rgb stone = mix(a, b, clamp01((absolute(chips) - 0.36f) * 12));
        stone = mix(stone, Rgb{0.10f, 0.14f, 0.13f}, clamp01((fine - 0.45f) * 8));
        return stone * (1 + 0.05f * rough(three, 12));
    } else if constexpr (paint == Paint::Glaze) {
        float zig = absolute(wave(s / 0.04f)) * 0.008f, soft = w + 0.0006f;
        float y;
        cell(t, 0.036f, y);
        float pattern = stripe(y - zig + 0.004f, 0.0022f, soft) + stripe(y + 0.014f, 0.0012f, soft);
        float dx, dy;
        cell(s, 0.010f, dx), cell(t + 0.009f, 0.036f, dy);
        pattern += clamp01((0.0022f - std::sqrt(dx * dx + dy * dy)) / soft + 0.5f);
        float speck = clamp01(noise(p.x * 330, p.y * 330, p.z * 330) * 4 - 2) * visible(330, w);
        return mix(a, b, clamp01(pattern)) * ((1 + 0.07f * rough(four, 35)) * (1 - 0.6f * speck));
    } else if constexpr (paint == Paint::Print) {
        if (scale < 0) return mix(a, b, codeAt(p.s, p.t, w));
        // Columns of text: lines of words of letters, with a ruled sheet below them.
        float x, y, column = cell(s, 0.085f, x), line = cell(t, 0.0085f, y);
        float word = random01(int(std::floor(s / 0.0085f)), int(line), int(column)) > 0.17f ? 1.f : 0.f;
        float letter = noise(s * 520, t * 420, line) > -0.25f ? 1.f : 0.f;
        float text = stripe(x, 0.037f, w) * stripe(y, 0.0024f, w) * word * (letter * visible(420, w) + 0.5f * (1 - visible(420, w)));
        float heading = random01(int(column), int(std::floor(line / 9)), 77);
        text = heading > 0.8f ? 0.75f * clamp01(0.5f + 0.9f * noise(s * 60, t * 60, column) + 0.3f * noise(s * 300, t * 300, column) * visible(300, w)) * stripe(x, 0.037f, w) : text;
        return mix(a * (1 + 0.05f * rough(four, 25)), b, text);
    } else if constexpr (paint == Paint::Skin) {
        float blotch = rough(five, 18), pore = noise(p.x * 480, p.y * 480, p.z * 480) * visible(480, w);
        float crease = stripe(noise(p.x * 60, p.y * 90, p.z * 60), 0.05f, 60 * w + 0.02f);
        float freckle = clamp01(noise(p.x * 120, p.y * 120, p.z * 120) * 5 - 3.2f) * visible(120, w);
        return mix(a, b, clamp01(0.3f + 0.28f * blotch + 0.1f * pore + 0.22f * crease + 0.6f * freckle));
    } else if constexpr (paint == Paint::Leaf) {
        float vein = stripe(p.z, 0.0016f, w) + stripe(wave((absolute(p.z) * 0.9f + p.x) / 0.022f), 0.12f, 50 * w + 0.05f) * 0.5f;
        return mix(a * (1 + 0.2f * rough(four, 40)), b, clamp01(vein));
    } else if constexpr (paint == Paint::Metal) {
        float brush = noise(s * 40, t * 900, 1) * visible(900, w) + noise(s * 9, t * 200, 2) * visible(200, w);
        return a * (1 + 0.16f * brush + 0.06f * rough(three, 40));
    } else {
        return a;
    }
}

}
