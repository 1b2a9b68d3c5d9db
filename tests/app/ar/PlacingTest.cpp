/*
 * Plays through placing scanned models in a live picture, with simulated rooms or a replayed
 * recording as the sensor. `open` presents the screen, `place` picks a model from the list, and
 * gestures or direct calls then move, resize or remove it. Positions are compared in the scene's
 * own coordinates: `foot` converts an object's place to them, and `seen` goes the other way, on to
 * pixels. The session doesn't keep real time, so tests wait for frames rather than for the clock.
 */
#include "app/ar/VirtualObjectsViewController.h"

#include "app/library/ScansViewController.h"
#include "app/recording/SampleScan.h"
#include "app/shell/Form.h"
#include "core/base/OutputFile.h"
#include "platform/scene/Camera.h"
#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"

#include <QtTest>

#include <Eigen/LU>

using Eigen::Vector3f;

namespace {
/// A favourite whose model is a block of 20 cm that floats somewhere in the captured place.
std::shared_ptr<Scan> saveBlock(const std::string& title) {
    auto scan = saveSmallScan(title);
    std::string obj;
    // The three bits of `i` choose the corner: 0 gives (1, 2, 3), 5 gives (1.2, 2, 3.2) and 7
    // gives (1.2, 2.2, 3.2).
    for (int i = 0; i < 8; ++i) obj += "v " + std::to_string(1 + 0.2 * (i & 1)) + " " + std::to_string(2 + 0.1 * (i & 2)) + " " + std::to_string(3 + 0.05 * (i & 4)) + "\n";
    // Corners in an OBJ file count from 1, so "1 3 4 2" is the side at z = 3.
    for (const char* face : {"1 3 4 2", "5 6 8 7", "1 2 6 5", "3 7 8 4", "1 5 7 3", "2 4 8 6"}) obj += std::string("f ") + face + "\n";
    EXPECT_TRUE(writeFile(scan->url / "textured_output.obj", obj));
    scan->scanInfo->isFavorite = 1;
    EXPECT_TRUE(scan->saveScanInfo());
    return scan;
}

class Placing : public Screens {
protected:
    // Becomes null when the shell deletes the screen.
    QPointer<VirtualObjectsViewController> screen;
    /// Where the camera stands from the first frame on, and the spot that it looks at.
    struct View { std::string scene; Vector3f eye, target; };
    // Set by `open(const View&)`. `walk` needs it, so it can't follow an `open` with a sensor
    // alone.
    std::optional<View> view;

    void SetUp() override {
        Screens::SetUp();
        clearDocuments();
    }
    void TearDown() override {
        Shell::get().reset();
        Shell::get().replace(new FormScreen("Nothing"));   // the live picture goes
        Screens::TearDown();
    }
    /// Each frame waits for what is found in it, so that nothing depends on the machine's speed.
    void open(const capture::Sensor& sensor) {
        screen = new VirtualObjectsViewController(sensor);
        screen->setKeepsPace(false);
        // Before the screen is presented, so that no frame is taken from another spot.
        if (view) screen->steering().stand(view3d::lookAt(view->eye, view->target));
        Shell::get().present(screen, Layer::FullScreen);
        settle();
    }
    void open(const View& from) {
        view = from;
        open(capture::Sensor{.scene = from.scene});
        ASSERT_FALSE(screen->coaching());
    }
    /// The camera moves about for so long, as in a hand, and comes back. Ten frames a second, to spare time.
    void walk(double seconds) {
        for (double t = 0; t < seconds; t += 0.1) {
            // Whole turns over the full time: each sway starts at 0 and is back there at the end.
            const auto sway = [&](double turns) { return float(std::sin(2 * M_PI * turns * t / seconds)); };
            // The eye strays by up to 0.3 m along x and z and 0.15 m in height, while the target
            // wanders by up to 1 m along x.
            const Vector3f aside = 0.3f * Vector3f(sway(2), 0.5f * sway(3), sway(1)), elsewhere = Vector3f(sway(1), 0, 0.5f * sway(2));
            screen->steering().stand(view3d::lookAt(view->eye + aside, view->target + elsewhere));
            screen->session()->next();
        }
        screen->steering().stand(view3d::lookAt(view->eye, view->target));
        showNext();
    }
    /// The picture follows what has happened.
    void showNext() {
        // Counts in the session's time, so a slow machine only makes this take longer.
        const double now = screen->currentFrame()->time;
        waitFor([&] { return screen->currentFrame()->time > now + 0.05; });
    }
    // The second height of each pair, 0.013 m here and 0.72 m below, is the surface on which an
    // object should come to stand.
    const View onRug{"room", {0.6f, 1.5f, 1.5f}, {0.6f, 0.013f, 0.5f}};
    const View onTable{"table", {-0.2f, 1.5f, 1.2f}, {-0.05f, 0.72f, 0.32f}};
    const auto& objects() const { return screen->virtualObjectLoader.loadedObjects(); }
    void place(int tile) {
        click("add");
        click("object-" + QString::number(tile));
        settle();
    }
    /// Where an object stands, in the scene's own coordinates.
    Vector3f foot(const VirtualObject& object) const {
        // The session's world has axes of its own; the frame's `worldFromPlace` leads back to the
        // scene's coordinates.
        return (screen->currentFrame()->worldFromPlace.inverse() * object.worldPosition().homogeneous()).head<3>();
    }
    QPoint seen(const Vector3f& place) const {
        const Vector3f at = screen->sceneView.projectPoint((screen->currentFrame()->worldFromPlace * place.homogeneous()).head<3>());
        return {int(at.x()), int(at.y())};
    }
    QPoint middleOf(const VirtualObject& object) const {
        // The bounds are in the session's world already, so they need no `worldFromPlace`, unlike
        // the point in `seen`.
        const Vector3f at = screen->sceneView.projectPoint(object.worldBounds().center());
        return {int(at.x()), int(at.y())};
    }
};
}

