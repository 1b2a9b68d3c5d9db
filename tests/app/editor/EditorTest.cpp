#include "tests/app/CloseCatcher.h"
#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"

#include "app/editor/BoxCropTool.h"
#include "app/editor/CropTools.h"
#include "app/editor/ObjEditorViewController.h"
#include "app/library/ScansViewController.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"

#include <QtTest>

using Eigen::Vector3f;

/// The editor with a textured room of 4 x 2.5 x 4 m.
class EditorTest : public Screens {
protected:
    void SetUp() override {
        Screens::SetUp();
        clearDocuments();
        scan = saveRoomScan("Room");
        addTexturedModel(*scan);
        before = *readFile(scan->url / "textured_output.obj");
        Shell::get().push(new ScansViewController);
        editor = new ObjEditorViewController(scan);
        Shell::get().push(editor);
        settle();
    }
    void open(const char* tool) {
        click("tools");
        click(QString("tool-") + tool);
    }
    size_t faces() const { return editor->editedModel().mesh->numFaces(); }
    /// Answers the question, and waits until it is done.
    void save() {
        click("save");
        click("alert-Save Model");
        waitFor([] { return !Shell::get().hud(); });
        settle();
    }
    std::string saved() const { return *readFile(scan->url / "textured_output.obj"); }
    bool isOpen() const { return Shell::get().top() == editor; }

    std::shared_ptr<Scan> scan;
    ObjEditorViewController* editor = nullptr;
    std::string before;
};

TEST_F(EditorTest, CancelAndDiscardLeaveTheFileAsItIs) {
    const size_t all = faces();
    open("Crop With Plane");
    EXPECT_FALSE(has("back"));   // the tool's buttons are the only way on
    EXPECT_NEAR(dynamic_cast<PlaneCropTool*>(editor->tool())->position().y(), 0, 0.01);
    for (int i = 0; i < 20; ++i) press(Qt::Key_Right);
    click("tool-Crop");
    EXPECT_NE(faces(), all);
    click("tool-Reset");
    EXPECT_EQ(faces(), all);
    click("tool-Crop");
    press(Qt::Key_Escape);
    EXPECT_EQ(faces(), all);
    ASSERT_FALSE(editor->tool());
    click("back");   // nothing is different, so nothing is asked
    EXPECT_FALSE(isOpen());
    EXPECT_EQ(saved(), before);

    Shell::get().push(editor = new ObjEditorViewController(scan));
    settle();
    open("Crop With Sphere");
    click("tool-Crop");
    click("tool-Done");
    EXPECT_NE(faces(), all);
    EXPECT_FALSE(Shell::get().mayQuit());
    EXPECT_EQ(text("alert-title"), "Save Changes?");
    press(Qt::Key_Escape);   // goes on
    EXPECT_TRUE(isOpen());
    click("back");
    click("alert-Cancel");
    EXPECT_TRUE(isOpen());
    click("back");
    click("alert-Discard Changes");
    EXPECT_FALSE(isOpen());
    EXPECT_EQ(saved(), before);
    EXPECT_TRUE(window().quick()->isVisible());
}

TEST_F(EditorTest, EnterKeepsWhatWasChanged) {
    open("Crop With Sphere");
    click("tool-Crop");
    click("tool-Done");
    click("back");
    press(Qt::Key_Return);
    waitFor([&] { return !isOpen() && !Shell::get().hud(); });
    settle();
    EXPECT_NE(saved(), before);
}

TEST_F(EditorTest, TheWindowClosesOnceTheModelIsSaved) {
    open("Crop With Sphere");
    click("tool-Crop");
    EXPECT_FALSE(Shell::get().mayQuit());
    CloseCatcher closing(window().quick());
    click("alert-Save Model");
    waitFor([&] { return closing.closes(); });
    EXPECT_NE(saved(), before);
}

