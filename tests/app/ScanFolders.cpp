/*
 * Builds scan folders on disk for tests and opens them as `Scan`. `saveScan` writes mesh and
 * photographs first, opens the folder, and then fills in and saves the info whose counts match
 * what was written. The room and the single triangle both go through it; a textured model is added
 * afterwards from the mesh in the folder.
 */
#include "ScanFolders.h"

#include "core/base/Pixels.h"
#include "core/geometry/SimpleMesh.h"
#include "platform/preferences/Folders.h"
#include "tests/support/PaintedRoom.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

static std::shared_ptr<Scan> saveScan(const std::string& title, const SimpleObjMesh& mesh, int frames) {
    fs::path folder = documentsFolder() / title;
    fs::create_directories(folder);
    painted_room::saveMesh(folder, mesh);
    for (int i = 0; i < frames; ++i) {
        // Six frames stand at 0, 1/6 and so on to 5/6. Without frames the loop doesn't run, so
        // nothing is divided by zero.
        Camera2 camera = painted_room::cameraAt(float(i) / float(frames), 160, 120);
        painted_room::saveFrame(folder, i, camera, painted_room::photograph(camera));
    }
    auto scan = Scan::init(folder);
    if (!scan) throw std::runtime_error("the test's scan can't be opened");
    scan->scanInfo.emplace();
    scan->scanInfo->title = title;
    scan->scanInfo->numVertices = int64_t(mesh.numVertices());
    scan->scanInfo->numFaces = int64_t(mesh.numFaces());
    scan->scanInfo->numImages = frames;
    EXPECT_TRUE(scan->saveScanInfo());
    return scan;
}

void clearDocuments() {
    fs::remove_all(documentsFolder());
    fs::create_directories(documentsFolder());
}

std::shared_ptr<Scan> saveRoomScan(const std::string& title) { return saveScan(title, painted_room::mesh(0.1f), 6); }

void addTexturedModel(const Scan& scan, const Eigen::Affine3f& moved) {
    SimpleMesh mesh;
    ASSERT_EQ(mesh.loadObj(scan.url / "export.obj"), 0);
    // Two numbers per vertex, all pointing at the middle of the picture.
    mesh.mesh.texcoords.assign(2 * mesh.numVertices(), 0.5f);
    mesh.applyTransform(moved.matrix());
    ASSERT_EQ(mesh.saveObj(scan.url / "textured_output.obj"), 0);
    ASSERT_TRUE(writeJpeg(scan.url / "textured_output.jpg", Pixels8(16, 16, 3, 200)));
}

std::shared_ptr<Scan> saveSmallScan(const std::string& title) {
    return saveScan(title, {.positions = {0, 0, 0, 1, 0, 0, 0, 1, 0}, .texcoords = {}, .indices = {0, 1, 2}}, 0);
}
