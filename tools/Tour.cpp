#include "tools/Command.h"

#include "app/storage/Scan.h"

#include <cstdio>

/// The whole road by the commands that the user may type next.
void runTour() {
    auto run = [](const std::vector<std::string>& words) {
        std::string line = "orvalis";
        for (const std::string& word : words) line += " " + word;
        std::fflush(stdout);
        std::fprintf(stderr, "\n> %s\n", line.c_str());
        runCommand(words);
    };
    std::fprintf(stderr, "There is no display for the window, so this scans a simulated room and makes its model.\n");
    run({"capture", "--scene", "room"});
    const auto scans = Scan::loadAllScans();
    if (scans.empty()) throw CommandError("The new scan is gone");
    const std::string scan = scans.front()->url.filename(), folder = scans.front()->url;
    run({"process", scan});
    run({"export", scan, "--to", "usdz", "--out", folder});
    run({"export", scan, "--to", "glb", "--out", folder});
    run({"view", scan, "--png", folder + "/view.png"});
    std::printf("\nEverything lies in %s\n\"--help\" lists all commands.\n", folder.c_str());
}
