#include "tests/app/viewer/OpenedScan.h"

#include "app/recording/SampleScan.h"
#include "app/refine/OptimizePoses.h"
#include "app/refine/PhotoPoses.h"
#include "platform/preferences/Folders.h"

#include <QtTest>

class PosesTest : public OpenedScan {
protected:
    static void waitForRun() {
        waitFor([] { return !Shell::get().hud(); });
        settle();
    }
};

TEST_F(PosesTest, TheTextureGoesOnceTheNewPosesAreThere) {
    for (const MeshActionDefinition& action : meshActions())   // the scan has no depth
        if (action.displayName.startsWith("Optimize Poses")) { EXPECT_FALSE(viewer->offers(action)) << action.displayName.toStdString(); }
    viewer->performMeshAction("Poses from Photos");   // which show nothing
    waitForRun();
    EXPECT_EQ(text("alert-title"), "Alert");
    click("alert-OK");
    EXPECT_FALSE(hasPhotoPoses(*scan));

    SampleScan drifted = SampleScan::small();
    drifted.photographEvery = 1, drifted.drift = 0.03f, drifted.driftAngle = 3;
    ASSERT_TRUE(drifted.write(documentsFolder() / "Table"));
    const std::shared_ptr<Scan> table = Scan::init(documentsFolder() / "Table");
    ASSERT_TRUE(ScanProcessing::preset(ProcessScanPresetType::FastQuality, ScanSize::of(*table))->run(*table));
    viewer = new MeshViewController(table);
    Shell::get().push(viewer);
    settle();
    viewer->performMeshAction("Optimize Poses");
    EXPECT_EQ(text("alert-title"), "Existing texture");
    EXPECT_TRUE(table->hasTexturedModel());
    click("alert-OK");
    waitForRun();
    EXPECT_EQ(text("alert-title"), "Poses Optimized");
    EXPECT_TRUE(text("alert-message").contains("refine the scan again before you texture it"));
    click("alert-OK");
    EXPECT_FALSE(table->hasTexturedModel());
    EXPECT_TRUE(viewer->hasMesh());
    EXPECT_TRUE(hasOptimizedPoses(*table));
    viewer->performMeshAction("Remove Optimized Poses");
    settle();
    EXPECT_FALSE(hasOptimizedPoses(*table));
    EXPECT_TRUE(text("banner-text").contains("refine the scan again before you texture it"));
}
