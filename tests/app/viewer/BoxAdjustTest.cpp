/*
 * Tests the wizard that fits a scan's box by hand in the steps Orientation, Length & Width, Height
 * and Review. The tests act through drags, touches and clicks at places the tool itself reports,
 * and then read the box back from disk. The wizard's camera is orthographic, which makes a
 * distance on the screen a fixed length in the model; metres() relies on it. The record may change
 * by "Save" alone: cancelling, Escape and a failed save must leave it as it was.
 */
#include "tests/app/viewer/OpenedScan.h"

#include "app/viewer/BBoxAdjustController.h"

#include <QtTest>

#include <cmath>

using Eigen::Vector2f;
using Eigen::Vector3f;

class BoxAdjustTest : public OpenedScan {
protected:
    void open() {
        click("measure");
        click("tool-Adjust Box");
        ASSERT_TRUE(tool());
        size = stored()->widthAxis().second;
    }
    BBoxAdjustController* tool() const { return qobject_cast<BBoxAdjustController*>(viewer->tool()); }
    // Reads the scan anew from disk, so it shows what was saved and not what the tool is holding.
    std::shared_ptr<OrientedBoundingBox> stored() const { return Scan::init(scan->url)->scanInfo->userOBB; }
    QString record() const {
        QFile file(QString::fromStdString((scan->url / "info.json").string()));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : "";
    }
    // Finds a handle on the screen in whole points. A hidden handle is recorded as a failure and
    // yields (0, 0), so the test goes on from there.
    QPoint thumb(int handle) const {
        for (const auto& thumb : tool()->visibleFaceHandles())
            if (thumb.handle == handle) return QPoint(int(std::lround(thumb.place.x())), int(std::lround(thumb.place.y())));
        ADD_FAILURE() << "handle " << handle << " can't be seen";
        return {};
    }
    /// Moves by points on a screen that shows `scale` metres from its middle to its top.
    float metres(float points) const { return points * 2 * viewer->sceneView.pointOfView->camera()->orthographicScale / viewer->sceneView.size().y(); }

    float size = 0;
};

TEST_F(BoxAdjustTest, FourStepsLeadToAnotherBox) {
    open();
    EXPECT_FALSE(has("more"));
    EXPECT_TRUE(item("step-Orientation")->property("checked").toBool());
    EXPECT_TRUE(has("wheel"));
    const auto before = stored();
    const Vector3f middle = before->center();
    EXPECT_TRUE(tool()->visibleFaceHandles().empty());

    // Within the wheel the model slides under the box, which so moves against the hand.
    const float way = metres(60);
    drag({590, 400}, {650, 400});
    // On the ring both turn: a sweep of 20 degrees there turns the box by as much.
    const double turn = 20 * M_PI / 180;
    // The ring is taken around (590, 410) with a radius of 490, so the drag starts at angle 0. Its
    // end is (590 + 460, 410 + 168) = (1050, 578), which after rounding is an angle of about 20.06
    // degrees, well within the tolerance.
    drag({1080, 410}, QPoint(590 + int(std::lround(490 * std::cos(turn))), 410 + int(std::lround(490 * std::sin(turn)))));
    EXPECT_NEAR(tool()->wheelAngle(), 20, 0.3);

    click("tool-Next");
    EXPECT_FALSE(has("wheel"));
    const auto thumbs = tool()->visibleFaceHandles();
    ASSERT_EQ(thumbs.size(), 8u);
    for (const auto& thumb : thumbs) EXPECT_TRUE((thumb.handle >= 4 && thumb.handle < 8) || (thumb.handle >= 12 && thumb.handle < 16)) << thumb.handle;
    // The length runs across the screen: its handle's other way is lost.
    const float longer = metres(50);
    // Which of the two opposite handles is on the right depends on how the box came to lie.
    // Pulling the right one to the right makes the box longer, as the length to be checked
    // expects.
    const QPoint right = thumb(14).x() > thumb(12).x() ? thumb(14) : thumb(12);
    drag(right, right + QPoint(50, 30));

    click("tool-Next");
    EXPECT_TRUE(item("step-Height")->property("checked").toBool());
    ASSERT_EQ(tool()->visibleFaceHandles().size(), 8u);
    click("tool-Next");
    EXPECT_FALSE(has("tool-Next"));
    EXPECT_EQ(record().contains("userOBB"), true);
    drag({500, 300}, {420, 340});   // the camera is the user's again
    click("step-Height");
    EXPECT_EQ(tool()->visibleFaceHandles().size(), 8u) << "from wherever the camera came";
    click("tool-Save");

    EXPECT_TRUE(has("more"));
    EXPECT_FALSE(viewer->sceneView.pointOfView->camera()->orthographic);
    const auto after = stored();
    // The longer of the two horizontal sides becomes the length, whatever it was called before,
    // and one face moved outwards by the drag.
    EXPECT_NEAR(after->lengthAxis().second, std::max(before->widthAxis().second, before->lengthAxis().second) + longer, 0.02);
    EXPECT_NEAR(after->heightAxis().second, before->heightAxis().second, 1e-4);
    const float angle = std::acos(std::abs(after->widthAxis().first.dot(before->widthAxis().first)));
    // Width and length may have changed places, which makes the angle between the widths 70
    // degrees instead of 20. Taking the smaller of the angle and 90 minus it gives 20 either way.
    EXPECT_NEAR(std::min(double(angle), M_PI / 2 - double(angle)) * 180 / M_PI, 20, 0.5);
    // The slide moves the centre by the whole way, but moving one face shifts it by half of what
    // the box gains. The tolerance is wide, as this is a rough check that the box moved about that
    // far.
    EXPECT_NEAR((after->center() - middle).norm(), std::hypot(way, longer / 2), way);
}

