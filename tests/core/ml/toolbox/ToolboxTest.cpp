/*
 * Puts small computed pictures and arrays through the toolbox's resizing, conversion, prediction,
 * vector and box functions, and compares the results with values that can be worked out by hand.
 * The helpers make inputs from plain formulas, so an expected value is either read back from the
 * source or counted from its index. Refusals show as empty results, and where the wording matters
 * a log sink catches the message. Arrays here are views of the vectors they were made from, so
 * those vectors must outlive them.
 */
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/ml/toolbox/ArrayImages.h"
#include "core/ml/toolbox/BoundingBoxes.h"
#include "core/ml/toolbox/ModelImages.h"
#include "core/ml/toolbox/VectorMath.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

using namespace ml;

namespace {
/// Darker to the left and above; red, green and blue differ.
Pixels8 picture(int width, int height, int channels) {
    // The largest value below channel 3 is 99 + 49 + 80 = 228, so nothing wraps in a byte. At
    // (100, 150) of a 400 x 300 picture the channels hold 25 + 25 = 50, then 90 and 130; a swapped
    // channel or axis therefore shows.
    Pixels8 made(width, height, channels);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int c = 0; c < channels; ++c) made.at(x, y, c) = c == 3 ? 255 : uint8_t(100 * x / width + 50 * y / height + 40 * c);
    return made;
}

template <class T>
MultiArray arrayOf(const std::vector<T>& values, std::vector<int> shape, int type) {
    // Strides count elements, not bytes, with the last axis running fastest: the shape {2, 3, 4}
    // gets {12, 4, 1}. The loop goes from the back because a stride needs the one behind it, and
    // it does nothing for fewer than two axes.
    std::vector<int> strides(shape.size(), 1);
    for (size_t i = shape.size(); i-- > 1;) strides[i - 1] = strides[i] * shape[i];
    // The bytes are not copied. A temporary vector may be passed only where the array is used up
    // within the same expression.
    return {shape, strides, type, std::as_bytes(std::span(values))};
}
}

TEST(Toolbox, ResizesInFiveWays) {
    using enum ResizeFramework;
    // The frameworks read the wanted size differently. From 400 x 300, coreImage follows the width
    // alone (300 * 50 / 400 = 37.5, so 38), while imageIO fits the picture into the larger number
    // and does not enlarge it: 30 x 4000 leaves 400 x 300. For a zero side some refuse and others
    // keep the source size.
    const struct { int channels; int width, height; ResizeFramework framework; int newWidth, newHeight; } cases[] = {   // 0: nothing
        {3, 40, 40, uikit, 40, 40}, {3, 0, 40, uikit, 0, 0},
        {3, 50, 10, coreImage, 50, 38}, {3, 0, 10, coreImage, 0, 0},
        {3, 40, 40, coreGraphics, 40, 40}, {3, 500, 10, coreGraphics, 0, 0},
        {3, 40, 40, imageIO, 40, 30}, {3, 30, 4000, imageIO, 400, 300}, {3, 0, 0, imageIO, 400, 300},
        {3, 40, 40, accelerate, 40, 40}, {1, 40, 40, accelerate, 40, 40}, {4, 500, 200, accelerate, 500, 200}, {3, 0, 40, accelerate, 400, 300},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << int(c.framework) << ": " << c.width << " x " << c.height << ", channels " << c.channels);
        const Pixels8 source = picture(400, 300, c.channels);
        const auto result = resize(source, c.width, c.height, c.framework);
        // A wrong kind of answer ends the whole test here, because the lines below read the
        // result. An expected refusal just moves on to the next case.
        ASSERT_EQ(result.has_value(), c.newWidth > 0);
        if (!result) continue;
        EXPECT_EQ(result->width, c.newWidth);
        EXPECT_EQ(result->height, c.newHeight);
        EXPECT_EQ(result->channels, c.channels);
        // The point lies at a quarter of the width and half the height in both pictures, for
        // example (10, 15) in 40 x 30 and (100, 150) in the source. The slopes are gentle enough
        // that averaging and rounding stay within 2.
        for (int channel = 0; channel < c.channels; ++channel)   // the same picture
            EXPECT_NEAR(result->at(result->width / 4, result->height / 2, channel), source.at(100, 150, channel), 2);
    }
    for (auto framework : {uikit, coreImage, coreGraphics, imageIO, accelerate}) EXPECT_FALSE(resize({}, 10, 10, framework));
}

