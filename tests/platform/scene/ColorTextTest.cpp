/*
 * Turns hex text into colours and back, by a table of texts with the colour or error expected and
 * by a sweep over byte values. Reading depends on the number of characters after the hash mark,
 * writing on whether alpha is asked for.
 */
#include "platform/scene/ColorText.h"

#include <gtest/gtest.h>

using namespace view3d;

TEST(ColorText, IsReadByItsLength) {
    using enum UIColorInputError;
    // Three or four characters give one digit to a channel, as in 8 / 15, and six or eight give
    // two, as in 128 / 255. Scanning stops at the first character that isn't hex, while the length
    // still counts them all: "#Fü2" has three characters and the value 15, which is full blue.
    const struct { const char* text; std::variant<Color, UIColorInputError> read; } cases[] = {
        {"#FFF", Color{1, 1, 1, 1}}, {"#0008", Color{0, 0, 0, 8 / 15.f}}, {"#FF0000", Color{1, 0, 0, 1}}, {"#ff000080", Color{1, 0, 0, 128 / 255.f}},
        {"#1G2", Color{0, 0, 1 / 15.f, 1}},   // the digit 1 alone counts
        {"#0xF", Color{0, 0, 1, 1}}, {"#  F", Color{0, 0, 1, 1}}, {"#Fü2", Color{0, 0, 1, 1}},
        {"FFF", missingHashMarkAsPrefix}, {"", missingHashMarkAsPrefix}, {"#GGG", unableToScanHexValue}, {"#", unableToScanHexValue},
        {"#12345", mismatchedHexStringLength}, {"#123456789", mismatchedHexStringLength}};
    for (const auto& c : cases) EXPECT_TRUE(parsingHexString(c.text) == c.read) << c.text;
    // The text can't be read, so the colour passed along comes back.
    EXPECT_EQ(hexString("red", Color{0, 1, 0}), (Color{0, 1, 0}));
}

TEST(ColorText, GoesRound) {
    for (uint32_t value = 0; value < 256; ++value) {
        // Green runs against the others, so swapped channels show: 1 gives #01FE0101.
        const uint32_t packed = value << 24 | (255 - value) << 16 | value << 8 | value;
        char text[10];
        std::snprintf(text, sizeof text, "#%08X", packed);
        EXPECT_EQ(hexStringOrEmpty(packed32(packed), true), text);
    }
    // Half of 255 is 127.5, which is cut to 127, or 7F, not rounded up. Alpha is left out.
    EXPECT_EQ(hexStringOrEmpty({0.5f, 0, 1, 0.2f}, false), "#7F00FF");
    EXPECT_EQ(hexStringOrEmpty({1.01f, 0, 0}, false), "");
    EXPECT_EQ(hexStringOrEmpty({NAN, 0, 0}, false), "");
}
