/*
 * Drives a camera by walk, look and step orders through a simulated room and checks where it ends
 * up. One test goes through the whole source, which shares the steering object and asks it for
 * every frame. The other calls advance itself and feeds each pose back in as the next start.
 * Orders stay in force until they are replaced or let go.
 */
#include "platform/ar/simulated/SimulatedWalk.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <gtest/gtest.h>

using Eigen::Matrix4f;
using Eigen::Vector3f;

namespace {
const auto room = ar::SimulatedScene::named("room", ar::SimulatedScene::Light::Plain);
Vector3f place(const Matrix4f& pose) { return pose.block<3, 1>(0, 3); }
// The camera looks along its own -z, so the third column is negated.
Vector3f ahead(const Matrix4f& pose) { return -pose.block<3, 1>(0, 2); }
}

TEST(Steering, TakesOverWhereThePathIsAndNeverRunsIntoThings) {
    auto steering = std::make_shared<ar::Steering>();
    auto source = ar::simulatedSource({.scene = room, .steering = steering});
    Matrix4f last = source->next()->placeFromCamera;
    EXPECT_EQ(last, room->handheldPose(0));
    float walked = 0, nearest = 1;
    for (int frame = 0; frame < 1200; ++frame) {
        // Walk orders come at frames 20, 120, 220 and so on, look orders 60 frames later. Frame
        // 220 adds a sideways part, and frame 420 turns the climb of 0.3 into a descent.
        if (frame % 100 == 20) steering->walk({frame % 300 > 150 ? 1.f : 0.f, frame % 700 > 400 ? -1.f : 0.3f, 1});   // into furniture, floor and walls
        if (frame % 100 == 80) steering->look(1.9f, frame % 200 > 100 ? 0.7f : -0.8f);
        const Matrix4f pose = source->next()->placeFromCamera;
        const float step = (place(pose) - place(last)).norm();
        // At 30 frames a second this is about 4.3 cm a frame.
        ASSERT_LE(step, 1.3f / 30) << frame;   // a little more while it slides along something
        // Repeated small turns must not let the rotation drift into scaling or shear.
        ASSERT_NEAR((pose.topLeftCorner<3, 3>().determinant()), 1, 1e-4f);
        if (frame > 60) nearest = std::min(nearest, room->distance(place(pose)));
        walked += step, last = pose;
    }
    EXPECT_GT(walked, 5);
    EXPECT_GE(nearest, ar::Steering::closest - 0.002f);
}

TEST(Steering, StopsWhenLetGoAndLooksWhereItIsTurned) {
    ar::Steering steering;
    Matrix4f pose = Matrix4f::Identity();
    pose.block<3, 1>(0, 3) = Vector3f(0, 1.5f, 0.5f);
    const auto run = [&](int frames) { for (int i = 0; i < frames; ++i) pose = steering.advance(*room, pose, 1.f / 30); };
    steering.look(0.5f, -0.3f);
    run(30);
    // Positive yaw turns left and negative pitch looks down, so from -z the view goes to about
    // (-0.46, -0.30, -0.84).
    EXPECT_LT((ahead(pose) - Vector3f(-std::sin(0.5f) * std::cos(0.3f), -std::sin(0.3f), -std::cos(0.5f) * std::cos(0.3f))).norm(), 0.01f);
    steering.walk({0, 0, 1});
    run(3);
    EXPECT_GT((place(pose) - Vector3f(0, 1.5f, 0.5f)).norm(), 0.01f);   // seen within a tenth of a second
    EXPECT_NEAR(place(pose).y(), 1.5f, 1e-3f);                          // level, though it looks down
    steering.letGo();
    // One second to come to rest, before the place is noted and compared with that of another
    // second later.
    run(30);
    const Vector3f stands = place(pose);
    run(30);
    EXPECT_LT((place(pose) - stands).norm(), 0.001f);
    steering.step(0.2f);
    run(30);
    EXPECT_NEAR(place(pose).y(), 1.7f, 0.03f);
}
