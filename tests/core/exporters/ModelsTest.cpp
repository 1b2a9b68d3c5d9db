/*
 * Converts small OBJ models to several formats and compares the text, the parsed JSON or the bytes
 * that come out. Each test has a temporary folder of its own, through a shared fixture that writes
 * the inputs and reads the results. Inputs that cannot be represented, point outside their folder
 * or are cut short must be refused. Where a file was there before a failure, it must survive
 * unchanged.
 */
#include "core/base/OutputFile.h"
#include "core/exporters/Checksum.h"
#include "core/exporters/Collada.h"
#include "core/exporters/Model.h"
#include "core/exporters/ModelUtils.h"
#include "core/exporters/UsdzPacker.h"
#include "core/exporters/gltf/GLTFModel.h"
#include "core/exporters/usd/Layer.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using std::string;
namespace fs = std::filesystem;

namespace {
const string quad = "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nvt 0 0\nvt 1 0\nvt 1 1\nvt 0 1\nf 1/1 2/2 3/3 4/4\n";

// The aliases below give one fixture several names, so that tests are grouped by format.
// GoogleTest builds it anew for each test, and with it an empty folder.
struct Files : testing::Test {
    TemporaryFolder folder;
    fs::path write(const string& name, const string& text) {
        EXPECT_TRUE(writeFile(folder.path() / name, text));
        return folder.path() / name;
    }
    string textOf(const string& name) { return readFile(folder.path() / name).value(); }
};
using ExportedText = Files;
using GLTF = Files;
using Usdz = Files;
using UsdText = Files;
}

TEST(Checksum, IsTheStandardOne) {
    const string digits = "123456789", text = digits + digits;
    EXPECT_EQ(CRC32::checksum(0, digits.data(), 9), 0xCBF43926u);
    EXPECT_EQ(CRC32C::checksum(0, digits.data(), 9), 0xE3069283u);
    // A checksum can be continued: the result for the first 5 bytes goes in as the start for the
    // other 13 and must equal that of all 18 at once.
    EXPECT_EQ(CRC32::checksum(CRC32::checksum(0, text.data(), 5), text.data() + 5, 13), CRC32::checksum(0, text.data(), 18));
}

TEST_F(ExportedText, HoldsEveryCornerOnceAndPolygonsAsFans) {
    const auto obj = write("a.obj", quad);
    ASSERT_TRUE(convertObjToUSDA(obj, folder.path() / "a.usda", "t.jpg", "extent =", "__texture__ __texture__"));
    // The square becomes the fan 0,1,2 and 0,2,3 around its first corner, and its four corners are
    // written once and shared by index. Only the first "__texture__" is replaced; the second stays
    // as it stands.
    EXPECT_EQ(textOf("a.usda"), "extent =[(0.000000, 0.000000, 0.000000), (1.000000, 1.000000, 0.000000)]\n"
                                "int[] faceVertexCounts = [3, 3]\n"
                                "int[] faceVertexIndices = [0,1,2,0,2,3]\n"
                                "rel material:binding = </scan/Materials/defaultMaterial>\n"
                                "point3f[] points = [(0.000000, 0.000000, 0.000000),(1.000000, 0.000000, 0.000000),(1.000000, 1.000000, 0.000000),(0.000000, 1.000000, 0.000000)]\n"
                                "texCoord2f[] primvars:st = [(0.0000, 0.0000),(1.0000, 0.0000),(1.0000, 1.0000),(0.0000, 1.0000)] (\n"
                                "   interpolation = \"faceVarying\"\n)\n int[] primvars:st:indices = [0,1,2,0,2,3]\n"
                                "t.jpg __texture__");
    ASSERT_TRUE(convertObjToDAE_textured(obj, folder.path() / "a.dae", "t.jpg",
                                         "__texture_name__ __positions_count__ __vertex_count__ __coord_count__ __uv_count__ __face_count__"
                                         "<__positions__><__uvs__><__faces__>__face_count__"));
    // Counts come in pairs, 12 numbers for 4 positions and 8 for 4 texture coordinates. Each
    // corner of a face lists its position and then its texture coordinate. Here too a marker is
    // filled in only once.
    EXPECT_EQ(textOf("a.dae"), "t.jpg 12 4 8 4 2<0.000000 0.000000 0.000000 1.000000 0.000000 0.000000 1.000000 1.000000 0.000000 0.000000 1.000000 0.000000>"
                               "<0.0000 0.0000 1.0000 0.0000 1.0000 1.0000 0.0000 1.0000><0 0 1 1 2 2 0 0 2 2 3 3>__face_count__");
}

TEST_F(ExportedText, RefusesWhatItCannotShow) {
    // In turn: corners that do not exist, a second group, a face without texture coordinates among
    // others that have them, and a coordinate 9 where there are only four.
    for (const string& text : {string("f 1 2 3\n"), quad + "g other\nf 1/1 2/2 3/3\n", quad + "f 1 2 3\n", quad + "f 1/1 2/2 9/3\n"}) {
        EXPECT_FALSE(readTexturedModel(write("a.obj", text))) << text;
    }
    EXPECT_FALSE(readTexturedModel(folder.path() / "missing.obj"));
}

