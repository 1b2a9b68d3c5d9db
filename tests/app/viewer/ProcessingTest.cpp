#include "tests/app/viewer/OpenedScan.h"

#include "app/storage/EditedModel.h"
#include "core/base/OutputFile.h"

#include <QtTest>

class ProcessingTest : public OpenedScan {
protected:
    static void waitForRun() {
        waitFor([] { return !Shell::get().hud(); });
        settle();
    }
};

TEST_F(ProcessingTest, SheetRunsThePresetAndTheCameraStays) {
    click("action-Process");
    EXPECT_FALSE(has("segment-Medium"));  // the scan has no depth images
    EXPECT_TRUE(text("description").endsWith("HD Texturing"));
    EXPECT_FALSE(has("sliders"));
    click("segment-Custom");
    EXPECT_TRUE(has("sliders"));
    EXPECT_FALSE(has("voxel"));
    click("segment-Fast");
    const Eigen::Matrix4f camera = viewer->sceneView.pointOfView->transform();
    click("start");
    waitForRun();
    EXPECT_FALSE(has("start"));
    EXPECT_TRUE(scan->hasTexturedModel());
    EXPECT_TRUE(has("segment-Textured"));
    EXPECT_EQ(viewer->sceneView.pointOfView->transform(), camera);
}

TEST_F(ProcessingTest, TheResultTellsWhatWasLeftOut) {
    ASSERT_TRUE(writeFile(scan->url / "frame_00003.json", "damaged"));
    QStringList told;
    const QMetaObject::Connection listening = QObject::connect(&Shell::get(), &Shell::bannerChanged, [&] { told << Shell::get().banner(); });
    click("action-Process");
    click("segment-Fast");
    click("start");
    waitForRun();
    QObject::disconnect(listening);
    EXPECT_TRUE(told.contains("1 of 6 frames left out")) << told.join("; ").toStdString();
}

TEST_F(ProcessingTest, EditsAndTexturesAreLostOnlyWithConsent) {
    click("more");
    click("tool-Smooth");
    waitForRun();
    EXPECT_TRUE(std::filesystem::exists(scan->url / "export_refined.obj"));

    const std::string smooth = *readFile(scan->url / "export_refined.obj");
    click("action-Process");
    click("segment-Fast");
    click("start");
    waitForRun();
    ASSERT_TRUE(scan->hasTexturedModel());
    EXPECT_EQ(*readFile(scan->url / "export_refined.obj"), smooth);

    scan->scanInfo->editStatusTexturedModel = ScanInfo::EditStatus::Edited;
    click("action-Process");
    click("segment-Fast");
    click("start");
    EXPECT_EQ(text("alert-title"), "Process Again?");
    click("alert-No");
    EXPECT_TRUE(has("start"));  // the sheet stays
    click("later");

    viewer->performMeshAction("Simplify");
    settle();
    click("alert-Medium: 50% reduction");
    EXPECT_EQ(text("alert-title"), "Existing texture");
    const int64_t faces = scan->scanInfo->numFaces;
    click("alert-OK");
    waitForRun();
    EXPECT_FALSE(scan->hasTexturedModel());
    EXPECT_LT(scan->scanInfo->numFaces, 0.6 * double(faces));
}

TEST_F(ProcessingTest, AnEditOfAnotherProgramIsAskedForToo) {
    click("action-Process");
    click("segment-Fast");
    click("start");
    waitForRun();
    const auto other = Scan::init(scan->url);
    ASSERT_TRUE(EditedModel::open(*other)->cropped([](SimpleMesh& mesh) { mesh.deleteVertsBelowAxisPlane(1, 1, true); }).save(*other));
    const std::string edited = *readFile(scan->url / "textured_output.obj");
    for (const auto& [action, choice] : std::map<QString, QString>{{"Process", "start"}, {"Texture", "alert-Preview Mode"}}) {
        viewer->performMeshAction(action);
        settle();
        if (has("segment-Fast")) click("segment-Fast");
        click(choice);
        waitForRun();
        EXPECT_EQ(text("alert-title"), "Process Again?");
        press(Qt::Key_Return);   // means neither
        ASSERT_TRUE(Shell::get().dialog());
        press(Qt::Key_Escape);
        EXPECT_FALSE(Shell::get().hud());
        EXPECT_EQ(*readFile(scan->url / "textured_output.obj"), edited);
    }
    viewer->performMeshAction("Texture");
    settle();
    click("alert-Preview Mode");
    waitForRun();
    click("alert-Yes");
    waitForRun();
    EXPECT_NE(*readFile(scan->url / "textured_output.obj"), edited);
}

TEST_F(ProcessingTest, AFailureIsToldAndTheModelStays) {
    const auto photographs = scan->frameImageURLs();
    for (const auto& file : photographs) ASSERT_TRUE(writeFile(file, "damaged"));
    click("action-Process");
    click("start");
    waitForRun();
    EXPECT_EQ(text("alert-title"), "Alert");
    EXPECT_FALSE(scan->hasTexturedModel());
    EXPECT_FALSE(std::filesystem::exists(scan->url / "export_refined.obj"));
    EXPECT_TRUE(viewer->hasMesh());
}

TEST_F(ProcessingTest, AnEditIsTakenBackFromTheMenu) {
    const int64_t faces = scan->scanInfo->numFaces;
    viewer->performMeshAction("Simplify");
    settle();
    click("alert-Medium: 50% reduction");
    waitForRun();
    const QString simplified = text("scan-info");
    viewer->performMeshAction("Notes");
    settle();
    click("back");
    EXPECT_EQ(text("scan-info"), simplified);
    viewer->performMeshAction("Revert Mesh");
    settle();
    click("alert-Revert Mesh");
    EXPECT_NE(text("scan-info"), simplified);
    EXPECT_FALSE(std::filesystem::exists(scan->url / "export_refined.obj"));
    EXPECT_EQ(scan->scanInfo->numFaces, faces);
}

TEST_F(ProcessingTest, ImpatientClicksOpenOneSheet) {
    for (int i = 0; i < 3; ++i) viewer->performMeshAction("Process");
    EXPECT_EQ(Shell::get().layers().size(), 2);
    EXPECT_FALSE(Shell::get().top()->property("ready").toBool());   // it counts behind the open sheet
    settle();
    EXPECT_TRUE(item("start")->isEnabled());
}