TEST(Toolbox, PicturesBecomeBuffersAndBytesAndBack) {
    const Pixels8 colours = picture(8, 6, 3);
    const auto buffer = pixelBuffer(colours, 8, 6);
    ASSERT_TRUE(buffer);
    // Buffer channel 1 holds what is channel 0 in the picture, so the colour indices are shifted
    // by one.
    EXPECT_EQ(buffer->at(3, 2, 1), colours.at(3, 2, 0));   // the first byte is unused
    EXPECT_EQ(fromPixelBuffer(*buffer), colours);
    const auto gray = pixelBufferGray(colours, 4, 4);
    ASSERT_TRUE(gray);
    EXPECT_EQ(gray->data.size(), 16u);
    // A gray buffer comes back as it is, with one channel and its new size.
    EXPECT_EQ(fromPixelBuffer(*gray), gray);
    EXPECT_FALSE(pixelBuffer({}, 4, 4));

    const auto bytes = pixelData(colours);
    ASSERT_TRUE(bytes);
    const auto back = fromByteArrayRGBA(*bytes, 8, 6);
    ASSERT_TRUE(back);
    EXPECT_EQ(pixelData(*back), bytes);
    EXPECT_EQ(fromByteArrayRGBA(*bytes, 8, 6, 1)->width, 6);
    // Four bytes for each of 8 x 6 pixels make 192, so 191 are refused. As gray the same bytes
    // suffice for 8 x 24 = 192 but not for 8 x 25 = 200, and a negative width must not slip
    // through the size check.
    EXPECT_FALSE(fromByteArrayRGBA(std::span(*bytes).first(8 * 6 * 4 - 1), 8, 6));
    EXPECT_FALSE(fromByteArrayGray(*bytes, 8, 25));
    EXPECT_TRUE(fromByteArrayGray(*bytes, 8, 24));
    EXPECT_FALSE(fromByteArrayGray(*bytes, -8, 6));
    EXPECT_FALSE(pixelData({}));
}

TEST(Toolbox, PicturesBecomeInputs) {
    TemporaryFolder folder;
    // Sizes are given as width, height and channels, while the tensor's shape runs the other way,
    // with channels before height before width and a leading 1.
    const ModelInputs inputs{{"image", {4, 2, 3}}, {"gray", {4, 2, 1}}};
    const Pixels8 colours = picture(4, 2, 3);
    const auto input = fromImage(colours, inputs, "image");
    ASSERT_TRUE(input);
    EXPECT_EQ(input->shape, (std::vector{1, 3, 2, 4}));
    // Values lie plane after plane: channel 1 skips 2 * 4 = 8 values, row 1 skips 4 more and
    // column 3 gives index 15.
    EXPECT_EQ(input->values[8 + 4 + 3], colours.at(3, 1, 1));
    // Three turns made beforehand and the one asked for here add up to a full round of four, so
    // the values must match the upright picture's.
    EXPECT_EQ(fromImage(rotated(colours, 3), inputs, "image", 1)->values, input->values);
    EXPECT_EQ(fromImage(colours, inputs, "gray")->values.size(), 8u);
    EXPECT_FALSE(fromImage({}, inputs, "image"));
    // PNG loses nothing, which is why the values read from the file can be compared exactly.
    ASSERT_TRUE(writePng(folder.path() / "a.png", colours));
    EXPECT_EQ(fromImageURL(folder.path() / "a.png", inputs, "image")->values, input->values);

    // The sink keeps the last line and writes into a local string, so the former sink has to be
    // back before that string goes away. The checks in between are EXPECTs, which do not leave the
    // test early.
    std::string log;
    const LogSink before = setLogSink([&](std::string_view line) { log = line; });
    EXPECT_FALSE(fromImage(colours, inputs, "none"));
    EXPECT_EQ(log, "Error: could not get image constraint for input named 'none'");
    EXPECT_FALSE(fromImageURL("/none.png", inputs, "image"));
    EXPECT_EQ(log, "Error: could not get feature value for image at '/none.png'");
    setLogSink(before);
}

