/*
 * Feeds made-up gestures and a hand-moved clock to a scene view and checks where the camera and
 * the touches end up. The fixture holds the view, its camera controller and a unit cube, and is
 * itself the cube's touch delegate, so its counters tell whether a gesture went to the cube or to
 * the camera. Animations move on when a test calls advance, so a test that starts one settles
 * before it reads the final pose. Expected positions follow from the starting camera at z = 2.5
 * unless a test places it elsewhere.
 */
#include "platform/scene/CameraControls.h"
#include "platform/scene/DefaultCameraController.h"
#include "platform/scene/Shapes.h"

#include <gtest/gtest.h>

using namespace view3d;
using Eigen::Vector2f;
using Eigen::Vector3f;

namespace {

/// A view 2 m in front of a unit cube at the origin, with a node that takes touches.
struct ViewTest : testing::Test, SCNNodeTouchDelegate {
    OVSCNView view;
    std::shared_ptr<DefaultCameraController> controller = std::make_shared<DefaultCameraController>();
    std::shared_ptr<SCNTouchableDelegateNode> model = std::make_shared<SCNTouchableDelegateNode>("model");
    int pans = 0, taps = 0;
    double time = 0;

    ViewTest() {
        view.setSize({800, 600});
        view.setCameraController(controller);
        view.pointOfView->setPosition({0, 0, 2.5f});
        model->setGeometry(boxGeometry({1, 1, 1}));
        model->touchDelegate = delegate();
        view.scene->root->addChild(model);
        view.advance(0);
    }
    void nodePanned(const Gesture&, SCNTouchableDelegateNode&) override { ++pans; }
    void nodeTapped(const Gesture&, SCNTouchableDelegateNode&) override { ++taps; }

    // The touch point is the middle of the 800 by 600 view, so a drag starts on the cube unless
    // the cube refuses it. `by` is the step since the previous event, not since the start of the
    // drag: the two-finger test sends 100 and then 0.5, and the camera moves on from where the
    // first step left it.
    Gesture pan(Gesture::Phase phase, Vector2f by = {0, 0}, int fingers = 1, Vector2f velocity = {0, 0}) {
        Gesture g;
        g.kind = Gesture::Pan, g.phase = phase, g.fingers = fingers, g.by = by, g.velocity = velocity, g.at = {400, 300};
        return g;
    }
    // Kind and phase keep the defaults of Gesture; just the place and the number of taps matter
    // here.
    void tap(Vector2f at, int taps) {
        Gesture g;
        g.at = at, g.taps = taps;
        view.handle(g);
    }
    // Runs frames of 0.02 s until advance reports that nothing moves any more. The limit of 100 s
    // ends the loop if an animation doesn't stop; the assertion then leaves this method, but the
    // calling test goes on.
    void settle() { while (view.advance(time += 0.02)) ASSERT_LT(time, 100); }
    Vector3f eye() { return view.pointOfView->worldPosition(); }
};

}

TEST_F(ViewTest, ProjectsAndBack) {
    for (bool orthographic : {false, true}) {
        view.pointOfView->changeCamera([&](Camera& c) { c.orthographic = orthographic, c.orthographicScale = 1.5f; });
        view.pointOfView->setPosition({1, 2, 3});
        view.pointOfView->lookAt({0, 0, 0});
        const Vector3f center = view.projectPoint({0, 0, 0});
        EXPECT_NEAR(center.x(), 400, 0.01);
        EXPECT_NEAR(center.y(), 300, 0.01);
        // Screen y grows downwards, so a higher point has the smaller y.
        EXPECT_LT(view.projectPoint({0, 0.3f, 0}).y(), 300);   // up is up
        for (const Vector3f& world : {Vector3f(0.4f, -0.2f, 0.7f), Vector3f(-5, 1, -9)}) {
            const Vector3f point = view.projectPoint(world);
            EXPECT_TRUE(point.z() > 0 && point.z() < 1);
            EXPECT_TRUE(view.unprojectPoint(point).isApprox(world, 1e-3f));
            const Ray ray = view.ray(point.head<2>());
            // With a direction of unit length, the length of this cross product is the distance of
            // the point from the ray.
            EXPECT_LT((world - ray.origin).cross(ray.direction).norm(), 1e-3f);
        }
    }
    // The loop ends with the orthographic camera, so perspective has to be set again. The point is
    // twice as far from the origin as the camera at (1, 2, 3), on the same line, and so lies
    // behind it.
    view.pointOfView->changeCamera([&](Camera& c) { c.orthographic = false; });
    EXPECT_GT(view.projectPoint({2, 4, 6}).z(), 1);   // behind the camera
}

