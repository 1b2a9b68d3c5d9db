/*
 * Turns hexadecimal text into colours and back. Parsing reads the digits into one whole number,
 * and the count of characters after "#" decides which packed form that number has. Failures travel
 * as values of the variant; the two convenience functions replace them with a fallback colour or
 * an empty string.
 */
#include "platform/scene/ColorText.h"

#include "core/base/CharacterText.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

namespace view3d {

// 0xF80 becomes 0xF800; the empty last digit reads as alpha 0, which withAlpha then replaces.
Color packed12(uint16_t rgb, float alpha) { return packed16(uint16_t(rgb << 4)).withAlpha(alpha); }
Color packed24(uint32_t rgb, float alpha) { return packed32(rgb << 8).withAlpha(alpha); }

Color packed16(uint16_t rgba) {
    // Dividing by 15 gives a digit the value of its double: 8 / 15 equals 0x88 / 255.
    auto part = [&](int shift) { return float(rgba >> shift & 15) / 15; };
    return {part(12), part(8), part(4), part(0)};
}

Color packed32(uint32_t rgba) {
    auto part = [&](int shift) { return float(rgba >> shift & 255) / 255; };
    return {part(24), part(16), part(8), part(0)};
}

std::variant<Color, UIColorInputError> parsingHexString(std::string_view text) {
    if (!text.starts_with('#')) return UIColorInputError::missingHashMarkAsPrefix;
    text.remove_prefix(1);
    // Nothing but blanks leaves no digits, which from_chars reports as invalid_argument.
    std::string_view digits = text.substr(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
    if (digits.size() > 2 && (digits.starts_with("0x") || digits.starts_with("0X"))) digits.remove_prefix(2);
    uint32_t value = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, 16);
    // Overflow passes here: it takes more than eight digits, and such a text fails by its length
    // below.
    if (error == std::errc::invalid_argument) return UIColorInputError::unableToScanHexValue;
    // Blanks, a leading 0x and trailing characters count too: "#12G" has three, so its 0x12 is
    // read as 0x012.
    switch (characterStarts(text).size() - 1) {
        case 3: return packed12(uint16_t(value));
        case 4: return packed16(uint16_t(value));
        case 6: return packed24(value);
        case 8: return packed32(value);
        default: return UIColorInputError::mismatchedHexStringLength;
    }
}

Color hexString(std::string_view text, const Color& fallback) {
    const auto parsed = parsingHexString(text);
    const Color* color = std::get_if<Color>(&parsed);
    return color ? *color : fallback;
}

std::variant<std::string, UIColorInputError> hexString(const Color& color, bool includeAlpha) {
    // An alpha that isn't written isn't tested. The negated comparison also refuses NaN.
    for (float part : {color.red, color.green, color.blue, includeAlpha ? color.alpha : 0})
        if (!(part >= 0 && part <= 1)) return UIColorInputError::unableToOutputHexStringForWideDisplayColor;
    // Cuts off rather than rounds: 0.5 gives 127, written 7F.
    auto byte = [](float part) { return unsigned(part * 255); };
    char text[10];
    const int size = std::snprintf(text, sizeof text, "#%02X%02X%02X", byte(color.red), byte(color.green), byte(color.blue));
    // Starts at the closing zero of the first seven characters; nine characters and a new zero
    // fill the ten bytes.
    if (includeAlpha) std::snprintf(text + size, sizeof text - size_t(size), "%02X", byte(color.alpha));
    return std::string(text);
}

std::string hexStringOrEmpty(const Color& color, bool includeAlpha) {
    auto text = hexString(color, includeAlpha);
    return text.index() == 0 ? std::get<0>(std::move(text)) : std::string();
}

}
