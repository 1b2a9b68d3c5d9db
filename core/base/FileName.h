#pragma once

#include <filesystem>
#include <string>

/// How a file's name ends, in small letters: ".obj" for "Model.OBJ". Empty without an ending.
std::string extensionOf(const std::filesystem::path& file);