TEST_F(EditorTest, TheScaleGoesOnPastAStepThatEndsAtNothing) {
    open("Transform Mesh");
    click("segment-Scale");
    for (int i = 0; i < 120; ++i) press(Qt::Key_Left);
    click("tool-Done");
    save();
    EXPECT_NEAR(Scan::init(scan->url)->scanInfo->editedFromCaptured()(0, 0), -0.2f, 1e-4);
}

TEST_F(EditorTest, WhatIsSavedTellsHowItWasMoved) {
    open("Transform Mesh");
    click("segment-Scale");
    for (int i = 0; i < 100; ++i) press(Qt::Key_Left);   // it doesn't vanish
    click("segment-Translate");
    for (int i = 0; i < 20; ++i) press(Qt::Key_Right);
    click("tool-Done");
    save();
    EXPECT_TRUE(isOpen());
    EXPECT_FALSE(editor->modelPossiblyModified());

    const auto reopened = Scan::init(scan->url);
    ASSERT_TRUE(reopened->scanInfo->editTransform);
    EXPECT_EQ(reopened->scanInfo->editStatusTexturedModel, ScanInfo::EditStatus::Edited);
    const Eigen::Matrix4f moved = *reopened->scanInfo->editTransform;
    EXPECT_NEAR(moved(0, 0), 0.01f, 1e-5);
    EXPECT_NEAR(moved(1, 3), 0.1f, 1e-5);
    const EditedModel back = EditedModel::open(*reopened)->moved(moved.inverse());
    SimpleMesh captured;
    ASSERT_EQ(captured.loadObj(scan->url / "export.obj"), 0);
    for (size_t i = 0; i < captured.mesh.positions.size(); ++i)
        ASSERT_NEAR(back.mesh->mesh.positions[i], captured.mesh.positions[i], 0.001f);

    // Another program has made the model anew since.
    ASSERT_TRUE(writeFile(scan->url / "textured_output.obj", before));
    open("Align to Ground");
    save();
    EXPECT_TRUE(text("alert-message").contains("made anew"));
    click("alert-Cancel");
    EXPECT_EQ(saved(), before);
}

TEST_F(EditorTest, TheBoxFollowsButtonsWheelAndTaps) {
    open("Crop With Box");
    EXPECT_FALSE(has("cameras"));
    auto* tool = dynamic_cast<BoxCropTool*>(editor->tool());
    ASSERT_TRUE(tool);
    const float height = tool->obb()->heightAxis().second, width = tool->obb()->widthAxis().second;
    press(Qt::Key_Right);   // the top is chosen at first
    EXPECT_NEAR(tool->obb()->heightAxis().second, height + 0.008f, 1e-4);
    click("face-Right");
    EXPECT_EQ(tool->resizableOBBNode()->selectedFace(), 1);
    press(Qt::Key_Left);
    EXPECT_NEAR(tool->obb()->widthAxis().second, width - 0.008f, 1e-4);
    click("face-Rotate");
    EXPECT_EQ(tool->resizableOBBNode()->selectedFace(), -1);
    for (int i = 0; i < 30; ++i) press(Qt::Key_Right);
    const size_t all = faces();
    click("tool-Crop");
    click("tool-Done");
    EXPECT_NE(faces(), all);   // the turned box cuts the room's corners off
    EXPECT_TRUE(has("cameras"));
}

TEST_F(EditorTest, AnUnreadableModelCantBeEditedAway) {
    ASSERT_TRUE(writeFile(scan->url / "textured_output.obj", "v 0 0 0\nf 1 2 3\n"));
    Shell::get().replace(editor = new ObjEditorViewController(scan));
    settle();
    EXPECT_TRUE(text("alert-message").contains("can't be read"));
    press(Qt::Key_Escape);
    EXPECT_FALSE(item("save")->isEnabled());
    EXPECT_FALSE(item("tools")->isEnabled());
    click("back");
    EXPECT_FALSE(isOpen());
}
