// The worlds of the simulated sensor.
#include "platform/ar/simulated/SceneBuilder.h"

#include <map>
#include <mutex>
#include <utility>

namespace ar {
using Eigen::Vector3f;

void SceneBuilder::plant(float size) {
    cylinder({0, 0.16f * size, 0}, 0.13f * size, 0.16f * size, Paint::Glaze, 0xd8d0c0, 0x2f5d62, 0.02f);
    cylinder({0, 0.325f * size, 0}, 0.105f * size, 0.01f * size, Paint::Plaster, 0x3b2a1e, 0x7a6248);
    for (int i = 0; i < 11; ++i) {
        float yaw = 137.5f * i, lean = 28 + 5.f * i, length = (0.24f + 0.015f * (i % 4)) * size;
        Eigen::Matrix3f way = turned(yaw, 0, 90 - lean);
        float height = (0.42f + 0.045f * (11 - i)) * size;
        limb({0, 0.3f * size, 0}, 0.009f * size, Vector3f(0, height, 0) + way * Vector3f(0.05f * size, 0, 0), 0.006f * size, Paint::Leaf, 0x4b6b2f, 0x6f8a45);
        box(Vector3f(0, height, 0) + way * Vector3f(length, 0, 0), {length * 0.8f, 0.006f * size, 0.055f * size}, Paint::Leaf, 0x3f7a3a, 0xa9c66c, 0.005f * size, way);
    }
}

void SceneBuilder::chair(int cloth, int other) {
    for (float x : {-0.2f, 0.2f})
        for (float z : {-0.2f, 0.2f}) limb({x * 1.1f, 0.01f, z * 1.1f}, 0.013f, {x, 0.43f, z}, 0.019f, Paint::Wood, 0x8a5a34, 0x5b3a20);
    box({0, 0.46f, 0}, {0.24f, 0.04f, 0.24f}, Paint::Fabric, cloth, other, 0.035f);
    for (float x : {-0.2f, 0.2f}) limb({x, 0.42f, -0.21f}, 0.018f, {x * 0.95f, 0.92f, -0.28f}, 0.014f, Paint::Wood, 0x8a5a34, 0x5b3a20);
    box({0, 0.76f, -0.26f}, {0.21f, 0.11f, 0.018f}, Paint::Wood, 0x9a683c, 0x5b3a20, 0.015f, turned(0, -8));
}

void SceneBuilder::furnishedRoom() {
    using enum Paint;
    room({2.05f, 1.28f, 2.05f}, {{{Wallpaper, 0x3e6670, 0xd2c59c}, {Plaster, 0xd9d2c4, 0x8d8475}, {Planks, 0xb98a5a, 0x6e4526},
                                  {Plaster, 0xf0ece4, 0xc9c3b8}, {Brick, 0xa65c3e, 0x6f3826}, {Plaster, 0xcfd4cc, 0x7d8a80}}});
    lamp({0, 2.53f, 0}, {0.42f, 0.02f, 0.42f}, {0.4f, 0, 0}, {0, 0, 0.4f}, 3.2f);
    // Skirting boards.
    for (float side : {-1.f, 1.f}) {
        box({side * 2.04f, 0.05f, 0}, {0.012f, 0.05f, 2.05f}, Lacquer, 0xe4ddcf, 0xb8ad99, 0.003f);
        box({0, 0.05f, side * 2.04f}, {2.05f, 0.05f, 0.012f}, Lacquer, 0xe4ddcf, 0xb8ad99, 0.003f);
    }
    // The window gives daylight.
    place({2.0f, 1.45f, -0.45f});
    box({0.03f, 0, 0}, {0.03f, 0.62f, 0.58f}, Lacquer, 0xf2eee4, 0xcfc8b8, 0.006f);
    lamp({-0.004f, 0, -0.27f}, {0.008f, 0.54f, 0.235f}, {0, 0.5f, 0}, {0, 0, 0.22f}, 1.9f, 0xdcebff);
    lamp({-0.004f, 0, 0.27f}, {0.008f, 0.54f, 0.235f}, {0, 0.5f, 0}, {0, 0, 0.22f}, 1.9f, 0xdcebff);
    box({-0.03f, -0.64f, 0}, {0.09f, 0.016f, 0.64f}, Lacquer, 0xf2eee4, 0xcfc8b8);
    place({1.96f, 0.835f, -0.15f});
    cylinder({-0.03f, 0.045f, 0}, 0.035f, 0.045f, Glaze, 0xe9e2d2, 0xa63d2f);

    // Rug and low table.
    place({-0.1f, 0, 0.05f});
    box({0, 0.006f, 0}, {1.15f, 0.007f, 0.80f}, Rug, 0x8c2f2a, 0xe6d6b0, 0.005f);
    place({-0.15f, 0, 0.0f}, 8);
    box({0, 0.40f, 0}, {0.46f, 0.018f, 0.27f}, Wood, 0xc08b54, 0x7a4a24, 0.012f);
    for (float x : {-0.4f, 0.4f})
        for (float z : {-0.21f, 0.21f}) limb({x, 0.02f, z}, 0.014f, {x * 0.95f, 0.39f, z * 0.95f}, 0.022f, Wood, 0x7a4a24, 0x4b2c14);
    box({-0.22f, 0.434f, 0.04f}, {0.12f, 0.016f, 0.085f}, Print, 0xe8e2d0, 0x1e2a3a, 0.002f, turned(20));
    box({-0.20f, 0.462f, 0.04f}, {0.10f, 0.012f, 0.07f}, Painting, 0xd98b4a, 0x2e5668, 0.002f, turned(-5));
    tube({0.16f, 0.462f, -0.05f}, 0.038f, 0.006f, 0.043f, Glaze, 0xf0e8d8, 0x2d5c88);
    cylinder({0.16f, 0.423f, -0.05f}, 0.038f, 0.004f, Glaze, 0xf0e8d8, 0x2d5c88);
    tube({0.16f, 0.462f, -0.005f}, 0.022f, 0.008f, 0.004f, Glaze, 0xf0e8d8, 0x2d5c88, turned(0, 0, 90));
    tube({0.27f, 0.45f, 0.10f}, 0.085f, 0.010f, 0.030f, Wood, 0xa8703c, 0x6b4220);
    cylinder({0.27f, 0.424f, 0.10f}, 0.085f, 0.005f, Wood, 0xa8703c, 0x6b4220);
    ball({0.24f, 0.464f, 0.09f}, 0.036f, Skin, 0xc8412c, 0xe0a03c);
    ball({0.30f, 0.464f, 0.12f}, 0.035f, Skin, 0x7f9a35, 0xc9b34a);
    ball({0.29f, 0.462f, 0.055f}, 0.032f, Skin, 0xdd8a22, 0xb35a14);

    // Sofa below the brick wall.
    place({-0.35f, 0, -1.50f});
    box({0, 0.20f, 0}, {0.98f, 0.13f, 0.40f}, Fabric, 0x2f5050, 0x7f9c94, 0.04f);
    box({0, 0.50f, -0.34f}, {0.98f, 0.30f, 0.11f}, Fabric, 0x2f5050, 0x7f9c94, 0.08f, turned(0, -7));
    for (float x : {-0.46f, 0.46f}) box({x, 0.38f, 0.04f}, {0.445f, 0.085f, 0.35f}, Fabric, 0x3a6060, 0x8fb0a6, 0.06f);
    for (float x : {-1.0f, 1.0f}) box({x, 0.34f, 0.0f}, {0.10f, 0.27f, 0.41f}, Fabric, 0x2f5050, 0x7f9c94, 0.07f);
    for (float x : {-0.9f, 0.9f})
        for (float z : {-0.3f, 0.3f}) cylinder({x, 0.035f, z}, 0.022f, 0.035f, Wood, 0x7a4a24, 0x4b2c14);
    box({-0.66f, 0.61f, -0.10f}, {0.20f, 0.18f, 0.07f}, Glaze, 0xd99a3a, 0x7a3520, 0.065f, turned(14, -22)).scale = 2.2f;
    box({0.60f, 0.60f, -0.10f}, {0.19f, 0.17f, 0.065f}, Rug, 0x354f7c, 0xe2d4b4, 0.06f, turned(-12, -24));

    // Bookshelf at the papered wall.
    place({-1.86f, 0, 0.62f}, 90);
    for (float x : {-0.56f, 0.56f}) box({x, 0.86f, 0}, {0.013f, 0.86f, 0.155f}, Wood, 0xb07a48, 0x6b4220, 0.002f);
    for (int i = 0; i < 5; ++i) box({0, 0.05f + 0.40f * i, 0}, {0.56f, 0.012f, 0.155f}, Wood, 0xb07a48, 0x6b4220, 0.002f);
    box({0, 0.86f, -0.15f}, {0.56f, 0.86f, 0.005f}, Wood, 0x95643a, 0x5b3a20, 0.001f);
    const float rows[][3] = {{-0.15f, 0.38f, 0.13f}, {0.12f, 0.40f, 0.15f}, {-0.26f, 0.28f, 0.14f}, {0.05f, 0.48f, 0.135f}};
    for (int i = 0; i < 4; ++i)
        box({rows[i][0], 0.062f + 0.40f * i + rows[i][2], -0.02f}, {rows[i][1], rows[i][2], 0.105f}, Books, 0x888888, 0x444444, 0.003f);
    ball({0.38f, 0.142f, 0.0f}, 0.08f, Terrazzo, 0xd8cfc0, 0xb26b4a);
    tube({0.22f, 0.95f, 0.0f}, 0.06f, 0.012f, 0.085f, Glaze, 0x27485a, 0xe6d8b0);
    cylinder({0.40f, 0.91f, 0.0f}, 0.05f, 0.05f, Terrazzo, 0xe2dccf, 0x8a5a44, 0.015f);
    box({-0.35f, 1.75f, 0.0f}, {0.12f, 0.085f, 0.08f}, Print, 0xd9c8a2, 0x4a3524, 0.01f, turned(12));
    tube({0.25f, 1.74f, 0.0f}, 0.075f, 0.008f, 0.07f, Metal, 0xb8862f, 0xb8862f);

    // Cabinet with a lamp, and pictures above it.
    place({1.80f, 0, 1.15f}, -90);
    box({0, 0.36f, 0}, {0.50f, 0.30f, 0.21f}, Lacquer, 0x8fa39a, 0x5f756c, 0.006f);
    for (float x : {-0.245f, 0.245f}) {
        box({x, 0.36f, 0.215f}, {0.236f, 0.275f, 0.008f}, Lacquer, 0xa4b8ae, 0x6f857c, 0.004f);
        ball({x * 0.25f, 0.42f, 0.235f}, 0.014f, Metal, 0xb8862f, 0xb8862f);
    }
    for (float x : {-0.44f, 0.44f})
        for (float z : {-0.15f, 0.15f}) cylinder({x, 0.03f, z}, 0.016f, 0.03f, Metal, 0x3a3a3a, 0x3a3a3a);
    cylinder({-0.28f, 0.68f, 0}, 0.075f, 0.012f, Terrazzo, 0xd8d0c0, 0x9a5a3c);
    cylinder({-0.28f, 0.80f, 0}, 0.011f, 0.13f, Metal, 0xb8862f, 0xb8862f);
    add(Shape::Cone, {-0.28f, 1.0f, 0}, {0.13f, 0.05f, 0.085f}, Fabric, 0xe8d2a4, 0xc8a060);
    tube({0.22f, 0.74f, 0.02f}, 0.055f, 0.009f, 0.085f, Glaze, 0xd6dcd8, 0x355a7a);
    cylinder({0.22f, 0.664f, 0.02f}, 0.055f, 0.005f, Glaze, 0xd6dcd8, 0x355a7a);
    place({2.035f, 1.50f, 1.15f});
    box({0, 0, 0}, {0.016f, 0.27f, 0.36f}, Painting, 0xe6b070, 0x4a7a90, 0.003f).scale = 4;

    // Wall opposite the sofa: door, picture, chair, plant.
    place({1.05f, 0, 2.03f});
    box({0, 1.02f, 0}, {0.46f, 1.02f, 0.03f}, Lacquer, 0xe4ddcf, 0xb8ad99, 0.004f);
    box({0, 1.00f, -0.03f}, {0.40f, 0.98f, 0.015f}, Lacquer, 0x7a8f9a, 0x506470, 0.004f);
    for (float y : {0.5f, 1.45f}) box({0, y, -0.046f}, {0.27f, 0.33f, 0.008f}, Lacquer, 0x8ba0aa, 0x5c7280, 0.006f);
    limb({-0.34f, 1.0f, -0.075f}, 0.010f, {-0.24f, 1.0f, -0.075f}, 0.010f, Metal, 0xb0a080, 0xb0a080);
    cylinder({-0.34f, 1.0f, -0.06f}, 0.022f, 0.02f, Metal, 0xb0a080, 0xb0a080, 0.003f, turned(0, 90));
    place({-0.55f, 1.52f, 2.03f});
    box({0, 0, 0}, {0.52f, 0.34f, 0.016f}, Painting, 0x9fc0c8, 0x35506c, 0.003f).scale = 1;
    place({-0.62f, 0, 1.42f}, 190);
    chair(0xb5523a, 0xe0a070);
    place({-1.62f, 0, -0.62f}, 30);
    plant(1.15f);
    place({0.25f, 0, 1.35f}, 25);
    box({0, 0.13f, 0}, {0.17f, 0.13f, 0.13f}, Fabric, 0xc9a878, 0x80603c, 0.03f);

    // Floor lamp beside the sofa, on a stand too thin for a live mesh.
    place({1.25f, 0, -1.60f});
    cylinder({0, 0.015f, 0}, 0.14f, 0.015f, Metal, 0x2c2c2c, 0x2c2c2c);
    cylinder({0, 0.75f, 0}, 0.006f, 0.74f, Metal, 0x2c2c2c, 0x2c2c2c);
    tube({0, 1.52f, 0}, 0.16f, 0.008f, 0.14f, Fabric, 0xefe0bc, 0xd2b47c);
    place({0, 1.78f, -2.035f});
    box({-0.35f, 0.02f, 0}, {0.42f, 0.26f, 0.014f}, Painting, 0xe0c8a0, 0x8a4a3a, 0.003f).scale = 7;

    scene.walk_ = SimulatedScene::Walk::Stations;
    scene.pathSeconds_ = 90;
    scene.stations_ = {
        // Round the room, looking across it.
        {{1.25f, 1.65f, 1.05f}, {-0.10f, 0.20f, -0.10f}},
        {{0.70f, 1.70f, 1.20f}, {-1.20f, 0.50f, -0.90f}},
        {{0.20f, 1.65f, 1.35f}, {-0.40f, 0.40f, -1.40f}},
        {{-0.80f, 1.65f, 1.30f}, {0.60f, 0.40f, -1.20f}},
        {{-1.20f, 1.60f, 0.90f}, {1.20f, 0.40f, -1.20f}},
        {{-1.10f, 1.60f, -0.10f}, {1.70f, 0.60f, 0.60f}},
        {{-0.90f, 1.65f, -1.00f}, {1.00f, 0.50f, 1.60f}},
        {{0.00f, 1.65f, -1.10f}, {-0.20f, 0.40f, 1.40f}},
        {{0.80f, 1.60f, -1.00f}, {-1.20f, 0.50f, 1.20f}},
        {{1.30f, 1.50f, -0.60f}, {-0.80f, 0.60f, -0.50f}},
        // Again, into the corners and behind the furniture.
        {{1.70f, 1.20f, -1.10f}, {0.70f, 0.40f, -1.70f}},
        {{1.75f, 1.65f, -1.05f}, {1.50f, 1.60f, -2.00f}},
        {{1.70f, 1.75f, -1.05f}, {1.80f, 1.80f, -2.00f}},
        {{0.60f, 1.50f, -1.20f}, {1.40f, 1.30f, -2.00f}},
        {{0.30f, 1.65f, -1.60f}, {1.00f, 0.90f, -2.00f}},
        {{-0.60f, 1.75f, -1.50f}, {-0.80f, 0.40f, -2.00f}},
        {{-1.75f, 1.30f, -1.70f}, {-1.50f, 0.20f, -1.30f}},
        {{-1.75f, 1.20f, -1.70f}, {-1.30f, 0.10f, -1.20f}},
        {{-1.20f, 1.75f, -0.80f}, {-1.80f, 0.30f, -1.20f}},
        {{-0.70f, 1.80f, -0.10f}, {-1.90f, 0.70f, -0.20f}},
        {{-1.10f, 2.10f, 0.30f}, {-1.90f, 1.50f, 0.40f}},
        {{-1.10f, 2.10f, 1.00f}, {-1.90f, 1.40f, 0.90f}},
        {{-1.20f, 1.50f, 1.80f}, {-1.90f, 0.70f, 1.00f}},
        {{-0.90f, 1.60f, 1.80f}, {-1.30f, 0.30f, 1.30f}},
        {{-0.40f, 1.50f, 1.80f}, {-0.70f, 0.30f, 1.30f}},
        {{0.30f, 0.80f, 1.85f}, {0.20f, 0.00f, 1.10f}},
        {{0.90f, 1.50f, 1.40f}, {0.60f, 0.30f, 2.00f}},
        {{1.20f, 1.50f, 1.70f}, {1.90f, 0.30f, 1.80f}},
        {{1.00f, 1.40f, 1.00f}, {1.90f, 0.70f, 0.90f}},
        {{0.90f, 1.20f, 0.10f}, {1.90f, 0.70f, 0.00f}},
        // On the knees round the table.
        {{1.20f, 0.80f, -0.50f}, {1.00f, 0.40f, -1.50f}},
        {{0.60f, 0.65f, -0.80f}, {-0.20f, 0.25f, -0.30f}},
        {{-0.10f, 0.60f, -0.85f}, {-0.20f, 0.25f, 0.30f}},
        {{-1.00f, 0.65f, -0.30f}, {0.10f, 0.25f, 0.30f}},
        {{-0.80f, 0.50f, 0.20f}, {-0.90f, 0.60f, 1.40f}},
        {{-0.75f, 0.50f, 0.70f}, {-1.90f, 1.10f, 0.50f}},
        {{-0.60f, 0.60f, 0.90f}, {-1.00f, 0.40f, -0.50f}},
        {{0.50f, 0.60f, 0.95f}, {-0.20f, 0.25f, -0.70f}},
        {{1.10f, 0.70f, 0.30f}, {-0.50f, 0.30f, -0.20f}},
        // Up to the ceiling.
        {{0.70f, 1.10f, 0.00f}, {-1.00f, 2.00f, 0.30f}},
        {{0.20f, 1.40f, 0.60f}, {-0.30f, 2.50f, -1.60f}},
        {{-0.60f, 1.40f, 0.30f}, {1.20f, 2.50f, -0.80f}},
        {{-0.70f, 1.30f, -0.40f}, {1.90f, 2.30f, 1.10f}},
        {{0.00f, 1.30f, -0.70f}, {0.20f, 2.50f, 0.80f}},
        {{0.60f, 1.40f, -0.40f}, {-0.80f, 2.30f, 1.70f}},
        {{0.90f, 1.50f, 0.40f}, {-1.00f, 1.40f, 0.50f}},
    };
    scene.subject_ = scene.bounds();
}

void SceneBuilder::tableTop() {
    using enum Paint;
    room({1.8f, 1.25f, 1.8f}, {{{Plaster, 0xb9c4c0, 0x6f7f7c}, {Wallpaper, 0xb8a78c, 0x6c5a44}, {Planks, 0x9a7b5c, 0x5a4028},
                                {Plaster, 0xf0ece4, 0xc9c3b8}, {Brick, 0xc9c0b0, 0x9a8c78}, {Plaster, 0xc4b6a4, 0x80705c}}});
    lamp({-0.3f, 2.47f, 0.3f}, {0.5f, 0.02f, 0.5f}, {0.48f, 0, 0}, {0, 0, 0.48f}, 3.4f);
    lamp({1.77f, 1.5f, -0.3f}, {0.02f, 0.5f, 0.5f}, {0, 0.48f, 0}, {0, 0, 0.48f}, 1.3f, 0xdcebff);
    const float top = 0.72f;
    cylinder({0, top - 0.015f, 0}, 0.42f, 0.015f, Wood, 0xc99b66, 0x8a5a30, 0.006f);
    cylinder({0, 0.36f, 0}, 0.045f, 0.34f, Metal, 0x444a4c, 0x444a4c);
    cylinder({0, 0.015f, 0}, 0.25f, 0.015f, Metal, 0x444a4c, 0x444a4c, 0.008f);
    place({0.02f, top, 0.01f}, 18);
    box({0, 0.0015f, 0}, {0.21f, 0.0018f, 0.15f}, Print, 0xeee6d2, 0x23303c, 0.0005f);

    // A pot with spout and handle: hollow, thin and round at once.
    place({-0.03f, top + 0.003f, -0.01f}, -25);
    cylinder({0, 0.008f, 0}, 0.040f, 0.008f, Glaze, 0xe8dcc4, 0x1f5673);
    cylinder({0, 0.132f, 0}, 0.030f, 0.007f, Glaze, 0x1f5673, 0xe8dcc4, 0.004f);
    ball({0, 0.149f, 0}, 0.011f, Glaze, 0xb8452f, 0xe8dcc4);
    limb({0, 0.062f, 0}, 0.060f, {0, 0.082f, 0}, 0.052f, Glaze, 0xe8dcc4, 0x1f5673);
    limb({0.045f, 0.050f, 0}, 0.016f, {0.092f, 0.092f, 0}, 0.009f, Glaze, 0xe8dcc4, 0x1f5673, 0.02f);
    limb({0.092f, 0.092f, 0}, 0.009f, {0.108f, 0.118f, 0}, 0.008f, Glaze, 0xe8dcc4, 0x1f5673, 0.01f);
    tube({-0.066f, 0.078f, 0}, 0.032f, 0.011f, 0.0055f, Glaze, 0x1f5673, 0xe8dcc4, turned(0, 90));

    // A bowl: concave.
    place({0.165f, top + 0.003f, 0.10f});
    cylinder({0, 0.006f, 0}, 0.038f, 0.006f, Terrazzo, 0xd6c8b4, 0x8a4a34);
    tube({0, 0.030f, 0}, 0.046f, 0.006f, 0.026f, Terrazzo, 0xd6c8b4, 0x8a4a34);
    ball({0.008f, 0.028f, 0.004f}, 0.021f, Skin, 0xc8412c, 0xe0a03c);
    ball({-0.022f, 0.024f, -0.012f}, 0.016f, Skin, 0x7f9a35, 0xc9b34a);

    // A little horse.
    place({0.06f, top + 0.003f, 0.16f}, 30);
    box({0, 0.006f, 0}, {0.058f, 0.006f, 0.024f}, Wood, 0x7a4a24, 0x4b2c14, 0.003f);
    auto wood = [&](Vector3f a, float ra, Vector3f b, float rb) { limb(a, ra, b, rb, Wood, 0xd29a58, 0x8f5a2a, 0.012f); };
    wood({-0.028f, 0.068f, 0}, 0.019f, {0.026f, 0.070f, 0}, 0.018f);
    for (float z : {-0.010f, 0.010f}) wood({-0.034f, 0.062f, z}, 0.010f, {-0.036f, 0.014f, z}, 0.0055f), wood({0.030f, 0.062f, z}, 0.009f, {0.034f, 0.014f, z}, 0.0055f);
    wood({0.030f, 0.075f, 0}, 0.013f, {0.050f, 0.108f, 0}, 0.010f);
    wood({0.050f, 0.108f, 0}, 0.011f, {0.072f, 0.097f, 0}, 0.007f);
    wood({-0.045f, 0.074f, 0}, 0.006f, {-0.062f, 0.040f, 0}, 0.004f);

    // Thin parts: a wire arch and a standing plate.
    place({-0.19f, top, 0.10f}, 55);
    cylinder({0, 0.006f, 0}, 0.045f, 0.006f, Wood, 0x6b4220, 0x3a2312, 0.003f);
    limb({0, 0.01f, 0}, 0.003f, {0, 0.12f, 0}, 0.003f, Metal, 0xc8963c, 0xc8963c);
    tube({0, 0.160f, 0}, 0.040f, 0.006f, 0.003f, Metal, 0xc8963c, 0xc8963c, turned(0, 90));
    ball({0, 0.160f, 0}, 0.012f, Glaze, 0xb8452f, 0xe8dcc4);
    limb({0, 0.12f, 0}, 0.002f, {0, 0.160f, 0}, 0.002f, Metal, 0xc8963c, 0xc8963c);
    place({0.10f, top, -0.16f}, -20);
    cylinder({0, 0.094f, 0}, 0.090f, 0.0035f, Glaze, 0xefe6d6, 0xb8452f, 0.002f, turned(0, 75));
    box({0, 0.012f, 0.018f}, {0.05f, 0.012f, 0.008f}, Wood, 0x6b4220, 0x3a2312);
    box({0, 0.030f, -0.036f}, {0.05f, 0.030f, 0.008f}, Wood, 0x6b4220, 0x3a2312);
    // A stack of books.
    place({-0.20f, top, -0.14f}, 35);
    box({0, 0.014f, 0}, {0.085f, 0.014f, 0.060f}, Painting, 0xd2703a, 0x2f4a5e, 0.002f);
    box({0.004f, 0.040f, 0}, {0.075f, 0.012f, 0.052f}, Painting, 0xd8c48a, 0x5e2f3a, 0.002f, turned(11)).scale = 3;

    scene.walk_ = SimulatedScene::Walk::Orbit;
    scene.walkRadius_ = 0.62f, scene.walkHeight_ = top + 0.08f;
    scene.subject_ = {Vector3f(-0.30f, top + 0.002f, -0.26f), Vector3f(0.26f, top + 0.22f, 0.24f)};
}

void SceneBuilder::figure() {
    using enum Paint;
    size_t first = scene.solids_.size();
    for (float x : {-0.09f, 0.09f}) {
        limb({x, 0.06f, 0}, 0.045f, {x, 0.06f, 0.13f}, 0.038f, Fabric, 0x3a2a20, 0x6a5040, 0.02f);
        limb({x, 0.08f, 0}, 0.052f, {x * 0.95f, 0.48f, 0.01f}, 0.062f, Fabric, 0x2d3f5c, 0x6a7fa0, 0.03f);
        limb({x * 0.95f, 0.48f, 0.01f}, 0.062f, {x, 0.88f, 0}, 0.085f, Fabric, 0x2d3f5c, 0x6a7fa0, 0.04f);
        limb({x * 2.1f, 1.40f, 0}, 0.052f, {x * 2.7f, 1.12f, 0}, 0.042f, Fabric, 0xb8452f, 0xe0a070, 0.04f);
        limb({x * 2.7f, 1.12f, 0}, 0.040f, {x * 2.6f, 0.88f, 0.06f}, 0.032f, Skin, 0xd8a078, 0x9a5a40, 0.02f);
    }
    limb({0, 0.95f, 0}, 0.14f, {0, 1.30f, 0}, 0.155f, Fabric, 0xb8452f, 0xe0a070, 0.06f);
    limb({0, 1.42f, 0}, 0.055f, {0, 1.52f, 0.01f}, 0.05f, Skin, 0xd8a078, 0x9a5a40, 0.03f);
    limb({0, 1.60f, 0.01f}, 0.078f, {0, 1.67f, 0}, 0.092f, Skin, 0xd8a078, 0x9a5a40, 0.02f);
    limb({0, 1.68f, -0.015f}, 0.094f, {0, 1.70f, -0.01f}, 0.090f, Fabric, 0x3a2a20, 0x6a5040);
    for (size_t s = first; s < scene.solids_.size(); ++s) scene.solids_[s].person = true;
}

void SceneBuilder::corridor() {
    using enum Paint;
    room({0.95f, 1.2f, 5.5f}, {{{Plaster, 0xd8d2c0, 0x7d8a80}, {Wallpaper, 0xc9bb9a, 0x7a5a44}, {Terrazzo, 0xb9b2a4, 0x6d5a4c},
                                {Plaster, 0xf0ece4, 0xc9c3b8}, {Brick, 0xa65c3e, 0x6f3826}, {Painting, 0xe6b070, 0x4a7a90}}});
    for (float z : {-4.f, -1.35f, 1.35f, 4.f}) lamp({0, 2.385f, z}, {0.15f, 0.016f, 0.5f}, {0.14f, 0, 0}, {0, 0, 0.48f}, 1.9f);
    for (float side : {-1.f, 1.f}) {
        box({side * 0.943f, 0.5f, 0}, {0.010f, 0.5f, 5.5f}, Lacquer, side > 0 ? 0x6f8a80 : 0x8a6a4a, side > 0 ? 0x4a6258 : 0x5a3f28, 0.002f);
        box({side * 0.935f, 1.015f, 0}, {0.024f, 0.016f, 5.5f}, Lacquer, 0xe4ddcf, 0xb8ad99);
    }
    const int doors[] = {0x8f4a3a, 0x3f6a7a, 0x7a7f4a, 0x5a4a6a, 0xa0703c, 0x46705c};
    for (int i = 0; i < 6; ++i) {
        float side = i % 2 ? 1.f : -1.f, z = -4.3f + 1.72f * i;
        place({side * 0.935f, 0, z}, side > 0 ? -90.f : 90.f);
        box({0, 1.04f, 0}, {0.49f, 1.04f, 0.025f}, Lacquer, 0xe4ddcf, 0xb8ad99);
        box({0, 1.01f, 0.02f}, {0.42f, 0.99f, 0.015f}, Lacquer, doors[i], 0x2c2420);
        limb({0.34f, 1.0f, 0.07f}, 0.010f, {0.24f, 1.0f, 0.07f}, 0.010f, Metal, 0xb0a080, 0xb0a080);
        box({-0.02f, 1.52f, 0.037f}, {0.13f, 0.08f, 0.004f}, Print, 0xf0e8d4, 0x1e2a3a, 0.001f);
        place({-side * 0.94f, 1.55f, z}, side > 0 ? 90.f : -90.f);
        box({0, 0, 0}, {0.30f, 0.22f, 0.014f}, Painting, doors[5 - i], 0xd8c8a0, 0.002f).scale = float(i * 2 + 1);
    }
    place({0.72f, 0, 2.55f}), plant(0.85f);
    place({-0.70f, 0, -2.55f}, 90), chair(0x3f6a7a, 0x9fc0c8);
    place({-0.72f, 0, 0.0f});
    box({0, 0.22f, 0}, {0.16f, 0.22f, 0.36f}, Wood, 0xb07a48, 0x6b4220, 0.01f);
    box({0, 0.48f, 0.10f}, {0.10f, 0.04f, 0.14f}, Books, 0x888888, 0x444444, 0.003f);
    place({0.45f, 0, 4.75f}, 190), figure();
    place({0, 0, 0});
    limb({0.86f, 2.28f, -5.5f}, 0.03f, {0.86f, 2.28f, 5.5f}, 0.03f, Metal, 0x9a6a4a, 0x9a6a4a);

    scene.walk_ = SimulatedScene::Walk::Along;
    scene.walkRadius_ = 4.2f, scene.walkHeight_ = 1.4f;
    scene.subject_ = scene.bounds();
}

void SceneBuilder::foot() {
    using enum Paint;
    room({1.6f, 1.2f, 1.6f}, {{{Plaster, 0xb9c4c0, 0x6f7f7c}, {Wallpaper, 0xb8a78c, 0x6c5a44}, {Planks, 0x9a7b5c, 0x5a4028},
                               {Plaster, 0xf0ece4, 0xc9c3b8}, {Brick, 0xc9c0b0, 0x9a8c78}, {Plaster, 0xc4b6a4, 0x80705c}}});
    lamp({0.2f, 2.37f, 0.2f}, {0.5f, 0.02f, 0.5f}, {0.48f, 0, 0}, {0, 0, 0.48f}, 4.2f);
    // A right foot, 264.5 mm from heel to toe, along +z, on the floor: its big toe lies at +x.
    auto part = [&](Vector3f a, float ra, Vector3f b, float rb, float blend) { limb(a, ra, b, rb, Skin, 0xdcab88, 0xa8684e, blend); };
    part({0, 0.030f, -0.095f}, 0.033f, {0, 0.034f, -0.060f}, 0.034f, 0.02f);          // heel
    part({-0.004f, 0.030f, -0.070f}, 0.031f, {-0.014f, 0.022f, 0.070f}, 0.027f, 0.03f); // outer edge
    part({0.006f, 0.044f, -0.050f}, 0.033f, {0.016f, 0.026f, 0.078f}, 0.026f, 0.03f);  // instep
    part({0, 0.075f, -0.055f}, 0.036f, {0.004f, 0.042f, 0.040f}, 0.026f, 0.04f);     // back of the foot
    part({0.002f, 0.090f, -0.062f}, 0.036f, {0, 0.30f, -0.070f}, 0.048f, 0.04f);     // ankle and shin
    part({-0.030f, 0.092f, -0.062f}, 0.011f, {-0.030f, 0.094f, -0.062f}, 0.011f, 0.02f);
    part({0.033f, 0.098f, -0.056f}, 0.011f, {0.033f, 0.100f, -0.056f}, 0.011f, 0.02f);
    const float toes[5][4] = {{0.026f, 0.0155f, 0.122f, 0.0145f}, {0.005f, 0.0125f, 0.126f, 0.0100f}, {-0.012f, 0.0120f, 0.116f, 0.0095f},
                              {-0.027f, 0.0115f, 0.103f, 0.0090f}, {-0.040f, 0.0110f, 0.086f, 0.0090f}};
    for (const auto& toe : toes)
        part({toe[0] * 0.8f, 0.018f, toe[2] - 0.05f}, toe[3] * 1.05f, {toe[0], toe[1], toe[2]}, toe[3], 0.012f);
    tube({0, 0.285f, -0.0695f}, 0.050f, 0.012f, 0.03f, Fabric, 0x2d3f5c, 0x8fa4c8);
    place({0, 0, 0.01f});
    box({0, 0.0004f, 0}, {0.1485f, 0.0006f, 0.21f}, Print, 0xf0ead8, 0x28343e, 0.0002f);   // a sheet of A3
    place({0.28f, 0, -0.12f}, 25);
    box({0, 0.035f, 0}, {0.06f, 0.035f, 0.09f}, Painting, 0xd2703a, 0x2f4a5e, 0.003f);
    place({-0.30f, 0, 0.05f});
    cylinder({0, 0.05f, 0}, 0.045f, 0.05f, Glaze, 0xe8dcc4, 0x1f5673, 0.01f);
    place({0.08f, 0, 0.42f}, 12);
    box({0, 0.0004f, 0}, {0.125f, 0.0006f, 0.125f}, Print, 0xf4f2ec, 0x16181c, 0.0002f).scale = -1;   // a square code instead of text

    scene.walk_ = SimulatedScene::Walk::Orbit;
    scene.walkRadius_ = 0.55f, scene.walkHeight_ = 0.09f;
    scene.subject_ = {Vector3f(-0.07f, 0.001f, -0.14f), Vector3f(0.07f, 0.35f, 0.145f)};
}

void SceneBuilder::groupSolids() {
    int group = 0;
    for (Solid& solid : scene.solids_) solid.group = solid.blend > 0 ? group : ++group;
}

std::shared_ptr<const SimulatedScene> SceneBuilder::finish(const std::string& name, SimulatedScene::Light light) {
    scene.name_ = name;
    groupSolids();
    if (light == SimulatedScene::Light::Soft) scene.bakeLight();
    return std::make_shared<const SimulatedScene>(std::exchange(scene, {}));
}

const std::vector<std::string>& SimulatedScene::names() {
    static const std::vector<std::string> all{"room", "table", "corridor", "foot"};
    return all;
}

std::shared_ptr<const SimulatedScene> SimulatedScene::named(const std::string& name, Light light) {
    static std::mutex mutex;
    // Never destroyed: background work may ask until the very end.
    static auto& made = *new std::map<std::pair<std::string, Light>, std::shared_ptr<const SimulatedScene>>;
    std::lock_guard lock(mutex);
    auto& scene = made[{name, light}];
    if (scene) return scene;
    SceneBuilder builder;
    if (name == "room") builder.furnishedRoom();
    else if (name == "table") builder.tableTop();
    else if (name == "corridor") builder.corridor();
    else if (name == "foot") builder.foot();
    else return made.erase({name, light}), nullptr;
    return scene = builder.finish(name, light);
}

Eigen::Matrix4f SimulatedScene::handheldPose(double seconds, int path) const {
    const float pi = float(M_PI), t = float(seconds / pathSeconds_);
    // A hand is never still: slow sway and a little tremor.
    auto sway = [&](float a, float b) { return std::sin(float(seconds) * a + b) * 0.6f + std::sin(float(seconds) * a * 2.3f + 2 * b) * 0.4f; };
    Vector3f position, target;
    if (walk_ == Walk::Stations) {
        // A smooth closed curve near the stations; the other walk goes backwards from halfway, closer to the middle.
        const float count = float(stations_.size()), where = count * (path ? 1.5f - (t - std::floor(t)) : t), whole = std::floor(where), u = where - whole;
        const float weights[] = {(1 - u) * (1 - u) * (1 - u), 3 * u * u * u - 6 * u * u + 4, 3 * u * (1 + u - u * u) + 1, u * u * u};
        position = target = Vector3f::Zero();
        for (size_t k = 0; k < 4; ++k) {
            const Station& station = stations_[(size_t(whole) + stations_.size() - 1 + k) % stations_.size()];
            position += weights[k] / 6 * station.position, target += weights[k] / 6 * station.target;
        }
        if (path) position.x() *= 0.9f, position.z() *= 0.9f;
        position.y() += 0.02f * sway(0.9f, 1);
        target += 0.05f * Vector3f(sway(0.9f, 5), sway(1.1f, 6), sway(1.0f, 7));
    } else if (walk_ == Walk::Orbit) {
        // Round the subject, from low to high.
        float angle = 2 * pi * 3 * t + (path ? 2.f : 0), lift = 0.30f + 0.75f * (path ? 1 - t : t) + 0.08f * sway(0.8f, 1);
        float radius = walkRadius_ * (1 + 0.08f * sway(0.6f, 3));
        Vector3f middle(subject_.center().x(), walkHeight_, subject_.center().z());
        position = middle + radius * Vector3f(std::cos(angle) * std::cos(lift), std::sin(lift), std::sin(angle) * std::cos(lift));
        target = middle + 0.03f * Vector3f(sway(0.9f, 5), sway(1.1f, 6), sway(1.0f, 7));
    } else {
        // There, turn, and back again, with looks at floor and ceiling.
        float there = std::clamp(t / 0.46f, 0.f, 1.f), back = std::clamp((t - 0.54f) / 0.46f, 0.f, 1.f);
        float turned = std::clamp((t - 0.46f) / 0.08f, 0.f, 1.f);
        position = {0.22f * sway(0.35f, path ? 3.f : 1.f), walkHeight_ + 0.05f * sway(0.9f, 1), walkRadius_ * (2 * (there - back) - 1) * 0.85f - 0.3f};
        float look = pi / 2 + pi * turned + 0.62f * std::sin(float(seconds) * (path ? 0.8f : 0.62f)), pitch = -0.02f + 0.5f * std::sin(float(seconds) * 0.85f + (path ? 2.f : 0.f));
        target = position + Vector3f(std::cos(look) * std::cos(pitch), std::sin(pitch), std::sin(look) * std::cos(pitch));
    }
    position += 0.004f * Vector3f(sway(3.1f, 1), sway(2.7f, 2), sway(3.3f, 3));
    Vector3f back = (position - target).normalized();
    Vector3f up = Vector3f(0.03f * sway(0.8f, 9), 1, 0.03f * sway(0.7f, 8));
    Vector3f right = up.cross(back).normalized();
    Eigen::Matrix4f pose = Eigen::Matrix4f::Identity();
    pose.block<3, 1>(0, 0) = right, pose.block<3, 1>(0, 1) = back.cross(right), pose.block<3, 1>(0, 2) = back, pose.block<3, 1>(0, 3) = position;
    return pose;
}

}
