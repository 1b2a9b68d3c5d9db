#include "app/storage/Crop.h"
#include "app/storage/ScanCloud.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "core/geometry/SimpleCloud.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>

namespace fs = std::filesystem;
using Eigen::Matrix4f;
using Eigen::Vector3f;

namespace {
/// A scan whose textured model is one upright triangle.
struct EditedModelTest : testing::Test {
    TemporaryFolder folder;
    std::shared_ptr<Scan> scan;

    void SetUp() override {
        ASSERT_TRUE(writeFile(folder.path() / "export.obj", "v 0 0 0\nv 2 0 0\nv 0 2 0\nf 1 2 3\n"));
        ASSERT_TRUE(writeFile(folder.path() / "textured_output.obj", "v 0 0 0\nv 2 0 0\nv 0 2 0\nvt 0 0\nvt 1 0\nvt 0 1\nf 1/1 2/2 3/3\n"));
        ASSERT_TRUE(writeJpeg(folder.path() / "textured_output.jpg", Pixels8(8, 8, 3)));
        scan = Scan::init(folder.path());
    }
};

/// One vertex for every 5 cm.
void addSheet(SimpleMesh& room, const Vector3f& right, const Vector3f& forward, int columns, int rows, const Vector3f& from = {0, 0, 0}) {
    const auto first = uint32_t(room.numVertices());
    for (int row = 0; row <= rows; ++row)
        for (int column = 0; column <= columns; ++column) {
            const Vector3f point = from + 0.05f * (float(column) * right + float(row) * forward);
            for (float value : point) room.mesh.positions.push_back(value);
            if (row == rows || column == columns) continue;
            const uint32_t a = first + uint32_t(row * (columns + 1) + column), b = a + uint32_t(columns) + 1;
            room.mesh.indices.insert(room.mesh.indices.end(), {a, a + 1, b, b, a + 1, b + 1});
        }
}

std::shared_ptr<OrientedBoundingBox> boxOf(float x, float y, float z, const Vector3f& from = {0, 0, 0}) {
    std::array<Vector3f, 8> corners;
    for (size_t i = 0; i < 8; ++i) corners[i] = from + Vector3f(i % 4 == 1 || i % 4 == 2 ? x : 0, i > 3 ? y : 0, i % 4 > 1 ? z : 0);
    return std::make_shared<OrientedBoundingBox>(corners);
}
}

TEST_F(EditedModelTest, EditsAddUpAndCarryTheBoxAlong) {
    const Matrix4f first = (Eigen::Translation3f(1, 0, 0) * Eigen::Scaling(0.5f)).matrix(), second = (Eigen::Translation3f(0, 3, 0) * Eigen::Scaling(-1.f)).matrix();
    EditedModel model = EditedModel::open(*scan)->moved(first);
    ASSERT_TRUE(model.save(*scan));
    ASSERT_TRUE(model.isNewest(*scan));
    model = EditedModel::open(*Scan::init(folder.path()))->moved(second);   // a mirror image: its face is turned round
    EXPECT_EQ(model.mesh->mesh.indices, (std::vector<uint32_t>{0, 2, 1}));
    ASSERT_TRUE(model.save(*scan));
    const auto saved = Scan::init(folder.path());
    EXPECT_TRUE(saved->scanInfo->editTransform->isApprox(second * first));
    EXPECT_FALSE(carriesCrop(*saved->scanInfo, ScanModel::Textured));

    std::array<Vector3f, 8> corners;
    for (size_t i = 0; i < 8; ++i) corners[i] = {i % 4 == 1 || i % 4 == 2 ? 1.f : 0.f, i > 3 ? 2.f : 0.f, i % 4 > 1 ? 1.f : 0.f};
    saved->scanInfo->userOBB = std::make_shared<OrientedBoundingBox>(corners);
    EXPECT_FLOAT_EQ(boxAroundModel(*saved)->heightAxis().second, 1);
    EXPECT_FLOAT_EQ(model.cropBox(*saved).heightAxis().second, 1.14f);

    ASSERT_TRUE(saved->deleteTexturedMesh());
    EXPECT_FALSE(Scan::init(folder.path())->scanInfo->editTransform);
    EXPECT_FLOAT_EQ(boxAroundModel(*saved)->heightAxis().second, 2);
}

