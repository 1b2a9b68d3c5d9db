#include "core/Fusion/debug/Inspect.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <cstdio>
#include <nlohmann/json.hpp>

namespace {
void inspect(const Arguments& arguments) {
    const std::string out = arguments.text("out"), engine = arguments.text("engine", "hashed");
    if (out.empty()) throw UsageError("Say where the pictures and meshes go: --out DIR");
    const auto run = engine == "hashed" ? inspectHashed : engine == "dense" ? inspectDense : engine == "grid" ? inspectGrid : nullptr;
    if (!run) throw UsageError("There is no engine \"" + engine + "\": choose hashed, dense or grid");
    const NamedDepth saved = openDepth(arguments.words[0]);
    const Job job = terminalJob("Inspecting");
    orThrow(saved.isSequence && run == inspectGrid ? processFrames(saved.frames, out, job) : run(saved.frames, saved.hasOffset, out, job));
    if (wantsJson()) return printJson({{"folder", out}, {"engine", engine}});
    std::printf("Inspected the fusion: %s\n", out.c_str());
}
}

extern const Command inspectCommand{
    "inspect", "SCAN", "for developers: shows how an engine fuses the saved depth of a scan or a recorded sequence",
    {{"out", "DIR", "the folder for pictures and meshes"},
     {"engine", "NAME", "hashed, dense, or grid for a plain reference; hashed if not given"}}, inspect};
