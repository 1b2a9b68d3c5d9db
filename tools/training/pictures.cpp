// Draws training pictures of random simulated scenes, each after the other in one file of bytes.
//   training_pictures mask COUNT SEED FILE [SCENE] [VIEWS]   160×160 pixels of red, green, blue, and how far the object covers it (0 to 2)
//                                                   (a group of things, or feet; SCENE "things": no feet)
//   training_pictures feet COUNT SEED FILE [SCENE] [VIEWS]   256×192 pixels RGB, then 14 × (x, y, visible) as floats
//   training_pictures template                               writes right_foot_transformed_small.ply and feet_points.json here
// VIEWS: pictures of each scene (2; of feet 14). SCENE "table" or "foot": the project's own scene along its own path,
// only for tests; "-": random scenes.
#include "core/base/Pixels.h"
#include "core/geometry/SimpleObjMesh.h"
#include "platform/ar/simulated/SceneBuilder.h"
#include "platform/ar/simulated/SimulatedSensor.h"

#include <Eigen/Geometry>
#include <ctime>
#include <fstream>
#include <iostream>
#include <map>
#include <mutex>
#include <random>

using Eigen::Vector3f;

namespace ar {
std::mt19937 dice;
float real(float a, float b) { return std::uniform_real_distribution<float>(a, b)(dice); }
int whole(int a, int b) { return std::uniform_int_distribution<int>(a, b)(dice); }
bool chance(float p) { return real(0, 1) < p; }
struct { float share = 0, red = 1, blue = 1; } mood;   // most homes keep to wood, cloth and plaster: few colours, alike for things and furniture
void newMood() {
    mood = {};
    if (chance(0.6f)) mood = {real(0.5f, 1), real(1, 1.5f), real(0.5f, 1)};
}
int hue() {   // any colour, the dull ones more often
    float grey = real(0.08f, 0.95f), strength = (1 - mood.share) * std::pow(real(0, 1), 1.7f);
    const float cast[3] = {mood.red, 1, mood.blue};
    int c = 0;
    for (int k = 0; k < 3; ++k) c = c << 8 | int(255 * std::clamp(grey * cast[k] + strength * real(-0.6f, 0.6f), 0.02f, 0.98f));
    return c;
}
Paint any(std::initializer_list<Paint> list) { return list.begin()[whole(0, int(list.size()) - 1)]; }
Paint cover() { using enum Paint; return any({Plaster, Wallpaper, Planks, Wood, Lacquer, Fabric, Rug, Brick, Terrazzo, Plaster}); }
Paint skin() { using enum Paint; return any({Plaster, Wood, Lacquer, Fabric, Painting, Terrazzo, Glaze, Print, Skin, Metal, Books, Glaze, Lacquer}); }

struct Varied : SceneBuilder {
    void surroundings(float clear) {
        newMood();
        float w = real(1.2f, 2.2f), h = real(1.15f, 1.4f), d = real(1.2f, 2.2f);
        std::array<Coat, 6> coats;
        for (Coat& c : coats) c = {cover(), hue(), hue(), real(0.6f, 2)};
        room({w, h, d}, coats);
        lamp({real(-0.5f, 0.5f), 2 * h - 0.03f, real(-0.5f, 0.5f)}, {0.4f, 0.02f, 0.4f}, {0.38f, 0, 0}, {0, 0, 0.38f}, real(2.2f, 4.5f), whole(0, 1) ? 0xfff0dc : 0xf0f4ff);
        if (chance(0.5f)) lamp({w - 0.03f, real(1, 1.6f), real(-0.8f, 0.8f)}, {0.02f, 0.5f, 0.5f}, {0, 0.48f, 0}, {0, 0, 0.48f}, real(0.5f, 2.5f), 0xdcebff);
        for (int i = whole(0, 7); i--;) {   // things along the walls
            float a = real(0, 6.28f), r = real(clear + 0.25f, 1.9f);
            place({std::clamp(r * std::cos(a), -w, w), 0, std::clamp(r * std::sin(a), -d, d)}, real(0, 360));
            if (at.norm() < clear + 0.2f) continue;
            int kind = whole(0, 4);
            if (kind == 0) plant(real(0.5f, 1));
            else if (kind == 1) chair(hue(), hue());
            else if (kind == 2) { float s = real(0.1f, 0.5f); box({0, s, 0}, {real(0.08f, 0.3f), s, real(0.08f, 0.2f)}, skin(), hue(), hue()); }
            else if (kind == 3) { float s = real(0.05f, 0.3f); cylinder({0, s, 0}, real(0.04f, 0.15f), s, skin(), hue(), hue()); }
            else thing(real(0.1f, 0.4f));
        }
    }
    void thing(float size) {   // stands at `at`, about `size` metres large
        const Paint paint = skin();
        const int a = hue(), b = hue();
        switch (whole(0, 8)) {
        case 0: { float h = size * real(0.1f, 0.5f); box({0, h, 0}, {size * real(0.15f, 0.5f), h, size * real(0.15f, 0.5f)}, paint, a, b, size * real(0, 0.06f)); break; }
        case 1: { float h = size * real(0.1f, 0.5f), r = size * real(0.15f, 0.45f);
                  cylinder({0, h, 0}, r, h, paint, a, b, size * real(0, 0.05f));
                  if (chance(0.5f)) ball({0, 2 * h, 0}, r * real(0.3f, 0.9f), paint, b, a);
                  if (chance(0.4f)) tube({r, h, 0}, h * 0.6f, size * 0.06f, size * 0.03f, paint, a, b, turned(0, 90));
                  break; }
        case 2: { float r = size * real(0.25f, 0.5f), h = size * real(0.08f, 0.3f);
                  cylinder({0, 0.01f, 0}, r, 0.008f, paint, a, b), tube({0, h, 0}, r, size * 0.05f, h, paint, a, b);
                  for (int i = whole(0, 3); i--;) ball({real(-0.4f, 0.4f) * r, h, real(-0.4f, 0.4f) * r}, r * real(0.2f, 0.4f), Paint::Skin, hue(), hue());
                  break; }
        case 3: case 4: {   // grown together from limbs: figures, animals, tools
                  Vector3f from(0, size * real(0.15f, 0.4f), 0);
                  for (int i = whole(2, 8); i--;) {
                      Vector3f to(size * real(-0.45f, 0.45f), size * real(0.06f, 0.8f), size * real(-0.45f, 0.45f));
                      float r = size * real(0.03f, 0.16f), q = size * real(0.03f, 0.14f);
                      from.y() = std::max(from.y(), r), to.y() = std::max(to.y(), q);
                      limb(from, r, to, q, paint, a, b, size * 0.08f);
                      if (chance(0.5f)) from = to;
                  } break; }
        case 5: { float y = 0;   // a pile
                  for (int i = whole(1, 4); i--;) { float h = size * real(0.03f, 0.12f); box({0, y + h, 0}, {size * real(0.25f, 0.5f), h, size * real(0.2f, 0.4f)}, skin(), hue(), hue(), 0.002f, turned(real(-20, 20))), y += 2 * h; } break; }
        case 6: {   // flat, standing or leaning: plates, frames, boards
                  const float r = size * real(0.2f, 0.5f), h = r * real(0.5f, 1), thick = std::max(0.002f, size * real(0.004f, 0.03f)), tilt = real(0, 25), t = tilt * 0.01745f;
                  if (chance(0.5f)) cylinder({0, r * std::cos(t) + thick, 0}, r, thick, paint, a, b, thick / 2, turned(0, 90 - tilt));
                  else box({0, h * std::cos(t) + thick, 0}, {r, h, thick}, paint, a, b, thick / 2, turned(0, -tilt));
                  if (chance(0.6f)) { const Paint other = skin(); const int c = hue(); for (float side : {-1.f, 1.f}) { float up = size * real(0.02f, 0.12f); box({0, up, side * size * real(0.05f, 0.12f)}, {r * real(0.3f, 0.9f), up, size * real(0.01f, 0.04f)}, other, c, b); } } break; }
        case 7: {   // thin, on a foot: lamps, glasses, stands
                  const float h = size * real(0.3f, 0.8f), rod = std::max(0.0015f, size * real(0.005f, 0.03f)), r = size * real(0.08f, 0.22f);
                  const Paint other = skin(); const int c = hue(), d = hue();
                  cylinder({0, size * 0.02f, 0}, size * real(0.1f, 0.25f), size * 0.02f, other, c, d, 0.002f);
                  limb({0, size * 0.02f, 0}, rod, {0, h, 0}, rod, paint, a, b);
                  const int top = whole(0, 3);
                  if (top == 0) tube({0, h + r, 0}, r, rod * real(2, 4), rod * real(1, 3), paint, a, b, turned(real(0, 90), 90));
                  else if (top == 1) ball({0, h + r, 0}, r, other, d, c);
                  else if (top == 2) tube({0, h + r, 0}, r, rod * 2, r, other, d, c);
                  else limb({0, h, 0}, rod, {r * 2, h + r, 0}, rod * 2, paint, a, b), ball({r * 2, h + r, 0}, r * 0.5f, other, d, c);
                  break; }
        default: if (size < 0.5f) plant(size); else chair(a, b);
        }
    }
    size_t first = 0, last = 0;   ///< solids of what the scan is about
    float span = 0.2f;
    void stillLife() {
        span = std::exp(real(std::log(0.10f), std::log(0.7f)));   // of the whole group
        const bool spread = chance(0.6f);
        if (spread) span = real(0.35f, 0.62f);
        const bool onTable = spread || (span < 0.45f && chance(0.65f));
        const float top = onTable ? real(0.4f, 0.85f) : 0;
        surroundings(onTable ? 0.6f : span);
        place({0, 0, 0}, real(0, 360));
        if (onTable) {
            const float r = spread ? span * real(0.65f, 0.95f) : real(std::max(0.25f, span * 0.8f), 0.6f);
            const Paint paint = cover();
            const int a = hue(), b = hue();
            if (chance(0.5f)) cylinder({0, top - 0.015f, 0}, r, 0.015f, paint, a, b, 0.006f), cylinder({0, top / 2, 0}, 0.045f, top / 2 - 0.02f, Paint::Metal, b, b);
            else { box({0, top - 0.015f, 0}, {r, 0.015f, r * real(0.6f, 1.3f)}, paint, a, b);
                   for (float x : {-0.9f, 0.9f}) for (float z : {-0.5f, 0.5f}) limb({x * r, 0.02f, z * r}, 0.02f, {x * r, top - 0.03f, z * r}, 0.02f, paint, b, a); }
        }
        place({0, top, 0}, real(0, 360));
        if (spread && chance(0.8f)) box({0, 0.0015f, 0}, {span * real(0.25f, 0.5f), 0.0018f, span * real(0.2f, 0.4f)}, chance(0.7f) ? Paint::Print : any({Paint::Fabric, Paint::Rug}), chance(0.5f) ? 0xeee6d2 : hue(), hue(), 0.0005f);
        else if (chance(0.35f)) box({0, 0.0015f, 0}, {span * real(0.5f, 1), 0.0018f, span * real(0.4f, 0.8f)}, any({Paint::Print, Paint::Fabric, Paint::Rug}), hue(), hue(), 0.0005f);
        first = solids().size();
        const int count = spread ? whole(4, 8) : chance(0.35f) ? 1 : whole(2, 9);
        for (int i = 0; i < count; ++i) {
            const float r = count == 1 ? 0 : spread ? (i ? span * real(0.28f, 0.48f) : span * real(0, 0.1f)) : span * real(0.1f, 0.42f), a = 6.2832f * (float(i) + real(0, 0.6f)) / float(count);
            place({r * std::cos(a), top + 0.003f, r * std::sin(a)}, real(0, 360));
            thing(count == 1 ? span : span * real(0.16f, spread ? 0.4f : 0.5f));
        }
        last = solids().size();
        setSubject({Vector3f(-span / 2, top, -span / 2), Vector3f(span / 2, top + span * 0.6f, span / 2)});
    }

