/*
 * Exercises scan folders on a real disk: the info.json record, the folder listing, copies, meshes,
 * camera frames and file names. A fixture points the process at a temporary documents folder, and
 * its helpers fill scan folders with small files or a first saved record. Most tests change a Scan
 * object, save it, then read the result back through a fresh Scan::init or as raw JSON, so that
 * what is on disk is judged and not what is in memory. Where order by date matters, a test swaps
 * in its own file date reader and must put the former one back before it ends.
 */
#include "app/storage/Scan.h"

#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/geometry/MatrixCoding.h"
#include "platform/preferences/Folders.h"

#include <gtest/gtest.h>

#include <csignal>
#include <fstream>
#include <map>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
/// A documents folder of its own for each test.
class ScanTest : public testing::Test {
protected:
    TemporaryFolder documents;

    void SetUp() override { setDocumentsFolder(documents.path()); }
    // The setting lives outside the fixture, so it is cleared here, before the member's destructor
    // runs and the folder's life ends.
    void TearDown() override { setDocumentsFolder({}); }

    // Each file gets its own name as its text. That makes it non-empty, but it is neither a valid
    // mesh nor valid JSON, so tests that need real contents write them afterwards.
    fs::path folder(const std::string& name, std::initializer_list<const char*> files = {"export.obj"}) {
        fs::path path = documents.path() / name;
        fs::create_directories(path);
        for (const char* file : files) std::ofstream(path / file) << file;
        return path;
    }

    // Makes a folder that already has a saved record. A null title leaves the field unset, while
    // "" sets an empty title, which is a different state.
    std::shared_ptr<Scan> scan(const std::string& name, const char* title = nullptr) {
        auto scan = Scan::init(folder(name));
        scan->scanInfo.emplace();
        if (title) scan->scanInfo->title = title;
        // EXPECT and not ASSERT, because ASSERT returns without a value and so doesn't compile in
        // a function that returns something.
        EXPECT_TRUE(scan->saveScanInfo());
        return scan;
    }
};

// A missing or unreadable record makes value() throw, which fails the calling test instead of
// comparing with nothing.
json recordOf(const fs::path& folder) { return readJson(folder / "info.json").value(); }
}

TEST_F(ScanTest, RecordGoesRound) {
    auto made = scan("a", "Stuhl „grün“");
    ScanInfo& info = *made->scanInfo;
    // 2^60 doesn't fit in 32 bits, so a count that passed through an int on its way would come
    // back changed.
    info.numVertices = int64_t(1) << 60;
    info.captureMode = ScanMode::TrueDepth;
    info.captureResolution = 0.009f;
    info.gpsLatitude = 48.137154;
    // Random entries make the matrix practically never symmetric, so swapped rows and columns
    // would show up in the exact comparison below.
    info.userTransform = Eigen::Matrix4f::Random();
    info.userOBB = std::make_shared<OrientedBoundingBox>(std::array<Eigen::Vector3f, 8>{});
    // Eigen's default constructor leaves coefficients unset, so without this fill the corners
    // would hold arbitrary values, perhaps NaN, which equals nothing.
    info.userOBB->points.fill(Eigen::Vector3f::Zero());
    info.userOBB->points[7] = {0.1f, 1e-7f, -3};
    ASSERT_TRUE(made->saveScanInfo());

    const ScanInfo read = *Scan::init(made->url)->scanInfo;
    EXPECT_EQ(toJson(read), toJson(info));
    EXPECT_EQ(read.userOBB->points, info.userOBB->points);
    EXPECT_EQ(read.userTransform, info.userTransform);
    // An unset optional is left out of the record altogether.
    EXPECT_FALSE(recordOf(made->url).contains("gpsAltitude"));
    EXPECT_EQ(recordOf(made->url)["captureMode"], 5);
}

