/*
 * Leads through capture, processing, export and a picture with a simulated room, printing each
 * step as a command line that the user could type. The folder returned by the capture feeds the
 * steps after it.
 */
#include "tools/Command.h"

#include <csignal>
#include <cstdio>

namespace {
/// As it is typed in a shell.
std::string quoted(const std::string& word) {
    // Words of harmless characters stay bare; an empty one needs quotes or the shell would lose
    // it.
    if (word.find_first_not_of("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_-./,:=+@%") == word.npos && !word.empty()) return word;
    std::string text = "'";
    // A quote inside closes the text, adds an escaped quote and opens it again: it's becomes
    // 'it'\''s'.
    for (char c : word) text += c == '\'' ? "'\\''" : std::string(1, c);
    return text + "'";
}
}

/// The whole road by the commands that the user may type next.
void runTour(const std::string& documents) {
    const std::string program = "./run" + (documents.empty() ? "" : " --documents " + quoted(documents));
    auto tell = [&](const std::vector<std::string>& words) {
        std::string line = program;
        for (const std::string& word : words) line += " " + quoted(word);
        std::fflush(stdout);
        std::fprintf(stderr, "\n> %s\n", line.c_str());
        // Returning the words lets the printed line and the command that runs share one list.
        return words;
    };
    std::fprintf(stderr, "There is no display for the window, so this scans a simulated room and makes its model.\n");
    tell({"capture", "--scene", "room"});
    struct sigaction terminate{}, hangUp{};   // what follows the capture ends by these signals again
    // A null new action only reads the current one, to be restored after the capture.
    sigaction(SIGTERM, nullptr, &terminate), sigaction(SIGHUP, nullptr, &hangUp);
    // Called directly because the folder is needed; its options must match the line told above.
    const std::filesystem::path folder = captureScan({.words = {}, .options = {{"scene", "room"}}});
    if (captureWasStopped()) return;
    sigaction(SIGTERM, &terminate, nullptr), sigaction(SIGHUP, &hangUp, nullptr);
    const std::string scan = folder.filename();
    runCommand(tell({"process", scan}));
    runCommand(tell({"export", scan, "--to", "usdz", "--out", folder}));
    runCommand(tell({"export", scan, "--to", "glb", "--out", folder}));
    runCommand(tell({"view", scan, "--png", folder / "view.png"}));
    std::printf("\nEverything lies in %s\n\"%s --help\" lists all commands.\n", folder.c_str(), program.c_str());
}