TEST_F(EditedModelTest, TheBoxIsAroundWhatACropLeaves) {
    // A floor of 4 x 4 m and a wall of 2 m.
    SimpleMesh room;
    addSheet(room, Vector3f::UnitX(), Vector3f::UnitZ(), 80, 80);
    addSheet(room, Vector3f::UnitX(), Vector3f::UnitY(), 80, 40);
    room.mesh.texcoords.assign(2 * room.numVertices(), 0.5f);
    ASSERT_EQ(room.saveObj(folder.path() / "textured_output.obj"), 0);
    ASSERT_TRUE(scan->prepareRecord());
    scan->scanInfo->userOBB = boxOf(4, 2, 4);
    ASSERT_TRUE(scan->saveScanInfo());
    auto sizes = [this] {
        const auto box = boxAroundModel(*Scan::init(folder.path()));
        std::vector<float> all{box->widthAxis().second, box->lengthAxis().second, box->heightAxis().second};
        std::sort(all.begin(), all.end());
        return Vector3f(all[0], all[1], all[2]);
    };

    const Matrix4f larger = (Eigen::Translation3f(9, 0, 0) * Eigen::AngleAxisf(1, Vector3f::UnitY()) * Eigen::Scaling(2.f)).matrix();
    EditedModel model = *EditedModel::open(*scan);
    model = model.cropped([&](SimpleMesh& mesh) { mesh.deleteVertsForOBB(boxOf(4, 2, 4)->points, false); }).moved(larger);   // nothing lies outside
    ASSERT_TRUE(model.save(*scan));
    EXPECT_TRUE(sizes().isApprox(Vector3f(4, 8, 8), 1e-3f));
    EXPECT_FALSE(scan->scanInfo->editBox);

    auto cut = boxOf(1.6f, 0.5f, 1.5f);
    cut->applyTransform(larger);
    model = model.cropped([&](SimpleMesh& mesh) { mesh.deleteVertsForOBB(cut->points, false); });
    EXPECT_NEAR(model.cropBox(*scan).heightAxis().second, 1 + 0.14f, 0.04f);   // before it is saved, too
    ASSERT_TRUE(model.save(*scan));
    EXPECT_LT((sizes() - Vector3f(1, 3, 3.2f)).cwiseAbs().maxCoeff(), 0.04f) << sizes().transpose();

    ASSERT_TRUE(scan->deleteTexturedMesh());
    EXPECT_TRUE(sizes().isApprox(Vector3f(2, 4, 4), 1e-3f));
}

TEST_F(EditedModelTest, ABoxThatDidntFitIsntTakenForOneAdjustedByHand) {
    // A floor of 4 x 4 m with two walls, 1 m apart: a search takes the rest of the floor for strays.
    SimpleMesh room;
    addSheet(room, Vector3f::UnitX(), Vector3f::UnitZ(), 80, 80);
    for (float z : {0.f, 1.f}) addSheet(room, Vector3f::UnitX(), Vector3f::UnitY(), 80, 60, {0, 0, z});
    EditedModel model;
    model.mesh = std::make_shared<SimpleMesh>(room);
    for (const auto& [name, box, stays] : {std::tuple{"searched", boxOf(4, 3, 1), false},
                                           {"of a torn surface", boxOf(4.2f, 3, 4, {0, 0, 0.3f}), false},
                                           {"of the whole around a crop", boxOf(10, 3, 9), false},
                                           {"about a part", boxOf(2, 3, 4), true},
                                           {"with room", boxOf(5, 3.5f, 5), true}}) {
        const auto after = model.boxAfter(model, box);
        EXPECT_EQ(after == box, stays) << name;
        if (!stays) { EXPECT_NEAR(after->widthAxis().second * after->lengthAxis().second, 16, 0.5f) << name; }
    }
}

