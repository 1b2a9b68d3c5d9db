#pragma once

#include "platform/scene/Renderer.h"

#include <string_view>
#include <variant>

// For colours that a person types; no setting takes one yet.

namespace view3d {

/// What can be wrong with a colour's text.
enum class UIColorInputError {
    missingHashMarkAsPrefix,
    unableToScanHexValue,
    mismatchedHexStringLength,                       ///< neither 3, 4, 6 nor 8 characters follow "#"
    unableToOutputHexStringForWideDisplayColor,      ///< a part of the colour lies outside 0 to 1
};

// Colours from whole numbers, the first digit being red.
Color packed12(uint16_t rgb, float alpha = 1);   ///< 0xRGB
Color packed16(uint16_t rgba);                   ///< 0xRGBA
Color packed24(uint32_t rgb, float alpha = 1);   ///< 0xRRGGBB
Color packed32(uint32_t rgba);                   ///< 0xRRGGBBAA

/// The colour that "#RGB", "#RGBA", "#RRGGBB" or "#RRGGBBAA" names. Of digits followed by something else the digits count.
std::variant<Color, UIColorInputError> parsingHexString(std::string_view text);
/// The same, or `fallback`.
Color hexString(std::string_view text, const Color& fallback);

/// "#RRGGBB", or with alpha "#RRGGBBAA".
std::variant<std::string, UIColorInputError> hexString(const Color& color, bool includeAlpha);
std::string hexStringOrEmpty(const Color& color, bool includeAlpha);

}
