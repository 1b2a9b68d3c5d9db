/*
 * Tests the scene without drawing it: actions that change nodes over time, poses of nodes and
 * cameras, and the geometry that rays are tried on. The actions run on a clock that the tests set
 * through Scene::advance, whose result tells whether something is still going on. Geometry is
 * compared with slower or independent computations, such as trying every triangle or adding up a
 * volume. The meshes and rays come from formulas, so each run sees the same ones.
 */
#include "platform/scene/Scene.h"
#include "platform/scene/Shapes.h"

#include <gtest/gtest.h>

using namespace view3d;
using Eigen::Matrix4f;
using Eigen::Vector3f;

TEST(SceneActions, EndExactlyAtTheirTargetHoweverTheClockJumps) {
    // The steps are finer than the actions, out of time with them, and longer than the whole
    // sequence. With 10 a single call has to pass through everything, in order.
    for (double step : {0.01, 0.26, 10.0}) {
        Scene scene;
        auto node = std::make_shared<Node>();
        scene.root->addChild(node);
        std::vector<std::string> told;
        node->run(Action::sequence({Action::moveTo({1, 2, 3}, 0.5), Action::call([&](Node&) { told.push_back("moved"); }),
                                    Action::repeat(3, Action::sequence({Action::wait(0.1), Action::call([&](Node&) { told.push_back("again"); })})),
                                    Action::fadeTo(0.25f, 0.2)}),
                  [&] { told.push_back("end"); });
        // The clock starts at 100, so only the time since the first advance may count.
        double time = 100;
        EXPECT_TRUE(scene.advance(time));
        while (scene.advance(time += step)) ASSERT_LT(time, 200);
        EXPECT_EQ(node->position(), Vector3f(1, 2, 3));
        EXPECT_EQ(node->opacity(), 0.25f);
        EXPECT_EQ(told, (std::vector<std::string>{"moved", "again", "again", "again", "end"}));
        // Together 0.5 + 3 * 0.1 + 0.2 = 1 s. The end is noticed at the first step that reaches
        // it, hence at most one step late.
        EXPECT_NEAR(time - 100, 1, step + 1e-6);
    }
}

TEST(SceneActions, MayTakeTheirNodeAwayAndStartOthers) {
    Scene scene;
    auto node = std::make_shared<Node>();
    scene.root->addChild(node);
    int calls = 0;
    node->run(Action::call([&](Node& n) {
        // Adds actions to the node while one of its actions is running, then takes the node out of
        // the scene and puts it back. Walking through the actions or children must survive both
        // lists changing; node itself keeps the object alive meanwhile.
        for (int i = 0; i < 50; ++i) n.run(Action::call([&](Node&) { ++calls; }));
        n.removeFromParent();
        scene.root->addChild(n.shared_from_this());
    }));
    node->run(Action::remove());
    scene.advance(0);
    EXPECT_TRUE(scene.root->children().empty());
    // Back in the scene the node has nothing left to do, and each of the 50 actions has run
    // exactly once.
    scene.root->addChild(node);
    EXPECT_FALSE(scene.advance(0));
    EXPECT_EQ(calls, 50);
}

TEST(SceneActions, ChangesInsideAnimateHappenOverTime) {
    Scene scene;
    auto node = std::make_shared<Node>();
    scene.root->addChild(node);
    bool ended = false;
    animate(1, [&] { node->setPosition({2, 0, 0}), node->setOpacity(0); }, [&] { ended = true; });
    // The first advance only sets the start, so nothing has moved yet; half a second later half
    // the way is done.
    scene.advance(5);
    EXPECT_EQ(node->position().x(), 0);
    scene.advance(5.5);
    EXPECT_NEAR(node->position().x(), 1, 1e-5);
    EXPECT_FALSE(ended);
    EXPECT_FALSE(scene.advance(6.5));
    EXPECT_EQ(node->position().x(), 2);
    EXPECT_EQ(node->opacity(), 0);
    EXPECT_TRUE(ended);
}

