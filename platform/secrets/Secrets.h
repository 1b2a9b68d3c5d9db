#pragma once

#include <optional>
#include <string>

/// Passwords and tokens, in the desktop's secret store. Without one they last until the program ends.
/// A locked store asks the user in a window of its own, so call none of these on the main thread of a window.
namespace secrets {

std::optional<std::string> read(const std::string& key);

/// False when it only holds until the program ends.
bool write(const std::string& key, const std::string& secret);

void remove(const std::string& key);
}
