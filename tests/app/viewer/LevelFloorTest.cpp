#include "tests/app/viewer/OpenedScan.h"

#include "app/viewer/LevelFloorTool.h"
#include "core/base/OutputFile.h"

#include <QtTest>

#include <cmath>

using Eigen::Vector3f;

/// The scan of a room that was saved 7 degrees askew.
class LevelFloorTest : public OpenedScan {
protected:
    void SetUp() override {
        OpenedScan::SetUp();
        const Eigen::Affine3f tipped = Eigen::Translation3f(0, -0.4f, 0) * Eigen::AngleAxisf(7 * float(M_PI) / 180, Vector3f::UnitX());
        ASSERT_TRUE(scan->applyTransform(tipped.matrix()));
        Shell::get().replace(viewer = new MeshViewController(scan));
        settle();
        camera = viewer->sceneView.pointOfView->worldTransform();
        click("more");
        click("tool-Level Floor");
        ASSERT_TRUE(tool());
    }
    Eigen::Matrix4f camera;   ///< before
    LevelFloorTool* tool() const { return qobject_cast<LevelFloorTool*>(viewer->tool()); }
    /// How far the saved floor leans, in degrees.
    double lean() const { return FloorLevel::find(*Scan::init(scan->url))->turn.angularDistance(Eigen::Quaternionf::Identity()) * 180 / M_PI; }
};

TEST_F(LevelFloorTest, SavesTheScanAsItStandsOnTheGrid) {
    EXPECT_FALSE(has("more"));
    EXPECT_FALSE(has("tilt"));
    const auto firstVertex = [this] { return Vector3f(viewer->modelNode()->geometry()->data().positions.data()); };
    const auto drawn = std::make_shared<view3d::Node>();
    drawn->addChild(std::make_shared<view3d::Node>());
    drawn->children()[0]->setPosition(firstVertex());
    viewer->showOverlay("mark", {.node = drawn});

    // From the front the wheel tilts by a twentieth of a degree a step, and a drag as far as the finger goes around.
    const Eigen::Matrix4f seen = viewer->sceneView.pointOfView->worldTransform();
    click("segment-Front");
    EXPECT_TRUE(viewer->sceneView.pointOfView->camera()->orthographic);
    for (int i = 0; i < 4; ++i) press(Qt::Key_Right);
    EXPECT_EQ(text("tilt-angle"), "0.2°");
    const auto line = viewer->marks().back();
    const QPoint middle(590, int(line.from.y()));
    drag(middle + QPoint(300, 0), middle + QPoint(300, 50));
    EXPECT_NEAR(text("tilt-angle").chopped(1).toDouble(), 0.2 + std::atan(50 / 300.) * 180 / M_PI, 0.3);
    click("tool-Auto");
    EXPECT_EQ(text("tilt-angle"), "0.0°");
    press(Qt::Key_Left);

    click("tool-Save");
    while (Shell::get().hud()) QTest::qWait(10);
    settle();
    EXPECT_TRUE(has("more"));
    EXPECT_FALSE(viewer->sceneView.pointOfView->camera()->orthographic);
    EXPECT_TRUE(viewer->sceneView.pointOfView->worldTransform().isApprox(seen, 0.05f)) << "the view from before the tool is back";
    EXPECT_NEAR(lean(), 0.05, 0.02);
    EXPECT_TRUE(drawn->children()[0]->worldPosition().isApprox(firstVertex(), 1e-3f)) << "what is drawn over the model came along";
    EXPECT_GT(Scan::init(scan->url)->scanInfo->userOBB->heightAxis().first.y(), 0.9999f);
    EXPECT_NEAR(viewer->modelNode()->worldBounds().low.y(), 0, 0.01f);
}

TEST_F(LevelFloorTest, EscapeLeavesEveryFileAsItWas) {
    const std::string record = *readFile(scan->url / "info.json"), mesh = *readFile(scan->url / "export.obj");
    const float lifted = viewer->sceneView.pointOfView->worldPosition().y() - camera(1, 3);
    EXPECT_NEAR(lifted, 0.4f, 0.05f) << "the camera goes with the sunken floor, so that the scan stays in view";
    click("segment-Side");
    drag({800, 400}, {800, 500});
    press(Qt::Key_Escape);
    EXPECT_TRUE(has("more"));
    EXPECT_EQ(viewer->modelNode()->transform(), Eigen::Matrix4f::Identity());
    EXPECT_TRUE(viewer->sceneView.pointOfView->worldTransform().isApprox(camera, 1e-4f));
    EXPECT_EQ(*readFile(scan->url / "info.json"), record);
    EXPECT_EQ(*readFile(scan->url / "export.obj"), mesh);
}
