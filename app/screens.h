#pragma once

#include <filesystem>
#include <string>
#include <vector>

/// A screen that `orvalis screen NAME` opens, so that its picture can be looked at.
struct NamedScreen {
    std::string name;
    /// Pushes or presents it on Shell. `scan` is empty when none was named. Throws a sentence for the user.
    void (*open)(const std::filesystem::path& scan);
};

/// One line for each screen, in app/screens.cpp.
const std::vector<NamedScreen>& namedScreens();

/// What the window shows first.
void openFirstScreen();