TEST_F(GLTF, KeepsShapesAndFlipsTexturesOver) {
    write("a.mtl", "newmtl paint\nmap_Kd t.JPG\nnewmtl unused\nmap_Kd other.jpg\n");
    write("t.JPG", "picture");
    // The two triangles of "two" share positions and texture coordinates and differ only in their
    // normals. They must come out as three vertices, not six.
    const auto obj = write("a.obj", "mtllib a.mtl\no one\nusemtl paint\n" + quad + "o two\nv -3 -3 -3\nvn 0 0 1\nvn 1 0 0\nf 1/1/1 2/2/1 5//2\nf 1/1/2 2/2/2 5//1\n");
    auto model = GLTFModel::initWithURL(obj);
    ASSERT_TRUE(model) << model.reason();
    ASSERT_TRUE(model->save(folder.path() / "a.GLTF"));
    const auto document = nlohmann::json::parse(textOf("a.GLTF"));
    EXPECT_EQ(document["nodes"].size(), 2u);
    EXPECT_EQ(document["meshes"][1]["name"], "two");
    EXPECT_EQ(document["images"][0]["mimeType"], "image/jpeg");
    EXPECT_EQ(document["buffers"][2]["name"], "diffuse_texture");
    EXPECT_EQ(document["accessors"][4]["min"], (std::vector<double>{-3, -3, -3}));
    EXPECT_EQ(document["accessors"][4]["count"], 3);  // normals tell no vertices apart
    // The material is looked up through the mesh, since the order of the list, with an unused one
    // in the source, is not promised.
    const auto& material = document["materials"][document["meshes"][0]["primitives"][0]["material"].get<size_t>()];
    EXPECT_EQ(material["pbrMetallicRoughness"]["metallicFactor"], 0);
    EXPECT_TRUE(material["extensions"]["KHR_materials_unlit"].is_object()) << material;
    // Saved as .glb, the texture's bytes lie inside the one file.
    ASSERT_TRUE(model->save(folder.path() / "a.glb"));
    EXPECT_EQ(textOf("a.glb").substr(0, 4), "glTF");
    EXPECT_NE(textOf("a.glb").find("picture"), string::npos);

    // A texture must exist and lie within the model's folder. The last name starts out downwards
    // but climbs above the folder all the same.
    for (const char* name : {"../t.JPG", "/etc/hostname", "missing.jpg", "sub/../../t.JPG"}) {
        write("a.mtl", string("newmtl paint\nmap_Kd ") + name + "\n");
        EXPECT_FALSE(GLTFModel::initWithURL(obj)) << name;
    }
}

TEST_F(Usdz, AlignsEveryEntryAndPutsTheLayerFirst) {
    std::vector<fs::path> files;
    // Names of 1 to 64 letters shift the start of the data by every remainder of 64, so each
    // amount of padding is needed once.
    for (size_t length = 1; length <= 64; ++length) files.push_back(write(string(length, 'a'), "data" + string(length, 'b')));
    files.push_back(write("layer.usdc", "first"));
    ASSERT_TRUE(PackUSDZ(files, folder.path() / "a.usdz"));
    const string package = textOf("a.usdz");
    // The layer was added last but must be the first entry, with its data at the first multiple of
    // 64 after the header.
    EXPECT_EQ(package.find("first"), 64u);
    // If an entry were not found, the position would be npos, whose remainder is 63, so the check
    // fails then as well.
    for (size_t at = package.find("datab"), count = 0; count < 64; at = package.find("datab", at + 1), ++count) ASSERT_EQ(at % 64, 0u);

    files.push_back(folder.path() / "missing");
    EXPECT_FALSE(PackUSDZ(files, folder.path() / "a.usdz"));
    // A failed run leaves the earlier package as it was, byte for byte.
    EXPECT_EQ(textOf("a.usdz"), package);
}

TEST_F(UsdText, NamesTheLineThatItCannotUse) {
    const string good = "#usda 1.0\n(\n upAxis = \"Y\"\n)\ndef Mesh \"a\"\n{\n int[] b = [1, 2]\n}\n";
    ASSERT_TRUE(usd::parseText(good));
    for (size_t length = 9; length + 2 < good.size(); ++length) {
        // Cut just before or after the line break in front of "def", the text is a complete layer
        // without any content.
        if (length >= good.find("def") - 1 && length <= good.find("def")) continue;  // a whole layer
        // Up to 11 characters there is hardly more than the first line, and either answer is
        // accepted. Every longer piece tried must be refused.
        EXPECT_FALSE(usd::parseText(good.substr(0, length)) && length > 11) << length;
    }
    for (const char* bad : {"def Mesh \"a\" { int[] b = [1, x] }", "def Mesh \"a\" { matrix4d b = 1 }", "over \"a\" {}", "def Mesh \"a\" ( x = 1 ) {}"}) {
        auto layer = usd::parseText("#usda 1.0\n" + string(bad));
        ASSERT_FALSE(layer) << bad;
        EXPECT_NE(layer.reason().find("(line 2)"), string::npos) << layer.reason();
    }
    // The text is well formed, but its relation points to something that does not exist. The
    // conversion must fail without leaving a file.
    EXPECT_FALSE(convertUSDA(write("a.usda", "#usda 1.0\ndef Mesh \"a\" { rel b = </nowhere> }"), folder.path() / "a.usdc"));
    EXPECT_FALSE(fs::exists(folder.path() / "a.usdc"));
}