TEST_F(BoxAdjustTest, CancelAndEscapeLeaveTheRecordAsItWas) {
    open();
    const QString before = record();
    // Escape comes first and the wizard is opened again for the pass with "Cancel". Both passes
    // change the box in two steps before giving up.
    for (const bool escape : {true, false}) {
        drag({1080, 410}, {1000, 600});
        click("tool-Next");
        drag(thumb(6), thumb(6) + QPoint(-60, 40));
        if (escape) press(Qt::Key_Escape);
        else click("tool-Cancel");
        EXPECT_TRUE(has("more"));
        EXPECT_EQ(record(), before);
        const auto marks = viewer->marks();
        if (escape) open();
    }
}

TEST_F(BoxAdjustTest, FingersZoomAndAFaceStopsAtTheOther) {
    open();
    click("step-Length & Width");
    const float scale = viewer->sceneView.pointOfView->camera()->orthographicScale;
    touch({{1, {500, 400}}, {2, {600, 400}}});
    touch({{1, {450, 400}}, {2, {650, 400}}});
    // The fingers go from 100 points apart through 200 to 300, so the picture grows threefold and
    // the scale falls to a third.
    touch({{1, {400, 400}}, {2, {700, 400}}});
    touch({});
    settle();
    EXPECT_NEAR(viewer->sceneView.pointOfView->camera()->orthographicScale, scale / 3, 0.02f * scale);
    // A pinch of zero would make the scale infinite if it were divided by unchecked.
    tool()->gesture({.kind = view3d::Gesture::Pinch, .phase = view3d::Gesture::Changed, .fingers = 2, .scale = 0});
    EXPECT_TRUE(std::isfinite(viewer->sceneView.pointOfView->camera()->orthographicScale));
    click("step-Height");
    click("step-Length & Width");

    const QPoint from = thumb(12), to = thumb(14);
    touch({{1, from}});
    // Carries one face onto the place of the opposite one in ten small moves, as a finger would.
    for (int i = 1; i <= 10; ++i) touch({{1, from + (to - from) * i / 10}});
    touch({});
    settle();
    click("tool-Save");
    for (const auto& axis : {stored()->widthAxis(), stored()->lengthAxis(), stored()->heightAxis()}) {
        EXPECT_TRUE(axis.first.allFinite());
        // The box must keep some thickness: a side of length zero has no direction, and
        // normalising it would give values that aren't finite.
        EXPECT_GE(axis.second, 0.0009f);
    }
}

TEST_F(BoxAdjustTest, ASaveThatFailsKeepsTheWizardOpen) {
    open();
    const std::filesystem::path kept = scan->url.string() + ".away";
    // With the folder moved away, there is nowhere to write the record. The new name lies beside
    // the old one, so both renames stay on the same disk.
    std::filesystem::rename(scan->url, kept);
    click("tool-Save");
    EXPECT_TRUE(Shell::get().dialog());
    Shell::get().choose(0);
    settle();
    EXPECT_TRUE(has("step-Review"));
    std::filesystem::rename(kept, scan->url);
    click("tool-Save");
    // The wizard kept its box through the failure, so the same button now saves and closes it.
    EXPECT_FALSE(has("step-Review"));
}
