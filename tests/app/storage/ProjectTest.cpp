#include "app/storage/Project.h"

#include "app/storage/Scan.h"
#include "core/base/Json.h"
#include "core/base/OutputFile.h"
#include "core/geometry/SimpleCloud.h"
#include "platform/ar/WorldMap.h"
#include "platform/preferences/Folders.h"
#include "tests/app/storage/Dying.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>

#include <csignal>
#include <omp.h>
#include <sys/resource.h>

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
class ProjectTest : public testing::Test {
protected:
    TemporaryFolder documents;
    std::shared_ptr<Project> project;

    void SetUp() override {
        setDocumentsFolder(documents.path());
        project = *Project::createNew("House");
    }
    void TearDown() override { setDocumentsFolder({}); }

    std::shared_ptr<Scan> scan(const std::string& name, const fs::path& parent = documentsFolder()) {
        fs::create_directories(parent / name);
        EXPECT_TRUE(writeFile(parent / name / "export.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n"));
        auto made = Scan::create({}, parent / name);
        made->scanInfo->title = name;
        EXPECT_TRUE(made->saveScanInfo());
        return made;
    }
    fs::path cloud(const std::string& name, int points) {
        std::string text = "ply\nformat ascii 1.0\nelement vertex " + std::to_string(points) + "\nproperty float x\nproperty float y\nproperty float z\nend_header\n";
        for (int i = 0; i < points; ++i) text += std::to_string(0.01 * i) + " " + std::to_string(0.01 * (i * i % 7)) + " 0\n";
        EXPECT_TRUE(writeFile(documents.path() / name, text));
        return documents.path() / name;
    }
    std::shared_ptr<Project> reopened() const { return *Project::init(project->url); }
};
}

TEST_F(ProjectTest, RecordGoesRoundAndIsStrict) {
    EXPECT_TRUE(project->addScan(*scan("a")));
    project->projectInfo.cameraPose = Eigen::Matrix4f::Random();
    project->projectInfo.isFavorite = true;
    ASSERT_TRUE(project->save());
    const auto read = reopened();
    EXPECT_EQ(read->projectInfo.title, "House");
    EXPECT_EQ(read->projectInfo.cameraPose, project->projectInfo.cameraPose);
    EXPECT_EQ(read->allScans().size(), 1u);

    const json good = *readJson(project->url / "project.json");
    for (const char* key : {"creationDate", "uuid", "scanReferences", "isFavorite", "_dataVersion"}) {
        json damaged = good;
        damaged.erase(key);
        ASSERT_TRUE(writeJson(project->url / "project.json", damaged));
        EXPECT_FALSE(Project::init(project->url)) << key;
    }
    json damaged = good;
    damaged["scanReferences"][0]["scanLocation"] = 2;
    ASSERT_TRUE(writeJson(project->url / "project.json", damaged));
    std::vector<std::string> unreadable;
    EXPECT_TRUE(Project::loadAllProjects(&unreadable).empty());
    ASSERT_EQ(unreadable.size(), 1u);
    EXPECT_NE(unreadable[0].find(project->url), std::string::npos);
}

TEST_F(ProjectTest, HoldersKeepWhatOthersWrote) {
    const auto other = reopened();
    other->loadScene();
    project->loadScene();
    ASSERT_TRUE(other->save());
    ASSERT_TRUE(project->save());
    project->projectInfo.cameraPose = Eigen::Matrix4f::Identity();
    other->projectInfo.title = "Home";
    ASSERT_TRUE(project->addScan(*scan("a")));
    ASSERT_TRUE(other->addScan(*scan("b")));
    EXPECT_EQ(other->projectInfo.scanReferences.size(), 2u);
    EXPECT_EQ(other->projectInfo.scene->children.size(), 2u);

    project->projectInfo.scene->children[0]->opacity = 0.5;
    ASSERT_TRUE(project->save());
    ASSERT_TRUE(other->removeScan(*other->allScans()[1]));
    const auto read = reopened();
    read->loadScene();
    EXPECT_EQ(read->projectInfo.title, "Home");
    EXPECT_TRUE(read->projectInfo.cameraPose);
    ASSERT_EQ(read->projectInfo.scanReferences.size(), 1u);
    ASSERT_EQ(read->projectInfo.scene->children.size(), 1u);
    EXPECT_EQ(read->projectInfo.scene->children[0]->opacity, 0.5);
}

