/*
 * Sets up scenes, either through a builder or by name, and probes them by colour, ray, signed
 * distance and mesh. With the builder, the room and the bodies go in first and finish comes last,
 * since it hands over the scene that is then queried.
 */
#include "platform/ar/simulated/SceneBuilder.h"

#include <gtest/gtest.h>

using namespace ar;
using Eigen::Vector3f;
using enum SimulatedScene::Light;

TEST(SimulatedScene, EqualBodiesDifferInTheirGrain) {
    SceneBuilder builder;
    builder.room({2, 1, 2}, {});
    builder.box({-0.5f, 0.5f, 0}, {0.2f, 0.2f, 0.2f}, Paint::Wood, 0xc08b54, 0x7a4a24);
    builder.box({0.5f, 0.5f, 0}, {0.2f, 0.2f, 0.2f}, Paint::Wood, 0xc08b54, 0x7a4a24);
    auto scene = builder.finish("boxes", Plain);
    float difference = 0;
    // Both sample points lie 5 cm right of their own box's centre, on its front face at z = 0.2. A
    // grain fixed to the body alone would therefore give a difference of zero.
    for (float y = 0.35f; y < 0.65f; y += 0.05f)
        difference += (scene->colour({-0.45f, y, 0.2f}) - scene->colour({0.55f, y, 0.2f})).norm();
    EXPECT_GT(difference, 0.05f);
}

TEST(SimulatedScene, HoldsThousandsOfBodies) {
    SceneBuilder builder;
    builder.room({2, 1, 2}, {});
    for (int i = 0; i < 2000; ++i) builder.ball({-1.5f, 0.2f, -1.5f + 0.0015f * float(i)}, 0.01f, Paint::Plaster, 0x888888, 0x444444);
    builder.ball({1, 1, 0}, 0.1f, Paint::Plaster, 0x888888, 0x444444);
    auto scene = builder.finish("balls", Plain);
    SimulatedScene::Rays rays;
    // Odd rays look along +x and even ones along -x. The small balls lie at height 0.2, so the ray
    // at height 1 passes over them and meets the wall at 2.
    for (int i = 0; i < rays.count; ++i) rays.x[i] = i % 2 ? 1 : -1, rays.y[i] = rays.z[i] = 0;   // to both sides: every body is a candidate
    scene->trace({0, 1, 0}, rays);
    EXPECT_NEAR(rays.distance[1], 0.9f, 1e-3f);
    // Counted from zero, 2006 leaves six solids ahead of the 2000 small balls.
    EXPECT_EQ(rays.solid[1], 2006);
    EXPECT_NEAR(rays.distance[0], 2, 1e-3f);
}

TEST(SimulatedScene, TheFootIsARightOne) {
    const SimpleObjMesh surface = SimulatedScene::named("foot", Plain)->surface(0.002f, {Vector3f(-0.06f, 0.004f, -0.15f), Vector3f(0.06f, 0.06f, 0.16f)});
    // Both start outside the meshed box, whose z runs from -0.15 to 0.16, so the first vertex
    // replaces them.
    Vector3f toe(0, 0, -1), heel(0, 0, 1);
    for (size_t v = 0; v < surface.numVertices(); ++v) {
        const Vector3f p(&surface.positions[v * 3]);
        if (p.z() > toe.z()) toe = p;
        if (p.z() < heel.z()) heel = p;
    }
    EXPECT_NEAR(toe.z() - heel.z(), 0.2645f, 1e-3f);
    // Looking along the toes, the right foot has its little toe on the right, which is -x.
    const auto scene = SimulatedScene::named("foot", Plain);
    EXPECT_LT(scene->distance({0.026f, 0.015f, 0.125f}), 0);
    EXPECT_GT(scene->distance({-0.026f, 0.015f, 0.125f}), 0.005f);
}
