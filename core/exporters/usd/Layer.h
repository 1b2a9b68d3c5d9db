#pragma once

#include "core/base/Result.h"

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

/// A USD layer in memory, as far as our models need it.
namespace usd {

struct Token { std::string text; };
struct Asset { std::string path; };          ///< a file beside the layer
using Floats = std::vector<float>;           ///< the components of one vector, or of all vectors of an array
using Integers = std::vector<int32_t>;       ///< an array
using Value = std::variant<std::monostate, bool, float, Token, Asset, Floats, Integers>;
using Strings = std::vector<std::pair<std::string, std::string>>;  ///< a dictionary of texts

struct Attribute {
    std::string type;  ///< for instance "point3f[]"
    std::string name;
    bool uniform = false;
    Value value = {};
    std::string connection = {};     ///< path of another attribute, whose value counts
    std::string interpolation = {};  ///< of a primvar
};

struct Relationship {
    std::string name, target;
};

struct Prim {
    std::string type, name;
    std::string kind = {};
    Strings assetInfo = {};
    std::vector<std::string> apiSchemas = {};
    std::vector<std::variant<Attribute, Relationship>> properties = {};
    std::vector<Prim> children = {};
};

struct Layer {
    Strings customLayerData;
    std::string defaultPrim, upAxis;
    double metersPerUnit = 0.01;
    std::vector<Prim> prims;
};

/// How many floats one value of a type has: 3 for "point3f" and "point3f[]". 0: the type isn't known.
int componentsOf(std::string_view type);

/// Reads the text form ("#usda 1.0"). Anything that a layer in memory doesn't hold is a failure that names its line.
Result<Layer> parseText(std::string_view text);

/// The binary form of a layer (a ".usdc" file).
Result<void> writeBinary(const Layer& layer, const std::filesystem::path& path);

}

/// Converts a layer from text to its binary form.
Result<void> convertUSDA(const std::filesystem::path& usda, const std::filesystem::path& usdc);
