#pragma once

#include "core/base/Result.h"

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

namespace net {

/// Runs another program without a shell, hears nothing of what it prints, and waits at most `seconds` for its end.
/// A program that still runs by then counts as a success and goes on.
Result<void> runProgram(const std::vector<std::string>& command, double seconds);

/// Opens an address in the user's browser; nothing but a web address. Returns at once; `done` runs on the main queue.
void openInBrowser(const std::string& address, std::function<void(const Result<void>&)> done = {});
/// The same for a page that this program wrote, "….html".
void openPageInBrowser(const std::filesystem::path& page, std::function<void(const Result<void>&)> done = {});
}
