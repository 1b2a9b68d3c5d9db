/*
 * Checks how scans lie in a project's scene: which actions a selection offers, how placements are
 * saved or burnt into a scan's files, and how captures are aligned to a reference. The tests share
 * a fixture that clears the documents and creates a project; they add scans, open a Composition
 * and run its tasks with perform(), so that a result can be checked right after. Projects, scans
 * and compositions meet in the files on disk. To see what was really stored, a test therefore
 * builds another Project or Scan from the same URL, which shows only what was saved before.
 */
#include "app/scene/Composition.h"

#include "app/recording/SessionDriver.h"
#include "app/storage/AppSettings.h"
#include "app/storage/EditedModel.h"
#include "app/storage/ScanCloud.h"
#include "core/base/OutputFile.h"
#include "core/geometry/PlyFile.h"
#include "platform/ar/simulated/SimulatedWalk.h"
#include "platform/preferences/Folders.h"
#include "tests/app/ScanFolders.h"

#include <gtest/gtest.h>

#include <Eigen/Geometry>
#include <algorithm>

namespace fs = std::filesystem;
using Eigen::Matrix4f, Eigen::Vector3f;

namespace {
// A screen for captures without a user. An alert counts as a test failure with its message, and
// the scan saved last is kept, so that it outlives the controller that made it.
struct Silent final : capture::CaptureView {
    std::shared_ptr<Scan> saved;
    void showAlert(const std::string&, const std::string& message, const std::vector<capture::AlertAction>&) override { ADD_FAILURE() << message; }
    void scanSaved(const std::shared_ptr<Scan>& scan) override { saved = scan; }
};

// The turn about the vertical axis comes first, the shift after it. displaced(90, {1, 0, 0}) takes
// the point (0, 0, 1) to (1, 0, 0) by the turn and then to (2, 0, 0).
Matrix4f displaced(float degrees, const Vector3f& by) { return (Eigen::Translation3f(by) * Eigen::AngleAxisf(degrees * float(M_PI) / 180, Vector3f::UnitY())).matrix(); }

// One title per line in the order of the menu, so that a single comparison covers missing, surplus
// and misplaced entries.
std::string titlesOf(const Composition& composition) {
    std::string titles;
    for (const auto& entry : composition.actions()()) titles += std::string(entry.title) + "\n";
    return titles;
}

class Compositions : public testing::Test {
protected:
    std::shared_ptr<Project> project;
    void SetUp() override {
        // Clears before creating, so that scans left by an earlier test don't get into this one.
        clearDocuments();
        project = *Project::createNew("House");
    }
    // Compares folder names and not pointers, so a Scan loaded separately from the item's own is
    // found too. Items without a scan are passed over; the result is null if the scan isn't in the
    // scene.
    SceneItemPtr itemOf(const Composition& composition, const Scan& scan) {
        for (const SceneItemPtr& item : composition.root()->allDescendants()) if (item->scanRef && item->scanRef->scanDirName == scan.url.filename()) return item;
        return nullptr;
    }
};
}

TEST_F(Compositions, TheMenuFitsTheSelection) {
    const auto a = saveSmallScan("a"), b = saveSmallScan("b");
    ASSERT_TRUE(project->addScan(*a) && project->addScan(*b));
    Composition composition(project);
    const std::string always = "Capture Unaligned Scan\nCapture Initial Alignment\nSave All Positions\n";
    EXPECT_EQ(titlesOf(composition), always);
    composition.select(itemOf(composition, *b));
    EXPECT_EQ(titlesOf(composition), "Capture Unaligned Scan\nCapture Initial Alignment\nWrite Position into Files\nSave All Positions\n");
    // The selection grows: b stays selected when a joins it. Two scans can be aligned with each
    // other, while writing a position into files is offered for a single one.
    composition.select(itemOf(composition, *a));
    EXPECT_EQ(titlesOf(composition), "Capture Unaligned Scan\nAlign Selected Scans\nCapture Initial Alignment\nSave All Positions\n");
    EXPECT_EQ(composition.scanItems()[0], itemOf(composition, *b));   // selected first
    composition.clearSelection();
    EXPECT_EQ(titlesOf(composition), always);
    // The root stands for the scans below it, so both are there to play.
    composition.select(composition.root());
    EXPECT_NE(titlesOf(composition).find("Play Scans"), std::string::npos);
    EXPECT_EQ(composition.scansToPlay().size(), 2u);
}