TEST_F(ScanTest, EachKeyOfARecordCountsOnItsOwn) {
    json corners = json::array();
    // Seven corners, one fewer than a box has: the box must then be dropped as a whole, not filled
    // up.
    for (int i = 0; i < 7; ++i) corners.push_back({0, 0, 0});
    // Nearly each value here is wrong in a way of its own, and a bad one falls back to its default
    // without harming its neighbours. For counts, the text "12" and the fraction 12.5 give 0,
    // while 12.0 is whole and gives 12.
    ScanInfo read = scanInfoFromJson({
        {"numFaces", "12"}, {"numVertices", 12.5}, {"numImages", 12.0}, {"isFavorite", true}, {"title", 7},
        {"captureMode", 6}, {"editStatusTexturedModel", 2}, {"modifiedStatusRefinedModel", 5}, {"appBuildString", ""},
        {"userOBB", {{"points", corners}}}, {"captureResolution", 1e300}, {"transformToWorldMap", {{"m11", 2}}},
        {"editTransform", keyedMatrix(Eigen::Matrix4f::Zero())}});
    EXPECT_EQ(read.numFaces, 0);
    EXPECT_EQ(read.numVertices, 0);
    EXPECT_EQ(read.numImages, 12);
    EXPECT_EQ(read.isFavorite, 0);
    EXPECT_FALSE(read.title);
    EXPECT_EQ(read.captureMode, ScanMode::Unknown);
    EXPECT_EQ(read.editStatusTexturedModel, ScanInfo::EditStatus::Edited);
    EXPECT_EQ(read.modifiedStatusRefinedModel, ScanInfo::ModifiedStatus::Unknown);
    // An empty text that is present is kept; the default "-1" is for a missing key, as with
    // appVersionString.
    EXPECT_EQ(read.appBuildString, "");
    EXPECT_EQ(read.appVersionString, "-1");
    EXPECT_FALSE(read.userOBB);
    EXPECT_FALSE(read.editTransform);   // nobody could go back from it
    // 1e300 is a valid double but beyond the range of a float, about 3.4e38, so it counts as
    // unusable rather than becoming infinity.
    EXPECT_EQ(read.captureResolution, -1);
    // One entry of sixteen isn't a matrix: the 2 given for m11 must not end up in an otherwise
    // default transform.
    EXPECT_EQ(read.transformToWorldMap, Eigen::Matrix4f::Identity());
    // A record that isn't an object reads like an empty one.
    EXPECT_EQ(toJson(scanInfoFromJson(json::array())), toJson(scanInfoFromJson(json::object())));
    EXPECT_EQ(scanInfoFromJson(42).projectVersion, 0);
}

TEST_F(ScanTest, HoldersOfOneScanKeepEachOthersChanges) {
    // Both objects read the record now, before any change, so each later holds values that the
    // other has made outdated.
    auto window = scan("a", "Chair"), command = Scan::init(window->url);
    json foreign = recordOf(window->url);
    // A key that ScanInfo doesn't know, written behind the backs of both holders. Saves must carry
    // it along.
    foreign["laterKey"] = {1, 2};
    ASSERT_TRUE(writeJson(window->url / "info.json", foreign));

    command->scanInfo->title = "Armchair";
    command->scanInfo->meta_notes = "left leg loose";
    ASSERT_TRUE(command->saveScanInfo());
    window->scanInfo->numFaces = 500;
    // This object still has "Chair" in memory. Its save may write only what it changed itself,
    // numFaces, or it would undo the other's "Armchair".
    ASSERT_TRUE(window->saveScanInfo());
    window->scanInfo->isFavorite = 1;
    ASSERT_TRUE(window->saveScanInfo());
    // Clearing a field is a change too: the save has to remove the key from the file, not merely
    // omit to write it.
    command->scanInfo->meta_notes.reset();
    ASSERT_TRUE(command->saveScanInfo());

    json record = recordOf(window->url);
    EXPECT_EQ(record["title"], "Armchair");
    EXPECT_EQ(record["numFaces"], 500);
    EXPECT_EQ(record["isFavorite"], 1);
    EXPECT_FALSE(record.contains("meta_notes"));
    EXPECT_EQ(record["laterKey"], json({1, 2}));
}

