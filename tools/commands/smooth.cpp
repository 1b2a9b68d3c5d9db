/*
 * Offers two commands that hand a mesh routine to runOnMesh, which supplies the input path, the
 * output path and the job. Welding shares its routine with plain smoothing.
 */
#include "core/meshing/MeshFiles.h"
#include "tools/MeshCommand.h"

namespace {
void weld(const Arguments& arguments) {
    runOnMesh(arguments, "Welding", [](const std::string& input, const std::string& output, const Job& job) {
        // Zero iterations leave the points unsmoothed, so what remains is the merging of equal
        // vertices.
        return SmoothMeshFile(input, output, 0, job);
    });
}

void smooth(const Arguments& arguments) {
    const std::string method = arguments.text("method", "plain");
    if (method != "plain" && method != "gentle") throw UsageError("--method is plain or gentle");
    const bool gentle = method == "gentle";
    // The default follows the method, 2 rounds for gentle and 1 for plain, so the method has to be
    // known first.
    const int iterations = arguments.integer("iterations", gentle ? 2 : 1, 1, 1000);
    runOnMesh(arguments, "Smoothing", [&](const std::string& input, const std::string& output, const Job& job) {
        return gentle ? SmoothMeshFileOpenMesh(input, output, iterations, job) : SmoothMeshFile(input, output, iterations, job);
    });
}
}

extern const Command weldCommand{"weld", "SCAN|FILE", "merges equal vertices of a mesh", meshOptions({}), weld};
extern const Command smoothCommand{"smooth", "SCAN|FILE", "smooths a mesh",
    meshOptions({{"method", "NAME", "plain, or gentle, which shrinks less"},
                 {"iterations", "N", "how often; 1, or 2 when gentle"}}), smooth};
