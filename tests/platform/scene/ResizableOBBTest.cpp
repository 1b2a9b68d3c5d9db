/*
 * Operates a resizable box around a ball the way a user does: taps and drags are built as gestures
 * at projected points and handed to the view. The tests then read the box, the selected face and
 * the calls to the delegate, or look at pixels of the drawn ball. Positions on the screen are
 * always computed from the present box and camera, so after a change of the camera the view has to
 * advance before the next gesture.
 */
#include "platform/scene/DefaultCameraController.h"
#include "platform/scene/ResizableOBBNode.h"
#include "platform/scene/Shapes.h"

#include <cstdlib>
#include <gtest/gtest.h>

using namespace view3d;
using Eigen::Vector2f;
using Eigen::Vector3f;

namespace {

/// A box 1.2 m wide, 0.8 m high and 1 m long around a ball, seen from above in front.
struct ResizableOBB : testing::Test, FaceSelectDelegate {
    OVSCNView view;
    NodePtr mesh = std::make_shared<Node>("model");
    std::shared_ptr<OrientedBoundingBox> box = std::make_shared<OrientedBoundingBox>(std::array<Vector3f, 8>{
        Vector3f(-0.6f, 0, -0.5f), {0.6f, 0, -0.5f}, {0.6f, 0, 0.5f}, {-0.6f, 0, 0.5f},
        {-0.6f, 0.8f, -0.5f}, {0.6f, 0.8f, -0.5f}, {0.6f, 0.8f, 0.5f}, {-0.6f, 0.8f, 0.5f}});
    std::shared_ptr<ResizableOBBNode> node;
    std::vector<std::pair<int, bool>> selections;

    ResizableOBB() {
        view.setSize({800, 600});
        view.setCameraController(std::make_shared<DefaultCameraController>());
        view.pointOfView->setTransform(lookAt({1, 2, 2.6f}, {0, 0.3f, 0}));
        mesh->setGeometry(sphereGeometry(0.55f));
        mesh->setPosition({0, 0.45f, 0});
        view.scene->root->addChild(mesh);
        node = std::make_shared<ResizableOBBNode>(box, view, mesh);
        node->faceSelectDelegate = this;
        view.scene->root->addChild(node);
        // Lets the node adapt to the camera once before the first gesture.
        view.advance(0);
    }
    void selectFace(int face, bool selected) override { selections.emplace_back(face, selected); }

    // The last column of a face's transform is its middle, where the handle sits.
    Vector2f knob(int face) { return view.projectPoint(box->faceTransform(face).col(3).head<3>()).head<2>(); }
    void tap(const Vector2f& at) {
        Gesture gesture;
        gesture.at = at;
        view.handle(gesture);
    }
    // Ten steps of a tenth each, the first already told with the beginning. For a way of 100 the
    // pan begins at 0 with a step of 10, then moves to 20, 30 and so on up to 100. Thus the steps
    // add up to the whole way, and the last position is the goal, whichever of the two a receiver
    // uses.
    void drag(const Vector2f& from, const Vector2f& to) {
        Gesture pan;
        pan.kind = Gesture::Pan, pan.phase = Gesture::Began, pan.at = from, pan.by = (to - from) / 10;
        view.handle(pan);
        for (int i = 2; i <= 10; ++i) {
            pan.phase = Gesture::Changed, pan.at = from + (to - from) * float(i) / 10;
            view.handle(pan);
        }
        pan.phase = Gesture::Ended, pan.by = {0, 0};
        view.handle(pan);
    }
    Pixels8 draw(const char* name) {
        auto picture = Renderer::shared().draw(view.frame(800, 600, true));
        // A blank picture of the same size keeps later pixel reads within bounds.
        if (!picture) return Pixels8(800, 600, 3);
        const Pixels8 image = picture->rgb();
        if (const char* folder = std::getenv("PICTURES")) writePng(std::filesystem::path(folder) / (std::string(name) + ".png"), image);
        return image;
    }
};

}

TEST_F(ResizableOBB, TapsSelectOneFaceAtATime) {
    draw("box-plain");
    tap(knob(5));
    tap(knob(2) + Vector2f(90, 60));   // beside the handle, on the face
    EXPECT_EQ(node->selectedFace(), 2);
    draw("box-face-2");
    tap(knob(0));                      // of the far side, seen through the near ones
    tap(knob(0));
    EXPECT_EQ(node->selectedFace(), -1);
    // Choosing another face reports only the new one: there is no call with false for 5 or 2. Only
    // a second tap on the selected face reports false, and afterwards no face is selected.
    EXPECT_EQ(selections, (std::vector<std::pair<int, bool>>{{5, true}, {2, true}, {0, true}, {0, false}}));
}

