#include "app/shell/LiveView.h"

#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"
#include "tests/app/Screens.h"

#include <QtTest>

namespace {
struct Quiet final : capture::CaptureView {
    void showAlert(const std::string&, const std::string&, const std::vector<capture::AlertAction>&) override {}
    void scanSaved(const std::shared_ptr<Scan>&) override {}
};

/// Nothing but a live picture of the table.
class Picture final : public LiveScreen {
public:
    Quiet quiet;
    capture::CaptureController controller{std::make_unique<ar::Session>(ar::noSource()), quiet};
    capture::LiveSession session{controller};
    void setViewer(Viewer viewer) override { controller.renderer.setViewer(std::move(viewer)); }
    void setViewport(ImageSize size) override { controller.renderer.viewport = size; }
    ar::FramePtr currentFrame() const override { return controller.session->currentFrame(); }
    ar::Steering& steering() override { return session.steering(); }
    QString view() const override { return {}; }
};

class LiveViewTest : public Screens {
protected:
    Picture screen;
    std::unique_ptr<LiveView> view;

    void SetUp() override {
        Screens::SetUp();
        screen.session.use({.scene = "table"});
        view = std::make_unique<LiveView>(window().quick()->contentItem());
        view->setSize({1180, 820});
        view->setScreen(&screen);
        view->forceActiveFocus();
        waitFor([&] { return view->hasPicture(); });
    }
    void TearDown() override {
        view.reset();
        Screens::TearDown();
    }
    Eigen::Vector3f place() const { return screen.controller.session->currentFrame()->worldFromCamera.block<3, 1>(0, 3); }
    void frames(int count) const {
        const double until = screen.controller.session->currentFrame()->time + count / 30.0;
        waitFor([&] { return screen.controller.session->currentFrame()->time >= until; });
    }
};
}

TEST_F(LiveViewTest, KeysWalkUntilTheyAreLetGoOrTheWindowIsLeft) {
    ar::Steering& steering = screen.session.steering();
    QTest::keyPress(window().quick(), Qt::Key_E);
    EXPECT_TRUE(steering.isTouched());
    const auto before = place();
    frames(15);
    EXPECT_GT((place() - before).norm(), 0.1f);
    view->setFocus(false);   // no release comes
    frames(30);
    const auto stands = place();
    frames(15);
    EXPECT_LT((place() - stands).norm(), 0.005f);
}

TEST_F(LiveViewTest, ThePictureKeepsItsShapeAndFollowsTheFinger) {
    EXPECT_NEAR(view->picture().width() / view->picture().height(), 4 / 3., 0.01);
    EXPECT_LE(view->picture().width(), 1181);
    view->setFull(true);
    EXPECT_NEAR(view->picture().width(), 1180, 1);
    EXPECT_NEAR(view->picture().height(), 885, 1);
    drag({500, 400}, {700, 400});
    frames(15);
    const auto& pose = screen.controller.session->currentFrame()->worldFromCamera;
    EXPECT_NEAR(pose(1, 0), 0, 0.05);   // stays upright
}

TEST_F(LiveViewTest, AWiderSensorIsSeenWhole) {
    const TemporaryFolder folder;
    SampleScan wide = SampleScan::small();
    wide.sensor.width = 640;
    ASSERT_TRUE(wide.write(folder.path() / "wide"));
    screen.session.use({.scene = {}, .replay = folder.path() / "wide"});
    waitFor([&] { return screen.session.hasEnded(); });
    EXPECT_NEAR(view->picture().width() / view->picture().height(), 640 / 360., 0.01);
    const ImageSize drawn = screen.controller.renderer.viewport;
    EXPECT_NEAR(double(drawn.width) / drawn.height, 640 / 360., 0.01);
}
