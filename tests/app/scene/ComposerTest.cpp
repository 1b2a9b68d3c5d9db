/*
 * Operates the scene composer through its window, with real clicks and keys, on a project of three
 * room scans. The set-up stacks a list, the project's page and the composer in the shell, and
 * tests that go back rely on that stack. Moves live in the composer until they are saved, so the
 * checks compare two things: the nodes on show, and the records read again from disk. Saving and
 * writing positions go on in the background, which is why tests wait for a condition before they
 * look.
 */
#include "tests/app/CloseCatcher.h"
#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"

#include "app/library/ProjectDetailScreen.h"
#include "app/scene/SceneViewController.h"
#include "app/shell/Form.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "platform/scene/CameraControls.h"
#include "platform/scene/DefaultCameraController.h"

#include <QtTest>

#include <numbers>

namespace fs = std::filesystem;
using Eigen::Matrix4f;
using Eigen::Vector3f;

/// Three scans of a room in a project, side by side.
class ComposerTest : public Screens {
protected:
    void SetUp() override {
        Screens::SetUp();
        clearDocuments();
        project = *Project::createNew("House");
        for (int i = 0; i < 3; ++i) {
            scans.push_back(saveRoomScan(std::string("Room ") + char('A' + i)));
            // The rooms stand 8 apart along x: A at 0, B at 8 and C at 16. Tests on moving count
            // on these values.
            scans.back()->scanInfo->userTransform = Matrix4f::Identity();
            (*scans.back()->scanInfo->userTransform)(0, 3) = float(i) * 8;
            // The composer opens the project from its folder, so positions have to be on disk
            // before it is made.
            ASSERT_TRUE(scans.back()->saveScanInfo());
            ASSERT_TRUE(project->addScan(*scans.back()));
        }
        // This form lies at the bottom of the stack, where the composer ends up when its project
        // has been deleted.
        Shell::get().push(new FormScreen("List"));
        Shell::get().push(new ProjectDetailScreen(project->url));
        open();
    }
    // Reads the project anew, so a test can call this a second time to see what was kept. The
    // pointer to the composer is replaced, and the former one must not be used after its screen
    // was left.
    void open() {
        composer = new SceneViewController(*Project::init(project->url));
        Shell::get().push(composer);
        settle();
    }
    view3d::NodePtr node(const char* title) const { return composer->sceneView.scene->root->find(std::string("model_") + title); }
    // Gives null when no item has this title.
    SceneItemPtr item(const char* title) const {
        for (const SceneItemPtr& item : composer->currentScene()->allDescendants()) if (item->displayName() == title) return item;
        return nullptr;
    }
    // Opens the scan again for each question, since the objects in scans don't notice what the
    // composer saves. A scan without a transform counts as unmoved.
    Matrix4f stored(int scan) const { return Scan::init(scans[size_t(scan)]->url)->scanInfo->userTransform.value_or(Matrix4f::Identity()); }
    /// Where a scan's middle shows.
    QPoint middle(const char* title) const {
        const Vector3f at = composer->sceneView.projectPoint(node(title)->worldBounds().center());
        return {int(at.x()), int(at.y())};
    }
    void tap(const char* title, Qt::MouseButton button = Qt::LeftButton) {
        QTest::mouseClick(window().quick(), button, {}, middle(title));
        QTest::qWait(int(1000 * 0.45));   // no second tap followed
        settle();
    }
    // The list is empty when no dialog is open, so a menu that failed to appear differs from each
    // list expected here.
    static QStringList menu() {
        QStringList titles;
        if (auto* dialog = Shell::get().dialog()) for (const ::Action& action : dialog->actions) titles << action.text;
        return titles;
    }

    std::shared_ptr<Project> project;
    std::vector<std::shared_ptr<Scan>> scans;
    SceneViewController* composer = nullptr;
};

