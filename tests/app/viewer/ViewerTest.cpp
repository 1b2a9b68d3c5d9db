#include "tests/app/viewer/OpenedScan.h"

#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "core/geometry/SimpleMesh.h"
#include "platform/scene/DefaultCameraController.h"

#include <QtTest>

using Eigen::Vector3f;

class ViewerTest : public OpenedScan {
protected:
    static QPoint pixel(QPointF point) { return point.toPoint(); }
    QColor shown(QPoint at) const { return qobject_cast<SceneView*>(item("scene"))->picture().pixelColor(at); }
    void tap(const Vector3f& point) {
        QTest::mouseClick(window().quick(), Qt::LeftButton, {}, pixel(viewer->place(point)));
        settle();
    }
};

TEST_F(ViewerTest, MeasuresTheBlockInTheRoom) {
    viewer->sceneView.pointOfView->setTransform(view3d::lookAt({0.6f, 1.9f, 1.8f}, {0, 0.8f, 0}));
    settle();
    click("measure");
    click("tool-Measure");
    EXPECT_FALSE(has("more"));  // the tool has the view for itself
    tap({-0.39f, 0.799f, 0.29f});
    EXPECT_EQ(text("tool-info"), "Tap again to complete");
    tap({0.39f, 0.799f, 0.29f});
    EXPECT_EQ(text("tool-info"), "Length: 78 cm");
    ASSERT_EQ(viewer->measures().size(), 1u);
    EXPECT_NEAR(viewer->measures()[0].length(), 0.78, 0.02);

    // Escape takes the open point, then the tool; what was measured stays.
    tap({0, 0.799f, 0});
    EXPECT_EQ(viewer->measures().size(), 2u);
    press(Qt::Key_Escape);
    EXPECT_EQ(viewer->measures().size(), 1u);
    EXPECT_FALSE(has("more"));
    press(Qt::Key_Escape);
    EXPECT_TRUE(has("more"));

    const SceneMark mark = viewer->marks().at(0);
    EXPECT_EQ(mark.text, "78 cm");
    EXPECT_EQ(shown(pixel(mark.from)), QColor("#2563EB"));
    // Other units count at once.
    viewer->performMeshAction("Settings");
    settle();
    click("segment-Standard");
    EXPECT_EQ(viewer->marks().at(0).text, "31 in");
    click("segment-Metric");
}

TEST_F(ViewerTest, BoxIsSearchedOnceStoredAndMovesWithTheCamera) {
    click("box");
    auto box = Scan::init(scan->url)->scanInfo->userOBB;
    ASSERT_TRUE(box);
    EXPECT_NEAR(box->heightAxis().second, 2.5, 0.1);
    const auto marks = viewer->marks();
    ASSERT_GE(marks.size(), 2u);
    drag({600, 300}, {500, 320});
    EXPECT_NE(viewer->marks()[0].from, marks[0].from);
    // However the window and the camera stand, labels keep clear of the bars.
    for (QSize size : {QSize(1180, 820), QSize(700, 600), QSize(320, 480)}) {
        resize(size);
        const SceneMarkLook look = qobject_cast<SceneView*>(item("scene"))->markLook();
        for (const SceneMark& mark : viewer->marks()) {
            const QRectF label = look.labelPlace(mark);
            if (label.isEmpty()) continue;
            EXPECT_TRUE(label.left() >= 0 && label.right() <= size.width()) << size.width();
            EXPECT_TRUE(label.top() > at("back", 0.5, 1).y() && label.bottom() < at("box", 0.5, 0).y()) << size.width();
        }
    }
    resize({1180, 820});
    click("box");
    EXPECT_TRUE(viewer->marks().empty());
}

TEST_F(ViewerTest, TexturedModelShowsWhenTheScanIsOpened) {
    EXPECT_FALSE(has("segment-Textured"));
    // A red sheet in front of everything else.
    ASSERT_TRUE(writeJpeg(scan->url / "textured_output.jpg", [] {
        Pixels8 red(16, 16, 3);
        for (size_t i = 0; i < red.data.size(); i += 3) red.data[i] = 230;
        return red;
    }()));
    ASSERT_TRUE(writeFile(scan->url / "textured_output.obj",
                          "v -1 0 0\nv 1 0 0\nv 1 2 0\nv -1 2 0\nvt 0 0\nvt 1 0\nvt 1 1\nvt 0 1\nf 1/1 2/2 3/3\nf 1/1 3/3 4/4\n"));
    viewer->performMeshAction("Notes");
    settle();
    press(Qt::Key_Escape);
    EXPECT_FALSE(has("segment-Textured"));   // what is shown stays
    Shell::get().replace(viewer = new MeshViewController(scan));
    settle();
    ASSERT_TRUE(has("segment-Textured"));
    auto red = [&](Vector3f point) { QColor color = shown(pixel(viewer->place(point))); return color.red() > 200 && color.green() < 40; };
    viewer->sceneView.pointOfView->setTransform(view3d::lookAt({0, 1, 4}, {0, 1, 0}));
    settle();
    EXPECT_TRUE(red({0.2f, 1.2f, 0}));
    click("segment-Untextured");
    EXPECT_FALSE(red({0.2f, 1.2f, 0}));
    click("segment-Normals");
    QColor towards = shown(pixel(viewer->place({0.2f, 1.2f, 0})));
    EXPECT_GT(towards.green(), 200);  // |z| shows as green
}

