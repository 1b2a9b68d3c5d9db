#include "app/ar/VirtualObjectsViewController.h"

#include "app/library/ScansViewController.h"
#include "app/recording/SampleScan.h"
#include "app/shell/Form.h"
#include "core/base/OutputFile.h"
#include "platform/ar/SimulatedScene.h"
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
    for (int i = 0; i < 8; ++i) obj += "v " + std::to_string(1 + 0.2 * (i & 1)) + " " + std::to_string(2 + 0.1 * (i & 2)) + " " + std::to_string(3 + 0.05 * (i & 4)) + "\n";
    for (const char* face : {"1 3 4 2", "5 6 8 7", "1 2 6 5", "3 7 8 4", "1 5 7 3", "2 4 8 6"}) obj += std::string("f ") + face + "\n";
    EXPECT_TRUE(writeFile(scan->url / "textured_output.obj", obj));
    scan->scanInfo->isFavorite = 1;
    EXPECT_TRUE(scan->saveScanInfo());
    return scan;
}

class Placing : public Screens {
protected:
    QPointer<VirtualObjectsViewController> screen;

    void SetUp() override {
        Screens::SetUp();
        clearDocuments();
    }
    void TearDown() override {
        Shell::get().reset();
        Shell::get().replace(new FormScreen("Nothing"));   // the live picture goes
        Screens::TearDown();
    }
    void open(const std::string& scene) { open(capture::Sensor{.scene = scene}); }
    void open(const capture::Sensor& sensor, bool keepsPace = true) {
        screen = new VirtualObjectsViewController(sensor);
        screen->setKeepsPace(keepsPace);
        Shell::get().present(screen, Layer::FullScreen);
        settle();
    }
    template <class Condition>
    static void waitFor(Condition condition) { ASSERT_TRUE(QTest::qWaitFor(condition, 60000)); }
    void frames(int count) {
        screen->setKeepsPace(false);
        const double until = screen->currentFrame()->time + count / 30.0;
        waitFor([&] { return screen->currentFrame()->time >= until; });
        screen->setKeepsPace(true);
    }
    const auto& objects() const { return screen->virtualObjectLoader.loadedObjects(); }
    void place(int tile) {
        waitFor([&] {   // the camera looks at something level
            const auto query = screen->sceneView.raycastQuery(screen->sceneView.centre(), ar::RaycastTarget::EstimatedPlane, ar::RaycastAlignment::Horizontal);
            return query && !screen->session()->raycast(*query).empty();
        });
        click("add");
        click("object-" + QString::number(tile));
        settle();
    }
    /// Metres between an object's foot and what truly is there.
    float gap(const VirtualObject& object, const std::string& scene) const {
        const Vector3f foot = (screen->currentFrame()->worldFromPlace.inverse() * object.worldPosition().homogeneous()).head<3>();
        return std::abs(ar::SimulatedScene::named(scene)->distance(foot));
    }
    QPoint middleOf(const VirtualObject& object) const {
        const Vector3f at = screen->sceneView.projectPoint(object.worldBounds().center());
        return {int(at.x()), int(at.y())};
    }
};
}

TEST_F(Placing, WhatWasPlacedStaysWhereItStandsWhileTheCameraWalksOn) {
    saveBlock("Block");
    for (const char* scene : {"room", "table"}) {
        open(scene);
        place(0);
        place(0);
        ASSERT_EQ(objects().size(), 2u) << scene;
        EXPECT_NE(objects()[0], objects()[1]);
        EXPECT_NEAR(objects()[0]->worldBounds().high.y() - objects()[0]->worldPosition().y(), 0.2f, 0.005f);   // its true size
        const Eigen::Matrix4f before = objects()[0]->worldTransform();
        frames(300);
        const Eigen::Matrix4f after = objects()[0]->worldTransform();
        EXPECT_LT(gap(*objects()[0], scene), 0.01f) << scene;
        EXPECT_LT((after - before).col(3).norm(), 0.01f) << scene;
        EXPECT_GT(after.col(0).dot(before.col(0)), 0.999f) << scene;
    }
}

