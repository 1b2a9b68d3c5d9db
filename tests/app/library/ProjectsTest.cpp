#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"

#include "app/library/FileChooser.h"
#include "app/library/ProjectsViewController.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"

#include <QtTest>

namespace fs = std::filesystem;

class ProjectsTest : public Screens {
protected:
    void SetUp() override {
        Screens::SetUp();
        clearDocuments();
        Shell::get().push(library = new ProjectsViewController);
        settle();
    }
    static void finish() {
        waitFor([] { return !Shell::get().hud(); });
        settle();
    }
    static std::shared_ptr<Project> stored() {
        const auto all = Project::loadAllProjects();
        return all.empty() ? nullptr : all.front();
    }
    static void make(const QString& title) {
        click("new");
        type(title);
        click("alert-OK");
    }
    static void writeCloud(const fs::path& file) {
        ASSERT_TRUE(writeFile(file, "ply\nformat ascii 1.0\nelement vertex 4\nproperty float x\nproperty float y\nproperty float z\nend_header\n"
                                    "0 0 0\n1 0 0\n0 0 1\n1 0 1\n"));
    }

    ProjectsViewController* library = nullptr;
};

TEST_F(ProjectsTest, ProjectIsMadeFilledRenamedAndEmptied) {
    EXPECT_EQ(text("no-data"), "No Projects.\nTap '+' to create a new project.");
    make("  My:  house ");
    ASSERT_TRUE(has("project-My house"));
    for (const char* title : {"Kitchen", "Hall", "Cellar"}) saveSmallScan(title);

    click("project-My house");
    EXPECT_EQ(text("scan-count"), "0 Mobile Scans");
    EXPECT_EQ(text("has-reference"), "No Reference");
    click("add-scan");
    click("menu-Import Mobile Scan");
    click("pick-Kitchen");
    click("pick-Hall");
    click("pick-Cellar");
    click("pick-Hall");
    EXPECT_EQ(text("title"), "2 Scans Selected");
    click("import");
    finish();
    EXPECT_EQ(text("scan-count"), "2 Mobile Scans");
    EXPECT_EQ(stored()->projectInfo.scanReferences.at(0).scanDirName, "Kitchen");

    writeCloud(documentsFolder() / "site.PLY");
    click("add-scan");
    click("menu-Import Reference Scan");
    click("menu-site.PLY");
    finish();
    EXPECT_EQ(text("has-reference"), "Has Reference");

    click("edit-title");
    for (int i = 0; i < 8; ++i) press(Qt::Key_Backspace);
    type("Villa");
    press(Qt::Key_Return);
    EXPECT_EQ(text("project-title"), "Villa");

    const auto other = *Project::createNew("Barn");
    ASSERT_TRUE(other->addScan(*Scan::init(documentsFolder() / "Kitchen")));
    click("delete-Kitchen");
    click("alert-Delete Scan…");
    finish();
    EXPECT_TRUE(text("alert-message").contains("“Barn”"));
    click("alert-Delete");
    finish();
    EXPECT_EQ(text("scan-count"), "1 Mobile Scan");
    EXPECT_FALSE(fs::exists(documentsFolder() / "Kitchen"));
    ASSERT_TRUE(other->remove());

    click("back");
    EXPECT_TRUE(has("project-Villa") && has("tag-REFERENCE") && has("tag-SCANS"));
}

TEST_F(ProjectsTest, ForeignFileIsRefusedAndTheReferenceStays) {
    make("House");
    writeCloud(documentsFolder() / "good.ply");
    ASSERT_TRUE(writeFile(documentsFolder() / "picture.txt", "hello"));
    click("more-House");
    click("menu-Import Reference Scan");
    click("menu-good.ply");
    finish();
    click("more-House");
    click("menu-Import Reference Scan");
    click("menu-Choose File…");
    FileChooser::get().answer(QUrl::fromLocalFile(QString::fromStdString(documentsFolder() / "picture.txt")));
    finish();
    EXPECT_EQ(text("alert-title"), "Alert");
    click("alert-OK");
    EXPECT_TRUE(stored()->referenceScan());
}

TEST_F(ProjectsTest, MenuDuplicatesAndDeletes) {
    make("House");
    click("more-House");
    click("menu-Duplicate Project");
    finish();
    EXPECT_TRUE(has("project-House") && has("project-House 2"));
    click("favorite-House");
    click("more-House 2");
    click("menu-Delete Project");
    click("alert-All Data");
    waitFor([] { return Project::loadAllProjects().size() == 1; });
    EXPECT_TRUE(stored()->projectInfo.isFavorite);
    EXPECT_FALSE(has("project-House 2"));
}

TEST_F(ProjectsTest, SwitchLeadsToTheScansAndBack) {
    saveSmallScan("Chair");
    click("segment-Scans");
    EXPECT_TRUE(has("scan-Chair"));
    EXPECT_FALSE(has("new"));
    click("segment-Projects");
    EXPECT_TRUE(has("new"));
}

TEST_F(ProjectsTest, UnreadableProjectIsNamedOnce) {
    make("House");
    const fs::path folder = stored()->url;
    ASSERT_TRUE(writeFile(folder / "project.json", "{"));
    library->reload();
    settle();
    EXPECT_TRUE(text("alert-message").contains(QString::fromStdString(folder.filename())));
    click("alert-OK");
    library->reload();
    settle();
    EXPECT_FALSE(has("alert-message"));
}
