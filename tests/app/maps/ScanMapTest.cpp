#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"
#include "tests/support/StandIn.h"

#include "app/maps/ScanMapPage.h"
#include "app/maps/WKMapViewController.h"
#include "app/recording/SampleScan.h"
#include "app/viewer/MeshViewController.h"
#include "core/base/Json.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "platform/preferences/Folders.h"
#include "platform/preferences/Preferences.h"

#include <Eigen/Geometry>
#include <QtTest>
#include <nlohmann/json.hpp>

#include <sstream>

namespace fs = std::filesystem;
using Eigen::Vector3f;

namespace {
/// A scan made with a receiver, whose model is a pale floor with a dark tile on one side.
class ScanMapTest : public Screens {
protected:
    const Vector3f tile{0.8f, 0, 2.5f};
    std::shared_ptr<Scan> scan;

    void SetUp() override {
        Screens::SetUp();
        clearDocuments();
        SampleScan sample = SampleScan::small("corridor");
        sample.frames = 60, sample.photographEvery = 60, sample.gps = true, sample.receiver.north = 75;
        ASSERT_TRUE(sample.write(documentsFolder() / "corridor"));
        scan = Scan::init(documentsFolder() / "corridor");
        ASSERT_TRUE(scan && scan->scanInfo);
        scan->scanInfo->title = "Hall </script><script>document.title = 'taken'</script>";
        ASSERT_TRUE(scan->saveScanInfo());
    }
    /// The textured model, moved, turned and scaled by an edit.
    void texture(const Eigen::Affine3f& edit = Eigen::Affine3f::Identity()) {
        std::string obj = "mtllib textured_output.mtl\n", faces;
        int count = 0;
        const auto plate = [&](const Vector3f& middle, float half, int texel) {
            for (const auto& [x, z] : {std::pair(-half, -half), {-half, half}, {half, half}, {half, -half}}) {
                const Vector3f v = edit * (middle + Vector3f(x, 0, z));
                obj += "v " + std::to_string(v.x()) + " " + std::to_string(v.y()) + " " + std::to_string(v.z()) + "\n";
            }
            for (const int third : {2, 3})
                faces += "f " + std::to_string(count + 1) + "/" + std::to_string(texel) + " " + std::to_string(count + third) + "/" + std::to_string(texel) + " " +
                         std::to_string(count + third + 1) + "/" + std::to_string(texel) + "\n";
            count += 4;
        };
        plate({0, 0, 0}, 4, 1), plate(tile + Vector3f(0, 0.02f, 0), 0.3f, 2);
        ASSERT_TRUE(writeFile(scan->url / "textured_output.obj", obj + "vt 0.25 0.5\nvt 0.75 0.5\nusemtl a\n" + faces));
        ASSERT_TRUE(writeFile(scan->url / "textured_output.mtl", "newmtl a\nmap_Kd textured_output.jpg\n"));
        Pixels8 colours(64, 64, 3, 230);
        for (int y = 0; y < 64; ++y) for (int x = 32; x < 64; ++x) for (int c = 0; c < 3; ++c) colours.at(x, y, c) = 20;
        ASSERT_TRUE(writeJpeg(scan->url / "textured_output.jpg", colours));
        if (edit.matrix().isIdentity()) return;
        scan->scanInfo->editTransform = edit.matrix();
        scan->scanInfo->editStatusTexturedModel = ScanInfo::EditStatus::Edited;
        ASSERT_TRUE(scan->saveScanInfo());
    }
    static WKMapViewController* map() { return qobject_cast<WKMapViewController*>(Shell::get().top()); }
};
}

TEST_F(ScanMapTest, TheModelLiesWhereItWasCaptured) {
    const auto reference = compute_las_geo_reference(scan->url);
    ASSERT_TRUE(reference);
    const Eigen::Affine3f moved = Eigen::Translation3f(5, 1, -3) * Eigen::AngleAxisf(2, Vector3f::UnitY()) * Eigen::Scaling(1.5f);
    for (const Eigen::Affine3f& edit : {Eigen::Affine3f::Identity(), moved}) {
        texture(edit);
        const auto found = ScanOnEarth::find(*scan);
        ASSERT_TRUE(found);
        const auto ground = GroundPicture::draw(*scan, *found);
        ASSERT_TRUE(ground) << ground.reason();
        const auto shade = [&](const Vector3f& point) {
            const Eigen::Vector2d pixel = ground->pixelOf(reference->locate(point.cast<double>()));
            const long at = std::lround(pixel.y()) * ground->picture.width + std::lround(pixel.x());
            return at < 0 || size_t(at) * 4 >= ground->picture.bgra.size() ? -1 : int(ground->picture.bgra[size_t(at) * 4]);
        };
        for (const float side : {-0.25f, 0.25f}) EXPECT_LT(shade(tile + Vector3f(side, 0, side)), 80);
        for (const float side : {-0.35f, 0.35f}) EXPECT_GT(shade(tile + Vector3f(side, 0, side)), 180);
        EXPECT_GT(shade({-tile.x(), 0, tile.z()}), 180);   // a mirrored model would have it there
    }
}

