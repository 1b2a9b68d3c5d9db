#include "core/video/VideoFile.h"

#include "core/base/OutputFile.h"
#include "core/video/module/VideoModule.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>

namespace fs = std::filesystem;

namespace video {
namespace {
// The decoder goes by a file's content, and some formats are lists of further files, which it would open by itself.
// Only the environment tells it otherwise: set before there are threads. "mov" is its name for MP4.
[[maybe_unused]] const int onlyMp4 = setenv("OPENCV_FFMPEG_CAPTURE_OPTIONS", "format_whitelist;mov", 1);

/// Null when it can't be loaded.
const Module* module() {
    static const Module* loaded = [] {
        void* library = dlopen(ORVALIS_VIDEO, RTLD_NOW | RTLD_LOCAL);
        void* offered = library ? dlsym(library, "orvalisVideo") : nullptr;
        return offered ? reinterpret_cast<const Module* (*)()>(offered)() : nullptr;
    }();
    return loaded;
}
const Failure noModule{"Videos can't be used: the program's library for them is missing"};

std::string quoted(const fs::path& file) { return "\"" + file.filename().string() + "\""; }

std::unique_ptr<Decoder> decoderOf(const fs::path& file) {
    try {
        return module()->open(file.c_str());
    } catch (const std::exception&) {   // a damaged file
        return {};
    }
}
}

VideoReader::VideoReader() = default;
VideoReader::VideoReader(VideoReader&&) noexcept = default;
VideoReader& VideoReader::operator=(VideoReader&&) noexcept = default;
VideoReader::~VideoReader() = default;

Result<VideoReader> VideoReader::open(const fs::path& file) {
    if (!module()) return noModule;
    if (auto readable = InputFile::open(file); !readable) return readable.failure();
    VideoReader reader;
    reader.name_ = quoted(file);
    reader.decoder_ = decoderOf(file);
    if (!reader.decoder_ || !reader.decoder_->count || !reader.decoder_->width || !reader.decoder_->height)
        return Failure{"The video " + reader.name_ + " is damaged"};
    if (uint64_t(reader.decoder_->width) * uint64_t(reader.decoder_->height) > limits::photographPixels)
        return Failure{"The pictures of the video " + reader.name_ + " are too large"};
    reader.count_ = reader.decoder_->count, reader.rate_ = reader.decoder_->picturesPerSecond;
    reader.width_ = reader.decoder_->width, reader.height_ = reader.decoder_->height;
    return reader;
}

Result<Pixels8> VideoReader::picture(int number) {
    if (number < 0 || number >= count_) return Failure{"The video " + name_ + " has no picture " + std::to_string(number)};
    try {
        if (Pixels8 picture = decoder_->picture(number); !picture.empty()) return picture;
    } catch (const std::exception&) {
    }
    return Failure{"The video " + name_ + " is damaged at picture " + std::to_string(number)};
}

struct VideoWriter::Work {
    Work(const fs::path& file) : file(file), folder(file.parent_path().empty() ? "." : file.parent_path()) {}
    fs::path file;
    TemporaryFolder folder;
    std::unique_ptr<Encoder> encoder;
    int count = 0;

    fs::path written() const { return folder.path() / "video.mp4"; }
    Failure unwritten() const {
        std::error_code error;
        const bool full = fs::space(folder.path(), error).available < 1 << 20 && !error;
        return {"Can't write " + quoted(file) + (full ? std::string(": ") + std::strerror(ENOSPC) : "")};
    }
};

VideoWriter::VideoWriter() = default;
VideoWriter::VideoWriter(VideoWriter&&) noexcept = default;
VideoWriter& VideoWriter::operator=(VideoWriter&&) noexcept = default;
VideoWriter::~VideoWriter() = default;

Result<VideoWriter> VideoWriter::create(const fs::path& file, int width, int height, double picturesPerSecond) try {
    if (!module()) return noModule;
    VideoWriter writer;
    writer.work_ = std::make_unique<Work>(file);
    writer.work_->encoder = module()->create(writer.work_->written().c_str(), width & ~1, height & ~1, picturesPerSecond);
    if (!writer.work_->encoder) return writer.work_->unwritten();
    return writer;
} catch (const std::exception&) {
    return Failure{"Can't write " + quoted(file)};
}

Result<void> VideoWriter::add(const Pixels8& picture) try {
    work_->encoder->add(picture);
    ++work_->count;
    return {};
} catch (const std::exception&) {
    return work_->unwritten();
}

Result<void> VideoWriter::finish() {
    work_->encoder.reset();
    // The library tells of no failed write: what was written is read again.
    const auto check = decoderOf(work_->written());
    if (!check || check->count != work_->count || check->picture(work_->count - 1).empty() || !syncFile(work_->written())) return work_->unwritten();
    std::error_code error;
    fs::rename(work_->written(), work_->file, error);
    if (error) return Failure{"Can't write " + quoted(work_->file) + ": " + error.message()};
    return {};
}

}
