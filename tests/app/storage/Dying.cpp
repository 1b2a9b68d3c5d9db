#include "tests/app/storage/Dying.h"

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

// The program's own versions of what changes names on disk: a child process dies right after the nth of them.
namespace {
int callsToLive = -1;

template <class... Arguments>
int counted(const char* name, Arguments... arguments) {
    const auto real = reinterpret_cast<int (*)(Arguments...)>(dlsym(RTLD_NEXT, name));
    const int result = real(arguments...);
    if (callsToLive > 0 && --callsToLive == 0) _exit(9);
    return result;
}
}
extern "C" {
int rename(const char* from, const char* to) noexcept { return counted("rename", from, to); }
int link(const char* from, const char* to) noexcept { return counted("link", from, to); }
int remove(const char* path) noexcept { return counted("remove", path); }
int mkdir(const char* path, mode_t mode) noexcept { return counted("mkdir", path, mode); }
// No power cuts here, but hundreds of exchanges.
int syncfs(int) noexcept { return 0; }
int fdatasync(int) { return 0; }
}

bool dies(int calls, const std::function<void()>& work) {
    const pid_t child = fork();
    if (child == 0) {
        callsToLive = calls;
        work();
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFEXITED(status));
    return WEXITSTATUS(status) == 9;
}
