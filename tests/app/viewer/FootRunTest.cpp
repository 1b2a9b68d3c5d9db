#include "app/recording/SampleScan.h"
#include "app/viewer/MeshViewController.h"
#include "platform/preferences/Folders.h"
#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"

#include <QtTest>

#include <regex>

namespace {
class FootRunTest : public Screens {
protected:
    void open(const std::string& scene) {
        clearDocuments();
        SampleScan sample = SampleScan::small(scene);
        sample.photographEvery = 1;
        ASSERT_TRUE(sample.write(documentsFolder() / scene));
        scan = Scan::init(documentsFolder() / scene);
        Shell::get().push(viewer = new MeshViewController(scan));
        settle();
    }
    void find() {
        click("more");
        click("tool-Find Right Foot");
        waitFor([] { return !Shell::get().hud(); });
        settle();
    }
    std::shared_ptr<Scan> scan;
    MeshViewController* viewer = nullptr;
};
}

TEST_F(FootRunTest, ShowsTheFootAndMeasuresIt) {
    open("foot");
    find();
    const view3d::NodePtr first = viewer->overlay("foot");
    ASSERT_TRUE(first);
    EXPECT_EQ(viewer->modelNode()->opacity(), 0.5f);
    ASSERT_EQ(viewer->measures().size(), 1u);
    EXPECT_NEAR(viewer->measures()[0].length(), 0.2645f, 0.005f);

    find();
    EXPECT_FALSE(first->parent()) << "the second run replaces the first one's foot";
    EXPECT_TRUE(viewer->overlay("foot")->parent());
    EXPECT_EQ(viewer->measures().size(), 1u);
    EXPECT_TRUE(std::regex_match(viewer->measures()[0].lengthText(), std::regex("2[67]\\.\\d cm"))) << viewer->measures()[0].lengthText();

    viewer->performMeshAction("Hide Foot");
    EXPECT_FALSE(viewer->overlay("foot"));
    EXPECT_TRUE(viewer->measures().empty());
    EXPECT_EQ(viewer->modelNode()->opacity(), 1);
}

TEST_F(FootRunTest, ARoomWithoutAFootIsToldAndShownAsBefore) {
    open("room");
    find();
    EXPECT_EQ(text("alert-message"), "No right foot found");
    EXPECT_EQ(viewer->modelNode()->opacity(), 1);
    EXPECT_FALSE(viewer->overlay("foot"));
    EXPECT_TRUE(viewer->measures().empty());
}
