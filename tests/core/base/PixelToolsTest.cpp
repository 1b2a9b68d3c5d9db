/*
 * Checks cropping, straightening, conversion of bytes and matrices, and the counting of characters
 * on inputs small enough to work out by hand. Most of the picture tests start from the same
 * generated pattern, in which a shifted, swapped or turned pixel shows. Conversions are tested by
 * going there and back, and impossible sizes, corners or ranges must be refused.
 */
#include "core/base/CharacterText.h"
#include "core/base/PixelTools.h"
#include "core/base/PixelsMat.h"

#include <gtest/gtest.h>

/// No two pixels are alike.
static Pixels8 picture(int width, int height, int channels) {
    Pixels8 made(width, height, channels);
    // 7 shares no factor with 256, so values repeat only after 256 bytes. The largest picture made
    // here has 9 * 6 * 3 = 162.
    for (size_t i = 0; i < made.data.size(); ++i) made.data[i] = uint8_t(i * 7);
    return made;
}

TEST(PixelTools, CropsOnlyWhatIsThere) {
    const Pixels8 image = picture(6, 4, 3);
    const auto part = cropped(image, {2, 1, 4, 3});
    ASSERT_TRUE(part);
    EXPECT_EQ(part->width, 4);
    EXPECT_EQ(part->at(3, 2, 1), image.at(5, 3, 1));
    // A rectangle must lie wholly inside and have an area; it is not trimmed to fit. The last one
    // would overflow if its left edge and width were added as 32 bit numbers.
    for (const PixelRect& beyond : {PixelRect{3, 1, 4, 3}, {2, 2, 4, 3}, {-1, 0, 2, 2}, {0, 0, 0, 2}, {2, 0, INT32_MAX, 2}}) EXPECT_FALSE(cropped(image, beyond));
}

TEST(PixelTools, StraightensWhatWasSeenAtAnAngle) {
    const Pixels8 image = picture(9, 6, 3);
    // Corners go upper left, upper right, lower left, lower right, and are measured at the edges
    // of pixels. The whole picture therefore spans 0 to 9 and not 0 to 8.
    EXPECT_EQ(perspectiveCorrectedImage(image, {{{0, 0}, {9, 0}, {0, 6}, {9, 6}}}), image);
    EXPECT_EQ(perspectiveCorrectedImage(image, {{{2, 1}, {6, 1}, {2, 4}, {6, 4}}}), cropped(image, {2, 1, 4, 3}));
    // The result's upper left corner is taken from the lower left one of the picture, which makes
    // a quarter turn clockwise.
    EXPECT_EQ(perspectiveCorrectedImage(image, {{{0, 6}, {0, 0}, {9, 6}, {9, 0}}}), rotated(image, 1));

    // A chequered floor that runs into the distance: its squares are equally large again.
    Pixels8 floor(200, 200, 1);
    auto depth = [](int y) { return 1 / (0.25 + 0.75 * (y + 0.5) / 200); };   // 1 at the lower edge, 4 at the upper one
    for (int y = 0; y < 200; ++y)
        for (int x = 0; x < 200; ++x) {
            // The chosen corners enclose 4 by 4 squares: half the width is 100 * 1 / 50 = 2 at the
            // lower edge and 25 * 4 / 50 = 2 at the upper one, while "along" runs from 0 to 4.
            // Adding 10 below keeps the sum positive, as "across" goes down to -8 and a negative
            // remainder would upset the pattern.
            const double across = (x + 0.5 - 100) * depth(y) / 50, along = (depth(y) - 1) / 3 * 4;
            floor.at(x, y) = (int(std::floor(across + 10)) + int(along)) % 2 ? 255 : 0;
        }
    const auto seen = perspectiveCorrectedImage(floor, {{{75, 0}, {125, 0}, {0, 200}, {200, 200}}});
    ASSERT_TRUE(seen);
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column)
            EXPECT_EQ(seen->at((2 * column + 1) * seen->width / 8, (2 * row + 1) * seen->height / 8), (column + 3 - row) % 2 ? 255 : 0) << column << " " << row;

    const Eigen::Vector2f a(0, 0), b(9, 0), c(0, 6), d(9, 6);
    // In turn: corners that cross over, two that coincide, a shape without area, one that is not a
    // number, and one absurdly far away.
    for (const std::array<Eigen::Vector2f, 4>& none : {std::array{a, b, d, c}, {a, a, c, d}, {a, b, a, b}, {a, Eigen::Vector2f(NAN, 0), c, d}, {a, Eigen::Vector2f(1e6f, 0), c, d}})
        EXPECT_FALSE(perspectiveCorrectedImage(image, none));
}

