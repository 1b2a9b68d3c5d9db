/*
 * Runs the scan processes on small sample scans in temporary folders and checks what they leave on
 * disk. Many tests first make a textured model, then edit, damage, cancel or refine it, and look
 * at the folder's contents or the scan's record afterwards. Record and files have to agree, so
 * several checks open the folder a second time instead of asking the scan object that was
 * processed. The last test touches no files: it feeds made-up sizes to the code that chooses
 * presets and their limits.
 */
#include "app/recording/SampleScan.h"
#include "app/refine/ScanProcess.h"
#include "app/storage/AppSettings.h"
#include "app/storage/Crop.h"
#include "app/storage/MeshEdit.h"
#include "core/base/OutputFile.h"
#include "core/meshing/MeshFiles.h"
#include "tests/support/FolderContents.h"

#include <gtest/gtest.h>

#include <map>

namespace fs = std::filesystem;
using enum ProcessScanPresetType;

namespace {
struct ScanProcessTest : testing::Test {
    TemporaryFolder folder;
    std::shared_ptr<Scan> scan;

    ScanProcessTest() {
        EXPECT_TRUE(SampleScan::small().write(folder.path()));
        scan = Scan::init(folder.path());
    }
    std::map<std::string, std::string> contents() const { return contentsOf(folder.path()); }
    // The size is measured anew at each call, so a preset made after files were removed or a model
    // was added suits the scan as it is then.
    std::unique_ptr<ScanProcess> preset(ProcessScanPresetType type) const { return ScanProcessing::preset(type, ScanSize::of(*scan)); }
};
}

TEST_F(ScanProcessTest, EveryPresetMakesATexturedModel) {
    for (const auto& tab : ScanProcessing::tabs) {
        // Without this, the export_refined.obj of one preset would still be there for the next,
        // and the check whether this one refines would prove nothing.
        scan->revertToOriginalMesh();
        auto made = preset(tab.type)->run(*scan);
        ASSERT_TRUE(made) << tab.title << ": " << made.reason();
        EXPECT_TRUE(scan->hasTexturedModel());
        const bool refines = tab.type == HighQuality || tab.type == CustomQuality;
        EXPECT_EQ(fs::exists(scan->url / "export_refined.obj"), refines);
        // Opening the folder again shows that the face count was saved and isn't just held in
        // memory.
        EXPECT_EQ(Scan::init(folder.path())->scanInfo->numFaces, int64_t(made->numFaces));
        EXPECT_FALSE(preset(FastQuality)->losesEdits(*scan));
        for (const auto& [name, content] : contents()) EXPECT_NE(name[0], '.') << name;
    }
}

TEST_F(ScanProcessTest, AnEditedModelThatIsTexturedStaysAsItWasEdited) {
    ASSERT_TRUE(preset(FastQuality)->run(*scan));
    // This is the x of the first vertex, the axis along which the model is moved below.
    const float before = EditedModel::open(*scan)->mesh->mesh.positions[0];
    Eigen::Matrix4f aside = Eigen::Matrix4f::Identity();
    aside(0, 3) = 100;
    ASSERT_TRUE(EditedModel::open(*scan)->moved(aside).save(*scan));
    QuickTextureScanProcess texture;
    // The path leaves the folder and comes back into it, so it names the scan's own textured model
    // in another spelling. A comparison of the bare text would take it for a different file.
    texture.mesh = scan->url / ".." / scan->url.filename() / "textured_output.obj";   // as people may type it
    const auto made = texture.run(*scan);
    ASSERT_TRUE(made) << made.reason();
    // A tolerance of 20 against a move of 100 tells a kept edit from a lost one, without asking
    // that the first vertex be exactly the same after texturing.
    EXPECT_NEAR(EditedModel::open(*scan)->mesh->mesh.positions[0], before + 100, 20);
    EXPECT_TRUE(scan->scanInfo->editTransform);
    // A process whose mesh was not set to the edited model still counts as losing the edits; the
    // choice of mesh is what kept them above.
    EXPECT_TRUE(QuickTextureScanProcess().losesEdits(*scan));
}

TEST_F(ScanProcessTest, WithoutDepthTheCapturedMeshIsSmoothedAndSimplified) {
    // With the .png files gone there is no depth to refine from, so the preset that otherwise
    // refines has to work from the captured mesh.
    for (const auto& entry : fs::directory_iterator(folder.path()))
        if (entry.path().extension() == ".png") fs::remove(entry.path());
    AppSettings::customPresetSimplifyFraction.set(0.5f);
    const int64_t captured = ScanSize::of(*scan).faces;
    auto made = preset(CustomQuality)->run(*scan);
    // The setting is shared by the whole program, so it is changed back before the first ASSERT,
    // which would leave the test early and pass 0.5 on to the tests that follow.
    AppSettings::customPresetSimplifyFraction.set(0.7f);
    ASSERT_TRUE(made) << made.reason();
    // The extra face allows for rounding: 1,001 captured faces give 1,001 / 2 = 500, so up to 501
    // may remain.
    EXPECT_LE(int64_t(made->numFaces), captured / 2 + 1);
    EXPECT_TRUE(scan->hasTexturedModel());
}

