/*
 * Writes small models, materials and pictures into a temporary folder and reads them back with
 * readModel. The tests settle which picture becomes the texture, what happens when it cannot be
 * used, and what a cloud of points or an empty file yields.
 */
#include "platform/scene/ModelFile.h"

#include "core/base/OutputFile.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace fs = std::filesystem;
using namespace view3d;

namespace {
const std::string corners = "v 0 0 0\nv 1 0 0\nv 0 1 0\nvt 0 0\nvt 1 0\nvt 0 1\n", face = "f 1/1 2/2 3/3\n";

struct ModelFileTest : testing::Test {
    TemporaryFolder outer;
    // One level below the temporary folder, so that "../secret.jpg" lies outside the model's
    // folder and is still cleared away with the rest. It is built from outer, which must therefore
    // be declared before it.
    const fs::path folder = outer.path() / "model";
    ModelFileTest() { fs::create_directory(folder); }

    void write(const std::string& name, const std::string& text) const { ASSERT_TRUE(writeFile(folder / name, text)); }
    // The width tells the pictures apart: a test sees from texture->width() which one was taken.
    void picture(const std::string& name, int width) const { ASSERT_TRUE(writeJpeg(folder / name, Pixels8(width, 8, 3, 200))); }
};
}

TEST_F(ModelFileTest, TakesThePictureThatTheMaterialNamesAndNoOther) {
    picture("a.jpg", 8), picture("skin.jpg", 16), picture("../secret.jpg", 32);
    write("a.OBJ", corners + face);
    EXPECT_TRUE(isModelFile(folder / "a.OBJ"));
    EXPECT_FALSE(readModel(folder / "a.OBJ")->texture);   // "a.jpg" is another matter
    EXPECT_EQ(readModel(folder / "a.OBJ", folder / "a.jpg")->texture->width(), 8);

    write("a.OBJ", "mtllib a.mtl\n" + corners + "usemtl m\n" + face);
    write("a.mtl", "newmtl m\nmap_Kd skin.jpg\n");
    EXPECT_EQ(readModel(folder / "a.OBJ")->texture->width(), 16);
    // The first picture exists but lies outside the folder, the second does not exist. In both
    // cases the model itself is still read, and the notice speaks of the texture.
    for (const char* outside : {"../secret.jpg", "missing.jpg"}) {
        write("a.mtl", std::string("newmtl m\nmap_Kd ") + outside + "\n");
        const auto model = readModel(folder / "a.OBJ");
        ASSERT_TRUE(model);
        EXPECT_FALSE(model->texture);
        EXPECT_NE(model->notice.find("texture"), std::string::npos);
    }
}

TEST_F(ModelFileTest, CloudsHaveNormalsAndEmptyFilesAreRefused) {
    std::string points;
    // The whole-number operations come first: point 42 lies at 0.02, 0.04. All points share the
    // plane z = 0.
    for (int i = 0; i < 100; ++i) points += std::to_string(i % 10 * 0.01) + " " + std::to_string(i / 10 * 0.01) + " 0\n";
    write("points.ply", "ply\nformat ascii 1.0\nelement vertex 100\nproperty float x\nproperty float y\nproperty float z\nend_header\n" + points);
    const auto cloud = readModel(folder / "points.ply");
    ASSERT_TRUE(cloud && cloud->cloud);
    ASSERT_EQ(cloud->geometry->data().normals.size(), 100u);
    // A plane leaves open which way its normal points, hence the absolute value.
    EXPECT_NEAR(std::abs(unpackNormal(cloud->geometry->data().normals[42]).z()), 1, 0.01);
    write("empty.obj", "");
    EXPECT_EQ(readModel(folder / "empty.obj").reason(), "\"empty.obj\" holds no surface and no points");
}