TEST(PixelTools, BytesHaveTheirColoursMultipliedByAlpha) {
    Pixels8 image(3, 1, 4);
    image.data = {200, 100, 0, 255, 200, 100, 0, 128, 200, 100, 0, 0};
    const std::vector<uint8_t> bytes = rgbaBytes(image);
    // The middle pixel has 200 * 128 / 255 = 100.4, stored as 100. Going back gives 100 * 255 /
    // 128 = 199.2, hence the tolerance of 1 below. Where alpha is 0 the colour is lost for good.
    EXPECT_EQ(bytes, (std::vector<uint8_t>{200, 100, 0, 255, 100, 50, 0, 128, 0, 0, 0, 0}));
    const auto back = fromRGBABytes(bytes, 3, 1);
    ASSERT_TRUE(back);
    EXPECT_NEAR(back->at(1, 0, 0), 200, 1);
    EXPECT_EQ(rgbaBytes(*back), bytes);
    EXPECT_FALSE(fromRGBABytes(bytes, 4, 1));
    // A negative height must be refused before it is multiplied into a size.
    EXPECT_FALSE(fromGrayBytes(bytes, 3, -1));
}

TEST(PixelTools, MatricesGoRound) {
    const Pixels8 colours = picture(5, 3, 3);
    const cv::Mat four = cvMat(colours);
    EXPECT_EQ(four.type(), CV_8UC4);
    EXPECT_EQ(withChannels(imageWithCVMat<uint8_t>(four), 3), colours);
    EXPECT_EQ(imageWithCVMat<uint8_t>(cvMatGray(colours)), withChannels(colours, 1));
    const PixelsF depth(4, 2, 1, 1.5f);
    EXPECT_EQ(cvMatFloatGray(depth).type(), CV_32FC1);
    EXPECT_EQ(imageWithCVMat<float>(cvMatFloatGray(depth)), depth);
    EXPECT_EQ(imageWithCVMat<uint8_t>(four(cv::Rect(1, 1, 3, 2))).at(0, 0, 2), colours.at(1, 1, 2));   // rows of a part lie apart
}

TEST(CharacterText, CountsWhatReadersTakeForOne) {
    const std::string text = "a\u0308b👩‍👩‍👧🇩🇪\xFFz";   // ä of two signs, a family, a flag, a stray byte
    // The last entry is the end of the text, so six characters have seven starts. The family takes
    // 18 bytes, from 4 to 22: three signs of 4 and two joiners of 3.
    EXPECT_EQ(characterStarts(text), (std::vector<size_t>{0, 3, 4, 22, 30, 31, 32}));
    EXPECT_EQ(substring(text, 0, 1), "a\u0308");
    EXPECT_EQ(substring(text, 2, 4), "👩‍👩‍👧🇩🇪");
    EXPECT_EQ(suffix(text, 5), "z");
    // Starting at the end gives an empty text; only a start beyond it throws.
    EXPECT_EQ(suffix(text, 6), "");
    EXPECT_THROW(suffix(text, 7), std::out_of_range);
    EXPECT_THROW(substring(text, 2, 1), std::out_of_range);
    EXPECT_EQ(characterStarts(""), std::vector<size_t>{0});
}
