/*
 * Checks the focus square's shape, position and fading against a clock that moves only when a test
 * calls `pass`. `detect` makes up a raycast result and a camera frame and hands both to the square
 * as its new state; `pass` then runs the animations that follow. What is asserted right after
 * `detect` must therefore hold without any time passing, while sizes of bars and fill are read
 * after some steps.
 */
#include "app/ar/FocusSquare.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>

using Eigen::Vector3f;

namespace {
/// The square in a scene whose clock the test turns.
struct FocusSquareTest : testing::Test {
    view3d::Scene scene;
    std::shared_ptr<FocusSquare> square = FocusSquare::make();
    double time = 0;
    ar::Anchor plane;

    // The second that passes here lets the opening animation finish, so tests begin with an open,
    // resting square.
    FocusSquareTest() {
        plane.plane.emplace();
        scene.root->addChild(square);
        pass(0);
        pass(1);
    }
    void pass(double seconds) {
        // Steps of 1/40 second, so animations go through intermediate states instead of jumping to
        // their end.
        for (double left = seconds; left > 0; left -= 0.025) scene.advance(time += 0.025);
        // Runs the scene once more at the same time, so that `pass(0)` has an effect too.
        scene.advance(time);
    }
    /// Seen by a camera that looks down by `pitch`, from `height` metres above the hit.
    void detect(const Vector3f& at, const std::optional<ar::Anchor>& anchor = {}, float pitch = 0.5f, float height = 0.7f) {
        auto frame = std::make_shared<ar::Frame>();
        frame->worldFromCamera.topLeftCorner<3, 3>() = Eigen::AngleAxisf(-pitch, Vector3f::UnitX()).toRotationMatrix();
        // The camera hangs straight above the hit, so `height` is also its distance from it.
        frame->worldFromCamera.col(3).head<3>() = at + Vector3f(0, height, 0);
        auto result = std::make_shared<ar::RaycastResult>();
        result->worldTransform.col(3).head<3>() = at;
        result->anchor = anchor;
        square->setState({result, frame});
    }
    const view3d::Node& positioning() const { return *square->children().front(); }
    float barLength() const { return std::static_pointer_cast<FocusSquare::Segment>(square->find("s1"))->length(); }
};
}

TEST_F(FocusSquareTest, OpensInFrontOfTheCameraAndPulses) {
    EXPECT_TRUE(square->isOpen());
    EXPECT_FLOAT_EQ(square->opacity(), 1);
    EXPECT_TRUE(square->position().isApprox(Vector3f(0, 0, -0.8f)));
    EXPECT_FLOAT_EQ(barLength(), 0.2f);
    EXPECT_NEAR(positioning().scale(), 0.17f, 1e-5f);
    EXPECT_TRUE(positioning().hasAction("pulse"));
    // The third column is the direction of the square's own z axis. Either sign will do, as both
    // sides count as facing the camera.
    const Vector3f normal = (square->worldTransform() * positioning().transform()).col(2).head<3>().normalized();
    EXPECT_NEAR(std::abs(normal.z()), 1, 1e-5f);   // it faces the camera
}

TEST_F(FocusSquareTest, ClosesOnAPlaneAndFlashesTheFirstTimeOnly) {
    // Steps through about a second and keeps the greatest opacity seen; 0 means that the fill
    // never showed.
    const auto highestFill = [&] {
        float most = 0;
        for (int i = 0; i < 40; ++i) pass(0.025), most = std::max(most, square->find("fillPlane")->opacity());
        return most;
    };
    detect({0, 0, 0}, plane);
    EXPECT_FALSE(square->isOpen());
    pass(0.15);
    EXPECT_FLOAT_EQ(barLength(), 0.2f);   // the bars follow in the second half
    EXPECT_GT(highestFill(), 0.15f);
    EXPECT_FLOAT_EQ(barLength(), 0.5f);
    EXPECT_NEAR(positioning().scale(), 0.1649f, 1e-5f);
    EXPECT_FALSE(square->isAnimating());

    // A hit without an anchor opens the square again, so that it can close a second time.
    detect({0, 0, 0});
    pass(1);
    EXPECT_TRUE(square->isOpen());
    detect({0, 0, 0.1f}, plane);
    EXPECT_EQ(highestFill(), 0);
    EXPECT_FALSE(square->isOpen());
}

TEST_F(FocusSquareTest, LiesOnTheMeanOfTheLastTenHitsAndGrowsWithTheDistance) {
    detect({5, 0, 0});
    EXPECT_TRUE(square->position().isApprox(Vector3f(5, 0, 0)));
    // These ten push out the first hit at 5: the mean of 1 to 10 is 5.5, whereas all eleven would
    // give about 5.45.
    for (int i = 1; i <= 10; ++i) detect({float(i), 0, 0});
    EXPECT_NEAR(square->position().x(), 5.5f, 1e-5f);
    for (int i = 0; i < 10; ++i) detect({1, 0, 0}, {}, 0.5f, 2);
    EXPECT_NEAR(square->scale(), 1.325f, 1e-4f);
    detect({1, 0, 0}, {}, 0.5f, 0.35f);
    // At 0.35 m, half of the usual 0.7 m, the square is half as large.
    EXPECT_NEAR(square->scale(), 0.5f, 1e-4f);
}

TEST_F(FocusSquareTest, HidesAndShowsWhileItIsAskedAllTheTime) {
    // A request that began the fade anew each time would never get to 0.
    for (int i = 0; i < 40; ++i) square->fadeOut(), pass(0.025);
    EXPECT_EQ(square->opacity(), 0);
    for (int i = 0; i < 10; ++i) square->fadeIn(), pass(0.025);
    EXPECT_GT(square->opacity(), 0.2f);
    for (int i = 0; i < 40; ++i) square->fadeOut(), pass(0.025);   // before it was there
    EXPECT_EQ(square->opacity(), 0);
}