TEST_F(ScanMapTest, AllOfALongWayLiesOnTilesAlsoOverTheDateLine) {
    texture();
    auto found = ScanOnEarth::find(*scan);
    ASSERT_TRUE(found);
    const double east = found->place.longitude = 179.99;
    found->tracks.path = {{found->place.latitude, east, 0}, {found->place.latitude + 0.005, -179.98, 0}};   // 2 km
    const StandIn server;
    Preferences::standard().overrideForThisRun("mapTileAddress", server.address + "/tiles/fine/{z}/{x}/{y}.png");
    const fs::path page = scan->url / "page.html";
    const auto written = writeScanMapPage(*scan, *found, page);
    Preferences::standard().overrideForThisRun("mapTileAddress", std::string());
    ASSERT_TRUE(written) << written.reason();
    const std::string html = *readFile(page);
    std::istringstream from(html.substr(html.find("{\"capturedFromModel\"")));
    nlohmann::json document;
    from >> document;
    for (const auto& place : document["path"]) {
        const auto& tiles = document["tiles"];
        EXPECT_TRUE(std::any_of(tiles.begin(), tiles.end(), [&](const auto& tile) {
            const double x = std::ldexp(place[0].template get<double>() / 360 + 0.5, tile["z"].template get<int>()) - tile["x"].template get<double>();
            return x >= 0 && x <= 1;
        })) << place << " of " << tiles.size();
    }
}

TEST_F(ScanMapTest, TheViewerAsksBeforeItShowsTheMap) {
    auto* viewer = new MeshViewController(scan);
    Shell::get().push(viewer);
    settle();
    viewer->performMeshAction("View on Map");
    settle();
    EXPECT_EQ(text("alert-message"), "Please texture/process scan first.");
    click("alert-OK");
    texture(Eigen::Affine3f(Eigen::Translation3f(1, 0, 0)));
    viewer->currentScan()->loadScanInfo();
    viewer->performMeshAction("View on Map");
    settle();
    EXPECT_EQ(text("alert-title"), "Edited Model");
    click("alert-OK");
    ASSERT_TRUE(map());
    EXPECT_TRUE(map()->found());
    EXPECT_TRUE(text("info").startsWith("GPS Accuracy: < 5 meters"));
    EXPECT_EQ(text("showRoute"), "Show Route");
    click("showRoute");
    EXPECT_EQ(text("showRoute"), "Hide Route");
}

TEST_F(ScanMapTest, OpensAPageInTheBrowserThatNoTextCanTakeOver) {
    texture();
    TemporaryFolder programs;
    const fs::path browser = programs.path() / "xdg-open", opened = programs.path() / "opened";
    ASSERT_TRUE(writeFile(browser, "#!/bin/sh\nprintf %s \"$1\" > \"" + opened.string() + "\"\n"));
    fs::permissions(browser, fs::perms::owner_all);
    const QByteArray path = qgetenv("PATH");
    qputenv("PATH", QByteArray::fromStdString(programs.path()) + ":" + path);
    const auto old = newScanMapPage(*scan);
    ASSERT_TRUE(old);
    const fs::path yesterdays = old->parent_path() / "old.html";
    ASSERT_TRUE(writeFile(yesterdays, ""));
    fs::last_write_time(yesterdays, fs::file_time_type::clock::now() - std::chrono::hours(25));

    Shell::get().present(new WKMapViewController(scan), Layer::FullScreen);
    settle();
    click("openInBrowser");
    waitFor([&] { return fs::exists(opened) && fs::file_size(opened); });
    qputenv("PATH", path);
    const std::string page = readFile(readFile(opened).value()).value();
    EXPECT_EQ(page.find("</script><script>document.title"), page.npos);
    EXPECT_EQ(page.find("%%MODEL"), page.npos);
    EXPECT_NE(page.find("Hall \\u003c/script>"), page.npos);
    EXPECT_FALSE(fs::exists(yesterdays));
    for (const char* name : {"model.glb", "index_out.html"}) EXPECT_FALSE(fs::exists(scan->url / name));
}

TEST_F(ScanMapTest, WithoutAPlaceItSaysWhy) {
    const auto saysWith = [&](const char* key, const nlohmann::json& value) {
        for (const auto& entry : fs::directory_iterator(scan->url)) {
            if (!entry.path().filename().string().starts_with("frame_") || entry.path().extension() != ".json") continue;
            nlohmann::json record = readJson(entry.path()).value();
            record[key] = value;
            EXPECT_TRUE(writeJson(entry.path(), record));
        }
        Shell::get().present(new WKMapViewController(scan), Layer::FullScreen);
        settle();
        const QString message = text("alert-message");
        click("alert-OK");
        EXPECT_FALSE(has("openInBrowser"));   // no empty page stays
        return message;
    };
    EXPECT_EQ(saysWith("horizontalAccuracy", 500), "The GPS signal was too weak to find the place\nTake a longer scan outdoors.");
    EXPECT_TRUE(saysWith("hasGPS", false).contains("\"GPS Tag Scans\""));
}