TEST_F(ScanTest, ATitleGivenDuringTheCaptureStays) {
    const auto captured = Scan::create();
    // The new scan has no record on disk yet, so this one appears between its creation and its
    // first save. The save must merge with it.
    ASSERT_TRUE(writeJson(captured->url / "info.json", {{"title", "Kitchen"}}));
    captured->scanInfo->numFaces = 7;
    ASSERT_TRUE(captured->saveScanInfo());
    const auto record = readJson(captured->url / "info.json").value();
    EXPECT_EQ(record["title"], "Kitchen");
    EXPECT_EQ(record["numFaces"], 7);
}

TEST_F(ScanTest, ParallelSavesLoseNothing) {
    fs::path path = scan("a")->url;
    auto repeat = [&](auto change) {
        // The change is captured by copy because the parameter is gone once repeat returns. The
        // path can be a reference, since the threads are joined before it goes out of scope.
        return std::thread([&path, change] {
            // Each thread has its own Scan and changes one field, so the record on disk is all
            // they share. If two saves read the same old record and wrote one after the other, the
            // first one's change would be lost.
            auto mine = Scan::init(path);
            for (int i = 1; i <= 100; ++i) {
                change(*mine->scanInfo, i);
                EXPECT_TRUE(mine->saveScanInfo());
            }
        });
    };
    std::thread threads[] = {repeat([](ScanInfo& info, int i) { info.numFaces = i; }),
                             repeat([](ScanInfo& info, int i) { info.numVertices = i; }),
                             repeat([](ScanInfo& info, int i) { info.title = std::to_string(i); })};
    for (auto& thread : threads) thread.join();
    json record = recordOf(path);
    EXPECT_EQ(record["numFaces"], 100);
    EXPECT_EQ(record["numVertices"], 100);
    EXPECT_EQ(record["title"], "100");
}

TEST_F(ScanTest, AKilledSaveLeavesTheOldOrTheNewRecord) {
    // With an empty title the key exists from the start, so the check after the kill also works if
    // the child dies before its first save: length 0 matches numFaces 0.
    fs::path path = scan("a", "")->url;
    for (int round = 0; round < 40; ++round) {
        pid_t child = fork();
        if (child == 0) {
            auto mine = Scan::init(path);
            // The child never leaves this loop except through the kill or _exit. It must not
            // return into the test, where its copy of the fixture would clean up the folder the
            // parent still uses.
            for (int i = 0;; ++i) {
                mine->scanInfo->title = std::string(size_t(i % 50) * 1000, 'x');
                // The count repeats the length of the title, so a record mixed from two saves
                // gives itself away. For i = 53 the title has 3000 characters and numFaces is
                // 3000.
                mine->scanInfo->numFaces = int64_t(mine->scanInfo->title->size());
                if (!mine->saveScanInfo()) _exit(1);
            }
        }
        // The wait grows from 500 to 5843 microseconds over the 40 rounds, so that the kill hits
        // different moments of a save.
        usleep(useconds_t(500 + round * 137));
        kill(child, SIGKILL);
        int status = 0;
        waitpid(child, &status, 0);
        // A child whose save failed has left through _exit(1) and wasn't ended by a signal, so
        // that failure shows here.
        ASSERT_TRUE(WIFSIGNALED(status));
        json record = recordOf(path);
        ASSERT_EQ(record["numFaces"], record["title"].get<std::string>().size());
    }
    auto mine = Scan::init(path);
    mine->scanInfo->title = "after";
    EXPECT_TRUE(mine->saveScanInfo());  // no lock outlives its process
    EXPECT_EQ(mine->countFiles("info", ".json"), 1u);
}

TEST_F(ScanTest, AFailedSaveChangesNothing) {
    auto mine = scan("a", "Chair");
    json before = recordOf(mine->url);
    mine->scanInfo->title = "Table";
    // JSON has no NaN. The save must refuse the record as a whole, including the good title, and
    // leave the file as it was.
    mine->scanInfo->gpsLatitude = std::nan("");
    EXPECT_FALSE(mine->saveScanInfo());
    EXPECT_EQ(recordOf(mine->url), before);
    mine->scanInfo->gpsLatitude.reset();
    EXPECT_TRUE(mine->saveScanInfo());  // the title wasn't forgotten
    EXPECT_EQ(recordOf(mine->url)["title"], "Table");
    fs::remove_all(mine->url);
    EXPECT_FALSE(mine->saveScanInfo());
    // Saving must not bring back a folder that was deleted in the meantime.
    EXPECT_FALSE(fs::exists(mine->url));
}