TEST(Toolbox, PredictionsFollowAStream) {
    const std::vector<Prediction> seen{{"c", 0.2}, {"a", 0.7}};
    // Asking for more than there is gives the whole list, in the order it came: 0.2 stays before
    // 0.7. Sorting by value is left to topByValue.
    EXPECT_EQ(top(9, seen), seen);
    EXPECT_TRUE(top(0, seen).empty());
    EXPECT_EQ(topByValue(2, {{"a", 0.2}, {"b", 0.7}, {"c", 0.1}}), (std::vector<Prediction>{{"b", 0.7}, {"a", 0.2}}));

    // Each call of inputs() makes a new stream with its own counter, which yields 0, 1, 2 and 3
    // and then ends with nullopt.
    auto inputs = [] { return [next = 0.f]() mutable { return next < 4 ? std::optional(Tensor{{1}, {next++}}) : std::nullopt; }; };
    // Fails for the input 1 and hands back the others unchanged, so an answer tells which input it
    // belongs to.
    const Predict predict = [](const Tensor& input) { return input.values[0] == 1 ? Result<Tensor>(Failure{"no"}) : Result<Tensor>(input); };
    // Drains a stream into a string, one digit for an answer and a dash for a failure. The streams
    // differ in type: one yields bare tensors, the others results that may hold a failure, hence
    // the choice at compile time.
    auto answers = [](auto stream) {
        std::string all;
        while (auto one = stream()) {
            if constexpr (std::is_same_v<decltype(one), std::optional<Tensor>>) all += std::to_string(int(one->values[0]));
            else all += *one ? std::to_string(int((*one)->values[0])) : "-";
        }
        return all;
    };
    // The failure at 1 is treated in three ways: passed on in its place, left out, or passed on as
    // the last answer, after which 2 and 3 are not delivered.
    EXPECT_EQ(answers(predictionResult(inputs(), predict)), "0-23");
    EXPECT_EQ(answers(compactPrediction(inputs(), predict)), "023");
    EXPECT_EQ(answers(tryPrediction(inputs(), predict)), "0-");
}

TEST(Toolbox, ArraysBecomePictures) {
    // The first six numbers cover values below 0, above 255 and with a fraction. Index 12, where a
    // third plane of 2 x 3 begins, is not a number, and a fourth plane would begin at index 18
    // with 2.
    const std::vector<float> values{0, 1, -5, 300, 254.9f, 100, 7, 8, 9, 10, 11, 12, NAN, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2};
    const std::vector<double> doubles(values.begin(), values.end());
    const std::vector<int32_t> integers{0, 1, -5, 300, 254, 100};
    // Shapes may cover less than the 24 values; {2, 3} reads the first six.
    const auto floats = [&](std::vector<int> shape) { return arrayOf(values, std::move(shape), MultiArray::float32); };
    using Bytes = std::vector<uint8_t>;

    const auto flat = toRawBytes(floats({2, 3}), {});
    ASSERT_TRUE(flat);
    EXPECT_EQ(flat->bytes, (Bytes{0, 1, 0, 255, 254, 100}));
    EXPECT_EQ(flat->width, 3);
    EXPECT_EQ(toRawBytes(arrayOf(doubles, {2, 3}, MultiArray::float64), {})->bytes, flat->bytes);
    EXPECT_EQ(toRawBytes(arrayOf(integers, {2, 3}, MultiArray::int32), {})->bytes, flat->bytes);
    // The range 0 to 510 is mapped to 0 to 255, which halves the numbers: 300 becomes 150 and 1
    // becomes 0.5, cut to 0. Below the range, -5 ends at 0.
    EXPECT_EQ(toRawBytes(arrayOf(integers, {2, 3}, MultiArray::int32), {.min = 0, .max = 510})->bytes, (Bytes{0, 0, 0, 150, 127, 50}));   // cut, not rounded

    const auto colours = toRawBytes(floats({3, 2, 3}), {});
    ASSERT_TRUE(colours);
    EXPECT_EQ(colours->channels, 3);
    // Planes are woven into four bytes a pixel. The first pixel takes indices 0, 6 and 12, the
    // second 1, 7 and 13, and each gets 255 as its fourth byte although channels says 3.
    EXPECT_EQ(Bytes(colours->bytes.begin(), colours->bytes.begin() + 8), (Bytes{0, 7, 0, 255, 1, 8, 1, 255}));   // no number becomes 0
    // With four planes the fourth byte comes from the array, here index 18, instead of the fixed
    // 255.
    EXPECT_EQ(toRawBytes(floats({4, 2, 3}), {})->bytes[3], 2);
    EXPECT_EQ(toRawBytes(floats({3, 2, 3}), {.channel = 1})->bytes, (Bytes{7, 8, 9, 10, 11, 12}));
    EXPECT_EQ(image(floats({3, 2, 3}), {.channel = 1})->channels, 1);
    // The axes name where channel, height and width are found. Read in the usual order this shape
    // would have two channels and be refused; with axis 2 as the channel, byte 1 is the second
    // number.
    EXPECT_EQ(toRawBytes(floats({2, 3, 3}), {.axes = std::array{2, 0, 1}})->bytes[1], 1);   // channels last
    EXPECT_EQ(imageFromPlanarFloat(floats({3, 2, 3}), 0, 255)->at(1, 0, 1), 8);

    std::string log;
    const LogSink before = setLogSink([&](std::string_view line) { log = line; });
    MultiArray unknown = floats({2, 3}), tooSmall = floats({2, 3});
    // Six floats need 24 bytes, so a view of 20 must be refused before anything is read past its
    // end.
    unknown.dataType = 7, tooSmall.data = tooSmall.data.first(20);
    const struct { MultiArray array; ArrayPicture what; const char* told; } refused[] = {
        {floats({5}), {}, "Cannot convert MLMultiArray of shape [5] to image"},
        {floats({2, 2, 3}), {}, "Expected channel dimension to have 1, 3, or 4 channels, got 2"},
        {floats({3, 2, 3}), {.channel = 3}, "Channel must be -1, or between 0 and 2"},
        {floats({3, 2, 3}), {.axes = std::array{0, 1, 3}}, "Invalid axes [0, 1, 3] for shape [3, 2, 3]"},
        {unknown, {}, "Unsupported data type 7"},
        {tooSmall, {}, "The memory of an array of shape [2, 3] is too small"},
    };
    for (const auto& r : refused) {
        EXPECT_FALSE(image(r.array, r.what));
        EXPECT_EQ(log, r.told);
    }
    EXPECT_FALSE(imageFromPlanarFloat(floats({2, 2, 3}), 0, 1));
    setLogSink(before);
}