TEST_F(ScanProcessTest, AFailureAtAnyStepLeavesTheEarlierModelWhole) {
    ASSERT_TRUE(preset(FastQuality)->run(*scan));
    const auto process = std::make_unique<HighQualityProcess>();
    process->refineVoxelSizeMM = 40;
    // Expects the run to fail with a reason and compares the folder before and after, so a partly
    // replaced model shows up even if the run reports its failure properly.
    auto fails = [&](const std::string& where, const Job& job = {}) {
        const auto before = contents();
        auto made = process->run(*scan, job);
        EXPECT_FALSE(made) << where;
        EXPECT_TRUE(made || !made.reason().empty()) << where;
        EXPECT_TRUE(contents() == before) << where;
    };
    /// Fails while all files that end so are damaged.
    auto damaged = [&](const std::string& ending) {
        // The old contents are kept so that the folder is whole again for the next case. Files
        // whose names begin with "textured" are passed over, since they belong to the finished
        // model and are not what the process reads.
        std::map<fs::path, std::string> files;
        for (const auto& entry : fs::directory_iterator(folder.path()))
            if (entry.path().string().ends_with(ending) && entry.path().filename().string().find("textured") != 0) files[entry.path()] = *readFile(entry.path());
        for (const auto& file : files) ASSERT_TRUE(writeFile(file.first, "damaged"));
        fails(ending);
        for (const auto& [path, content] : files) ASSERT_TRUE(writeFile(path, content));
    };
    damaged(".png");   // refining
    damaged(".jpg");   // texturing, after the mesh was refined
    // Each value cancels at the first progress report that reaches it: 0 at the very first report,
    // 0.99 when nearly all is done.
    for (float when : {0.f, 0.2f, 0.47f, 0.8f, 0.99f}) {
        // The callback has to cancel a job that doesn't exist yet when the callback is made, so it
        // goes through a handle that is filled in afterwards. The handle gets an empty job at the
        // end of each round, because job, callback and handle would otherwise keep one another
        // alive.
        auto handle = std::make_shared<Job>();
        Job job([=](float fraction) { if (fraction >= when) handle->cancel(); });
        *handle = job;
        fails("cancelled at " + std::to_string(when), job);
        *handle = Job();
    }
    // The record can't be saved, when all files are in their place already.
    const std::string record = *readFile(scan->url / "info.json");
    fs::remove(scan->url / "info.json");
    // A folder with something in it now has the record's name, so no file can be written or
    // renamed to that place. This makes the very last step fail, after the new model files were
    // put in position, and they have to be taken back.
    fs::create_directories(scan->url / "info.json/in the way");
    fails("record");
    fs::remove_all(scan->url / "info.json");
    ASSERT_TRUE(writeFile(scan->url / "info.json", record));
    // With the record restored the same process succeeds, so none of the failures left anything
    // behind that blocks a later run.
    EXPECT_TRUE(process->run(*scan));
}

TEST_F(ScanProcessTest, AScanHasOneRunAtATime) {
    const auto process = preset(FastQuality);
    std::string second;
    // The second run starts inside a progress report of the first, which guarantees that the two
    // overlap without any threads. Once its refusal is stored, later reports don't try again.
    ASSERT_TRUE(process->run(*scan, Job([&](float) { if (second.empty()) if (auto made = process->run(*scan); !made) second = made.reason(); })));
    EXPECT_EQ(second, "This scan is being processed already");
    // The scan is free again as soon as the first run has ended.
    EXPECT_TRUE(process->run(*scan));
}

TEST_F(ScanProcessTest, ARefinedMeshHidesTheTextureUntilItIsDeleted) {
    ASSERT_TRUE(preset(FastQuality)->run(*scan));
    const int64_t faces = scan->scanInfo->numFaces;
    RefineScanProcess refine;
    refine.voxelSizeMM = 40;
    const auto refined = refine.run(*scan);
    ASSERT_TRUE(refined);
    // The refined mesh takes precedence over the texture made from the older one. The textured
    // files have to stay on disk all the same, since deleting the refined mesh brings them back
    // further down.
    EXPECT_FALSE(scan->hasTexturedModel());
    EXPECT_EQ(scan->scanInfo->numFaces, int64_t(refined->numFaces));
    EXPECT_FALSE(HighQualityProcess().losesEdits(*scan));
    ASSERT_TRUE(scan->deleteRefinedMesh());
    EXPECT_TRUE(scan->hasTexturedModel());
    // The count in the record follows the model that is shown, so it returns to the number from
    // before refining.
    EXPECT_EQ(scan->scanInfo->numFaces, faces);
}