TEST_F(ViewTest, ReachesAsFarAsTheScene) {
    // Front and back of the cube are 1.5 and 2.5 sizes away: 7500 and 12500 for the room, 0.0015
    // and 0.0025 for the bead. Both must fall between the near and far planes once a frame has
    // run.
    for (float size : {5000.f, 0.001f}) {   // a room in millimetres, a bead
        model->setScale(size);
        view.pointOfView->setPosition({0, 0, 2 * size});
        view.advance(time);
        for (float z : {-0.5f, 0.5f}) {
            const float depth = view.projectPoint({0, 0, z * size}).z();
            EXPECT_TRUE(depth > 0 && depth < 1) << size << " " << depth;
        }
    }
}

TEST_F(ViewTest, BeginsWithWhatThePhotographsShow) {
    const GeometryPtr thing = boxGeometry({0.4f, 0.4f, 0.4f});   // and a wall far behind it
    GeometryData both;
    both.positions.assign(thing->data().positions.begin(), thing->data().positions.end());
    both.indices.assign(thing->data().indices.begin(), thing->data().indices.end());
    // Positions are a flat list of three floats per vertex, so this is the number of the wall's
    // first vertex. Without it the wall's triangle would point at corners of the box.
    const uint32_t first = uint32_t(both.positions.size() / 3);
    both.positions.insert(both.positions.end(), {-8, -8, -4, 8, -8, -4, 0, 12, -4});
    both.indices.insert(both.indices.end(), {first, first + 1, first + 2});
    model->setGeometry(std::make_shared<Geometry>(std::move(both)));
    std::vector<Eigen::Matrix4f> poses;
    for (float x : {-0.6f, -0.3f, 0.f, 0.3f, 0.6f}) poses.push_back(lookAt({x, 0.1f, 1}, {0, 0.05f, 0}));   // a fifth of the rays passes the thing
    setBestCameraPose(view, *model, poses);
    // The wall is 16 wide and 4 behind the origin. A camera that tried to show all of it would
    // stand much farther away than this.
    EXPECT_LT(eye().norm(), 1.5f);

    // Now the photographs are taken from inside a room, from its centre outwards all around: 45
    // degrees down, level and 45 degrees up.
    model->setGeometry(boxGeometry({4, 2.5f, 4}));
    poses.clear();
    for (float angle = 0; angle < 6.2f; angle += 0.2f)
        for (float y : {-1.f, 0.f, 1.f}) poses.push_back(lookAt({0, 0, 0}, {std::sin(angle), y, std::cos(angle)}));
    for (const Vector2f& size : {Vector2f(1180, 820), Vector2f(1180, 420), Vector2f(320, 600)}) {
        view.setSize(size);
        setBestCameraPose(view, *model, poses);
        // The lowest 90 points of the view must stay free of the room's box, whether the view is
        // wide, flat or narrow.
        for (int i = 0; i < 8; ++i) EXPECT_LT(view.projectPoint(model->worldBounds().corner(i)).y(), size.y() - 90) << size.transpose();
    }
}

TEST_F(ViewTest, HitsNameNodeAndPoint) {
    auto hits = view.hitTest({400, 300});
    // The ray also leaves the cube through its back at z = -0.5, yet the node is listed once, with
    // the nearer point.
    ASSERT_EQ(hits.size(), 1u);
    EXPECT_EQ(hits[0].node, model);
    EXPECT_TRUE(hits[0].worldPoint.isApprox(Vector3f(0, 0, 0.5f), 1e-4f));
    EXPECT_TRUE(hits[0].worldNormal.isApprox(Vector3f(0, 0, 1), 1e-3f));
    EXPECT_TRUE(view.hitTest({10, 10}).empty());

    // A smaller one in front, below a turned and stretched parent.
    auto parent = std::make_shared<Node>(), front = std::make_shared<Node>("front");
    // The scale turns the ball's radius of 1 into 0.2, so its front is at z = 1.2, which is 2.5 -
    // 1.2 = 1.3 from the camera. That the distance comes out in world units shows that it isn't
    // measured in the node's own stretched space.
    parent->setPosition({0, 0, 1}), parent->setScale(0.2f), parent->setRotation(Eigen::Quaternionf(Eigen::AngleAxisf(0.7f, Vector3f::UnitZ())));
    front->setGeometry(sphereGeometry(1));
    parent->addChild(front);
    view.scene->root->addChild(parent);
    hits = view.hitTest({400, 300});
    ASSERT_EQ(hits.size(), 2u);
    EXPECT_EQ(hits[0].node, front);
    EXPECT_NEAR(hits[0].distance, 1.3f, 1e-3);
    EXPECT_EQ(view.hitTestBoxes({400, 300}), (std::vector<NodePtr>{front, model}));
    // In the ball's own space the point is about 1.27 from the centre, outside the radius of 1 but
    // within the box that reaches to 1 on each axis. The exact test therefore passes on to the
    // cube, while the box test still names the ball.
    const Vector3f corner = view.projectPoint((parent->worldTransform() * Eigen::Vector4f(0.9f, 0.9f, 0, 1)).head<3>());   // of the ball's box, beside the ball
    EXPECT_NE(view.hitTest(corner.head<2>()).at(0).node, front);
    EXPECT_EQ(view.hitTestBoxes(corner.head<2>()).at(0), front);
    EXPECT_TRUE(view.hitTestBoxes({10, 10}).empty());
    // It isn't touchable itself, so the touch goes on to the cube.
    EXPECT_EQ(view.hitTestTouchable(TouchInteraction::tap, {400, 300})->first, model.get());
    // Hiding the parent takes its child out of the hit test too.
    parent->setHidden(true);
    EXPECT_EQ(view.hitTest({400, 300}).size(), 1u);
    model->setUserInteractionEnabled(false);
    EXPECT_FALSE(view.hitTestTouchable(TouchInteraction::tap, {400, 300}));
}

