#pragma once

#include <string>

/// A message as people may see it: of a file that is still being made it tells the name, not the hidden place.
std::string withoutWorkingPaths(std::string message);