TEST_F(ProjectTest, ForeignNamesLeadNowhere) {
    scan("outside");
    json record = *readJson(project->url / "project.json");
    for (const char* name : {"../outside", "..", ".", "", "/etc"})
        record["scanReferences"].push_back({{"scanDirName", name}, {"scanLocation", 1}, {"scanType", 1}});
    ASSERT_TRUE(writeJson(project->url / "project.json", record));
    const auto read = reopened();
    EXPECT_TRUE(read->allScans().empty());
    EXPECT_FALSE(read->removeScan(*Scan::init(documents.path() / "outside")));
    EXPECT_TRUE(fs::exists(documents.path() / "outside"));
}

TEST_F(ProjectTest, ADamagedSceneStaysBesideTheNewOne) {
    ASSERT_TRUE(writeFile(project->url / "scene.json", "{\"type\": 2}"));
    project->loadScene();
    EXPECT_EQ(project->projectInfo.scene->name, "House");
    ASSERT_TRUE(project->save());
    EXPECT_EQ(*readFile(project->url / "scene_damaged.json"), "{\"type\": 2}");
    EXPECT_TRUE(sceneItemFromJson(*readJson(project->url / "scene.json")));
}

TEST_F(ProjectTest, AReferenceIsReplacedOnlyByAWholeOne) {
    project->loadScene();
    ASSERT_TRUE(project->importReferenceScan(cloud("my  first cloud.PLY", 50)));
    EXPECT_EQ(project->referenceScan()->scanInfo->title, "my_first_cloud.PLY");
    project->projectInfo.scene->children[0]->opacity = 0.3;
    ASSERT_TRUE(project->save());

    ASSERT_TRUE(writeFile(documents.path() / "text.ply", "no cloud"));
    ASSERT_TRUE(writeFile(documents.path() / "cloud.obj", "v 0 0 0"));
    for (const fs::path& file : {cloud("empty.ply", 0), documents.path() / "text.ply", documents.path() / "cloud.obj", documents.path() / "missing.ply"})
        EXPECT_FALSE(project->importReferenceScan(file)) << file;
    EXPECT_EQ(reopened()->referenceScan()->scanInfo->title, "my_first_cloud.PLY");

    ASSERT_TRUE(project->importReferenceScan(cloud("second.ply", 80)));
    const auto read = reopened();
    read->loadScene();
    EXPECT_EQ(read->projectInfo.scanReferences.size(), 1u);
    ASSERT_EQ(read->projectInfo.scene->children.size(), 1u);
    EXPECT_EQ(read->projectInfo.scene->children[0]->opacity, 0.3);
    SimpleCloud points;
    ASSERT_TRUE(points.loadCloud(read->referenceScan()->url / "points.ply"));
    EXPECT_EQ(points.numPoints(), 80u);
}

TEST_F(ProjectTest, ScansComeInTheirTrueSizeHoweverTheirModelsWereScaled) {
    using Eigen::Affine3f, Eigen::Scaling;
    const Affine3f none = Affine3f::Identity(), placed = Eigen::Translation3f(1, 2, 3) * Eigen::AngleAxisf(0.5f, Eigen::Vector3f::UnitY());
    const Affine3f turned(placed.linear());
    const struct { const char* name; Affine3f edit; std::optional<Affine3f> told; Affine3f expected; } cases[] = {
        {"moved", placed, {}, placed},
        {"in millimetres", Scaling(1000.f) * placed, {}, placed},
        {"mirrored", Scaling(-0.5f) * placed, {}, placed},
        {"mirrored and upright", Scaling(-2.f, 2.f, 2.f) * placed, {}, placed},
        {"uneven", turned * Scaling(1.f, 2.f, 5.f), {}, turned},
        {"placed, then scaled", none * Scaling(2.f), placed, placed},
        {"scaled, then placed", none * Scaling(2.f), placed * Scaling(0.5f), placed},
    };
    for (const auto& one : cases) {
        const auto edited = scan(one.name);
        fs::copy_file(edited->url / "export.obj", edited->url / "textured_output.obj");
        edited->scanInfo->editTransform = one.edit.matrix();
        if (one.told) edited->scanInfo->userTransform = one.told->matrix();
        ASSERT_TRUE(edited->saveScanInfo());
        ASSERT_TRUE(project->addScan(*edited));
        const auto later = reopened();
        later->loadScene();
        const Eigen::Matrix4f place = later->projectInfo.scene->children.back()->sceneFromFile();
        EXPECT_TRUE(place.isApprox(one.expected.matrix(), 1e-4f)) << one.name << "\n" << place;
    }
}