TEST(SceneActions, RunUnderAKeyUntilTheyAreTakenAway) {
    Scene scene;
    auto node = std::make_shared<Node>();
    scene.root->addChild(node);
    node->run("pulse", Action::forever(Action::sequence({Action::fadeTo(0.4f, 0.5, Action::Eased), Action::fadeTo(1, 0.5, Action::Eased)})));
    scene.advance(0);
    // One pulse takes 1 s, down to 0.4 and back to 1. At 0.25 it is halfway down, at 0.7, and 1000
    // pulses later it must be there again, although the clock jumps by almost 993 s in between.
    for (const auto& [time, opacity] : {std::pair{0.25, 0.7f}, {0.5, 0.4f}, {1., 1.f}, {7.5, 0.4f}, {1000.25, 0.7f}}) {
        EXPECT_TRUE(scene.advance(time));
        EXPECT_NEAR(node->opacity(), opacity, 1e-3f) << time;
    }
    bool replacedEnded = false;
    node->run("move", Action::moveTo({1, 0, 0}, 1), [&] { replacedEnded = true; });
    // The same key replaces the first move. What was to follow its end is never called, while the
    // action under the other key goes on.
    node->run("move", Action::moveTo({0, 1, 0}, 1));
    EXPECT_TRUE(node->hasAction("pulse") && node->hasAction("move"));
    node->removeAction("pulse");
    scene.advance(1001);
    // The pulse would have kept this true for ever; without it the scene comes to rest once the
    // move of 1 s is over.
    EXPECT_FALSE(scene.advance(1002.1));
    EXPECT_FALSE(node->hasAction("move") || replacedEnded);
    EXPECT_EQ(node->position(), Vector3f(0, 1, 0));

    int calls = 0;
    node->run("endless", Action::forever(Action::call([&](Node&) { ++calls; })));   // takes no time
    scene.advance(1003), scene.advance(1004);
    // An action without duration that repeats for ever would never let advance return if it were
    // repeated until time is used up. A few calls for each advance are the limit.
    EXPECT_LE(calls, 4);
}

TEST(SceneActions, KeepTheirPace) {
    // The values halfway are those of a parabola: 0.5 * 0.5 = 0.25 when starting slowly, and 1 -
    // 0.25 = 0.75 when ending slowly.
    for (const auto& [pace, half] : {std::pair{Action::Even, 0.5f}, {Action::EaseIn, 0.25f}, {Action::EaseOut, 0.75f}, {Action::Eased, 0.5f}}) {
        Scene scene;
        auto node = std::make_shared<Node>();
        scene.root->addChild(node);
        animate(2, pace, [&] { node->setPosition({1, 0, 0}); });
        scene.advance(0), scene.advance(1);
        EXPECT_NEAR(node->position().x(), half, 1e-5f);
        scene.advance(2);
        EXPECT_EQ(node->position().x(), 1);
    }
}

TEST(SceneNode, LookAtAlwaysGivesAPose) {
    auto node = std::make_shared<Node>();
    const Vector3f eye(1, 2, 3);
    // Includes the cases without a clear answer: a target at the eye itself, targets straight
    // above and below, and an up vector that is zero or points along the view.
    for (const Vector3f& target : {Vector3f(1, 2, 3), Vector3f(1, 9, 3), Vector3f(1, -9, 3), Vector3f(4, 2, 3)})
        for (const Vector3f& up : {Vector3f(0, 1, 0), Vector3f(0, 0, 0), Vector3f(1, 0, 0)}) {
            node->setPosition(eye);
            const Matrix4f before = node->transform();
            node->lookAt(target, up);
            const Eigen::Matrix3f axes = node->transform().topLeftCorner<3, 3>();
            // Perpendicular unit axes with a positive determinant, so the pose is a pure rotation
            // without mirroring.
            EXPECT_TRUE((axes * axes.transpose()).isIdentity(1e-5f) && axes.determinant() > 0);
            EXPECT_TRUE(node->position().isApprox(eye));
            // With no direction to look in the node keeps its pose, including the rotation left
            // from the pass before.
            if (target == eye) { EXPECT_EQ(node->transform(), before); }
            else { EXPECT_TRUE((-axes.col(2)).isApprox((target - eye).normalized(), 1e-5f)); }
        }
}

