/*
 * Plays finger gestures on a view with a gizmo and checks how the node under it moves, turns and
 * is told of the drag. The fixture is both the dragged object and the delegate: a gesture enters
 * through the view, reaches the gizmo and comes back as setPosition, rotateBy and the drag
 * callbacks. Tests place the camera first, since the screen points of a drag are projected from
 * where it stands.
 */
#include "platform/scene/DefaultCameraController.h"
#include "platform/scene/DragGizmo.h"

#include <gtest/gtest.h>

using namespace view3d;
using Eigen::Vector2f;
using Eigen::Vector3f;

namespace {
/// A node under a gizmo, and a finger on the view.
struct DragGizmo : testing::Test, TransformableObject, DragDelegate {
    OVSCNView view;
    Node object;
    std::shared_ptr<DragGizmoNode> gizmo;
    std::string heard;

    DragGizmo() {
        view.setSize({800, 600});
        view.setCameraController(std::make_shared<DefaultCameraController>());
        gizmo = std::make_shared<DragGizmoNode>(view);
        view.scene->root->addChild(gizmo);
        gizmo->nodeToDrag = this, gizmo->dragDelegate = this;
        // Comes last, since setPosition also places the gizmo, which must exist by then.
        setPosition({1, 0.5f, -2});
    }
    Vector3f position() const override { return object.worldPosition(); }
    // The object and the gizmo move together, otherwise the next drag would start beside the
    // object.
    void setPosition(const Vector3f& position) override { object.setWorldPosition(position), gizmo->place(position); }
    void rotateBy(const Eigen::Quaternionf& rotation, const Vector3f& target) override { object.rotateBy(rotation, target); }
    // Each callback adds one letter, so the string shows their order and number.
    void nodeDragBegan() override { heard += 'b'; }
    void nodeDragged() override { heard += 'd'; }
    void nodeDragEnded() override { heard += 'e'; }

    void lookFrom(const Vector3f& offset) {
        view.pointOfView->setPosition(position() + offset);
        view.pointOfView->lookAt(position());
        // No time passes, but the view and the gizmo take up the new camera before anything is
        // projected or measured.
        view.advance(0);
    }
    Vector2f at(const Vector3f& world) const { return view.projectPoint(world).head<2>(); }
    // Sends Began at the start, five Changed in equal steps and then the closing phase without
    // further movement. A finished drag is therefore heard as one b, five d and one e.
    void drag(const Vector2f& from, const Vector2f& to, Gesture::Phase last = Gesture::Ended) {
        Gesture pan;
        pan.kind = Gesture::Pan;
        for (int step = 0; step <= 5; ++step) {
            pan.phase = step ? Gesture::Changed : Gesture::Began;
            const Vector2f now = from + (to - from) * (float(step) / 5);
            pan.by = now - pan.at, pan.at = now;
            view.handle(pan);
        }
        pan.phase = last, pan.by = {0, 0};
        view.handle(pan);
    }
};
}

TEST_F(DragGizmo, MovesUnderTheFinger) {
    lookFrom({0, 3, 3});
    // The target is at the same height as the start: seen from above at a slant, the finger moves
    // the object over the level plane.
    const Vector3f start = position(), target = start + Vector3f(0.8f, 0, -0.5f);
    drag(at(start), at(target));
    EXPECT_TRUE(position().isApprox(target, 1e-3f)) << position().transpose();
    EXPECT_EQ(heard, "bddddde");

    lookFrom({0, 0.1f, 4});   // level: up and sideways, never towards the camera
    const Vector3f middle = position(), higher = middle + Vector3f(0.5f, 0.4f, 0);
    drag(at(middle), at(higher));
    EXPECT_TRUE(position().isApprox(higher, 0.01f)) << position().transpose();
    EXPECT_NEAR(position().z(), middle.z(), 1e-4f);
}

TEST_F(DragGizmo, TurnsAsTheFingerSweeps) {
    for (const bool orthographic : {false, true}) {
        view.pointOfView->changeCamera([&](Camera& c) { c.orthographic = orthographic; });
        // The small z keeps the view from pointing exactly along the up axis, where lookAt would
        // have no sideways direction.
        lookFrom({0, 4, 0.01f});
        object.setRotation(Eigen::Quaternionf::Identity());
        // The finger has to take hold of the ring to turn the object instead of moving it, and the
        // ring's reach differs with the projection.
        const float radius = orthographic ? 0.25f : 0.4f;
        const Vector3f center = position();
        drag(at(center + Vector3f(radius, 0, 0)), at(center + Vector3f(0, 0, -radius)));   // a quarter, seen from above counter-clockwise
        // A quarter turn about +y carries the x axis to -z. The centre must stay where it is.
        EXPECT_TRUE(object.transform().col(0).head<3>().isApprox(Vector3f(0, 0, -1), 0.01f)) << object.transform();
        EXPECT_TRUE(position().isApprox(center, 1e-4f));
    }
}

TEST_F(DragGizmo, KeepsItsSizeOnScreenAndItsLook) {
    const auto ring = gizmo->children()[0], puck = gizmo->children()[1];
    lookFrom({0, 2, 0.01f});
    EXPECT_NEAR(ring->scale(), 0.2f, 1e-3f);
    view.setSize({390, 844});
    lookFrom({0, 2, 0.01f});   // the view stood back, so that the narrow picture shows as much
    // This is 0.2 times 390 / 844, the width of the narrow picture over its height.
    EXPECT_NEAR(ring->scale(), 0.0924f, 1e-3f);
    EXPECT_FALSE(ring->isHidden());
    // From the side the flat ring would be seen edge on, so it is hidden.
    lookFrom({0, 0, 2});
    EXPECT_TRUE(ring->isHidden());

    view.setSize({800, 600});
    lookFrom({0, 2, 0.01f});
    drag(at(position()), at(position() + Vector3f(0.1f, 0, 0)), Gesture::Cancelled);
    EXPECT_EQ(puck->opacity(), 0.5f);
    // A cancelled drag gives the puck its resting opacity back but doesn't report an end: the last
    // letter is still a d.
    EXPECT_EQ(heard.back(), 'd');
    gizmo->removeFromParent();
    // The scene and the fixture each hold the gizmo, so both must let go before it is destroyed.
    // The camera then moves, and the view must not call what is gone.
    gizmo.reset();
    view.pointOfView->setPosition({0, 9, 0});
    view.advance(1);   // nobody listens any more
}
