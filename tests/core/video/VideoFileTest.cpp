#include "core/base/OutputFile.h"
#include "core/video/VideoFile.h"

#include <cmath>
#include <gtest/gtest.h>

using namespace video;

namespace {
/// Red, green and blue tell the picture's number: bars that compression leaves alone.
Pixels8 numbered(int number) {
    Pixels8 picture(64, 48, 3);
    for (int y = 0; y < 48; ++y)
        for (int x = 0; x < 64; ++x) picture.at(x, y, 0) = uint8_t(number * 6), picture.at(x, y, 2) = uint8_t(240 - number * 6), picture.at(x, y, 1) = x < 32 ? 40 : 200;
    return picture;
}
int numberIn(const Pixels8& picture) { return int(std::lround((double(picture.at(12, 12, 0)) - double(picture.at(12, 12, 2)) + 240) / 12)); }
}

TEST(VideoFile, EveryPictureIsFoundInAnyOrder) {
    TemporaryFolder home;
    const auto file = home.path() / "numbers.mp4";
    auto writer = VideoWriter::create(file, 64, 48, 15);
    ASSERT_TRUE(writer) << writer.reason();
    for (int i = 0; i < 40; ++i) ASSERT_TRUE(writer->add(numbered(i)));
    EXPECT_FALSE(std::filesystem::exists(file));
    ASSERT_TRUE(writer->finish());
    auto reader = VideoReader::open(file);
    ASSERT_TRUE(reader) << reader.reason();
    EXPECT_EQ(reader->count(), 40);
    EXPECT_EQ(reader->width(), 64);
    EXPECT_NEAR(reader->picturesPerSecond(), 15, 0.01);
    for (int i : {0, 1, 2, 39, 38, 37, 5, 20, 19, 0, 13, 14}) {
        const auto picture = reader->picture(i);
        ASSERT_TRUE(picture) << picture.reason();
        EXPECT_EQ(numberIn(*picture), i);
    }
    EXPECT_FALSE(reader->picture(40));
    EXPECT_FALSE(reader->picture(-1));
    EXPECT_TRUE(reader->picture(39));
}

TEST(VideoFile, DamagedOnesAreToldAndUnfinishedOnesLeaveNothing) {
    TemporaryFolder home;
    const auto file = home.path() / "short.mp4";
    {
        auto writer = VideoWriter::create(file, 64, 48, 15);
        for (int i = 0; i < 20; ++i) ASSERT_TRUE(writer->add(numbered(i)));
        ASSERT_TRUE(writer->finish());
    }
    const std::string whole = *readFile(file);
    for (size_t size : {size_t(0), size_t(10), whole.size() / 2, whole.size() - 100}) {
        ASSERT_TRUE(writeFile(file, whole.substr(0, size)));
        const auto reader = VideoReader::open(file);
        ASSERT_FALSE(reader) << size;
        EXPECT_EQ(reader.reason(), "The video \"short.mp4\" is damaged");
    }
    EXPECT_FALSE(VideoReader::open(home.path() / "none.mp4"));
    {
        auto writer = VideoWriter::create(file, 64, 48, 15);
        ASSERT_TRUE(writer->add(numbered(1)));
    }
    EXPECT_EQ(readFile(file)->size(), whole.size() - 100);   // the earlier one
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(home.path()), {}), 1);
    EXPECT_FALSE(VideoWriter::create(home.path() / "nowhere" / "a.mp4", 64, 48, 15));
    auto empty = VideoWriter::create(file, 64, 48, 15);
    EXPECT_FALSE(empty->finish());
}

TEST(VideoFile, AListOfOtherFilesIsNoVideo) {
    TemporaryFolder home;
    auto writer = VideoWriter::create(home.path() / "private.mp4", 64, 48, 15);
    for (int i = 0; i < 15; ++i) ASSERT_TRUE(writer->add(numbered(i)));
    ASSERT_TRUE(writer->finish());
    ASSERT_TRUE(writeFile(home.path() / "frames.mp4", "ffconcat version 1.0\nfile private.mp4\nduration 1\n"));
    EXPECT_FALSE(VideoReader::open(home.path() / "frames.mp4"));
}
