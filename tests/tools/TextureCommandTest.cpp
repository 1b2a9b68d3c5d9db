#include "app/storage/Scan.h"
#include "core/base/OutputFile.h"
#include "tests/support/PaintedRoom.h"
#include "tools/Command.h"

#include <gtest/gtest.h>

TEST(TextureCommand, TexturesAScanAndRecordsItsSize) {
    TemporaryFolder folder;
    std::string scan = folder.path();
    painted_room::saveMesh(scan, painted_room::mesh(0.25f));
    for (int i = 0; i < 8; ++i) {
        auto camera = painted_room::cameraAt(float(i) / 8, 320, 240);
        painted_room::saveFrame(scan, i, camera, painted_room::photograph(camera));
    }
    ASSERT_TRUE(writeFile(scan + "/info.json", "{}"));
    for (const char* way : {"--quick", "--preview", ""}) {
        std::vector<std::string> words{"texture", scan, way};
        if (!*way) words.pop_back();
        ASSERT_EQ(runCommandLine(words), 0) << way;
        auto opened = Scan::init(scan);
        ASSERT_TRUE(opened && opened->hasTexturedModel());
        SimpleObjMesh mesh;
        ASSERT_TRUE(simple_obj_load(opened->meshURL()->c_str(), mesh));
        EXPECT_EQ(opened->scanInfo->numFaces, int64_t(mesh.numFaces()));
        EXPECT_EQ(opened->scanInfo->numVertices, int64_t(mesh.numVertices()));
    }
}