TEST_F(ScanTest, ADamagedRecordIsNeitherReadNorReplaced) {
    fs::path path = folder("a");
    ASSERT_TRUE(writeFile(path / "info.json", "{\"title\": \"Cha"));
    auto mine = Scan::init(path);
    ASSERT_TRUE(mine);
    EXPECT_FALSE(mine->scanInfo);
    // With no record in memory there is nothing to save. That counts as success, and the damaged
    // text stays for someone to rescue.
    EXPECT_TRUE(mine->saveScanInfo());
    EXPECT_EQ(readFile(path / "info.json").value(), "{\"title\": \"Cha");
    using namespace std::string_literals;
    // The bytes start with the mark of little-endian UTF-16 and contain zeros. The s suffix keeps
    // the full length; a plain literal would end at the first zero when made into a string.
    ASSERT_TRUE(writeFile(path / "info.json", "\xFF\xFE{\0\"\0t\0i\0t\0l\0e\0\"\0:\0\"\0\xFC\0\x3D\xD8\x00\xDE\"\0}\0"s));
    mine->loadScanInfo();
    EXPECT_EQ(mine->scanInfo->title, "ü😀");
}

TEST_F(ScanTest, ListsScansNewestFirst) {
    folder("old", {"points.ply"});
    folder("middle", {"depth_00000.png"});
    folder("new", {"export_refined.obj"});
    // A record alone doesn't make a scan; the three folders above have points, depth images or a
    // mesh. The hidden folder and the plain file below don't count either.
    folder("record only", {"info.json"});
    folder(".hidden");
    std::ofstream(documents.path() / "file") << "x";
    auto start = Date(std::chrono::hours(1000));
    // Dates on disk can't be chosen freely, so they come from this reader. It refers to the local
    // start and therefore must be replaced before the test returns.
    auto earlier = setFileDateReader([&](const fs::path& path, FileDateKey) -> std::optional<Date> {
        return start + std::chrono::hours(path.filename() == "old" ? 0 : path.filename() == "middle" ? 1 : 2);
    });
    auto scans = Scan::loadAllScans();
    setFileDateReader(earlier);
    ASSERT_EQ(scans.size(), 3u);
    EXPECT_EQ(scans[0]->url.filename(), "new");
    EXPECT_EQ(scans[1]->url.filename(), "middle");
    EXPECT_EQ(scans[2]->url.filename(), "old");
    EXPECT_EQ(scans[2]->creationDate, start);
    EXPECT_FALSE(scans[0]->scanInfo);
}

TEST_F(ScanTest, ACopiedLibraryKeepsNamesAndOrder) {
    // The disk's dates are those of the copy, here in reverse.
    const std::vector<std::string> newestFirst{"2024_12_25_23_11_10", "2024_12_25_23_11_0912", "2024_12_25_23_11_09_10", "2024_12_25_23_11_09_2",
                                               "2024_12_25_23_11_09", "2024_12_25_23_11_08"};
    std::map<std::string, Date> dates;
    // The right side of an assignment is evaluated first, so size() is still the count before the
    // insertion: the newest name gets hour 0, the next hour 1. Sorting by disk dates would thus
    // reverse the list. Among equal seconds the suffix counts as a number, so _10 is newer than
    // _2.
    for (const std::string& name : newestFirst) folder(name), dates[name] = Date() + std::chrono::hours(dates.size());
    folder("2024_13_25_23_11_09"), folder("2024_12_25_23_11_09 old");   // no names of new scans
    // For the two folders without an entry, operator[] inserts a default Date, which puts them
    // behind the ones dated by their names.
    auto earlier = setFileDateReader([&](const fs::path& path, FileDateKey) -> std::optional<Date> { return dates[path.filename()]; });
    const auto scans = Scan::loadAllScans();
    setFileDateReader(earlier);
    ASSERT_EQ(scans.size(), newestFirst.size() + 2);
    for (size_t i = 0; i < newestFirst.size(); ++i) EXPECT_EQ(scans[i]->url.filename(), newestFirst[i]);
    EXPECT_EQ(scans.back()->creationDate, Date());
    EXPECT_EQ(scans[0]->shownName(), "25 Dec 2024, 23:11");
}