TEST_F(ProjectTest, CopiesHaveScansOfTheirOwn) {
    for (const auto& uploaded : {scan("captured", project->url), scan("library")}) {
        uploaded->scanInfo->uuid = "on the server";
        ASSERT_TRUE(uploaded->saveScanInfo());
        ASSERT_TRUE(project->addScan(*uploaded));
    }
    const auto copy = *Project::init(*project->duplicate());
    EXPECT_FALSE(Scan::init(copy->url / "captured")->scanInfo->uuid);
    for (const auto& original : project->allScans()) EXPECT_TRUE(original->scanInfo->uuid);
    EXPECT_EQ(copy->projectInfo.title, "House 2");
    ASSERT_EQ(copy->allScans().size(), 2u);
    ASSERT_TRUE(copy->removeScan(*copy->allScans()[0]));
    EXPECT_EQ(project->allScans().size(), 2u);
    ASSERT_TRUE(copy->remove());
    EXPECT_EQ(project->allScans().size(), 2u);
}

TEST_F(ProjectTest, WhatIsTakenOutIsKeptWhateverEndsTheProgram) {
    ASSERT_TRUE(project->addScan(*scan("library")));
    int deaths = 0;
    for (bool died = true; died; deaths += died) {
        const std::string name = "captured" + std::to_string(deaths);
        ASSERT_TRUE(project->addScan(*scan(name, project->url)));
        const ScanReference reference = project->projectInfo.scanReferences.back();
        died = dies(deaths + 1, [&] {
            omp_set_num_threads(1);
            if (!reopened()->takeOut(reference)) _exit(1);
        });
        const bool isHere = bool(Scan::init(project->url / name)), isInLibrary = bool(Scan::init(documents.path() / name));
        ASSERT_NE(isHere, isInLibrary) << deaths;
        project = reopened();
        ASSERT_TRUE(project->takeOut(reference));   // also when only the name is left
        ASSERT_TRUE(Scan::init(documents.path() / name));
    }
    EXPECT_GT(deaths, 2);
    ASSERT_TRUE(project->takeOut(project->projectInfo.scanReferences[0]));
    EXPECT_TRUE(Scan::init(documents.path() / "library"));
    project->loadScene();
    EXPECT_TRUE(reopened()->projectInfo.scanReferences.empty() && project->projectInfo.scene->children.empty());
}

TEST_F(ProjectTest, ANewAlignmentScanLiesWhereTheEarlierOneWasPutWhateverEndsTheProgram) {
    const auto aligned = [&](const fs::path& folder, float along) {
        const auto made = scan(folder.filename(), folder.parent_path());
        ar::WorldMap map{.place = "hall"};
        map.placeFromWorld(0, 3) = along;
        EXPECT_TRUE(ar::writeWorldMap(folder / "world_map.arkit", map));
        return made;
    };
    aligned(project->url / "initial_align", 0);
    Eigen::Matrix4f place = Eigen::Matrix4f::Identity();
    place(0, 3) = 7;
    ASSERT_TRUE(project->placeScans({{project->initialAlignmentReference(), place}}));
    int deaths = 0;
    for (bool died = true; died; deaths += died) {
        const float along = float(deaths + 1);
        aligned(project->url / ".initial_align_new", along);
        died = dies(deaths + 1, [&] {
            omp_set_num_threads(1);
            const auto mine = reopened();
            if (!mine->takeAlignmentPlace(*mine->waitingAlignmentScans()[0])) _exit(1);
        });
        const auto now = reopened();
        now->loadScene();
        const auto map = ar::readWorldMap(now->initialAlignmentScan()->url / "world_map.arkit");
        ASSERT_TRUE(map);
        // Scene from place is the same, whichever of the two is there.
        ASSERT_NEAR(now->projectInfo.scene->item(now->initialAlignmentReference())->placement(0, 3) - map->placeFromWorld(0, 3), 7, 1e-4) << deaths;
        fs::remove_all(project->url / ".initial_align_new");
    }
    EXPECT_GT(deaths, 4);
}

