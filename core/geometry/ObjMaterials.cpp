#include "core/geometry/ObjMaterials.h"

#include "core/base/Fence.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"

#include <algorithm>
#include <unordered_map>

namespace fs = std::filesystem;

namespace {
constexpr std::string_view blanks = " \t\r";

std::string_view trimmed(std::string_view text) {
    const size_t begin = std::min(text.find_first_not_of(blanks), text.size());
    return text.substr(begin, text.find_last_not_of(blanks) + 1 - begin);
}

std::string_view takeWord(std::string_view& rest) {
    const size_t length = std::min(rest.find_first_of(blanks), rest.size());
    const std::string_view word = rest.substr(0, length);
    rest = trimmed(rest.substr(length));
    return word;
}

/// What follows the options in "map_Kd -s 1 1 1 -clamp on picture.jpg".
std::string_view withoutOptions(std::string_view text) {
    while (text.starts_with('-')) {
        const std::string_view option = takeWord(text);
        const bool vector = option == "-o" || option == "-s" || option == "-t";
        for (int i = 0; i < (vector ? 3 : option == "-mm" ? 2 : 1) && text.find_first_of(blanks) != text.npos; ++i)
            if (i == 0 || text.find_first_not_of("+-.0123456789eE") == text.find_first_of(blanks)) takeWord(text);
    }
    return text;
}

void parse(std::string_view text, ObjText& content, std::unordered_map<std::string, size_t>& numbers) {
    ObjMaterial* material = nullptr;
    while (!text.empty()) {
        const size_t end = std::min(text.find('\n'), text.size());
        std::string_view line = trimmed(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
        const std::string_view key = takeWord(line);
        if (key == "newmtl") {
            auto [entry, isNew] = numbers.try_emplace(std::string(line), content.materials.size());
            if (isNew) content.materials.push_back({std::string(line), {}});
            material = &content.materials[entry->second];
        } else if (key == "map_Kd" && material) {
            material->picture = withoutOptions(line);
        }
    }
}
}

Result<fs::path> fileBeside(const fs::path& model, const std::string& name) {
    auto file = inside(fs::absolute(model).parent_path(), name);
    if (!file) return Failure{"The model names a file outside its folder: \"" + name + "\""};
    if (auto opened = InputFile::open(*file); !opened) return opened.failure();
    return file;
}

void readMaterials(const fs::path& model, ObjText& content) {
    std::unordered_map<std::string, size_t> numbers;
    for (size_t i = 0; i < content.materials.size(); ++i) numbers.emplace(content.materials[i].name, i);
    // The rest of the line is one name with blanks, or several names.
    auto read = [&](const std::string& name) -> Result<void> {
        auto file = fileBeside(model, name);
        if (!file) return file.failure();
        auto text = MappedFile::open(*file);
        if (!text) return text.failure();
        parse(text->text(), content, numbers);
        return {};
    };
    const auto whole = read(content.materialLibrary);
    if (whole) return;
    bool found = false;
    for (std::string_view rest = content.materialLibrary; !rest.empty();) found |= bool(read(std::string(takeWord(rest))));
    if (!found) logLine("WARNING: " + whole.reason());
}
