/*
 * Checks reading and writing of OBJ text, mostly on short strings joined from five shared corners
 * and the lines under test. Parsing works on strings, while writing goes through a temporary
 * folder so that the result can be read back and compared. A refusal has to name the line at
 * fault, so several expectations depend on how many lines come before it. Long random meshes and
 * overlong lines reach the borders between the pieces that the reader works on. The last test
 * holds the number writers against snprintf.
 */
#include "core/geometry/ObjText.h"

#include "core/base/Log.h"
#include "core/base/NumberText.h"
#include "core/base/OutputFile.h"

#include <cstring>
#include <gtest/gtest.h>
#include <random>

using std::vector;

namespace {
// Five vertices on five lines, with a line end after the last, so a test can append lines
// directly. Adding a vertex here shifts the line numbers and the relative indices expected below.
const std::string corners = "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nv 0.5 2 0\n";

// Gives {99} for a refused text, which no expectation here contains, so a refusal shows as a plain
// mismatch instead of reading an empty result.
vector<uint32_t> faces(const std::string& text, ObjKeep keep = {.texcoords = true}) {
    auto content = parseObj(text, keep);
    return content ? content->mesh.indices : vector<uint32_t>{99};
}
}

TEST(ObjText, ReadsEveryFormOfAFace) {
    EXPECT_EQ(faces(corners + "f 1/1/1 2/2/2 3/3/3"), (vector<uint32_t>{0, 1, 2}));
    EXPECT_EQ(faces(corners + "f 1//4 2//5 3//6  # a comment\n"), (vector<uint32_t>{0, 1, 2}));
    // A texture number of 0 counts as none, although a vertex number of 0 is refused in the next
    // test.
    EXPECT_EQ(faces(corners + "f 1/0 2/0 3/0\r\n"), (vector<uint32_t>{0, 1, 2}));
    // Negative numbers count back from the vertices read so far. With five vertices -3 is index 2;
    // after the sixth, -1 is index 5.
    EXPECT_EQ(faces(corners + "  f -3 -2 -1\nv 9 9 9\nf -1 1 6"), (vector<uint32_t>{2, 3, 4, 5, 0, 5}));
    // A face with four corners becomes a fan around its first: 0 1 2 and 0 2 3.
    EXPECT_EQ(faces(corners + "f 1 2 3 4\nf 3 4 5\n"), (vector<uint32_t>{0, 1, 2, 0, 2, 3, 2, 3, 4}));
    // Positive numbers may name vertices that come later in the text, so they can't be checked
    // against the count at the face's own line.
    EXPECT_EQ(faces("f 1 2 3\n" + corners), (vector<uint32_t>{0, 1, 2}));
}

TEST(ObjText, RefusesWhatMakesNoSense) {
    // With five vertices and one texture place, 6, -6 and texture number 2 are just out of range.
    // 4294967297 is 2^32 + 1 and would pass as vertex 1 if it were cut to 32 bits.
    for (const char* face : {"v 1 nan 2", "v inf 0 0", "v 0 0 99999999999999999999999999999999999999999", "vt 0 -nan", "f 1/2 2/1 3/1", "f 1/-2 2 3", "f 1 2 6", "f 0 1 2", "f -6 1 2", "f 1 2", "f ", "f 1.5 2 3", "f 1 2 x",
                             "f 99999999999999999999999 1 2", "f 4294967297 2 3"}) {
        auto content = parseObj(corners + "vt 0 0\n" + face, {.texcoords = true});
        ASSERT_FALSE(content) << face;
        // Five corner lines and one vt line come first, so the refused line is the seventh.
        EXPECT_NE(content.reason().find("(line 7)"), std::string::npos) << content.reason();
    }
    EXPECT_EQ(faces(corners + "f 1/2 2/3 3/4", {}), (vector<uint32_t>{0, 1, 2}));  // texture numbers not kept
}

