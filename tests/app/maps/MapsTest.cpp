#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"
#include "tests/support/StandIn.h"

#include "app/library/ProjectsViewController.h"
#include "app/library/ScansViewController.h"
#include "app/maps/MapItem.h"
#include "app/maps/WorldMap.h"
#include "app/storage/AppSettings.h"
#include "app/viewer/MeshViewController.h"
#include "platform/preferences/Folders.h"

#include <QStyleHints>
#include <QtTest>

namespace fs = std::filesystem;

class MapsTest : public Screens {
protected:
    void SetUp() override {
        Screens::SetUp();
        clearDocuments();
    }
    void TearDown() override {
        Screens::TearDown();
        useTiles("");
    }
    static void useTiles(const std::string& address) {
        Preferences::standard().overrideForThisRun("mapTileAddress", address);
        Preferences::standard().overrideForThisRun("mapTileCredit", std::string("Stand-in"));
    }
    static std::shared_ptr<Scan> scanAt(const std::string& title, double latitude, double longitude) {
        auto scan = saveSmallScan(title);
        scan->scanInfo->gpsLatitude = latitude, scan->scanInfo->gpsLongitude = longitude, scan->scanInfo->gpsAltitude = 400;
        EXPECT_TRUE(scan->saveScanInfo());
        return scan;
    }
    static MapItem* map() { return static_cast<MapItem*>(item("map")); }
    static QPoint head(int pin) { return map()->mapToScene(map()->headOf(pin)).toPoint(); }
    static void clickAt(QPoint point) {
        QTest::qWait(QGuiApplication::styleHints()->mouseDoubleClickInterval() + 20);   // no double click
        QTest::mouseClick(window().quick(), Qt::LeftButton, {}, point);
        settle();
    }
    static QString opened() {
        const auto* viewer = qobject_cast<MeshViewController*>(Shell::get().top());
        return viewer ? QString::fromStdString(*Scan::init(documentsFolder() / viewer->currentScan()->url.filename())->scanInfo->title) : "";
    }
};

TEST_F(MapsTest, ScansAtOnePlaceFanOutAndEachOpensItself) {
    scanAt("Hall", 48.137, 11.575);
    scanAt("Roof", 48.137, 11.575);
    scanAt("Castle", 48.158, 11.503);
    saveSmallScan("Nowhere");
    Shell::get().push(new ScansViewController);
    settle();
    click("map-mode");
    EXPECT_EQ(text("title"), "Scans Map");
    const auto& pins = map()->content()->pins();
    ASSERT_EQ(pins.size(), 3u);
    for (int pin = 0; pin < 3; ++pin) {
        const QString title = pins[size_t(pin)].title;
        click("fit-all");   // a callout has moved the map
        for (int other = 0; other < pin; ++other) EXPECT_GT((head(pin) - head(other)).manhattanLength(), 10);
        clickAt(head(pin));
        if (title != "Castle") {
            EXPECT_FALSE(has("callout")) << "the pins of one place fan out first";
            clickAt(head(pin));
        }
        EXPECT_EQ(text("callout-title"), title);
        const QSize size = window().quick()->size();
        resize({400, 700});
        const QRectF callout = item("callout")->mapRectToScene(item("callout")->boundingRect());
        EXPECT_TRUE(QRectF(0, 0, 400, 700).contains(callout)) << callout.x() << " " << callout.width();
        resize(size);
        click("callout-open");
        EXPECT_EQ(opened(), title);
        press(Qt::Key_Escape);
        press(Qt::Key_Escape);
        EXPECT_FALSE(has("callout"));
        EXPECT_EQ(text("title"), "Scans Map");
        clickAt(map()->mapToScene({5, 5}).toPoint());
    }

    // What was deleted meanwhile says so and opens no other.
    click("fit-all");
    clickAt(head(0));
    if (!has("callout")) clickAt(head(0));
    fs::remove_all(documentsFolder() / text("callout-title").toStdString());
    click("callout-open");
    EXPECT_EQ(Shell::get().dialog()->message, "This scan doesn't exist any more");
}

TEST_F(MapsTest, WithoutPlacesThereIsNoMap) {
    saveSmallScan("Nowhere");
    Shell::get().push(new ScansViewController);
    settle();
    click("map-mode");
    EXPECT_EQ(Shell::get().dialog()->title, "No GPS Scans");
    click("alert-OK");
    Shell::get().replace(new ProjectsViewController);
    settle();
    click("map-mode");
    EXPECT_EQ(Shell::get().dialog()->title, "No GPS Projects");
}