TEST_F(EditedModelTest, ABoxAroundAllFacesCutsNothing) {
    SimpleMesh floor;
    floor.mesh.positions = {0, 0, 0};   // which no face uses
    addSheet(floor, Vector3f::UnitX(), Vector3f::UnitZ(), 2, 2);
    EditedModel model;
    model.mesh = std::make_shared<SimpleMesh>(floor);
    EXPECT_FALSE(model.cropped([](SimpleMesh& mesh) { mesh.deleteVertsForOBB(boxOf(2, 2, 2, {-1, -1, -1})->points, false); }).cut);
}

TEST_F(EditedModelTest, NothingIsNoModelAndFlatOnesGetABox) {
    const std::string before = *readFile(folder.path() / "textured_output.obj");
    const EditedModel model = *EditedModel::open(*scan);
    EditedModel nothing = model.cropped([](SimpleMesh& mesh) { mesh.deleteVertsInSphere({0, 0, 0}, 9, true); });
    EXPECT_FALSE(nothing.save(*scan));
    EXPECT_EQ(*readFile(folder.path() / "textured_output.obj"), before);
    for (const EditedModel& one : {model, nothing}) {
        const OrientedBoundingBox box = one.cropBox(*scan);
        EXPECT_GT(box.lengthAxis().second, 0.1f);
        EXPECT_TRUE(box.center().allFinite());
    }
}

TEST_F(EditedModelTest, PointsForAligningStayWhereTheyWereCaptured) {
    auto lies = [&](float x, float z) {   // the triangle's middle is at 2/3
        SimpleCloud cloud;
        const auto file = cloudForAligning(*scan);
        ASSERT_TRUE(file && cloud.loadCloud(*file));
        EXPECT_NEAR(cloud.cloudCentroid().x(), x + 2 / 3.f, 0.02f);
        EXPECT_NEAR(cloud.cloudCentroid().z(), z, 0.02f);
    };
    const Matrix4f aside = Eigen::Affine3f(Eigen::Translation3f(5, 0, 0)).matrix(), back = Eigen::Affine3f(Eigen::Translation3f(0, 0, 3)).matrix();
    lies(0, 0);
    ASSERT_TRUE(EditedModel::open(*scan)->moved(aside).save(*scan));
    ASSERT_TRUE(scan->applyTransform(back));
    lies(0, 3);
    ASSERT_TRUE(scan->deleteTexturedMesh());
    lies(0, 3);
}

/// Texturing or levelling goes on elsewhere while an editor is open; who saves then gets the model as the editor shows it.
TEST_F(EditedModelTest, AModelReplacedMeanwhileComesBackWithItsPicture) {
    const std::string picture = *readFile(folder.path() / "textured_output.jpg");
    EditedModel model = EditedModel::open(*scan)->moved((Eigen::Translation3f(0, 1, 0) * Eigen::Scaling(2.f)).matrix());
    ASSERT_TRUE(scan->prepareRecord());
    const Eigen::Affine3f level(Eigen::Translation3f(0, 5, 0));
    ASSERT_TRUE(scan->applyTransform(level.matrix()));
    ASSERT_TRUE(writeJpeg(folder.path() / "textured_output.jpg", Pixels8(16, 16, 3)));
    ASSERT_FALSE(model.isNewest(*scan));
    for (int times = 0; times < 2; ++times) {
        ASSERT_TRUE(model.save(*scan));
        EXPECT_EQ(*readFile(folder.path() / "textured_output.jpg"), picture);
        EXPECT_TRUE((*scan->scanInfo->editTransform * Eigen::Vector4f(0, 5, 0, 1)).isApprox(Eigen::Vector4f(0, 1, 0, 1)));
    }
}

TEST_F(EditedModelTest, WhatWouldLoseItsShapeIsntSaved) {
    const std::string before = *readFile(folder.path() / "textured_output.obj");
    const EditedModel model = *EditedModel::open(*scan);
    for (const Eigen::Affine3f& move : {Eigen::Affine3f(Eigen::Translation3f(999999, 0, 0)), Eigen::Affine3f(Eigen::Scaling(1e-8f)), Eigen::Affine3f(Eigen::Scaling(1e8f))})
        EXPECT_FALSE(model.moved(move.matrix()).save(*scan));
    EXPECT_EQ(*readFile(folder.path() / "textured_output.obj"), before);
}
