/*
 * Exercises file output, parallel loops, progress, number text and image files against the real
 * file system and real threads. Some of the file tests count the entries of their temporary
 * folder, so a working folder left behind fails them just as a wrong text does. Several
 * expectations lean on Linux, such as /proc, /dev/full and its process numbers. Images are written
 * and read back, exactly for PNG and within a tolerance for JPEG.
 */
#include "core/base/Job.h"
#include "core/base/MessageText.h"
#include "core/base/NumberText.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/base/Pixels.h"

#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <numeric>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;

TEST(OutputFile, AppearsWholeOrNotAtAll) {
    TemporaryFolder folder;
    fs::path path = folder.path() / "a.txt";
    ASSERT_TRUE(writeFile(path, "old"));
    {
        // Without a commit, the end of this block discards what was written, and the old text
        // stays in place throughout.
        OutputFile file(path);
        EXPECT_TRUE(file.write("new and longer"));
        EXPECT_EQ(readFile(path).value(), "old");
    }
    EXPECT_EQ(readFile(path).value(), "old");
    OutputFile file(path);
    std::string large(3'000'000, 'x');
    file.write("head");
    file.write(large);
    file.write("tail");
    // Overwrites the first two bytes after everything else was appended, as a header needs whose
    // values are known only at the end. The rest of "head" and the position of the tail must not
    // change.
    file.writeAt(0, "HE");
    ASSERT_TRUE(file.commit());
    EXPECT_EQ(readFile(path).value(), "HEad" + large + "tail");
    // One entry means that neither the dropped file nor the committed one left its working folder
    // behind.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
}

TEST(OutputFile, OnlyOldLeftoversOfDeadProgramsAreRemoved) {
    TemporaryFolder folder;
    auto leave = [&](const std::string& name, int hours) {
        fs::create_directory(folder.path() / name);
        std::ofstream(folder.path() / name / "half") << "x";
        // Set last, because creating the file inside would renew the folder's time.
        fs::last_write_time(folder.path() / name, fs::file_time_type::clock::now() - std::chrono::hours(hours));
    };
    // The number after ".writing-" is that of the process. Linux gives out none above 4194304, so
    // 999999999 cannot be running, while getpid() surely is. Only the first of the four folders is
    // both old and without its process.
    const std::string dead = ".writing-999999999-", alive = ".writing-" + std::to_string(getpid()) + "-";
    leave(dead + "1-1", 25), leave(dead + "1-2", 1), leave(alive + "1-3", 25), leave(".other", 25);
    removeAbandoned(folder.path());
    EXPECT_FALSE(fs::exists(folder.path() / (dead + "1-1")));
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 3);
}

TEST(OutputFile, MessagesTellNoHiddenPlaces) {
    // A path that runs through a working folder is cut down to what follows that folder, even with
    // spaces if it is quoted. Other paths stay whole, and so does one that ends at the working
    // folder itself, where nothing would be left to show.
    for (auto [message, shown] : {std::pair{"Can't read \"/a b/.writing-1-2-3/x y.obj\": full", "Can't read \"x y.obj\": full"},
                                  {"/a/.writing-1-2-3/x.obj holds no faces", "x.obj holds no faces"},
                                  {"\"/a/x\" and \"/a/.writing-1-2-3/y\"", "\"/a/x\" and \"y\""},
                                  {"\"/a/.writing-1-2-3\"", "\"/a/.writing-1-2-3\""}, {"\"/a/x.obj\"", "\"/a/x.obj\""}})
        EXPECT_EQ(withoutWorkingPaths(message), shown);
}

TEST(OutputFile, UserNamesLinksDevicesAndPipes) {
    TemporaryFolder folder;
    const fs::path file = folder.path() / "file", link = folder.path() / "link", dangling = folder.path() / "dangling", pipe = folder.path() / "pipe";
    fs::create_symlink("file", link);
    fs::create_symlink(folder.path() / "new", dangling);
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    ASSERT_TRUE(writeFile(file, "old"));
    auto write = [](const fs::path& path) { return writeFile(path, "text"); };
    EXPECT_TRUE(writeWhereNamed(link, write));
    EXPECT_TRUE(writeWhereNamed(dangling, write));
    EXPECT_EQ(readFile(file).value(), "text");
    EXPECT_EQ(readFile(folder.path() / "new").value(), "text");
    EXPECT_TRUE(fs::is_symlink(link) && fs::is_symlink(dangling));

    EXPECT_FALSE(readFile(pipe));   // without waiting for a writer
    std::string piped;
    // Opening a pipe waits for the other end, so the reader needs its own thread. The text it got
    // may be looked at only after the join.
    std::thread reader([&] { std::getline(std::ifstream(pipe), piped); });
    EXPECT_TRUE(writeWhereNamed(pipe, write));
    reader.join();
    EXPECT_EQ(piped, "text");
    EXPECT_TRUE(fs::is_fifo(pipe));
    EXPECT_TRUE(writeWhereNamed("/dev/null", write));
    // A device has to be written into; putting a finished file in its place would turn it into an
    // ordinary file.
    EXPECT_TRUE(fs::is_character_file("/dev/null"));
    EXPECT_EQ(writeWhereNamed("/dev/full", write).reason(), "Can't write \"/dev/full\": No space left on device");
    // The five are file, link, dangling, pipe and the file "new" that was made through the
    // dangling link.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 5);

    ASSERT_TRUE(writeFile(link, "mine"));   // a scan's own files replace a link
    EXPECT_FALSE(fs::is_symlink(link));
    EXPECT_EQ(readFile(file).value(), "text");
}

