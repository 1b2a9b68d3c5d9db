/*
 * Runs a Node server as a child process and talks to it through a pipe and a shared folder. The
 * constructor blocks until the server has printed its address and settings, so a finished object
 * can be used at once. After that, rules go in and recorded requests come out as files in the
 * folder.
 */
#include "tests/support/StandIn.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <spawn.h>
#include <stdexcept>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

StandIn::StandIn() {
    int ends[2];
    if (pipe(ends)) throw std::runtime_error("no pipe");
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, ends[1], 1);
    posix_spawn_file_actions_addclose(&actions, ends[0]);
    posix_spawn_file_actions_addclose(&actions, ends[1]);
    // It ends with a test that is killed, which would else be waited for.
    const char* const command[] = {"setpriv", "--pdeathsig", "TERM", "node", STAND_IN, folder().c_str(), nullptr};
    const int failed = posix_spawnp(&process_, command[0], &actions, nullptr, const_cast<char**>(command), environ);
    posix_spawn_file_actions_destroy(&actions);
    // The child holds its own copy of this end. Unless ours is closed, `fgets` would wait forever
    // if the child exits without saying "ready".
    close(ends[1]);
    FILE* lines = fdopen(ends[0], "r");
    char line[1000];
    // The address and the settings come in one go.
    while (!failed && fgets(line, sizeof line, lines)) {
        std::string text(line);
        text.erase(text.find_last_not_of('\n') + 1);
        if (text == "ready") break;
        // The first line is the address. Later ones lose their first word: "x KEY=VALUE" leaves
        // "KEY=VALUE", and a line without a blank stays whole.
        if (address.empty()) address = text;
        else settings.push_back(text.substr(text.find(' ') + 1));
    }
    fclose(lines);
    if (address.empty()) throw std::runtime_error("The stand-in server doesn't start");
}

StandIn::~StandIn() {
    kill(process_, SIGTERM);
    // Waiting collects the ended child, which would else remain as a zombie.
    waitpid(process_, nullptr, 0);
}

void StandIn::playBrowser() {
    const std::string folder = fs::path(STAND_IN).parent_path() / "browser", path = std::getenv("PATH");
    // Put first so that its programs win over the system's; the check keeps repeated calls from
    // adding it again.
    if (!path.starts_with(folder)) setenv("PATH", (folder + ":" + path).c_str(), 1);
}

void StandIn::rules(const nlohmann::json& rules) const { (void)writeFile(folder() / "rules.json", rules.dump()); }

std::vector<nlohmann::json> StandIn::requests() const {
    std::vector<fs::path> files;
    for (const auto& entry : fs::directory_iterator(folder()))
        if (entry.path().extension() == ".json" && entry.path().stem() != "rules") files.push_back(entry.path());
    // Directories are listed in no particular order, so the file names decide it.
    std::sort(files.begin(), files.end());
    std::vector<nlohmann::json> all;
    for (const fs::path& file : files) {
        all.push_back(nlohmann::json::parse(readFile(file).value()));
        // Lets `bytes` treat a request like a part: both name their content under "file".
        all.back()["file"] = file.stem().string() + ".body";
    }
    return all;
}

std::string StandIn::bytes(const nlohmann::json& requestOrPart) const {
    return readFile(folder() / requestOrPart.at("file").get<std::string>()).value();
}
