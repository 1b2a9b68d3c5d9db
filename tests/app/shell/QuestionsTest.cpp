#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"
#include "tests/support/FolderContents.h"

#include "app/editor/ObjEditorViewController.h"
#include "app/library/ProjectDetailScreen.h"
#include "app/library/ProjectsViewController.h"
#include "app/library/ScansViewController.h"
#include "app/scene/SceneViewController.h"
#include "app/viewer/MeshViewController.h"
#include "core/base/Pixels.h"
#include "platform/preferences/Folders.h"

#include <QtTest>

/// A question one of whose answers destroys something, and the way to it.
struct Destructive {
    const char* title;
    std::function<void()> ask;
    bool enterSaves = false;   ///< what the user made, before the screen goes
};

static void PrintTo(const Destructive& question, std::ostream* out) { *out << question.title; }

/// A scan that has all kinds of models, one of them edited, in a project.
class Questions : public Screens {
protected:
    void SetUp() override {
        Screens::SetUp();
        clearDocuments();
        scan = saveRoomScan("Room");
        std::filesystem::copy_file(scan->url / "export.obj", scan->url / "export_refined.obj");
        addTexturedModel(*scan);
        scan->scanInfo->editStatusTexturedModel = ScanInfo::EditStatus::Edited;
        ASSERT_TRUE(scan->saveScanInfo());
        project = *Project::createNew("House");
        ASSERT_TRUE(project->addScan(*scan));
    }
    template <class Shown, class... Values>
    Shown* show(Values&&... values) {
        auto* screen = new Shown(std::forward<Values>(values)...);
        Shell::get().push(screen);
        settle();
        return screen;
    }
    void choose(const char* action) {
        show<MeshViewController>(scan)->performMeshAction(action);
        settle();
    }
    void edit() {
        show<ObjEditorViewController>(scan);
        click("tools");
        click("tool-Crop With Sphere");
        click("tool-Crop");
        click("tool-Done");
    }
    static void finish() {
        waitFor([] { return !Shell::get().hud(); });
        settle();
    }

    std::shared_ptr<Scan> scan;
    std::shared_ptr<Project> project;
};

TEST_F(Questions, EnterEscapeAndATapBesideDestroyNothing) {
    const std::vector<Destructive> all{
        {"Delete Scan", [&] { show<ScansViewController>(); rightClick("scan-Room"); click("menu-Delete Model"); }},
        {"Delete Scan", [&] { show<ScansViewController>(); drag(at("scan-Room", 0.7), at("scan-Room", 0.4)); click("swipe-Delete"); }},
        {"Select Action:", [&] { show<ScansViewController>(); click("select"); click("scan-Room"); click("delete-selected"); }},
        {"Delete Scan", [&] {
            show<ScansViewController>(); click("select"); click("scan-Room"); click("delete-selected"); click("menu-Delete 1 Model");
        }},
        {"Delete Project", [&] { show<ProjectsViewController>(); rightClick("project-House"); click("menu-Delete Project"); }},
        {"Remove Scan?", [&] { show<ProjectDetailScreen>(project->url); click("delete-Room"); }},
        {"Delete Scan?", [&] { show<ProjectDetailScreen>(project->url); click("delete-Room"); click("alert-Delete Scan…"); }},
        {"Delete Scan", [&] { choose("Delete"); }},
        {"Revert Mesh?", [&] { choose("Revert Mesh"); }},
        {"Delete Texture?", [&] { choose("Delete Texture"); }},
        {"Existing texture", [&] { choose("Smooth"); }},
        {"Existing texture", [&] { choose("Optimize Poses"); }},
        {"Process Again?", [&] { choose("Texture"); click("alert-Preview Mode"); }},
        {"Process Again?", [&] { choose("Process"); click("segment-Fast"); click("start"); }},
        {"Overwrite Model?", [&] { edit(); click("save"); }},
        {"Save Changes?", [&] { edit(); click("back"); }, true},
        {"Save Changes?", [&] {
            auto* composer = show<SceneViewController>(*Project::init(project->url));
            composer->select(composer->currentScene()->allDescendants().front(), true);
            composer->setPosition({1, 0, 0});
            composer->clearSelection();
            click("back");
        }, true},
    };
    for (const Destructive& question : all) {
        for (const char* gesture : {"tap beside", "Escape", "Enter"}) {
            SCOPED_TRACE(testing::PrintToString(question) + ", " + gesture);
            question.ask();
            Dialog* dialog = Shell::get().dialog();
            ASSERT_TRUE(dialog);
            ASSERT_EQ(dialog->title, question.title);
            const auto has = [&](Action::Role role) { return std::ranges::count(dialog->actions, role, &Action::role) > 0; };
            EXPECT_TRUE(has(Action::Destructive));
            EXPECT_TRUE(has(Action::Cancel)) << "a finger can't say no";
            const Screen* asking = Shell::get().top();
            const auto before = contentsOf(documentsFolder());

            const bool enter = gesture[1] == 'n';
            if (enter) press(Qt::Key_Return);
            else if (gesture[0] == 'E') press(Qt::Key_Escape);
            else QTest::mouseClick(window().quick(), Qt::LeftButton, {}, {4, 400});
            finish();
            if (enter && question.enterSaves) {
                EXPECT_TRUE(contentsOf(documentsFolder()) != before);
            } else {
                if (Shell::get().dialog()) press(Qt::Key_Escape);
                EXPECT_FALSE(Shell::get().dialog());
                EXPECT_EQ(Shell::get().top(), asking);
                EXPECT_TRUE(contentsOf(documentsFolder()) == before);
            }
            Shell::get().reset();
            settle();
        }
    }
}