TEST_F(ViewTest, OneFingerOrbitsAndFlings) {
    // Keeps the cube from claiming the drag, which starts on it, so that the drag reaches the
    // camera.
    model->allowedInteractions = SCNTouchableDelegateNode::Interactions::doubleTapOnly;
    int announced = 0;
    auto subscription = view.observeCamera([&](const Node&, const OVSCNView&) { ++announced; });
    view.handle(pan(Gesture::Began));
    // One point of drag turns the camera by 0.01 radians, so a quarter turn takes about 157
    // points. Dragging to the right carries the camera to the left, from (0, 0, 2.5) to (-2.5, 0,
    // 0).
    const float quarter = float(M_PI) / 2 / 0.01f;
    view.handle(pan(Gesture::Changed, {quarter, 0}));
    EXPECT_TRUE(eye().isApprox(Vector3f(-2.5f, 0, 0), 1e-3f));
    EXPECT_EQ(announced, 2);
    // Giving up the subscription ends the announcements; the count must still be 2 after the
    // second drag and its fling.
    subscription.reset();
    view.handle(pan(Gesture::Ended, {0, 0}, 1, {500, 0}));   // two updates: no fling
    EXPECT_FALSE(view.advance(1));

    view.handle(pan(Gesture::Began));
    // Three updates are enough for a fling, unlike the drag before.
    for (int i = 0; i < 3; ++i) view.handle(pan(Gesture::Changed, {1, 0}));
    const Vector3f released = eye();
    view.handle(pan(Gesture::Ended, {0, 0}, 1, {500, 0}));
    // The clock starts later than the advance to 1 above, so that time doesn't run backwards. The
    // fling dies down after about 0.75 s, and the tolerance leaves room for the frames of 0.02 s.
    time = 2, settle();
    EXPECT_NEAR(time, 2.75, 0.05);
    EXPECT_GT((eye() - released).norm(), 0.01f);
    // The fling goes on orbiting: the distance to the focal point stays the same.
    EXPECT_NEAR(eye().norm(), 2.5f, 1e-3);
    EXPECT_EQ(announced, 2);
}

TEST_F(ViewTest, ADragThatStartsOnANodeBelongsToIt) {
    const Vector3f before = eye();
    view.handle(pan(Gesture::Began));
    view.handle(pan(Gesture::Changed, {50, 0}));
    view.handle(pan(Gesture::Ended));
    // The delegate hears of the beginning, the change and the end.
    EXPECT_EQ(pans, 3);
    EXPECT_EQ(eye(), before);
    // The node vanishes during a drag: the rest of the drag moves nothing, the next one orbits.
    view.handle(pan(Gesture::Began));
    // The fixture's own pointer is dropped as well, so that it doesn't keep the node alive during
    // the drag.
    model->removeFromParent(), model.reset();
    view.handle(pan(Gesture::Changed, {50, 0}));
    view.handle(pan(Gesture::Ended));
    EXPECT_EQ(eye(), before);
    view.handle(pan(Gesture::Began));
    view.handle(pan(Gesture::Changed, {50, 0}));
    EXPECT_NE(eye(), before);
}

