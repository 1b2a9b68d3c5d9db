/*
 * Starts other programs, and through xdg-open the user's browser. Opening runs on a detached
 * thread, because runProgram blocks while it watches the new process; the outcome is then posted
 * to the main queue. An address or page that fails its check starts no program but takes the same
 * way back to the caller.
 */
#include "platform/net/Browser.h"

#include "platform/net/Address.h"
#include "platform/queues/MainQueue.h"

#include <chrono>
#include <cstring>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace net {
Result<void> runProgram(const std::vector<std::string>& command, double seconds) {
    std::vector<char*> arguments, environment;
    // The pointers lead into the strings of `command`, which must stay unchanged until the program
    // is started.
    for (const std::string& word : command) arguments.push_back(const_cast<char*>(word.c_str()));
    // What suits our own processing doesn't suit a browser.
    for (char** entry = environ; *entry; ++entry)
        if (std::strncmp(*entry, "GLIBC_TUNABLES=", 15) && std::strncmp(*entry, "OMP_", 4)) environment.push_back(*entry);
    arguments.push_back(nullptr), environment.push_back(nullptr);

    posix_spawn_file_actions_t silent;
    posix_spawn_file_actions_init(&silent);
    // Input, output and errors all lead to /dev/null, so a program that reads its input finds the
    // end at once.
    for (int stream = 0; stream < 3; ++stream) posix_spawn_file_actions_addopen(&silent, stream, "/dev/null", O_RDWR, 0);
    posix_spawnattr_t attributes;  // Ctrl-C in our terminal is not for it
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);
    pid_t process = 0;
    // The error is the returned number, not errno. The program is searched for in PATH.
    const int failed = posix_spawnp(&process, arguments[0], &silent, &attributes, arguments.data(), environment.data());
    posix_spawn_file_actions_destroy(&silent);
    posix_spawnattr_destroy(&attributes);
    if (failed) return Failure{"Can't run \"" + command[0] + "\": " + std::strerror(failed)};

    int status = 0;
    // Looks every 10 ms, so 3 seconds allow about 300 looks; `continue` still goes through the
    // sleep.
    for (const double end = monotonicTime() + seconds; monotonicTime() < end; std::this_thread::sleep_for(std::chrono::milliseconds(10))) {
        if (waitpid(process, &status, WNOHANG) != process) continue;
        if (WIFEXITED(status) && WEXITSTATUS(status) == 0) return {};
        return Failure{"\"" + command[0] + "\" failed"};
    }
    // The program outlived its time. Somebody must still wait for its end, or it would remain as a
    // zombie process while we run.
    std::thread([process] { waitpid(process, nullptr, 0); }).detach();
    return {};
}

static void open(const std::string& what, bool allowed, std::function<void(const Result<void>&)> done) {
    std::thread([what, allowed, done = std::move(done)] {
        // The text is one argument of its own and meets no shell, so "&" or ";" in an address has
        // no special meaning.
        const auto opened = allowed ? runProgram({"xdg-open", what}, 3) : Result<void>(Failure{"This is not a web address"});
        if (done) MainQueue::shared().post([done, opened] { done(opened ? opened : Failure{"No browser can be opened"}); });
    }).detach();
}

void openInBrowser(const std::string& address, std::function<void(const Result<void>&)> done) { open(address, isWebAddress(address), std::move(done)); }
void openPageInBrowser(const std::filesystem::path& page, std::function<void(const Result<void>&)> done) {
    // An absolute path begins with "/", so xdg-open can't take it for an option.
    open(page, page.is_absolute() && page.extension() == ".html", std::move(done));
}
}