TEST_F(ScanTest, AScanWithoutTitleIsShownByItsTime) {
    const auto mine = scan("a", "Untitled Scan"), other = scan("b");   // earlier versions stored this
    const std::string stored = readFile(mine->url / "info.json").value();
    const auto now = Scan::init(mine->url);
    // The stored placeholder reads as no title at all, so the name shown comes from the time and
    // the export falls back to "model".
    EXPECT_FALSE(now->scanInfo->title);
    // Midnight may pass between making the folder and this check, so yesterday is accepted as
    // well.
    EXPECT_TRUE(now->shownName().starts_with("Today, ") || now->shownName().starts_with("Yesterday, ")) << now->shownName();
    EXPECT_EQ(now->exportFileName("glb", "model"), "model.glb");
    ASSERT_TRUE(now->saveScanInfo());
    // Reading turned the placeholder into nothing, but that isn't a change by the user: a save
    // without changes leaves the file as it is, byte for byte.
    EXPECT_EQ(readFile(mine->url / "info.json").value(), stored);
    other->scanInfo->title = "Chair";
    EXPECT_EQ(other->shownName(), "Chair");
}

TEST_F(ScanTest, CopiesAreWholeAndNumbered) {
    auto mine = scan("a", "Chair");
    fs::create_directory(mine->url / "optimized_poses");
    std::ofstream(mine->url / "optimized_poses" / "frame_00000.json") << "{}";
    std::ofstream(mine->url / ".writing-1-1") << "half";
    // Takes the first free name, so the copy becomes a_3, and its title gets the same number:
    // "Chair 3".
    folder("a_2", {"anything"});
    auto copy = mine->duplicate();
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->filename(), "a_3");
    EXPECT_EQ(Scan::init(*copy)->scanInfo->title, "Chair 3");
    EXPECT_EQ(Scan::init(mine->url)->scanInfo->title, "Chair");
    EXPECT_TRUE(fs::exists(*copy / "optimized_poses" / "frame_00000.json"));
    EXPECT_FALSE(fs::exists(*copy / ".writing-1-1"));
    ASSERT_TRUE(mine->remove());
    EXPECT_FALSE(fs::exists(mine->url));
    EXPECT_FALSE(mine->remove());
    EXPECT_FALSE(mine->duplicate());
    // Left are a_2 and a_3. The iterator also lists names with a leading dot, so remains of the
    // removal or of the failed copy would be counted.
    EXPECT_EQ(std::distance(fs::directory_iterator(documents.path()), {}), 2);  // nothing hidden remains
}

TEST_F(ScanTest, NewFoldersGetFreeNames) {
    // Made at almost the same moment, so a name taken from the clock alone would clash.
    auto first = Scan::create(), second = Scan::create();
    ASSERT_TRUE(first && second);
    EXPECT_NE(first->url, second->url);
    EXPECT_EQ(first->url.parent_path(), documents.path());
    EXPECT_TRUE(fs::is_empty(first->url));
    EXPECT_EQ(second->scanInfo->projectVersion, 1);

    auto kept = scan("exact", "Old");
    // Taking over an existing folder leaves its record alone until the first save. Unlike a record
    // that appears after creation, one that was there before is then replaced.
    auto again = Scan::create({}, kept->url);
    EXPECT_EQ(recordOf(kept->url)["title"], "Old");
    ASSERT_TRUE(again->saveScanInfo());
    EXPECT_FALSE(recordOf(kept->url).contains("title"));  // a new record replaces, it doesn't mix
    EXPECT_FALSE(Scan::create("/proc/none"));
}