    // ---- feet: 0 to 6 of the left, 7 to 13 of the right one
    std::array<Vector3f, 14> marks;
    std::array<bool, 2> has{};
    struct FootShape { float length = 1, width = 1, height = 1, toes = 1, arch = 0; };
    /// Along +z from heel to toe, standing at the group's place. `side` 1: the right foot, -1: the left.
    void footOf(float side, const FootShape& f, int light, int dark, Vector3f shin) {
        auto at3 = [&](Vector3f p) { return Vector3f(-side * p.x() * f.width, p.y() * f.height, p.z() * f.length); };   // right is -x when one looks along +z
        const float thick = std::sqrt(f.width * f.height);
        auto part = [&](Vector3f a, float ra, Vector3f b, float rb, float blend) { a = at3(a), b = at3(b); ra *= thick, rb *= thick; a.y() = std::max(a.y(), ra * 0.9f), b.y() = std::max(b.y(), rb * 0.9f); limb(a, ra, b, rb, Paint::Skin, light, dark, blend); };
        part({0, 0.030f, -0.095f}, 0.033f, {0, 0.034f, -0.060f}, 0.034f, 0.02f);
        part({0.004f, 0.030f, -0.070f}, 0.031f, {0.014f, 0.022f, 0.070f}, 0.027f, 0.03f);
        part({-0.006f, 0.044f + f.arch, -0.050f}, 0.033f, {-0.016f, 0.026f, 0.078f}, 0.026f, 0.03f);
        part({0, 0.075f, -0.055f}, 0.036f, {-0.004f, 0.042f, 0.040f}, 0.026f, 0.04f);
        part({-0.002f, 0.090f, -0.062f}, 0.036f, shin, 0.048f, 0.04f);
        part({0.030f, 0.092f, -0.062f}, 0.011f, {0.030f, 0.094f, -0.062f}, 0.011f, 0.02f);
        part({-0.033f, 0.098f, -0.056f}, 0.011f, {-0.033f, 0.100f, -0.056f}, 0.011f, 0.02f);
        const float toes[5][4] = {{-0.026f, 0.0155f, 0.122f, 0.0145f}, {-0.005f, 0.0125f, 0.126f, 0.0100f}, {0.012f, 0.0120f, 0.116f, 0.0095f}, {0.027f, 0.0115f, 0.103f, 0.0090f}, {0.040f, 0.0110f, 0.086f, 0.0090f}};
        for (const auto& toe : toes) {
            const float reach = toe[2] + 0.02f * (f.toes - 1);
            part({toe[0] * 0.8f, 0.018f, toe[2] - 0.05f}, toe[3] * 1.05f, {toe[0], toe[1], reach}, toe[3], 0.012f);
        }
    }
    /// Where a ray towards the foot, at the height and in the direction given, meets it: in the group's own axes.
    void markFoot(float side, const FootShape& f) {
        // tip of the big toe, middle of the heel, little toe's ball, big toe's ball, inner ankle, outer ankle, instep
        const Vector3f near[7] = {{-0.026f, 0.016f, 0.145f}, {0, 0.030f, -0.135f}, {0.055f, 0.022f, 0.060f}, {-0.055f, 0.026f, 0.070f},
                                  {-0.055f, 0.100f, -0.056f}, {0.055f, 0.094f, -0.062f}, {-0.004f, 0.110f, 0.015f}};
        for (int k = 0; k < 7; ++k) {
            Vector3f p(-side * near[k].x() * f.width, near[k].y() * f.height, near[k].z() * f.length);
            Vector3f towards = k < 1 ? Vector3f(0, 0, -1) : k < 2 ? Vector3f(0, 0, 1) : k == 6 ? Vector3f(0, -0.8f, -0.6f) : Vector3f(k == 2 || k == 5 ? side : -side, 0, 0);
            p = at + turn * p, towards = turn * towards;
            for (int i = 0; i < 60; ++i) { float d = scene.distance(p); if (d < 2e-4f) break; p += 0.9f * d * towards; }
            marks[size_t(k + (side > 0 ? 7 : 0))] = p;
        }
        has[side > 0] = true;
    }
    void feet() {
        surroundings(0.35f);
        place({0, 0, 0}, real(0, 360));
        if (chance(0.4f)) box({0, 0.0004f, 0.01f}, {real(0.1f, 0.25f), 0.0006f, real(0.15f, 0.3f)}, any({Paint::Print, Paint::Rug, Paint::Fabric}), hue(), hue(), 0.0002f);
        const int skins[] = {0xdcab88, 0xe8c4a8, 0xc68e68, 0x9a6644, 0x6e4630, 0x4a3022, 0xf0d0b8, 0xb07a58};
        const int tone = skins[whole(0, 7)];
        int dark = 0;
        for (int s = 16; s >= 0; s -= 8) dark |= int(float(tone >> s & 255) * real(0.65f, 0.85f)) << s;
        const float size = real(0.82f, 1.14f);
        FootShape shape{size * real(0.95f, 1.05f), size * real(0.9f, 1.12f), size * real(0.92f, 1.08f), real(0.7f, 1.3f), real(-0.004f, 0.006f)};
        const Eigen::Matrix3f middle = turn;
        const int which = whole(0, 9);   // right, left or both
        const bool both = which > 6;
        auto stand = [&](float side) {
            turn = middle * turned(real(-8, 8) - side * 5);
            at = middle * Vector3f(both ? side * -real(0.065f, 0.14f) : 0, 0, both ? real(-0.06f, 0.06f) : 0);
            const Vector3f shin(real(-0.03f, 0.03f), real(0.26f, 0.34f), -0.070f + real(-0.06f, 0.05f));
            footOf(side, shape, tone, dark, shin);
            const float h = real(0.16f, 0.3f) * shape.height;
            if (chance(0.8f)) tube({-side * shin.x() * shape.width * h / 0.3f, h, -0.067f * shape.length}, real(0.050f, 0.062f) * size, 0.014f, real(0.02f, 0.05f), Paint::Fabric, hue(), hue());
            return std::pair(turn, at);
        };
        first = solids().size();
        std::pair<Eigen::Matrix3f, Vector3f> places[2];
        for (int s = 0; s < 2; ++s) if (both || (which < 4) == (s == 1)) places[s] = stand(s ? 1.f : -1.f), has[size_t(s)] = true;
        last = solids().size();
        groupSolids();
        for (int s = 0; s < 2; ++s) if (has[size_t(s)]) turn = places[s].first, at = places[s].second, markFoot(s ? 1.f : -1.f, shape);
        setSubject({Vector3f(-0.1f, 0, -0.1f), Vector3f(0.1f, 0.12f, 0.1f)});
    }
};

Eigen::Matrix4f looking(Vector3f from, Vector3f to, float roll) {
    Vector3f back = (from - to).normalized(), right = Vector3f(0, 1, 0).cross(back).normalized(), up = back.cross(right);
    Eigen::Matrix4f m = Eigen::Matrix4f::Identity();
    m.block<3, 1>(0, 0) = std::cos(roll) * right + std::sin(roll) * up, m.block<3, 1>(0, 1) = std::cos(roll) * up - std::sin(roll) * right;
    m.block<3, 1>(0, 2) = back, m.block<3, 1>(0, 3) = from;
    return m;
}
}