TEST_F(MapsTest, MovesUnderHands) {
    scanAt("Suva", -18.14, 178.44);
    scanAt("Apia", -13.83, -171.76);
    Shell::get().present(new ScansViewController, Layer::FullScreen);   // as from the capture
    settle();
    click("map-mode");
    EXPECT_GT(map()->camera().zoom, 5) << "the two lie on both sides of the date line";
    const MapCamera first = map()->camera();
    const QPointF place = first.toPlace({300, 300});
    const QPoint at = map()->mapToScene({300, 300}).toPoint();

    drag(at, at + QPoint(120, 80));
    EXPECT_LT((map()->camera().toView(place) - QPointF(420, 380)).manhattanLength(), 1);
    touch({{0, at + QPoint(120, 80)}, {1, at + QPoint(320, 80)}});
    touch({{0, at + QPoint(20, 80)}, {1, at + QPoint(420, 80)}});
    touch({});
    EXPECT_NEAR(map()->camera().zoom, first.zoom + 1, 0.01);
    QWheelEvent wheel(at, window().quick()->mapToGlobal(at), {}, {0, 240}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(window().quick(), &wheel);
    EXPECT_NEAR(map()->camera().zoom, first.zoom + 2, 0.01);
    press(Qt::Key_Minus);
    press(Qt::Key_Minus);
    EXPECT_NEAR(map()->camera().zoom, first.zoom, 0.01);
    click("fit-all");
    EXPECT_EQ(map()->camera(), first);
    QTest::mouseDClick(window().quick(), Qt::LeftButton, {}, at);
    settle();
    EXPECT_NEAR(map()->camera().zoom, first.zoom + 1, 0.01);
    EXPECT_LT((map()->camera().toView(place) - QPointF(300, 300)).manhattanLength(), 1);
}

TEST_F(MapsTest, TilesComeFromTheServerAndThenFromTheDisk) {
    fs::remove_all(cacheFolder() / "map-tiles");
    scanAt("Hall", 48.137, 11.575);
    auto open = [] {
        Shell::get().push(new ScansViewController);
        settle();
        click("map-mode");
    };
    auto isTile = [] {
        const QColor color = window().picture().pixelColor(map()->mapToScene({200, 300}).toPoint());
        return color.red() >= 180 && color.green() == 210 && color.blue() > 120;
    };
    {
        StandIn server;
        for (const char* manner : {"wrong", "silent"}) {
            useTiles(server.address + "/tiles/" + manner + "/{z}/{x}/{y}.png");
            open();
            EXPECT_FALSE(isTile());
            EXPECT_EQ(text("credit"), "GeoNames");
            Shell::get().reset();
        }
        useTiles(server.address + "/tiles/fine/{z}/{x}/{y}.png");
        open();
        EXPECT_TRUE(isTile());
        EXPECT_EQ(text("credit"), "Stand-in");
        EXPECT_EQ(server.requests().back()["headers"]["user-agent"], "Orvalis");
        Shell::get().reset();
    }
    open();   // the server has gone
    EXPECT_TRUE(isTile());
    EXPECT_FALSE(MapTiles::read(3, 1, 1)) << "never fetched";
}

TEST_F(MapsTest, AnAddressWithoutPlacesIsNotAsked) {
    StandIn server;
    useTiles(server.address + "/tiles/fine/3/1/1.png");
    EXPECT_FALSE(MapTiles::read(3, 1, 1));
    EXPECT_TRUE(server.requests().empty());
}

TEST(WorldMap, LandGoesOnPast180Degrees) {
    const auto colorAt = [](double latitude, double longitude) {
        const MapCamera camera{.middle = MapCamera::onMap(latitude, longitude), .zoom = 5, .size = {60, 60}};
        return WorldMap::get().draw(camera, {}, false, 1).pixelColor(30, 30).name();
    };
    const QString land = colorAt(67, 100), water = colorAt(72, -150);
    EXPECT_NE(land, water);
    for (const auto& [latitude, longitude] : {std::pair(67.0, 60.0), {67.5, 179.0}, {67.0, -178.0}, {-82.0, 0.0}, {50.0, 100.0}}) EXPECT_EQ(colorAt(latitude, longitude), land) << latitude << " " << longitude;
    for (const auto& [latitude, longitude] : {std::pair(67.0, 0.0), {67.0, -25.0}, {0.0, -150.0}}) EXPECT_EQ(colorAt(latitude, longitude), water) << latitude << " " << longitude;
}