TEST_F(ViewTest, TwoFingersPanAndPinch) {
    view.handle(pan(Gesture::Changed, {100, 0}, 2));
    // The step grows with the distance to the focal point: 0.0012 * 2.5 * 100 = 0.3. Camera and
    // focal point move together, against the fingers, so the distance is still 2.5 for the next
    // step.
    const float moved = 0.0012f * 2.5f * 100;
    EXPECT_NEAR(eye().x(), -moved, 1e-5);
    EXPECT_NEAR(controller->focalPoint().x(), -moved, 1e-5);
    const Vector3f before = eye();
    view.handle(pan(Gesture::Changed, {0.5f, 0}, 2));   // less than a point counts as one
    EXPECT_NEAR(before.x() - eye().x(), 0.0012f * 2.5f, 1e-5);

    view.pointOfView->setPosition({0, 0, 0.2f}), controller->setFocalPoint({0, 0, 0});
    Gesture pinch;
    pinch.kind = Gesture::Pinch, pinch.phase = Gesture::Changed, pinch.scale = 1.1f;
    view.handle(pinch);
    // The pinch takes 0.07 off the distance of 0.2. Dividing the distance by the scale would have
    // left about 0.18.
    EXPECT_NEAR(eye().z(), 0.13f, 1e-5);

    // The wheel comes ever closer, never through, and leads back out.
    pinch.wheel = true, pinch.scale = 1.2f;
    for (int i = 0; i < 50; ++i) view.handle(pinch);
    EXPECT_TRUE(eye().z() > 0 && eye().z() < 0.001f);
    pinch.scale = 1 / 1.2f;
    // Steps that merely undid the earlier ones would end at 0.13 again; the way out has to lead
    // beyond 1.
    for (int i = 0; i < 50; ++i) view.handle(pinch);
    EXPECT_GT(eye().z(), 1);
}

TEST_F(ViewTest, TapsReachNodesAndDoubleTapsFocus) {
    Gesture first;
    first.at = {400, 300}, first.phase = Gesture::Began;
    view.handle(first);
    EXPECT_EQ(taps, 0);   // may become a double tap
    EXPECT_FALSE(view.scene->animating());
    tap({400, 300}, 1);
    EXPECT_EQ(taps, 1);
    tap({450, 300}, 2);
    settle();
    EXPECT_EQ(taps, 1);
    const Vector3f focus = controller->focalPoint();
    // The double tap hits the cube's front face 50 points right of the middle, and that point
    // becomes the focus. The camera ends straight in front of it, with its direction of view
    // unchanged.
    EXPECT_NEAR(focus.z(), 0.5f, 1e-4);
    EXPECT_GT(focus.x(), 0.05f);
    EXPECT_TRUE((eye() - focus).normalized().isApprox(Vector3f(0, 0, 1), 1e-4f));
    EXPECT_EQ(view.scene->root->children().size(), 2u);   // the marker is gone
}

TEST_F(ViewTest, ProjectionToggleAndTransition) {
    view.pointOfView->setPosition({0, 0, 3});
    controller->toggleOrthographic();
    EXPECT_TRUE(view.pointOfView->camera()->orthographic);
    // The scale is half the distance of 3 to the focal point.
    EXPECT_NEAR(view.pointOfView->camera()->orthographicScale, 1.5f, 1e-5);
    controller->toggleOrthographic();
    EXPECT_FALSE(view.pointOfView->camera()->orthographic);

    const Eigen::Matrix4f target = lookAt({3, 4, 5}, {0, 0, 0});
    view.pointOfView->run(DefaultCameraController::makeCameraTransitionAction(view.pointOfView->transform(), target, true, 0.5));
    settle();
    // Compared without tolerance: the transition must end on the target itself, not on a pose
    // close to it.
    EXPECT_EQ(view.pointOfView->transform(), target);
    // A touch stops it.
    view.pointOfView->run(DefaultCameraController::makeCameraTransitionAction(target, lookAt({9, 9, 9}, {0, 0, 0}), true, 0.5));
    // At 0.1 s of 0.5 the transition is still under way when the touch arrives.
    view.advance(time += 0.1), view.touchBegan();
    EXPECT_FALSE(view.scene->animating());
}

TEST_F(ViewTest, ControlsFlyToStandardViews) {
    model->setPosition({0, 40, 0});   // above the camera, which must still end up outside
    // The camera is 3 below and 4 in front of the cube's centre, so 5 away. Each control keeps
    // that distance: front ends at (5, 40, 0), top at (0, 45, 0) and side at (0, 40, 5).
    view.pointOfView->setPosition({0, 37, 4});
    struct { CameraControl control; Vector3f direction, up; } cases[] = {
        {CameraControl::front, {-1, 0, 0}, {0, 1, 0}}, {CameraControl::top, {0, -1, 0}, {0, 0, -1}}, {CameraControl::side, {0, 0, -1}, {0, 1, 0}}};
    for (auto& c : cases) {
        useCameraControl(c.control, view, *model);
        settle();
        const Eigen::Matrix4f pose = view.pointOfView->worldTransform();
        // A camera looks along its negative z axis, so the third column points backwards and the
        // second one up.
        EXPECT_TRUE(Vector3f(-pose.col(2).head<3>()).isApprox(c.direction, 1e-4f));
        EXPECT_TRUE(Vector3f(pose.col(1).head<3>()).isApprox(c.up, 1e-4f));
        EXPECT_TRUE(eye().isApprox(Vector3f(0, 40, 0) - 5 * c.direction, 1e-3f));
    }
}
