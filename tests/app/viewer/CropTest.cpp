/*
 * Tests what becomes of a crop and a scaling when a model is processed, textured, reverted or
 * deleted. The edit is made through a second Scan read from the same folder, so the viewer and the
 * fixture's scan still hold the earlier record and the code under test must look at the disk. The
 * height of the model tells the states apart: 2.5 metres as captured, 1 when cropped, 2 when
 * cropped and scaled. Questions are read from the dialog before they are agreed to, since they
 * must name what the action will really undo.
 */
#include "tests/app/viewer/OpenedScan.h"

#include "app/library/ScansViewController.h"
#include "app/storage/Crop.h"
#include "app/storage/MeshEdit.h"
#include "app/storage/UnitsUtils.h"
#include "core/meshing/MeshFiles.h"

#include <QtTest>

/// The room, of which another program crops and scales a corner while the window has it.
class CropTest : public OpenedScan {
protected:
    void SetUp() override {
        OpenedScan::SetUp();
        addTexturedModel(*scan);
        // Stored as the user's box and kept in whole, so a test can tell later whether the record
        // still has the box of the uncropped room.
        scan->scanInfo->userOBB = whole = shapeOf(*scan, ScanModel::Captured)->leastBox();
        ASSERT_TRUE(scan->saveScanInfo());
    }
    std::shared_ptr<Scan> now() const { return Scan::init(scan->url); }
    // Leaves a piece 1 metre high and doubles it, so the stored height becomes 2. Working on now()
    // keeps the change out of the fixture's scan object.
    void cropAndScale() const {
        const auto other = now();
        const EditedModel low = EditedModel::open(*other)->cropped([&](SimpleMesh& mesh) {
            mesh.deleteVertsBelowAxisPlane(whole->points[0].y() + 1, 1, true);
        });
        ASSERT_TRUE(low.moved(Eigen::Affine3f(Eigen::Scaling(2.f)).matrix()).save(*other));
    }
    float storedHeight() const { return boxAroundModel(*now())->heightAxis().second; }
    // Turns the measurements on if need be, checks that the third value on the screen matches the
    // model on disk, and returns the height from disk.
    float shownHeight() const {
        if (viewer->measurements().isEmpty()) viewer->bboxButtonTapped();
        const QString told = viewer->measurements()["values"].toStringList().value(2);
        EXPECT_EQ(told.toStdString(), "H: " + UnitsUtils::formatLength(storedHeight()));
        return storedHeight();
    }
    // Returns an empty text when the action asks nothing. The dialog stays open, so the caller has
    // to answer it.
    QString question(const QString& action) const {
        viewer->performMeshAction(action);
        settle();
        return Shell::get().dialog() ? Shell::get().dialog()->message : QString();
    }
    static void agree(const QString& button) {
        click("alert-" + button);
        // The work is done once its progress display is gone; reading the files earlier could find
        // the old state.
        waitFor([] { return !Shell::get().hud(); });
        settle();
    }

    std::shared_ptr<OrientedBoundingBox> whole;
};

TEST_F(CropTest, AQuestionNamesAllThatGoes) {
    struct Case { const char* action; bool crop, move; };
    auto expect = [&](std::initializer_list<Case> cases) {
        for (const Case& one : cases) {
            const QString asked = question(one.action);
            EXPECT_EQ(asked.contains("The crop will be lost."), one.crop) << one.action;
            EXPECT_EQ(asked.contains("scaling will be undone."), one.move) << one.action;
            click("alert-Cancel");
        }
    };
    expect({{"Smooth", false, false}, {"Optimize Poses", false, false}, {"Delete Texture", false, false}, {"Revert Mesh", false, false}});
    cropAndScale();
    // Smoothing works on the cropped mesh, so the crop lives on in its result and just the scaling
    // goes. The other three go back to data without either.
    expect({{"Smooth", false, true}, {"Optimize Poses", true, true}, {"Delete Texture", true, true}, {"Revert Mesh", true, true}});
    question("Smooth");   // the viewer's record is still the earlier one
    agree("OK");
    // 1 metre: the crop was kept and the scaling undone, as the question said.
    EXPECT_NEAR(shownHeight(), 1, 0.05f);
    question("Refine");
    click("alert-Low: 20 mm");
    EXPECT_EQ(text("alert-title"), "Process Again?");
    click("alert-No");
    addTexturedModel(*scan);
    // The new textured model has no crop, but the smoothed mesh still has one, so only reverting
    // that mesh loses something.
    expect({{"Optimize Poses", false, false}, {"Delete Texture", false, false}, {"Revert Mesh", true, false}});
}

TEST_F(CropTest, ABoxSearchedOnACropGoesWithIt) {
    cropAndScale();
    question("Smooth");
    agree("OK");
    viewer->recalculateOBB(0.2f, 0.05f);
    settle();
    EXPECT_NEAR(shownHeight(), 1, 0.1f);
    // The box found on the crop must not replace the box of the whole room, or reverting would
    // leave a box too small for the model.
    EXPECT_EQ(now()->scanInfo->userOBB->points, whole->points);
    question("Revert Mesh");
    agree("Revert Mesh");
    // Reverting drops the mesh together with the box searched on it, so the full height is back.
    EXPECT_NEAR(shownHeight(), 2.5f, 0.05f);
}

TEST_F(CropTest, ATextureKeepsTheCropOfADeletedMesh) {
    cropAndScale();
    ASSERT_TRUE(editMesh(*scan, [](auto& in, auto& out, auto& job) { return SmoothMeshFile(in, out, 0, job); }, true));
    EXPECT_TRUE(lostEdits(*scan, ModelChange::DeleteRefined).crop);
    QuickTextureScanProcess texture;
    EXPECT_TRUE(texture.losesEdits(*scan));   // of the captured mesh
    // Made from the smoothed mesh, the texture takes the crop over, and deleting that mesh then no
    // longer costs it.
    texture.useRefinedMeshIfAvailable = true;
    ASSERT_TRUE(texture.run(*scan));
    EXPECT_FALSE(lostEdits(*scan, ModelChange::DeleteRefined).crop);
    ASSERT_TRUE(scan->deleteRefinedMesh());
    EXPECT_NEAR(storedHeight(), 1, 0.05f);
    // The option is still on, but with no refined mesh left, a new texture would be made from the
    // captured one and the crop would go.
    EXPECT_TRUE(texture.losesEdits(*scan));

    Shell::get().push(new ScansViewController);
    settle();
    rightClick("scan-Room");
    click("menu-Delete Model");
    EXPECT_TRUE(Shell::get().dialog()->message.contains("Textured Mesh: The crop will be lost."));
    agree("Textured Mesh");
    EXPECT_NEAR(storedHeight(), 2.5f, 0.05f);
}

TEST_F(CropTest, AScanOpensWithItsPresentRecord) {
    Shell::get().push(new ScansViewController);
    settle();
    // The library already has the scan in its list here, so opening it from there must read the
    // record again to show 2 metres.
    cropAndScale();
    click("scan-Room");
    // The click opened another viewer, and the helpers have to ask that one.
    viewer = dynamic_cast<MeshViewController*>(Shell::get().top());
    ASSERT_TRUE(viewer);
    EXPECT_NEAR(shownHeight(), 2, 0.1f);

    ASSERT_FALSE(scan->scanInfo->editTransform);   // an editor that is given this record keeps the scale too
    ASSERT_TRUE(EditedModel::open(*scan)->centredXZ().save(*scan));
    EXPECT_NEAR(storedHeight(), 2, 0.1f);
}
