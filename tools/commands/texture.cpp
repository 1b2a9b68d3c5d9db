/*
 * Colors the mesh of a scan. processFor turns the options into one of two kinds of process, and
 * texture runs it through their common base, measures the time and reports the model as JSON or
 * text.
 */
#include "app/refine/ScanProcess.h"
#include "app/storage/AppSettings.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <nlohmann/json.hpp>

#include <chrono>
#include <cstdio>

namespace {
// Refuses options that contradict each other before it builds a process. The caller owns the
// result.
std::unique_ptr<ScanProcess> processFor(const Scan& scan, const Arguments& arguments) {
    const bool quick = arguments.has("quick"), preview = arguments.has("preview");
    if ((quick || preview) && arguments.has("diagnose")) throw UsageError("--diagnose is for the full texture");
    if (quick && preview) throw UsageError("Choose --quick or --preview");
    if (quick || preview) {
        auto process = std::make_unique<QuickTextureScanProcess>();
        // Both fast options share one process: true stands for --quick, false for --preview.
        process->fullMode = quick;
        process->useRefinedMeshIfAvailable = true;
        process->mesh = arguments.text("mesh");
        return process;
    }
    auto process = std::make_unique<TextureScanProcess>();
    process->diagnose = arguments.has("diagnose");
    process->useRefinedMeshIfAvailable = true;
    process->mesh = arguments.text("mesh");
    // An explicit --mesh goes first. Otherwise, if the setting allows it and the scan already has
    // a textured model, that model becomes the input, under the same path that texture() reports
    // as its output.
    if (process->mesh.empty() && AppSettings::allowTexturingEditedModels.get() && scan.hasTexturedModel())
        process->mesh = scan.url / "textured_output.obj";
    return process;
}

void texture(const Arguments& arguments) {
    const auto scan = openScan(arguments.words[0]);
    const auto process = processFor(*scan, arguments);
    // The clock starts after the scan is opened, so the time covers the process alone, and a
    // steady clock isn't disturbed when the system time is set.
    const auto start = std::chrono::steady_clock::now();
    const SaveAnchorReturnInfo made = runProcess(*process, *scan, arguments, "Texturing");
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    const std::string output = scan->url / "textured_output.obj";
    if (wantsJson()) return printJson({{"model", output}, {"faces", made.numFaces}, {"vertices", made.numVerts}, {"seconds", seconds}});
    std::printf("Textured %llu faces in %.1f s: %s\n", static_cast<unsigned long long>(made.numFaces), seconds, output.c_str());
}
}

extern const Command textureCommand{
    "texture", "SCAN", "colors the mesh of a scan from its photographs",
    {{"quick", "", "within seconds, a photograph for every face"},
     {"preview", "", "within seconds, one color for every face"},
     {"diagnose", "", "also draws which patch, photograph and how many photographs color a face; see view --mode charts"},
     {"mesh", "FILE", "another OBJ file than the scan's best mesh"},
     {"anyway", "", "continues even if edits are lost"}},
    texture};
