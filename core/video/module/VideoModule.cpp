#include "core/video/module/VideoModule.h"

#include "core/base/PixelsMat.h"

#include <cmath>
#include <cstdarg>
#include <dlfcn.h>
#include <opencv2/core/utils/logger.hpp>
#include <opencv2/imgproc.hpp>
#include <opencv2/videoio.hpp>

namespace video {
namespace {
struct FileDecoder final : Decoder {
    cv::VideoCapture capture;
    int next = 0;

    explicit FileDecoder(const char* file) : capture(file, cv::CAP_FFMPEG) {
        if (!capture.isOpened()) return;
        auto told = [&](int property) { return int(std::clamp(std::round(capture.get(property)), 0.0, 1e9)); };
        count = told(cv::CAP_PROP_FRAME_COUNT), width = told(cv::CAP_PROP_FRAME_WIDTH), height = told(cv::CAP_PROP_FRAME_HEIGHT);
        picturesPerSecond = capture.get(cv::CAP_PROP_FPS);
    }
    Pixels8 picture(int number) override {
        if (number != next) capture.set(cv::CAP_PROP_POS_FRAMES, number);
        next = -1;
        cv::Mat stored, picture;
        if (!capture.read(stored) || stored.empty()) return {};
        next = number + 1;
        cv::cvtColor(stored, picture, cv::COLOR_BGR2RGB);
        return imageWithCVMat<uint8_t>(picture);
    }
};

struct FileEncoder final : Encoder {
    cv::VideoWriter writer;
    cv::Size size;

    FileEncoder(const char* file, cv::Size size, double picturesPerSecond)
        : writer(file, cv::CAP_FFMPEG, cv::VideoWriter::fourcc('m', 'p', '4', 'v'), picturesPerSecond, size), size(size) {}
    void add(const Pixels8& picture) override {
        cv::Mat stored;
        cv::cvtColor(matOf(const_cast<Pixels8&>(picture)), stored, cv::COLOR_RGB2BGR);
        if (stored.size() != size) cv::resize(stored, stored, size, 0, 0, cv::INTER_AREA);
        writer.write(stored);
    }
};

const Module offered{
    [](const char* file) -> std::unique_ptr<Decoder> {
        auto decoder = std::make_unique<FileDecoder>(file);
        if (!decoder->capture.isOpened()) return {};
        return decoder;
    },
    [](const char* file, int width, int height, double picturesPerSecond) -> std::unique_ptr<Encoder> {
        auto encoder = std::make_unique<FileEncoder>(file, cv::Size(width, height), picturesPerSecond);
        if (!encoder->writer.isOpened()) return {};
        return encoder;
    },
};
}

extern "C" const Module* orvalisVideo() {
    // Whoever opens a damaged file hears of it from us, in one sentence.
    cv::utils::logging::setLogLevel(cv::utils::logging::LOG_LEVEL_SILENT);
    using Hear = void (*)(void*, int, const char*, va_list);
    if (void* found = dlsym(RTLD_DEFAULT, "av_log_set_callback")) reinterpret_cast<void (*)(Hear)>(found)([](void*, int, const char*, va_list) {});
    return &offered;
}

}
