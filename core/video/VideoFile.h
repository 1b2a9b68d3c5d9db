#pragma once

#include "core/base/Pixels.h"

#include <memory>

namespace video {

struct Decoder;
struct Encoder;

/// The pictures of an MP4 file, each by its number: red, green, blue, upright. Not for two threads at once.
class VideoReader {
public:
    static Result<VideoReader> open(const std::filesystem::path& file);
    VideoReader(VideoReader&&) noexcept;
    VideoReader& operator=(VideoReader&&) noexcept;
    ~VideoReader();

    int count() const { return count_; }
    int width() const { return width_; }
    int height() const { return height_; }
    double picturesPerSecond() const { return rate_; }
    /// In any order, the next one fastest. Numbers count from 0.
    Result<Pixels8> picture(int number);

private:
    VideoReader();
    std::unique_ptr<Decoder> decoder_;
    std::string name_;
    int count_ = 0, width_ = 0, height_ = 0;
    double rate_ = 0;
};

/// Writes a video (MPEG-4, "mp4"). The file appears when it is finished and whole; an earlier one is replaced then.
class VideoWriter {
public:
    /// An odd width or height loses its last column or row.
    static Result<VideoWriter> create(const std::filesystem::path& file, int width, int height, double picturesPerSecond);
    VideoWriter(VideoWriter&&) noexcept;
    VideoWriter& operator=(VideoWriter&&) noexcept;
    ~VideoWriter();

    /// Takes a picture in red, green and blue; one of another size is scaled to the video's.
    Result<void> add(const Pixels8& picture);
    Result<void> finish();

private:
    VideoWriter();
    struct Work;
    std::unique_ptr<Work> work_;
};

}