TEST(Toolbox, VectorFunctions) {
    // Among equal values the first one wins.
    EXPECT_EQ(argmax(std::vector{1.f, 3.f, 3.f}), (std::pair{1, 3.f}));
    const double numbers[] = {1, 9, 2, 9, 5, 9};
    // With a step of 2 the function sees 1, 2 and 5 and has to pass over the nines. The index
    // counts steps, so it is 2 and not 4.
    EXPECT_EQ(argmax(numbers, 3, 2), (std::pair{2, 5.}));
    EXPECT_EQ(argmax(std::vector<int>()).first, -1);
    EXPECT_EQ(softmax({0, 0}), (std::vector{0.5f, 0.5f}));
    // exp(1000) is beyond a float, and dividing by such a sum would give no number. Relative to
    // the largest value the terms are exp(0) = 1 and exp(-1000), which is 0 as a float.
    EXPECT_EQ(softmax({1000, 0}), (std::vector{1.f, 0.f}));
    EXPECT_EQ(sigmoid(0.f), 0.5f);
    float pair[] = {0, 100};
    sigmoid(pair, 2);
    EXPECT_EQ(pair[0], 0.5f);
    EXPECT_EQ(pair[1], 1);
    EXPECT_EQ(clamp(7, 1, 5), 5);
    EXPECT_EQ(clamp(-7, 1, 5), 1);
    const std::vector<std::string> words{"b", "c", "a"};
    // The order lists which index comes first, second and third: "a" sits at 2, "b" at 0 and "c"
    // at 1. Gather then picks the words in that order.
    const auto order = argsort(words, std::less<>());
    EXPECT_EQ(order, (std::vector<size_t>{2, 0, 1}));
    EXPECT_EQ(gather(words, order), (std::vector<std::string>{"a", "b", "c"}));
}