TEST_F(ScanTest, QuestionsTestNamesNotPaths) {
    // The folder's own name contains the very pieces the questions look for, so a test on the
    // whole path would count wrongly. Frame 1 is created before frame 0 to show that the images
    // come back sorted.
    fs::path path = folder("frame_depth_.json.png.jpg", {"export.obj", "textured_output.obj", "frame_00001.jpg", "frame_00000.jpg",
                           "frame_00000.json", "frame_00001.json", "depth_00000.png"});
    auto mine = Scan::init(path);
    EXPECT_EQ(mine->numFrameImages(), 2u);
    EXPECT_EQ(mine->numDepthImages(), 1u);
    // Two images but one depth map.
    EXPECT_FALSE(mine->hasDepthForAllFrames());
    EXPECT_EQ(mine->frameImageURLs(), (std::vector<fs::path>{path / "frame_00000.jpg", path / "frame_00001.jpg"}));
    EXPECT_EQ(mine->meshURL(), path / "textured_output.obj");
    EXPECT_EQ(mine->untexturedMeshURL(), path / "export.obj");
    EXPECT_FALSE(mine->hasTexturedModel());
    EXPECT_EQ(mine->thumbnailURL(), path / "frame_00000.jpg");
}

TEST_F(ScanTest, RevertNeverDeletesTheOnlyModel) {
    // Without export.obj there is nothing to revert to, so both derived meshes must survive the
    // attempt.
    fs::path path = folder("a", {"export_refined.obj", "textured_output.obj"});
    EXPECT_FALSE(Scan::init(path)->revertToOriginalMesh());
    EXPECT_TRUE(fs::exists(path / "export_refined.obj"));
    EXPECT_TRUE(fs::exists(path / "textured_output.obj"));
    // Creates the file with no bytes in it. Its existence alone must not be enough to give up the
    // other models.
    std::ofstream(path / "export.obj") << "";
    EXPECT_FALSE(Scan::init(path)->revertToOriginalMesh());   // to nothing
    EXPECT_TRUE(fs::exists(path / "export_refined.obj"));
    std::ofstream(path / "export.obj") << "v 0 0 0\n";
    auto mine = Scan::init(path);
    mine->scanInfo.emplace();
    mine->scanInfo->numFaces_orig = 7, mine->scanInfo->numVertices_orig = 5;
    mine->scanInfo->editStatusTexturedModel = ScanInfo::EditStatus::Edited;
    // A real mesh of three vertices and one face, because deleting the textured one makes the
    // counts be taken anew from this file.
    ASSERT_TRUE(writeFile(path / "export_refined.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n"));
    ASSERT_TRUE(mine->deleteTexturedMesh());
    EXPECT_EQ(mine->meshURL(), path / "export_refined.obj");
    EXPECT_EQ(recordOf(path)["numVertices"], 3);   // of the mesh that remains
    EXPECT_EQ(recordOf(path)["editStatusTexturedModel"], 1);
    ASSERT_TRUE(mine->revertToOriginalMesh());
    EXPECT_EQ(mine->meshURL(), path / "export.obj");
    // The count comes from numFaces_orig, set to 7 above; the file itself has a vertex and no
    // face.
    EXPECT_EQ(recordOf(path)["numFaces"], 7);
    // Now the refined mesh is the only model left, so deleting it has to be refused.
    fs::rename(path / "export.obj", path / "export_refined.obj");
    EXPECT_FALSE(mine->deleteRefinedMesh());
    EXPECT_TRUE(fs::exists(path / "export_refined.obj"));
}

TEST_F(ScanTest, NamesAndPlaces) {
    auto mine = scan("a", " a/b:c  d ");
    // The slash and the colon are dropped, the outer spaces are trimmed and the double space
    // becomes one underscore.
    EXPECT_EQ(mine->usdzURL().filename(), "abc_d.usdz");
    EXPECT_EQ(mine->exportFileName("OBJ", "model"), "abc_d.obj");
    // With the last argument true the given name is used instead of the title, and its space
    // stays.
    EXPECT_EQ(mine->exportFileName("obj", "my model", false, true), "my model.obj");
    EXPECT_EQ(mine->exportFileName("", "model"), "abc_d");
    // The time in the name depends on the clock, so only the length is compared.
    EXPECT_EQ(mine->exportFileName("glb", "model", true, true).size(), std::string("model_14_03_09.glb").size());
    EXPECT_FALSE(mine->gpsCoordinateString());
    mine->scanInfo->gpsLatitude = 12, mine->scanInfo->gpsLongitude = -0.00001;
    EXPECT_EQ(mine->gpsCoordinateString(), "12.0,-1e-05");
    // Latitude and longitude are enough for the text but not for a location, which also needs the
    // altitude.
    EXPECT_FALSE(mine->location());
    mine->scanInfo->gpsAltitude = 500;
    EXPECT_EQ(mine->location()->altitude, 500);
    EXPECT_EQ(emptyThumbnailImage().width, 240);
}

