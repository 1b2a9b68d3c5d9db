/*
 * Compares the image tools with slow but plain calculations of the same results. Small noise
 * images and hand-picked pixels cover the middle, the borders and odd sizes, where a fast version
 * is most likely to differ. Positions outside an image take the nearest pixel inside it.
 */
#include "core/scene/ImageTools.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace {
template <class T>
Pixels<T> noise(int width, int height, int channels, double scale) {
    // The fixed seed gives the same noise in each run, so a failure can be repeated.
    std::mt19937 random(3);
    Pixels<T> image(width, height, channels);
    for (T& value : image.data) value = T(double(random() % 256) * scale);
    return image;
}
}

TEST(ImageTools, GreyOfEveryKind) {
    Pixels8 pixel(1, 1, 4);
    pixel.data = {200, 100, 30, 77};
    // For example, lightness is (200 + 30) / 2 = 115 and the average is 330 / 3 = 110. The fourth
    // channel, 77, must come through unchanged.
    for (auto [type, grey] : {std::pair{image::DESATURATE_MAXIMUM, 200}, {image::DESATURATE_LIGHTNESS, 115}, {image::DESATURATE_LUMINOSITY, 116},
                              {image::DESATURATE_LUMINANCE, 122}, {image::DESATURATE_AVERAGE, 110}})
        EXPECT_EQ(image::desaturate(pixel, type).data, (std::vector<uint8_t>{uint8_t(grey), 77}));
    EXPECT_THROW(image::desaturate(Pixels8(1, 1, 1), image::DESATURATE_AVERAGE), std::invalid_argument);
    EXPECT_THROW(image::desaturate(pixel, image::DesaturateType(5)), std::invalid_argument);
    EXPECT_THROW(image::desaturate(Pixels8(), image::DESATURATE_AVERAGE), std::invalid_argument);
}

TEST(ImageTools, BlurIsTheWeightedMeanOfAllAround) {
    const PixelsF image = noise<float>(31, 7, 2, 1 / 255.);   // lower than the bell is wide
    for (float sigma : {0.7f, 2.f, 3.1f}) {
        const PixelsF blurred = image::blur_gaussian(image, sigma);
        // For sigma 3.1 this is 9, a window of 19 rows over an image of 7, so both borders are
        // passed at once.
        const int reach = int(std::ceil(2.884f * sigma));
        for (auto [x, y, c] : {std::array{0, 0, 0}, {30, 6, 1}, {15, 3, 0}, {2, 5, 1}}) {
            double sum = 0, weights = 0;
            for (int dy = -reach; dy <= reach; ++dy)
                for (int dx = -reach; dx <= reach; ++dx) {
                    // The weight is a product of one part in x and one in y, so blurring rows and
                    // then columns must give the same mean.
                    const double weight = std::exp(-(dx * dx + dy * dy) / (2. * sigma * sigma));
                    sum += weight * image.at(std::clamp(x + dx, 0, 30), std::clamp(y + dy, 0, 6), c), weights += weight;
                }
            EXPECT_NEAR(blurred.at(x, y, c), sum / weights, 1e-5);
        }
    }
    // So narrow a bell gives the image back exactly, without rounding.
    EXPECT_EQ(image::blur_gaussian(image, 0.1f), image);
}

TEST(ImageTools, HalvesAndDoubles) {
    const Pixels8 odd = noise<uint8_t>(5, 3, 1, 1);
    const Pixels8 half = image::rescale_half_size(odd);
    EXPECT_EQ(half.width, 3);
    EXPECT_EQ(half.height, 2);
    // Adding 2 before the division rounds to the nearest: a sum of 7 gives 2, not 1.
    EXPECT_EQ(half.at(0, 0), (odd.at(0, 0) + odd.at(1, 0) + odd.at(0, 1) + odd.at(1, 1) + 2) / 4);
    EXPECT_EQ(half.at(2, 0), (2 * odd.at(4, 0) + 2 * odd.at(4, 1) + 2) / 4);   // the last column stands for itself
    // In the corner one pixel stands for all four, and (4a + 2) / 4 is a again.
    EXPECT_EQ(half.at(2, 1), odd.at(4, 2));
    EXPECT_THROW(image::rescale_half_size(Pixels8(1, 9)), std::invalid_argument);

    const PixelsF image = noise<float>(9, 6, 1, 1), smaller = image::rescale_half_size_gaussian(image, 0.8660254f);
    EXPECT_EQ(smaller.width, 5);
    EXPECT_EQ(smaller.height, 3);
    for (auto [x, y] : {std::pair{1, 1}, {4, 2}, {0, 0}}) {
        double sum = 0, weights = 0;
        for (int dy = -1; dy <= 2; ++dy)
            for (int dx = -1; dx <= 2; ++dx) {
                // The new pixel's centre lies between old pixels 2x and 2x + 1, hence the 0.5. The
                // divisor is 2 · sigma² = 2 · 0.75.
                const double weight = std::exp(-((dx - 0.5) * (dx - 0.5) + (dy - 0.5) * (dy - 0.5)) / 1.5);
                sum += weight * image.at(std::clamp(2 * x + dx, 0, 8), std::clamp(2 * y + dy, 0, 5)), weights += weight;
            }
        EXPECT_NEAR(smaller.at(x, y), sum / weights, 1e-3);
    }
    const PixelsF larger = image::rescale_double_size_supersample(image);
    EXPECT_EQ(larger.at(6, 4), image.at(3, 2));
    // Even positions copy a pixel and odd ones take the mean of two neighbours. Column 17 has no
    // right neighbour, so it repeats column 8.
    EXPECT_EQ(larger.at(7, 4), (image.at(3, 2) + image.at(4, 2)) / 2);
    EXPECT_EQ(larger.at(17, 11), image.at(8, 5));
}

TEST(ImageTools, SumsOfBoxes) {
    const Pixels8 image = noise<uint8_t>(12, 9, 3, 1);
    const Pixels<int64_t> sums = image::integral_image(image);
    int64_t box = 0;
    for (int y = 3; y <= 7; ++y)
        for (int x = 2; x <= 10; ++x) box += image.at(x, y, 1);
    // Each sum includes its own row and column, so the parts to subtract end at column 1 and row
    // 2. Their common corner is taken off twice and added once.
    EXPECT_EQ(sums.at(10, 7, 1) - sums.at(1, 7, 1) - sums.at(10, 2, 1) + sums.at(1, 2, 1), box);
}