TEST_F(ProjectTest, AFullDiskCostsNothing) {
    ASSERT_TRUE(project->addScan(*scan("a")));
    project->loadScene();
    ASSERT_TRUE(project->save());
    const auto b = scan("b");
    const fs::path file = cloud("reference.ply", 5000);
    rlimit before{}, none{0, 0};
    getrlimit(RLIMIT_FSIZE, &before);
    none.rlim_max = before.rlim_max;
    const auto ignored = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &none);
    const bool added = bool(project->addScan(*b)), imported = bool(project->importReferenceScan(file)), made = bool(Project::createNew("Full")), copied = bool(project->duplicate());
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, ignored);
    EXPECT_FALSE(added || imported || made || copied);
    EXPECT_EQ(project->projectInfo.scanReferences.size(), 1u);
    EXPECT_EQ(project->projectInfo.scene->children.size(), 1u);
    EXPECT_EQ(Project::loadAllProjects().size(), 1u);
    EXPECT_EQ(reopened()->allScans().size(), 1u);
}

TEST_F(ProjectTest, KilledAnywhereItIsWholeOldOrNew) {
    const fs::path first = cloud("first.ply", 20), second = cloud("second.ply", 30);
    ASSERT_TRUE(project->addScan(*scan("captured", project->url)));
    project->loadScene();
    ASSERT_TRUE(project->save());
    const auto change = [&](const fs::path& file) {
        omp_set_num_threads(1);   // the others don't survive a fork
        const auto mine = reopened();
        mine->loadScene();
        if (!mine->importReferenceScan(file) || !mine->duplicate()) _exit(1);
    };
    ASSERT_FALSE(dies(0, [&] { change(first); }));
    int deaths = 0;
    for (bool died = true; died; ++deaths) {
        died = dies(deaths + 1, [&] { change(second); });
        std::vector<std::string> unreadable;
        for (const auto& one : Project::loadAllProjects(&unreadable)) {
            one->loadScene();
            ASSERT_EQ(one->projectInfo.scanReferences.size(), 2u);
            ASSERT_EQ(one->projectInfo.scene->children.size(), 2u);
            ASSERT_TRUE(one->referenceScan() && one->referenceScan()->scanInfo);
            const bool isSecond = one->referenceScan()->scanInfo->title == "second.ply";
            const std::string points = *readFile(one->referenceScan()->url / "points.ply");
            ASSERT_NE(points.find(isSecond ? "vertex 30" : "vertex 20"), std::string::npos) << deaths;
        }
        ASSERT_TRUE(unreadable.empty());
        ASSERT_EQ(reopened()->allScans().size(), 2u);
    }
    EXPECT_GT(deaths, 10);
}

TEST(SceneItem, TreeGoesRoundAndItsOrderIsBreadthFirst) {
    auto root = SceneItem::makeGroup("Root"), group = SceneItem::makeGroup("G");
    const auto item = [](const char* name) { return SceneItem::makeScan(ScanReference{name, {}, {}, {}}); };
    group->children = {item("s1"), item("s2")};
    root->children = {group, item("s3")};
    root->children[1]->opacity = 0.25;
    const json stored = toJson(*root);
    const SceneItemPtr read = *sceneItemFromJson(stored);
    EXPECT_EQ(toJson(*read), stored);
    std::string names;
    for (const SceneItemPtr& below : read->allDescendants()) names += below->type == SceneItemType::group ? below->name : below->scanRef->scanDirName;
    EXPECT_EQ(names, "Gs3s1s2");
    EXPECT_TRUE(read->item(ScanReference{"S2", {}, {}, {}}));

    auto inner = root;
    for (int i = 0; i < 60; ++i) {
        inner->children.push_back(SceneItem::makeGroup("G"));
        inner = inner->children.back();
    }
    const TemporaryFolder folder;
    ASSERT_TRUE(writeJson(folder.path() / "deep.json", toJson(*root)));
    EXPECT_TRUE(readJson(folder.path() / "deep.json"));

    json loose = stored;   // an item's own fields may be missing
    loose["children"][1]["item"] = {{"opacity", "much"}, {"scanRef", {{"scanDirName", "s3"}}}};
    EXPECT_EQ((*sceneItemFromJson(loose))->children[1]->opacity, 1);
    for (const char* pointer : {"/type", "/children", "/item/name", "/children/0/children/1/type"}) {
        json damaged = stored;
        damaged[json::json_pointer(pointer)] = nullptr;
        EXPECT_FALSE(sceneItemFromJson(damaged)) << pointer;
    }
}

