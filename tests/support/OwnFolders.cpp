#include "core/base/OutputFile.h"

#include <cstdlib>

// Tests neither see nor change the settings, scans and secrets of the person who runs them.
namespace {
struct OwnFolders {
    TemporaryFolder home;
    OwnFolders() {
        if (std::getenv("OWN_FOLDERS")) return;  // started by another test
        setenv("OWN_FOLDERS", "1", 1);
        setenv("XDG_CONFIG_HOME", (home.path() / "config").c_str(), 1);
        setenv("XDG_DOCUMENTS_DIR", (home.path() / "documents").c_str(), 1);
        setenv("XDG_DATA_HOME", (home.path() / "data").c_str(), 1);
        setenv("XDG_RUNTIME_DIR", (home.path() / "run").c_str(), 1);
        std::filesystem::create_directory(home.path() / "run");
        std::filesystem::permissions(home.path() / "run", std::filesystem::perms::owner_all);
        setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
    }
} ownFolders;
}
