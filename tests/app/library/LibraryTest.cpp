/*
 * Works the list of scans as a user would, with clicks, keys, drags and touches on items found by
 * name. Each test starts from three saved scans and a new list on top of the shell. Checks look
 * both at what is on screen and at the scan folders, since a change has to reach the two. Folders
 * vanish some time after their rows, so tests wait for that before they go on.
 */
#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"

#include "app/library/ScansViewController.h"
#include "app/shell/SettingsViewController.h"
#include "app/storage/AppSettings.h"
#include "core/base/OutputFile.h"

#include <QtTest>

namespace fs = std::filesystem;

class LibraryTest : public Screens {
protected:
    // The scans are saved before the list is made, so that it finds them without a reload.
    void SetUp() override {
        Screens::SetUp();
        clearDocuments();
        for (const char* title : {"Chair", "Table lamp", "Old chair"}) scans[title] = saveSmallScan(title);
        library = new ScansViewController;
        Shell::get().push(library);
        settle();
    }
    /// Which happens behind the screen.
    static void waitUntilGone(const fs::path& folder) { waitFor([&] { return !fs::exists(folder); }); }

    // By the title at the start: "Chair" still leads to the same folder after a rename.
    std::map<std::string, std::shared_ptr<Scan>> scans;
    ScansViewController* library = nullptr;
};

TEST_F(LibraryTest, SearchFindsTitlesWhateverTheirCaseAlsoAfterReloading) {
    click("search");
    type("CHAIR");
    EXPECT_TRUE(has("scan-Chair") && has("scan-Old chair"));
    EXPECT_FALSE(has("scan-Table lamp"));
    // Added behind the list's back while the search is on: the reload has to find it and still
    // hide it.
    saveSmallScan("New lamp");
    library->reloadScans();
    settle();
    EXPECT_FALSE(has("scan-New lamp"));
    // Makes the search "CHAIRs", which no title contains.
    type("s");
    EXPECT_EQ(text("no-data"), "No Scans found in search.");
    press(Qt::Key_Escape);
    EXPECT_TRUE(has("scan-New lamp"));
}

TEST_F(LibraryTest, F5ShowsWhatAnotherProgramAdded) {
    saveSmallScan("New lamp");
    press(Qt::Key_F5);
    EXPECT_TRUE(has("scan-New lamp"));
}

TEST_F(LibraryTest, OnlySettingsThatRowsFollowReadAllScansAgain) {
    // On disk but not yet in the list, it appears only once the scans are read again. That makes
    // it the sign of a reload for both settings below.
    saveSmallScan("New lamp");
    SettingsAdvancedViewController settings;
    settings.form()->row("Map Credit")->setValue("Somebody");
    settle();
    EXPECT_FALSE(has("scan-New lamp"));
    settings.form()->row("Measurements on Scan List")->setValue(true);
    settle();
    EXPECT_TRUE(has("scan-New lamp"));
    // Settings outlast the test, so they are removed for the sake of the next one.
    for (const AnySetting* setting : AppSettings::all()) Preferences::standard().remove(setting->key);
}

TEST_F(LibraryTest, SwipedScanIsDeletedOnlyAfterTheQuestion) {
    // Cancel comes first and has to leave the scan in place, since the second round swipes the
    // same row again.
    for (const char* answer : {"alert-Cancel", "alert-Delete"}) {
        drag(at("scan-Chair", 0.7), at("scan-Chair", 0.4));
        click("swipe-Delete");
        EXPECT_EQ(text("alert-title"), "Delete Scan");
        EXPECT_TRUE(fs::exists(scans["Chair"]->url));
        // What was asked about is deleted, however the list has changed meanwhile.
        saveSmallScan("Another");
        library->reloadScans();
        settle();
        click(answer);
    }
    EXPECT_FALSE(has("scan-Chair"));
    waitUntilGone(scans["Chair"]->url);
    EXPECT_TRUE(fs::exists(scans["Old chair"]->url));
}

TEST_F(LibraryTest, SelectedScansAreDeletedTogether) {
    click("select");
    click("scan-Chair");
    click("scan-Table lamp");
    EXPECT_EQ(text("summary"), "2 selected");
    click("delete-selected");
    click("menu-Delete 2 Models");
    waitUntilGone(scans["Chair"]->url);
    waitUntilGone(scans["Table lamp"]->url);
    EXPECT_TRUE(has("scan-Old chair"));
    EXPECT_FALSE(has("scan-Chair"));
}

TEST_F(LibraryTest, OnlyWhatIsOnScreenIsDeleted) {
    click("select");
    click("scan-Table lamp");
    click("search");
    type("chair");
    // The search hides the selected lamp, which takes it out of the selection, so the delete below
    // cannot reach it.
    EXPECT_EQ(text("summary"), "0 selected");
    click("scan-Chair");
    click("delete-selected");
    click("menu-Delete 1 Model");
    waitUntilGone(scans["Chair"]->url);
    EXPECT_TRUE(fs::exists(scans["Table lamp"]->url));
    // Escape ends the search, then select mode.
    press(Qt::Key_Escape);
    EXPECT_TRUE(has("scan-Table lamp") && has("select-all"));
    EXPECT_EQ(item("search")->property("text").toString(), "");
    press(Qt::Key_Escape);
    EXPECT_FALSE(has("select-all"));
    EXPECT_EQ(Shell::get().top(), library);
}