TEST(ObjText, ReadsNumbers) {
    auto content = parseObj("v 1.5e2 -2.5E-1 +3 0.1 0.2 0.3\nv 1e20 1\n\tv 2.5e -.5 1.\n"
                            "v 123456789012345678901234567890 0.1234567890123456789012345 1e-999\nvp 1\n#v 1 2 3",
                            {.texcoords = true});
    ASSERT_TRUE(content);
    EXPECT_EQ(content->mesh.positions,
              (vector<float>{150, -0.25, 3, 0, 1, 0, 2.5, -0.5, 1, 1.2345679e29f, 0.123456789f, 0}));
    // A third texture value is dropped, since a texture place is kept as two numbers.
    EXPECT_EQ(parseObj("v 1\nvt 0.25 0.75 0", {.texcoords = true})->mesh.texcoords, (vector<float>{0.25, 0.75}));
}

TEST(ObjText, KeepsMaterials) {
    // The library's name loses the spaces around it but keeps the one inside. The first "usemtl
    // wood" has no face before red replaces it.
    auto content = parseObj("mtllib  a b.mtl \r\n" + corners + "f 1 2 3\nusemtl wood\nusemtl red\nf 1 2 3 4\nusemtl wood\nf 1 2 3\n",
                            {.materials = true});
    ASSERT_TRUE(content);
    EXPECT_EQ(content->materialLibrary, "a b.mtl");
    EXPECT_EQ(content->materials, (vector<ObjMaterial>{{"wood", ""}, {"red", ""}}));
    // One entry for each triangle, not for each face: -1 before any material is named, red twice
    // for the two halves of the quad, then wood under its first number again.
    EXPECT_EQ(content->faceMaterials, (vector<int32_t>{-1, 1, 1, 0}));
    TemporaryFolder folder;
    ASSERT_TRUE(writeObj(folder.path() / "m.obj", *content, {}));
    // The quad comes back as two triangles, and a usemtl line is written only where the material
    // of the faces changes, so the unused first "usemtl wood" is gone.
    EXPECT_EQ(readFile(folder.path() / "m.obj").value(),
              "mtllib a b.mtl\nv 0.000000 0.000000 0.000000\nv 1.000000 0.000000 0.000000\nv 1.000000 1.000000 0.000000\n"
              "v 0.000000 1.000000 0.000000\nv 0.500000 2.000000 0.000000\nf 1 2 3\nusemtl red\nf 1 2 3\nf 1 3 4\nusemtl wood\nf 1 2 3\n");
}

TEST(ObjText, SplitsVerticesAtSeams) {
    // Two faces share an edge; at one of its ends they have different places in the texture.
    auto content = parseObj("vt 9 9\nvt 0 0\nvt 1 0\nvt 1 1\n" + corners + "f 1/2 2/3 3/4\nf 1/-3 3/1 4/4\n", {.texcoords = true});
    ASSERT_TRUE(content) << content.reason();
    // Vertex 3 has texture place 4 in the first face and 1 in the second, so the second face gets
    // a copy with index 5. Vertex 1 is shared, because -3 counts back from four places to number
    // 2, the one it already has.
    EXPECT_EQ(content->mesh.indices, (vector<uint32_t>{0, 1, 2, 0, 5, 3}));
    EXPECT_EQ(vector<float>(content->mesh.positions.end() - 3, content->mesh.positions.end()), (vector<float>{1, 1, 0}));
    // Two values for each vertex, the copy's 9 9 last. Vertex 5, which no face uses, is filled
    // with zeros.
    EXPECT_EQ(content->mesh.texcoords, (vector<float>{0, 0, 1, 0, 1, 1, 1, 1, 0, 0, 9, 9}));
    EXPECT_TRUE(content->texturedEverywhere);

    content = parseObj("vt 1 1\n" + corners + "f 1/1 2/1 3/1\nf 1 3/1 4\n", {.texcoords = true});
    ASSERT_TRUE(content);
    // A corner without a texture place also differs from one that has it, so vertex 1 is split
    // here too, while vertex 3 is shared.
    EXPECT_EQ(content->mesh.indices, (vector<uint32_t>{0, 1, 2, 5, 2, 3}));
    EXPECT_FALSE(content->texturedEverywhere);
    // Texture places that no face refers to are not kept.
    EXPECT_TRUE(parseObj("vt 1 1\n" + corners + "f 1 2 3\n", {.texcoords = true})->mesh.texcoords.empty());
}