TEST_F(Placing, HandsMoveTurnSizeAndSendAnObject) {
    saveBlock("Block");
    open("room");
    place(0);
    ASSERT_EQ(objects().size(), 1u);
    screen->steering().look(0, 0);   // the camera stands still from now on
    frames(30);
    const auto object = objects()[0];
    const QPoint at = middleOf(*object), foot = [&] { const Vector3f p = screen->sceneView.projectPoint(object->worldPosition()); return QPoint(int(p.x()), int(p.y())); }();

    drag(at, at + QPoint(-120, 200));   // onto the table, which is level all around
    frames(5);
    const Vector3f dragged = screen->sceneView.projectPoint(object->worldPosition());
    EXPECT_LT(dragged.x(), float(foot.x()) - 25);   // how far depends on where the camera came to rest
    EXPECT_LT(gap(*object, "room"), 0.01f);

    const QPoint now = middleOf(*object);
    const float yaw = object->yawAngle();
    touch({{0, now - QPoint(30, 0)}, {1, now + QPoint(30, 0)}});
    touch({{0, now - QPoint(45, 0)}, {1, now + QPoint(45, 0)}});
    touch({{0, now - QPoint(60, 0)}, {1, now + QPoint(60, 0)}});
    touch({{0, now - QPoint(42, 42)}, {1, now + QPoint(42, 42)}});   // 45 degrees clockwise
    touch({});
    EXPECT_GT(object->turntable()->scale(), 1.2f);
    EXPECT_NEAR(std::remainder(object->yawAngle() - yaw, 2 * M_PI), -M_PI / 4, 0.02);
    EXPECT_LT(gap(*object, "room"), 0.01f);   // it doesn't sink

    const float size = object->turntable()->scale();
    const QPoint over = middleOf(*object);
    QWheelEvent wheel(over, window().quick()->mapToGlobal(over), {}, {0, 120}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(window().quick(), &wheel);
    EXPECT_NEAR(object->turntable()->scale(), 1.1f * size, 0.01f * size);

    QTest::mouseClick(window().quick(), Qt::LeftButton, {}, {300, 700});
    frames(5);
    const Vector3f sent = screen->sceneView.projectPoint(object->worldPosition());
    EXPECT_NEAR(sent.x(), 300, 8);
    EXPECT_NEAR(sent.y(), 700, 8);
}

TEST_F(Placing, ARestartOrTheEndMayComeWhileAnObjectLoads) {
    saveBlock("Block");
    open("room");
    click("add");
    screen->selection()->pick(0);
    ASSERT_TRUE(screen->loading());
    screen->restartSession();   // not now
    EXPECT_EQ(objects().size(), 1u);
    settle();
    EXPECT_FALSE(screen->loading());
    screen->restartSession();
    EXPECT_TRUE(objects().empty());
    settle();
    click("add");
    screen->selection()->pick(0);
    Shell::get().replace(new ScansViewController);
    settle();
}

TEST_F(Placing, AReplayThatHasEndedStillTakesObjects) {
    const auto sample = saveBlock("Block")->url.parent_path() / "sample";
    ASSERT_TRUE(SampleScan::small().write(sample));
    open({.scene = {}, .replay = sample}, false);
    while (screen->session()->next()) {}
    QTest::qWait(500);   // the screen learns of it
    const auto object = VirtualObjectSelectionViewController::freshCopy(*screen->availableObjects()[0]);
    screen->virtualObjectLoader.beginLoading(object, [](const auto&, const auto&) {});
    object->raycast = screen->startTrackedPlacement(object, {.origin = {0, 1, 0}, .direction = {0, -1, 0}}, ar::RaycastResult());
    ASSERT_TRUE(object->scene());
    screen->setWindowShown(false);
    EXPECT_TRUE(object->isHidden());
    screen->setWindowShown(true);
    EXPECT_FALSE(object->isHidden());

    std::filesystem::remove_all(sample);
    screen->restartSession();
    waitFor([] { return Shell::get().dialog() != nullptr; });
    ASSERT_TRUE(SampleScan::small().write(sample));   // it is back
    Shell::get().choose(1);
    waitFor([&] { return screen->currentFrame() && !screen->blurred() && screen->currentFrame()->time < 0.5; });
    EXPECT_FALSE(Shell::get().dialog());
}

TEST_F(Placing, AModelThatIsGoneIsTold) {
    const auto scan = saveBlock("Block");
    open("room");
    std::filesystem::remove(scan->url / "textured_output.obj");
    place(0);
    ASSERT_TRUE(Shell::get().dialog());
    EXPECT_TRUE(Shell::get().dialog()->message.contains("Block"));
    EXPECT_TRUE(objects().empty());
    EXPECT_FALSE(screen->loading());
}

TEST_F(Placing, TheLibraryAsksForFavourites) {
    saveSmallScan("Plain");
    Shell::get().push(new ScansViewController);
    settle();
    click("ar");
    ASSERT_TRUE(Shell::get().dialog());
    EXPECT_EQ(Shell::get().dialog()->title, "No Favorites");
}
