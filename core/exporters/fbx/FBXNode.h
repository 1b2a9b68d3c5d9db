#pragma once

#include "core/base/Result.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

/// One typed value of a node, held as the file stores it.
struct FBXProperty {
    char type;             ///< C boolean, Y I L integers of 16, 32, 64 bits, F D floats, b i l f d arrays, S text, R bytes
    std::string data;      ///< without lengths
    uint32_t elements = 0; ///< of an array

    explicit FBXProperty(bool value);
    explicit FBXProperty(int32_t value);
    explicit FBXProperty(int64_t value);
    explicit FBXProperty(double value);
    /// Text may hold zero bytes.
    explicit FBXProperty(std::string_view text) : type('S'), data(text) {}
    explicit FBXProperty(const char* text) : FBXProperty(std::string_view(text)) {}
    explicit FBXProperty(const std::vector<int32_t>& values);
    explicit FBXProperty(const std::vector<double>& values);
    static FBXProperty raw(std::string bytes);

private:
    FBXProperty(char type, std::string data) : type(type), data(std::move(data)) {}
};

/// A node of an FBX document, written in the order in which its properties and children were added.
/// The root has no name and isn't written itself.
struct FBXNode {
    std::string name;
    std::vector<FBXProperty> properties;
    std::vector<std::unique_ptr<FBXNode>> children;

    FBXNode() = default;
    /// Adds a child. Throws std::runtime_error for a name of more than 255 bytes.
    template <class... Values>
    FBXNode& add(std::string_view childName, Values&&... values) {
        FBXNode& child = addNode(childName);
        (child.properties.emplace_back(std::forward<Values>(values)), ...);
        return child;
    }

private:
    FBXNode& addNode(std::string_view childName);
};

/// Writes the tree below `root` as a binary FBX file. A file past 4 GiB is refused.
Result<void> WriteFBXBinary(const FBXNode& root, const std::filesystem::path& path, uint32_t version);