TEST_F(Compositions, AScanThatAnotherProgramBurntIsNotMovedTwice) {
    const auto scan = saveSmallScan("a");
    const Matrix4f place = displaced(30, {1, 2, 0});
    ASSERT_TRUE(project->addScan(*scan, place));
    // Both compositions have to be open before the first burn. The one called open then still
    // holds the old placement when its turn comes, and the files already contain it.
    Composition open(project), other(*Project::init(project->url));
    ASSERT_TRUE(perform(*other.burn(itemOf(other, *scan))));
    EXPECT_TRUE(perform(*open.burn(itemOf(open, *scan))));
    // Applied a second time, the turn would add up to 60 degrees instead of 30.
    EXPECT_TRUE(Scan::init(scan->url)->scanInfo->transformToWorldMap.isApprox(place, 1e-5f));
}

// Whatever happens to a scan in one project or by itself, it shows in the same place in another.
TEST_F(Compositions, EachProjectHasItsOwnPlaces) {
    const auto scan = saveRoomScan("a");
    ASSERT_TRUE(project->addScan(*scan));
    // Loads scan, project and mesh anew from disk and follows the first vertex of the shown mesh
    // into the scene. Results are comparable only while the order of vertices stays the same,
    // which is why the step "edited" starts from a copy of export.obj.
    const auto corner = [&](const std::shared_ptr<Project>& shown) {
        const auto now = Scan::init(scan->url);
        Composition composition(*Project::init(shown->url));
        SimpleObjMesh mesh;
        EXPECT_TRUE(simple_obj_load(now->meshURL()->c_str(), mesh));
        return Vector3f((itemOf(composition, *scan)->sceneFromFile(now->shownFromCaptured()) * Vector3f(mesh.positions.data()).homogeneous()).head<3>());
    };
    const Vector3f before = corner(project);
    // Duplicated after the scan was added, so both projects show the same scan, and a change to
    // its files concerns both.
    const auto other = *Project::init(*project->duplicate());
    // Moves the scan in the other project only. Multiplying from the left applies the movement in
    // the coordinates around the item, on top of its present placement; it is then either burnt
    // into the files or just saved.
    const auto move = [&](const Matrix4f& by, bool burn) {
        Composition composition(*Project::init(other->url));
        const SceneItemPtr item = itemOf(composition, *scan);
        item->placement = by * item->placement;
        ASSERT_TRUE(perform(burn ? *composition.burn(item) : *composition.task(Composition::Action::saveAll)));
    };
    const auto edit = [&](const Matrix4f& by) {
        const auto now = Scan::init(scan->url);
        auto model = EditedModel::open(*now);
        ASSERT_TRUE(model) << model.reason();
        ASSERT_TRUE(model->moved(by).save(*now));
    };
    // The steps build on one another and can't be reordered freely: "edited" creates the textured
    // model that "burnt after an edit" moves and "without texture" deletes. A failed ASSERT leaves
    // only its own step, and the loop goes on.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"placed", [&] { move(displaced(40, {5, 0, 1}), false); }},
        {"burnt", [&] { move(displaced(0, {0, 1, 0}), true); }},
        {"edited", [&] { copyFile(scan->url / "export.obj", scan->url / "textured_output.obj", false); ASSERT_TRUE(writeFile(scan->url / "textured_output.jpg", "picture")); edit(displaced(70, {0, 2, 3})); }},
        {"levelled", [&] { ASSERT_TRUE(Scan::init(scan->url)->applyTransform(displaced(-25, {2, 0, 0}))); }},
        {"burnt after an edit", [&] { move(displaced(10, {-3, 0, 0}), true); }},
        {"without texture", [&] { ASSERT_TRUE(Scan::init(scan->url)->deleteTexturedMesh()); }},
    };
    // The place in the other project, taken after "burnt" and compared after "levelled". Neither
    // the edit nor the levelling in between may shift the scan there.
    Vector3f there = before;
    for (const auto& [name, step] : steps) {
        step();
        EXPECT_LT((corner(project) - before).norm(), 1e-3f) << name;
        if (std::string(name) == "burnt") there = corner(other);
        if (std::string(name) == "levelled") { EXPECT_LT((corner(other) - there).norm(), 1e-3f); }
    }
    // Makes sure that the scan did move in the other project; otherwise the comparisons above
    // would hold even if the steps did nothing.
    EXPECT_GT((corner(other) - before).norm(), 1.f);
}

