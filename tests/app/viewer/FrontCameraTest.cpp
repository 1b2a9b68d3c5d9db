#include "app/recording/SampleScan.h"
#include "app/viewer/MVICPArgsView.h"
#include "app/viewer/MeshActions.h"
#include "app/viewer/MeshViewController.h"
#include "platform/preferences/Folders.h"
#include "platform/scene/DefaultCameraController.h"
#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"

#include <QtTest>

namespace {
class FrontCameraTest : public Screens {
protected:
    void SetUp() override {
        Screens::SetUp();
        clearDocuments();
        SampleScan sample = SampleScan::frontCamera();
        sample.light = ar::SimulatedScene::Light::Plain;
        sample.frames = 70;
        sample.sensor.width = 960, sample.sensor.height = 720, sample.sensor.depthWidth = 320, sample.sensor.depthHeight = 240;
        ASSERT_TRUE(sample.write(documentsFolder() / "Table"));
        scan = Scan::init(documentsFolder() / "Table");
        viewer = new MeshViewController(scan);
        Shell::get().push(viewer);
        settle();
    }
    void process() {
        viewer->performMeshAction("Process");
        settle();
        click("process");
    }
    size_t clouds() const {
        const auto& nodes = viewer->sceneView.scene->root->children();
        return size_t(std::count_if(nodes.begin(), nodes.end(), [](auto& node) { return node->name() == "frame" && !node->isHidden(); }));
    }
    std::shared_ptr<Scan> scan;
    MeshViewController* viewer = nullptr;
};
}

TEST_F(FrontCameraTest, BecomesAModelBeforeTheUsersEyes) {
    EXPECT_FALSE(Shell::get().dialog());   // no model yet is no fault
    process();
    ASSERT_TRUE(Shell::get().hud());
    waitFor([&] { return clouds() > 10 || !Shell::get().hud(); });
    ASSERT_TRUE(Shell::get().hud());
    EXPECT_FALSE(has("action-Process"));   // nothing lies over the clouds
    const Eigen::Matrix4f camera = viewer->sceneView.pointOfView->transform();
    waitFor([] { return !Shell::get().hud(); });
    settle();
    EXPECT_FALSE(Shell::get().dialog()) << text("alert-message").toStdString();
    EXPECT_EQ(clouds(), 0u);
    EXPECT_TRUE(has("action-Process"));
    EXPECT_TRUE(viewer->hasMesh());
    EXPECT_TRUE(viewer->currentScan()->hasTexturedModel());
    for (const MeshActionDefinition& action : meshActions())   // it has but the poses that its processing found
        if (action.displayName.contains("Poses")) { EXPECT_FALSE(action.offered(*viewer)) << action.displayName.toStdString(); }
    EXPECT_EQ(viewer->sceneView.pointOfView->transform(), camera);

    // Once it has been put elsewhere, a run leaves the model there, and in sight.
    const Eigen::Vector3f place(5, 0, 0);
    ASSERT_TRUE(viewer->currentScan()->applyTransform(Eigen::Isometry3f(Eigen::Translation3f(place)).matrix()));
    viewer->reload();
    settle();
    process();
    waitFor([] { return !Shell::get().hud(); });
    settle();
    EXPECT_FALSE(Shell::get().dialog()) << text("alert-message").toStdString();
    EXPECT_LT((viewer->sceneView.cameraController()->focalPoint() - place).norm(), 0.5f);
}

TEST_F(FrontCameraTest, AFailedRunIsToldAndChangesNothing) {
    for (const auto& entry : std::filesystem::directory_iterator(scan->url))
        if (entry.path().filename().string().starts_with("calib_")) std::filesystem::remove(entry);
    const auto before = std::distance(std::filesystem::directory_iterator(scan->url), {});
    process();
    waitFor([] { return !Shell::get().hud(); });
    settle();
    EXPECT_EQ(text("alert-message"), "This is not a scan of the front camera: it has no calibrations");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(scan->url), {}), before);
    EXPECT_EQ(clouds(), 0u);
}
