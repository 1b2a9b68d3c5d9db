/*
 * Exports small scans in the formats of exportFormats() and lets separate check programs say what
 * the files hold. BoxScan writes a scan folder for a box whose shape and colours can be computed,
 * exportTo writes files from it, and check turns a program's answer into named facts that are
 * compared with the box. Further tests fill the disk, damage the model, cancel the job or let two
 * scans share a folder, and look at what is left in the output folder. MakesFaces stands in for
 * refining and texturing, so that the faces in a file tell which model was exported.
 */
#include "app/export/ExportTo.h"

#include "app/refine/ScanProcess.h"
#include "app/storage/EditedModel.h"

#include "core/base/Json.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "core/geometry/ObjText.h"

#include "tests/support/HostileMeshes.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <map>
#include <sstream>
#include <sys/resource.h>

namespace fs = std::filesystem;

/// How a failed test names its format.
void PrintTo(const ExportFormat& format, std::ostream* out) { *out << format.title; }

namespace {
// The box reaches from -0.5 to 0.5 in x, 0 to 2 in y and 1 to 1.5 in z. Its three lengths differ
// and it is off the origin, so that swapped or mirrored axes change the bounds.
constexpr double low[] = {-0.5, 0, 1}, size[] = {1, 2, 0.5};
// Half of a side's number is its axis and the remainder picks the low or the high end: side 3 is
// the one at y = 2.
constexpr std::array<std::array<uint8_t, 3>, 6> sideColors{{{200, 30, 30}, {30, 200, 30}, {30, 30, 200}, {200, 200, 30}, {30, 200, 200}, {200, 30, 200}}};

/// The colour at `s`, `t` of a side, from 0 to 1 across: redder to the right, greener to the top.
std::array<double, 3> colourAt(size_t side, double s, double t) {
    // At the right end of side 0's bottom edge this gives 200 + 20, 30 - 20 and 30. The clamp
    // matters for the texture's border, where s and t leave 0 to 1 and 30 - 39 would fall below
    // zero.
    const auto& colour = sideColors[side];
    return {std::clamp(colour[0] + 40 * (s - 0.5), 0.0, 255.0), std::clamp(colour[1] + 40 * (t - 0.5), 0.0, 255.0), double(colour[2])};
}

/// Compares x, y, z and colour, one point after the other, with the box's.
void expectColours(const std::vector<double>& points, double tolerance) {
    ASSERT_FALSE(points.empty());
    ASSERT_EQ(points.size() % 6, 0u);
    // The assertions end only this function, so the caller goes on after a failure here.
    for (size_t i = 0; i < points.size(); i += 6) {
        const double* p = &points[i];
        std::vector<size_t> sides;
        // A point belongs to a side if it is within 0.03 of that side's plane. None at all means
        // that the point is off the box's surface.
        for (size_t side = 0; side < 6; ++side)
            if (std::abs(p[side / 2] - low[side / 2] - (side % 2 ? size[side / 2] : 0)) < 0.03) sides.push_back(side);
        ASSERT_FALSE(sides.empty());
        if (sides.size() > 1) continue;   // points at an edge have the colours of both sides
        const size_t side = sides[0];
        // The other two axes in cyclic order, as the constructor of BoxScan has them: side 2 lies
        // across y, so u is z and v is x. Both places have to agree, or the colours are compared
        // at the wrong spot.
        const size_t u = (side / 2 + 1) % 3, v = (side / 2 + 2) % 3;
        const auto expected = colourAt(side, (p[u] - low[u]) / size[u], (p[v] - low[v]) / size[v]);
        for (size_t c = 0; c < 3; ++c) ASSERT_NEAR(p[3 + c], expected[c], tolerance) << "side " << side << " at " << p[0] << ' ' << p[1] << ' ' << p[2];
    }
}

/// A scan whose model is a box with a colour on each of its sides, in view of cameras with GPS fixes.
class BoxScan {
public:
    // Has to stay before folder, whose initialiser reads its path.
    TemporaryFolder documents;
    const fs::path folder = documents.path() / "box";