TEST_F(Compositions, PlacesLastOnceSavedAndBurningKeepsThePicture) {
    const auto scan = saveSmallScan("a");
    ASSERT_TRUE(project->addScan(*scan));
    const Matrix4f place = displaced(30, {1, 2, 3});
    // Reads the mesh from disk at each call, so the result depends on when it is called: before
    // the burn for the expected points, after it for the actual ones. The positions are a flat row
    // of x, y, z, hence the step of 3.
    const auto corners = [&](const Matrix4f& placement) {
        SimpleObjMesh mesh;
        EXPECT_TRUE(simple_obj_load((scan->url / "export.obj").c_str(), mesh));
        std::vector<Vector3f> points;
        for (size_t i = 0; i < mesh.positions.size(); i += 3) points.push_back((placement * Vector3f(&mesh.positions[i]).homogeneous()).head<3>());
        return points;
    };
    const auto before = corners(place);
    {
        Composition composition(project);
        EXPECT_FALSE(composition.hasUnsavedPlacements());
        itemOf(composition, *scan)->placement = place;
        EXPECT_TRUE(composition.hasUnsavedPlacements());
        ASSERT_TRUE(perform(*composition.task(Composition::Action::saveAll)));
        EXPECT_FALSE(composition.hasUnsavedPlacements());
    }
    // The first composition is gone by now and the project is read anew, so the placement can only
    // come from what saveAll wrote.
    Composition composition(*Project::init(project->url));
    const SceneItemPtr item = itemOf(composition, *scan);
    EXPECT_TRUE(item->placement.isApprox(place));
    ASSERT_TRUE(perform(*composition.burn(item)));
    // The burn moves the placement into the scan's own files, and nothing is left for the scene to
    // add.
    EXPECT_TRUE(item->sceneFromFile().isIdentity(1e-5f));
    EXPECT_FALSE(composition.hasUnsavedPlacements());
    // Without a user transform the points of the file count as they are.
    const auto after = corners(Scan::init(scan->url)->scanInfo->userTransform.value_or(Matrix4f::Identity()));
    for (size_t i = 0; i < before.size(); ++i) EXPECT_LT((before[i] - after[i]).norm(), 1e-4f);
}

TEST_F(Compositions, OnlyPointsMadeFromAMeshAreACache) {
    const auto meshed = saveSmallScan("meshed"), points = saveSmallScan("points");
    for (const auto& scan : {meshed, points}) ASSERT_TRUE(writePly(scan->url / "points.ply", {{{0, 0, 0}, {1, 0, 0}}, {}, {}}));
    // An hour older than the mesh, so this cloud is out of date and has to be made again.
    fs::last_write_time(meshed->url / "points.ply", fs::file_time_type::clock::now() - std::chrono::hours(1));
    // For a scan in this mode the points are the capture itself. Making them anew from a mesh
    // would lose them.
    points->scanInfo->captureMode = ScanMode::PointCloud;
    ASSERT_TRUE(points->saveScanInfo());
    EXPECT_TRUE(hasCachedCloud(*meshed));
    EXPECT_FALSE(hasCachedCloud(*points));
    const auto before = *readFile(points->url / "points.ply"), old = *readFile(meshed->url / "points.ply");
    ASSERT_TRUE(cloudForAligning(*points) && cloudForAligning(*meshed));
    EXPECT_EQ(*readFile(points->url / "points.ply"), before);
    EXPECT_NE(*readFile(meshed->url / "points.ply"), old);   // the mesh was newer
}

TEST_F(Compositions, ARefusalNamesWhatIsMissing) {
    const auto scan = saveSmallScan("a");
    ASSERT_TRUE(project->addScan(*scan));
    ASSERT_TRUE(writePly(documentsFolder() / "site.ply", {{{0, 0, 0}, {1, 0, 0}}, {}, {}}));
    ASSERT_TRUE(project->importReferenceScan(documentsFolder() / "site.ply"));
    Composition composition(project);
    // Tries the alignment anew at each call, so it sees the files and records as the lines in
    // between left them.
    const auto refusal = [&] { return perform(*composition.align(itemOf(composition, *scan), composition.referenceItem())).reason(); };
    EXPECT_TRUE(refusal().ends_with("the reference has none.")) << refusal();
    EXPECT_EQ(refusal().find("Process"), std::string::npos);   // there are no photos
    ASSERT_TRUE(writeFile(scan->url / "frame_00000.jpg", "photo"));
    EXPECT_NE(refusal().find("\"a\" has none: \"Process\""), std::string::npos) << refusal();
    // The photo is still there, but a modified model changes the advice from "Process" to
    // "Texture".
    scan->scanInfo->modifiedStatusRefinedModel = ScanInfo::ModifiedStatus::Modified;
    ASSERT_TRUE(scan->saveScanInfo());
    EXPECT_NE(refusal().find("\"a\" has none: \"Texture\""), std::string::npos) << refusal();
    // Damaged last, because this refusal then takes the place of the ones checked above.
    ASSERT_TRUE(writeFile(project->referenceScan()->url / "points.ply", "damaged"));
    EXPECT_TRUE(refusal().starts_with("The points of the reference can't be read")) << refusal();
}

