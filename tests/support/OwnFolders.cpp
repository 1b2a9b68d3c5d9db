#include "core/base/OutputFile.h"

#include <cstdlib>

// Tests neither see nor change the settings and scans of the person who runs them.
namespace {
struct OwnFolders {
    TemporaryFolder home;
    OwnFolders() {
        setenv("XDG_CONFIG_HOME", (home.path() / "config").c_str(), 1);
        setenv("XDG_DOCUMENTS_DIR", (home.path() / "documents").c_str(), 1);
    }
} ownFolders;
}