TEST_F(ResizableOBB, HandlesFollowTheFingerAndTheBoxNeverGetsFlat) {
    for (const bool orthographic : {false, true}) {
        view.pointOfView->changeCamera([&](Camera& c) { c.orthographic = orthographic; });
        view.advance(0);
        // Measured from where the face is now, so the second round goes on from the first: 0.6 to
        // 0.75, then to 0.9. The opposite side must not move meanwhile.
        const Vector3f place = Vector3f(box->faceTransform(1).col(3).head<3>()) + Vector3f(0.15f, 0, 0);
        drag(knob(1), view.projectPoint(place).head<2>());
        EXPECT_NEAR(box->points[1].x(), place.x(), 0.002f);
        EXPECT_NEAR(box->points[0].x(), -0.6f, 1e-6f);
    }
    // Pulls the top far below the bottom. The height stops at 0.001 instead of becoming zero or
    // negative, so the box keeps an axis along which the next drag can raise it again.
    drag(knob(5), knob(4) + Vector2f(0, 200));
    EXPECT_NEAR(box->heightAxis().second, 0.001f, 1e-5f);
    drag(knob(5), knob(5) - Vector2f(0, 100));
    EXPECT_GT(box->heightAxis().second, 0.2f);
}

TEST_F(ResizableOBB, RingTurnsTheBoxWithTheFinger) {
    // The ring lies around the footprint: half its diagonal is 0.78, and 8 percent more gives
    // 0.84.
    const float radius = std::hypot(1.2f, 1.f) / 2 * 1.08f;
    auto onRing = [&](float degrees) {
        const float angle = degrees * float(M_PI) / 180;
        // The angle grows from x towards -z, so -80 degrees is in front, on the side of the
        // camera.
        return Vector2f(view.projectPoint({radius * std::cos(angle), 0, -radius * std::sin(angle)}).head<2>());
    };
    drag(onRing(-80), onRing(-50));
    const Vector3f width = box->widthAxis().first;
    // The width axis lay along x at first, so its angle now is the turn itself: from -80 to -50
    // makes 30.
    EXPECT_NEAR(std::atan2(-width.z(), width.x()) * 180 / M_PI, 30, 0.5);
    EXPECT_LT(box->center().head<1>().norm(), 1e-5f);
    draw("box-turned");
}

TEST_F(ResizableOBB, WhatTheBoxCutsOffIsRed) {
    // Only the box disappears; the red belongs to the ball and still shows.
    node->setHidden(true);
    // Both points are 0.549 from the ball's centre, practically on its surface. The first is
    // within the box, the second above its top at 0.8.
    const Vector3f within(0.378f, 0.576f, 0.378f), above(0, 0.99f, 0.1f);   // the ball reaches out of the top
    for (const bool inside : {false, true}) {
        node->cutoffInside = inside;
        // Passes the changed flag on; the drawing that follows depends on it.
        node->updateGeometry();
        const Pixels8 image = draw(inside ? "cut-inside" : "cut-outside");
        auto red = [&](const Vector3f& world) {
            const Vector3f p = view.projectPoint(world);
            return image.at(int(p.x()), int(p.y()), 0) > image.at(int(p.x()), int(p.y()), 2) + 15;
        };
        EXPECT_EQ(red(within), inside);
        EXPECT_EQ(red(above), !inside);
    }
}

TEST_F(ResizableOBB, ZoomingAnOrthographicViewKeepsTheModelWhole) {
    node->removeFromParent();
    // The ball must have its own colour again, as its brightness is compared below.
    node->removeCutoffShader();
    view.pointOfView->changeCamera([](Camera& c) { c.orthographic = true; });
    view.advance(0);
    view.pointOfView->setTransform(lookAt({0, 0.45f, 0}, {-1, -1.25f, -2.6f}));   // from within the ball
    view.advance(0);
    const auto hits = view.hitTest({400, 300});
    ASSERT_FALSE(hits.empty());
    // The camera stands in the centre of the ball, so the near side lies one radius behind it. An
    // orthographic view must still hit and draw that side, which makes the distance negative.
    EXPECT_NEAR(hits[0].distance, -0.55f, 0.01f) << "the side that faces the viewer";
    const int hole = draw("ortho-within").at(400, 300, 0);
    view.pointOfView->setTransform(lookAt({1, 1.7f, 2.6f}, {0, 0.45f, 0}));
    view.advance(0);
    EXPECT_NEAR(hole, draw("ortho").at(400, 300, 0), 2);
}