    BoxScan() {
        fs::create_directory(folder);
        std::ostringstream vertices, faces;
        std::string texcoords;   // in the other order than the vertices, as other programs may write them
        constexpr int cell = 64;
        // One cell per side, next to each other: 384 by 64 pixels.
        Pixels8 texture(6 * cell, cell, 3);
        for (int side = 0, vertex = 1; side < 6; ++side, vertex += 4) {
            const int axis = side / 2, u = (axis + 1) % 3, v = (axis + 2) % 3;
            // The corners go round the side from low u and low v: right, up, then back left. No
            // corner is shared between sides, which makes 24 vertices.
            for (int corner = 0; corner < 4; ++corner) {
                double at[3] = {};
                const int right = corner == 1 || corner == 2, up = corner >= 2;
                at[axis] = low[axis] + (side % 2 ? size[axis] : 0);
                at[u] = low[u] + right * size[u], at[v] = low[v] + up * size[v];
                vertices << "v " << at[0] << ' ' << at[1] << ' ' << at[2] << '\n';
                // Each line goes in front of the earlier ones, so vertex 1 has the last of the 24
                // texture coordinates. A reader that uses the vertex number for both gets wrong
                // colours.
                texcoords = "vt " + std::to_string((side + (right ? 0.75 : 0.25)) / 6) + (up ? " 0.75\n" : " 0.25\n") + texcoords;
            }
            // Two triangles that run anticlockwise seen from the high end of the axis. Sides at
            // the low end take them backwards, so that every face looks outwards.
            const int order[] = {0, 1, 2, 0, 2, 3};
            for (int i = 0; i < 6; ++i) {
                // With the texture coordinates reversed, vertex n goes with number 25 - n: the
                // first is written as 1/24.
                const int number = vertex + order[side % 2 ? i : 5 - i];
                faces << (i % 3 ? " " : "f ") << number << '/' << 25 - number << (i % 3 == 2 ? "\n" : "");
            }
            for (int y = 0; y < cell; ++y)
                for (int x = 0; x < cell; ++x) {   // the side fills the middle half
                    // Takes the pixel's centre to s and t: column 16 gives s = 0.016 and column 47
                    // gives 0.984. Rows count from the top, so t falls as y grows. Beyond the side
                    // the gradient goes on, which keeps a neighbour's colour away from the edges
                    // when pixels are blended.
                    const auto colour = colourAt(size_t(side), 2 * (x + 0.5) / cell - 0.5, 1.5 - 2 * (y + 0.5) / cell);
                    std::copy_n(colour.data(), 3, &texture.at(cell * side + x, y));
                }
        }
        const std::string obj = "mtllib textured_output.mtl\n" + vertices.str() + texcoords + "usemtl paint\n" + faces.str();
        EXPECT_TRUE(writeFile(folder / "textured_output.obj", obj));
        EXPECT_TRUE(writeFile(folder / "textured_output.mtl", "newmtl paint\nmap_Kd textured_output.jpg\n"));
        // The untextured mesh has the same vertices but only one face, so a face count of 1 or 12
        // tells which of the two models an export used.
        EXPECT_TRUE(writeFile(folder / "export.obj", obj.substr(obj.find("v "), obj.find("vt ") - obj.find("v ")) + "f 1 2 3\n"));
        EXPECT_TRUE(writeJpeg(folder / "textured_output.jpg", texture, 100));

        // Five steps forward along -z, towards the east of a place on the equator.
        for (int i = 0; i < 5; ++i) {
            CameraFrame frame;
            frame.cameraPoseARFrame(2, 3) = -10.0f * float(i);
            // Ten units along -z go with ten metres of longitude, at 111319.49 metres a degree on
            // the equator. Frame 4 is at z = -40 and 40 metres east, which fixes the directions
            // that the georeferenced cloud is checked against.
            frame.hasGPS = true, frame.latitude = 0, frame.longitude = 10 + i * 10 / 111319.49, frame.altitude = 0, frame.horizontalAccuracy = 3;
            EXPECT_TRUE(frame.writeJSON(folder, i));
            EXPECT_TRUE(writeJpeg(folder / frameFileName("frame", i, "jpg"), Pixels8(8, 6, 3)));
        }
        ScanInfo info;
        info.title = "My Box";
        info.gpsLatitude = 0, info.gpsLongitude = 10, info.gpsAltitude = 0;
        EXPECT_TRUE(writeJson(folder / "info.json", toJson(info)));
    }

