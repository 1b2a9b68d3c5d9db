#include "app/storage/EditedModel.h"
#include "app/storage/FloorLevel.h"
#include "core/base/OutputFile.h"
#include "tests/support/PaintedRoom.h"

#include <gtest/gtest.h>

using Eigen::Vector3f;

/// Null when it can't be made.
static std::shared_ptr<Scan> texturedRoom(const std::filesystem::path& folder) {
    painted_room::saveMesh(folder, painted_room::mesh(0.1f));
    std::filesystem::copy_file(folder / "export.obj", folder / "textured_output.obj");
    if (!writeFile(folder / "textured_output.jpg", "picture")) return nullptr;
    auto scan = Scan::init(folder);
    return scan && scan->prepareRecord() ? scan : nullptr;
}

/// A tipped and sunken room comes back level, with its photographs, and keeps its box and its direction.
TEST(FloorLevel, ATippedRoomStandsOnItsFloorAgain) {
    TemporaryFolder folder;
    painted_room::saveMesh(folder.path(), painted_room::mesh(0.1f));
    const Camera2 camera = painted_room::cameraAt(0.2f, 64, 48);
    painted_room::saveFrame(folder.path(), 0, camera, painted_room::photograph(camera));
    auto scan = Scan::init(folder.path());
    ASSERT_TRUE(scan && scan->prepareRecord());
    const Eigen::Matrix4f before = scan->loadCameraFrames().at(0).cameraPoseARFrame;

    const Eigen::Affine3f tipped = Eigen::Translation3f(0, -0.4f, 0) * Eigen::AngleAxisf(7 * float(M_PI) / 180, Vector3f(1, 0, 0.4f).normalized());
    ASSERT_TRUE(scan->applyTransform(tipped.matrix()));
    auto floor = FloorLevel::find(*scan);
    ASSERT_TRUE(floor) << floor.reason();
    auto moved = levelScan(*scan, floor->move());
    ASSERT_TRUE(moved) << moved.reason();
    EXPECT_TRUE(*moved);

    const Eigen::Matrix4f after = scan->loadCameraFrames().at(0).cameraPoseARFrame, left = after * before.inverse();
    EXPECT_LT(std::acos(left(1, 1)) * 180 / M_PI, 0.05);
    EXPECT_NEAR(left(1, 3), 0, 0.003f);
    ASSERT_TRUE(scan->scanInfo->userOBB);
    EXPECT_GT(scan->scanInfo->userOBB->heightAxis().first.y(), 0.9999f);
    EXPECT_NEAR(scan->scanInfo->userOBB->heightAxis().second, 2.5f, 0.1f);

    // Once level, always level: nothing is written a second time.
    floor = FloorLevel::find(*scan);
    moved = levelScan(*scan, floor->move());
    ASSERT_TRUE(moved);
    EXPECT_FALSE(*moved);
}

TEST(FloorLevel, TheBoxOfACroppedModelStandsUprightToo) {
    TemporaryFolder folder;
    const auto scan = texturedRoom(folder.path());
    ASSERT_TRUE(scan);
    scan->scanInfo->userOBB = EditedModel::open(*scan)->leastBox();
    ASSERT_TRUE(scan->saveScanInfo());
    ASSERT_TRUE(scan->applyTransform(Eigen::Affine3f(Eigen::AngleAxisf(0.12f, Vector3f::UnitX())).matrix()));
    ASSERT_TRUE(EditedModel::open(*scan)->cropped([](SimpleMesh& mesh) { mesh.deleteVertsBelowAxisPlane(0, 0, true); }).save(*scan));
    ASSERT_TRUE(scan->scanInfo->editBox);

    ASSERT_TRUE(levelScan(*scan, FloorLevel::find(*scan)->move()));
    const auto [up, height] = scan->scanInfo->editBox->heightAxis();
    EXPECT_LT(up.cross(Vector3f::UnitY()).norm(), 1e-4f);
    EXPECT_NEAR(height, 2.5f, 0.05f);
}

/// An editor turned and lifted the textured model: both it and what was captured stand level afterwards, however tipped.
TEST(FloorLevel, AnEditedModelIsLevelledToo) {
    TemporaryFolder folder;
    const auto scan = texturedRoom(folder.path());
    ASSERT_TRUE(scan);
    const Eigen::Quaternionf tipped(Eigen::AngleAxisf(0.12f, Vector3f::UnitX()));
    ASSERT_TRUE(scan->applyTransform((Eigen::Translation3f(0, -0.4f, 0) * tipped).matrix()));
    const Eigen::Affine3f edit = Eigen::Translation3f(1, 3, 0) * Eigen::AngleAxisf(2.5f, Vector3f::UnitY()) * Eigen::Scaling(0.5f);
    ASSERT_TRUE(EditedModel::open(*scan)->moved(edit.matrix()).save(*scan));

    const FloorLevel floor = *FloorLevel::find(*scan);
    ASSERT_TRUE(levelScan(*scan, floor.move()));
    auto expectStanding = [&](const Eigen::Matrix4f& levelFromLevel) {
        EXPECT_NEAR(levelFromLevel(1, 3), 0, 0.003f);
        EXPECT_LT(levelFromLevel.col(1).head<3>().normalized().cross(Vector3f::UnitY()).norm(), 0.001f);
    };
    expectStanding(*scan->scanInfo->editTransform);
    expectStanding((FloorLevel::find(*scan)->move()).captured);
    EXPECT_NEAR(scan->scanInfo->editTransform->col(0).head<3>().norm(), 0.5f, 0.001f);

    // Tilted by hand, whichever of both is looked at: it turns as told, and the other one with it.
    const Eigen::Quaternionf tilt(Eigen::AngleAxisf(0.1f, Vector3f::UnitZ()));
    const FloorLevel level = *FloorLevel::find(*scan);
    for (bool seesModel : {false, true}) {
        const ScanMove move = level.move(tilt, seesModel);
        const Eigen::Matrix3f turned = (seesModel ? move.model : move.captured).topLeftCorner<3, 3>();
        EXPECT_TRUE(turned.isApprox(tilt.toRotationMatrix(), 1e-3f));
        expectStanding(move.model * level.editedFromCaptured * move.captured.inverse());
    }
}