TEST(Toolbox, BoxesOverlapAndSuppressEachOther) {
    const Rect unit{0, 0, 1, 1};
    // Touching edges and empty boxes count as no overlap, and a negative size spans the same
    // square from its other corner. The last box shares 0.5 of a union of 1.5, hence a third.
    const struct { Rect rect; float overlap; } overlaps[] = {
        {unit, 1}, {{1, 0, 1, 1}, 0}, {{3, 3, 1, 1}, 0}, {{0, 0, 0, 1}, 0}, {{0, 0, 1, 0.5}, 0.5f}, {{1, 1, -1, -1}, 1}, {{0.5, 0, 1, 1}, 1 / 3.f}};
    for (const auto& o : overlaps) {
        EXPECT_FLOAT_EQ(IOU(unit, o.rect), o.overlap);
        EXPECT_FLOAT_EQ(IOU(o.rect, unit), o.overlap);
    }

    // Boxes 0 and 1 overlap by exactly 0.5, 2 and 3 coincide, and 4 stands alone with the highest
    // score. Boxes 1 and 2 tie at 0.9 and are expected in list order.
    const std::vector<BoundingBox> boxes{{0, 0.5f, unit}, {0, 0.9f, {0, 0, 1, 0.5}}, {1, 0.9f, {5, 5, 1, 1}}, {1, 0.3f, {5, 5, 1, 1}}, {7, 1, {9, 9, 1, 1}}};
    using Indices = std::vector<int>;
    // A box falls when its overlap with a better one is above the threshold, not equal to it: at
    // 0.5 box 0 stays, at 0.4 it goes, and at 1 even the duplicate stays. At -1 an overlap of 0 is
    // already too much, so the best box remains alone.
    const struct { float threshold; int most; Indices selected; } cases[] = {
        {0.5f, 9, {4, 1, 2, 0}}, {0.4f, 9, {4, 1, 2}}, {0.5f, 2, {4, 1}}, {0.5f, 0, {}}, {-1, 9, {4}}, {1, 9, {4, 1, 2, 0, 3}}};
    for (const auto& c : cases) EXPECT_EQ(nonMaxSuppression(boxes, c.threshold, c.most), c.selected) << c.threshold;
    // Just the listed boxes compete. The answer is ordered by score, 0.5 before 0.3, and gives
    // places in the full list.
    EXPECT_EQ(nonMaxSuppression(boxes, {3, 0}, 0.5f, 9), (Indices{0, 3}));
    // Class 7 lies outside the two classes asked for, so box 4 is missing despite its score. The
    // last two numbers limit the boxes per class and in total; the total is cut after the classes
    // are merged by score, which leaves 1, 2 and 0.
    EXPECT_EQ(nonMaxSuppressionMultiClass(2, boxes, 0.3f, 0.4f, 9, 9), (Indices{1, 2}));
    EXPECT_EQ(nonMaxSuppressionMultiClass(2, boxes, 0.2f, 1, 9, 3), (Indices{1, 2, 0}));
    EXPECT_EQ(nonMaxSuppressionMultiClass(2, boxes, 0.2f, 1, 1, 9), (Indices{1, 2}));
    EXPECT_TRUE(nonMaxSuppressionMultiClass(2, boxes, 0.2f, 1, 9, 0).empty());
}

TEST(Toolbox, ArraysChangeTheirShape) {
    std::vector<double> values(24);
    // Each value equals its own index, so place (x, y, z) holds 12x + 4y + z and a misplaced
    // element names where it came from.
    std::iota(values.begin(), values.end(), 0);
    const MultiArray array = arrayOf(values, {2, 3, 4}, MultiArray::float64);
    auto at = [](const MultiArray& a, std::vector<int> place) {
        size_t index = 0;
        for (size_t i = 0; i < place.size(); ++i) index += size_t(place[i] * a.strides[i]);
        double value;
        std::memcpy(&value, a.data.data() + index * sizeof value, sizeof value);
        return value;
    };
    const auto flat = reshapedSharingData(array, {6, 4});
    ASSERT_TRUE(flat);
    EXPECT_EQ(flat->strides, (std::vector{4, 1}));
    EXPECT_EQ(flat->data.data(), array.data.data());

    const auto turned = permutedAxes(array, {2, 0, 1});
    ASSERT_TRUE(turned);
    EXPECT_EQ(turned->shape, (std::vector{4, 2, 3}));
    for (int x = 0; x < 2; ++x)
        for (int y = 0; y < 3; ++y)
            for (int z = 0; z < 4; ++z) EXPECT_EQ(at(*turned, {z, x, y}), at(array, {x, y, z}));
    MultiArray column = array;   // every fourth number
    column.shape = {6}, column.strides = {4};
    // Six elements four apart are 0, 4, 8, 12, 16 and 20. Reading the array as if it were dense
    // would give 5 here.
    EXPECT_EQ(at(*permutedAxes(column, {0}), {5}), 20);

    // 5 * 5 is not 24; -6 * -4 is, but with negative sides; and 65536 * 65536 * 24 would wrap to 0
    // in 32 bits.
    for (const std::vector<int>& wrong : {std::vector{5, 5}, {-6, -4}, {65536, 65536, 24}}) EXPECT_FALSE(reshapedSharingData(array, wrong));
    // The number of elements fits, but there are gaps between them, and this array is refused for
    // reshaping over shared memory.
    EXPECT_FALSE(reshapedSharingData(column, {2, 3}));
    // Too few axes, one named twice, and one beyond the last.
    for (const std::vector<int>& wrong : {std::vector{0, 1}, {0, 1, 1}, {0, 1, 3}}) EXPECT_FALSE(permutedAxes(array, wrong));
    EXPECT_FALSE(permutedAxes(arrayOf(std::vector<float>(4), {4}, MultiArray::float32), {0}));
}
