#include "platform/scene/Renderer.h"
#include "tools/Command.h"

#include <cstdio>
#include <cstdlib>
#include <thread>
#include <unistd.h>

namespace {
// OpenMP and malloc read these while libraries load, so a program started without them starts once more.
void setEnvironmentOnce(char** arguments) {
    if (std::getenv("OMP_WAIT_POLICY")) return;
    setenv("OMP_WAIT_POLICY", "passive", 1);
    setenv("OMP_NUM_THREADS", std::to_string(std::thread::hardware_concurrency()).c_str(), 0);
    setenv("GLIBC_TUNABLES",
           "glibc.malloc.hugetlb=1:glibc.malloc.mmap_threshold=1073741824:glibc.malloc.trim_threshold=4294967296", 0);
    execv("/proc/self/exe", arguments);
}

/// Names, titles and the answers of servers come from anyone. Of all that steers a terminal only line ends and tabs get through
/// to it. Pipes and files get the names as they are.
void guardTerminal(FILE*& stream) {
    if (!isatty(fileno(stream))) return;
    struct Terminal {
        FILE* plain;
        unsigned char last = 0;
    };
    const auto write = [](void* cookie, const char* bytes, size_t size) {
        Terminal& terminal = *static_cast<Terminal*>(cookie);
        std::string text(bytes, size);
        for (char& byte : text) {
            const unsigned char c = byte;
            if ((c < 32 || c == 127) && c != '\n' && c != '\t') byte = '?';
            if (terminal.last == 0xC2 && c >= 0x80 && c < 0xA0) byte = char(0xBF);   // the second set of control characters becomes "¿"
            terminal.last = c;
        }
        return ssize_t(std::fwrite(text.data(), 1, size, terminal.plain));
    };
    FILE* guarded = fopencookie(new Terminal{stream}, "w", {nullptr, write, nullptr, nullptr});
    if (!guarded) return;
    for (FILE* one : {stream, guarded}) std::setvbuf(one, nullptr, _IONBF, 0);
    stream = guarded;
}
}

int main(int count, char** arguments) {
    setEnvironmentOnce(arguments);
    guardTerminal(stdout);
    guardTerminal(stderr);
    const int status = runCommandLine({arguments + 1, arguments + count});
    view3d::Renderer::endIfStarted();   // the graphics driver is gone before the program's own objects
    return status;
}