TEST_F(LibraryTest, RowsStayInReachWhateverTheWindow) {
    // The widths go down and up in turn, so that rows have to shrink as well as grow.
    for (int width : {1180, 700, 320, 1600, 500}) {
        resize({width, 700});
        EXPECT_GT(at("scan-Chair", 0, 0).x(), 0) << width;
        EXPECT_LT(at("scan-Chair", 1, 0).x(), width) << width;
    }
}

TEST_F(LibraryTest, MenuRenamesDuplicatesAndDeletesInPart) {
    rightClick("scan-Chair");
    click("menu-Rename");
    // The colon is dropped from the title, on screen and on disk.
    type("Sofa: new");
    press(Qt::Key_Return);
    EXPECT_TRUE(has("scan-Sofa new"));
    EXPECT_EQ(Scan::init(scans["Chair"]->url)->scanInfo->title, "Sofa new");

    click("more-Sofa new");
    click("menu-Duplicate Model");
    // The copy is finished once the progress display is gone.
    waitFor([&] { return !Shell::get().hud(); });
    settle();
    EXPECT_EQ(text("summary"), "4 scans");

    ASSERT_TRUE(writeFile(scans["Chair"]->url / "export_refined.obj", "v 0 0 0\n"));
    click("more-Sofa new");
    click("menu-Delete Model");
    click("alert-Refined Mesh");
    // Only the refined mesh goes; the captured one stays.
    EXPECT_FALSE(fs::exists(scans["Chair"]->url / "export_refined.obj"));
    EXPECT_TRUE(fs::exists(scans["Chair"]->url / "export.obj"));
}

TEST_F(LibraryTest, FavouriteAndNotesReachTheDiskAtOnce) {
    // Reads the scan from its folder each time, so a value that is only on screen does not pass.
    auto saved = [&] { return *Scan::init(scans["Chair"]->url)->scanInfo; };
    click("favorite-Chair");
    EXPECT_EQ(saved().isFavorite, 1);
    click("favorite-Chair");
    EXPECT_EQ(saved().isFavorite, 0);

    click("more-Chair");
    click("menu-Notes");
    click("input-");  // the lower one: the code
    type("A7");
    EXPECT_EQ(saved().meta_code, "A7");
    press(Qt::Key_Backspace);
    press(Qt::Key_Backspace);
    // An emptied field is stored as no value, not as an empty text.
    EXPECT_FALSE(saved().meta_code);
    click("back");
    EXPECT_TRUE(has("scan-Chair"));
}

TEST_F(LibraryTest, AFingerOpensARowOrItsMenuAndNeverBoth) {
    int finger = 0;   // a touch screen gives each touch a new number
    const auto tap = [&](QPoint place, int milliseconds = 0) {
        touch({{++finger, place}});
        if (milliseconds) QTest::qWait(milliseconds);
        touch({});
        settle();
    };
    const auto expectTapOpens = [&] {
        tap(at("scan-Chair"));
        ASSERT_NE(Shell::get().top(), library);
        EXPECT_FALSE(has("menu"));
        press(Qt::Key_Escape);
        ASSERT_EQ(Shell::get().top(), library);
    };
    // An assertion inside the lambda ends only the lambda; this ends the test as well.
    ASSERT_NO_FATAL_FAILURE(expectTapOpens());
    // Held for 300 ms, the touch opens the menu, and lifting the finger may not open the row too.
    tap(at("scan-Chair"), 300);
    EXPECT_TRUE(has("menu-Rename"));
    EXPECT_EQ(Shell::get().top(), library);
    // A touch beside the menu closes it. The row has to open at the next tap, with nothing left
    // over from the long one.
    tap({5, 5});
    EXPECT_FALSE(has("menu"));
    expectTapOpens();
}

TEST_F(LibraryTest, RowsFollowTheSettingsAtOnce) {
    Shell::get().present(new SettingsAdvancedViewController);
    settle();
    // The list lies under the settings screen and has to change while that is still open.
    const QString before = text("info-Chair");
    click("switch-Measurements on Scan List");
    EXPECT_NE(text("info-Chair"), before);
    click("switch-Measurements on Scan List");
    EXPECT_EQ(text("info-Chair"), before);
}

TEST_F(LibraryTest, KeysMoveOpenAndComeBack) {
    // Keys go to the item that has the focus, so the list needs it first.
    item("scans")->forceActiveFocus();
    press(Qt::Key_Down);
    press(Qt::Key_Return);
    EXPECT_TRUE(has("scene"));
    press(Qt::Key_Escape);
    EXPECT_EQ(Shell::get().top(), library);
}