// The true room as reference, a capture tied to it, and another that finds its place by the saved map.
TEST_F(Compositions, CapturesLieInTheirTruePlace) {
    const auto room = ar::SimulatedScene::named("room", ar::SimulatedScene::Light::Plain);
    // The reference is made from the surface of the simulated room itself. A scan aligned to it
    // therefore lies in the room's coordinates, and its error can be measured against the room.
    const SimpleObjMesh truth = room->surface(0.03f);
    std::vector<Vector3f> points;
    for (size_t i = 0; i < truth.positions.size(); i += 3) points.push_back(Vector3f::Map(&truth.positions[i]));
    ASSERT_TRUE(writePly(documentsFolder() / "room.ply", {points, {}, {}}));
    ASSERT_TRUE(project->importReferenceScan(documentsFolder() / "room.ply"));

    Silent screen;
    // Path 0 is captured by itself; path 1 is merged with the initial alignment scan, which has to
    // exist by then. Purpose, project and merge are set before the view appears.
    const auto capture = [&](capture::AppCaptureMode purpose, int path) {
        capture::CaptureController controller(std::make_unique<ar::Session>(ar::simulatedSource({.scene = room, .path = path, .seconds = 6, .sensor = {.width = 480, .height = 360}}), 5 + uint32_t(path)), screen);
        controller.scanModeSelected(ScanMode::LowRes);
        controller.appCaptureMode = purpose, controller.currentProject = project->url;
        ASSERT_TRUE(controller.setMergeWithScan(path ? project->initialAlignmentScan() : nullptr));
        controller.viewWillAppear();
        capture::SessionDriver(controller, {.checksDisk = false}).run([] { return true; });
    };
    // The median distance of the vertices from the true surface, so a few stray ones don't matter:
    // of five distances it is the third smallest. An unreadable or empty mesh gives infinity,
    // which fails every limit.
    const auto error = [&](const Scan& scan, const Matrix4f& placement) {
        SimpleObjMesh mesh;
        std::vector<float> distances;
        if (!simple_obj_load((scan.url / "export.obj").c_str(), mesh) || mesh.positions.empty()) return INFINITY;
        for (size_t i = 0; i < mesh.positions.size(); i += 3) distances.push_back(std::abs(room->distance((placement * Vector3f(&mesh.positions[i]).homogeneous()).head<3>())));
        std::nth_element(distances.begin(), distances.begin() + long(distances.size() / 2), distances.end());
        return distances[distances.size() / 2];
    };

    Composition composition(project);
    std::vector<SceneTask> tasks;
    // Collects the tasks instead of starting them, and is set before anything can ask for one.
    composition.start = [&](SceneTask task) { tasks.push_back(std::move(task)); };
    // Each task is copied and taken out before it runs, because it may append others to the same
    // vector. Those are performed as well, since the loop looks again after each one.
    const auto performAll = [&] {
        while (!tasks.empty()) {
            const SceneTask task = tasks.front();
            tasks.erase(tasks.begin());
            const auto done = perform(task);
            ASSERT_TRUE(done) << done.reason();
        }
    };
    capture(capture::AppCaptureMode::initialAlignmentToReference, 0);
    ASSERT_TRUE(screen.saved);
    EXPECT_FALSE(project->initialAlignmentScan());   // not before its cloud is there
    composition.finishWaitingAlignments();           // as after a kill
    performAll();
    const SceneItemPtr alignment = composition.alignmentItem();
    const auto scan = project->initialAlignmentScan();
    ASSERT_TRUE(alignment && scan);
    const Matrix4f placeFromSession = ar::readWorldMap(scan->url / "world_map.arkit")->placeFromWorld;
    // Starts 10 degrees and 0.3 away from the true place, so that the alignment has something to
    // correct.
    alignment->placement = displaced(10, {0.3f, 0, 0}) * placeFromSession;
    ASSERT_TRUE(perform(*composition.task(Composition::Action::alignInitial)));
    EXPECT_LT(error(*scan, alignment->sceneFromFile()), 0.01f);

    capture(capture::AppCaptureMode::augmentReferenceScan, 1);
    composition.addCapturedAlignedScan(screen.saved);
    performAll();
    const SceneItemPtr added = itemOf(composition, *screen.saved);
    ASSERT_TRUE(added);
    EXPECT_TRUE(added->sceneFromFile().isIdentity(1e-4f));   // burnt in
    EXPECT_LT(error(*screen.saved, added->sceneFromFile()), 0.01f);
    // Read anew from disk: the second capture was recorded in the project, not just shown in this
    // scene.
    EXPECT_EQ((*Project::init(project->url))->mobileCaptureReferences().size(), 1u);
}
