#include "tests/app/viewer/OpenedScan.h"
#include "tests/support/StandIn.h"

#include "platform/preferences/Preferences.h"

#include <QtTest>

namespace {
class FloorPlanRunTest : public OpenedScan {
protected:
    void SetUp() override {
        OpenedScan::SetUp();
        choose(server.address + "/floor-plans");
    }
    void TearDown() override {
        // The override would outlive this test and point at a server that is gone with the
        // fixture.
        choose("");
        OpenedScan::TearDown();
    }
    static void choose(const std::string& address) { Preferences::standard().overrideForThisRun("floorPlanAddress", address); }
    void start() {
        click("more");
        click("tool-Auto Floor Plan");
    }
    void finish() {
        waitFor([] { return !Shell::get().hud(); });
        settle();
    }
    StandIn server;
};
}

TEST_F(FloorPlanRunTest, TheWayToTheMissingAddressEndsInItsField) {
    choose("");
    start();
    click("alert-Settings");
    QQuickItem* field = item("input-Floor Plan Service");
    EXPECT_TRUE(field->hasActiveFocus());
    // The lower edge of the field in the form's coordinates: within the form's height, it has been
    // scrolled into view.
    const double bottom = field->mapToItem(item("form"), {0, field->height()}).y();
    EXPECT_TRUE(bottom > 0 && bottom < item("form")->height()) << bottom;
}

TEST_F(FloorPlanRunTest, DrawsTheWallsUntilTheyAreHidden) {
    start();
    finish();
    // The pointer is kept, so the node can still be asked for its parent after the viewer has
    // dropped it.
    const view3d::NodePtr first = viewer->overlay("floor plan");
    ASSERT_TRUE(first) << (has("alert-message") ? text("alert-message").toStdString() : "");
    EXPECT_EQ(first->children().size(), 8u) << "four walls and four corners";
    EXPECT_LT(viewer->modelNode()->opacity(), 0.5f);

    server.rules({{"POST /floor-plans/upload", {{"status", 500}}}});
    start();
    EXPECT_FALSE(first->parent()) << "the drawing of the last run goes before the next";
    finish();
    EXPECT_EQ(text("alert-message"), "Upload failed");
    click("alert-OK");
    EXPECT_EQ(viewer->modelNode()->opacity(), 1);

    // Takes back the failing rule, so the next upload succeeds again.
    server.rules(nlohmann::json::object());
    start();
    finish();
    const float paleness = viewer->modelNode()->opacity();
    viewer->performMeshAction("Find Right Foot");
    Shell::get().hud()->cancel();
    finish();
    EXPECT_EQ(viewer->modelNode()->opacity(), paleness) << "another run's end leaves the walls to be seen";
    click("more");
    click("tool-Hide Floor Plan");
    EXPECT_FALSE(viewer->overlay("floor plan"));
    EXPECT_EQ(viewer->modelNode()->opacity(), 1);
}

TEST_F(FloorPlanRunTest, EndsWhenCancelledAndSendsNothingWithoutAnAddress) {
    server.rules({{"POST /floor-plans/upload", {{"silent", true}}}});
    start();
    // The server writes a file for the request, so the upload is known to have arrived before it
    // is cancelled.
    waitFor([this] { return std::filesystem::exists(server.folder() / "0001.json"); });
    EXPECT_EQ(Shell::get().hud()->title, "Uploading");
    Shell::get().hud()->cancel();
    finish();
    // Cancelling is the user's own doing and is not reported as an error.
    EXPECT_FALSE(has("alert-message"));
    EXPECT_EQ(server.requests().size(), 1u);

    choose("");
    start();
    settle();
    EXPECT_TRUE(text("alert-message").startsWith("Enter the address"));
    EXPECT_FALSE(Shell::get().hud());
    // Still the one request from before: without an address the run ends before anything is sent.
    EXPECT_EQ(server.requests().size(), 1u);
}
