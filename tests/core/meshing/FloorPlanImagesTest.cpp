#include "core/meshing/FloorPlanImages.h"

#include "core/base/OutputFile.h"
#include "core/geometry/PlyFile.h"

#include <gtest/gtest.h>

using Eigen::Vector3f;

namespace {
struct FloorPlanImagesTest : testing::Test {
    TemporaryFolder folder;
    std::vector<Vector3f> points, normals;

    void add(const Vector3f& point, size_t times, const Vector3f& normal = {0, 1, 0}) {
        points.insert(points.end(), times, point);
        normals.insert(normals.end(), times, normal);
    }
    Result<FloorPlanFrame> draw() {
        EXPECT_TRUE(writePly(folder.path() / "cloud.ply", {points, normals, {}}));
        return CreateFloorPlanImages(folder.path() / "cloud.ply", folder.path() / "density.png", folder.path() / "normal.png");
    }
    std::vector<int> pixel(const char* name, int column, int row) {
        const Pixels8 image = readImage(folder.path() / name).value();
        EXPECT_EQ(image.width, 256);
        return {image.at(column, row, 0), image.at(column, row, 1), image.at(column, row, 2)};
    }
    using Colour = std::vector<int>;
};
}

TEST_F(FloorPlanImagesTest, ShowWhereAndHowDenseTheSurfacesAre) {
    // A room of 4 x 2 m: its fullest spot in one corner, others in the remaining ones and in the middle.
    add({-2, 0, -1}, 101), add({2, 0, 1}, 51), add({-2, 0, 1}, 7), add({2, 0, -1}, 6), add({0, 3, 0}, 60, {1, 0, 0});
    const auto frame = draw();
    ASSERT_TRUE(frame) << frame.reason();
    EXPECT_FLOAT_EQ(frame->side, 4.4f);
    EXPECT_FLOAT_EQ(frame->x, -2.2f);
    EXPECT_FLOAT_EQ(frame->z, -2.2f);
    EXPECT_FLOAT_EQ(frame->y, -0.7f);
    EXPECT_FLOAT_EQ(frame->floorHeight, 0);
    EXPECT_TRUE(frame->onFloor(128, 128).isZero(1e-5f));
    // 5 % of the longer side is left free around it.
    EXPECT_EQ(pixel("density.png", 12, 70), Colour({255, 255, 255}));
    EXPECT_EQ(pixel("density.png", 244, 186), Colour({255, 255, 255}));
    EXPECT_EQ(pixel("density.png", 12, 186), Colour({31, 31, 31}));
    EXPECT_EQ(pixel("density.png", 244, 70), Colour({0, 0, 0})) << "too thin";
    EXPECT_EQ(pixel("normal.png", 12, 70), Colour({128, 128, 255}));
    EXPECT_EQ(pixel("normal.png", 128, 128), Colour({255, 128, 128}));
    EXPECT_EQ(pixel("normal.png", 0, 0), Colour({128, 128, 128}));
}

TEST_F(FloorPlanImagesTest, OneSpotIsDrawnAndNothingIsNot) {
    add({1, 2, 3}, 1);
    ASSERT_TRUE(draw());
    EXPECT_EQ(pixel("density.png", 128, 128), Colour({255, 255, 255}));
    EXPECT_EQ(pixel("density.png", 0, 0), Colour({0, 0, 0}));

    std::filesystem::remove(folder.path() / "density.png"), std::filesystem::remove(folder.path() / "normal.png");
    points.clear(), normals.clear();
    EXPECT_FALSE(draw());
    EXPECT_FALSE(std::filesystem::exists(folder.path() / "density.png"));
}
