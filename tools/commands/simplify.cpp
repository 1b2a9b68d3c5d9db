#include "app/storage/AppSettings.h"
#include "core/meshing/FastSimplify.h"
#include "core/meshing/SimplifyFiles.h"
#include "tools/MeshCommand.h"

namespace {
struct Method {
    const char* name;
    SaveAnchorReturnInfo (*run)(const std::string& input, const std::string& output, float fraction, const Job& job);
};

constexpr Method methods[] = {
    {"fast", SimplifyMeshFile},
    {"combo", SimplifyMeshFileCombo},
    {"quality", SimplifyMeshFileVCG},
    {"shape", EqualizeMeshFaces},
    {"quadric", SimplifyMeshFileOpenMesh},
    {"chunks", [](const std::string& input, const std::string& output, float fraction, const Job& job) {
         return SimplifyMeshFileChunks(input, output, AppUI::isPhone(), fraction, job);
     }},
};

std::string names() {
    std::string all;
    for (const Method& method : methods) all += (all.empty() ? "" : ", ") + std::string(method.name);
    return all;
}

void simplify(const Arguments& arguments) {
    const float keep = float(arguments.number("keep", 0.1, 1e-6, 1));
    const std::string wanted = arguments.text("method", methods[0].name);
    for (const Method& method : methods)
        if (method.name == wanted)
            return runOnMesh(arguments, "Simplifying", [&](const std::string& input, const std::string& output, const Job& job) {
                return method.run(input, output, keep, job);
            });
    throw UsageError("--method is one of " + names());
}
}

extern const Command simplifyCommand{"simplify", "SCAN|FILE", "reduces the faces of a mesh",
    meshOptions({{"method", "NAME", names()}, {"keep", "FRACTION", "the share of faces that stays; 0.1"}}), simplify};