TEST_F(ComposerTest, TapsSelectAndTheMenuFollows) {
    click("actions");
    EXPECT_EQ(menu(), QStringList({"Capture Unaligned Scan", "Capture Initial Alignment", "Save All Positions"}));
    press(Qt::Key_Escape);
    tap("Room B");
    tap("Room A");
    ASSERT_EQ(composer->composition()->scanItems().size(), 2u);
    EXPECT_EQ(composer->composition()->scanItems()[0]->displayName(), "Room B");   // first selected, first taken
    click("actions");
    EXPECT_EQ(menu(), QStringList({"Capture Unaligned Scan", "Align Selected Scans", "Capture Initial Alignment", "Save All Positions"}));
    press(Qt::Key_Escape);
    // A second tap on a selected scan takes it out of the selection, so Room A is left alone, and
    // the entries for a single scan appear.
    tap("Room B");
    click("actions");
    EXPECT_TRUE(menu().contains("Write Position into Files"));
    EXPECT_FALSE(menu().contains("Delete Cached Point Cloud"));
    press(Qt::Key_Escape);
    // The first Escape closes the menu and the second clears the selection. Neither may leave the
    // composer.
    press(Qt::Key_Escape);
    EXPECT_TRUE(composer->composition()->selection().empty());
    EXPECT_EQ(Shell::get().top(), composer);
}

TEST_F(ComposerTest, PicturesGetSmallerAsScansAreAdded) {
    auto color = [](const Scan& scan) {
        // A square of two triangles with texture coordinates is enough for a model that can show a
        // picture.
        ASSERT_TRUE(writeFile(scan.url / "textured_output.obj", "v 0 0 0\nv 1 0 0\nv 1 0 1\nv 0 0 1\nvt 0 0\nvt 1 0\nvt 1 1\nvt 0 1\nf 1/1 2/2 3/3\nf 1/1 3/3 4/4\n"));
        ASSERT_TRUE(writeFile(scan.url / "textured_output.mtl", "newmtl a\n"));
        // The picture is as wide as the test needs but only 16 high, which keeps it small to write
        // and load.
        ASSERT_TRUE(writeJpeg(scan.url / "textured_output.jpg", Pixels8(4096, 16, 3, 77)));
    };
    auto width = [this](char room) {
        const view3d::NodePtr shown = node((std::string("Room ") + room).c_str());
        // A scan that isn't shown or has no texture counts as width 0, which fails the
        // comparisons.
        return shown && shown->material().texture ? shown->material().texture->width() : 0;
    };
    for (const auto& scan : scans) color(*scan);
    // The composer from the set-up opened these scans before they had pictures, so it is closed
    // and opened afresh.
    Shell::get().pop();
    open();
    EXPECT_EQ(width('A'), 4096);
    for (char room : {'D', 'E'}) {
        const auto scan = saveRoomScan(std::string("Room ") + room);
        color(*scan);
        ASSERT_TRUE(project->addScan(*scan));
        const SceneItemPtr added = SceneItem::makeScan(project->projectInfo.scanReferences.back());
        composer->currentScene()->children.push_back(added);
        // Adding a scan to the project doesn't reach the open composer by itself. The item has to
        // be put under the scene and then announced.
        composer->composition()->changed(added);
        settle();
    }
    // Rooms A to C were loaded at 4096 while there were three scans. With five they must have been
    // reduced as well, not just the newcomers.
    for (char room : {'A', 'B', 'C', 'D', 'E'}) EXPECT_EQ(width(room), 2048) << room;
}

