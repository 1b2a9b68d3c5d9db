#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include "app/storage/AppSettings.h"
#include "core/tex/QuickTexture.h"
#include "core/tex/texture_mesh.h"

#include <nlohmann/json.hpp>

#include <chrono>
#include <cstdio>

namespace fs = std::filesystem;

namespace {
std::string meshOf(const Scan& scan, const Arguments& arguments, bool quick) {
    if (arguments.has("mesh")) return arguments.text("mesh");
    if (!quick && AppSettings::allowTexturingEditedModels.get() && scan.hasTexturedModel()) return scan.url / "textured_output.obj";
    auto mesh = scan.untexturedMeshURL();
    if (!mesh) throw CommandError("The scan has no mesh to texture");
    return *mesh;
}

void texture(const Arguments& arguments) {
    const bool quick = arguments.has("quick"), preview = arguments.has("preview");
    if (quick && preview) throw UsageError("Choose --quick or --preview");
    auto scan = openScan(arguments.words[0]);
    const std::string folder = scan->url, mesh = meshOf(*scan, arguments, quick || preview);
    const Job job = terminalJob("Texturing");
    const auto start = std::chrono::steady_clock::now();

    SaveAnchorReturnInfo result;
    if (quick) {
        result = quick_texture_mesh_full(mesh, folder, folder, job);
    } else if (preview) {
        result = quick_texture_mesh(mesh, folder, folder, job);
    } else {
        uint32_t options = 0;
        if (AppUI::isPhone()) options |= tex::TEXTURING_PHONE_BUDGET;
        if (AppSettings::localSeamLeveling.get()) options |= tex::TEXTURING_LOCAL_SEAM_LEVELING;
        if (AppSettings::gammaCorrection.get()) options |= tex::TEXTURING_GAMMA_CORRECTION;
        const fs::path refined = scan->url / "optimized_poses";
        result = texture_mesh(mesh, fs::is_directory(refined) ? refined.string() : folder, folder, folder, options, job);
    }
    if (!result.success) throw CommandError(job.reason().empty() ? "The mesh could not be textured" : job.reason());

    if (scan->scanInfo) {
        scan->scanInfo->numVertices = int64_t(result.numVerts), scan->scanInfo->numFaces = int64_t(result.numFaces);
        if (auto saved = scan->saveScanInfo(); !saved) throw CommandError(saved.reason());
    }
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    const std::string output = scan->url / "textured_output.obj";
    if (wantsJson()) return printJson({{"model", output}, {"faces", result.numFaces}, {"vertices", result.numVerts}, {"seconds", seconds}});
    std::printf("Textured %llu faces in %.1f s: %s\n", static_cast<unsigned long long>(result.numFaces), seconds, output.c_str());
}
}

extern const Command textureCommand{
    "texture", "SCAN", "colours the mesh of a scan from its photographs",
    {{"quick", "", "within seconds, a photograph for every face"},
     {"preview", "", "within seconds, one colour for every face"},
     {"mesh", "FILE", "another OBJ file than the scan's best mesh"}},
    texture};
