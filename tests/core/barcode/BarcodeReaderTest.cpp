/*
 * Paints bar codes and renders a simulated card, then checks that the readers return the exact
 * text. The bars are computed digit by digit and turned about the middle of the picture, so a test
 * picks size and angle freely, while the card is seen through a simulated camera. Pictures without
 * a code, and looks that disagree, must yield nothing. The last test needs no picture: it hands
 * raw bytes to the function that cleans what was read.
 */
#include "core/barcode/BarcodeReader.h"

#include "core/base/OutputFile.h"
#include "platform/ar/simulated/SimulatedSensor.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {
/// An EAN-13 with `module` pixels a bar, on a white picture, turned by so many degrees.
Pixels8 barsOf(const std::string& digits, double module, double degrees) {
    static const char* left[] = {"0001101", "0011001", "0010011", "0111101", "0100011", "0110001", "0101111", "0111011", "0110111", "0001011"};
    static const char* sides[] = {"LLLLLL", "LLGLGG", "LLGGLG", "LLGGGL", "LGLLGG", "LGGLLG", "LGGGLL", "LGLGLG", "LGLGGL", "LGGLGL"};
    std::string bars = "101";
    for (size_t i = 1; i < 13; ++i) {
        std::string digit = left[digits[i] - '0'];
        // The first digit gets no bars of its own; it chooses which of the next six are mirrored.
        // For "4006381333931" row 4 is LGLLGG: the first 0 stays 0001101, while the second is
        // inverted to 1110010 and then reversed to 0100111.
        const bool right = i > 6, mirrored = !right && sides[digits[0] - '0'][i - 1] == 'G';
        if (right || mirrored) for (char& bar : digit) bar = bar == '0' ? '1' : '0';
        if (mirrored) digit = {digit.rbegin(), digit.rend()};
        if (i == 7) bars += "01010";
        bars += digit;
    }
    // Now 3 + 42 + 5 + 42 + 3 = 95 bars.
    bars += "101";
    Pixels8 picture(900, 900, 1, 235);
    const double c = std::cos(degrees * M_PI / 180), s = std::sin(degrees * M_PI / 180);
    for (int y = 0; y < picture.height; ++y)
        for (int x = 0; x < picture.width; ++x) {
            // Each pixel is turned back into the axes of the code: u counts bars from its left
            // edge, v counts pixels from its middle line. The picture's middle falls at u = 47.5,
            // and at 3 pixels a bar the code is 285 pixels wide.
            const double u = (c * (x - 450) + s * (y - 450)) / module + double(bars.size()) / 2, v = c * (y - 450) - s * (x - 450);
            if (std::abs(v) < 90 && u >= 0 && u < double(bars.size()) && bars[size_t(u)] == '1') picture.at(x, y) = 25;
        }
    return picture;
}

/// The card in the scene, from so many metres above it, seen at a slant.
Pixels8 card(float away, float slant) {
    static const auto scene = ar::SimulatedScene::named("foot", ar::SimulatedScene::Light::Plain);
    const Eigen::Vector3f middle(0.08f, 0, 0.42f), back(0, std::cos(slant), std::sin(slant)), right(1, 0, 0);
    Eigen::Matrix4f pose = Eigen::Matrix4f::Identity();
    // The camera looks along its negative z axis, so the third column points from the card back to
    // the camera, and a slant of 0 looks straight down.
    pose.block<3, 1>(0, 0) = right, pose.block<3, 1>(0, 1) = back.cross(right), pose.block<3, 1>(0, 2) = back, pose.block<3, 1>(0, 3) = middle + away * back;
    const Pixels8 colour = ar::SimulatedSensor(scene, {.width = 960, .height = 720, .imageNoise = 1}).colour(pose);
    Pixels8 grey(colour.width, colour.height);
    for (size_t i = 0; i < grey.data.size(); ++i) grey.data[i] = colour.data[3 * i + 1];
    return grey;
}
}

TEST(Barcode, OfSquaresIsReadFarOffAndAtASlant) {
    for (auto [away, slant] : {std::pair{0.4f, 0.f}, {1.2f, 0.3f}, {0.9f, 0.8f}}) EXPECT_EQ(readBarcode(card(away, slant)), "CARD 0042") << away << " m";
}

TEST(Barcode, OfBarsIsReadHoweverASinglePictureIsTurned) {
    EXPECT_EQ(readBarcode(barsOf("4006381333931", 3, 0)), "4006381333931");
    for (double degrees : {0., 20., 40., 70., 120., 200.}) EXPECT_EQ(readBarcodeWell(barsOf("4006381333931", 3, degrees)), "4006381333931") << degrees;
    for (const Pixels8& nothing : {Pixels8(), Pixels8(1, 1), Pixels8(3000, 2), Pixels8(500, 400, 1, 90)}) EXPECT_EQ(readBarcodeWell(nothing), std::nullopt);
}

TEST(Barcode, OfAPhotographAmongManyIsReadWhenTurned) {
    TemporaryFolder folder;
    // The blank picture comes first, so the search has to go on past a file that holds no code.
    std::vector<std::filesystem::path> files{folder.path() / "nothing.png", folder.path() / "turned.png"};
    ASSERT_TRUE(writePng(files[0], Pixels8(900, 900, 1, 235)));
    for (double degrees : {0., 25., 45., 155.}) {
        ASSERT_TRUE(writePng(files[1], barsOf("4006381333931", 3, degrees)));
        const auto code = findBarcode(files);
        ASSERT_TRUE(code) << degrees;
        EXPECT_EQ(*code, "4006381333931");
    }
}

TEST(Barcode, CountsWhenTwoLooksAgree) {
    const Pixels8 one = barsOf("4006381333931", 4, 0), other = barsOf("9780201379624", 4, 0), none(900, 900, 1, 235);
    BarcodeWatch watch;
    EXPECT_FALSE(watch.look(one));
    EXPECT_FALSE(watch.look(other));
    // The same code as two looks ago does not count, because another one was read in between.
    EXPECT_FALSE(watch.look(one));
    // A look that reads nothing gives no answer but does not wipe the last code either, so the
    // next look can agree with it.
    EXPECT_FALSE(watch.look(none));   // it moved through a blur
    EXPECT_EQ(watch.look(one), "4006381333931");
}

TEST(Barcode, TextIsKeptPlain) {
    // Control characters become spaces, runs of spaces shrink to one and the ends are trimmed.
    // Bytes that are not valid UTF-8 turn into U+FFFD one by one: ff, the three of the surrogate
    // ed a0 80, and c0 make five. The literals are split so that a hex escape does not swallow the
    // characters after it.
    for (auto [read, kept] : std::initializer_list<std::pair<std::string, std::string>>{
             {"A7 \xc3\xa4 \xe2\x82\xac \xf0\x9f\x91\xa3", "A7 \xc3\xa4 \xe2\x82\xac \xf0\x9f\x91\xa3"},
             {"\x1d" "01\x1d" "17\r\n", "01 17"},                               // separators of fields
             {"a\x1b[31m\xc2\x9b" "b", "a [31m b"},                             // steers a terminal
             {"\xe2\x80\xae" "fdp.exe", "fdp.exe"},                             // runs backwards
             {"x\xff\xed\xa0\x80\xc0", "x\xef\xbf\xbd\xef\xbf\xbd\xef\xbf\xbd\xef\xbf\xbd\xef\xbf\xbd"},
             {std::string(3, '\0') + " \n", ""}})
        EXPECT_EQ(plainCode(read), kept);
}