TEST(FolderListing, Texts) {
    // Characters unfit for a file name, control characters and the byte 0xFF, which can't occur in
    // UTF-8, are dropped, while letters beyond ASCII and emoji stay.
    EXPECT_EQ(sanitizedFileName("a/b:c?\n\x07 ü\xE2\x80\xA8😀\xFF"), "abc ü😀");
    EXPECT_EQ(whitespaceToUnderscores("  eins   zwei\tdrei\u00A0 "), "eins_zwei_drei");
    EXPECT_EQ(collapsedWhitespace(" \n"), "");
}

TEST(FolderListing, UndatedFirstThenByNameAndSizes) {
    TemporaryFolder folder;
    for (const char* name : {"c", "a", "b", "z"}) std::ofstream(folder.path() / name) << std::string(5000, 'x');
    // "z" has no date and comes first. The others share one date, so their names decide, whatever
    // order they were created in.
    auto earlier = setFileDateReader([](const fs::path& path, FileDateKey) -> std::optional<Date> {
        if (path.filename() == "z") return {};
        return Date();
    });
    auto names = sortedFileNames(folder.path(), FileDateKey::creationDate, false);
    setFileDateReader(earlier);
    EXPECT_EQ(names.value(), (std::vector<std::string>{"z", "a", "b", "c"}));
    EXPECT_FALSE(sortedFileNames(folder.path() / "none", FileDateKey::creationDate, false));
    // Four files of 5000 bytes make 20000. Disk space is given out in blocks, so the sum may be
    // larger but not smaller.
    EXPECT_GE(allocatedSizeOfDirectory(folder.path()).value(), 20000u);
    EXPECT_FALSE(allocatedSizeOfDirectory(folder.path() / "none"));
}

TEST_F(ScanTest, FrameRecordsGoRound) {
    fs::path path = folder("a");
    CameraFrame frame;
    frame.frame_index = 3;
    frame.time = 12345.678901234;
    frame.cameraPoseARFrame = Eigen::Matrix4f::Random();
    frame.intrinsics << 1400, 0, 960, 0, 1401, 720, 0, 0, 1;
    frame.averageVelocity = 0.1f;
    // The 7 is added to the frame's own index 3, which gives frame_00010.json and index 10 in the
    // record.
    ASSERT_TRUE(saveCameraFrames(path, {frame}, 7));
    json record = readJson(path / "frame_00010.json").value();
    EXPECT_EQ(record.size(), 10u);
    EXPECT_EQ(record["frame_index"], 10);
    // Matrices are stored row by row, though Eigen keeps columns together by default: entry 2 is
    // row 0, column 2. Likewise entry 3 of the pose is row 0, column 3.
    EXPECT_EQ(record["intrinsics"][2], 960);
    EXPECT_EQ(record["cameraPoseARFrame"][3], frame.cameraPoseARFrame(0, 3));
    frame.hasGPS = true;
    frame.latitude = 48.1371541234;
    // The index passed here wins over the frame's own 3, in the file name and in the record.
    ASSERT_TRUE(frame.writeJSON(path, 9));
    std::ofstream(path / "frame_00009.jpg") << "x";
    std::ofstream(path / ".frame_00001.json") << "{}";
    std::ofstream(path / "frame_00011.json") << "[]";
    // An object with unusable values still counts as a frame, with defaults in their place: two
    // numbers aren't a 3x3 matrix and 1 isn't a boolean. The hidden file and the array above are
    // skipped, which leaves frames 9, 10 and 12.
    std::ofstream(path / "frame_00012.json") << R"({"intrinsics": [1, 2], "latitude": 3, "hasGPS": 1})";

    auto mine = Scan::init(path);
    auto frames = mine->loadCameraFrames();
    ASSERT_EQ(frames.size(), 3u);
    EXPECT_EQ(frames[0].frame_index, 9);
    EXPECT_EQ(frames[0].latitude, frame.latitude);
    EXPECT_EQ(frames[0].imageUrl, path / "frame_00009.jpg");
    EXPECT_EQ(frames[1].cameraPoseARFrame, frame.cameraPoseARFrame);
    EXPECT_EQ(frames[1].time, frame.time);
    EXPECT_EQ(frames[1].averageVelocity, frame.averageVelocity);
    EXPECT_EQ(frames[2].intrinsics, Eigen::Matrix3f::Identity());
    EXPECT_FALSE(frames[2].hasGPS);
    EXPECT_EQ(mine->loadCameraFrames({}, true).size(), 1u);

    // JSON can't hold infinity either, so the write must fail before it touches the existing file.
    frame.cameraPoseARFrame(0, 3) = INFINITY;
    json before = readJson(path / "frame_00009.json").value();
    EXPECT_FALSE(frame.writeJSON(path, 9));
    EXPECT_EQ(readJson(path / "frame_00009.json").value(), before);
}

