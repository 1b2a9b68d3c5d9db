/*
 * Times the reading, writing, welding and smoothing of a noisy room of about two million faces.
 * The room exists in two forms: with shared vertices, and loose, where each corner of a face has a
 * vertex of its own. Single steps are timed first, then whole operations from file to file, with
 * their memory and how far the result lies from the room without noise.
 */
#include "core/meshing/MeshFiles.h"

#include "bench/Benchmark.h"
#include "tests/support/NoisyRoom.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"
#include "core/meshing/Smooth.h"
#include "core/meshing/Weld.h"

#include <cstdio>
#include <filesystem>
#include <malloc.h>

namespace {
// Coordinates and indices both take 4 bytes each.
size_t bytesOf(const SimpleObjMesh& mesh) { return (mesh.positions.size() + mesh.indices.size()) * 4; }

// Gives each corner its own copy of its vertex and numbers the corners in order. Two triangles 0 1
// 2 and 2 1 3 go from four vertices to six, numbered 0 to 5, and no longer share an edge by index.
// Welding has to undo this.
SimpleObjMesh loosened(const SimpleObjMesh& mesh) {
    SimpleObjMesh loose;
    loose.positions.resize(3 * mesh.indices.size());
    loose.indices.resize(mesh.indices.size());
    parallelFor(mesh.indices.size(), [&](size_t i) {
        std::copy_n(&mesh.positions[3 * size_t(mesh.indices[i])], 3, &loose.positions[3 * i]);
        loose.indices[i] = uint32_t(i);
    }, 4096);
    return loose;
}

// The root of the mean square over the vertices, in metres, so a few vertices far off weigh more
// than in a plain mean.
double distance(const SimpleObjMesh& mesh) {
    double sum = 0;
    for (size_t i = 0; i < mesh.positions.size(); i += 3) {
        double d = distanceToRoom({mesh.positions[i], mesh.positions[i + 1], mesh.positions[i + 2]});
        sum += d * d;
    }
    return std::sqrt(sum / double(mesh.numVertices()));
}

void run() {
    TemporaryFolder folder;
    const std::string path = folder.path() / "room.obj", out = folder.path() / "out.obj";
    const SimpleObjMesh room = noisyRoom(2'000'000, 0.004f), loose = loosened(room);
    std::printf("%zu vertices, %zu faces, loose %zu vertices\n", room.numVertices(), room.numFaces(), loose.numVertices());

    auto throughput = [&](const char* what, double time) {
        std::printf("%-28s %7.3f s %7.0f MB/s\n", what, time, double(std::filesystem::file_size(path)) / 1e6 / time);
    };
    // Has to come first: the two measurements below read the file that it writes. The size is
    // taken after the work, when the file is there.
    throughput("write", seconds([&] { (void)writeObj(path, loose, {}); }, 3));
    throughput("read", seconds([&] { (void)readObj(path); }, 3));
    throughput("count lines", seconds([&] { ReadObjInfo(path.c_str()); }, 3));

    double fastest = 1e9;
    SimpleObjMesh welded;
    for (int round = 0; round < 3; ++round) {
        // Welding changes the mesh in place, so each round needs a fresh loose copy, made outside
        // the clock. Repeating inside seconds() would weld a mesh already welded from the second
        // time on.
        welded = loose;
        fastest = std::min(fastest, seconds([&] { weld(welded); }));
    }
    std::printf("%-28s %7.3f s, to %zu vertices\n", "weld", fastest, welded.numVertices());
    IsoMesh surface{welded.positions, {}, welded.indices};
    std::printf("%-28s %7.3f s\n", "smooth, 3 iterations", seconds([&] { laplacian_smooth(surface, 3); }));

    // Each entry from file to file. Its memory counts against the arrays of the mesh that it reads.
    std::printf("%-28s %9s %12s %14s\n", "", "time", "memory", "RMS distance");
    std::printf("%-28s %9s %12s %11.2f mm\n", "as captured", "", "", distance(room) * 1000);
    auto entry = [&](const char* what, const SimpleObjMesh& input, auto&& work) {
        (void)writeObj(path, input, {});
        // Hands freed memory back to the system. Otherwise the work could reuse it unseen, and its
        // growth would look too small.
        malloc_trim(0);
        peakMemory();
        const size_t base = peakMemory();  // nothing ran since: what is in use now
        double time = seconds(work);
        const size_t peak = peakMemory();
        // Memory is given as a multiple of the input's arrays. The loose room has about 6 million
        // vertices and as many indices, 96 MB, so a peak 192 MB above the start shows as 2.0.
        std::printf("%-28s %7.2f s %10.1f × %11.2f mm\n", what, time, double(peak - base) / double(bytesOf(input)),
                    distance(readObj(out)->mesh) * 1000);
    };
    // This one works on the file in place, so the result is copied to where the distance is read.
    // It must stay first: copy() fails if its target exists, and the entries below create that
    // file.
    entry("UndupeVertsFile", loose, [&] { UndupeVertsFile(path); std::filesystem::copy(path, out); });
    entry("SmoothMeshFile, 1", loose, [&] { SmoothMeshFile(path, out, 1); });
    entry("SmoothMeshFile, 10", room, [&] { SmoothMeshFile(path, out, 10); });
    entry("SmoothMeshFileOpenMesh, 2", room, [&] { SmoothMeshFileOpenMesh(path, out, 2); });
}
}

extern const Benchmark meshFiles{"meshes", "reading, writing, welding and smoothing OBJ files of a noisy room", run};