TEST(SceneCamera, BestPoseFollowsTheCapture) {
    const Vector3f center(0, 1, 0);
    auto looking = [](const Vector3f& eye, const Vector3f& target) { return lookAt(eye, target); };
    // Barely moved: the first view, drawn back by the radius and level.
    Matrix4f tilted = looking({0, 1, 2}, center);
    // Multiplying from the right turns the camera about its own line of sight, so it is tilted but
    // looks at the same point.
    tilted.topLeftCorner<3, 3>() *= Eigen::AngleAxisf(0.4f, Vector3f::UnitZ()).toRotationMatrix();
    const Matrix4f still = bestCameraPose({tilted, tilted}, center, 1.5f);
    // From 2 m away, 1.5 further back along the line of sight gives z = 3.5. The height of the x
    // axis, tested next, is 0 when the tilt is gone.
    EXPECT_TRUE(Vector3f(still.col(3).head<3>()).isApprox(Vector3f(0, 1, 3.5f), 1e-4f));
    EXPECT_NEAR(still(1, 0), 0, 1e-5);
    // A walk: from outside, against the mean direction, its slope halved.
    const Matrix4f walk = bestCameraPose({looking({0, 3, 2}, center), looking({1, 3, 2}, Vector3f(1, 1, 0))}, center, 1);
    // Both views look along (0, -1, -1). The opposite is (0, 1, 1), and half the slope makes it
    // (0, 0.5, 1); the distance is 2.4 times the radius.
    EXPECT_TRUE(Vector3f(walk.col(3).head<3>()).isApprox(center + 2.4f * Vector3f(0, 0.5f, 1).normalized(), 1e-4f));
    // Looked all around: a level view.
    const Matrix4f around = bestCameraPose({looking(center, {1, 1, 0}), looking(center, {-1, 1, 0})}, center, 1);
    // The two directions cancel out, so there is no mean to follow and the camera is placed along
    // z.
    EXPECT_TRUE(Vector3f(around.col(3).head<3>()).isApprox(Vector3f(0, 1, 2.4f), 1e-4f));
}

/// A bumpy sheet of many triangles, the same for every run.
static GeometryPtr sheet(int cells) {
    SimpleObjMesh mesh;
    for (int y = 0; y <= cells; ++y)
        for (int x = 0; x <= cells; ++x) {
            const float u = float(x) / float(cells) * 2 - 1, v = float(y) / float(cells) * 2 - 1;
            mesh.positions.insert(mesh.positions.end(), {u, v, 0.2f * std::sin(9 * u) * std::cos(7 * v)});
            // The last row and column only supply corners; no cell begins there.
            if (x == cells || y == cells) continue;
            // A row has one corner more than cells. Both triangles of a cell run the same way
            // round, so the sheet faces +z throughout.
            const uint32_t i = uint32_t(y * (cells + 1) + x), n = uint32_t(cells + 1);
            mesh.indices.insert(mesh.indices.end(), {i, i + 1, i + n, i + 1, i + n + 1, i + n});
        }
    return meshGeometry(mesh);
}