TEST_F(Placing, WhatWasPlacedStaysWhereItStandsWhileTheCameraWalksOn) {
    saveBlock("Block");
    for (const View& from : {onRug, onTable}) {
        open(from);
        place(0);
        place(0);
        ASSERT_EQ(objects().size(), 2u) << from.scene;
        // The same tile picked twice must give two separate objects.
        EXPECT_NE(objects()[0], objects()[1]);
        EXPECT_LT((foot(*objects()[0]) - from.target).norm(), 0.01f) << from.scene;
        EXPECT_NEAR(objects()[0]->worldBounds().high.y() - objects()[0]->worldPosition().y(), 0.2f, 0.005f);   // its true size
        const Eigen::Matrix4f before = objects()[0]->worldTransform();
        walk(20);
        EXPECT_LT((foot(*objects()[0]) - from.target).norm(), 0.01f) << from.scene;
        // For axes of length 1 this allows a turn of less than about 2.6 degrees.
        EXPECT_GT(objects()[0]->worldTransform().col(0).dot(before.col(0)), 0.999f) << from.scene;
    }
}

TEST_F(Placing, HandsMoveTurnSizeAndSendAnObject) {
    saveBlock("Block");
    open(onRug);
    place(0);
    ASSERT_EQ(objects().size(), 1u);
    const auto object = objects()[0];

    const Vector3f table(-0.02f, 0.418f, 0.17f);
    const QPoint at = middleOf(*object), way = seen(table) - seen(foot(*object));
    // Of a way of 70 pixels, 80 are dragged in steps of 10; without the first step 70 remain.
    drag(at, at + way * 8 / 7);   // the first of eight moves only begins it
    EXPECT_LT((foot(*object) - table).norm(), 0.03f);
    EXPECT_NEAR(foot(*object).y(), table.y(), 0.01f);

    // The projection must use the picture after the drag, or the fingers would come down beside
    // the object.
    showNext();
    const QPoint now = middleOf(*object);
    const float yaw = object->yawAngle();
    touch({{0, now - QPoint(30, 0)}, {1, now + QPoint(30, 0)}});
    touch({{0, now - QPoint(45, 0)}, {1, now + QPoint(45, 0)}});
    // The fingers were 60 pixels apart and are now 120, which doubles the size.
    touch({{0, now - QPoint(60, 0)}, {1, now + QPoint(60, 0)}});
    // 42 pixels each way is about 59 from the middle, so the distance and with it the size hardly
    // change.
    touch({{0, now - QPoint(42, 42)}, {1, now + QPoint(42, 42)}});   // 45 degrees clockwise
    touch({});
    EXPECT_NEAR(object->turntable()->scale(), 2, 0.03f);
    // Clockwise on the screen lowers the yaw. The remainder brings the difference into the range
    // from -π to π, in case the angle wrapped around.
    EXPECT_NEAR(std::remainder(object->yawAngle() - yaw, 2 * M_PI), -M_PI / 4, 0.02);
    EXPECT_NEAR(foot(*object).y(), table.y(), 0.01f);   // it doesn't sink

    const float size = object->turntable()->scale();
    const QPoint over = middleOf(*object);
    // 120 is one notch of a usual wheel, and it enlarges the object by a tenth.
    QWheelEvent wheel(over, window().quick()->mapToGlobal(over), {}, {0, 120}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(window().quick(), &wheel);
    EXPECT_NEAR(object->turntable()->scale(), 1.1f * size, 0.01f * size);

    const Vector3f rug(0.75f, 0.013f, 0.3f);
    // A tap on a free spot sends the object there, down from the table to the rug.
    QTest::mouseClick(window().quick(), Qt::LeftButton, {}, seen(rug));
    showNext();
    EXPECT_LT((foot(*object) - rug).norm(), 0.01f);
}

TEST_F(Placing, AnObjectShrinksSoFarFindsItsTrueSizeAndGoes) {
    saveBlock("Block");
    open(onRug);
    place(0);
    place(0);
    const auto object = objects()[1];
    auto& hands = screen->virtualObjectInteraction;
    // Far below the smallest size, so the scale stops at a tenth.
    hands.resize(*object, 1e-6f);
    EXPECT_FLOAT_EQ(object->turntable()->scale(), 0.1f);
    EXPECT_EQ(screen->status()->text(), "10%");
    // 0.1 times 1.1 to the 24th is about 0.985; the exact 1 expected below shows that the size
    // snaps to the true one when it comes near.
    for (int i = 0; i < 24; ++i) hands.resize(*object, 1.1f);
    EXPECT_FLOAT_EQ(object->turntable()->scale(), 1);
    hands.resize(*object, 1.1f);
    EXPECT_GT(object->turntable()->scale(), 1.05f);   // and on
    // The upper limit is ten times the true size.
    hands.resize(*object, 1e6f);
    EXPECT_FLOAT_EQ(object->turntable()->scale(), 10);

    waitFor([&] { return has("remove"); });
    click("remove");
    ASSERT_EQ(objects().size(), 1u);
    EXPECT_NE(objects()[0], object);
    // Selected by hand, since the object that was worked on is gone and the key acts on the
    // selection.
    screen->virtualObjectInteraction.selectedObject = objects()[0];
    press(Qt::Key_Delete);
    EXPECT_TRUE(objects().empty());
}

TEST_F(Placing, ARestartOrTheEndMayComeWhileAnObjectLoads) {
    saveBlock("Block");
    open(onRug);
    click("add");
    // Picks directly instead of with `click`, which would settle and let the loading finish.
    screen->selection()->pick(0);
    ASSERT_TRUE(screen->loading());
    screen->restartSession();   // not now
    // The object is listed while it still loads, and the restart has left it there.
    EXPECT_EQ(objects().size(), 1u);
    settle();
    EXPECT_FALSE(screen->loading());
    // Once nothing loads any more, a restart does clear the objects.
    screen->restartSession();
    EXPECT_TRUE(objects().empty());
    settle();
    click("add");
    screen->selection()->pick(0);
    // The screen is replaced in the middle of loading; the shell must still come to rest
    // afterwards.
    Shell::get().replace(new ScansViewController);
    settle();
}

TEST_F(Placing, AReplayThatHasEndedStillTakesObjects) {
    const auto sample = saveBlock("Block")->url.parent_path() / "sample";
    ASSERT_TRUE(SampleScan::small().write(sample));
    open(capture::Sensor{.scene = {}, .replay = sample});
    // Runs the recording to its end, after which no new frame arrives.
    while (screen->session()->next()) {}
    QTest::qWait(500);   // the screen learns of it
    const auto object = VirtualObjectSelectionViewController::freshCopy(*screen->availableObjects()[0]);
    screen->virtualObjectLoader.beginLoading(object, [](const auto&, const auto&) {});
    // A ray straight down from one metre above the origin, with an empty result to begin with.
    object->raycast = screen->startTrackedPlacement(object, {.origin = {0, 1, 0}, .direction = {0, -1, 0}}, ar::RaycastResult());
    ASSERT_TRUE(object->scene());
    screen->setWindowShown(false);
    EXPECT_TRUE(object->isHidden());
    screen->setWindowShown(true);
    EXPECT_FALSE(object->isHidden());

    // Without its recording the session can't start again, and the screen has to say so in a
    // dialog.
    std::filesystem::remove_all(sample);
    screen->restartSession();
    waitFor([] { return Shell::get().dialog() != nullptr; });
    ASSERT_TRUE(SampleScan::small().write(sample));   // it is back
    Shell::get().choose(1);
    // The old replay had run to its end, so a time below half a second shows that it began anew.
    waitFor([&] { return screen->currentFrame() && !screen->blurred() && screen->currentFrame()->time < 0.5; });
    EXPECT_FALSE(Shell::get().dialog());
}

TEST_F(Placing, AModelThatIsGoneIsTold) {
    const auto scan = saveBlock("Block");
    open(onRug);
    // Both the textured and the captured model go, after the screen has already listed the scan.
    for (const char* model : {"textured_output.obj", "export.obj"}) std::filesystem::remove(scan->url / model);
    place(0);
    ASSERT_TRUE(Shell::get().dialog());
    EXPECT_TRUE(Shell::get().dialog()->message.contains("Block"));
    // The failed object must not stay behind in the list, nor leave the screen loading.
    EXPECT_TRUE(objects().empty());
    EXPECT_FALSE(screen->loading());
}

TEST_F(Placing, TheLibraryAsksForFavourites) {
    // This scan isn't marked as a favourite, so the library has nothing to offer for placing and
    // opens a dialog instead.
    saveSmallScan("Plain");
    Shell::get().push(new ScansViewController);
    settle();
    click("ar");
    ASSERT_TRUE(Shell::get().dialog());
    EXPECT_EQ(Shell::get().dialog()->title, "No Favorites");
}