TEST_F(ScanProcessTest, WhatWasCutOffStaysOffWhenTheTextureGoes) {
    ASSERT_TRUE(preset(FastQuality)->run(*scan));
    ASSERT_TRUE(EditedModel::open(*scan)->cropped([](SimpleMesh& mesh) { mesh.deleteVertsBelowAxisPlane(0, 0, true); }).save(*scan));
    // The edit must start from the cropped model. If it took the captured mesh instead, the part
    // that was cut off would come back in export_refined.obj.
    const auto made = editMesh(*scan, [](auto& in, auto& out, auto& job) { return SmoothMeshFile(in, out, 0, job); }, true, {});
    ASSERT_TRUE(made) << made.reason();
    SimpleObjMesh mesh;
    ASSERT_TRUE(simple_obj_load((scan->url / "export_refined.obj").c_str(), mesh));
    // An empty mesh would pass the loop below without a single check.
    ASSERT_GT(mesh.numFaces(), 100u);
    // Positions lie as x, y, z in one array, so steps of 3 visit the x of each vertex. The small
    // margin above zero leaves room for rounding.
    for (size_t i = 0; i < mesh.positions.size(); i += 3) ASSERT_LT(mesh.positions[i], 0.001f);
}

TEST_F(ScanProcessTest, NoRunReplacesAnEditedModelUnasked) {
    ASSERT_TRUE(preset(FastQuality)->run(*scan));
    // This object was read before the edit and knows nothing of it, so a process that trusted it
    // alone would overwrite the edited model. The refusals below show that the folder itself is
    // asked.
    const auto stale = Scan::init(folder.path());   // as a window has it while another program edits
    // A move by the identity changes no position but still counts as an edit.
    ASSERT_TRUE(EditedModel::open(*scan)->moved(Eigen::Matrix4f::Identity()).save(*scan));
    const auto edited = contents();
    RefineScanProcess refine;
    refine.voxelSizeMM = 40;
    const auto fast = preset(FastQuality), best = preset(HighQuality);
    for (const ScanProcess* process : std::initializer_list<const ScanProcess*>{&refine, fast.get(), best.get()}) {
        const auto made = process->run(*stale);
        ASSERT_FALSE(made) << process->title;
        EXPECT_EQ(made.reason(), editsWouldGo);
        EXPECT_TRUE(contents() == edited) << process->title;
    }
    // The title is changed in memory only. The run may catch up with what is on disk, but it must
    // not drop this change, and saving the record carries it along.
    stale->scanInfo->title = "Not saved yet";
    EXPECT_TRUE(QuickTextureScanProcess().run(*stale, {}, Edits::MayGo));
    EXPECT_EQ(Scan::init(folder.path())->scanInfo->title, "Not saved yet");
    EXPECT_FALSE(QuickTextureScanProcess().losesEdits(*stale));
}

TEST(ScanProcessing, ABoxStaysWhileItFitsTheNewSurface) {
    TemporaryFolder folder, shifted;
    SampleScan sample = SampleScan::small("room");
    sample.photographEvery = sample.frames, sample.meshSpacing = 0.1f;
    ASSERT_TRUE(sample.write(folder.path()) && sample.write(shifted.path()));
    const Eigen::Vector3f shift(0.3f, 0, 0);
    // The second copy serves only for its camera records, which now lie 0.3 further along x than
    // those of the first.
    ASSERT_TRUE(Scan::init(shifted.path())->applyTransform(Eigen::Affine3f(Eigen::Translation3f(shift)).matrix()));
    const auto scan = Scan::init(folder.path());
    RefineScanProcess refine;
    refine.voxelSizeMM = 40;
    ASSERT_TRUE(refine.run(*scan));
    const auto close = shapeOf(*scan, ScanModel::Refined)->leastBox();
    // Reads the folder again at each call, so it sees the box that was saved.
    auto middle = [&] { return boxAroundModel(*Scan::init(folder.path()))->center(); };

    // Adjusted by hand: with room around the model, and about a part of it.
    for (float room : {0.f, 0.2f, -0.8f}) {
        auto box = std::make_shared<OrientedBoundingBox>(close->points);
        // With -0.8 the box shrinks until it holds just a part of the model, which must not be
        // mistaken for a box that no longer fits.
        box->offsetFace(room);
        scan->scanInfo->userOBB = box;
        ASSERT_TRUE(scan->saveScanInfo());
        ASSERT_TRUE(refine.run(*scan));
        EXPECT_EQ(boxAroundModel(*scan)->points, box->points) << room;
    }

    scan->scanInfo->userOBB = close;
    ASSERT_TRUE(scan->saveScanInfo());
    fs::create_directory(folder.path() / "optimized_poses");
    for (const auto& entry : fs::directory_iterator(shifted.path()))
        if (const std::string name = entry.path().filename(); name.starts_with("frame_") && name.ends_with(".json"))
            fs::copy_file(entry.path(), folder.path() / "optimized_poses" / name);
    // With the shifted poses in place the surface comes out 0.3 further along x. The tight box
    // doesn't fit it any more and has to move too; a tolerance of 0.08 tells that from a box that
    // stayed.
    ASSERT_TRUE(refine.run(*scan));
    EXPECT_LT((middle() - close->center() - shift).norm(), 0.08f);
    ASSERT_TRUE(scan->revertToOriginalMesh());   // which lies where it was recorded
    EXPECT_LT((middle() - close->center()).norm(), 0.08f);
}