TEST_F(ComposerTest, MovedScansAreSavedOrAskedAbout) {
    composer->select(item("Room A"), true);
    composer->select(item("Room B"), true);
    const Vector3f by(0.5f, 0, -1);
    composer->setPosition(composer->position() + by);
    click("actions");
    click("menu-Save All Positions");
    waitFor([&] { return stored(0).col(3).head<3>().isApprox(by); });
    // Both selected scans move by the same amount, so Room B goes from 8 to 8.5 along x and to -1
    // along z, while Room C stays at 16.
    EXPECT_TRUE(stored(1).col(3).head<3>().isApprox(by + Vector3f(8, 0, 0)));
    EXPECT_FLOAT_EQ(stored(2)(0, 3), 16);
    settle();

    // A quarter turn about the middle of both, which the user then takes back.
    composer->rotateBy(Eigen::Quaternionf(Eigen::AngleAxisf(float(std::numbers::pi) / 2, Vector3f::UnitY())), composer->position());
    // Clearing the selection neither saves the turn nor forgets it, so going back still has to
    // ask.
    composer->clearSelection();
    click("back");
    EXPECT_EQ(text("alert-title"), "Save Changes?");
    click("alert-Cancel");
    EXPECT_EQ(Shell::get().top(), composer);
    click("back");
    click("alert-Discard Changes");
    EXPECT_NE(Shell::get().top(), composer);
    // The move that was saved before is still there, and the turn that was discarded never reached
    // the file.
    EXPECT_TRUE(stored(0).col(3).head<3>().isApprox(by));
}

TEST_F(ComposerTest, ABurntScanTurnsOnTheSpot) {
    composer->select(item("Room C"), true);
    // Taken before the position is written into the files, as the place that must stay the same on
    // screen while the vertices and the transform both change.
    const Vector3f middle = node("Room C")->worldBounds().center();
    click("actions");
    click("menu-Write Position into Files");
    waitFor([&] { return composer->tasks().isEmpty() && !composer->busy(); });
    EXPECT_LT((node("Room C")->worldBounds().center() - middle).norm(), 1e-3f);
    composer->select(item("Room C"), true);
    EXPECT_LT((composer->position() - middle).norm(), 1e-3f);   // its origin is elsewhere now
    composer->rotateBy(Eigen::Quaternionf(Eigen::AngleAxisf(1, Vector3f::UnitY())), composer->position());
    // The turn has to go round the middle of the scan. A point 16 from the pivot would move by 2 *
    // 16 * sin(0.5), about 15, when turned by one radian.
    EXPECT_LT((composer->position() - middle).norm(), 1e-3f);
}

TEST_F(ComposerTest, WhatMovesAfterADiscardIsAskedAboutAgain) {
    composer->select(item("Room A"), true);
    composer->setPosition({1, 0, 0});
    Shell::get().present(new ProjectDetailScreen(project->url), Layer::FullScreen);   // as the capture does
    // Asking already opens the alert, even though another screen covers the composer with the
    // unsaved move.
    EXPECT_FALSE(Shell::get().mayQuit());
    // Has to be in place before the click, because discarding lets the window close.
    CloseCatcher closing(window().quick());
    click("alert-Discard Changes");
    waitFor([&] { return closing.closes(); });
    EXPECT_TRUE(Shell::get().mayQuit());
    Shell::get().dismiss();
    // The earlier answer covered only the changes of that time, so a new move makes the composer
    // ask again.
    composer->setPosition({2, 0, 0});
    EXPECT_FALSE(composer->mayLeave());
}

TEST_F(ComposerTest, LeavesAProjectThatIsDeletedElsewhere) {
    composer->select(item("Room A"), true);
    composer->setPosition({1, 0, 0});
    composer->clearSelection();
    click("back");
    ASSERT_TRUE(project->remove());
    // Leaves time for the deletion to be noticed while the question is still open.
    QTest::qWait(400);
    EXPECT_EQ(text("alert-title"), "Save Changes?");   // whoever asked is still there for the answer
    click("alert-Cancel");
    // The project's page is of no use without its project, so the way back leads past it.
    waitFor([] { return qobject_cast<FormScreen*>(Shell::get().top()) != nullptr; });
    EXPECT_EQ(text("alert-message"), "The project \"House\" was deleted.");
}