TEST_F(ProjectTest, AScanThatIsListedAgainCountsOnce) {
    const auto chair = scan("chair", project->url);
    ASSERT_TRUE(project->addScan(*chair));
    for (const auto& [file, key] : {std::pair{"project.json", "scanReferences"}, {"scene.json", "children"}}) {
        json document = *readJson(project->url / file);
        document[key] = json(3, json(document[key][0]));
        ASSERT_TRUE(writeJson(project->url / file, document));
    }
    project = reopened();
    project->loadScene();
    EXPECT_EQ(project->allScans().size(), 1u);
    EXPECT_EQ(project->projectInfo.scene->children.size(), 1u);
    ASSERT_TRUE(project->removeScan(*chair));
    EXPECT_TRUE(reopened()->projectInfo.scanReferences.empty());
}

TEST_F(ProjectTest, LinksToAListedScanDontCount) {
    ASSERT_TRUE(project->addScan(*scan("chair", project->url)));
    fs::create_directory_symlink("chair", project->url / "link");
    fs::create_directory_symlink("no disk", project->url / "away");
    for (const auto& [file, key, name] : {std::tuple{"project.json", "scanReferences", "/scanDirName"},
                                          {"scene.json", "children", "/item/scanRef/scanDirName"}}) {
        json document = *readJson(project->url / file);
        document[key] = json(3, json(document[key][0]));
        document[key][0][json::json_pointer(name)] = "link", document[key][2][json::json_pointer(name)] = "away";
        ASSERT_TRUE(writeJson(project->url / file, document));
    }
    project = reopened();
    project->loadScene();
    std::vector<std::string> names;
    for (const ScanReference& reference : project->projectInfo.scanReferences) names.push_back(reference.scanDirName);
    for (const SceneItemPtr& item : project->projectInfo.scene->children) names.push_back(item->scanRef->scanDirName);
    EXPECT_EQ(names, (std::vector<std::string>{"chair", "away", "chair", "away"}));
}

TEST_F(ProjectTest, AProjectIsNeverAScan) {
    ASSERT_TRUE(writeFile(project->url / "export.obj", "v 0 0 0\n"));
    EXPECT_FALSE(Scan::init(project->url));
    EXPECT_TRUE(reopened());
}

TEST_F(ProjectTest, AProjectLiesInNoOtherScanOrProject) {
    const fs::path link = documents.path() / "link", plain = documents.path() / "disk";
    for (const fs::path& holder : {scan("chair", documents.path())->url, project->url, plain}) {
        fs::create_directories(holder / "inner");
        fs::copy_file(project->url / "project.json", holder / "inner/project.json");
        fs::create_directory_symlink(holder / "inner", link);
        EXPECT_EQ(bool(Project::init(link)), holder == plain) << holder;
        fs::remove(link);
    }
}

TEST_F(ProjectTest, NoLinkWaitsToReplaceTheAlignmentScan) {
    scan("initial_align", project->url);
    fs::create_directory_symlink("initial_align", project->url / ".initial_align_2");
    EXPECT_TRUE(project->waitingAlignmentScans().empty());
}

TEST_F(ProjectTest, HiddenNamesAndLinksNeverReachTheLibrary) {
    scan(".recording", project->url);
    fs::create_directory_symlink(".recording", project->url / "link");
    for (const char* name : {".recording", "link"}) {
        EXPECT_FALSE(project->takeOut({name, ScanReference::ScanLocation::projectRelative, ScanReference::ScanType::mobileCapture, project->url}));
        EXPECT_FALSE(fs::exists(fs::symlink_status(documents.path() / name))) << name;
    }
}