    // Tests call this again after changing the folder, so that the next step starts from what is
    // on disk.
    std::shared_ptr<Scan> open() const { return Scan::init(folder); }
};

/// What another program says about a file.
std::map<std::string, std::string> check(const std::string& checker, const fs::path& file) {
    // The quotes keep spaces and characters like & in a file name from the shell. Errors go into
    // the same text as the facts, so that a failure shows them.
    const std::string command = "PATH=" CHECKS "/node_modules/.bin:$PATH " CHECKS "/check_" + checker + " '" + file.string() + "' 2>&1";
    FILE* output = popen(command.c_str(), "r");
    std::string text;
    char part[4096];
    while (size_t count = fread(part, 1, sizeof part, output)) text.append(part, count);
    // This does not end the test: the facts found so far are still returned, and a missing one
    // reads as an empty string.
    EXPECT_EQ(pclose(output), 0) << command << '\n' << text;
    std::map<std::string, std::string> facts;
    std::istringstream lines(text);
    // Splits at the first colon followed by a space, so a value may have further colons. Lines
    // without one are skipped, and a name that comes twice keeps its last value.
    for (std::string line; std::getline(lines, line);)
        if (size_t colon = line.find(": "); colon != std::string::npos) facts[line.substr(0, colon)] = line.substr(colon + 2);
    return facts;
}

// Skips words that do not begin with a number, and ignores what follows one: "0.5," counts as 0.5.
std::vector<double> numbers(const std::string& text) {
    std::istringstream words(text);
    std::vector<double> found;
    for (std::string word; words >> word;)
        if (double value; std::sscanf(word.c_str(), "%lf", &value) == 1) found.push_back(value);
    return found;
}

// Formats that one program can read share a checker; the others have one named like their
// extension.
std::string checkerOf(const std::string& extension) {
    if (extension == "usdc") return "usdz";
    if (extension == "gltf") return "glb";
    for (const char* cloud : {"ply", "pcd", "pts", "xyz"}) if (extension == cloud) return "cloud";
    return extension;
}

class Format : public testing::TestWithParam<ExportFormat> {};

// Follows the box through each format. Folders are only looked into, meshes are compared by faces
// and texture, clouds by mean colour and number of points, and both by their bounds.
TEST_P(Format, IsReadByOthersAsItWentIn) {
    const BoxScan box;
    const TemporaryFolder out;
    const ExportFormat& format = GetParam();
    auto files = exportTo(*box.open(), format, {.appendDateToName = false}, out.path());
    ASSERT_TRUE(files) << files.reason();
    if (format.type == ExportType::FOLDER) {
        // The last of the five frames, in a folder that keeps the scan folder's name.
        EXPECT_TRUE(fs::exists(out.path() / "box" / "frame_00004.json"));
        return;
    }
    EXPECT_EQ(files->at(0).extension(), std::string(".") + format.extension);

    auto facts = check(checkerOf(format.extension), files->at(0));
    // A file without faces, or with a count of 0, is taken for a cloud.
    if (facts.contains("faces") && std::stoi(facts["faces"])) {
        EXPECT_EQ(facts["faces"], "12");
        // STL is the one mesh format here that is expected to come without a texture.
        EXPECT_EQ(format.type != ExportType::STL, facts.contains("textures") && facts["textures"] != "none");
        if (format.type != ExportType::STL) {
            const auto colours = numbers(facts["colours"]);
            // Twelve points, each with x, y, z, red, green and blue.
            EXPECT_EQ(colours.size(), 12u * 6);
            expectColours(colours, 6);
        }
    } else if (facts["mean colour (0-255)"] != "none") {
        // The gradient is even about the middle of a side, so a side's mean is its plain colour.
        // Sides count by their area: the whole is 2 * (2 + 1 + 0.5) = 7, of which side 0 has 2 *
        // 0.5 = 1, a seventh.
        std::array<double, 3> expected{};
        const double area = 2 * (size[0] * size[1] + size[1] * size[2] + size[2] * size[0]);
        for (size_t side = 0; side < 6; ++side)
            for (size_t c = 0; c < 3; ++c) expected[c] += sideColors[side][c] * size[(side / 2 + 1) % 3] * size[(side / 2 + 2) % 3] / area;
        const auto mean = numbers(facts["mean colour (0-255)"]);
        for (size_t c = 0; c < 3; ++c) EXPECT_NEAR(mean.at(c), expected[c], 2);
        // All clouds are made alike; this one is easy to read. A point is a mean of its surroundings.
        if (format.type == ExportType::POINTCLOUD_XYZRGB_SPACES) expectColours(numbers(readFile(files->at(0)).value()), 30);
        // One point for each 1e-4 of area makes 70000; from 45500 to 94500 will do.
        EXPECT_NEAR(std::stoi(facts["vertices"]), area / 1e-4, 0.35 * area / 1e-4);
    }
    // The three lowest coordinates come first, then the three highest.
    const auto bounds = numbers(facts["bounds"]);
    ASSERT_EQ(bounds.size(), 6u) << facts["bounds"];
    if (format.type == ExportType::POINTCLOUD_LAS_GEO) {  // east is -z, north is -x
        // Longitude falls as z grows and latitude falls as x grows, so the lowest of each comes
        // from the box's high end: z = 1.5 gives the least longitude and x = 0.5 the least
        // latitude. Height is y and keeps its order.
        for (int end = 0; end < 2; ++end) {
            EXPECT_NEAR(bounds[size_t(3 * end)], 10 - (low[2] + !end * size[2]) / 111319.49, 2e-6);
            EXPECT_NEAR(bounds[size_t(3 * end + 1)], -(low[0] + !end * size[0]) / 110574.3, 2e-6);
            EXPECT_NEAR(bounds[size_t(3 * end + 2)], low[1] + end * size[1], 0.02);
        }
        return;
    }
    const double unit = format.type == ExportType::FBX ? 100 : 1;  // FBX is in centimetres
    for (size_t axis = 0; axis < 3; ++axis) {
        EXPECT_NEAR(bounds[axis], unit * low[axis], 0.011);
        EXPECT_NEAR(bounds[axis + 3], unit * (low[axis] + size[axis]), 0.011);
    }
}

TEST_P(Format, FailsWithoutATraceOnAFullDiskAndOnADamagedModel) {
    const BoxScan box;
    const TemporaryFolder out;
    const ExportFormat& format = GetParam();
    const fs::path earlier = out.path() / (std::string("My_Box.") + format.extension);
    // Has the name that the export would take, to show that a failed run neither replaces nor
    // removes it.
    ASSERT_TRUE(writeFile(earlier, "earlier"));
    auto run = [&] { return exportTo(*box.open(), format, {.appendDateToName = false}, out.path()); };
    auto expectNoTrace = [&] {
        EXPECT_EQ(readFile(earlier).value(), "earlier");
        // The earlier file has to be the only entry, so half-written files and folders count as a
        // trace.
        EXPECT_EQ(std::distance(fs::directory_iterator(out.path()), {}), 1);
    };

    // The limit on the size of files acts like a disk that fills up.
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    // Going over the limit raises this signal, which would end the whole test program. Ignored, it
    // leaves the write to fail with an error, as on a full disk.
    std::signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit goes down to 100 bytes. The hard limit stays, because a process without
    // privileges could not raise it again.
    const rlimit small{100, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    auto full = run();
    // Restored before anything is asserted: a failed assertion returns at once and would leave the
    // limit in force for the tests that follow.
    setrlimit(RLIMIT_FSIZE, &before);
    ASSERT_FALSE(full);
    // The message has to name the place that the user chose. The name with .writing- is used only
    // while the export runs, so it may not appear; the search for it starts behind the output
    // folder's own path.
    EXPECT_NE(full.reason().find("\"" + out.path().string()), std::string::npos) << full.reason();
    EXPECT_EQ(full.reason().find(".writing-", full.reason().find(out.path()) + out.path().string().size()), std::string::npos) << full.reason();
    EXPECT_NE(full.reason().find("File too large"), std::string::npos) << full.reason();
    expectNoTrace();

    if (format.type == ExportType::FOLDER || format.type == ExportType::OBJ) return;  // copied as they are
    // The face asks for vertices 2 and 3 where there is only one.
    ASSERT_TRUE(writeFile(box.folder / "textured_output.obj", "v 0 0 0\nvt 0 0\nf 1/1 2/2 3/3\n"));
    auto damaged = run();
    ASSERT_FALSE(damaged);
    EXPECT_FALSE(damaged.reason().empty());
    expectNoTrace();
}

TEST_P(Format, MakesNothingOfAHostileMeshButAWholeFile) {
    const BoxScan box;
    // Leaves export.obj as the only model, which the loop then overwrites with each hostile mesh.
    fs::remove(box.folder / "textured_output.obj");
    const ExportFormat& format = GetParam();
    if (format.type == ExportType::FOLDER) return;   // copied as it is
    for (const HostileMesh& hostile : hostileMeshes()) {
        SCOPED_TRACE(hostile.name);
        const TemporaryFolder out;
        ASSERT_TRUE(writeFile(box.folder / "export.obj", hostile.text));
        auto files = exportTo(*box.open(), format, {.appendDateToName = false, .density = Density::Low}, out.path());
        // Either one whole file or an empty folder, with nothing in between.
        EXPECT_EQ(std::distance(fs::directory_iterator(out.path()), {}), files ? 1 : 0);
        if (files) {
            EXPECT_GT(fs::file_size(files->at(0)), 10u);
            // OBJ may also pass on a mesh that is marked as unreadable; other formats have to
            // refuse it.
            EXPECT_TRUE(hostile.readable || format.type == ExportType::OBJ);
            EXPECT_TRUE(hostile.name != "no faces" && hostile.name != "empty");
        } else {
            EXPECT_FALSE(files.reason().empty());
            // A refusal needs a reason too: the mesh is unreadable or has no area, or the format
            // is DAE, which asks for the texture that was removed.
            EXPECT_TRUE(!hostile.readable || !hostile.area || format.type == ExportType::DAE) << files.reason();
        }
    }
}

// Test names may have only letters, digits and underscores, hence the replaced hyphens.
INSTANTIATE_TEST_SUITE_P(All, Format, testing::ValuesIn(exportFormats().begin(), exportFormats().end()), [](const auto& info) {
    std::string name = info.param.name();
    std::replace(name.begin(), name.end(), '-', '_');
    return name;
});

TEST(Export, UntexturedPackageHoldsTheShapeAlone) {
    const BoxScan box;
    const TemporaryFolder out;
    auto files = exportTo(*box.open(), exportFormat(ExportType::USDZ), {.textureEnabled = false}, out.path());
    ASSERT_TRUE(files) << files.reason();
    EXPECT_EQ(files->at(0), out.path() / "My_Box.usdz");
    auto facts = check("usdz", files->at(0));
    // Twelve and not one: without its texture the shape still comes from the textured model, not
    // from export.obj.
    EXPECT_EQ(facts["faces"], "12");
    EXPECT_EQ(facts["textures"], "none");
}

TEST(Export, UntexturedObjNamesNoMaterials) {
    const BoxScan box;
    const TemporaryFolder out;
    auto files = exportTo(*box.open(), exportFormat(ExportType::OBJ), {.textureEnabled = false, .appendDateToName = false}, out.path());
    ASSERT_TRUE(files) << files.reason();
    // No material file or picture comes along, and the text may not refer to one either.
    ASSERT_EQ(files->size(), 1u);
    EXPECT_EQ(check("obj", files->at(0))["faces"], "12");
    EXPECT_EQ(readFile(files->at(0))->find("mtl"), std::string::npos);
}

/// Makes a strip of so many faces, as the refined or the textured model.
struct MakesFaces final : ScanProcess {
    uint32_t faces;
    bool textured;

    MakesFaces(uint32_t faces, bool textured) : faces(faces), textured(textured) {}
    double estimatedDuration(const ScanSize&) const override { return 1; }
    bool canProcess(const ScanSize&) const override { return true; }
    Result<SaveAnchorReturnInfo> make(const Scan&, const fs::path& folder, const Job&) const override {
        ObjText made;
        // A strip needs two more vertices than faces. They zigzag between y = 0 and y = 1 while x
        // grows by 0.1.
        for (uint32_t i = 0; i < faces + 2; ++i) {
            made.mesh.positions.insert(made.mesh.positions.end(), {0.1f * float(i), float(i % 2), 0});
            if (textured) made.mesh.texcoords.insert(made.mesh.texcoords.end(), {0.5f, 0.5f});
            // Every second triangle swaps its last two corners to keep the same winding: vertex 2
            // makes 0, 1, 2 and vertex 3 makes 1, 3, 2.
            if (i >= 2) made.mesh.indices.insert(made.mesh.indices.end(), {i - 2, i - 1 + i % 2, i - i % 2});
        }
        if (textured) {
            made.materialLibrary = "textured_output.mtl", made.materials = {{"material_0", "textured_output.jpg"}}, made.faceMaterials.assign(faces, 0);
            EXPECT_TRUE(writeFile(folder / "textured_output.mtl", "newmtl material_0\nmap_Kd textured_output.jpg\n"));
            EXPECT_TRUE(writeJpeg(folder / "textured_output.jpg", Pixels8(8, 8, 3)));
        }
        EXPECT_TRUE(writeObj(folder / (textured ? "textured_output.obj" : "export_refined.obj"), made, {}));
        SaveAnchorReturnInfo info;
        info.numVerts = faces + 2, info.numFaces = faces, info.success = 1;
        return info;
    }
};

TEST(Export, AllFormatsHoldTheModelThatTheScanHas) {
    const BoxScan box;
    for (const char* file : {"textured_output.obj", "textured_output.jpg", "textured_output.mtl"}) fs::remove(box.folder / file);
    const auto scan = box.open();
    // Matches the one face of export.obj, the only model left.
    scan->scanInfo->numFaces = 1;
    ASSERT_TRUE(scan->saveScanInfo());
    auto run = [&](uint32_t faces, bool textured) { return bool(MakesFaces(faces, textured).run(*scan, {}, Edits::MayGo)); };
    auto cropped = [&] {   // three faces are left
        auto model = EditedModel::open(*scan);
        // Nine indices are three triangles.
        return model && model->cropped([](SimpleMesh& mesh) { mesh.mesh.indices.resize(9); }).save(*scan);
    };
    struct State {
        const char* name;
        std::function<bool()> reach;
        int faces;
        bool textured;
    };
    // The order matters, as each state is built on the one before. The model made last is the one
    // to export, and deleting the refined mesh brings back the cropped, textured one with its 3
    // faces. Neighbouring states differ in their counts, so a model left over from the step before
    // is noticed.
    for (const State& state : {State{"captured", [] { return true; }, 1, false},
                               State{"refined", [&] { return run(20, false); }, 20, false},
                               State{"textured", [&] { return run(10, true); }, 10, true},
                               State{"cropped", cropped, 3, true},
                               State{"refined again", [&] { return run(30, false); }, 30, false},
                               State{"refined mesh deleted", [&] { return bool(scan->deleteRefinedMesh()); }, 3, true},
                               State{"textured again", [&] { return run(12, true); }, 12, true}}) {
        SCOPED_TRACE(state.name);
        ASSERT_TRUE(state.reach());
        EXPECT_EQ(box.open()->scanInfo->numFaces, state.faces);
        EXPECT_EQ(box.open()->hasTexturedModel(), state.textured);
        const TemporaryFolder out;
        for (const ExportFormat& format : exportFormats()) {
            if (format.type == ExportType::FOLDER || format.cloud) continue;
            for (const bool textured : {true, false}) {
                SCOPED_TRACE(std::string(format.title) + (textured ? "" : ", shape only"));
                const auto files = exportTo(*box.open(), format, {.textureEnabled = textured}, out.path());
                // DAE has to refuse both a model without a texture and an export that leaves the
                // texture out.
                if (format.type == ExportType::DAE && !(textured && state.textured)) {
                    EXPECT_FALSE(files);
                    continue;
                }
                ASSERT_TRUE(files) << files.reason();
                auto facts = check(checkerOf(format.extension), files->at(0));
                EXPECT_EQ(facts["faces"], std::to_string(state.faces));
                EXPECT_TRUE(format.type == ExportType::STL || (facts["textures"] != "none") == (textured && state.textured)) << facts["textures"];
            }
        }
    }
}

TEST(Export, ZipsFilesAndFolders) {
    const BoxScan box;
    const TemporaryFolder out;
    for (ExportType type : {ExportType::OBJ, ExportType::FOLDER}) {
        auto zipped = exportTo(*box.open(), exportFormat(type), {.zipFilesEnabled = true, .appendDateToName = false}, out.path());
        ASSERT_TRUE(zipped) << zipped.reason();
        EXPECT_EQ(zipped->at(0).filename(), type == ExportType::OBJ ? "My_Box_obj.zip" : "My_Box_folder.zip");
        // Unpacked by another program, into the folder where the archives are. The OBJ's files
        // land there directly, the scan in its folder "box".
        const std::string unpack = "python3 -m zipfile -e " + zipped->at(0).string() + " " + out.path().string();
        ASSERT_EQ(std::system(unpack.c_str()), 0);
    }
    // diff ends with 0 only if both folders hold the same files with the same bytes.
    EXPECT_EQ(std::system(("diff -r " + box.folder.string() + " " + (out.path() / "box").string()).c_str()), 0);
    for (const char* name : {"textured_output.obj", "textured_output.jpg", "textured_output.mtl"})
        EXPECT_EQ(readFile(out.path() / name).value(), readFile(box.folder / name).value());
}

TEST(Export, AllDataLeavesThePageOnTheServerToTheOriginal) {
    const BoxScan box;
    const TemporaryFolder out;
    const auto scan = box.open();
    scan->scanInfo->uuid = "on the server";
    // Saved first, so that the folder on disk has the identifier when it is copied. The copy has
    // to lose it, while the original keeps it.
    ASSERT_TRUE(scan->saveScanInfo());
    const auto copy = Scan::init(exportTo(*scan, exportFormat(ExportType::FOLDER), {.zipFilesEnabled = false}, out.path()).value().at(0));
    EXPECT_FALSE(copy->scanInfo->uuid);
    EXPECT_EQ(copy->scanInfo->title, "My Box");
    EXPECT_TRUE(box.open()->scanInfo->uuid);
}

TEST(Export, AScanOfPointsIsToldTheWayToAModel) {
    const BoxScan box;
    const TemporaryFolder out;
    for (const char* name : {"export.obj", "textured_output.obj"}) fs::remove(box.folder / name);
    // Without either mesh, this file is what makes it a scan of points.
    ASSERT_TRUE(writeFile(box.folder / "points.ply", ""));
    for (const ExportFormat& format : exportFormats()) {
        if (format.type == ExportType::FOLDER || format.type == ExportType::DAE) continue;   // that asks for a texture
        EXPECT_TRUE(exportTo(*box.open(), format, {}, out.path()).reason().ends_with("Process it first")) << format.title;
    }
}

TEST(Export, ModelsFindTheirPictureWhateverTheTitle) {
    const BoxScan box;
    const TemporaryFolder out;
    const auto scan = box.open();
    // Has characters that mean something in XML, in links and to a shell, and one outside ASCII.
    // The title is set on this object and not saved, so the export below has to use it and not a
    // newly opened scan.
    scan->scanInfo->title = "Nuts & <bolts> 50%20 #1 é";
    for (ExportType type : {ExportType::DAE, ExportType::OBJ, ExportType::USDC}) {
        auto files = exportTo(*scan, exportFormat(type), {.appendDateToName = false}, out.path());
        ASSERT_TRUE(files) << files.reason();
        // The second file is the picture, and the model has to refer to it by exactly that name.
        EXPECT_EQ(check(checkerOf(exportFormat(type).extension), files->at(0))["textures"], files->at(1).filename());
    }
}

TEST(Export, ArchivesTellTheAgeOfTheModel) {  // else the same export twice would give two archives
    const BoxScan box;
    const TemporaryFolder out;
    const auto old = fs::file_time_type::clock::now() - std::chrono::hours(10000);
    for (const char* file : {"textured_output.obj", "textured_output.jpg"}) fs::last_write_time(box.folder / file, old);
    auto age = [&](ExportType type) {
        auto files = exportTo(*box.open(), exportFormat(type), {.zipFilesEnabled = true}, out.path());
        // A failed export gives its reason instead, which then shows up in the comparison.
        return files ? readFile(files->at(0))->substr(10, 4) : files.reason();  // time and date of the first file
    };
    // 10000 hours are more than a year, so a file stamped with the time of its export would not
    // match one that keeps the model's time.
    EXPECT_EQ(age(ExportType::GLB), age(ExportType::OBJ));
}

TEST(Export, TwoScansOfOneTitleShareAFolder) {
    const BoxScan box, other;
    ASSERT_TRUE(writeJpeg(other.folder / "textured_output.jpg", Pixels8(96, 16, 3), 100));
    // The other scan differs in its picture's size and in one vertex, moved from -0.5 to -0.6, but
    // not in its title.
    std::string moved = readFile(other.folder / "textured_output.obj").value();
    ASSERT_TRUE(writeFile(other.folder / "textured_output.obj", moved.replace(moved.find("v -0.5"), 6, "v -0.6")));
    const TemporaryFolder out;
    for (const ExportFormat& format : exportFormats()) {
        std::vector<ExportedFiles> all;
        // The first scan comes again at the end: it has to get its earlier names back, while the
        // other scan gets names of its own.
        for (const BoxScan* scan : {&box, &other, &box}) {
            auto files = exportTo(*scan->open(), format, {.appendDateToName = false}, out.path());
            ASSERT_TRUE(files) << files.reason();
            all.push_back(*files);
        }
        EXPECT_NE(all[0], all[1]) << format.title;
        EXPECT_TRUE(all[0] == all[2] || format.type == ExportType::POINTCLOUD_E57) << format.title;  // which holds the time
        if (format.type == ExportType::FOLDER) continue;
        // Checked after all three runs, when a later export could have overwritten a file or
        // picture of an earlier one.
        for (int i : {0, 1}) check(checkerOf(format.extension), all[size_t(i)][0]);
    }
}

TEST(Export, CancelledRunLeavesNothing) {
    const BoxScan box;
    for (const ExportFormat& format : exportFormats()) {
        const TemporaryFolder out;
        Job job;
        // Cancelled before the start, so even the two missing folders of the path may not be left
        // behind.
        job.cancel();
        auto files = exportTo(*box.open(), format, {}, out.path() / "new" / "folder", job);
        ASSERT_FALSE(files) << format.title;
        EXPECT_EQ(files.reason(), "Cancelled");
        EXPECT_TRUE(fs::is_empty(out.path())) << format.title;
    }
}

TEST(Export, TypesAreToldApartByTheirNames) {
    EXPECT_EQ(exportType("las geo"), ExportType::POINTCLOUD_LAS_GEO);
    EXPECT_EQ(exportType("docx"), std::nullopt);
    // Each type's name has to lead back to that type, so no two formats may share one.
    for (const ExportFormat& format : exportFormats()) EXPECT_EQ(exportType(analyticsName(format.type)), format.type);
}
}
