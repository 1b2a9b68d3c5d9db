#include "tests/app/viewer/OpenedScan.h"

#include "app/recording/SampleScan.h"
#include "platform/preferences/Folders.h"

#include <QtTest>

#include <algorithm>

class LineRunsTest : public OpenedScan {
protected:
    void run(const QString& action) {
        viewer->performMeshAction(action);
        waitFor([] { return !Shell::get().hud(); });
        settle();
    }
};

TEST_F(LineRunsTest, EachRunReplacesTheLinesOfTheOneBefore) {
    SampleScan sample = SampleScan::small();
    sample.frames = 4, sample.photographEvery = 1;
    ASSERT_TRUE(sample.write(documentsFolder() / "Table"));
    viewer = new MeshViewController(Scan::init(documentsFolder() / "Table"));
    Shell::get().push(viewer);
    settle();
    run("Line Detection");
    ASSERT_TRUE(viewer->overlay("lines"));
    const view3d::NodePtr all = viewer->overlay("lines");
    ASSERT_FALSE(all->children().empty());
    const float opacity = all->children()[0]->opacity();   // the line's score
    EXPECT_TRUE(opacity >= 0.5f && opacity <= 1);
    run("Line Detection, Merged");
    EXPECT_LT(viewer->overlay("lines")->children().size(), all->children().size());
    EXPECT_FALSE(all->parent());
    EXPECT_TRUE(viewer->overlay("lines")->parent());
}