TEST(SceneGeometry, HitsAreThoseOfEveryTriangleTriedInTurn) {
    for (int cells : {1, 12, 260}) {   // the largest is built with all cores
        const GeometryPtr geometry = sheet(cells);
        for (int i = 0; i < 60; ++i) {
            // Some rays start beyond the edge at 1, so misses are compared as well as hits. The
            // directions do not have unit length.
            const Ray ray{{std::sin(float(i)) * 1.2f, std::cos(i * 1.7f) * 1.2f, 2}, {std::sin(i * 3.1f) * 0.3f, i % 7 ? 0.1f : 0.f, i % 5 ? -1.f : -0.7f}};
            float nearest = INFINITY;
            const auto& data = geometry->data();
            for (size_t t = 0; t < geometry->numElements(); ++t) {
                const Vector3f a = geometry->position(data.indices[t * 3]), b = geometry->position(data.indices[t * 3 + 1]), c = geometry->position(data.indices[t * 3 + 2]);
                Eigen::Matrix3f m;
                // Solves a + x (b - a) + y (c - a) = origin + z * direction. The point is in the
                // triangle when x and y are not negative and their sum is at most 1; z is the
                // distance in lengths of the direction.
                m << b - a, c - a, -ray.direction;
                const Vector3f s = m.inverse() * (ray.origin - a);
                if (s.x() >= 0 && s.y() >= 0 && s.x() + s.y() <= 1 && s.z() > 0) nearest = std::min(nearest, s.z());
            }
            const auto hit = geometry->hit(ray);
            ASSERT_EQ(hit.has_value(), nearest < INFINITY) << cells << " " << i;
            if (hit) { EXPECT_NEAR(hit->distance, nearest, 1e-4); }
        }
    }
}

TEST(SceneGeometry, SurvivesNumbersThatAreNone) {
    // Corner 3 is not a number. Only the first triangle is sound; the others use that corner or
    // have no area, and the loop below adds 40 more, so the good one must be found among 43 that
    // are not.
    SimpleObjMesh mesh{{0, 0, 0, 1, 0, 0, 0, 1, 0, NAN, 0, INFINITY}, {}, {0, 1, 2, 0, 3, 2, 3, 3, 3, 1, 1, 1}};
    for (int i = 0; i < 40; ++i) mesh.indices.insert(mesh.indices.end(), {0, 3, 1});
    const GeometryPtr geometry = meshGeometry(mesh);
    EXPECT_EQ(geometry->bounds().high, Vector3f(1, 1, 0));
    EXPECT_TRUE(geometry->hit({{0.2f, 0.2f, 1}, {0, 0, -1}}));
    // A ray without direction hits nothing, though it starts above the triangle.
    EXPECT_FALSE(geometry->hit({{0.2f, 0.2f, 1}, {0, 0, 0}}));
}

TEST(SceneGeometry, SeamsOfATextureKeepOneNormal) {
    // Two triangles meet at a right angle; the vertices on the edge exist twice.
    const std::vector<float> positions{0, 0, 0, 0, 0, 1, 1, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1, 0};
    // The faces point along y and x. Corners 0 and 3 are in the same place, so joining them gives
    // the mean direction, whose x is the root of one half; kept apart, each has the normal of its
    // own face.
    const std::vector<uint32_t> indices{0, 1, 2, 3, 5, 4};
    const auto joined = smoothNormals(positions, indices, true), apart = smoothNormals(positions, indices, false);
    EXPECT_EQ(joined[0], joined[3]);
    EXPECT_NE(apart[0], apart[3]);
    EXPECT_NEAR(std::abs(unpackNormal(joined[0]).x()), std::sqrt(0.5f), 0.01);
}