TEST(ScanProcessing, PresetsFollowTheScan) {
    ScanSize scan{.hasRecord = true, .captureMode = ScanMode::LowRes, .faces = 60'000, .depthImages = 1500, .frameImages = 90, .surface = 80};
    EXPECT_EQ(ScanProcessing::firstChoice(scan), HighQuality);
    // One image past 1,500 changes the first choice from HighQuality to MediumQuality. At 6,000
    // images the scan can't be refined at all, and the choice is HighQuality again.
    scan.depthImages = 1501;
    EXPECT_EQ(ScanProcessing::firstChoice(scan), MediumQuality);
    scan.depthImages = 6000;
    EXPECT_FALSE(scan.isRefineable());
    EXPECT_EQ(ScanProcessing::firstChoice(scan), HighQuality);

    // Whoever gets the captured mesh for want of a better one is told.
    for (auto [type, images, refined, told] : {std::tuple{MediumQuality, 1500, false, ""}, {MediumQuality, 1501, false, "over 1,500"}, {MediumQuality, 1501, true, ""},
                                               {HighQuality, 1501, false, ""}, {HighQuality, 6000, true, "over 6,000"}}) {
        scan.depthImages = images, scan.refined = refined;
        const std::string leftOut = ScanProcessing::preset(type, scan)->leftOut;
        // An empty expectation means that nothing may be told. For MediumQuality a refined mesh
        // that exists already silences the message at 1,501 images, while HighQuality names its
        // limit at 6,000 even then.
        EXPECT_TRUE(*told ? leftOut.find(told) != std::string::npos : leftOut.empty()) << images << ": " << leftOut;
    }
    scan.refined = false;

    scan.depthImages = 500;
    // The voxel size grows with both numbers: at a surface of 300 it is 12, 17 and 21 mm for 30,
    // 90 and 600 pictures, and with 600 pictures it is 12, 15 and 21 mm for surfaces of 30, 80 and
    // 300.
    for (auto [images, surface, millimetres] : {std::tuple{30, 300, 12}, {90, 300, 17}, {600, 300, 21}, {600, 30, 12}, {600, 80, 15}}) {
        scan.frameImages = images, scan.surface = surface;
        auto process = ScanProcessing::preset(HighQuality, scan);
        // The cast to a reference throws if the preset is of another class, so a wrong type fails
        // the test instead of being read as one.
        EXPECT_EQ(dynamic_cast<HighQualityProcess&>(*process).refineVoxelSizeMM, float(millimetres));
    }
    scan.surface = 80;
    // 10,000 square metres at 4 mm would be a mesh of 1.5 billion faces.
    RefineScanProcess refine;
    refine.voxelSizeMM = 4;
    // By the measure above, 150,000 faces to the square metre, these 80 square metres come to 12
    // million faces, which is still accepted.
    EXPECT_TRUE(refine.canProcess(scan));
    scan.surface = 10'000;
    EXPECT_FALSE(refine.canProcess(scan));
    // Exactly 6,000,000 faces is the most that TextureScanProcess takes. One more is refused
    // there, but not by the quick process.
    scan.faces = 6'000'000;
    EXPECT_TRUE(TextureScanProcess().canProcess(scan));
    scan.faces += 1;
    EXPECT_FALSE(TextureScanProcess().canProcess(scan));
    EXPECT_TRUE(QuickTextureScanProcess().canProcess(scan));
}
