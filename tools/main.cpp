#include "platform/scene/Renderer.h"
#include "tools/Command.h"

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
}

int main(int count, char** arguments) {
    setEnvironmentOnce(arguments);
    const int status = runCommandLine({arguments + 1, arguments + count});
    view3d::Renderer::endIfStarted();   // the graphics driver is gone before the program's own objects
    return status;
}