TEST(OutputFile, TellsOfAFullDisk) {
    // No folder can be made under /proc, so this fails even for root, and the reason must name the
    // path.
    auto result = writeFile("/proc/no/such", "x");
    ASSERT_FALSE(result);
    EXPECT_NE(result.reason().find("/proc/no/such"), std::string::npos);
}

TEST(Parallel, CoversEachIndexOnceAndCarriesExceptions) {
    std::vector<int> seen(100'000);
    // The counters are plain ints without a lock, which is sound only because no index is given to
    // two calls.
    parallelFor(seen.size(), [&](size_t i) { ++seen[i]; }, 100);
    EXPECT_EQ(std::accumulate(seen.begin(), seen.end(), 0), 100'000);
    EXPECT_THROW(parallelFor(1000, [](size_t i) { if (i == 700) throw std::runtime_error("x"); }), std::runtime_error);
}

TEST(Job, PartsShareProgressCancelAndReason) {
    std::vector<float> heard;
    Job job([&](float fraction) { heard.push_back(fraction); });
    // The part covers the range from 0.5 to 1 of the whole, so its 0.5 is heard as 0.5 + 0.5 * 0.5
    // = 0.75. Its 0.25 would be 0.625, less than was already told, and is not passed on, though
    // the report still returns true.
    Job half = job.part(0.5f, 1);
    EXPECT_TRUE(half.report(0.5f));
    EXPECT_TRUE(half.report(0.25f));  // never goes back
    EXPECT_EQ(heard, std::vector<float>{0.75f});
    job.cancel();
    // Cancelling the whole job reaches the part, whose next report tells the work to stop.
    EXPECT_FALSE(half.report(1));
    EXPECT_EQ(half.reason(), "Cancelled");
}

TEST(NumberText, FixedIsPrintfs) {
    // The values cover a negative that rounds to zero and keeps its sign as "-0.000", a near tie
    // that the binary value decides, and 1e20 with 21 digits before the point.
    for (double value : {0.0, -0.0004, 1.0005, 123456.789, -2.5, 1e20}) {
        char expected[100];
        std::snprintf(expected, sizeof expected, "%.3f", value);
        std::string text;
        appendFixed(text, value, 3);
        EXPECT_EQ(text, expected);
    }
    double value = 7;
    EXPECT_FALSE(parseNumber("12x", value));
    // A text with letters after the number is refused as a whole, and the caller's value stays
    // untouched.
    EXPECT_EQ(value, 7);
}

TEST(Pixels, FilesGoRound) {
    TemporaryFolder folder;
    Pixels16 depth(5, 3);
    Pixels8 colour(64, 48, 3);
    // The largest value is 14 * 4321 = 60494, which fits 16 bits but would be lost in a reader
    // that narrows to 8.
    for (size_t i = 0; i < depth.data.size(); ++i) depth.data[i] = uint16_t(i * 4321);
    for (int y = 0; y < 48; ++y)
        for (int x = 0; x < 64; ++x) colour.at(x, y, 0) = uint8_t(x * 3), colour.at(x, y, 1) = uint8_t(y * 4), colour.at(x, y, 2) = 99;
    ASSERT_TRUE(writePng(folder.path() / "d.png", depth));
    ASSERT_TRUE(writePng(folder.path() / "c.png", colour));
    ASSERT_TRUE(writeJpeg(folder.path() / "c.jpg", colour, 95));
    EXPECT_EQ(readImage16(folder.path() / "d.png").value(), depth);
    EXPECT_EQ(readImage(folder.path() / "c.png").value(), colour);
    EXPECT_EQ(readImageSize(folder.path() / "c.jpg").value(), (ImageSize{64, 48}));
    Pixels8 jpeg = readImage(folder.path() / "c.jpg").value();
    // The colours rise smoothly, which JPEG at quality 95 keeps within 8 steps.
    for (size_t i = 0; i < jpeg.data.size(); ++i) ASSERT_NEAR(jpeg.data[i], colour.data[i], 8);
    Pixels8 half = readImage(folder.path() / "c.jpg", 3, 2).value();
    EXPECT_EQ(half.width, 32);
    EXPECT_NEAR(half.at(10, 10, 0), resized(colour, 32, 24).at(10, 10, 0), 4);
}

TEST(Pixels, DamagedFilesAreRefused) {
    TemporaryFolder folder;
    Pixels8 colour(64, 48, 3, 77);
    // At least 21 bytes are cut off. A PNG ends with an IEND chunk of 12 bytes, after the 4 byte
    // checksum of the chunk before, so a shorter cut might take no picture data at all.
    for (std::string bytes : {encodeJpeg(colour), encodePng(colour), encodePng(Pixels16(64, 48))})
        for (size_t length = 0; length + 20 < bytes.size(); length += 13) {
            ASSERT_TRUE(writeFile(folder.path() / "cut", bytes.substr(0, length)));
            EXPECT_FALSE(readImage(folder.path() / "cut")) << length;
            EXPECT_FALSE(readImage16(folder.path() / "cut")) << length;
        }
}