TEST(ObjText, KeepsShapesWithFaces) {
    auto content = parseObj(corners + "g\no empty\ng wall of\tstone \nf 1 2 3\ns 1\nf 1 2 5\no last\nf 5 4 3\no none", {.shapes = true});
    ASSERT_TRUE(content);
    // Each shape stores its name and its first triangle. Names followed by no face, such as
    // "empty" and "none", leave no shape, and "s 1" starts none, so "last" begins at triangle 2.
    EXPECT_EQ(content->shapes, (vector<ObjShape>{{"wall of\tstone", 0}, {"last", 2}}));
    // A shape's own mesh holds just the vertices it uses, numbered in the order its faces meet
    // them: 5, 4, 3 become 0, 1, 2.
    EXPECT_EQ(meshesOfShapes(*content)[1], (SimpleObjMesh{{0.5, 2, 0, 0, 1, 0, 1, 1, 0}, {}, {0, 1, 2}}));
}

TEST(ObjText, FindsPicturesInTheFolderOnly) {
    TemporaryFolder folder;
    const auto inside = folder.path() / "model", obj = inside / "a.obj";
    std::filesystem::create_directories(inside / "sub");
    // It is a valid material library outside the model's folder, so reading it through one of the
    // names below would show up as a material called "stolen".
    ASSERT_TRUE(writeFile(folder.path() / "secret", "newmtl stolen\n"));
    ASSERT_TRUE(writeFile(inside / "sub" / "a b.jpg", "picture"));
    std::filesystem::create_symlink("../secret", inside / "link");
    // The picture's name starts after the options and their values and may hold spaces itself.
    ASSERT_TRUE(writeFile(inside / "my paint.mtl", "newmtl spare\r\nmap_Kd -s 1 1 1 -clamp on  sub/a b.jpg \r\nnewmtl red\nKd 1 0 0\n"));
    ASSERT_TRUE(writeFile(obj, "mtllib my paint.mtl\n" + corners + "usemtl red\nf 1 2 3\n"));
    // Materials that the model uses come first, so that face numbers stay right; those found only
    // in the library follow.
    EXPECT_EQ(readObj(obj, {.materials = true})->materials, (vector<ObjMaterial>{{"red", ""}, {"spare", "sub/a b.jpg"}}));
    EXPECT_EQ(readFile(fileBeside(obj, "sub/a b.jpg").value()).value(), "picture");
    // A link inside the folder that leads out of it is refused like a path that does, and so are
    // folders and missing files.
    for (const std::string name : {"../secret", "link", "sub/../../secret", "", ".", "sub", "missing", "/etc/hostname"}) {
        EXPECT_FALSE(fileBeside(obj, name)) << name;
        ASSERT_TRUE(writeFile(obj, "mtllib " + name + "\n" + corners + "f 1 2 3\n"));
        EXPECT_TRUE(readObj(obj, {.materials = true})->materials.empty()) << name;
    }
}

TEST(ObjText, GoesRoundInManySlices) {
    std::mt19937 random(7);
    SimpleObjMesh mesh;
    // Thousandths from -10 to 9.999, few enough digits to come back from the text as the very same
    // floats.
    for (int i = 0; i < 300'000; ++i) mesh.positions.push_back(float(int(random() % 20'000) - 10'000) / 1000);
    for (int i = 0; i < 600'000; ++i) mesh.indices.push_back(random() % 100'000);
    TemporaryFolder folder;
    std::string path = folder.path() / "mesh.obj";
    ASSERT_TRUE(writeObj(path, mesh, {"# head\n"}));
    EXPECT_TRUE(readObj(path)->mesh == mesh);
    // The vertex count sits in the low 32 bits and the face count in the high ones.
    EXPECT_EQ(ReadObjInfo(path.c_str()), 100'000 + (uint64_t(200'000) << 32));
    std::string text = *readFile(path);
    // One head line, 100,000 vertices and 200,000 faces make 300,001 lines, so the count of lines
    // has to carry on across slices.
    EXPECT_EQ(parseObj(text + "f 1 2\n").reason(), "A face needs three corners (line 300002)");
}