int main(int argc, char** argv) {
    using namespace ar;
    if (std::string(argv[1]) == "template") {
        // The template foot (PLY, normals) and its key points (JSON, x mirrored): another shape than the scene "foot".
        Varied v;
        v.room({1, 1, 1}, {});
        Varied::FootShape shape{0.96f, 1.06f, 0.95f, 1.0f, 0.002f};
        v.footOf(1, shape, 0xdcab88, 0xa8684e, {0, 0.30f, -0.070f});
        v.groupSolids(), v.markFoot(1, shape);
        SimpleObjMesh mesh = v.scene.surface(0.0068f, {Vector3f(-0.1f, 0.002f, -0.2f), Vector3f(0.1f, 0.115f, 0.2f)});
        std::vector<std::pair<Vector3f, Vector3f>> points;   // with normals
        for (size_t i = 0; i < mesh.numVertices(); ++i) {
            Vector3f p(mesh.positions[3 * i], mesh.positions[3 * i + 1], mesh.positions[3 * i + 2]), n;
            if (p.y() < 0.003f) continue;   // the sole isn't seen
            for (int k = 0; k < 3; ++k) n[k] = v.scene.distance(p + 1e-3f * Vector3f::Unit(k)) - v.scene.distance(p - 1e-3f * Vector3f::Unit(k));
            points.emplace_back(p, n.normalized());
        }
        // The measured length runs from point 1165, the tip of the toes, to point 870, the heel.
        for (auto [slot, side] : {std::pair(870, -1.f), {1165, 1.f}})
            std::swap(points[size_t(slot)], *std::max_element(points.begin(), points.end(), [&](auto& a, auto& b) { return side * a.first.z() < side * b.first.z(); }));
        std::ofstream ply("right_foot_transformed_small.ply"), json("feet_points.json");
        ply << "ply\nformat ascii 1.0\nelement vertex " << points.size() << "\nproperty float x\nproperty float y\nproperty float z\nproperty float nx\nproperty float ny\nproperty float nz\nend_header\n";
        for (auto& [p, n] : points) ply << p.x() << ' ' << p.y() << ' ' << p.z() << ' ' << n.x() << ' ' << n.y() << ' ' << n.z() << '\n';
        const char* names[] = {"big toe", "heel", "ball, little toe", "ball, big toe", "inner ankle", "outer ankle", "instep"};
        json << "[\n";
        for (int k = 0; k < 14; ++k) {   // the left foot's are the right one's mirrored
            Vector3f p = v.marks[size_t(k % 7 + 7)];
            json << "  {\"name\": \"" << (k < 7 ? "left " : "right ") << names[k % 7] << "\", \"x\": " << (k < 7 ? p.x() : -p.x()) << ", \"y\": " << p.y() << ", \"z\": " << p.z() << (k < 13 ? "},\n" : "}\n");
        }
        json << "]\n";
        std::cerr << points.size() << " points, length " << (points[1165].first - points[870].first).norm() << " m\n";
        return 0;
    }
    const bool feet = std::string(argv[1]) == "feet";
    const int count = atoi(argv[2]), views = argc > 6 ? atoi(argv[6]) : feet ? 14 : 2;
    std::ofstream file(argv[4], std::ios::binary);
    double baking = 0, drawing = 0;
    auto now = [] { return std::clock() / double(CLOCKS_PER_SEC); };
    const std::string wanted = argc > 5 ? argv[5] : "-", known = wanted == "-" || wanted == "things" ? "" : wanted;   // one of the project's scenes, along its own path
    for (int made = 0, n = 0; made < count; ++n) {
        dice.seed(unsigned(atoi(argv[3]) * 1000003 + n));
        Varied v;
        if (known == "table") v.tableTop();
        else if (known == "foot") v.foot();
        else if (feet || (chance(0.3f) && wanted != "things")) { v.feet(); if (!feet) v.span = real(0.25f, 0.45f); } else v.stillLife();
        v.groupSolids();
        if (known == "foot") v.place({0, 0, 0}), v.markFoot(1, {});
        double t = now();
        const std::vector<Solid> solids = v.solids();
        const auto scene = v.finish("training", SimulatedScene::Light::Soft);
        baking += now() - t, t = now();
        for (int k = 0; k < (known.empty() ? views : 100000) && made < count; ++k) {
            SimulatedSensor::Options o;
            o.width = feet ? 256 : 320, o.height = feet ? 192 : 240, o.imageNoise = real(0, 1.5f), o.seed = dice(), o.exposureSwing = real(0, 0.45f);
            SimulatedSensor sensor(scene, o);
            const float size = feet ? 0.3f : v.span, far = feet ? real(0.35f, 0.9f) : std::max(0.28f, size * real(1.0f, 2.6f)), lift = real(0.12f, 1.35f), a = real(0, 6.28f);
            const Vector3f middle = scene->subject().center() + size * 0.25f * Vector3f(real(-1, 1), real(-0.6f, 0.6f), real(-1, 1));
            Vector3f from = middle + far * Vector3f(std::cos(a) * std::cos(lift), std::sin(lift), std::sin(a) * std::cos(lift));
            const auto box = scene->bounds();
            from = from.cwiseMax(box.min() + Vector3f::Constant(0.05f)).cwiseMin(box.max() - Vector3f::Constant(0.05f));
            if (known.empty() && scene->distance(from) < 0.05f) continue;
            Eigen::Matrix4f pose = looking(from, middle, real(-0.25f, 0.25f));
            if (!known.empty()) pose = scene->handheldPose(scene->pathSeconds() * made / count), from = pose.block<3, 1>(0, 3);
            const Pixels8 image = sensor.colour(pose, unsigned(whole(0, 1000)));
            const Eigen::Matrix3f K = sensor.intrinsics();
            const Eigen::Matrix3f R = pose.topLeftCorner<3, 3>();
            auto ray = [&](float u, float w) { return Vector3f(R * Vector3f((u - K(0, 2)) / K(0, 0), -(w - K(1, 2)) / K(1, 1), -1)).normalized(); };
            if (feet) {
                file.write(reinterpret_cast<const char*>(image.data.data()), std::streamsize(image.data.size()));
                float out[42] = {};
                for (int m = 0; m < 14; ++m) {
                    if (!v.has[size_t(m / 7)]) continue;
                    Vector3f p = R.transpose() * (v.marks[size_t(m)] - from);
                    float x = K(0, 0) * p.x() / -p.z() + K(0, 2), y = -K(1, 1) * p.y() / -p.z() + K(1, 2);
                    SimulatedScene::Rays rays;
                    for (int i = 0; i < rays.count; ++i) { Vector3f d = ray(x, y); rays.x[i] = d.x(), rays.y[i] = d.y(), rays.z[i] = d.z(); }
                    scene->trace(from, rays);
                    out[3 * m] = x, out[3 * m + 1] = y, out[3 * m + 2] = p.z() < 0 && x >= 0 && y >= 0 && x < 256 && y < 192 && rays.distance[0] > p.norm() - 0.012f;
                }
                file.write(reinterpret_cast<const char*>(out), sizeof out);
            } else {   // squeezed to a square, as the camera's picture is
                std::vector<uint8_t> bytes(160 * 160 * 4);
                SimulatedScene::Rays rays;
                int marked = 0;
                for (int y = 0; y < 160; ++y)
                    for (int x0 = 0; x0 < 160; x0 += 32) {
                        for (int i = 0; i < 64; ++i) { Vector3f d = ray((x0 + i % 32 + 0.5f) * 2 - 0.5f, (y + 0.25f + 0.5f * (i / 32)) * 1.5f - 0.5f); rays.x[i] = d.x(), rays.y[i] = d.y(), rays.z[i] = d.z(); }
                        scene->trace(from, rays);
                        for (int i = 0; i < 32; ++i) {
                            const int x = x0 + i;
                            for (int c = 0; c < 3; ++c) {
                                const float top = y * 1.5f; const int r = int(top); const bool odd = y % 2;
                                auto row = [&](int q) { return (image.data[size_t((q * 320 + 2 * x) * 3 + c)] + image.data[size_t((q * 320 + 2 * x + 1) * 3 + c)]) / 2.f; };
                                bytes[size_t((y * 160 + x) * 4 + c)] = uint8_t((odd ? row(r) / 2 + row(r + 1) : row(r) + row(r + 1) / 2) / 1.5f + 0.5f);
                            }
                            auto in = [&](int q) {
                                if (!known.empty()) return scene->subject().contains(from + rays.distance[q] * Vector3f(rays.x[q], rays.y[q], rays.z[q])) && solids[size_t(rays.solid[q])].paint != Paint::Print;
                                return size_t(rays.solid[q]) >= v.first && size_t(rays.solid[q]) < v.last;
                            };
                            const int m = in(i) + in(i + 32);
                            bytes[size_t((y * 160 + x) * 4 + 3)] = uint8_t(m), marked += m;
                        }
                    }
                if (marked < 160 * 160 * 2 / 50 && known.empty()) continue;
                file.write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
            }
            ++made;
        }
        drawing += now() - t;
    }
    std::cerr << count << " pictures, CPU seconds for light " << baking << ", for drawing " << drawing << "\n";
}