TEST_F(ScanTest, RefinedPosesOfATrueDepthCapture) {
    auto mine = scan("a");
    fs::create_directory(mine->url / "optimized_poses");
    CameraFrame frame;
    ASSERT_TRUE(frame.writeJSON(mine->url, 0));
    // The time marks the origin of a frame: 2 for the refined record, the default -1 for the one
    // in the scan folder.
    frame.time = 2;
    ASSERT_TRUE(frame.writeJSON(mine->url / "optimized_poses", 0));
    std::ofstream(mine->url / "frame_00000.jpg") << "x";
    EXPECT_EQ(mine->loadCameraFrames()[0].time, 2);
    EXPECT_TRUE(mine->hasDepthOffset());
    mine->scanInfo->captureMode = ScanMode::TrueDepth;
    EXPECT_FALSE(mine->hasDepthOffset());
    EXPECT_EQ(mine->loadCameraFrames()[0].time, 2);
    // The pose comes from the subfolder, but the image is still found in the scan folder.
    EXPECT_EQ(mine->loadCameraFrames()[0].imageUrl, mine->url / "frame_00000.jpg");
    // Naming the folder explicitly bypasses the refined poses.
    EXPECT_EQ(mine->loadCameraFrames(mine->url)[0].time, -1);
}

TEST_F(ScanTest, LongTitlesEndWithAWholeCharacter) {
    std::string title = "a";
    for (int i = 0; i < 200; ++i) title += "ü";
    auto made = scan("a", title.c_str());
    // The title has 1 + 200 * 2 = 401 bytes. The cut after 239 falls between two characters; one
    // more "ü" would make 241.
    EXPECT_EQ(made->exportFileName("glb", "model"), title.substr(0, 239) + ".glb");
    made->scanInfo->title = "ab" + title.substr(1);
    // One more byte in front shifts the pairs, so a cut at 239 would split an "ü". The name ends
    // at 2 + 236 = 238 bytes instead.
    EXPECT_EQ(made->usdzURL().filename(), "ab" + title.substr(1, 236) + ".usdz");
    // The "u" alone would end at byte 239, but its combining mark takes two more. Both go, since a
    // bare "u" would be a different character.
    made->scanInfo->title = std::string(238, 'a') + "u\u0308";   // one character of two signs
    EXPECT_EQ(made->exportFileName("glb", "model"), std::string(238, 'a') + ".glb");
    // Nothing usable remains of these titles, so the fallback name steps in.
    for (const char* nothing : {"???", "/.."}) {
        made->scanInfo->title = nothing;
        EXPECT_EQ(made->exportFileName("glb", "model"), "model.glb");
    }
}