TEST_F(ViewerTest, FingersOrbitPinchAndDoubleTapFocuses) {
    Vector3f before = viewer->sceneView.pointOfView->position(), center = viewer->sceneView.cameraController()->focalPoint();
    float distance = (before - center).norm();
    drag({600, 300}, {500, 300});
    Vector3f turned = viewer->sceneView.pointOfView->position();
    EXPECT_GT((turned - before).norm(), 0.3 * distance);
    EXPECT_NEAR((turned - center).norm(), distance, 0.01 * distance);

    touch({{0, {500, 300}}, {1, {600, 300}}});
    for (int i = 1; i < 6; ++i) touch({{0, {500 - i * 5, 300}}, {1, {600 + i * 5, 300}}});
    touch({});
    settle();
    EXPECT_LT((viewer->sceneView.pointOfView->position() - center).norm(), 0.9 * distance);

    Vector3f corner(0.3f, 0.799f, 0.2f);
    QPoint at = pixel(viewer->place(corner));
    QTest::mouseClick(window().quick(), Qt::LeftButton, {}, at);
    QTest::mouseDClick(window().quick(), Qt::LeftButton, {}, at);
    settle();
    EXPECT_LT((viewer->sceneView.cameraController()->focalPoint() - corner).norm(), 0.05);
}

TEST_F(ViewerTest, NoDragTurnsTheRoomUpsideDownAndNoWindowCutsItOff) {
    const auto up = [this] { return viewer->sceneView.pointOfView->transform()(1, 1); };
    for (const int by : {100, 300, 300, -300, -300, -300, -300}) {
        drag({600, 400}, {600, 400 + by});
        EXPECT_GE(up(), 0) << by;
    }
    press(Qt::Key_Home);
    settle();
    const Eigen::Matrix4f before = viewer->sceneView.pointOfView->transform();
    for (const QSize size : {QSize(820, 1180), QSize(390, 844), QSize(844, 390), QSize(1180, 820)}) {
        resize(size);
        const Eigen::Matrix4f turned = viewer->sceneView.pointOfView->transform();
        viewer->resetView();
        settle();
        EXPECT_TRUE(turned.isApprox(viewer->sceneView.pointOfView->transform(), 0.25f)) << size.width();
    }
    EXPECT_TRUE(viewer->sceneView.pointOfView->transform().isApprox(before, 1e-3f));
}

TEST_F(ViewerTest, HandsMayRestBeforeADragAndAddAFinger) {
    animate();
    const auto eye = [this] { return Vector3f(viewer->sceneView.pointOfView->position()); };
    const Vector3f before = eye();
    drag({600, 300}, {500, 300}, Qt::LeftButton, 200);   // longer than a press takes
    EXPECT_GT((eye() - before).norm(), 0.3);

    // The quick start of a pinch: one finger comes first, and moves.
    for (int x = 600; x > 500; x -= 20) touch({{0, {x, 300}}});
    const Vector3f turned = eye();
    touch({{0, {500, 300}}, {1, {700, 300}}});
    settle();
    EXPECT_LT((eye() - turned).norm(), 0.3);
    touch({});

    // Lost among the walls, the Home key leads back.
    press(Qt::Key_Home);
    waitFor([&] { return (eye() - before).norm() < 1e-3; });
}

TEST_F(ViewerTest, TitleIsCleanedAndStored) {
    click("title");
    type("  My   room ");
    press(Qt::Key_Return);
    EXPECT_EQ(text("title"), "My room");
    EXPECT_EQ(Scan::init(scan->url)->scanInfo->title, "My room");
    click("title");
    type("///");
    press(Qt::Key_Return);
    EXPECT_EQ(text("title"), "My room");
}

TEST_F(ViewerTest, ImagesCamerasAndInformationOpenFromTheMenu) {
    click("more");
    click("tool-Scan Images");
    EXPECT_EQ(text("title"), "1 of 6");
    press(Qt::Key_Right);
    click("next");
    press(Qt::Key_Right);
    EXPECT_EQ(text("title"), "4 of 6");
    click("back");
    viewer->performMeshAction("Cameras");
    waitFor([&] { return viewer->overlay("cameras") != nullptr; });
    viewer->performMeshAction("Scan Info");
    waitFor([&] { return Shell::get().layers().size() == 2; });
    settle();
    EXPECT_EQ(text("value-Images"), "6");
    EXPECT_EQ(text("value-Extendable"), "No");
}

