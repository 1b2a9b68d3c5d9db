#include "app/screens.h"

#include "app/shell/Form.h"
#include "app/shell/Shell.h"

const std::vector<NamedScreen>& namedScreens() {
    static const std::vector<NamedScreen> all{
        {"settings", [](const std::filesystem::path&) { Shell::get().push(new FormScreen("Settings")); }},
    };
    return all;
}

void openFirstScreen() { namedScreens()[0].open({}); }
