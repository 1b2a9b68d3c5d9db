#include "core/base/FileName.h"

std::string extensionOf(const std::filesystem::path& file) {
    std::string extension = file.extension();
    for (char& letter : extension) if (letter >= 'A' && letter <= 'Z') letter = char(letter - 'A' + 'a');   // others belong to longer characters
    return extension;
}