TEST_F(ViewerTest, WhatIsDrawnOverTheModelFollowsAnEdit) {
    const auto drawn = std::make_shared<view3d::Node>();
    drawn->addChild(std::make_shared<view3d::Node>());
    const Vector3f corner(2, 0, 2);
    drawn->children()[0]->setPosition(corner);
    viewer->showOverlay("mark", {.node = drawn, .modelOpacity = 0.4f});
    viewer->showOverlay("walls", {.node = std::make_shared<view3d::Node>(), .modelOpacity = 0.2f});
    EXPECT_EQ(viewer->modelNode()->opacity(), 0.2f);
    viewer->hideOverlay("walls");
    viewer->measures().push_back({.start = {-0.39f, 0.8f, 0.3f}, .end = Vector3f(0.39f, 0.8f, 0.3f)});
    const SceneMark measured = viewer->marks().at(0);
    auto staysInSight = [&](const QString& length) {
        const SceneMark now = viewer->marks().at(0);
        EXPECT_EQ(now.text, length);
        for (const QPointF& way : {now.from - measured.from, now.to - measured.to}) EXPECT_LT(std::hypot(way.x(), way.y()), 0.5);
    };

    const Eigen::Affine3f edit = Eigen::Translation3f(3, 1, 0) * Eigen::AngleAxisf(1, Vector3f::UnitY()) * Eigen::Scaling(0.5f);
    addTexturedModel(*scan, edit);
    scan->scanInfo->editTransform = edit.matrix();
    viewer->loadScan();
    settle();
    EXPECT_TRUE(drawn->children()[0]->worldPosition().isApprox(edit * corner, 1e-4f));
    EXPECT_EQ(viewer->modelNode()->opacity(), 0.4f);
    staysInSight("39 cm");

    viewer->loadScan(MeshViewController::UntexturedModel);
    settle();
    EXPECT_TRUE(drawn->children()[0]->worldPosition().isApprox(corner, 1e-4f)) << "the captured mesh was never edited";
    staysInSight("78 cm");
}

TEST_F(ViewerTest, SharedModelLiesInTheChosenFolder) {
    TemporaryFolder downloads;
    click("action-Share");
    window().click("input-Save To");
    press(Qt::Key_A, Qt::ControlModifier);
    type(QString::fromStdString(downloads.path()));
    window().click("export-STL");
    waitFor([&] { return !Shell::get().hud(); });
    settle();
    EXPECT_EQ(text("alert-title"), "Saved");
    click("alert-OK");
    int models = 0;
    for (const auto& file : std::filesystem::directory_iterator(downloads.path())) models += file.path().extension() == ".stl" && file.file_size() > 1000;
    EXPECT_EQ(models, 1);
}

TEST_F(ViewerTest, WhatCantBeShownIsToldAndTheScanCanStillBeProcessed) {
    ASSERT_TRUE(writeFile(scan->url / "export_refined.obj", "v 0 0 0\nf 1 2 3\n"));
    Shell::get().replace(viewer = new MeshViewController(scan));
    settle();
    EXPECT_TRUE(text("alert-message").contains("export_refined.obj"));
    click("alert-OK");
    EXPECT_TRUE(viewer->hasMesh());   // the captured one

    ASSERT_TRUE(writeFile(scan->url / "export.obj", ""));
    Shell::get().replace(viewer = new MeshViewController(scan));
    settle();
    click("alert-OK");
    EXPECT_FALSE(has("alert-OK"));
    EXPECT_FALSE(viewer->hasMesh());
    EXPECT_FALSE(item("measure")->isEnabled());
    viewer->performMeshAction("Scan Images");
    settle();
    EXPECT_EQ(text("title"), "1 of 6");
    press(Qt::Key_Escape);
    EXPECT_FALSE(has("alert-OK"));    // told once
    EXPECT_TRUE(item("action-Process")->isEnabled());
}

TEST_F(ViewerTest, ADamagedRecordKeepsNoTitleAndSaysSo) {
    ASSERT_TRUE(writeFile(scan->url / "info.json", "{"));
    Shell::get().replace(viewer = new MeshViewController(Scan::init(scan->url)));
    settle();
    for (const char* action : {"Rename", "Notes"}) {
        viewer->performMeshAction(action);
        settle();
        EXPECT_TRUE(text("alert-message").contains("damaged")) << action;
        click("alert-OK");
    }
    EXPECT_EQ(readFile(scan->url / "info.json").value(), "{");
}