TEST(ObjText, KeepsTheShapeOfAnyModelAnywhere) {
    std::mt19937 random(5);
    TemporaryFolder folder;
    const auto path = folder.path() / "mesh.obj";
    for (const double size : {0.02, 1., 10., 4000.}) {
        for (const double place : {0., 5'412'345.}) {
            SCOPED_TRACE(std::to_string(size) + " at " + std::to_string(place));
            ObjText content;
            // A nonzero place only switches this origin on; its own value appears just in the
            // trace.
            content.origin = {place ? 448'000. : 0., place ? 5'412'000. : 0., 0};
            for (int i = 0; i < 3000; ++i) content.mesh.positions.push_back(float(size * double(random()) / double(random.max())));
            // Vertex 0 lies at zero and vertex 1 at the full size on all three axes, so the one
            // face spans the whole model. Vertices without a face have no say in the decimals, as
            // the next test shows.
            for (uint32_t i = 0; i < 3; ++i) content.mesh.positions[i] = 0, content.mesh.positions[i + 3] = float(size), content.mesh.indices.push_back(i);
            ASSERT_TRUE(writeObj(path, content, {}));
            const std::string once = *readFile(path);
            auto read = readObj(path, {.origin = true});
            ASSERT_TRUE(read) << read.reason();
            double farthest = 0;
            for (size_t i = 0; i < content.mesh.positions.size(); ++i)
                farthest = std::max(farthest, std::abs(read->origin[i % 3] + read->mesh.positions[i] - content.origin[i % 3] - content.mesh.positions[i]));
            EXPECT_LT(farthest, 6e-6 * size);
            ASSERT_TRUE(writeObj(path, *read, {}));
            // Rounding may happen only once: writing what was read has to give the same bytes.
            EXPECT_EQ(*readFile(path), once);
        }
    }
}

TEST(ObjText, VerticesWithoutFacesChooseNeitherOriginNorDecimals) {
    std::string strays;
    for (int i = 0; i < 50'000; ++i) strays += "v 0 0 0\n";   // more than one thread reads at a time
    // Hides the shared corners with three vertices far from zero. A float near 5.4 million moves
    // in steps of 0.5, so the thousandths survive only if the origin lies near these vertices and
    // not near the strays at zero.
    const std::string corners = "v 448123.001 5412345.002 3\n v 448124.003 5412345.004 3\nv 448123.005 5412346.006 3\n";
    TemporaryFolder folder;
    const auto path = folder.path() / "mesh.obj";
    for (const std::string& text : {"v 0 0 0\n" + corners + "f 2 3 4\n", "f 2 3 4\nv 0 0 0\n" + corners, corners + "v 0 0 0\nf 1 2 3",
                                    strays + corners + "f -3 -2 -1\n" + strays}) {
        SCOPED_TRACE(text.substr(0, 40));
        ASSERT_TRUE(writeObj(path, parseObj(text, {.origin = true}).value(), {}));
        const ObjText read = readObj(path, {.origin = true}).value();
        // The last corner of the face, looked up through its index because the strays shift the
        // numbering.
        const float* last = &read.mesh.positions[3 * read.mesh.indices[2]];
        EXPECT_NEAR(read.origin[0] + last[0], 448123.005, 1e-4);
        EXPECT_NEAR(read.origin[1] + last[1], 5412346.006, 1e-4);
    }
    // Choosing an origin by the vertices that faces use must not skip the checks of the faces.
    // Only three vertices exist here, so 9 and -9 name none.
    for (const char* face : {"f 9 1 2", "f -9 1 2", "f 0 1 2", "f x", "f "}) EXPECT_FALSE(parseObj(corners + face, {.origin = true})) << face;
}

TEST(ObjText, LinesMayHaveAnyLength) {
    // Has to match the reader's own piece, or the lengths below miss its borders.
    constexpr size_t piece = 1 << 18;  // that the reader works on at a time
    for (size_t length : {piece - 1, piece, piece + 1, 3 * piece + 7}) {
        // The comment line takes exactly "length" bytes with its line end, so it ends just before,
        // on or just after a border. The spaces then stretch a face across one, between its second
        // and third corner.
        std::string text = "#" + std::string(length - 2, 'x') + "\n" + corners + "f 1 2" + std::string(length, ' ') + "3\n";
        EXPECT_EQ(faces(text + "f 3 4 5"), (vector<uint32_t>{0, 1, 2, 2, 3, 4}));
        EXPECT_EQ(parseObj(text + "f 0 1 2").reason(), "Bad index: no vertex has the number 0 (line 8)");
    }
}

TEST(ObjText, SurvivesEveryTruncation) {
    std::string text = "mtllib a\nusemtl b\n" + corners + "vt 1 2\nvn 1 2 3\nf 1//4 -2/-2/5 3//6 4\n";
    // A cut may fall inside a word, a number or a face. Refusing is fine, but whatever is accepted
    // must not name a vertex that doesn't exist.
    for (size_t size = 0; size <= text.size(); ++size) {
        auto content = parseObj(text.substr(0, size), {.texcoords = true, .materials = true});
        if (!content) continue;
        for (uint32_t index : content->mesh.indices) EXPECT_LT(index, content->mesh.numVertices());
    }
}

TEST(ObjText, LoadLeavesNothingBehindOnFailure) {
    std::string logged;
    LogSink before = setLogSink([&](std::string_view line) { logged += line; });
    TemporaryFolder folder;
    std::string path = folder.path() / "bad.obj";
    ASSERT_TRUE(writeFile(path, corners + "f 1 2 9"));
    // Filled beforehand, so that the test notices if a failed load leaves old content in place.
    SimpleObjMesh mesh{{1, 2, 3}, {}, {0, 0, 0}};
    EXPECT_FALSE(simple_obj_load(path.c_str(), mesh));
    EXPECT_EQ(mesh, SimpleObjMesh());
    EXPECT_NE(logged.find("Bad index"), std::string::npos);
    EXPECT_FALSE(simple_obj_load((folder.path() / "missing").c_str(), mesh));
    EXPECT_EQ(ReadObjInfo((folder.path() / "missing").c_str()), 0u);
    // An empty file is an empty model and no failure.
    ASSERT_TRUE(writeFile(path, ""));
    EXPECT_TRUE(simple_obj_load(path.c_str(), mesh));
    // The sink refers to the local string, so the earlier one has to be put back before the test
    // ends.
    setLogSink(before);
}

TEST(NumberText, WritesAsPrintfDoes) {
    std::mt19937 random(3);
    // Chosen for halves that lie exactly between two results, such as 2.5 without decimals, for
    // carries that add a digit, such as 999999.5, and for the change to an exponent just below
    // 0.0001.
    vector<double> values{0, -0.0, 0.0005, 0.5, 1.5, 2.5, 0.0625, 9.999996, 99999.95, 999999.5, 1e6, 0.0001, 9.9999e-5,
                          0.01f, 0.1f, -0.0001f, 1e-30, 1e9, 0.0005f, 1.0005, 1234567.0f, 8388608.5};
    for (int i = 0; i < 20'000; ++i) {
        // Random bits reach floats of all magnitudes, with infinities and NaN left out. The second
        // value stays within about 2147 on either side of zero, like ordinary coordinates.
        uint32_t bits = random();
        float value;
        std::memcpy(&value, &bits, 4);
        if (std::isfinite(value)) values.push_back(value);
        values.push_back(float(int32_t(bits) / 1e6));
    }
    for (double value : values) {
        // Room for the longest double, with 309 digits before the point and nine decimals.
        char expected[400];
        for (int decimals : {0, 2, 3, 6, 9}) {
            std::string text;
            appendFixed(text, value, decimals);
            std::snprintf(expected, sizeof expected, "%.*f", decimals, value);
            ASSERT_EQ(text, expected);
        }
        for (int digits : {6, 8}) {
            std::string text;
            appendGeneral(text, value, digits);
            std::snprintf(expected, sizeof expected, "%.*g", digits, value);
            ASSERT_EQ(text, expected);
        }
    }
}
