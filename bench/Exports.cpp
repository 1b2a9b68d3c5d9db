/*
 * Measures three kinds of work: taking a snapshot of a scan with thousands of files, exporting a
 * textured scan, and saving and thinning a cloud of ten million points. Scans and cloud are made
 * up beforehand, outside the clock, in a temporary folder. Each exported file is deleted once its
 * size has been read, so the outputs don't pile up on the disk.
 */
#include "app/export/ExportTo.h"
#include "app/export/ScanSnapshot.h"

#include "bench/Benchmark.h"
#include "tests/support/NoisyRoom.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/base/Pixels.h"
#include "core/exporters/MeshToCloud.h"
#include "core/geometry/ObjText.h"

#include <algorithm>
#include <cstdio>

namespace fs = std::filesystem;

namespace {
/// A scan of 300,000 faces with a texture of 8192 × 8192 pixels.
void writeTexturedScan(const fs::path& folder) {
    ObjText model;
    model.mesh = noisyRoom(300'000, 0.004f);
    model.materialLibrary = "textured_output.mtl";
    model.materials = {{"paint", "textured_output.jpg"}};
    // Texture coordinates are a view from above: x and z, divided by 10 m and centred on 0.5. A
    // vertex at x = 2, z = -1 gets (0.7, 0.4), and positions within 5 m of the origin stay between
    // 0 and 1.
    for (size_t i = 0; i < model.mesh.numVertices(); ++i)
        for (size_t axis : {0, 2}) model.mesh.texcoords.push_back(0.5f + model.mesh.positions[3 * i + axis] / 10);
    // The new entries are zero, so each face uses the one material, "paint".
    model.faceMaterials.resize(model.mesh.numFaces());
    (void)writeObj(folder / "textured_output.obj", model, {});
    (void)writeObj(folder / "export.obj", model.mesh, {});
    (void)writeFile(folder / "textured_output.mtl", "newmtl paint\nmap_Kd textured_output.jpg\n");
    Pixels8 texture(8192, 8192, 3);
    // The product scatters neighbouring bytes like noise and the second term climbs by one every
    // 262,144 bytes, so the JPEG has detail to store and doesn't shrink to nothing. Sums above 255
    // wrap round. Each byte depends on its index alone, so the picture is the same however the
    // threads share the work.
    parallelFor(texture.data.size(), [&](size_t i) { texture.data[i] = uint8_t(i * 2654435761u >> 26) + uint8_t(i >> 18); }, 1 << 20);
    (void)writeJpeg(folder / "textured_output.jpg", texture);
}

// Makes the same cloud at each run, since every value comes from the index of the point and no
// random generator is involved.
ColorCloud manyPoints(size_t count) {
    ColorCloud cloud(count);
    parallelFor(count, [&](size_t i) {
        for (size_t axis = 0; axis < 3; ++axis) {
            const auto bits = uint32_t(i * 3 + axis) * 2654435761u;
            // The upper 24 bits give 0 to 16,777,215, so coordinates run from -8 to about 8.78.
            // Three components of 0.57735, one over the root of three, make a normal of length 1.
            cloud[i].position[axis] = float(bits >> 8) * 1e-6f - 8, cloud[i].normal[axis] = 0.57735f, cloud[i].color[axis] = uint8_t(bits >> 16);
        }
    }, 65536);
    return cloud;
}

/// Exports and uploads read a scan held still, however many photographs it has.
void holdStill(const fs::path& folder) {
    fs::create_directory(folder);
    (void)writeFile(folder / "export.obj", "v 0 0 0\n");
    // Four files of one byte for each of 3000 frames, 12,000 in all: the number of files is what
    // costs here, not their size. Index 42 gives names such as "frame_00042.jpg", which fit the 32
    // characters with room to spare.
    parallelFor(3000, [&](size_t i) {
        for (const char* name : {"frame_%05zu.jpg", "frame_%05zu.json", "depth_%05zu.png", "conf_%05zu.png"}) {
            char text[32];
            std::snprintf(text, sizeof text, name, i);
            (void)writeFile(folder / text, "x");
        }
    });
    const auto scan = Scan::init(folder);
    std::printf("%-14s %7.2f s\n", "hold 3000", seconds([&] { (void)ScanSnapshot::take(*scan, ScanSnapshot::All); }, 3));
}

void run() {
    TemporaryFolder folder;
    holdStill(folder.path() / "many");
    const fs::path scanFolder = folder.path() / "scan", out = folder.path() / "out";
    fs::create_directory(scanFolder), fs::create_directory(out);
    writeTexturedScan(scanFolder);
    const auto scan = Scan::init(scanFolder);
    std::printf("texture: %.0f MB\n", double(fs::file_size(scanFolder / "textured_output.jpg")) / 1e6);
    for (const ExportFormat& format : exportFormats()) {
        // Clouds have their own loop below. Folder and OBJ exports are left out of the table.
        if (format.cloud || format.type == ExportType::FOLDER || format.type == ExportType::OBJ) continue;
        fs::path file;
        // An export returns a list of files. Only the first is kept, so the size printed is that
        // of this file alone.
        const double time = seconds([&] { file = exportTo(*scan, format, {.appendDateToName = false}, out).value()[0]; }, 2);
        std::printf("%-14s %7.2f s %7.0f MB\n", format.name().c_str(), time, double(fs::file_size(file)) / 1e6);
        fs::remove(file);
    }
    const ColorCloud cloud = manyPoints(10'000'000);
    for (const char* extension : {".ply", ".pcd", ".xyz", ".pts", ".e57", ".las"}) {
        const fs::path file = out / ("cloud" + std::string(extension));
        const double time = seconds([&] { (void)saveCloud(cloud, file, {.colorsCommaSeparated = true}, {}); }, 2);
        // Megabytes are millions of bytes here: a file of 300 MB written in 2 s shows as 150 MB/s.
        std::printf("%-14s %7.2f s %7.0f MB/s\n", extension, time, double(fs::file_size(file)) / 1e6 / time);
        fs::remove(file);
    }
    std::printf("%-14s %7.2f s\n", "thin to 10 cm", seconds([&] { thinned(cloud, 0.1f); }));
}
}

extern const Benchmark exportFiles{"exports", "a textured model in every format, and clouds of 10 million points", run};