TEST(SceneShapes, AreClosedAndFaceOutward) {
    // Round shapes made of flat faces hold a little less than the exact volume, such as 4.17
    // instead of 4.19 for the sphere. The capsule's length of 3 includes its caps: a cylinder of 2
    // with 1.57 and a ball with 0.52.
    struct { const char* name; GeometryPtr geometry; double volume; } shapes[] = {
        {"box", boxGeometry({1, 2, 3}), 6}, {"sphere", sphereGeometry(1, 64), 4.17}, {"capsule", capsuleGeometry(0.5f, 3, 64), 2.08},
        {"cone", coneGeometry(0, 1, 3, 64), 3.13}, {"cylinder", coneGeometry(1, 1, 1, 64), 3.13}, {"torus", torusGeometry(2, 0.5f), 9.6},
        {"tube", tubeGeometry({{1, 0, 3}, {1, 0, 5}}, 0.5f, 64), 1.57}};
    for (auto& shape : shapes) {
        const auto& data = shape.geometry->data();
        double volume = 0;
        for (size_t t = 0; t < shape.geometry->numElements(); ++t) {
            const Vector3f a = shape.geometry->position(data.indices[t * 3]), b = shape.geometry->position(data.indices[t * 3 + 1]), c = shape.geometry->position(data.indices[t * 3 + 2]);
            // The signed volume between the origin and the triangle. Over a closed surface the
            // parts outside cancel; a hole or a face turned inward would spoil the sum, and a
            // shape that is inside out would give a negative one.
            volume += a.dot(b.cross(c)) / 6;
            const Vector3f normal = (b - a).cross(c - a);
            // Triangles without area, as they may occur at a pole or a tip, have no direction to
            // compare.
            if (normal.norm() > 1e-6f) { EXPECT_GT(normal.dot(unpackNormal(data.normals[data.indices[t * 3]])), -1e-3f) << shape.name; }
        }
        EXPECT_NEAR(volume, shape.volume, shape.volume * 0.03) << shape.name;
    }
}

TEST(SceneGeometry, DraftsKeepShapeTextureAndSeams) {
    // Two sheets side by side, with the halves of the texture swapped: a seam runs along x = 0.
    GeometryData data;
    const int cells = 200;
    for (int half = 0; half < 2; ++half)
        for (int y = 0; y <= cells; ++y)
            for (int x = 0; x <= cells; ++x) {
                const float u = float(x) / cells, v = float(y) / cells;
                // The first sheet covers x from -1 to 0 and the second from 0 to 1. Along x = 0
                // the corners exist twice, with 1 as texture coordinate on the left and 0 on the
                // right.
                data.positions.insert(data.positions.end(), {u - float(1 - half), v, 0.1f * std::sin(5 * v)});
                data.texcoords.insert(data.texcoords.end(), {u / 2 + 0.5f * float(1 - half), v});
                if (x == cells || y == cells) continue;
                const uint32_t n = uint32_t(cells + 1), i = uint32_t(half) * n * n + uint32_t(y) * n + uint32_t(x);
                data.indices.insert(data.indices.end(), {i, i + 1, i + n, i + 1, i + n + 1, i + n});
            }
    const Geometry fine(std::move(data));
    const CoarseGeometry coarse = coarser(fine, 8000);
    const Geometry& draft = *coarse.geometry;
    // The fine mesh has 2 * 2 * 200 * 200 = 160000 triangles, so about one in twenty remains.
    EXPECT_NEAR(double(draft.numElements()), 8000, 3000);
    int missed = 0;
    for (int i = 0; i < 400; ++i) {
        // Every other ray goes down along the seam, where a draft would most easily tear open. The
        // slight slant takes it just to the right of x = 0 rather than exactly onto the edge.
        const Ray ray{{i % 2 ? 0.f : std::sin(float(i)) * 0.95f, 0.03f + 0.94f * float(i) / 400, 1}, {0.001f, 0, -1}};
        const auto expected = fine.hit(ray), hit = draft.hit(ray);
        ASSERT_TRUE(expected);
        if (!hit) { ++missed; continue; }
        EXPECT_NEAR(hit->distance, expected->distance, coarse.detail);
        // All corners of a face come from one chart.
        float low = 1, high = 0;
        for (int k = 0; k < 3; ++k) {
            const float u = draft.data().texcoords[draft.data().indices[hit->element * 3 + k] * 2];
            low = std::min(low, u), high = std::max(high, u);
        }
        // A face that joined corners across the seam would reach from almost 0 to almost 1 in the
        // texture and smear it.
        EXPECT_LT(high - low, 0.1f);
    }
    // Simplified borders may leave small gaps, so 2 of the 400 rays may pass through.
    EXPECT_LE(missed, 2);
}