TEST_F(ComposerTest, ViewAndOpacityAreThereAgain) {
    click("scene-editor");
    EXPECT_EQ(text("panel-title"), "Project");
    // Row 1 of the list is Room A, as the opacity checked at the end shows.
    composer->setItemOpacity(composer->items()->index(1, 0).data(Qt::UserRole).value<SceneItemRow>().id, 0.25);
    // The last button decides the view. Going through several with the orthographic camera on also
    // tests that the changes between them keep the pose valid.
    for (CameraControl control : {CameraControl::ortho, CameraControl::front, CameraControl::side}) composer->cameraButtonTapped(int(control));
    settle();
    const Matrix4f pose = composer->sceneView.pointOfView->transform();
    EXPECT_TRUE(pose.allFinite());
    click("back");   // whatever is open
    // The pose is written after the screen was left, so the file is read again until it holds it.
    // The composer may be opened only then, or it would find the older view.
    waitFor([&] { const auto now = *Project::init(project->url); return now->projectInfo.cameraPose && now->projectInfo.cameraPose->isApprox(pose, 1e-4f); });
    open();
    EXPECT_TRUE(composer->sceneView.pointOfView->transform().isApprox(pose, 1e-4f));
    EXPECT_FLOAT_EQ(node("Room A")->opacity(), 0.25f);
}

TEST_F(ComposerTest, PresetsKeepTheirDistance) {
    const auto away = [&] { return (composer->sceneView.pointOfView->position() - composer->sceneView.cameraController()->focalPoint()).norm(); };
    composer->cameraButtonTapped(int(CameraControl::ortho));
    // Measured once before the loop, so a small change of distance at each step would add up and
    // be noticed.
    const float before = away();
    // Front is pressed three times in a row, as a button for the view already shown must not move
    // the camera nearer or further either.
    for (CameraControl control : {CameraControl::top, CameraControl::side, CameraControl::front, CameraControl::front, CameraControl::front}) {
        composer->cameraButtonTapped(int(control));
        settle();
        EXPECT_NEAR(away(), before, before * 1e-3f);
    }
}

TEST_F(ComposerTest, MenuOnAScanFadesTheOthersForAsLongAsItIsOpen) {
    // With motion on, the others fade over some time, so their opacity is waited for.
    animate();
    QTest::mouseClick(window().quick(), Qt::RightButton, {}, middle("Room B"));
    waitFor([&] { return node("Room A")->opacity() == 0; });
    EXPECT_EQ(node("Room B")->opacity(), 1);
    press(Qt::Key_Escape);
    // Closing the menu gives the others back their opacity at once, without a wait.
    EXPECT_EQ(node("Room A")->opacity(), 1);
    Shell::get().setMotion(0);
    tap("Room B", Qt::RightButton);
    click("menu-Hide");
    EXPECT_TRUE(node("Room B")->isHidden());
    EXPECT_FALSE(node("Room A")->isHidden());
}

TEST_F(ComposerTest, PlayingLeavesEachScanAsItWas) {
    // Room C is hidden beforehand so that there is a state to restore that differs from the other
    // two.
    node("Room C")->setHidden(true);
    composer->select(composer->currentScene(), true);
    click("actions");
    // The picture doesn't come to rest while they play.
    QTest::mouseClick(window().quick(), Qt::LeftButton, {}, at("menu-Play Scans"));
    // Each node that is not hidden adds 1, so the sum is the number of scans on show.
    auto shown = [&] { return int(!node("Room A")->isHidden()) + !node("Room B")->isHidden() + !node("Room C")->isHidden(); };
    EXPECT_EQ(shown(), 1);
    // Playing shows even the scan that was hidden. Waiting for this moment makes sure that its
    // state was really changed before playing is cancelled.
    waitFor([&] { return !node("Room C")->isHidden(); });
    QTest::mouseClick(window().quick(), Qt::LeftButton, {}, at("cancel-Playing Scans"));
    settle();
    // Rooms A and B are both back although just one scan was on show while playing.
    EXPECT_EQ(shown(), 2);
    EXPECT_TRUE(node("Room C")->isHidden());
}
