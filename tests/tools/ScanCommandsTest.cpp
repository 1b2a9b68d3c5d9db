#include "app/storage/Scan.h"
#include "core/base/Json.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"
#include "tools/Command.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
class ScanCommands : public testing::Test {
protected:
    TemporaryFolder documents;
    std::string said, complained;

    void SetUp() override {
        fs::create_directory(documents.path() / "chair");
        ASSERT_TRUE(writeFile(documents.path() / "chair" / "export.obj", "v 0 0 0\n"));
    }
    void TearDown() override { setDocumentsFolder({}); }

    int run(std::vector<std::string> words) {
        words.insert(words.begin(), {"--documents", documents.path()});
        testing::internal::CaptureStdout();
        testing::internal::CaptureStderr();
        int status = runCommandLine(std::move(words));
        said = testing::internal::GetCapturedStdout();
        complained = testing::internal::GetCapturedStderr();
        return status;
    }
};
}

TEST_F(ScanCommands, RenameDuplicateListDelete) {
    EXPECT_EQ(run({"rename", "chair", "Grüner Stuhl"}), 0) << complained;
    EXPECT_EQ(run({"duplicate", documents.path() / "chair"}), 0) << complained;
    EXPECT_EQ(run({"rename", "chair_2", "Sofa"}), 0);
    EXPECT_EQ(run({"scans", "--json"}), 0);
    EXPECT_EQ(json::parse(said).size(), 2u);
    EXPECT_EQ(run({"scans", "--json", "--search", "GRÜN"}), 0);
    json found = json::parse(said);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0]["name"], "chair");
    EXPECT_EQ(found[0]["info"]["title"], "Grüner Stuhl");
    EXPECT_EQ(run({"info", "chair"}), 0);
    EXPECT_NE(said.find("Grüner Stuhl"), std::string::npos);
    EXPECT_EQ(run({"delete", "chair"}), 0);
    EXPECT_FALSE(fs::exists(documents.path() / "chair"));
    EXPECT_TRUE(fs::exists(documents.path() / "chair_2"));
}

TEST_F(ScanCommands, ProjectsAreNamedByTitleOrFolder) {
    ASSERT_TRUE(writeFile(documents.path() / "chair" / "export.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n"));
    EXPECT_EQ(run({"new-project", "House"}), 0) << complained;
    EXPECT_EQ(run({"add", "House", "chair"}), 0) << complained;
    EXPECT_EQ(run({"add", "House", "chair", "none"}), 1);
    EXPECT_EQ(run({"place", "House", "chair", "--move", "1,2,3", "--turn", "90"}), 0) << complained;
    EXPECT_EQ(run({"place", "House", "chair", "--move", "1,2"}), 2);
    EXPECT_EQ(run({"projects", "House", "--json"}), 0);
    const json placement = json::parse(said)["items"][0]["placement"];
    EXPECT_NEAR(placement[0][3].get<double>(), 1.5, 1e-6);   // it turned about its middle, half a metre from its origin
    EXPECT_NEAR(placement[1][3].get<double>(), 2, 1e-6);
    EXPECT_NEAR(placement[0][2].get<double>(), 1, 1e-6);
    EXPECT_EQ(run({"align", "House", "chair"}), 1);   // to nothing

    EXPECT_EQ(run({"new-project", "House"}), 0);
    const std::string second = said.substr(0, said.size() - 1);
    EXPECT_EQ(run({"projects", "House"}), 1);
    EXPECT_NE(complained.find(second), std::string::npos) << complained;
    EXPECT_EQ(std::count(complained.begin(), complained.end(), '\n'), 3) << complained;
    EXPECT_EQ(run({"projects", fs::path(second).filename()}), 0) << complained;
}

TEST_F(ScanCommands, MissingAndDamagedScansGiveOneSentence) {
    fs::create_directory(documents.path() / "empty");
    ASSERT_TRUE(writeFile(documents.path() / "chair" / "info.json", "{\"title\":"));
    for (const char* command : {"info", "duplicate", "delete"})
        for (const char* name : {"none", "empty", "chair", "", ".."}) {
            if (std::string(command) == "delete" && std::string(name) == "chair") continue;
            EXPECT_EQ(run({command, name}), 1) << command << " " << name;
            EXPECT_EQ(std::count(complained.begin(), complained.end(), '\n'), 1) << complained;
            EXPECT_EQ(said, "");
        }
    EXPECT_EQ(run({"rename", "chair", "x"}), 1);
    EXPECT_EQ(readFile(documents.path() / "chair" / "info.json").value(), "{\"title\":");
    EXPECT_EQ(run({"delete", "chair"}), 0);  // a damaged one can still be deleted
}

TEST_F(ScanCommands, RevertGoesBackAndKeepsTheOnlyModel) {
    const fs::path chair = documents.path() / "chair";
    for (const char* name : {"export_refined.obj", "textured_output.obj", "textured_output.jpg"}) ASSERT_TRUE(writeFile(chair / name, "x"));
    ASSERT_TRUE(writeFile(chair / "info.json", "{}"));
    auto scan = Scan::init(chair);
    scan->scanInfo->editTransform = Eigen::Affine3f(Eigen::Scaling(2.f)).matrix();
    ASSERT_TRUE(scan->saveScanInfo());
    EXPECT_EQ(run({"revert", "chair"}), 1);
    EXPECT_EQ(run({"revert", "chair", "--texture", "--anyway"}), 0) << complained;
    EXPECT_TRUE(fs::exists(chair / "export_refined.obj"));
    EXPECT_FALSE(fs::exists(chair / "textured_output.obj"));
    EXPECT_EQ(run({"revert", "chair"}), 0) << complained;
    EXPECT_FALSE(fs::exists(chair / "export_refined.obj"));
    fs::rename(chair / "export.obj", chair / "export_refined.obj");
    EXPECT_EQ(run({"revert", "chair"}), 1);
    EXPECT_TRUE(fs::exists(chair / "export_refined.obj"));
}
